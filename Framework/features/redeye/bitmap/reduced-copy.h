// In a downscaled photo, a pupil of a few pixels can hardly be told from its surroundings. So the eyes are upscaled for
// the analysis, and the changes made there are downscaled again.
#pragma once
#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye {

// The part of an image that a bitmap holds, and the size of the whole image.
struct Placement {
  int32_t fullWidth = 0, fullHeight = 0;
  BitmapRect subRectangle;

  float diagonal() const { return float(std::hypot(double(fullWidth), double(fullHeight))); }
};

// All bitmaps have four bytes a pixel.
Bitmap enlargedPart(const Bitmap& reduced, const Placement& from, const Placement& to);
// Adds to each pixel of the downscaled photo the average change of the pixels that it stands for. Alpha stays as it is.
void addReducedChange(const Bitmap& before, const Bitmap& after, const Placement& enlarged, Bitmap& reduced,
                      const Placement&);

}  // namespace VL::RedEye
