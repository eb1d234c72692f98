#include "filters/geometry/scaling-pass.h"

#include <algorithm>

#include "Velorin/image/full-alpha.h"
#include "core/geometry.h"
#include "filters/geometry/scaling-pass.vlkl.h"

LXRect scaledPixels(const LXRect& r, double sx, double sy) {
  constexpr double kLeast = 1e-4, kOfFloats = 1e-7;
  const LXRect s = VL::Rectangle(r).scale(sx, sy);
  const double farthest = std::max({-LXRectGetMinX(s), LXRectGetMaxX(s), -LXRectGetMinY(s), LXRectGetMaxY(s)});
  return VL::pixels_around(s, std::max(kLeast, kOfFloats * farthest));
}

Ref<VLImage> scaled(const Ref<VLImage>& image, const VL::GeneralKernel& kernel, const ScalingPass& pass,
                    const Arguments& parameters) {
  const auto [sx, sy, mx, my] = pass;
  const LXRect extent = VL::Rectangle(image->extent())
                            .scale(sx, sy)
                            .inset(-mx * std::max(sx, 1.0), -my * std::max(sy, 1.0))
                            .integralize(0.0001);
  const double backX = 1 / sx, backY = 1 / sy;
  const double reachX = mx * std::max(backX, 1.0), reachY = my * std::max(backY, 1.0);
  const Region region = [=](int, const LXRect& r) {
    return VL::Rectangle(r).scale(backX, backY).inset(-reachX, -reachY).integralize(0);
  };
  // Many samples lie between pixels, and rely on bilinear interpolation.
  Arguments arguments{image->imageBySamplingLinear()};
  arguments.insert(arguments.end(), parameters.begin(), parameters.end());
  return kernelImage(kernel, extent, region, arguments);
}

// Alpha is clamped to 1, since withoutRinging() takes a larger one, which sums of images can have, for ringing at an
// edge.
Ref<VLImage> withEndlessEdge(const Ref<VLImage>& image) {
  return withFullAlphaAtMost(image)->imageByClampingToExtent();
}

Ref<VLImage> clampedNearby(const Ref<VLImage>& image, const LXRect& picture, double sx, double sy) {
  constexpr double kReach = 4;  // the farthest that any pass reads, in pixels of its result
  if (std::min(sx, sy) > 1.0 / 16) return image;
  return image->imageByClampingToRect(VL::Rectangle(picture).scale(sx, sy).inset(-kReach, -kReach).integralize(0));
}

Ref<VLImage> withoutRinging(const Ref<VLImage>& image) {
  return kernelImage(VL::_withinPicture, image->extent(), {image});
}
