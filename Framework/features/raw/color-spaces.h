// The linear spaces that development works in.
#pragma once
#include "filters/filter-kit.h"

Ref<LXColorSpace> GetLinearAdobeRGB();
Ref<LXColorSpace> linearDisplayP3();  // not limited to 0 … 1

// A colour kernel on the image's colours in that space. The image is its first argument.
Ref<VLImage> applyInOutSpace(const VL::ColorKernel&, const Ref<VLImage>&, Arguments others, const Ref<LXColorSpace>&);
// The same, but the result stays in the space.
Ref<VLImage> applyInSpace(const VL::ColorKernel&, const Ref<VLImage>&, Arguments others, const Ref<LXColorSpace>&);
