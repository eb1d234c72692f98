// ICC profiles, read and written. For the colour layers only.
#pragma once
#include "Lattix/ColorSpaceDefinition.h"

// Null when the profile is broken, or of a kind that no image has.
std::unique_ptr<LXColorSpaceDefinition> lxDefinitionFromProfile(const Ref<BWData>&);
// The profile of a space with curves and a matrix. The same space always gives the same bytes.
Ref<BWData> lxProfileFromDefinition(const LXColorSpaceDefinition&);
// A profile's tables as one grid, from the space into lxTableSpace or the other way; nil when it has none for that.
Ref<LXColorNxMTransform> lxGridFromProfile(const BWData& profile, bool intoSpace);
// A grid of any conversion of rows of RGB values, done in place.
Ref<LXColorNxMTransform> lxMakeGrid(const std::function<void(float* rgb, size_t pixels)>& convert);
