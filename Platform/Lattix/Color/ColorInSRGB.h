// Converts colours to sRGB, for code that needs their numbers.
#pragma once
#include "Lattix/Color.h"

// The colour in sRGB. Components are below 0 or above 1 for colours outside its gamut and for HDR. Nil if there
// is no conversion.
Ref<LXColor> LXColorCreateCopyInSRGB(const Ref<LXColor>&);
