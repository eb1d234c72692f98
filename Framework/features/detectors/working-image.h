// The forms in which images are handed to what looks at them.
#pragma once
#include "Dequel/PixelBuffer.h"
#include "Velorin/VLContext.h"
#include "filters/filter-kit.h"

// The size, reduced to whole pixels if its long side is longer than that.
LXSize sizeWithin(LXSize, double longSide);
// The whole of an image of finite area, stretched over that size at the origin.
Ref<VLImage> stretchedTo(const Ref<VLImage>&, LXSize);

// The picture for a request handler: the image's extent as BGRA in sRGB. Nil without a finite area.
inline constexpr double kLongestWorkingSide = 2048;
Ref<DQPixelBuffer> workingPixels(const Ref<VLImage>&, const Ref<VLContext>&, double longSide = kLongestWorkingSide);

// The picture for readers of codes and text: every pixel of the extent, as Y'CbCr. Nil when there can be no such
// buffer.
Ref<DQPixelBuffer> videoPixels(const Ref<VLImage>&, const Ref<VLContext>&);

// Brings bounds upright to the origin, and to a long side of 1024 if theirs is longer than 1228.
LXAffineTransform ctmForImageWithBounds(const LXRect& bounds, int orientation);
// The image through that transform, and the way back from the pixels of its extent.
Ref<VLImage> adjustedImageFromImage(const Ref<VLImage>&, int orientation, LXAffineTransform& inverseCTM);
