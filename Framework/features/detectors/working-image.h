// Converts images to the forms that detectors search.
#pragma once
#include "Dequel/PixelBuffer.h"
#include "Velorin/VLContext.h"
#include "filters/filter-kit.h"

// Scales a size down to whole pixels if its longer side exceeds `longSide`.
LXSize sizeWithin(LXSize, double longSide);
// Stretches an image of finite area to the size, and moves it to the origin.
Ref<VLImage> stretchedTo(const Ref<VLImage>&, LXSize);

// Longest side, in pixels, of the images that request handlers get.
inline constexpr double kLongestWorkingSide = 2048;
// Renders the image's extent for a request handler, as BGRA in sRGB. Nil without a finite area.
Ref<DQPixelBuffer> workingPixels(const Ref<VLImage>&, const Ref<VLContext>&, double longSide = kLongestWorkingSide);

// Renders every pixel of the extent for readers of codes and text, as Y'CbCr. Nil if there can be no buffer of that
// size.
Ref<DQPixelBuffer> videoPixels(const Ref<VLImage>&, const Ref<VLContext>&);

// Returns the transform that turns an image upright, moves it to the origin, and scales its longer side to 1024 if that
// exceeds 1228.
LXAffineTransform ctmForImageWithBounds(const LXRect& bounds, int orientation);
// Applies the transform of ctmForImageWithBounds(). `inverseCTM` leads back from the pixels of the result's extent.
Ref<VLImage> adjustedImageFromImage(const Ref<VLImage>&, int orientation, LXAffineTransform& inverseCTM);
