// Tints the parts of a user interface whose hue is in a certain range.
#include <algorithm>
#include <numbers>

#include "Velorin/SKFHueSaturationFilter.h"
#include "core/vec.h"
#include "filters/filter-kit.h"
#include "filters/interface/hue-saturation.vlkl.h"

namespace vlkernel {
// Declares the kernel as a function of C++ too, so a single colour can go through the same
// arithmetic as an image. The order of the five numbers must match the arguments in output().
vec4 _skf_hueSaturation(vec4, float centerAngle, float angleWidth, float newHue, float saturation, float brightness);
}

namespace {

constexpr double kHalfTurn = std::numbers::pi;
float degreesOf(const Ref<BWNumber>& radians) { return static_cast<float>(radians->floatValue() * (180 / kHalfTurn)); }

// Turns the inputs into degrees and the tint into the kernel's units, then applies the kernel to
// an image in output() or to one colour in _newColorByProcessingColor(). Both must pass the same
// values, or a colour would no longer match the picture next to it.
class SKFHueSaturationFilter final : public VLFilter {
  VL_FILTER(SKFHueSaturationFilter, VLFilter, .about = "Moves a range of hues to the hue and the strength of a tint.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputCenterAngle, .type = Angle, .def = 3.6651914291880923, .min = 0.0, .max = 2 * kHalfTurn,
           .sliderMin = 0.0, .sliderMax = 2 * kHalfTurn, .about = "The hue at which the range begins, in radians.");
  VL_INPUT(BWNumber, inputAngleWidth, .type = Angle, .def = kHalfTurn / 2, .min = 0.0, .max = kHalfTurn,
           .sliderMin = 0.0, .sliderMax = 2 * kHalfTurn,
           .about = "A third of the range's width, in radians. The range ends at red, however wide it is.");
  VL_INPUT(VLColor, inputTintColor, .type = Color, .def = {1, 0, 0, 1},
           .about = "The new hue; a saturation and a value of a half leave those of the picture as they are.");

  float centerAngleDegrees() const {
    // Corrects by one turn at most: -30 becomes 330 and 370 becomes 10, while exactly 360 stays.
    const float degrees = degreesOf(inputCenterAngle);
    return degrees < 0 ? degrees + 360 : degrees > 360 ? degrees - 360 : degrees;
  }
  float angleWidthDegrees() const { return static_cast<float>(within(degreesOf(inputAngleWidth), 0, 360)); }

  // The tint in the units of the kernel.
  struct Tint {
    float hue, saturation, brightness;
  };
  // The hue is in degrees. Saturation and value are mapped from 0...1 to 1...-1, so a half becomes
  // 0 and stronger tints are negative: pure red gives 0, -1, -1.
  Tint tintColorToHSV() const {
    const auto color = numbersOf(inputTintColor.object());
    const auto r = static_cast<float>(color[0]), g = static_cast<float>(color[1]), b = static_cast<float>(color[2]);
    const float value = std::max({r, g, b}), chroma = value - std::min({r, g, b});
    // A grey has no hue, and black would divide by zero below. Both get hue 0 and the number for
    // no saturation.
    if (chroma == 0 || value == 0) return {0, 1, 1 - 2 * value};
    // Counts in sixths of a turn from the largest channel: red at 0, green at 2, blue at 4. For
    // (1, 0, 0.5) this is -0.5, which becomes 5.5 and then 330 degrees.
    const float sixths = r == value ? (g - b) / chroma : g == value ? 2 + (b - r) / chroma : 4 + (r - g) / chroma;
    return {60 * (sixths < 0 ? sixths + 6 : sixths), 1 - 2 * chroma / value, 1 - 2 * value};
  }

  Ref<VLImage> output() override {
    // With no pixels or no range there is nothing to tint, and the picture is returned as it is.
    if (LXRectIsEmpty(inputImage->extent()) || angleWidthDegrees() == 0) return inputImage;
    const Tint tint = tintColorToHSV();
    return kernelImage(
        VL::_skf_hueSaturation, inputImage->extent(),
        {inputImage, centerAngleDegrees(), angleWidthDegrees(), tint.hue, tint.saturation, tint.brightness});
  }

  Ref<LXColor> _newColorByProcessingColor(const Ref<LXColor>& color) const {
    const auto c = color->components();
    // Works on three channels and alpha; a colour with another number of components is returned
    // unchanged.
    if (c.size() != 4) return color;
    const Tint tint = tintColorToHSV();
    // The kernel sees an opaque colour, and the alpha of the original is put back afterwards.
    const vec4 v = vlkernel::_skf_hueSaturation({float(c[0]), float(c[1]), float(c[2]), 1}, centerAngleDegrees(),
                                                angleWidthDegrees(), tint.hue, tint.saturation, tint.brightness);
    const double components[] = {v.x, v.y, v.z, c[3]};
    return LXColorCreate(color->colorSpace(), components);
  }
};

}  // namespace

Ref<LXColor> SKFHueSaturationColorByProcessingColor(const Ref<VLFilter>& filter, const Ref<LXColor>& color) {
  const auto* tinting = bwCast<SKFHueSaturationFilter>(filter.get());
  // A filter of another class gives null, which differs from an unchanged colour.
  return tinting ? tinting->_newColorByProcessingColor(color) : nullptr;
}
