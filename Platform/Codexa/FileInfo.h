// What a file tells about a picture before anything is decoded. Internal to Codexa.
#pragma once
#include "Codexa/Metadata/ExifBlock.h"
#include "Codexa/Metadata/FileTexts.h"
#include "Codexa/PicturesOnDemand.h"
#include "Codexa/StoredColors.h"
#include "Lattix/Color/Matrix3.h"
#include "Lattix/ColorSpace.h"

struct LXFileInfo {
  size_t width = 0, height = 0;
  size_t depth = 8;  // bits of a component
  LXPixelKind kind;  // the kind of the decoded pixels
  LXStoredColors colors = LXStoredColors::GrayOrRGB;
  LXTriple white = LXWhiteD50;  // white point of L*a*b* pixels
  Ref<LXColorSpace> colorSpace;
  double dotsPerInchX = 0, dotsPerInchY = 0;  // 0 if the file doesn't tell
  LXTagBlock tags;
  std::span<const uint8_t> xmp;
  std::vector<uint8_t> moreXMP;    // ExtendedXMP of a JPEG file, whose XMP was too long for one segment
  std::vector<uint8_t> resources;  // image resource blocks: see PhotoResources.h
  LXFileTexts texts;
  std::vector<uint8_t> scene;  // header attributes of an OpenEXR file: see EXRHeader.h
};

// The colour space of a file without a profile: Adobe RGB if its Exif tags say so, else the default one.
Ref<LXColorSpace> LXColorSpaceByTags(const LXTagBlock&, bool gray);
Ref<BWDictionary> LXPropertiesOf(const LXFileInfo&, size_t fileLength);
LXPictureForm LXFormOf(const LXFileInfo&);
