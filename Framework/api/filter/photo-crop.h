// The crop and the rotation in a photo's metadata, as fractions of the image that they apply to, with the top first.
#pragma once
#include "Velorin/VLFilter.h"

// Returns the metadata of a crop and a rotation. Nil for a rotation that can't be described in this way.
Ref<BWArray> cropProperties(const VLFilter* affine, const VLFilter* cropper, bool cropFirst, const LXRect& extent);
// Adds the filters of a crop that another program has described, if there is one.
void readCrop(const Ref<BWArray>& properties, const LXRect& extent, std::vector<Ref<VLFilter>>& filters);

// Whether the filter's class or its name is `name`.
bool isFilter(const VLFilter&, std::string_view name);
LXRect keptBy(const VLFilter& crop);  // the rectangle that the crop keeps; infinite if it has none
