// Applies the kernels for the operations of VLImage.
#pragma once
#include "Velorin/VLImage.h"
#include "image/kernel-images.h"

// Applies a colour kernel. `headroom` is that of the result; 0 stands for that of the first image.
Ref<VLImage> applied(const VL::ColorKernel&, const LXRect& extent, VL::ObjectArray arguments, float headroom = 0);
// Returns an image of transparent pixels. Unlike the empty image, it has pixels, which renders write.
Ref<VLImage> clearImage(const LXRect& extent);
// Pads the image with transparent pixels to the extent.
Ref<VLImage> paddedTo(const Ref<VLImage>&, const LXRect& extent);
