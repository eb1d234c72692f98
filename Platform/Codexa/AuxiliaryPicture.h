// Auxiliary pictures as files hold them: integers, with metadata that tell their type, and for depth the range that the
// integers stand for. Internal to Codexa.
#pragma once
#include <optional>

#include "Codexa/AuxiliaryData.h"
#include "Codexa/Metadata.h"
#include "Lattix/Image.h"

struct LXAuxiliaryPicture {
  Ref<LXImage> image;  // gray or RGB; if a 16-bit component has fewer significant bits, its lowest ones are 0
  Ref<LXImageMetadata> metadata;
};

// Converts the description of an auxiliary image (AuxiliaryData.h) for a file; floats become integers of `bits` bits.
// Returns nullopt if the data don't fit the description, or the pixel format is unknown.
std::optional<LXAuxiliaryPicture> LXAuxiliaryPictureWithInfo(std::string_view type, const Ref<BWDictionary>& info,
                                                             int bits);
// Describes an auxiliary image that was read from a file, as AuxiliaryData.h says. Returns nil if there is no image.
Ref<BWDictionary> LXAuxiliaryInfo(std::string_view type, const Ref<LXImage>&, const Ref<LXImageMetadata>&);
// Makes the metadata of an auxiliary image that another program wrote: its type, the values that black and white stand
// for in depth maps, and the other tags.
Ref<LXImageMetadata> LXAuxiliaryMetadata(std::string_view type, double black, double white,
                                         const Ref<LXImageMetadata>& others);
std::pair<double, double> LXRangeOfAuxiliary(const Ref<LXImageMetadata>&);  // what black and white stand for
// Empty if the metadata contain no type.
std::string LXAuxiliaryTypeOf(const Ref<LXImageMetadata>&);
