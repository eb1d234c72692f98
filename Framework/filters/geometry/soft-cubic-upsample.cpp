/*
 * Enlarges an image with a cubic B-spline, and wraps this step as a filter with a crisp
 * rectangular result. splineEnlarged() picks a kernel for one axis or for both and hands it to
 * scaled(), whose result fades out past the edge. The filter clamps its input beforehand and crops
 * afterwards, so that fade never shows in its output.
 */
#include "core/geometry.h"
#include "filters/geometry/cubic-upsample.vlkl.h"
#include "filters/geometry/scaling-pass.h"

Ref<VLImage> splineEnlarged(const Ref<VLImage>& image, double sx, double sy) {
  constexpr double kReach = 2;  // how far the spline reaches, in pixels of the image
  if (sx == 1 && sy == 1) return image;
  // The kernels take the reciprocal of the factor. With one factor at 1, a kernel for a single
  // axis does the work, and the other axis gets no margin.
  if (sx == 1) return scaled(image, VL::_cubicUpsample10v, ScalingPass::vertical(sy, kReach), {1 / sy});
  if (sy == 1) return scaled(image, VL::_cubicUpsample10h, ScalingPass::horizontal(sx, kReach), {1 / sx});
  // The margin counts in pixels of the image when enlarging: at a factor of 8, scaled() extends
  // the result by 2 · 8 = 16 pixels on each side.
  return scaled(image, VL::_cubicUpsample10, {sx, sy, kReach, kReach}, {vec(1 / sx, 1 / sy)});
}

namespace {

class VLSoftCubicUpsample final : public VLFilter {
  VL_FILTER(VLSoftCubicUpsample, VLFilter,
            .categories = {GeometryAdjustment, Video, StillImage, BuiltIn, TavrinPrivate},
            .about = "Enlarges a picture smoothly, without ringing.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputScale, .type = Distance, .def = 8, .min = 1, .sliderMin = 1, .sliderMax = 100, .identity = 1,
           .orClass = "VLVector");  // a vector holds the factors for x and y

  LXPoint scale() const {
    // Written so that NaN, like anything below 1, becomes 1. Rounding to float can leave a factor
    // slightly too large, which scaledPixels() tolerates: 100 pixels times 1.1 give 110.000002,
    // and still 110 columns.
    const auto factor = [](double v) { return static_cast<double>(static_cast<float>(v > 1 ? v : 1)); };
    if (const auto both = as<VLVector>(inputScale.object())) return {factor(both->X()), factor(both->Y())};
    return {factor(inputScale->doubleValue()), factor(inputScale->doubleValue())};
  }
  bool isIdentity() override { return scale() == LXPoint{1, 1}; }

  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    const auto [sx, sy] = scale();
    return splineEnlarged(inputImage->imageByClampingToExtent(), sx, sy)
        ->imageByCroppingToRect(scaledPixels(inputImage->extent(), sx, sy));
  }
};

}  // namespace
