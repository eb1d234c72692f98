/*
 * Measures how far a rectangle reaches along a direction, from its corners alone, where a dot
 * product takes its extremes, and gives infinite images a finite extent.
 */
#include "filters/transition/sweep.h"

#include "filters/geometry/warp-geometry.h"

Span projectionOf(const LXRect& r, LXPoint direction) {
  Span span{INFINITY, -INFINITY};
  for (const LXPoint p : cornersOf(r)) {
    const double along = dot(p, direction);
    span = {std::fmin(span.lowest, along), std::fmax(span.highest, along)};
  }
  return span;
}

Ref<VLImage> boundedBy(const Ref<VLImage>& image, const LXRect& r) {
  if (!LXRectIsInfinite(image->extent())) return image;
  return LXRectIsEmpty(r) || LXRectIsInfinite(r) ? nullptr : image->imageByCroppingToRect(r);
}
