// ICC profiles, read and written. For the colour layers only.
#pragma once
#include "Lattix/ColorSpaceDefinition.h"

// Null when the profile is broken, or of a kind that no image has.
std::unique_ptr<LXColorSpaceDefinition> lxDefinitionFromProfile(const Ref<BWData>&);
// The profile of a space with curves and a matrix. The same space always gives the same bytes.
Ref<BWData> lxProfileFromDefinition(const LXColorSpaceDefinition&);
