// Pixels in inks or in L*a*b*, which no image has: decoders make RGB of them.
#pragma once
#include <functional>

#include "Lattix/ColorSpace.h"

// Converts so many pixels in place; any thread may. Each has four components of 16 bits. Before: cyan, magenta, yellow
// and black, 0 for no ink; or L*, a* and b* as profiles encode them. After: red, green, blue, and one without a
// meaning.
using LXForeignConversion = std::function<void(uint16_t* pixels, size_t count)>;

// Both are empty when lcms2 can't convert so.
LXForeignConversion LXConversionFromInks(const Ref<LXColorSpace>& inks, const Ref<LXColorSpace>& rgb);
LXForeignConversion LXConversionFromLab(const Ref<LXColorSpace>& rgb);  // under D50
