// The colours in which scientific plots show a range of numbers.
#pragma once
#include "Velorin/VLImage.h"

enum class FalseColors { Parula, Jet };

// Returns the colour map as a row of 256 pixels at the origin.
Ref<VLImage> falseColorMap(FalseColors);
