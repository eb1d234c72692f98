// Lifts shadows and lowers highlights, depending on the brightness of a pixel's surroundings.
#include <cmath>

#include "core/metadata-property.h"
#include "filters/filter-kit.h"
#include "filters/stylize/highlight-shadow.vlkl.h"

namespace {

// Picks one of several kernels by compatibility version, radius and amounts, and gives each the
// same four parameters. The amounts can also be written to a photo's metadata and read back, which
// is why the oldest version stays selectable.
class VLHighlightShadowAdjust final : public VLFilter {
  VL_FILTER(VLHighlightShadowAdjust, VLFilter, "5", "10.7", {Stylize, Video, StillImage, HighDynamicRange, BuiltIn},
            "Brings out detail in the shadows and the highlights of a photo.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputRadius, .type = Scalar, .def = 0, .min = 0, .sliderMin = 0, .sliderMax = 10, .identity = 0,
           .about = "How far around a pixel its brightness is judged, in pixels.");
  VL_INPUT(BWNumber, inputShadowAmount, .type = Scalar, .def = 0, .min = -1, .max = 1, .sliderMin = -1, .sliderMax = 1,
           .identity = 0, .about = "Above 0 lifts the shadows, below 0 deepens them.");
  VL_INPUT(BWNumber, inputHighlightAmount, .type = Scalar, .def = 1, .min = 0, .max = 1, .sliderMin = 0.3,
           .sliderMax = 1, .identity = 1, .about = "1 leaves the highlights as they are, less darkens them.");

  // output() tells apart 0, 1 and anything higher. New filters start with 2, and only
  // _initFromProperties() here goes back to 0.
  int _defaultVersion() const override { return 2; }
  int _maxVersion() const override { return 2; }
  // Both amounts are limited here, so that rendering, the identity test and the metadata work with
  // the same numbers.
  double shadows() const { return within(inputShadowAmount->doubleValue(), -1, 1); }
  double highlights() const { return within(inputHighlightAmount->doubleValue(), 0, 1); }
  // Both amounts must be close to neutral. Shadows of 0.04 with highlights of 0.96 count as
  // unchanged, but shadows of 0.04 with highlights of 0.9 are rendered.
  bool isIdentity() override { return std::fabs(shadows()) < 0.05 && highlights() > 0.95; }

  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    const double s = shadows(), h = highlights(), radius = inputRadius->doubleValue();
    // The third number falls from 1 without a shadow amount to 0 at an amount of 0.3 in either
    // direction; 0.15 gives about 0.67. The fourth is 1 for highlights of 1, because max() stops
    // the divisor from going below 1, and sinks to about 0.67 for highlights of 0.
    const auto params = vec(s, h, within(1 - std::pow(std::fabs(s / 0.3), 1.6), 0, 1),
                            1 / std::max(1.997 - 1 / (1 + std::exp(-6 * h)), 1.0));
    const int version = compatibilityVersion();
    // Version 0 has no surroundings, so the radius is ignored.
    if (version <= 0)
      return onStraightColor(inputImage, h > 0.9999 ? VL::_shadows_noblur : VL::_highlightsAndShadows_noblur0,
                             {params});
    // Written as a negation, so that NaN also ends up here and not in the blur.
    if (!(radius > 0))
      return onStraightColor(
          inputImage, version == 1 ? VL::_highlightsAndShadows_noblur1 : VL::_highlightsAndShadows_noblur2, {params});
    // The division by alpha comes after the blur, so that transparent surroundings don't pass for
    // dark ones.
    const auto blurred = inputImage->imageByApplyingGaussianBlurWithSigma(radius)->imageByUnpremultiplyingAlpha();
    return onStraightColor(inputImage, version == 1 ? VL::_highlightsAndShadows1 : VL::_highlightsAndShadows2,
                           {blurred, params});
  }

  // Used for writing and for reading, so that both agree on the names.
  static constexpr MetadataName kShadows{kAdjustmentSpace, kAdjustmentPrefix, "Shadows"};
  static constexpr MetadataName kHighlights{kAdjustmentSpace, kAdjustmentPrefix, "Highlights"};
  Ref<BWArray> _outputProperties() const override {
    const double s = shadows(), h = highlights();
    // These limits are narrower than those of isIdentity(), so an amount can be recorded although
    // it is too small to be rendered.
    if (std::fabs(s) < 0.005 && h > 0.995) return nullptr;
    // Only the two amounts are read back by _initFromProperties(). The last entry can't express
    // deeper shadows: 0.4 becomes 10, and a negative amount 0.
    return BWArray::of(
        metadataPropertyWithBool({kCameraRawSpace, kCameraRawPrefix, "AlreadyApplied"}, false),
        metadataPropertyWithDouble(kShadows, s), metadataPropertyWithDouble(kHighlights, h),
        metadataPropertyWithDouble({kCameraRawSpace, kCameraRawPrefix, "FillLight"}, s > 0 ? s * 25 : 0));
  }
  // A photo's metadata only have the amounts, which refer to the first version, without a radius.
  bool _initFromProperties(const Ref<BWArray>& properties) override {
    const auto s = metadataPropertyArrayGetDouble(properties, kShadows.space, kShadows.name);
    const auto h = metadataPropertyArrayGetDouble(properties, kHighlights.space, kHighlights.name);
    // Leaves before any input is set, so half a pair of amounts changes nothing.
    if (!s || !h) return false;
    setValue(*s, "inputShadowAmount");
    setValue(*h, "inputHighlightAmount");
    setValue(0, kVLInputVersionKey);
    return true;
  }
};

}  // namespace
