#include <algorithm>

#include "core/geometry.h"
#include "filters/filter-kit.h"
#include "filters/geometry/cubic-upsample.vlkl.h"

namespace {

class VLSoftCubicUpsample final : public VLFilter {
  VL_FILTER(VLSoftCubicUpsample, VLFilter,
            .categories = {GeometryAdjustment, Video, StillImage, BuiltIn, TavrinPrivate})
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputScale, .type = Distance, .def = 8, .min = 1, .sliderMin = 1, .sliderMax = 100,
           .identity = 1);  // or a vector, for a factor each way

  LXPoint scale() const {
    const auto factor = [](double v) { return static_cast<double>(static_cast<float>(v > 1 ? v : 1)); };
    if (const auto both = as<VLVector>(inputScale.object())) return {factor(both->X()), factor(both->Y())};
    return {factor(inputScale->doubleValue()), factor(inputScale->doubleValue())};
  }
  bool isIdentity() override { return scale() == LXPoint{1, 1}; }

  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    const auto [sx, sy] = scale();
    const double gx = sx == 1 ? 0 : 2, gy = sy == 1 ? 0 : 2;  // the spline's reach
    const LXRect extent = VL::Rectangle(inputImage->extent()).inset(-gx, -gy).scale(sx, sy).integralize(0.0001);
    const Region region = [=](int, const LXRect& r) {
      return LXRectIsEmpty(r) ? r : LXRect(VL::Rectangle(r).scale(1 / sx, 1 / sy).inset(-gx, -gy).integralize(0.0001));
    };
    const Ref<VLImage> image = inputImage->imageBySamplingLinear();
    if (sx == 1) return kernelImage(VL::_cubicUpsample10v, extent, region, {image, 1 / sy});
    if (sy == 1) return kernelImage(VL::_cubicUpsample10h, extent, region, {image, 1 / sx});
    return kernelImage(VL::_cubicUpsample10, extent, region, {image, vec(1 / sx, 1 / sy)});
  }
};

}  // namespace
