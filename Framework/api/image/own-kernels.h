// Applies the kernels of VLImage's own operations.
#pragma once
#include "Velorin/VLImage.h"
#include "image/kernel-images.h"

// `headroom` is that of the result, 0 for that of the first image.
Ref<VLImage> applied(const VL::ColorKernel&, const LXRect& extent, VL::ObjectArray arguments, float headroom = 0);
// Pixels that are transparent, which is more than no pixels: a render writes them.
Ref<VLImage> clearImage(const LXRect& extent);
// The image with clear pixels wherever it has none in the extent.
Ref<VLImage> amidClear(const Ref<VLImage>&, const LXRect& extent);
