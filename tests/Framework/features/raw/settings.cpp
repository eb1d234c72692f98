// Each setting does what its name says.
#include "chart.h"

namespace {

using Settings = std::vector<BWDictionary::Entry>;
// One row of the table below. The shot is developed with the settings in before, then again with
// setting added, and the second measure is divided by the first. The measure must therefore not be
// 0 without the setting.
struct Effect {
  Shot shot;
  Settings before;
  BWDictionary::Entry setting;
  std::function<double(const Developed&)> measure;
  double least, most;  // the allowed range of the measure with the setting, divided by that without
};

TEST(RAWImages, EachSettingDoesWhatItsNameSays) {
  const auto flat = [](Color c) { return Shot{[=](double, double) { return c; }}; };
  const Shot noisy{.scene = flat(gray(0.18)).scene, .sensitivity = 1600, .noise = 0.012};
  // The step lies between columns 47 and 48; stepOver() relies on this place.
  const Shot edge{[](double x, double) { return gray(x < 48 ? 0.2 : 0.3); }};
  // The rings get finer outwards: at radius r there are r / 192 cycles per pixel, which reaches
  // the limit of half a cycle at r = 96. Detail this fine makes a mosaic show false colours.
  const Shot zonePlate{[](double x, double y) { return gray(0.3 + 0.25 * std::cos(M_PI * (x * x + y * y) / 192)); }, 96,
                       96};
  const Shot halves{[](double x, double) { return gray(x < 150 ? 0.02 : 0.4); }, 300, 64};
  const Shot bright{[](double, double) { return gray(0.95); }};
  const LXRect all{4, 4, 88, 56};
  const auto channel = [](size_t c) { return [=](const Developed& d) { return d.at(40, 30)[c]; }; };
  const auto green = channel(1);
  const auto warmth = [](const Developed& d) { return d.at(40, 30)[0] / d.at(40, 30)[2]; };
  const auto lumaNoise = [=](const Developed& d) { return d.deviation(all, luminance); };
  const auto colorNoise = [=](const Developed& d) { return d.deviation(all, [](auto& c) { return c[0] - c[2]; }); };
  const auto falseColor = [](const Developed& d) { return d.mean({0, 0, 96, 96}, colorfulness); };
  // The height of the step is taken between two columns at equal distance from it: 48 and 47 for
  // side 1, 49 and 46 for side 2, 53 and 42 for side 6. Small sides show sharpness, the large one
  // local contrast.
  const auto stepOver = [](int side) {
    return [=](const Developed& d) { return d.green(47 + side, 30) - d.green(48 - side, 30); };
  };
  const Settings boost{{kVLInputBoostKey, 1}}, smooth{{kVLInputLuminanceNoiseReductionAmountKey, 1}};
  // The limits follow from the scene where the result is exact: one stop doubles the green, and
  // inverting 0.2 gives 0.8, four times as much. For the gamut row, 0.95 * 2 = 1.9 must pass
  // unchanged, while the picture without the setting stops at 1. The colour {0.4, 0.05, 0.2}
  // appears twice, to show that "inputHueMagMR" changes it and "inputHueMagRY" leaves it alone.
  const Effect effects[] = {
      {flat(gray(0.2)), {}, {kVLInputEVKey, 1}, green, 1.99, 2.01},
      {flat(gray(0.2)), {}, {kVLInputBaselineExposureKey, -1}, green, 0.49, 0.51},
      {flat(gray(0.04)), {}, {kVLInputBiasKey, 20}, green, 0.49, 0.51},
      {flat(gray(0.2)), {}, boost[0], green, 2.39, 2.41},
      {flat(gray(0.04)), boost, {kVLInputBoostShadowAmountKey, 2}, green, 1.2, 1.7},
      {flat(gray(0.2)), {}, {kVLInputNeutralTemperatureKey, 9000}, warmth, 1.2, 2},
      {flat(gray(0.2)), {}, {kVLInputNeutralTintKey, 60}, [&](auto& d) { return green(d) / channel(2)(d); }, 0.5, 0.9},
      {flat({0.4, 0.2, 0.05}), boost, {"inputHueMagRY", 1}, green, 1.1, 1.5},
      {flat({0.4, 0.05, 0.2}), boost, {"inputHueMagMR", 1}, channel(2), 0.6, 0.9},
      {flat({0.4, 0.05, 0.2}), boost, {"inputHueMagRY", 1}, channel(2), 0.999, 1.001},
      {bright, {{kVLInputEVKey, 1}}, {kVLInputDisableGamutMapKey, true}, green, 1.89, 1.91},
      {bright, boost, {kVLInputEnableEDRModeKey, 1}, green, 1.15, 1.3},
      {flat(gray(0.2)), {}, {kVLInputLinearSpaceFilter, VLFilter::filterWithName("VLColorInvert")}, green, 3.95, 4.05},
      {noisy, {}, smooth[0], lumaNoise, 0, 0.5},
      {edge, {}, smooth[0], stepOver(2), 0.9, 1.02},
      {noisy, smooth, {kVLInputNoiseReductionDetailAmountKey, 1}, lumaNoise, 1.3, 5},
      {noisy, smooth, {kVLInputEnableChromaticNoiseTrackingKey, false}, lumaNoise, 1.2, 5},
      {noisy, {}, {kVLInputColorNoiseReductionAmountKey, 1}, colorNoise, 0, 0.25},
      {noisy, {}, {kVLInputNoiseReductionAmountKey, 1}, lumaNoise, 0, 0.5},
      {zonePlate, {}, {kVLInputMoireAmountKey, 1}, falseColor, 0, 0.5},
      {edge, {}, {kVLInputNoiseReductionSharpnessAmountKey, 1}, stepOver(1), 1.5, 2.5},
      {edge,
       {{kVLInputNoiseReductionSharpnessAmountKey, 1}},
       {kVLInputEnableSharpeningKey, false},
       stepOver(1),
       0.4,
       0.7},
      {edge, {}, {kVLInputNoiseReductionContrastAmountKey, 1}, stepOver(6), 1.3, 2},
      {halves, {}, {kVLInputLocalToneMapAmountKey, 1}, green, 2, 4},
      {halves,
       {},
       {kVLInputLocalToneMapAmountKey, 1},
       [](auto& d) { return d.green(143, 30) / d.green(40, 30); },
       0.95,
       1.05},
  };
  for (const Effect& effect : effects) {
    SCOPED_TRACE(bwFormat("row %d: %s", int(&effect - effects), effect.setting.key));
    const auto raw = effect.shot.plainFilter();
    // These come after plainFilter(), so they override the zeros that makePlain() has set. The
    // same filter then serves for both pictures, which thus differ in a single setting.
    for (const auto& [key, value] : effect.before) raw->setValue(value, key);
    const double without = effect.measure(Developed(raw));
    raw->setValue(effect.setting.value, effect.setting.key);
    const double ratio = effect.measure(Developed(raw)) / without;
    EXPECT_GE(ratio, effect.least);
    EXPECT_LE(ratio, effect.most);
  }
}

TEST(RAWImages, WhiteBalanceComesFromTheFileOrFromAClick) {
  Shot shot{.scene = [](double x, double) { return gray(x < 60 ? 0.3 : 0); }, .light = {0.44807, 0.40755}};
  EXPECT_NEAR(shot.filter()->neutralTemperature(), 2850, 50);
  EXPECT_LT(colorfulness(Developed(shot.plainFilter()).at(30, 30)), 0.003);
  // For this still redder light just the neutral gray is checked, not the temperature.
  const Shot candle{.scene = shot.scene, .light = {0.5577, 0.4077}};
  EXPECT_LT(colorfulness(Developed(candle.plainFilter()).at(30, 30)), 0.003);

  // The file now states the default light, because neutral() ignores the real one, while sensor()
  // still exposes under it. The gray therefore keeps a cast until a click corrects it.
  shot.knowsLight = false;
  const auto raw = shot.plainFilter();
  EXPECT_GT(colorfulness(Developed(raw).at(30, 30)), 0.1);
  // A refused click must leave the temperature alone. The first point is too near the left edge,
  // where the limit lies between 8.4 and 8.5; the second falls on the black half, which has no
  // colour to measure; the third is no number.
  for (const LXPoint refused : {LXPoint{8.4, 20}, {80, 30}, {NAN, 30}}) raw->setNeutralLocation(refused);
  EXPECT_NEAR(raw->neutralTemperature(), 6500, 50);
  raw->setNeutralLocation({8.5, 20});
  EXPECT_NEAR(raw->neutralTemperature(), 2850, 50);
  EXPECT_LT(colorfulness(Developed(raw).at(30, 30)), 0.003);
}

// A file may state the colour of the light itself, or colour matrices for two lights. White balance gains of 0 count as
// missing.
TEST(RAWImages, TheLightMayBeStoredInManyWays) {
  const LXChromaticity tungsten{0.4476, 0.4074};
  const Tag matrix{SignedRational, {Shot::kXYZToCamera.begin(), Shot::kXYZToCamera.end()}};
  // The second way gives the same matrix for both lights, so the result doesn't depend on how they
  // are mixed. Its 50728 has no numbers, which makes dng() drop that tag, so the light can come
  // from 50729 alone.
  const Tags ways[] = {{{50727, {Rational, {0, 0, 0}}}},
                       {{50722, matrix},
                        {50728, {}},
                        {50729, {Rational, {tungsten.x, tungsten.y}}},
                        {50778, {Short, {17}}},
                        {50779, {Short, {21}}}}};
  for (const auto& others : ways) {
    const Shot shot{.scene = [](double x, double) { return gray(x / 96); }, .light = tungsten, .others = others};
    EXPECT_NEAR(shot.filter()->neutralTemperature(), 2856, 20);
    for (const Developed& picture : {Developed(shot.plainFilter()), Developed(VLImage::imageWithData(shot.dng()))})
      for (const int x : {20, 50, 80}) EXPECT_LT(colorfulness(picture.at(x, 30)), 0.02) << x;
  }
}

// Clipped pixels don't show the colour of the light. On the bright half of a dress the white balance stays as it is,
// and at its edge only the other half counts.
TEST(RAWImages, AClickOnClippedWhiteChangesNothing) {
  // A gray of 9 is far beyond full scale, so sensor() clips the right half.
  const auto dress = [](double x, double) { return gray(x < 48 ? 0.3 : 9); };
  const auto raw = Shot{.scene = dress, .light = {0.44807, 0.40755}, .knowsLight = false}.plainFilter();
  const float asShot = raw->neutralTemperature(), tint = raw->neutralTint();
  raw->setNeutralLocation({70, 30});
  EXPECT_EQ(raw->neutralTemperature(), asShot);
  EXPECT_EQ(raw->neutralTint(), tint);
  // Column 47 is the last one before the step, so the surroundings of the click include clipped
  // pixels. The wider tolerance of 150 allows for the smaller usable part.
  raw->setNeutralLocation({47, 30});
  EXPECT_NEAR(raw->neutralTemperature(), 2850, 150);
}

// The lens correction moves the gray card by 11 pixels to the left of its position on the sensor.
TEST(RAWImages, AClickRefersToTheCorrectedImage) {
  // On the sensor the card covers columns 17 to 29, and what surrounds it is strongly coloured, so
  // reading the wrong place gives a wrong temperature.
  const auto card = [](double x, double) { return std::fabs(x - 23) < 6 ? gray(0.3) : Color{0.4, 0.2, 0.05}; };
  const auto raw = Shot{.scene = card,
                        .width = 240,
                        .height = 180,
                        .light = {0.44807, 0.40755},
                        .knowsLight = false,
                        .demosaicedOpcodes = opcode(1, {1}, {1, -0.2, 0, 0, 0, 0, 0.5, 0.5})}
                       .plainFilter();
  // Column 12 is 108 pixels from the centre at 120, or 0.72 of the half diagonal of 150. The
  // correction reads from 0.72 * (1 - 0.2 * 0.72 * 0.72) = 0.645 of it, about 97 pixels from the
  // centre, which is column 23, the middle of the card.
  raw->setNeutralLocation({12, 90});
  EXPECT_NEAR(raw->neutralTemperature(), 2850, 50);
}

}  // namespace
