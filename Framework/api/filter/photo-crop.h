// A photo's crop and turn, as its metadata describe them: in fractions of the picture that they were applied to, the
// top one first.
#pragma once
#include "Velorin/VLFilter.h"

// Nil for a turn that can't be described so.
Ref<BWArray> cropProperties(const VLFilter* affine, const VLFilter* cropper, bool cropFirst, const LXRect& extent);
// Adds the filters of a crop that another program has described, if there is one.
void readCrop(const Ref<BWArray>& properties, const LXRect& extent, std::vector<Ref<VLFilter>>& filters);

// Of that class, whatever its client calls it; or one that a client has made to stand for it.
bool isFilter(const VLFilter&, std::string_view name);
LXRect keptBy(const VLFilter& crop);  // everything without a rectangle
