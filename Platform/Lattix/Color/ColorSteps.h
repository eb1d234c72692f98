// Creates the steps of a colour conversion and evaluates them. Only for this layer.
#pragma once
#include "Lattix/Color/ColorSpaceDefinition.h"

// False if one of the spaces can't be converted. There are no steps between equal spaces.
bool lxMakeSteps(const LXColorSpaceDefinition& from, const LXColorSpaceDefinition& to, const LXColorConversionOptions&,
                 LXColorConversionSteps&);
void lxEvaluateSteps(const LXColorConversionSteps&, LXTriple& color);
