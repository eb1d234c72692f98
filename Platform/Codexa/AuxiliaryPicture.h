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
// Empty when the metadata name none.
std::string LXAuxiliaryTypeOf(const Ref<LXImageMetadata>&);
