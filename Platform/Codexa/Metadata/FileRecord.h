// The metadata that a file had, unchanged. They are kept among the image's properties, so that files written later also
// contain what no property has a name for, and exactly the old values where nothing was changed. Internal to Codexa.
#pragma once
#include "Basework/Dictionary.h"
#include "Codexa/Metadata/ExifBlock.h"
#include "Codexa/Metadata/FileTexts.h"

class LXFileRecord : public BWObject {
  BW_CLASS(LXFileRecord)
  LXTagBlock tags;                 // without those that describe how the file held its pixels
  std::vector<uint8_t> resources;  // image resource blocks: see PhotoResources.h
  LXFileTexts texts;
  Ref<LXImageMetadata> xmp;
  std::vector<uint8_t> unreadXMP;  // XMP that can't be parsed, as the file had it
  std::vector<uint8_t> scene;      // header attributes of an OpenEXR file: see EXRHeader.h
  size_t width = 0, height = 0, fileLength = 0;
  double dotsPerInchX = 0, dotsPerInchY = 0;
  bool hasResolutionOf(const BWDictionary& properties) const;
};

// Pixels per inch. If only one side is given, it counts for both. 0 if none is given.
struct LXResolution {
  double across = 0, down = 0;
  bool operator==(const LXResolution&) const = default;
};
LXResolution LXResolutionOfTags(const LXTagDirectory& main);
// The properties have the resolution at their top and in "{TIFF}". The latter only counts if it was changed since the
// file was read, and the former wasn't.
LXResolution LXResolutionOf(const BWDictionary& properties);

// The Exif orientation, 1 to 8, or 0 if there is none. The properties have it at their top and in "{TIFF}". The latter
// only counts if it was changed since the file was read, and the former wasn't: when an orientation is applied to an
// image, the one in "{TIFF}" isn't updated.
int LXOrientationOf(const BWDictionary& properties);

// The tags without those that describe how their file holds its pixels, or point to parts of it.
LXTagBlock LXTagsWithoutForm(const LXTagBlock&);
