// Measures the rectangle that a transition crosses.
#pragma once
#include "Velorin/VLImage.h"

struct Span {
  double lowest, highest;
  double length() const { return highest - lowest; }
};
// Returns the range of the dot product with the direction in the rectangle.
Span projectionOf(const LXRect&, LXPoint direction);

// Returns the image, cropped to the rectangle if it is infinite. Nil if nothing is left.
Ref<VLImage> boundedBy(const Ref<VLImage>&, const LXRect&);
