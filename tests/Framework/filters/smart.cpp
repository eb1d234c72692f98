// The filters behind the smart sliders. The expected colours were worked out in doubles, step by step.
#include "Velorin/VLContext.h"
#include "core/settings.h"
#include "filters/filter-kit.h"
#include "showcase/showcase.h"
#include "support/pictures.h"

namespace VL {
namespace {

using RGB = std::array<float, 3>;
// Straight colours, not yet multiplied by alpha. kGlare goes beyond both ends of 0 to 1, to show
// what the curves do with such values, and kBlack would reveal a division by zero.
constexpr RGB kSkin{0.5, 0.3, 0.2}, kSky{0.2, 0.4, 0.8}, kLeaf{0.1, 0.4, 0.05}, kGlare{1.5, 0.75, -0.1}, kBlack{},
    kGrey{0.3, 0.3, 0.3}, kNight{0.004, 0.004, 0.008};
constexpr LXRect kFew{0, 0, 2, 2};

// The fourth component starts as 1, so one multiplication scales the colour and sets the alpha.
vec4 premultiplied(RGB c, float alpha) { return vec4{c[0], c[1], c[2], 1} * alpha; }
Ref<VLImage> flat(RGB c, float alpha = 1) {
  return picture(2, 2, [=](int, int) { return premultiplied(c, alpha); });
}

// Both colours are straight; expectColors applies the alpha to each of them.
struct Case {
  Ref<BWDictionary> inputs;
  RGB from, to;
};
// With alpha 0.5, kSkin reaches the filter as (0.25, 0.15, 0.1, 0.5). A curve applied to those
// numbers, rather than to the straight colour, would miss the expected result. The tolerance
// applies after the multiplication, so at alpha 0.5 it allows 0.003 in the straight colour.
void expectColors(const char* filter, float alpha, std::initializer_list<Case> cases) {
  for (const Case& c : cases) {
    SCOPED_TRACE(c.inputs->description());
    expectPicture(
        flat(c.from, alpha)->imageByApplyingFilter(filter, c.inputs), kFew,
        [&](int, int) { return premultiplied(c.to, alpha); }, 1.5e-3f);
  }
}

TEST(SmartTone, FollowsItsCurves) {
  // Don't expect the result to rise steadily with the amount: the red of kSky goes from 0.2 to
  // 0.2885 for highlights of 0.4, to 0.4251 for 0.75, but only to 0.3304 for 1. With a brightness
  // of 5, the parts of kGlare above 1 and below 0 stay as they are while 0.75 becomes 0.9696.
  expectColors("VLSmartToneFilter", 0.5,
               {
                   {{{"inputExposure", 0.3}, {"inputBlack", 0.5}}, kSkin, {0.7483, 0.4332, 0.2757}},
                   {{{"inputBrightness", 0.5}}, kSky, {0.325, 0.5804, 0.9223}},
                   {{{"inputBrightness", 5}}, kGlare, {1.5, 0.9696, -0.1}},
                   {{{"inputBrightness", -0.5}}, kGlare, {1.1586, 0.5185, -0.1}},
                   {{{"inputBrightness", -0.5}}, kBlack, {0, 0, 0}},
                   {{{"inputHighlights", 0.4}}, kSky, {0.2885, 0.4872, 0.875}},
                   {{{"inputHighlights", 0.75}}, kSky, {0.4251, 0.608, 0.959}},
                   {{{"inputHighlights", 1}}, kSky, {0.3304, 0.487, 0.8002}},
                   {{{"inputHighlights", -0.9}}, kSky, {0.028, 0.2423, 0.73}},
                   {{{"inputHighlights", -0.5}, {"inputRawHighlights", 0.5}}, kGlare, {1.3862, 0.6465, -0.1664}},
                   {{{"inputRawHighlights", 1.5}}, kSkin, {0.5, 0.3, 0.2}},
                   {{{"inputContrast", 0.5}}, kSkin, {0.5485, 0.3398, 0.2337}},
                   {{{"inputContrast", -0.5}, {"inputExposure", -0.2}, {"inputBrightness", 0.2}},
                    kGlare,
                    {1.0272, 0.5168, -0.0758}},
               });
  const auto image = testPicture();
  const auto shadows = image->imageByApplyingFilter("VLSmartToneFilter", {{"inputShadows", 0.5}});
  // Shadows have no row in the table above. They must instead match the general filter with radius
  // 0, by digest and so without a tolerance.
  EXPECT_EQ(shadows->digest(),
            image->imageByApplyingFilter("VLHighlightShadowAdjust", {{"inputShadowAmount", 0.5}, {"inputRadius", 0}})
                ->digest());
}

// The curves keep the order of grays, and positive amounts keep white.
TEST(SmartTone, NoCurveFalls) {
  // Squaring spaces the grays so that the square root below turns them back into even steps of
  // 1/255.
  const auto ramp = picture(256, 1, [](int x, int) {
    const float v = float(x) / 255;
    return vec4{v * v, v * v, v * v, 1};
  });
  for (const char* key : {"inputExposure", "inputBrightness", "inputShadows", "inputHighlights", "inputContrast"})
    for (const double value : {-2.0, -1.0, -0.5, 0.25, 0.5, 0.75, 1.0, 2.0}) {
      const Picture p =
          rendered(Renderer::GPU, ramp->imageByApplyingFilter("VLSmartToneFilter", {{key, value}}), {0, 0, 256, 1});
      float brightest = 0, fall = 0;
      for (int x = 0; x < 256; x++) {
        // Clamping comes first, since the root of a negative value would be NAN and slip through
        // the comparisons.
        const float v = std::sqrt(std::clamp(p.at(x, 0).x, 0.0f, 1.0f));
        // Comparing with the brightest value so far, not with the left neighbour, also catches a
        // slow decline: 0.50, 0.49, 0.48 counts as a fall of 0.02. The limit of 0.025 is a little
        // over six 8-bit levels.
        fall = std::max(fall, brightest - v);
        brightest = std::max(brightest, v);
      }
      EXPECT_LT(fall, 0.025f) << key << " " << value;
      if (value > 0) EXPECT_GT(brightest, 0.99f) << key << " " << value;
    }
}

TEST(SmartTone, ABlackPointAboveWhiteInvertsNothing) {
  for (const double black : {1.25, 2.0}) {
    const auto image =
        flat(kSky)->imageByApplyingFilter("VLSmartToneFilter", {{"inputExposure", 2}, {"inputBlack", black}});
    const vec4 c = rendered(Renderer::GPU, image, kFew).at(0, 0);
    // kSky has more blue than green and more green than red, and that order must survive. Testing
    // blue alone for infinity is enough, because red and green then lie between 1 and blue, and a
    // NAN fails the comparisons.
    EXPECT_TRUE(c.x > 1 && c.y > c.x && c.z > c.y && std::isfinite(c.z)) << black;
  }
}

TEST(SmartColor, FollowsItsCurves) {
  // A vibrancy of -1 leaves the plain mean of the channels, (0.2 + 0.4 + 0.8) / 3 = 0.4667. Strong
  // vibrancy may push a channel below 0, as the -0.08 for kSkin shows, and must not be clamped. A
  // positive cast warms a gray, with more red and less blue; a negative one does the reverse to
  // kSkin.
  expectColors("VLSmartColorFilter", 0.5,
               {
                   {{{"inputVibrancy", -1}}, kSky, {0.4667, 0.4667, 0.4667}},
                   {{{"inputVibrancy", 0.3}}, kSky, {0.1465, 0.3951, 0.8925}},
                   {{{"inputVibrancy", 2}}, kSkin, {0.82, 0.22, -0.08}},
                   {{{"inputVibrancy", 1}}, kBlack, {0, 0, 0}},
                   {{{"inputContrast", 0.5}}, kSky, {0.1204, 0.2674, 0.6866}},
                   {{{"inputContrast", 2}}, kGlare, {1.5, 0.8219, -0.1}},
                   {{{"inputContrast", -1}}, kSky, {0.1587, 0.2776, 0.592}},
                   {{{"inputContrast", -0.3}}, kSkin, {0.4834, 0.2852, 0.1881}},
                   {{{"inputCast", 0.25}}, kGrey, {0.3178, 0.2997, 0.2585}},
                   {{{"inputCast", 1}}, kSky, {0.2749, 0.3665, 0.6251}},
                   {{{"inputCast", -0.3}}, kSkin, {0.4842, 0.3002, 0.2212}},
                   {{{"inputCast", -0.8}}, kGlare, {1.3575, 0.7875, -0.1}},
               });
}

TEST(SmartBlackAndWhite, WeightsHues) {
  expectColors("VLSmartBlackAndWhite", 0.5,
               {
                   {{{"inputStrength", 0}}, kSky, {0.38, 0.38, 0.38}},
                   {{{"inputHue", 0}}, kSky, {0.399, 0.399, 0.399}},
                   {{{"inputHue", 0.6}, {"inputStrength", 1}}, kSky, {0.363, 0.363, 0.363}},
                   {{{"inputHue", -0.9}, {"inputStrength", 0.8}}, kLeaf, {0.2028, 0.2028, 0.2028}},
                   {{{"inputTone", 0.5}}, kGlare, {0.8977, 0.8977, 0.8977}},
                   {{{"inputTone", -0.5}}, kSkin, {0.3092, 0.3092, 0.3092}},
                   {{{"inputNeutralGamma", 0.8}}, kGrey, {0.6737, 0.6737, 0.6737}},
                   {{{"inputNeutralGamma", -1}}, kBlack, {0, 0, 0}},
               });
  const auto filter = VLFilter::filterWithName("VLSmartBlackAndWhite", {{kVLInputImageKey, flat(kGrey)}});
  // This must be built before inputGrain is set on the same filter, or the grain would be applied
  // twice. The test then shows that the grain is the last step, after the conversion to gray.
  const auto grainy =
      filter->outputImage()->imageByApplyingFilter("VLPhotoGrain", {{"inputISO", 100.0}, {"inputAmount", 0.5}});
  filter->setValue(0.5, "inputGrain");
  EXPECT_EQ(filter->outputImage()->digest(), grainy->digest());
  // An input set to null is not the same as 0: the filter then has no output at all.
  filter->setValue(nullptr, "inputTone");
  EXPECT_FALSE(filter->outputImage());
}

Ref<BWData> mapOf(uint8_t median, uint8_t highlights) {
  // The array is a temporary that ends with this statement, so the data needs its own copy of the
  // two bytes.
  return BWData::withBytes(std::array{median, highlights}.data(), 2);
}

TEST(LocalLight, FollowsItsCurves) {
  // The amounts work together with the map. Smart shadows of 1 raise kNight from 0.004 to 0.0101
  // under the dark map (15, 10), but leave kSkin alone under the bright map (160, 250).
  expectColors("VLLocalLightFilter", 1,
               {
                   {{{"inputLocalLight", 0.8}, {"inputLightMap", mapOf(20, 60)}}, kLeaf, {0.2328, 0.757, 0.1133}},
                   {{{"inputLocalLight", 0.4}, {"inputLightMap", mapOf(160, 250)}}, kGlare, {1.4765, 0.6216, -0.1}},
                   {{{"inputSmartShadows", 1}, {"inputLightMap", mapOf(15, 10)}}, kNight, {0.0101, 0.0101, 0.0209}},
                   {{{"inputSmartShadows", 1}, {"inputLightMap", mapOf(160, 250)}}, kSkin, {0.5, 0.3, 0.2}},
                   {{{"inputLocalLight", -0.3}, {"inputSmartShadows", 0.7}, {"inputLightMap", mapOf(30, 200)}},
                    kSky,
                    {0.2893, 0.5534, 0.9517}},
               });
}

TEST(LocalLight, MapsBeginWithTheTopRowAndMustFitTheirSize) {
  // Two bytes make one pixel, the first for red and the second for green. The cases use the first
  // `length` bytes, so 18 bytes hold nine pixels.
  const std::vector<uint8_t> bytes{255, 0, 0, 255, 51, 102, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
  const auto prepared = [&](size_t length, double width, double height, const Ref<VLImage>& guide = nullptr) {
    return VLFilter::filterWithName("VLLocalLightMapPrepare",
                                    {{"inputLightMap", BWData::withBytes(bytes.data(), length)},
                                     {"inputLightMapWidth", width},
                                     {"inputLightMapHeight", height},
                                     {"inputGuideImage", guide}})
        ->outputImage();
  };
  // Image rows count from the bottom, so the first pair of bytes appears at y = 2. The last pair,
  // 51 and 102, becomes 0.2 and 0.4 at y = 0.
  expectPicture(prepared(6, 1, 3), {0, 0, 1, 3}, [](int, int y) {
    return y == 2 ? vec4{1, 0, 0, 1} : y == 1 ? vec4{0, 1, 0, 1} : vec4{0.2, 0.4, 0, 1};
  });
  // A size of 0 by 7 doesn't fit nine pixels, so the map is taken as a square of 3 by 3. With a
  // guide image, the map is enlarged to the guide's extent.
  EXPECT_TRUE(LXRectEqualToRect(prepared(18, 0, 7)->extent(), {0, 0, 3, 3}));
  EXPECT_TRUE(LXRectEqualToRect(prepared(18, 3, 3, testPicture())->extent(), testPicture()->extent()));
  EXPECT_EQ(prepared(16, 2, 4)->digest(), prepared(16, 2, 4)->digest());  // else each render enlarges it again
  EXPECT_FALSE(prepared(0, 0, 0));
  EXPECT_FALSE(prepared(17, 0, 0));
  // The product of -3 and -3 would match the nine pixels, so checking the product alone isn't
  // enough. Sizes like 1e30 don't fit an integer and have to be refused before a conversion.
  EXPECT_FALSE(prepared(18, -3, -3));
  EXPECT_FALSE(prepared(18, 1e30, 1e30));
}

TEST(SmartFilters, ReturnTheInputWhenThereIsNothingToDo) {
  const auto image = flat(kSky);
  // Local light needs both an amount and a usable map: either one alone, or a map of three bytes,
  // changes nothing. An exposure of 1e-11 counts as 0, and asking for a cube doesn't make work of
  // its own.
  const std::pair<const char*, Ref<BWDictionary>> cases[] = {
      {"VLSmartToneFilter", {{"inputLocalLight", 1}, {"inputUseCube", 1}, {"inputExposure", 1e-11}}},
      {"VLSmartColorFilter", {{"inputUseCube", 1}}},
      {"VLLocalLightFilter", {{"inputLightMap", mapOf(20, 60)}}},
      {"VLLocalLightFilter", {{"inputLocalLight", 1}}},
      {"VLLocalLightFilter", {{"inputLocalLight", 1}, {"inputLightMap", BWData::withBytes("odd", 3)}}}};
  for (const auto& [name, inputs] : cases) EXPECT_EQ(image->imageByApplyingFilter(name, inputs), image) << name;
}

// The average difference in 8-bit sRGB levels.
double meanDifference(const Ref<VLImage>& a, const Ref<VLImage>& b) {
  // The context is shared by all calls and deliberately stays alive until the process ends, so no
  // destructor runs at exit.
  static const auto& context = *new Ref<VLContext>(VLContext::context());
  const auto bytesOf = [](const Ref<VLImage>& image) {
    std::vector<uint8_t> bytes(256 * 256 * 4);
    context->render(image, bytes.data(), 256 * 4, {100, 200, 256, 256}, kVLFormatRGBA8,
                    VLContext::defaultRGBColorSpace());
    return bytes;
  };
  const auto first = bytesOf(a), second = bytesOf(b);
  double sum = 0;
  for (size_t i = 0; i < first.size(); ++i) sum += std::abs(first[i] - second[i]);
  // The sum runs over four bytes per pixel, but the divisor counts three, as equal alphas add
  // nothing. If each colour byte differs by 1, the result is 1.
  return sum / (256 * 256 * 3);
}

TEST(SmartFilters, CubesApproximateTheFilterChains) {
  const struct {
    const char *name, *slider, *setting;
  } filters[] = {{"VLSmartToneFilter", "inputBrightness", "VL_SMART_TONE_USE_CUBE"},
                 {"VLSmartColorFilter", "inputVibrancy", "VL_SMART_COLOR_USE_CUBE"}};
  const auto photo = showcase::photo();
  for (const auto& f : filters) {
    SCOPED_TRACE(f.name);
    // A cube value of 0 leaves the choice to the setting, a negative one forces the direct chain,
    // 1 gives the same as 64, and 16 is used as it is.
    const auto applied = [&](double amount, int cube) {
      return photo->imageByApplyingFilter(f.name, {{f.slider, amount}, {"inputUseCube", cube}});
    };
    const auto filter =
        VLFilter::filterWithName(f.name, {{kVLInputImageKey, flat(kSky)}, {f.slider, -0.5}, {"inputUseCube", 1}});
    // Asking twice without a change must give the same image, so the work of making the cube is
    // not repeated.
    EXPECT_EQ(filter->outputImage(), filter->outputImage());
    // The same filter gets a new image, then a new amount, then a new colour space. A cube kept
    // from an earlier step would show up as a difference from the direct chain.
    filter->setValue(photo, kVLInputImageKey);
    EXPECT_LT(meanDifference(filter->outputImage(), applied(-0.5, 0)), 1);
    filter->setValue(0.3, f.slider);
    EXPECT_LT(meanDifference(filter->outputImage(), applied(0.3, 0)), 1);
    filter->setValue(LXColorSpaceCreateWithName(kLXColorSpaceITUR_2020), "inputUseCubeColorSpace");
    EXPECT_LT(meanDifference(filter->outputImage(), applied(0.3, 0)), 1.5);

    // Both digests have to be taken before the override below, under which a cube value of 0 no
    // longer means the direct chain.
    const uint64_t direct = applied(0.3, 0)->digest(), small = applied(0.3, 16)->digest();
    EXPECT_NE(small, applied(0.3, 1)->digest());
    EXPECT_EQ(applied(0.3, 64)->digest(), applied(0.3, 1)->digest());
    const SettingOverride setting(f.setting, "16");
    EXPECT_EQ(applied(0.3, 0)->digest(), small);
    EXPECT_EQ(applied(0.3, -1)->digest(), direct);
  }
}

}  // namespace
}  // namespace VL
