// The steps of a colour conversion, made and carried out. For this layer only.
#pragma once
#include "Lattix/ColorSpaceDefinition.h"

// False when one of the spaces can't be converted. Equal spaces give no steps.
bool lxMakeSteps(const LXColorSpaceDefinition& from, const LXColorSpaceDefinition& to, const LXColorConversionOptions&,
                 LXColorConversionSteps&);
void lxEvaluateSteps(const LXColorConversionSteps&, LXTriple& color);
