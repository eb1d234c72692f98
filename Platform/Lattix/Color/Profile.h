// Reads and writes ICC profiles. Only for the colour layers.
#pragma once
#include "Lattix/Color/ColorSpaceDefinition.h"

// Null if the profile is damaged, or of a class that images don't use.
std::unique_ptr<LXColorSpaceDefinition> lxDefinitionFromProfile(const Ref<BWData>&);
// Writes the profile of a space with curves and a matrix. The same space always gives the same bytes.
Ref<BWData> lxProfileFromDefinition(const LXColorSpaceDefinition&);
