// The RAW filter as applications use it, and the filters that it consists of.
#include "hand-made-files.h"
#include "showcase/showcase.h"
#include "support/log-capture.h"

namespace {

TEST(RAWInputs, OptionsOrientationAndProperties) {
  // This is a copy, so the orientation does not leak into the other tests that share kGray.
  Shot shot = kGray;
  shot.orientation = 6;
  const auto raw = VLFilter::filterWithImageData(shot.dng(), {{kVLInputScaleFactorKey, 0.5}});
  // Asks for the output image on each call, so it sees the settings made in between.
  const auto property = [&](const char* key) { return (*raw->outputImage()->properties())[key]->intValue(); };
  // Orientation 6 is a quarter turn, so the width is the scaled height of the stored picture. The
  // pixels are already upright, which is why the property says 1.
  EXPECT_EQ(std::pair(property("Orientation"), property("PixelWidth")), std::pair(1, 32));
  EXPECT_EQ(LXColorSpaceGetName(raw->outputImage()->colorSpace()), kLXColorSpaceDisplayP3);
  raw->setValue(true, kVLInputIgnoreImageOrientationKey);
  // Without the turn the scaled picture is 48 wide, and its property must pass the 6 on to whoever
  // shows it.
  EXPECT_EQ(std::pair(property("Orientation"), property("PixelWidth")), std::pair(6, 48));
  raw->setValue(false, kVLInputIgnoreImageOrientationKey);
  EXPECT_EQ(raw->valueForKey(kVLInputImageOrientationKey)->intValue(), 6);
  raw->setValue(true, "inputReturnDemosaiced");
  // The demosaiced picture still has the camera's own balance: gray 0.2 appears in red as 0.2
  // times the red of the neutral colour.
  EXPECT_NEAR(Developed(raw->outputImage()).at(40, 10)[0], 0.2 * shot.neutral()[0], 0.002);

  // The capture has to exist before the version is set, because that call writes the message.
  const LogCapture log;
  raw->setValue(5, kVLInputDecoderVersionKey);
  EXPECT_TRUE(log.has("The file does not support version 5. The version 8 will be used instead.")) << log.text();
  // The file has no such matte, so the filter must give no image instead of the main picture.
  EXPECT_FALSE(
      VLFilter::filterWithImageData(shot.dng(), {{kVLImageAuxiliaryPortraitEffectsMatte, true}})->outputImage());
  EXPECT_GT(VLFilter::supportedRawCameraModels()->count(), 500u);
}

TEST(RAWInputs, CopiesObserversAndDefaults) {
  const auto raw = VLFilter::filterWithImageData(kGray.dng(), nullptr);
  const auto number = [](const Ref<BWObject>& filter, const char* key) {
    return filter->valueForKey(key)->doubleValue();
  };
  // Digests stand for whole pictures here: equal digests mean that nothing in the output has
  // changed.
  const uint64_t digest = raw->outputImage()->digest();
  const double tint = number(raw, kVLInputNeutralTintKey);
  double seen = 0;
  // Only the temperature is set below, so a changed `seen` proves that observers of the
  // chromaticity hear of changes made through another key.
  const auto watching =
      raw->observe(kVLInputNeutralChromaticityXKey, [&] { seen = number(raw, kVLInputNeutralChromaticityXKey); });
  raw->setValue(3000, kVLInputNeutralTemperatureKey);
  EXPECT_NEAR(seen, 0.44, 0.01);
  EXPECT_EQ(number(raw, kVLInputNeutralTintKey), tint);

  // The copy is taken while the temperature is 3000. Resetting the original afterwards must not
  // reach it.
  const auto copy = raw->copy();
  raw->setValue(0.5, kVLInputScaleFactorKey);
  raw->setDefaults();
  // Both the temperature and the scale factor must be back for the digest to match the first one.
  EXPECT_EQ(raw->outputImage()->digest(), digest);
  EXPECT_EQ(number(copy, kVLInputNeutralTemperatureKey), 3000);
  EXPECT_NE(as<VLFilter>(copy)->outputImage()->digest(), digest);

  raw->setValue(0.9, kVLInputColorNoiseReductionAmountKey);
  raw->setDefaults();
  // Unlike those two, this amount keeps its value when the defaults are set.
  EXPECT_EQ(number(raw, kVLInputColorNoiseReductionAmountKey), 0.9);

  const auto brighter = VLFilter::filterWithName("VLExposureAdjust", {{kVLInputEVKey, 1}});
  raw->setValue(brighter, kVLInputLinearSpaceFilter);
  // The copy must be made before the exposure changes. Its image is requested only after that, so
  // a nested filter shared with the original would show up as a different digest.
  const auto independent = as<VLFilter>(raw->copy());
  const uint64_t bright = raw->outputImage()->digest();
  brighter->setValue(0, kVLInputEVKey);
  EXPECT_EQ(independent->outputImage()->digest(), bright);
}

TEST(RAWInputs, AStoredWhiteBalanceOpensInAnyOrder) {
  // The order of these keys is also the order of the stored values, so index 2 is the x
  // chromaticity.
  static constexpr std::array kWhitePointKeys = {kVLInputNeutralTemperatureKey, kVLInputNeutralTintKey,
                                                 kVLInputNeutralChromaticityXKey, kVLInputNeutralChromaticityYKey};
  const auto raw = kGray.filter();
  const auto valuesOf = [](const Ref<VLRAWFilter>& filter) {
    std::array<double, 4> values;
    std::ranges::transform(kWhitePointKeys, values.begin(),
                           [&](const char* key) { return filter->valueForKey(key)->doubleValue(); });
    return values;
  };
  const struct {
    LXPoint white;
    // Zero means that no temperature is set after the chromaticity.
    float temperature = 0;
  } lights[] = {
      {{0.39, 0.36}}, {{0.39, 0.36}, 4321}, {{0.64, 0.33}}, {{0.22, 0.21}}};  // the last two have no colour temperature
  for (const auto& [white, temperature] : lights) {
    raw->setNeutralChromaticity(white);
    if (temperature) raw->setNeutralTemperature(temperature);
    const auto stored = valuesOf(raw);
    // Temperature and tint cannot describe every white point, so writing them back could move it.
    // The x value must stay exactly the same.
    raw->setNeutralTemperature(raw->neutralTemperature());  // like a slider that is set to its own value
    raw->setNeutralTint(raw->neutralTint());
    EXPECT_EQ(raw->valueForKey(kVLInputNeutralChromaticityXKey)->doubleValue(), stored[2]);
    // The indices start in ascending order, so the loop visits all 24 permutations and ends when
    // the order wraps around.
    std::array order{0u, 1u, 2u, 3u};
    do {
      // A new filter for each order keeps values of the previous order from hiding a mistake.
      const auto other = kGray.filter();
      for (const size_t i : order) other->setValue(stored[i], kWhitePointKeys[i]);
      // Compared without tolerance: while the four values arrive one by one, no intermediate state
      // may leave a trace in the final ones.
      EXPECT_EQ(valuesOf(other), stored) << order[0] << order[1] << order[2] << order[3];
      // A later change of temperature must still move the white point, and not be mistaken for
      // another part of the stored balance.
      other->setNeutralTemperature(3000);
      EXPECT_NEAR(other->neutralChromaticity().x, 0.44, 0.03);
    } while (std::ranges::next_permutation(order).found);
  }
}

TEST(RAWInputs, TypedPropertiesEqualTheirInputs) {
  using RAW = VLRAWFilter;
  // Each row ties an input key to its getter and setter. The support query stays null for
  // properties that have none.
  const struct {
    const char* key;
    float (RAW::*get)() const;
    void (RAW::*set)(float);
    bool (RAW::*isSupported)() const = nullptr;
  } rows[] = {
      {"inputScaleFactor", &RAW::scaleFactor, &RAW::setScaleFactor},
      {"inputEV", &RAW::exposure, &RAW::setExposure},
      {"inputBias", &RAW::shadowBias, &RAW::setShadowBias},
      {"inputBaselineExposure", &RAW::baselineExposure, &RAW::setBaselineExposure},
      {"inputBoost", &RAW::boostAmount, &RAW::setBoostAmount},
      {"inputBoostShadowAmount", &RAW::boostShadowAmount, &RAW::setBoostShadowAmount},
      {"inputEnableEDRMode", &RAW::extendedDynamicRangeAmount, &RAW::setExtendedDynamicRangeAmount},
      {"inputNeutralTint", &RAW::neutralTint, &RAW::setNeutralTint},
      {"inputLuminanceNoiseReductionAmount", &RAW::luminanceNoiseReductionAmount,
       &RAW::setLuminanceNoiseReductionAmount, &RAW::isLuminanceNoiseReductionSupported},
      {"inputColorNoiseReductionAmount", &RAW::colorNoiseReductionAmount, &RAW::setColorNoiseReductionAmount,
       &RAW::isColorNoiseReductionSupported},
      {"inputNoiseReductionSharpnessAmount", &RAW::sharpnessAmount, &RAW::setSharpnessAmount,
       &RAW::isSharpnessSupported},
      {"inputNoiseReductionContrastAmount", &RAW::contrastAmount, &RAW::setContrastAmount, &RAW::isContrastSupported},
      {"inputNoiseReductionDetailAmount", &RAW::detailAmount, &RAW::setDetailAmount, &RAW::isDetailSupported},
      {"inputMoireAmount", &RAW::moireReductionAmount, &RAW::setMoireReductionAmount, &RAW::isMoireReductionSupported},
      {"inputLocalToneMapAmount", &RAW::localToneMapAmount, &RAW::setLocalToneMapAmount, &RAW::isLocalToneMapSupported},
  };
  // The second filter opens an ordinary photo, for which the queries in the table must answer
  // false.
  const auto raw = kGray.filter(), other = RAW::filterWithImageURL(BWURL::fileURLWithPath(showcase::photoPath()));
  // Writes through the setter and reads through the key, then the other way round. The two values
  // differ, so a write without effect is noticed, and both are exact in binary (3/8 and 5/8), so
  // they can be compared for equality.
  for (const auto& [key, get, set, isSupported] : rows) {
    (*raw.*set)(0.375f);
    EXPECT_EQ(raw->valueForKey(key)->floatValue(), 0.375f) << key;
    raw->setValue(0.625, key);
    EXPECT_EQ((*raw.*get)(), 0.625f) << key;
    if (isSupported) EXPECT_TRUE((*raw.*isSupported)() && !(*other.*isSupported)()) << key;
  }

  // Both values are above their limits: the dynamic range amount 3 is expected as 2, and the scale
  // factor 2 as 1.
  raw->setExtendedDynamicRangeAmount(3);
  raw->setScaleFactor(2);
  raw->setHighlightRecoveryEnabled(false);
  // Copied while highlight recovery is off. Turning it on in the original must leave the copy as
  // it was.
  const auto copy = as<RAW>(raw->copy());
  raw->setHighlightRecoveryEnabled(true);
  EXPECT_EQ(std::pair(copy->extendedDynamicRangeAmount(), copy->scaleFactor()), std::pair(2.f, 1.f));
  EXPECT_TRUE(raw->isHighlightRecoveryEnabled() && !copy->isHighlightRecoveryEnabled());
  EXPECT_EQ(copy->decoderVersion(), VLRAWDecoderVersion8);
}

// Runs one filter on a single pixel of four floats, 16 bytes in all. If the filter gives no image,
// the result is gray(-1), which lets tests expect a refusal like any other colour.
Color filtered(const char* name, const Color& c, const Ref<BWDictionary>& inputs) {
  const float pixel[] = {float(c[0]), float(c[1]), float(c[2]), 1};
  const auto image =
      VLImage::imageWithBitmapData(BWData::withBytes(pixel, 16), 16, {1, 1}, kVLFormatRGBAf, Ref<LXColorSpace>());
  const auto result = image->imageByApplyingFilter(name, inputs);
  return result ? Developed(result).at(0, 0) : gray(-1);
}

TEST(RAWFilters, TemperatureAdjustMakesItsLightWhite) {
  // The pixel has the same chromaticity as the white point below, so all three channels must come
  // out equal.
  const Color light = LXChromaticityToXYZ({0.4, 0.38});
  const auto adjusted = [&](const Any& version, double y) {
    return filtered("VLRAWTemperatureAdjust", light,
                    {{"inputEV", -2}, {"inputVersion", version}, {"inputWhitePoint", LXPoint{0.4, y}}});
  };
  for (size_t c = 0; c < 3; c++) {
    // An exposure of -2 divides by 4, so version 0 brings this light to 2 / 4 = 0.5, and a null
    // version to 2.55 / 4 = 0.6375.
    EXPECT_NEAR(adjusted(0, 0.38)[c], 0.5, 0.002);
    EXPECT_NEAR(adjusted(nullptr, 0.38)[c], 2.55 / 4, 0.002);
  }
  // A chromaticity with y = 0 has no finite XYZ colour, and the filter must give no image.
  EXPECT_EQ(adjusted(0, 0), gray(-1));
}

TEST(RAWFilters, GamutMappingFollowsItsDictionary) {
  const auto mapped = [](const Color& c, const Ref<BWDictionary>& changes) {
    // The dictionary is built anew for each call, so the entries that one case replaces do not
    // carry over to the next.
    const Ref<BWDictionary> raw = {{"bknd", 0},     {"btpnt", 0.25},  {"btwid", 0},    {"blamt", 1},  {"bamt", 1},
                                   {"otrcY1", 0.2}, {"otrcY2", 0.45}, {"otrcY3", 0.8}, {"otrcS2", 2}, {"otrcS4", 0.25}};
    raw->addEntriesFrom(*changes);
    return filtered("VLRAWGamutMapping", c, {{"inputRAWDictionary", raw}});
  };
  // Each case has a gray input, the changed entries and the expected green. With `bamt` 0 the
  // input 0.35 passes unchanged. `bknd` 2 gives no image, hence -1, unless `version` is 0. The
  // three `mc` entries double 0.1 to 0.2, so the result is the 0.45 of the first case, while
  // `mc11` alone gives 0.2.
  const std::tuple<double, Ref<BWDictionary>, double> cases[] = {{0.2, nullptr, 0.45},
                                                                 {0.35, nullptr, 0.7},
                                                                 {3, nullptr, 1.5},
                                                                 {-0.5, nullptr, 0},
                                                                 {0.35, {{"bamt", 0}}, 0.35},
                                                                 {0.2, {{"bknd", 1}}, 0.45},
                                                                 {0.2, {{"bknd", 2}}, -1},
                                                                 {0.2, {{"bknd", 2}, {"version", 0}}, 0.45},
                                                                 {0.1, {{"mc00", 2}, {"mc10", 2}, {"mc20", 2}}, 0.45},
                                                                 {0.1, {{"mc11", 2}}, 0.2}};
  for (const auto& [value, changes, expected] : cases)
    EXPECT_NEAR(mapped(gray(value), changes)[1], expected, 0.003) << changes->description();
  // Red is 0.12 / 0.03 = 4 times blue before the mapping, and with `bknd` 1 this ratio must
  // survive in the shadows.
  const Color shadow = mapped({0.12, 0.06, 0.03}, {{"bknd", 1}});
  EXPECT_NEAR(shadow[0] / shadow[2], 4, 0.03);
}

}  // namespace
