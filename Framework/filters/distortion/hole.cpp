// Opens a point of the image into a transparent circle, and pushes the image outwards, so that all of it stays visible.
#include "filters/distortion/hole.vlkl.h"
#include "filters/geometry/warp-geometry.h"

namespace {

class VLHoleDistortion final : public VLFilter {
  VL_FILTER(VLHoleDistortion, VLFilter, "6", "10.4", {DistortionEffect, Video, StillImage, BuiltIn},
            "Opens a round hole in the image and pushes the image aside.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 150, .min = 0.01, .sliderMin = 0.01, .sliderMax = 1000,
           .identity = 0.1);

  bool isIdentity() override { return inputRadius->doubleValue() <= 0.1; }
  Ref<VLImage> output() override {
    if (isIdentity()) return inputImage;
    const LXPoint center = pointOf(inputCenter);
    const double radius = inputRadius->doubleValue(), radius2 = radius * radius;
    const Region region = [=](int, const LXRect& r) {
      return boundsThroughCentre(r, center, [&](LXPoint p) {
        const double distance2 = dot(p - center, p - center);
        return distance2 <= radius2 ? center : p - (p - center) * (radius2 / distance2);
      });
    };
    // Cropped, because the soft edge of an image that passes near the centre is stretched around the hole.
    const auto pushed =
        withPictureIn(LXRectIntegral(computeDOD(center, radius2)), inputImage,
                      kernelImage(VL::_holeDistortion, LXRectInfinite, region, inputImage, {vec(center), radius2}));
    return kernelImage(VL::_holeAntialias, pushed->extent(), {pushed, vec(center), radius});
  }

  LXRect computeDOD(LXPoint center, double radius2) const {
    return boundsThroughCentre(inputImage->_extentOfPicture(), center, [&](LXPoint p) {
      const double distance2 = dot(p - center, p - center);
      return distance2 < 1e-5 ? p : center + (p - center) * ((1 + std::sqrt(1 + 4 * radius2 / distance2)) / 2);
    });
  }
};

}  // namespace
