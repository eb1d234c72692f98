#include "filters/geometry/scaling-pass.h"

#include <algorithm>

static LXRect resized(const LXRect& r, double sx, double sy) {
  return LXRectApplyAffineTransform(r, LXAffineTransformMakeScale(sx, sy));
}

Ref<VLImage> scaled(const Ref<VLImage>& image, const VL::GeneralKernel& kernel, const ScalingPass& pass,
                    const Arguments& parameters) {
  const auto [sx, sy, mx, my] = pass;
  const LXRect extent = LXRectInset(resized(image->extent(), sx, sy), -mx * std::max(sx, 1.0), -my * std::max(sy, 1.0));
  const double backX = 1 / sx, backY = 1 / sy;
  const double reachX = mx * std::max(backX, 1.0), reachY = my * std::max(backY, 1.0);
  const Region region = [=](int, const LXRect& r) {
    return LXRectIntegral(LXRectInset(resized(r, backX, backY), -reachX, -reachY));
  };
  // Many reads lie between pixels, and count on their mean.
  Arguments arguments{image->imageBySamplingLinear()};
  arguments.insert(arguments.end(), parameters.begin(), parameters.end());
  return kernelImage(kernel, wholePixels(extent), region, arguments);
}

LXRect wholePixels(const LXRect& r) { return LXRectIntegral(LXRectInset(r, 0.0001, 0.0001)); }
