// Light that is too bright for the sensor or the display, and the light of coloured lamps.
#include "shots.h"

namespace {

TEST(RAWImages, ClippedChannelsAreRebuiltAndNeverPink) {
  // The light reaches 1 at x = 32 and 3 at the right edge. An exposure of -2 divides by 4, so
  // unclipped light comes out as x / 128, and light that stays at 1 comes out as 0.25. At x = 40,
  // the recovered picture must show 40.5 / 128 = 0.316, and the clipped one 0.25.
  const auto raw = Shot{[](double x, double) { return gray(x / 32); }}.plainFilter();
  raw->setExposure(-2);
  const Developed recovered(raw);
  raw->setHighlightRecoveryEnabled(false);
  const Developed clipped(raw);
  for (int x = 8; x < 90; x++) {
    if (x < 60) EXPECT_NEAR(recovered.green(x, 30), (x + 0.5) / 128, 0.01) << x;
    if (x > 34) EXPECT_NEAR(clipped.green(x, 30), 0.25, 0.002) << x;
    for (const auto* picture : {&recovered, &clipped}) EXPECT_LT(colorfulness(picture->at(x, 30)), 0.03) << x;
  }
}

// Twigs in front of a sky that is overexposed by 1 or 2 stops. The channels clip at different levels, which must not
// tint the twigs.
TEST(RAWImages, DarkObjectsInFrontOfClippedPixelsStayGray) {
  constexpr LXChromaticity kSun{0.3127, 0.3290}, kBulb{0.44807, 0.40755};
  const struct {
    LXChromaticity light;
    int stops;
    double slope, most = 0.025;
    bool sixBySix = false;
  } cases[] = {{kSun, 1, 0},
               {kSun, 1, 0.5},
               {kSun, 2, 0},
               {kBulb, 1, 0},
               {kBulb, 1, 0.5},
               {kBulb, 2, 0},
               {kSun, 2, 0.5, 0.06, true}};
  for (const auto& [light, stops, slope, most, sixBySix] : cases) {
    const auto twigs = [stops = stops, slope = slope](double x, double y) {
      // The remainder lies between -6 and 6, so this is the distance from the nearest twig; the
      // twigs stand 12 pixels apart. With a slope of 0.5, they move to the left by one pixel every
      // two rows.
      const double fromMiddle = std::fabs(std::remainder(x + slope * y, 12));
      // A soft step at 2 pixels from a twig's middle: the middle has 0.02, the step 0.51, and the
      // sky between the twigs almost 1. The factor lifts the sky to 2 or 4, and the exposure of
      // -stops brings it back to 1.
      return gray(std::exp2(stops) * (0.02 + 0.98 / (1 + std::exp((2 - fromMiddle) / 0.25))));
    };
    Shot shot{.scene = twigs, .redSite = stops, .sixBySix = sixBySix, .light = light};
    if (sixBySix) shot.width = shot.height = 512;
    const auto raw = shot.plainFilter();
    raw->setExposure(float(-stops));
    for (const float scale : {1.0f, 0.5f}) {
      raw->setScaleFactor(scale);
      const Developed picture(raw);
      const LXRect inside{4, 4, picture.width - 8.0, picture.height - 8.0};
      const auto color = [](const Color& c) { return encoded(std::ranges::max(c)) - encoded(std::ranges::min(c)); };
      EXPECT_LT(picture.mean(inside, color), most) << stops << " stops, slope " << slope << ", scale " << scale;
    }
  }
}

// Demosaicing derives a pixel's missing colours from the measured one. If only the latter has detail there, every
// second pixel could become a dot that differs from its surroundings.
TEST(RAWImages, ObjectsInStrongColorsHaveNoDots) {
  const auto collarOnStage = [](const Color& lamp) {
    return [=](double x, double y) {
      const double light = 0.05 + 0.95 / (1 + std::exp((x - 48 + 0.6 * (y - 32)) / 0.2));
      return Color{light * lamp[0], light * lamp[1], light * lamp[2]};
    };
  };
  const auto smallLamps = [](double x, double y) {
    constexpr int kSide = 16;
    constexpr Color kLights[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 1, 1}, {1, 0, 1}, {1, 1, 0}};
    const int column = int(x) / kSide, row = int(y) / kSide;
    // The columns differ in colour, and the rows in radius, which grows from 2.5 to 5.5 pixels
    // over four rows. The shifts of 0.3 and 0.2 pixels place the lamps differently relative to the
    // pixels: the one in column 2 and row 1 has its centre at (40.3, 24.4) instead of (40, 24).
    const double away = std::hypot(x - (column + 0.5) * kSide - 0.3 * row, y - (row + 0.5) * kSide - 0.2 * column);
    const double light = 0.5 / (1 + std::exp((away - 2.5 - row) / 0.35));
    const auto& [r, g, b] = kLights[std::clamp(column, 0, 5)];
    return Color{0.01 + light * r, 0.01 + light * g, 0.01 + light * b};
  };
  const struct {
    const char* name;
    Scene scene;
    double limit;
  } cases[] = {{"red collar", collarOnStage({0.7, 0.02, 0.03}), 0.1},
               {"blue collar", collarOnStage({0.03, 0.03, 0.7}), 0.15},
               {"small lamps", smallLamps, 0.19}};
  for (const auto& [name, scene, limit] : cases) {
    Shot shot{.scene = scene};
    const Developed mosaic(shot.plainFilter());
    // With -1 there is no mosaic, and each pixel holds all three colours. This picture of the same
    // scene is therefore the reference.
    shot.redSite = -1;
    const Developed full(shot.plainFilter());
    double most = 0;
    for (int y = 4; y < mosaic.height - 4; y++)
      for (int x = 4; x < mosaic.width - 4; x++)
        for (size_t i = 0; i < 3; i++) {
          double least = 1, greatest = 0;
          for (int near = 0; near < 9; near++) {
            const double value = encoded(full.at(x + near % 3 - 1, y + near / 3 - 1)[i]);
            least = std::min(least, value);
            greatest = std::max(greatest, value);
          }
          const double value = encoded(mosaic.at(x, y)[i]);
          // Only what lies outside the range of the 3 × 3 reference pixels counts. An edge that is
          // shifted by one pixel costs nothing, while a dot that is brighter or darker than all
          // nine counts with its distance from that range.
          most = std::max({most, least - value, value - greatest});
        }
    EXPECT_LT(most, limit) << name;
  }
}

// Such as a window by day in a room that is lit by lamps. From left to right, the light doubles every eight pixels.
TEST(RAWImages, LightsOfAnotherColorThanTheBalanceFadeToWhiteWithoutASeam) {
  constexpr int kBand = 8;
  const Color lights[] = {{1, 1, 1}, {0.5, 0.5, 1}, {0.75, 0.5, 1}, {1, 0.5, 1}, {1, 0.5, 0.75}, {1, 0.75, 0.5}};
  const Shot shot{.scene =
                      [&](double x, double y) {
                        const auto& light = lights[std::clamp(int(y / kBand), 0, 5)];
                        const double gain = std::exp2(x / 8 - 6);
                        return Color{light[0] * gain, light[1] * gain, light[2] * gain};
                      },
                  .height = 6 * kBand};
  for (const int kelvins : {2500, 3000, 12000}) {
    const auto raw = shot.plainFilter();
    raw->setBoostAmount(1);
    raw->setExposure(2);
    raw->setNeutralTemperature(float(kelvins));
    const Developed picture(raw);
    for (int band = 0; band < 6; band++) {
      // From the first pixel with a channel above 0.9 on, `least` is the smallest colour
      // difference among such pixels, and `seam` the largest rise above it. A band that fades from
      // 0.4 to 0.1 and then returns to 0.3 has a seam of 0.2 and fails; one that only fades has 0.
      double least = 1, seam = 0;
      for (int x = 4; x < 92; x++) {
        const auto c = picture.at(x, band * kBand + 4);
        const double colored = encoded(std::ranges::max(c)) - encoded(std::ranges::min(c));
        if (std::ranges::max(c) > 0.9) least = std::min(least, colored);
        seam = std::max(seam, colored - least);
      }
      EXPECT_LT(seam, 0.15) << kelvins << " K, light " << band;
    }
  }
}

// From left to right, the light doubles every eight pixels. Each band has one of nine wavelengths.
TEST(RAWImages, BlueLightsNeverGetDarkerAsTheyGetStronger) {
  constexpr int kBand = 8;
  // Each entry is the XYZ of one wavelength, in steps of 10 nm from 400 nm on, as the messages
  // below count them. Such colours lie outside sRGB: the last one has a red of about -0.31 before
  // it is scaled.
  const LXTriple spectrum[] = {{0.0143, 0.0004, 0.0679}, {0.0435, 0.0012, 0.2074}, {0.1344, 0.0040, 0.6456},
                               {0.2839, 0.0116, 1.3856}, {0.3483, 0.0230, 1.7471}, {0.3362, 0.0380, 1.7721},
                               {0.2908, 0.0600, 1.6692}, {0.1954, 0.0910, 1.2876}, {0.0956, 0.1390, 0.8130}};
  LXMatrix3 toSRGB;
  LXMatrix3Invert(LXPrimariesToXYZ({{0.64, 0.33}, {0.30, 0.60}, {0.15, 0.06}, {0.3127, 0.3290}}), toSRGB);
  const Shot shot{.scene =
                      [&](double x, double y) {
                        const auto& xyz = spectrum[std::clamp(int(y / kBand), 0, 8)];
                        const auto seen = LXMatrix3Apply(Shot::kXYZToCamera, xyz);
                        // Dividing by the camera's strongest channel makes that channel 1 at x =
                        // 64 in all nine bands, and 16 at the right edge. So the bands reach the
                        // same level at the same place, although their luminance differs widely.
                        const double light = std::exp2(x / 8 - 8) / std::ranges::max(seen);
                        return LXMatrix3Apply(toSRGB, {xyz[0] * light, xyz[1] * light, xyz[2] * light});
                      },
                  .height = 9 * kBand};
  const auto raw = shot.filter();
  for (const char* key : {kVLInputColorNoiseReductionAmountKey, kVLInputNoiseReductionSharpnessAmountKey})
    raw->setValue(0, key);
  for (const int localTone : {0, 1}) {
    raw->setLocalToneMapAmount(float(localTone));
    const Developed picture(raw);
    for (int band = 0; band < 9; band++) {
      // `luminous` and `brightest` are the highest values so far from left to right, and `drop` is
      // the deepest fall below either. Comparing with the highest value instead of the last one
      // also catches a slow decline over many pixels.
      double luminous = 0, brightest = 0, drop = 0;
      for (int x = 4; x < 92; x++) {
        const auto color = picture.at(x, band * kBand + 4);
        const double channel = std::min(std::ranges::max(color), 1.0);
        drop = std::max({drop, luminous - luminance(color), brightest - channel});
        luminous = std::max(luminous, luminance(color));
        brightest = std::max(brightest, channel);
      }
      EXPECT_LT(drop, 0.05) << 400 + 10 * band << " nm, local tone " << localTone;
      // Without this, a black band would pass, as it never gets darker.
      EXPECT_GT(brightest, 0.7) << 400 + 10 * band << " nm";
    }
  }
}

// A lamp of 460 nm shines on a wall in the light of bulbs, to which the white balance is set.
TEST(RAWImages, BlueLampsHaveNoDarkRings) {
  constexpr LXChromaticity kBulb{0.44807, 0.40755};
  LXMatrix3 toSRGB, toD50;
  LXMatrix3Invert(LXPrimariesToXYZ({{0.64, 0.33}, {0.30, 0.60}, {0.15, 0.06}, {0.3127, 0.3290}}), toSRGB);
  // The matrix that is inverted leads to D50, so `toD50` holds the way back from D50 to the white
  // of sRGB.
  LXMatrix3Invert(LXAdaptationToD50(LXChromaticityToXYZ({0.3127, 0.3290})), toD50);
  // Applied from right to left: from the bulbs' white to D50, from there to the white of sRGB, and
  // then to its primaries. The bulbs' white thus gets equal channels, and the 0.1 that the scene
  // adds is a gray wall in their light.
  const auto toScene =
      LXMatrix3Multiply(toSRGB, LXMatrix3Multiply(toD50, LXAdaptationToD50(LXChromaticityToXYZ(kBulb))));
  const Developed picture(Shot{.scene =
                                   [&](double x, double) {
                                     const double lamp = 5 * std::exp(-std::pow(x / 25, 2));
                                     const auto color =
                                         LXMatrix3Apply(toScene, {0.29 * lamp, 0.06 * lamp, 1.67 * lamp});
                                     return Color{color[0] + 0.1, color[1] + 0.1, color[2] + 0.1};
                                   },
                               .light = kBulb}
                              .filter());
  const double wall = luminance(picture.at(92, 30));
  for (int x = 2; x < 92; x++) EXPECT_GT(luminance(picture.at(x, 30)) / wall, 0.75) << x;
}

// A flower whose brightness rises by 1 % with each pixel from left to right.
TEST(RAWImages, BrightColorsFadeWithoutOutlines) {
  for (const Color& flower : {Color{1, 0.35, 0.8}, Color{1, 0.8, 0.1}, Color{0.9, 0.5, 1}, Color{1, 0.6, 0.4}}) {
    const auto raw = Shot{.scene =
                              [&](double x, double) {
                                // A channel that is 1 in the flower passes 1 at about x = 70, one
                                // of 0.8 at x = 92, and one of 0.35 at x = 175. The channels clip
                                // one after another, and each of these places could leave an
                                // outline.
                                const double light = 0.5 * std::pow(1.01, x);
                                return Color{flower[0] * light, flower[1] * light, flower[2] * light};
                              },
                          .width = 256}
                         .plainFilter();
    raw->setExposure(-2);
    const Developed picture(raw);
    double steepest = 0;
    for (int x = 4; x < 250; x++)
      for (size_t c = 0; c < 3; c++)
        steepest = std::max(steepest, std::fabs(picture.at(x + 1, 30)[c] / picture.at(x, 30)[c] - 1));
    EXPECT_LT(steepest, 0.08) << flower[1];
  }
}

// A window in a dark room, with an edge as soft as lenses draw it. The window is 200 times as bright as the room.
TEST(RAWImages, BrightEdgesHaveNeitherHazeNorBlackLinesBesideThem) {
  Shot shot{.scene = [](double x, double) { return gray(0.005 + 1 / (1 + std::exp((100 - x) / 0.5))); },
            .width = 192,
            .height = 128};
  const auto raw = shot.filter();
  raw->setSharpnessAmount(1);
  raw->setExposure(3);
  const Developed sharp(raw);
  // Sharpening darkens the dark side of an edge. The room far from the window, at x = 40, is the
  // measure: at least 0.4 of its brightness must remain up to the edge at x = 100.
  for (int x = 90; x < 100; x++) EXPECT_GT(sharp.green(x, 60) / sharp.green(40, 60), 0.4) << x;

  shot.sensitivity = 12800;
  shot.noise = 0.03;
  const Developed noisy(shot.filter());
  // At x = 92 the window's own light is below a millionth, so what is brighter here than in the
  // rest of the room has spread from the window during the development.
  EXPECT_LT(noisy.mean({84, 4, 8, 120}, luminance) / noisy.mean({8, 4, 40, 120}, luminance), 1.2);
}

// From left to right, the light doubles every eight pixels. The sensor clips at x = 72.
TEST(RAWImages, ClippedPixelsAreWhiteInAnyWhiteBalance) {
  const auto raw = Shot{[](double x, double) { return gray(std::exp2(x / 8 - 9)); }}.filter();
  for (const float kelvins : {1000.0f, 2000.0f, 3000.0f, 25000.0f})
    for (const float tint : {-150.0f, 0.0f, 100.0f, 150.0f}) {
      raw->setNeutralTemperature(kelvins);
      raw->setNeutralTint(tint);
      // Here the light is almost six times what the sensor can hold. The factors of the white
      // balance differ between the channels, so equal clipped values would get a tint if they were
      // only multiplied.
      EXPECT_LT(colorfulness(Developed(raw).at(92, 30)), 0.1) << kelvins << " K, " << tint;
    }
}

// From left to right, the light doubles every ten pixels. The sensor clips at x = 90.
TEST(RAWImages, ShadowsAreDeepAndBrightenedSkiesKeepTheirClouds) {
  const auto lightAt = [](double x) { return std::exp2(x / 10 - 9); };
  const auto filterFor = [&](double baseline) {
    constexpr uint16_t kBaselineExposure = 50730;
    return Shot{.scene = [&](double x, double) { return gray(lightAt(x)); },
                .others = {{kBaselineExposure, {SignedRational, {baseline}}}}}
        .filter();
  };
  EXPECT_LT(Developed(filterFor(0)).green(15, 30), 0.7 * lightAt(15.5));
  for (const double baseline : {0.0, 1.0, 2.65}) {
    const auto raw = filterFor(baseline);
    const Developed picture(raw);
    for (int x = 5; x < 84; x += 4)
      EXPECT_GT(encoded(picture.green(x + 4, 30)) - encoded(picture.green(x, 30)), 0.002) << baseline << " " << x;
    // The brightness doesn't jump as soon as either setting leaves its end.
    raw->setExtendedDynamicRangeAmount(0.01f);
    EXPECT_LT(picture.largestDifference(Developed(raw)), 0.03) << baseline;
    EXPECT_LT(picture.largestDifference(Developed(filterFor(baseline + 0.001))), 0.003) << baseline;

    // The tone curve comes from the file, so setExposure and setBaselineExposure have the same effect.
    raw->setExtendedDynamicRangeAmount(0);
    raw->setExposure(1);
    const Developed exposed(raw);
    // The exposure has to return to 0 first. Otherwise both settings would add up to two stops
    // instead of one.
    raw->setExposure(0);
    raw->setBaselineExposure(float(baseline + 1));
    EXPECT_LT(exposed.largestDifference(Developed(raw)), 1e-3) << baseline;
  }
}

}  // namespace
