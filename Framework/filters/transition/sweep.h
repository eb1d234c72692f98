// The rectangle that a transition crosses.
#pragma once
#include "Velorin/VLImage.h"

struct Span {
  double lowest, highest;
  double length() const { return highest - lowest; }
};
// What the dot product with the direction comes to in the rectangle.
Span projectionOf(const LXRect&, LXPoint direction);

// The image as it was before it was clamped, and cropped to the rectangle if it has no end then. Nil when that leaves
// nothing.
Ref<VLImage> boundedBy(const Ref<VLImage>&, const LXRect&);
