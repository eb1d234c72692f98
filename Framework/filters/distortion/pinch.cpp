// Moves everything within a radius towards the centre, and stretches what lies beyond.
#include "core/log.h"
#include "filters/distortion/pinch.vlkl.h"
#include "filters/geometry/warp-geometry.h"

namespace {

LXPoint nearestIn(const LXRect& r, LXPoint p) {
  return {std::clamp(p.x, r.x, LXRectGetMaxX(r)), std::clamp(p.y, r.y, LXRectGetMaxY(r))};
}

// Returns the bounds of an image whose points move along their rays from the centre. Strong pinches move its corners
// infinitely far, where no filter could measure it: the bounds end at this many times its size.
LXRect placeThrough(const LXRect& picture, LXPoint center, const PointMap& map) {
  constexpr double kFarthest = 1.5;
  if (LXRectIsNull(picture) || LXRectIsInfinite(picture)) return picture;
  const LXPoint nearest = nearestIn(picture, center), moved = map(nearest) - nearest;
  const LXRect around = LXRectInset(picture, -kFarthest * picture.width, -kFarthest * picture.height);
  const LXRect shown = LXRectUnion(around, LXRectOffset(around, moved.x, moved.y));
  return LXRectIntegral(boundsThroughCentre(picture, center, [&](LXPoint p) { return nearestIn(shown, map(p)); }));
}

struct Pinch {
  LXPoint center;
  double radius, scale;

  // Returns the position in the image that a point of the result shows.
  LXPoint map_point(LXPoint p) const {
    const double r = length(p - center) / radius + 0.000001;
    return center + (p - center) * (scale >= 1 && r > 1 ? std::pow(r, -scale / 2) : 1 - scale + scale / std::sqrt(r));
  }

  // Returns where a point of the image is shown.
  LXPoint map_point_inv(LXPoint p) const {
    const double distance = length(p - center), r = distance / radius;
    if (distance < 0.001) return p;
    if (scale >= 1 && r >= 1) return center + (p - center) * std::pow(r, scale / (2 - scale));
    // Solves (1 - scale) x² + scale x = r, in the form that holds at a scale of 1 too.
    const double x = 2 * r / (scale + std::sqrt(scale * scale + 4 * (1 - scale) * r));
    return center + (p - center) * (x * x / r);
  }

  LXRect computeDOD(const LXRect& extent) const {
    return placeThrough(extent, center, [this](LXPoint p) { return map_point_inv(p); });
  }

  LXRect regionOf(const LXRect& r) const {
    const LXRect region = boundsThroughCentre(r, center, [this](LXPoint p) { return map_point(p); });
    if (scale > 0) return region;
    // With a negative scale, points near the centre show the opposite side of it.
    const double turned = radius * scale * scale / (1 - scale);
    return LXRectIntersectsRect(r, squareAround(center, turned / (1 - scale)))
               ? LXRectUnion(region, squareAround(center, turned / 4))
               : region;
  }
};

class VLPinchDistortion final : public VLFilter {
  VL_FILTER(
      VLPinchDistortion, VLFilter, "6", "10.4", {DistortionEffect, Video, StillImage, BuiltIn},
      "Draws the image towards a point, and stretches what lies farther out, to at most four times the image's size.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 300, .min = 0, .sliderMin = 0, .sliderMax = 1000,
           .identity = 0, .about = "The distance from the centre at which the image stays in its place.");
  VL_INPUT(BWNumber, inputScale, .type = Scalar, .def = 0.5, .min = 0, .sliderMin = 0, .sliderMax = 2, .identity = 0,
           .about = "The strength, up to 2.");

  Ref<VLImage> output() override {
    const double asked = inputScale->floatValue();
    if (!inputImage || !(std::fabs(asked) >= 0.001)) return inputImage;
    if (asked > 2) {
      vl_logger_filter().log(BWLog::Error, "Invalid scale %g in VLPinchDistortion, must be less than 2", asked);
      return nullptr;
    }
    const Pinch pinch{pointOf(inputCenter), std::fabs(inputRadius->floatValue()), std::min(asked, 1.9)};
    if (pinch.radius < 1) return withoutRadius(pinch.center, pinch.scale);
    // Cropped, because the image's soft edge is stretched far beyond the bounds.
    return withPictureIn(
        pinch.computeDOD(inputImage->_extentOfPicture()), inputImage,
        kernelImage(pinch.scale < 1 ? VL::_pinchDistortionScaleLT1 : VL::_pinchDistortionScaleGE1, LXRectInfinite,
                    [pinch](int, const LXRect& r) { return pinch.regionOf(r); }, inputImage,
                    {vec(pinch.center), vec(pinch.radius, 1 / pinch.radius, pinch.scale, -pinch.scale / 2)}));
  }

  // Returns the effect for a radius of 0, of which only the stretching is left.
  Ref<VLImage> withoutRadius(LXPoint center, double scale) const {
    if (scale >= 0.999) return centerPixelImage(inputImage, center);
    const double a = 1 / (1 - scale);
    const LXRect place =
        placeThrough(inputImage->_extentOfPicture(), center, [=](LXPoint p) { return center + (p - center) * a; });
    return withPictureIn(place, inputImage,
                         inputImage->imageByApplyingTransform({a, 0, 0, a, (1 - a) * center.x, (1 - a) * center.y}));
  }
};

}  // namespace
