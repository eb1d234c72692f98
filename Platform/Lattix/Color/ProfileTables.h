// Converts the tables of a profile to steps between its RGB values and lxConnectionSpace. Only for the colour layers.
#pragma once
#include "Lattix/Color/ColorConversion.h"
#include "Lattix/Color/OpenProfile.h"

// Whether the profile has tables that can be converted, from its space or into it.
bool lxHasTables(const LXOpenProfile&, bool intoSpace);
// Empty if there are no such tables.
LXColorConversionSteps lxStepsFromTables(const LXOpenProfile&, bool intoSpace);
