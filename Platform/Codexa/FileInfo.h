// What a file tells about a picture before anything is decoded. For this layer.
#pragma once
#include "Codexa/Metadata/ExifBlock.h"
#include "Codexa/Metadata/FileTexts.h"
#include "Codexa/PicturesOnDemand.h"
#include "Codexa/StoredColors.h"
#include "Lattix/ColorSpace.h"
#include "Lattix/Matrix3.h"

struct LXFileInfo {
  size_t width = 0, height = 0;
  size_t depth = 8;  // bits of a component
  LXPixelKind kind;  // of the decoded pixels
  LXStoredColors colors = LXStoredColors::GrayOrRGB;
  LXTriple white = LXWhiteD50;  // that of L*a*b*
  Ref<LXColorSpace> colorSpace;
  double dotsPerInchX = 0, dotsPerInchY = 0;  // 0 when not told
  LXTagBlock tags;
  std::span<const uint8_t> xmp;
  std::vector<uint8_t> moreXMP;    // where it was too long for one place in the file
  std::vector<uint8_t> resources;  // as PhotoResources.h has them
  LXFileTexts texts;
  std::vector<uint8_t> scene;  // of an OpenEXR file, as EXRHeader.h has it
};

// What a file means that says nothing but in its camera's tags.
Ref<LXColorSpace> LXColorSpaceByTags(const LXTagBlock&, bool gray);
Ref<BWDictionary> LXPropertiesOf(const LXFileInfo&);
LXPictureForm LXFormOf(const LXFileInfo&);
// Programs judge by a picture's size whether they open a stranger's file. Thumbnails and maps beside it are no larger
// than that lets expect. Counted in pixels.
bool LXMayBeBeside(size_t picture, size_t beside);
