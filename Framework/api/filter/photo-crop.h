// The crop and the rotation in a photo's metadata, as fractions of the image that they apply to, with the top first.
#pragma once
#include "Velorin/VLFilter.h"

// Nil for a rotation that can't be described in this way.
Ref<BWArray> cropProperties(const VLFilter* affine, const VLFilter* cropper, bool cropFirst, const LXRect& extent);
// Adds the filters of a crop that another program has described, if there is one.
void readCrop(const Ref<BWArray>& properties, const LXRect& extent, std::vector<Ref<VLFilter>>& filters);

// Whether the filter is of that class, or has that name.
bool isFilter(const VLFilter&, std::string_view name);
LXRect keptBy(const VLFilter& crop);  // infinite without a rectangle
