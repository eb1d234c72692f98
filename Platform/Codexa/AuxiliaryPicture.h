// Auxiliary pictures as files hold them: integers, with metadata that tell their type, and for depth the range that the
// integers stand for. For this layer.
#pragma once
#include <optional>

#include "Codexa/AuxiliaryData.h"
#include "Codexa/Metadata.h"
#include "Lattix/Image.h"

struct LXAuxiliaryPicture {
  Ref<LXImage> image;  // gray or RGB; 16-bit components use the bits asked for and leave the lowest 0
  Ref<LXImageMetadata> metadata;
};

// Nothing when the description doesn't fit its data, or is of a kind that isn't known.
std::optional<LXAuxiliaryPicture> LXAuxiliaryPictureWithInfo(std::string_view type, const Ref<BWDictionary>& info,
                                                             int bits);
// Back to what it was made from; nil without an image.
Ref<BWDictionary> LXAuxiliaryInfo(std::string_view type, const Ref<LXImage>&, const Ref<LXImageMetadata>&);
// For pictures of other programs: the type, and what black and white stand for in depth maps.
Ref<LXImageMetadata> LXAuxiliaryMetadata(std::string_view type, double black, double white,
                                         const Ref<LXImageMetadata>& others);
std::pair<double, double> LXRangeOfAuxiliary(const Ref<LXImageMetadata>&);  // back
// Empty when the metadata name none.
std::string LXAuxiliaryTypeOf(const Ref<LXImageMetadata>&);
