// The rectangle that a transition crosses.
#pragma once
#include "Velorin/VLImage.h"

struct Span {
  double lowest, highest;
  double length() const { return highest - lowest; }
};
// What the dot product with the direction comes to in the rectangle.
Span projectionOf(const LXRect&, LXPoint direction);

// The image, cropped to the rectangle if it has no end. Nil when that leaves nothing.
Ref<VLImage> boundedBy(const Ref<VLImage>&, const LXRect&);
