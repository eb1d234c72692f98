// The linear colour spaces in which RAW files are developed.
#pragma once
#include "filters/filter-kit.h"

Ref<LXColorSpace> GetLinearAdobeRGB();
Ref<LXColorSpace> linearDisplayP3();  // values may be below 0 and above 1

// Converts the image to the space, applies the kernel, and converts back. The image is the kernel's first argument.
Ref<VLImage> applyInOutSpace(const VL::ColorKernel&, const Ref<VLImage>&, Arguments others, const Ref<LXColorSpace>&);
// Like applyInOutSpace(), but doesn't convert back.
Ref<VLImage> applyInSpace(const VL::ColorKernel&, const Ref<VLImage>&, Arguments others, const Ref<LXColorSpace>&);
