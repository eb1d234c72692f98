// Colours that a file describes by a few numbers in place of a profile. For this layer.
#pragma once
#include "Lattix/ColorSpace.h"
#include "Lattix/Matrix3.h"

inline constexpr LXPrimaries kLXPrimariesOfSRGB{{0.64, 0.33}, {0.30, 0.60}, {0.15, 0.06}, {0.3127, 0.3290}};

bool LXPrimariesAreAlike(const LXPrimaries&, const LXPrimaries&);  // as far as programs round them
// With a plain power from values to light. Nil when the numbers describe no colours.
Ref<LXColorSpace> LXColorSpaceWithPrimaries(const LXPrimaries&, double gamma);
