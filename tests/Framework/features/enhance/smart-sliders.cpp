// Statistics of photos, the inputs that a slider derives from them, and their effect on a photo.
#include "Codexa/ImageProperties.h"
#include "Velorin/VLContext.h"
#include "showcase/showcase.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace VL {
namespace {

// Checks the statistics that images report about tone, color and local light, the slider inputs
// derived from them, and the effect of filters that take those inputs. Synthetic pictures with a
// known share of each level make the expected figures computable, and handwritten dictionaries
// test the derivation without an image. Where the stages are joined, an image gives statistics,
// these and a slider value give inputs, and a filter applies the inputs to the image. Figures are
// looked up by key, and a missing key is reported by its name.
double number(const Ref<BWDictionary>& d, const char* key) {
  EXPECT_TRUE((*d)[key]) << key;
  return (*d)[key]->doubleValue();
}
vec4 grey(float v) { return {v, v, v, 1}; }
Ref<VLImage> flat(vec4 color, int width = 20, int height = 20) {
  return picture(width, height, [=](int, int) { return color; });
}
Ref<VLImage> exposed(const Ref<VLImage>& image, double stops) {
  return image->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", stops}});
}
// The average over the pixels of a rectangle, in sRGB.
template <class F>
double meanOf(const Ref<VLImage>& image, const LXRect& rect, const F& f) {
  // The buffer holds rows of rect.width pixels with four floats each, which matches the row length
  // of width * 16 bytes given to render. The rectangle needs a whole, positive width and height,
  // as an empty one would end in 0 / 0.
  std::vector<vec4> pixels(size_t(rect.width * rect.height));
  VLContext::_singletonContext()->render(image, pixels.data(), ptrdiff_t(rect.width) * 16, rect, ::kVLFormatRGBAf,
                                         VLContext::defaultRGBColorSpace());
  double sum = 0;
  for (const vec4& p : pixels) sum += f(p);
  return sum / double(pixels.size());
}
// Takes the rendered values as they are, without weighting the channels or dividing by alpha.
double brightness(vec4 p) { return (p.x + p.y + p.z) / 3; }
// Is 0 for every grey, however bright. Channels of 0.9, 0.4 and 0.1 give 0.8.
double colorfulness(vec4 p) { return std::max({p.x, p.y, p.z}) - std::min({p.x, p.y, p.z}); }

TEST(SmartToneStatistics, OfARampAwayFromTheOriginInSeveralBands) {
  // Ten rows for each level, from black to white.
  const auto column = picture(1, 2560, [](int, int y) { return grey(float(y / 10) / 255); });
  // Clamping repeats the single column sideways, so the 2,560,000 pixels still hold 1/256 of each
  // level. The shift then moves the extent's corner to (-300, 77).
  const auto s = column->imageByClampingToExtent()
                     ->imageByCroppingToRect({0, 0, 1000, 2560})
                     ->imageByApplyingTransform(LXAffineTransformMakeTranslation(-300, 77))
                     ->smartToneStatistics();
  EXPECT_EQ(s->count(), 10u);
  // A percentile is the lowest level at which the running share reaches it. Levels 0 to 5 hold
  // 6/256 = 2.3%, but 0 to 4 only 1.95%, so p02 is 5; levels 0 to 63 hold exactly 25%, so p25 is
  // 63 and not 64.
  for (const auto& [key, level] :
       {std::pair{"p02", 5}, {"p10", 25}, {"p25", 63}, {"p50", 127}, {"p98", 250}, {"whitePoint", 255}})
    EXPECT_EQ(number(s, key), level / 255.0) << key;
  // The geometric mean of 1 to 256, divided by 255: lgamma(257) is the logarithm of 256!. Counting
  // each level as one higher keeps black from contributing log(0). The result is about 0.375.
  const double mean = std::exp(std::lgamma(257) / 256) / 255;
  EXPECT_NEAR(number(s, "tonalRange"), mean, 1e-9);
  EXPECT_NEAR(number(s, "highKey"), mean, 1e-9);
  EXPECT_NEAR(number(s, "blackPoint"), 0.0031977, 1e-6);
  EXPECT_NEAR(number(s, "autoValue"), -0.068, 1e-9);
}

TEST(SmartToneStatistics, TheWhitePointExceeds1OnlyForBrighterPixels) {
  EXPECT_EQ(number(flat(grey(1))->smartToneStatistics(), "whitePoint"), 1);
  EXPECT_NEAR(number(flat(grey(1.6f))->smartToneStatistics(), "whitePoint"), 1.6, 0.005);
  // Values below black fall into the lowest level, and the white point is then 1/255 rather than 0
  // or a negative number.
  EXPECT_EQ(number(flat(grey(-0.2f))->smartToneStatistics(), "whitePoint"), 1 / 255.0);
  // White that fades out through all 8-bit levels of alpha.
  const auto soft = picture(255, 4, [](int x, int) { return vec4{1, 1, 1, 1} * (float(x + 1) / 255); });
  // Colors are premultiplied, so each column is white again once divided by its alpha. The
  // comparison is exact: rounding at a low alpha such as 1/255 must not push the white point past
  // 1.
  EXPECT_EQ(number(soft->smartToneStatistics(), "whitePoint"), 1);
}

TEST(SmartToneStatistics, SuggestAValueForTheSlider) {
  struct Tone {
    int level, columns;  // of a hundred
  };
  // Neighboring rows pin down where the suggestion changes sign. A uniform level of 14 still gives
  // 0.3, while 15 gives -0.2952, so a small shift of that limit fails here.
  const struct {
    const char* name;
    Tone tones[3];
    double value;
  } cases[] = {{"night", {{8, 100}}, 0.3288},
               {"the last without haze", {{14, 100}}, 0.3},
               {"haze", {{15, 100}}, -0.2952},
               {"ordinary", {{4, 10}, {70, 60}, {200, 30}}, 0.1707},
               {"dark with a light", {{3, 10}, {30, 60}, {250, 30}}, 0.384},
               {"without black", {{4, 10}, {40, 60}, {250, 30}}, -0.3307},
               {"light", {{2, 10}, {100, 30}, {150, 60}}, 0.1907},
               {"on white", {{2, 10}, {100, 30}, {255, 60}}, 0.6747}};
  for (const auto& [name, tones, value] : cases) {
    const auto image = picture(100, 4, [&tones](int x, int) {
      const Tone* tone = tones;
      // Finds the tone of a column by using up the widths in turn. For "ordinary", x = 75 becomes
      // 65 and then 5, which lies in the third tone. The columns of a case must add up to 100, or
      // the pointer would run past the array.
      for (; x >= tone->columns; tone++) x -= tone->columns;
      return grey(float(tone->level) / 255);
    });
    EXPECT_NEAR(number(image->smartToneStatistics(), "autoValue"), value, 1e-4) << name;
  }
}

TEST(SmartToneStatistics, TransparentPixelsDontCount) {
  const auto color = [](int x) { return vec4{0.3f + x * 0.02f, 0.4f, 0.5f, 1}; };
  const auto whole = picture(20, 20, [&](int x, int) { return color(x); });
  // Only 400 of the 3200 pixels are opaque. If the clear ones counted as black, the low
  // percentiles and the means would drop far beyond the tolerance.
  const auto cutOut = picture(80, 40, [&](int x, int y) { return x < 20 && y < 20 ? color(x) : vec4{0, 0, 0, 0}; });
  // Scales alpha along with the premultiplied color, so the color beneath the half transparency
  // stays the same.
  const auto glass = picture(20, 20, [&](int x, int) { return color(x) * 0.5f; });
  const auto tone = whole->smartToneStatistics(), colors = whole->smartColorStatistics();
  const double light = number(whole->localLightStatistics(), "localAutoValue");
  for (const auto& image : {cutOut, glass}) {
    // Iterates over the reference's own entries, so a statistic that is added later is compared as
    // well.
    for (const auto& [key, value] : *tone)
      EXPECT_NEAR(number(image->smartToneStatistics(), key.c_str()), value->doubleValue(), 0.01) << key;
    for (const auto& [key, value] : *colors)
      EXPECT_NEAR(number(image->smartColorStatistics(), key.c_str()), value->doubleValue(), 0.01) << key;
    EXPECT_NEAR(number(image->localLightStatistics(), "localAutoValue"), light, 0.02);
  }
}

TEST(SmartToneStatistics, WithoutPixelsAndWithAFlash) {
  // Both images must give the same finite figures although there is no pixel count to divide by.
  for (const auto& image : {VLImage::emptyImage(), VLImage::grayImage()}) {
    const auto s = image->smartToneStatistics();
    EXPECT_EQ(number(s, "tonalRange"), 1);
    EXPECT_EQ(number(s, "whitePoint"), 0);
    EXPECT_NEAR(number(s, "autoValue"), 0.3672, 1e-9);
  }
  // In Exif, the lowest bit of this value tells whether the flash fired: it is clear in 16 and set
  // in 25. A fired flash reduces the suggestion to 0.6 of what it would be.
  const auto autoValue = [](int flash) {
    const auto properties =
        BWDictionary::of({{kLXImagePropertyExifDictionary, BWDictionary::of({{kLXImagePropertyExifFlash, flash}})}});
    return number(flat(grey(0.03f))->imageBySettingProperties(properties)->smartToneStatistics(), "autoValue");
  };
  EXPECT_GT(autoValue(16), 0.3);
  EXPECT_NEAR(autoValue(25), 0.6 * autoValue(16), 1e-9);
}

using Tones = std::array<double, 10>;
// The position in the array decides the key, so the constants below must keep this order. Entries
// left out at the end become 0, not missing.
Ref<BWDictionary> statisticsOf(const Tones& t) {
  return BWDictionary::of({{"tonalRange", t[0]},
                           {"highKey", t[1]},
                           {"p02", t[2]},
                           {"p10", t[3]},
                           {"p25", t[4]},
                           {"p50", t[5]},
                           {"p98", t[6]},
                           {"autoValue", t[7]},
                           {"blackPoint", t[8]},
                           {"whitePoint", t[9]}});
}
// The order matches the inputs column of the table in the next test. The first six are the ones
// that the overload without local light returns, so they must stay in front.
constexpr const char* kToneInputs[] = {"inputExposure",   "inputContrast", "inputBrightness", "inputShadows",
                                       "inputHighlights", "inputBlack",    "inputLocalLight", "inputRawHighlights"};

TEST(SmartToneAdjustments, SuitTheKindOfImage) {
  constexpr Tones kDark{0.03, 0.93, 0.004, 0.008, 0.02, 0.04, 0.22, 0.33, 0.003, 0.25};
  constexpr Tones kHazy{0.22, 0.72, 0.1, 0.13, 0.17, 0.24, 0.6, -0.13, 0.06, 0.7};
  constexpr Tones kBright{0.6, 0.3, 0.2, 0.4, 0.55, 0.7, 0.97, -0.37, 0.1, 1};
  constexpr Tones kHarsh{0.15, 0.45, 0.004, 0.01, 0.05, 0.45, 1.3, 0.07, 0.003, 1.6};
  constexpr Tones kPlain{0.18, 0.7, 0.01, 0.04, 0.12, 0.2, 0.8, 0.26, 0.007, 0.95};
  // A slider at 0 changes nothing except inputRawHighlights. That is 0.5 for kHarsh at any value,
  // the only set whose white point, 1.6, exceeds 1. Large values saturate: 3 takes contrast and
  // shadows to 1.
  const struct {
    Tones tones;
    double value, localLight;
    std::array<double, 8> inputs;
  } cases[] = {
      {kDark, 0.5, 0, {0.0641, 0.3583, 0.315, 0.4919, -0.132, 0.017, 0, 0}},
      {kDark, -0.5, 0, {0, 0.3125, -0.5, 0.2812, -0.132, 0.06, 0, 0}},
      {kDark, 0.2, 0.3, {0.0734, 0.0749, 0.0945, 0.1028, -0.0396, 0.0348, 0.2045, 0}},
      {kDark, 0.8, 0.3, {0.0035, 0.4542, 0.378, 0.6235, -0.1584, 0.0055, 0.5025, 0}},
      {kHazy, 0.3, 0, {0.0194, 0.1845, 0.36, 0.2532, -0.216, 0.7573, 0, 0}},
      {kBright, 0.4, 0, {-0.075, 0.1743, 0.2952, 0.1476, -0.3646, 1.3029, 0, 0}},
      {kBright, -0.1, 0.2, {0, 0.0469, -0.075, 0.0422, -0.0873, 0.6081, 0.0608, 0}},
      {kHarsh, 0.5, 0, {-0.0938, 0.2419, 0.5906, 0.2579, -0.5148, 0.031, 0, 0.5}},
      {kHarsh, -0.5, 0, {-0.1172, 0.1929, -0.5, 0.2812, -0.731, 0.06, 0, 0.5}},
      {kHarsh, 0, 0, {0, 0, 0, 0, 0, 0, 0, 0.5}},
      {kPlain, 0.1, 0, {0.0094, 0.0442, 0.0636, 0.0362, -0.096, 0.0736, 0, 0}},
      {kPlain, -1, 0, {0, 0.625, -1, 0.75, -0.96, 0.14, 0, 0}},
      {kHarsh, -1, 0, {-0.2344, 0.3858, -1, 0.5625, -1, 0.06, 0, 0.5}},
      {kPlain, 3, 0, {-0.5625, 1, 1.9092, 1, -0.75, 0, 0, 0}},
  };
  for (const auto& c : cases) {
    // The index of the row, which works only because c is a reference into the array.
    SCOPED_TRACE(&c - cases);
    const auto eight = VLImage::smartToneAdjustmentsForValue(c.value, c.localLight, statisticsOf(c.tones));
    const auto six = VLImage::smartToneAdjustmentsForValue(c.value, statisticsOf(c.tones));
    EXPECT_EQ(six->count(), 6u);
    for (size_t i = 0; i < 8; ++i) {
      EXPECT_NEAR(number(eight, kToneInputs[i]), c.inputs[i], 1e-4) << kToneInputs[i];
      // The shorter overload knows no local light, so it can agree with the longer one only where
      // that is 0.
      if (i < 6 && c.localLight == 0) EXPECT_NEAR(number(six, kToneInputs[i]), std::clamp(c.inputs[i], -2., 2.), 1e-4);
    }
  }
}

TEST(SmartAdjustments, AreFiniteForAnyInput) {
  Tones broken;
  broken.fill(NAN);
  // No dictionary at all, NaN in every entry, equal percentiles whose differences are 0 while the
  // last three entries are 0 too, and text or infinity next to missing keys.
  const Ref<BWDictionary> statistics[] = {nullptr,
                                          statisticsOf(broken),
                                          statisticsOf({0.2, 0.2, 0.2, 0.2, 0.2, 0.2, 0.2}),
                                          {{"p98", "much"}, {"satPercentile98", 1}, {"satPercentile75", INFINITY}}};
  // The value 1e300 is finite itself but overflows to infinity as soon as it is squared.
  for (const auto& s : statistics)
    for (const double value : {0., 1., -1., 1e300, double(INFINITY), double(NAN)})
      for (const auto& inputs :
           {VLImage::smartToneAdjustmentsForValue(value, s), VLImage::smartToneAdjustmentsForValue(value, -0.3, s),
            VLImage::smartColorAdjustmentsForValue(value, s)})
        for (const auto& [key, input] : *inputs)
          EXPECT_TRUE(std::isfinite(input->doubleValue())) << key << " " << value;
}

TEST(SmartSliders, BrightenPhotosAndMakeThemMoreColorful) {
  const auto photo = showcase::photo(), dark = exposed(photo, -2);
  const auto tones = dark->smartToneStatistics(), colors = photo->smartColorStatistics();
  // Makes sure that the photo, two stops darker, counts as a dark one, since the brightness checks
  // below build on these statistics.
  EXPECT_NEAR(number(tones, "autoValue"), 0.32, 0.04);
  const auto toned = [&](double v) {
    return dark->imageByApplyingFilter("VLSmartToneFilter", VLImage::smartToneAdjustmentsForValue(v, tones));
  };
  const auto colored = [&](double v) {
    return photo->imageByApplyingFilter("VLSmartColorFilter", VLImage::smartColorAdjustmentsForValue(v, colors));
  };
  EXPECT_EQ(toned(0), dark);
  EXPECT_EQ(colored(0), photo);
  const LXRect all = photo->extent();
  // The two rounds compare 0 with -0.5 and 0.5 with 0, so the effect has to grow on both sides of
  // the neutral position. The statistics stay those of the unadjusted image.
  for (const double v : {0., 0.5}) {
    EXPECT_GT(meanOf(toned(v), all, brightness), 1.1 * meanOf(toned(v - 0.5), all, brightness));
    EXPECT_GT(meanOf(colored(v), all, colorfulness), 1.05 * meanOf(colored(v - 0.5), all, colorfulness));
  }
}

TEST(SmartColorStatistics, MeasureHowFarChannelsAreFromTheirAverage) {
  const auto none = flat(grey(0.4f))->smartColorStatistics();
  EXPECT_EQ(number(none, "satPercentile98"), 0);
  // The literal is a float widened to double, which differs from the double 0.2 in an exact
  // comparison.
  EXPECT_EQ(number(none, "satAutoValue"), 0.2f);
  // Levels of 230, 102 and 25, whose average is 119.
  const auto orange = flat(vec4{230, 102, 25, 255} * (1.f / 255))->smartColorStatistics();
  // With one color everywhere, percentiles land on exact levels: the 98th on 230, the red channel,
  // and the 75th on the average of 119.
  EXPECT_FLOAT_EQ(float(number(orange, "satPercentile75")), 119.f / 255);
  EXPECT_FLOAT_EQ(float(number(orange, "satPercentile98")), 230.f / 255);
  EXPECT_FLOAT_EQ(float(number(orange, "satPercentileG98")), 119.f / 255);
  EXPECT_NEAR(number(orange, "satAutoValue"), 25. / 255, 1e-6);
}

TEST(SmartColorAdjustments, SuitTheKindOfImage) {
  // In the first four rows, vibrancy equals value / (3 * max(p75, 0.5)): 0.6 / 2.4 = 0.25 in the
  // second. The fifth would reach 6 and is capped at 1. In the last all percentiles are 0, and the
  // inputs stay 0.
  const struct {
    double p75, p98, green98, value, vibrancy, contrast;
  } cases[] = {{0.3, 0.6, 0.5, 0.15, 0.1, 0},
               {0.8, 0.9, 0.5, 0.6, 0.25, 0.4125},
               {0.6, 0.95, 0.8, 0.9, 0.5, -0.65625},
               {0.3, 0.6, 0.5, -1.5, -1, 0},
               {0, 0.5, 0, 9, 1, 1},
               {0, 0, 0, 1, 0, 0}};
  for (const auto& c : cases) {
    const auto inputs = VLImage::smartColorAdjustmentsForValue(
        c.value, {{"satPercentile75", c.p75}, {"satPercentile98", c.p98}, {"satPercentileG98", c.green98}});
    EXPECT_NEAR(number(inputs, "inputVibrancy"), c.vibrancy, 1e-6) << &c - cases;
    EXPECT_NEAR(number(inputs, "inputContrast"), c.contrast, 1e-6) << &c - cases;
    EXPECT_EQ(number(inputs, "inputCast"), 0);
  }
}

TEST(SmartBlackAndWhiteAdjustments, LogOnceThatTheyArentNeeded) {
  const auto image = flat(grey(0.5));
  {
    // This capture ends with the block. The calls in it use up the message, which would otherwise
    // fall into the second capture.
    const LogCapture log;
    EXPECT_EQ(image->smartBlackAndWhiteStatistics()->count(), 0u);
    EXPECT_EQ(number(image->smartBlackAndWhiteAdjustmentsForValue(0.25, nullptr), "inputHue"), 0.25);
  }
  const LogCapture log;
  image->smartBlackAndWhiteStatistics();
  EXPECT_TRUE(
      image->imageByApplyingFilter("VLSmartBlackAndWhite", image->smartBlackAndWhiteAdjustmentsForValue(1, nullptr)));
  EXPECT_FALSE(log.has("no need"));
}

// Copies the bytes and widens them to int, so that they compare with plain numbers and a failure
// prints numbers instead of characters.
std::vector<int> bytesOf(const Ref<BWDictionary>& statistics, const char* key) {
  const auto data = as<BWData>((*statistics)[key]);
  return {data->bytes(), data->bytes() + data->length()};
}

TEST(LocalLightStatistics, NoCellIsEmptyWhileThereArePixels) {
  // The map has 31 by 31 cells of two bytes each, 1922 bytes in all.
  const auto everywhere = [](int first, int second) {
    std::vector<int> map;
    for (int i = 0; i < 31 * 31; ++i) map.insert(map.end(), {first, second});
    return map;
  };
  // Sides of 1, 15 and 16 pixels are shorter than the 31 cells, so several cells have to share a
  // pixel; 450 and 100 don't divide evenly. The second byte is 0.4 * 255 = 102.
  for (const auto& [width, height] : {std::pair{1, 1}, {15, 110}, {110, 16}, {450, 100}}) {
    const auto s = flat(grey(0.4f), width, height)->localLightStatistics();
    EXPECT_EQ(s->count(), 5u);
    EXPECT_EQ(bytesOf(s, "lightMap"), everywhere(84, 102)) << width;
    EXPECT_EQ(bytesOf(s, "lightMapAvg"), (std::vector{84, 102}));
    EXPECT_EQ(number(s, "localAutoValue"), 0);
  }
  for (const auto& image : {VLImage::emptyImage(), VLImage::grayImage()}) {
    const auto s = image->localLightStatisticsWithProxy(true);
    // Although the proxy is requested, the count stays at 5, so no proxy entries are added when
    // there is nothing to show.
    EXPECT_EQ(s->count(), 5u);
    EXPECT_EQ(bytesOf(s, "lightMap"), everywhere(10, 0));
    EXPECT_NEAR(number(s, "localAutoValue"), 0.3672, 1e-9);
  }
}

TEST(LocalLightStatistics, SuitTheDarkestCellUnlessTheRestIsBright) {
  for (const auto& [dark, value] : {std::pair{16, 0.3432}, {3, 0.1544}}) {
    // Each cell covers 10 by 1 pixels, so exactly 16 or 3 of the 31 columns of cells are dark.
    const auto image = picture(310, 31, [=](int x, int) { return grey(float(x < 10 * dark ? 5 : 178) / 255); });
    EXPECT_NEAR(number(image->localLightStatistics(), "localAutoValue"), value, 1e-3) << dark;
  }
}

TEST(LocalLightStatistics, LiftTheDarkHalfAndLeaveTheBrightOne) {
  // Runs with either half dark, because a light map that is applied upside down would lift the
  // wrong one.
  for (const bool darkAbove : {true, false}) {
    SCOPED_TRACE(darkAbove);
    const auto image = picture(93, 124, [=](int, int y) {
                         return grey((y >= 60) == darkAbove ? 0.03f : 0.45f);
                       })->imageByApplyingTransform(LXAffineTransformMakeTranslation(100, 50));
    const auto s = image->localLightStatisticsWithProxy(true);
    const auto lit = image->imageByApplyingFilter(
        "VLLocalLightFilter", {{"inputLightMap", (*s)["lightMap"]}, {"inputLocalLight", (*s)["localAutoValue"]}});
    // The halves meet at y = 110 after the shift. Both rectangles stay 5 pixels away from it,
    // where the light may blend from one half into the other.
    const LXRect below{100, 50, 93, 55}, above{100, 115, 93, 59}, dark = darkAbove ? above : below,
                                                                  bright = darkAbove ? below : above;
    EXPECT_GT(meanOf(lit, dark, brightness), meanOf(image, dark, brightness) + 0.015);
    EXPECT_NEAR(meanOf(lit, bright, brightness), meanOf(image, bright, brightness), 0.015);

    // The width is odd, but the rows have no padding.
    const auto proxy = bytesOf(s, "proxyLightMap"), map = bytesOf(s, "lightMap");
    EXPECT_EQ(number(s, "proxyLightMapWidth"), 93);
    EXPECT_EQ(number(s, "proxyLightMapHeight"), 124);
    ASSERT_EQ(proxy.size(), 2u * 93 * 124);
    // The two halves differ, so both ends agree only if the proxy and the map store their rows in
    // the same direction.
    EXPECT_EQ(proxy.front(), map.front());
    EXPECT_EQ(proxy.back(), map.back());
  }
}

}  // namespace
}  // namespace VL
