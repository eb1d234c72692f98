// Converts CMYK and L*a*b* pixels to RGB, which is done before anything else.
#pragma once
#include <functional>

#include "Lattix/Color/Matrix3.h"
#include "Lattix/ColorSpace.h"

// Converts `count` pixels in place. Thread-safe. Each pixel has four 16-bit components. The input is CMYK, with 0 for
// no ink, or L*a*b* as ICC profiles encode it. The output is RGB and an undefined fourth component.
using LXForeignConversion = std::function<void(uint16_t* pixels, size_t count)>;
struct LXForeignColors {
  LXForeignConversion convert;  // empty if lcms2 can't do the conversion
  Ref<LXColorSpace> rgb;        // the space of the result
};

// Without a profile, a simple formula is used. For a large number of pixels a lookup table is created first. It is
// several times as fast, with an error of at most 1 %.
LXForeignColors LXForeignColorsFromInks(const Ref<LXColorSpace>&, size_t pixels);
LXForeignColors LXForeignColorsFromLab(const LXTriple& white = LXWhiteD50);
