/*
 * Builds a pyramid of halved images, with the print found in each.
 */
#include "Strixel/Codes/Views.h"

#include <algorithm>

namespace codes {

// The first view borrows the caller's pixels, so they must outlive this object.
Views::Views(const Pixels& whole) {
  constexpr int kSmallestSide = 40;
  Pixels pixels = whole;
  for (float scale = 1;; scale *= 2) {
    views_.push_back({pixels, printsIn(pixels), scale});
    // A shorter side of 160 gives views of 160, 80 and 40.
    if (std::min(pixels.width, pixels.height) < 2 * kSmallestSide) break;
    pixels = halvings_.emplace_back(halved(pixels));
  }
}

size_t Views::showing(float length, float asPixels) const {
  size_t i = 0;
  while (i + 1 < count() && length > asPixels * views_[i].scale) i++;
  return i;
}

}  // namespace codes
