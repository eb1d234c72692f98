// What the tables of a profile do, as steps between its RGB values and lxConnectionSpace. For the colour layers only.
#pragma once
#include "Lattix/ColorConversion.h"
#include "Lattix/OpenProfile.h"

// Whether it has tables from its space, or into it, that can be carried out.
bool lxHasTables(const LXOpenProfile&, bool intoSpace);
// No steps when it has none.
LXColorConversionSteps lxStepsFromTables(const LXOpenProfile&, bool intoSpace);
