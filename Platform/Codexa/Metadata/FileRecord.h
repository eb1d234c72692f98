// What a file told about its picture, as it stood there. It goes along among the picture's properties, so that files
// written later have what no property has a name for, and whatever nobody changed to the last digit. For this layer.
#pragma once
#include "Basework/Dictionary.h"
#include "Codexa/Metadata/ExifBlock.h"
#include "Codexa/Metadata/FileTexts.h"

class LXFileRecord : public BWObject {
  BW_CLASS(LXFileRecord)
  LXTagBlock tags;                 // without those that describe how the file held its pixels
  std::vector<uint8_t> resources;  // as PhotoResources.h has them
  LXFileTexts texts;
  Ref<LXImageMetadata> xmp;
  std::vector<uint8_t> scene;  // as in LXFileInfo
  size_t width = 0, height = 0;
  double dotsPerInchX = 0, dotsPerInchY = 0;
  bool hasResolutionOf(const BWDictionary& properties) const;
};

// Dots per inch. Who tells it for one side means both; 0 when nobody does.
struct LXResolution {
  double across = 0, down = 0;
  bool operator==(const LXResolution&) const = default;
};
LXResolution LXResolutionOfTags(const LXTagDirectory& main);
// It stands at the top and again in "{TIFF}". That one counts only where it was changed since the file was read, and
// the one at the top wasn't.
LXResolution LXResolutionOf(const BWDictionary& properties);

// 1 to 8, or 0 when none is told. It too stands in both places; the one in "{TIFF}" stays behind when a picture is
// turned upright, and counts by the same rule.
int LXOrientationOf(const BWDictionary& properties);

// The tags without those that describe how their file holds its pixels, or point to parts of it.
LXTagBlock LXTagsWithoutForm(const LXTagBlock&);
