// Pixels in inks or in L*a*b*, which are made RGB before anything else is done with them.
#pragma once
#include <functional>

#include "Lattix/ColorSpace.h"
#include "Lattix/Matrix3.h"

// Converts so many pixels in place; any thread may. Each has four components of 16 bits. Before: cyan, magenta, yellow
// and black, 0 for no ink; or L*, a* and b* as profiles encode them. After: red, green, blue, and one without a
// meaning.
using LXForeignConversion = std::function<void(uint16_t* pixels, size_t count)>;
struct LXForeignColors {
  LXForeignConversion convert;  // empty when lcms2 can't convert so
  Ref<LXColorSpace> rgb;        // what it makes
};

// Without a profile each ink takes its share of sRGB's light away. For many pixels a table is made first, which is off
// by a hundredth at most and several times as fast.
LXForeignColors LXForeignColorsFromInks(const Ref<LXColorSpace>&, size_t pixels);
LXForeignColors LXForeignColorsFromLab(const LXTriple& white = LXWhiteD50);
