#include "filters/transition/sweep.h"

#include "filters/geometry/warp-geometry.h"
#include "filters/transition/sweep.vlkl.h"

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

Ref<VLImage> uncovered(const Ref<VLImage>& target, const Ref<VLImage>& source, double time) {
  const bool whole = source->isOpaque();
  if (!target || time >= 1 || (whole && LXRectContainsRect(source->extent(), target->extent()))) return target;
  const auto covering = whole ? VLImage::whiteImage()->imageByCroppingToRect(source->extent()) : source;
  return kernelImage(VL::_uncovered, target->extent(), {target, covering, within(time, 0, 1)});
}
