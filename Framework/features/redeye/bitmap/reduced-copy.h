// On a reduced copy of a picture, a pupil of a few pixels is hardly told from its surroundings. So these are enlarged
// again to be analysed, and what changes there is reduced.
#pragma once
#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye {

// Where a bitmap lies in its picture.
struct Placement {
  int32_t fullWidth = 0, fullHeight = 0;
  BitmapRect subRectangle;

  float diagonal() const { return float(std::hypot(double(fullWidth), double(fullHeight))); }
};

// All bitmaps have four bytes a pixel.
Bitmap enlargedPart(const Bitmap& reduced, const Placement& from, const Placement& to);
// Adds to each pixel of the reduced copy the mean change of those that it stands for. Alphas stay.
void addReducedChange(const Bitmap& before, const Bitmap& after, const Placement& enlarged, Bitmap& reduced,
                      const Placement&);

}  // namespace VL::RedEye
