/*
 * Draws a colour wheel in a square with its corner at the origin. A kernel computes the colours
 * from the radius, brightness and softness, with or without noise, and the result is then
 * converted from the chosen colour space to the working space. An unusable colour space is refused
 * before anything is drawn.
 */
#include <cmath>

#include "Basework/Null.h"
#include "core/log.h"
#include "filters/filter-kit.h"
#include "filters/gradient/color-wheel.vlkl.h"

namespace {

class VLHueSaturationValueGradient final : public VLFilter {
  VL_FILTER(VLHueSaturationValueGradient, VLFilter, "10", "10.12", {Gradient, Video, StillImage, BuiltIn},
            "Draws a colour wheel: the hues around it, from white in the middle to full saturation at the rim.")
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 300, .min = 0, .sliderMin = 0, .sliderMax = 800);
  VL_INPUT(BWNumber, inputValue, .type = Scalar, .def = 1, .min = 0, .sliderMin = 0, .sliderMax = 1,
           .about = "The brightness of all its colours.");
  VL_INPUT(BWNumber, inputSoftness, .type = Scalar, .def = 1, .min = 0, .sliderMin = 0, .sliderMax = 1,
           .about = "How far the creases at the six pure hues are rounded.");
  VL_INPUT(BWNumber, inputDither, .type = Scalar, .def = 1, .min = 0, .sliderMin = 0, .sliderMax = 3,
           .about = "Noise that hides bands, in steps of 8 bits.");
  VL_INPUT(LXColorSpace, inputColorSpace, .about = "The space whose colours it shows; the working space without one.");

  Ref<BWDictionary> customAttributes() const override {
    const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
    return BWDictionary::of({{"inputColorSpace", BWDictionary::of({{kVLAttributeDefault, sRGB}})}});
  }

  Ref<VLImage> output() override {
    const double radius = inputRadius->doubleValue(), dither = inputDither->doubleValue();
    // Catches NaN too, and keeps 1 / radius below finite.
    if (!(radius >= 0.01)) return VLImage::emptyImage();
    // The input has an object, but it can't be had as a colour space. A BWNull is let through, and
    // means the same as no space.
    if (inputColorSpace.object() && !inputColorSpace && !as<BWNull>(inputColorSpace.object())) {
      vl_logger_api().log(BWLog::Error, "%{public}s ColorSpace must be an RGB or Gray LXColorSpaceRef.",
                          "-[VLHueSaturationValueGradient outputImage]");
      return nullptr;
    }
    // A radius of 10.3 gives 21 × 21 pixels, so the whole disc fits.
    const LXRect extent{0, 0, std::ceil(2 * radius), std::ceil(2 * radius)};
    const auto params = vec(within(inputValue->doubleValue(), 0, 1), radius, 1 / radius, inputSoftness->doubleValue());
    // Below 0.01 the noise is left out altogether. The default of 1 becomes 1 / 256.
    const auto wheel = dither >= 0.01 ? kernelImage(VL::_hsvwheeldithered, extent, {params, dither / 256})
                                      : kernelImage(VL::_hsvwheel, extent, {params});
    return wheel->imageByColorMatchingColorSpaceToWorkingSpace(inputColorSpace);
  }
};

}  // namespace
