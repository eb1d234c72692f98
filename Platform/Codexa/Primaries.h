// Colour spaces that a file describes by its primaries and a gamma instead of a profile. Internal to Codexa.
#pragma once
#include "Lattix/Color/Matrix3.h"
#include "Lattix/ColorSpace.h"

inline constexpr LXPrimaries kLXPrimariesOfSRGB{{0.64, 0.33}, {0.30, 0.60}, {0.15, 0.06}, {0.3127, 0.3290}};

bool LXPrimariesAreAlike(const LXPrimaries&, const LXPrimaries&);  // equal except for rounding
// A colour space with a pure gamma curve. Nil if the numbers are invalid.
Ref<LXColorSpace> LXColorSpaceWithPrimaries(const LXPrimaries&, double gamma);
