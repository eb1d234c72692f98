// Filters based on colour science: white balance, L*a*b*, headroom, thresholds, local contrast.
#include <array>
#include <cmath>

#include "Basework/Array.h"
#include "Lattix/Color/Matrix3.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLColorKernel.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLToneMapHeadroom.h"
#include "Velorin/VLVector.h"
#include "support/pictures.h"

namespace VL {
namespace {

// Checks colour filters against numbers worked out separately, against curves that must rise
// smoothly, and against each other. Most tests put one colour through a filter: flat() makes a
// small image of it, opaque() adds alpha to a computed triple, and expectFlat() compares the whole
// square. Values are those of the working space, so they may be negative or above 1. The HDR tests
// also follow the headroom an image carries, because it decides how much white is darkened when a
// result is shown on a standard display.
vec4 opaque(const LXTriple& c) { return {float(c[0]), float(c[1]), float(c[2]), 1}; }
// The size of 8 x 8 matches the rectangle that expectFlat() looks at, so the two must be changed
// together.
Ref<VLImage> flat(vec4 color) {
  return picture(8, 8, [=](int, int) { return color; });
}
void expectFlat(const Ref<VLImage>& image, vec4 color, float tolerance = 2e-3f) {
  expectPicture(image, {0, 0, 8, 8}, [=](int, int) { return color; }, tolerance);
}

// The settings change almost nothing, but enough that no filter returns its input.
TEST(ColorScience, ColorsOutsideSRGBSurviveTheseFilters) {
  // Limiting this colour to the range from 0 to 1 would move red by 0.09 and green by 0.22, far
  // more than the tolerance of 0.005 used below.
  const LXTriple vivid{1.09, -0.22, 0.9};
  const struct {
    const char* filter;
    Ref<BWDictionary> inputs;
  } cases[] = {
      {"VLColorControls", {{"inputSaturation", 1.001}}},
      {"VLExposureAdjust", {{"inputEV", 0.001}}},
      {"VLGaussianBlur", {{"inputRadius", 1}}},
      {"VLHighlightShadowAdjust", {{"inputShadowAmount", 0.001}}},
      {"VLHueAdjust", {{"inputAngle", 0.001}}},
      {"VLLanczosScaleTransform", {{"inputScale", 1.001}}},
      {"VLMedianFilter", nullptr},
      {"VLNoiseReduction", nullptr},
      {"VLSepiaTone", {{"inputIntensity", 0.001}}},
      {"VLSharpenLuminance", {{"inputSharpness", 0.001}}},
      {"VLTemperatureAndTint", {{"inputTargetNeutral", VLVector::vectorWithX(6501, 0)}}},
      {"VLUnsharpMask", {{"inputIntensity", 0.001}}},
      {"VLVibrance", {{"inputAmount", 0.001}}},
      {"VLVignette", {{"inputIntensity", 0.0001}}},
      {"VLWhitePointAdjust", {{"inputColor", VLColor::colorWithRed(0.9999, 1, 1)}}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.filter);
    // The clamp keeps blurs and scaling from mixing in transparency at the edges, which would
    // change even a flat colour. The crop makes the result finite again.
    const auto image = flat(opaque(vivid))->imageByClampingToExtent()->imageByApplyingFilter(c.filter, c.inputs);
    expectFlat(image->imageByCroppingToRect({0, 0, 8, 8}), opaque(vivid), 5e-3f);
  }
}

TEST(ColorScience, GivesKnownColors) {
  // Computed step by step in doubles.
  const struct {
    const char* filter;
    // Null leaves the filter at its defaults.
    Ref<BWDictionary> inputs;
    LXTriple color, answer;
  } cases[] = {
      {"VLConvertRGBtoLab", {{"inputNormalize", true}}, {1, 1, 1}, {1, 0.5, 0.5}},
      {"VLConvertRGBtoLab", {{"inputNormalize", true}}, {1, 0, 0}, {0.5429, 1.1316, 1.0461}},
      {"VLConvertLabToRGB", {{"inputNormalize", true}}, {0.5429, 1.1316, 1.0461}, {1, 0, 0}},
      {"VLConvertLabToRGB", nullptr, {50, 0, 0}, {0.1842, 0.1842, 0.1842}},
      {"VLToneMapHeadroom", {{"inputSourceHeadroom", 4}}, {0.5, 0.25, 0.1}, {0.309, 0.1545, 0.0618}},
      {"VLToneMapHeadroom", {{"inputSourceHeadroom", 4}}, {5, 2.5, 1}, {1, 0.5, 0.2}},
      {"VLToneMapHeadroom", {{"inputSourceHeadroom", 2}, {"inputTargetHeadroom", 3}}, {4, 2, 1}, {2, 1, 0.5}},
      {"VLToneMapHeadroom", {{"inputTargetHeadroom", 3}}, {6, 2, 1}, {3, 1, 0.5}},
      {"VLSkyAndGrassAdjust",
       {{"inputGrassAmount", 2}, {"inputSkyAmount", 0}},
       {0.06, 0.1, 0.03},
       {0.0880, 0.1018, 0.0124}},
      {"VLSkyAndGrassAdjust",
       {{"inputGrassAmount", 0}, {"inputSkyAmount", 0}},
       {0.06, 0.1, 0.03},
       {0.0712, 0.0762, 0.0666}},
      {"VLSkyAndGrassAdjust",
       {{"inputGrassAmount", 1}, {"inputSkyAmount", -0.8}},
       {0.2, 0.35, 0.7},
       {0.0388, 0.1774, 0.6554}},
      {"VLSkyAndGrassAdjust",
       {{"inputGrassAmount", 1}, {"inputSkyAmount", 0.5}},
       {0.2, 0.35, 0.7},
       {0.1007, 0.3426, 1.0902}},
      {"VLSkyAndGrassAdjust",
       {{"inputGrassAmount", 2}, {"inputSkyAmount", 0}},
       {0.4, 0.05, 0.05},
       {0.4004, 0.0500, 0.0499}},
      {"VLLocalContrast", {{"inputStrength", 2}}, {0.1, 0.6, 0.05}, {0.1074, 0.6921, 0.0510}},
      {"VLLocalContrast", {{"inputStrength", -1}}, {1.2, 0.1, -0.1}, {1.2215, 0.1293, -0.0966}},
  };
  for (const auto& c : cases) {
    // The same filter occurs in several rows, so a failure also names the row. Its number is the
    // distance of c from the start of the array, which works only because c is a reference.
    SCOPED_TRACE(bwFormat("row %d, %s", int(&c - cases), c.filter));
    expectFlat(flat(opaque(c.color))->imageByApplyingFilter(c.filter, c.inputs), opaque(c.answer));
  }
}

// Otherwise bright clouds turn darker than the sky around them.
TEST(SkyAndGrass, KeepsTheOrderOfBrightness) {
  for (const vec4 sky : {vec4{1, 1, 1, 1}, {0.6f, 0.7f, 1, 1}, {0.25f, 0.5f, 1, 1}})
    for (const double amount : {-1.0, -0.7, -0.4, 0.5, 1.0}) {
      const auto stops = picture(64, 1, [&](int x, int) {
        // Eight pixels make one stop. The brightness doubles from x = 55 to x = 63, where it is 1,
        // and starts at about 0.004.
        const float light = std::exp2(float(x - 63) / 8);
        return vec4{sky.x * light, sky.y * light, sky.z * light, 1};
      });
      const Picture p =
          rendered(Renderer::GPU, stops->imageByApplyingFilter("VLSkyAndGrassAdjust", {{"inputSkyAmount", amount}}),
                   stops->extent());
      const auto luminance = [&](int x) { return 0.2f * p.at(x, 0).x + 0.7f * p.at(x, 0).y + 0.1f * p.at(x, 0).z; };
      // Every step must be strictly brighter than the one before. A plateau would fail as well as
      // a reversal.
      for (int x = 1; x < 64; x++) EXPECT_GT(luminance(x), luminance(x - 1)) << sky.x << " " << amount << " " << x;
    }
}

TEST(TemperatureAndTint, UsesTheBradfordTransform) {
  // The rows add up to 0.9642, 1 and 0.8249, which is the D50 white. So equal red, green and blue
  // values mean D50 in XYZ.
  constexpr LXMatrix3 kToXYZ{0.454268, 0.353316, 0.156617, 0.241899, 0.673652, 0.084449, 0.014891, 0.090623, 0.719386};
  constexpr LXMatrix3 kD65ToD50{1.0478112,  0.0228866,  -0.0501270, 0.0295424, 0.9904844,
                                -0.0170491, -0.0092345, 0.0150436,  0.7521316};
  LXMatrix3 toRGB;
  ASSERT_TRUE(LXMatrix3Invert(kToXYZ, toRGB));
  // The rightmost matrix acts first: to XYZ, then from one white to the other, then back to RGB.
  const LXMatrix3 m = LXMatrix3Multiply(toRGB, LXMatrix3Multiply(kD65ToD50, kToXYZ));
  // The same pair of whites is given twice, as x and y chromaticities and as temperature and tint.
  // Both have two components and are told apart by their size, and both must lead to the same
  // matrix.
  const Ref<BWDictionary> daylights[] = {
      {{"inputNeutral", VLVector::vectorWithX(0.312727, 0.329023)},
       {"inputTargetNeutral", VLVector::vectorWithX(0.345669, 0.358496)}},
      {{"inputNeutral", VLVector::vectorWithX(6504, 9.8)}, {"inputTargetNeutral", VLVector::vectorWithX(5002, 9.6)}}};
  for (const auto& whites : daylights)
    expectPicture(testPicture()->imageByApplyingFilter("VLTemperatureAndTint", whites), {0, 0, 64, 48},
                  [&](int x, int y) {
                    // The matrix is linear, so it may be applied to colours that are already
                    // multiplied by alpha. The alpha that opaque() adds is dropped again in favour
                    // of the pixel's own.
                    const vec4 c = testColor(x, y), out = opaque(LXMatrix3Apply(m, {c.x, c.y, c.z}));
                    return vec4{out.x, out.y, out.z, c.w};
                  });

  const auto image = testPicture();
  // Each of these must give back the image itself. Among them are a tint too small to matter, a
  // chromaticity whose y is almost zero, by which XYZ would be divided, and a tint that isn't a
  // number.
  for (const LXPoint p : {LXPoint{6500, 0.05}, {1000, 0}, {0.3, 1e-30}, {5000, NAN}})
    EXPECT_EQ(image->imageByApplyingFilter("VLTemperatureAndTint", {{"inputNeutral", VLVector::vectorWithX(p.x, p.y)}}),
              image);
}

TEST(TemperatureAndTint, WorksOnTheValuesOfTheWorkingSpace) {
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const auto card =
      VLImage::imageWithColor(VLColor::colorWithRed(0.2, 0.6, 0.9))
          ->imageByApplyingFilter("VLTemperatureAndTint", {{"inputNeutral", LXPoint{0.3127, 0.329}},
                                                           {"inputTargetNeutral", LXPoint{0.3457, 0.3585}}});
  std::array<float, 4> c{};
  // The working space is sRGB with its curve, so the white is adapted on encoded values. Blue
  // falls from 0.9 to 0.661. The buffer holds one pixel of four floats, and its size is also the
  // length of a row.
  VLContext::contextWithOptions({{kVLContextWorkingColorSpace, sRGB}})
      ->render(card, c.data(), sizeof c, {0, 0, 1, 1}, kVLFormatRGBAf, sRGB);
  EXPECT_NEAR(c[0], 0.282, 2e-3);
  EXPECT_NEAR(c[1], 0.595, 2e-3);
  EXPECT_NEAR(c[2], 0.661, 2e-3);
  // The result of an HDR image is still one.
  const auto pq = LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ);
  const auto hdrImage = flat({0.7f, 0.7f, 0.7f, 1})->imageByColorMatchingColorSpaceToWorkingSpace(pq);
  const auto warm = hdrImage->imageByApplyingFilter("VLTemperatureAndTint", {{"inputNeutral", LXPoint{6000, 0}}});
  // The filter must pass on where the image came from, though its own pixels no longer are in that
  // space.
  EXPECT_EQ(warm->baseColorSpace(), pq);
  EXPECT_FALSE(warm->colorSpace());
}

// No real light has these tints, but the slider reaches them.
TEST(TemperatureAndTint, ChangesSteadilyBeyondRealLights) {
  // Starts at zero, so the first tint only has to give a positive blue.
  float last = 0;
  for (int tint = -150; tint <= 150; tint += 10) {
    const auto gray = flat({0.5f, 0.5f, 0.5f, 1});
    const vec4 c = rendered(gray->imageByApplyingFilter("VLTemperatureAndTint",
                                                        {{"inputNeutral", VLVector::vectorWithX(2850, tint)}}),
                            {0, 0, 1, 1})
                       .at(0, 0);
    // A light of 2850 K is warm, so correcting it must turn gray bluish at each tint.
    EXPECT_GT(c.z, c.x) << tint;
    // Blue may fall by less than a fifth from one tint to the next. Together with the upper bound
    // of 8, this catches jumps and poles in the conversion.
    EXPECT_GT(c.z, last * 0.8f) << tint;
    EXPECT_LT(c.z, 8) << tint;
    last = c.z;
  }
}

TEST(TemperatureAndTint, StoresAColorAsTemperatureAndTint) {
  // Reads the neutral back from the filter, to see in which form it is kept.
  const auto stored = [](const Ref<VLVector>& neutral) {
    return as<VLVector>(
        VLFilter::filterWithName("VLTemperatureAndTint", {{"inputNeutral", neutral}})->valueForKey("inputNeutral"));
  };
  // Three components are a colour and are turned into two numbers, temperature and tint. Equal
  // ones give 6500. Four components are kept as they are.
  const auto gray = stored(VLVector::vectorWithX(0.5, 0.5, 0.5)), warm = stored(VLVector::vectorWithX(1, 0.8, 0.6));
  EXPECT_EQ(gray->count(), 2u);
  EXPECT_NEAR(gray->X(), 6500, 2);
  EXPECT_NEAR(warm->X(), 3816, 1);
  EXPECT_NEAR(warm->Y(), -9.6, 0.1);
  EXPECT_EQ(stored(VLVector::vectorWithX(1, 0.8, 0.6, 1))->count(), 4u);
}

TEST(TemperatureAndTint, MakesAGrayCardGrayInAnyLight) {
  const struct {
    const char* light;
    vec4 card;
  } cases[] = {{"a bulb", {0.5f, 0.24f, 0.08f, 1}},
               {"a candle", {0.5f, 0.11f, 0.002f, 1}},
               {"a sodium lamp", {0.5f, 0.2f, 0.001f, 1}},
               {"embers", {0.5f, 0.03f, 0.001f, 1}},
               {"a blue lamp", {0.05f, 0.15f, 0.5f, 1}}};
  for (const auto& [light, card] : cases) {
    // A neutral given as a colour is encoded, while the card's values are linear. The square root
    // stands in for the curve here: 0.5 becomes 0.707 and 0.24 becomes 0.49.
    const auto neutral = VLVector::vectorWithX(std::sqrt(card.x), std::sqrt(card.y), std::sqrt(card.z));
    const vec4 c =
        rendered(flat(card)->imageByApplyingFilter("VLTemperatureAndTint", {{"inputNeutral", neutral}}), {0, 0, 1, 1})
            .at(0, 0);
    // Black would pass the next two checks, since its channels are equal, so some light must be
    // left.
    EXPECT_GT(c.y, 0.01) << light;
    EXPECT_NEAR(c.x, c.y, 0.01 * c.y) << light;
    EXPECT_NEAR(c.z, c.y, 0.01 * c.y) << light;
  }
}

// Two colours with alpha are laid over black and over white, and the larger of the two differences
// counts. Opaque black and full transparency look alike over black but differ by 100 over white.
TEST(LabDeltaE, TakesTheLargerDifferenceOverBlackAndWhite) {
  const struct {
    vec4 a, b;
    // The numbers fit the CIE94 formula with the geometric mean of both chromas. Red and green
    // have chromas of 106.9 and 113.3, with a mean of 110.0, which reduces the difference in hue
    // from 160.3 to 60.5 and gives 69.17 in all. White has no chroma, so nothing is reduced and
    // red to white is the plain distance, 116.24.
    float difference;
  } cases[] = {
      {{0.3f, 0.5f, 0.1f, 1}, {0.3f, 0.5f, 0.1f, 1}, 0},
      {{0, 0, 0, 1}, {1, 1, 1, 1}, 100},
      {{0, 0, 0, 1}, {0, 0, 0, 0}, 100},     // differs only over white
      {{1, 1, 1, 1}, {0, 0, 0, 0}, 100},     // differs only over black
      {{1, 0, 0, 1}, {0, 1, 0, 1}, 69.17f},  // L*a*b* (54.29, 80.85, 69.90), (87.82, -79.23, 80.99)
      {{1, 0, 0, 1}, {1, 1, 1, 1}, 116.24f},
  };
  for (const auto& c : cases) {
    const float d = c.difference;
    // The difference is written to all four channels, alpha included.
    expectFlat(flat(c.a)->imageByApplyingFilter("VLLabDeltaE", {{"inputImage2", flat(c.b)}}), {d, d, d, d}, 0.1f);
  }
  // Without a second image, the result still has the extent of the first.
  EXPECT_EQ(testPicture()->imageByApplyingFilter("VLLabDeltaE")->extent(), (LXRect{0, 0, 64, 48}));
}

TEST(ToneMapHeadroom, RisesSmoothlyToTheTarget) {
  // With headrooms of 3 and 2 the middle control point lies halfway, where the curve's general formula has no solution.
  for (const auto [source, target] : {std::array{4.0, 1.0}, {8.0, 2.5}, {3.0, 2.0}}) {
    SCOPED_TRACE(source);
    // Pixel 100 lies exactly at the source headroom, and the pixels up to 109 lie above it, so the
    // end of the curve is tested too.
    const auto level = [&](int x) { return float(source * x / 100); };
    const auto filter = VLFilter::filterWithName(
        "VLToneMapHeadroom",
        {{"inputImage", picture(110, 1, [&](int x, int) { return vec4{level(x), level(x), level(x), 1} * 0.5f; })},
         {"inputSourceHeadroom", source},
         {"inputTargetHeadroom", target}});
    const auto mapped = [&](int x) {
      // Asks for the curve at a single value. The same filter object serves here and for the
      // image, so both use the same settings.
      return VLToneMapHeadroomOutputValue(filter, as<BWNumber>(Any(level(x))))->floatValue();
    };
    for (int x = 1; x < 109; ++x) {
      EXPECT_GE(mapped(x) + 1e-3, mapped(x - 1)) << x;
      // On a smooth curve a value lies close to the middle of its neighbours, while a sudden
      // change of slope shows as a gap. The loop ends at 108 because it reads one pixel further.
      EXPECT_NEAR(mapped(x), (mapped(x - 1) + mapped(x + 1)) / 2, 5e-3) << "no knee at " << x;
    }
    EXPECT_NEAR(mapped(100), target, 1e-3);
    expectPicture(filter->outputImage(), {0, 0, 110, 1},
                  [&](int x, int) { return vec4{mapped(x), mapped(x), mapped(x), 1} * 0.5f; });
    EXPECT_EQ(filter->outputImage()->contentHeadroom(), target);
  }
  const auto image = testPicture();
  EXPECT_EQ(image->imageByApplyingFilter("VLToneMapHeadroom", {{"inputTargetHeadroom", 0}}), image);
}

// Tone mapping for standard displays makes white darker. If a filter has limited an HDR image to white, nothing is left
// to compress.
TEST(HDRImages, ThatWereLimitedToWhiteArentToneMapped) {
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const auto hdrImage =
      flat({0.9f, 0.9f, 0.9f, 1})
          ->imageByColorMatchingColorSpaceToWorkingSpace(LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ));
  const auto white = VLImage::whiteImage();
  // Two white pixels, used as gradient, palette and small foreground. Pixel (0, 0), the one
  // shown() reads, is covered by it.
  const auto row = white->imageByCroppingToRect({0, 0, 2, 1});
  const struct {
    const char* filter;
    Ref<BWDictionary> inputs;
  } cases[] = {
      {"VLToneMapHeadroom", nullptr},
      {"VLColorClamp", nullptr},
      {"VLColorMap", {{"inputGradientImage", row}}},
      {"VLColorThreshold", nullptr},
      {"VLDotScreen", nullptr},
      {"VLMaskToAlpha", nullptr},
      {"VLMinimumCompositing", {{kVLInputBackgroundImageKey, white}}},
      {"VLMultiplyBlendMode", {{kVLInputBackgroundImageKey, white}}},
      {"VLPalettize", {{"inputPaletteImage", row}}},
      {"VLSmartBlackAndWhite", nullptr},
      {"VLToneCurve", {{"inputPoint1", LXPoint{0.25, 0.2}}}},
  };
  // Renders one pixel to sRGB as a display would show it. In these tests the pixel is gray or
  // white, so green is enough.
  const auto shown = [&](const Ref<VLImage>& image) {
    vec4 c{};
    VLContext::context()->render(image, &c, sizeof c, {0, 0, 1, 1}, kVLFormatRGBAf, sRGB);
    return std::min(c.y, 1.0f);  // displays show no more than 1
  };
  // The rest of the test depends on this: white over an untouched HDR image does turn darker.
  EXPECT_LT(shown(white->imageByCroppingToRect({0, 0, 4, 4})->imageByCompositingOverImage(hdrImage)), 0.95f);
  for (const auto& c : cases) {
    const auto image = hdrImage->imageByApplyingFilter(c.filter, c.inputs);
    EXPECT_EQ(image->contentHeadroom(), 1) << c.filter;
    EXPECT_NEAR(shown(image), 1, 0.01) << c.filter;
    // It isn't enough that the filtered image looks white. It must also no longer darken other
    // layers.
    EXPECT_NEAR(shown(white->imageByCroppingToRect({0, 0, 4, 4})->imageByCompositingOverImage(image)), 1, 0.01)
        << c.filter;
  }
  // The background only lends its alpha here, so its headroom must not come back.
  const auto cut = hdrImage->imageByApplyingFilter("VLColorClamp")
                       ->imageByApplyingFilter("VLSourceInCompositing", {{kVLInputBackgroundImageKey, hdrImage}});
  EXPECT_EQ(cut->contentHeadroom(), 1);
  for (const bool all : {true, false}) {
    const auto region = VLVector::vectorWithLXRect(all ? hdrImage->extent() : LXRect{0, 0, 1, 1});
    const auto stretched = hdrImage->imageByApplyingFilter("VLAreaMinMaxNormalize", {{"inputExtent", region}});
    // If the whole image is measured, its brightest pixel ends at 1. If only one pixel is
    // measured, others might lie above 1, so no headroom can be stated and 0 is expected.
    EXPECT_EQ(stretched->contentHeadroom(), all ? 1 : 0);
  }
  // Logarithmic values are data for a file, so they must not be tone-mapped.
  EXPECT_EQ(hdrImage->imageByApplyingFilter("VLLinearToTavrinLog")->contentHeadroom(), 1);
  // A single logarithmic pixel on top of the HDR image must not switch off tone mapping for the
  // whole. White must look as it does over the HDR image alone.
  const auto inset = hdrImage->imageByApplyingFilter("VLLinearToTavrinLog")->imageByCroppingToRect({2, 2, 1, 1});
  EXPECT_NEAR(shown(white->imageByCroppingToRect({0, 0, 1, 1})
                        ->imageByCompositingOverImage(inset->imageByCompositingOverImage(hdrImage))),
              shown(white->imageByCroppingToRect({0, 0, 1, 1})->imageByCompositingOverImage(hdrImage)), 2e-3);
  // An image that is only dimmed stays HDR. White must not jump at the exposure at which the peak is exactly white.
  const auto dimmed = [&](double stops) {
    return shown(hdrImage->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", stops}}));
  };
  // The exposure that brings the peak to exactly 1; with a headroom of 4 it would be -2. The two
  // renderings lie just below and just above it.
  const double stops = -std::log2(hdrImage->contentHeadroom());
  EXPECT_NEAR(dimmed(stops - 0.01), dimmed(stops + 0.01), 0.01);
  // Undoing the exposure restores the peak.
  const auto exposed = [](const Ref<VLImage>& image, double ev) {
    return image->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", ev}});
  };
  // Two entries of three channels: 0 at the start and 3 at the end of a domain from 0 to 3, so the
  // curve is a straight line that changes nothing.
  const float upTo3[] = {0, 0, 0, 3, 3, 3};
  const auto curved = hdrImage->imageByApplyingFilter(
      "VLColorCurves", {{"inputCurvesData", BWData::withBytes(upTo3, sizeof upTo3)},
                        {"inputCurvesDomain", VLVector::vectorWithX(0, 3)},
                        {"inputColorSpace", LXColorSpaceCreateWithName(kLXColorSpaceExtendedSRGB)}});
  const auto lookedUp = hdrImage->imageByApplyingFilter("VLColorCubeWithColorSpace",
                                                        {{"inputExtrapolate", true}, {"inputColorSpace", sRGB}});
  // Applies a filter between the conversion to logarithmic values and the one back. The headroom
  // of 1 that the logarithmic image reports must not stick to the linear result.
  const auto inLogarithms = [&](const char* filter, const Ref<BWDictionary>& inputs) {
    return hdrImage->imageByApplyingFilter("VLLinearToTavrinLog")
        ->imageByApplyingFilter(filter, inputs)
        ->imageByApplyingFilter("VLTavrinLogToLinear");
  };
  const auto graded = inLogarithms("VLColorCube", nullptr);
  const auto steeper = inLogarithms("VLColorControls", {{"inputContrast", 1.001}});
  const Picture light = rendered(hdrImage, {0, 0, 1, 1});
  // Checks first that the lookup leaves the pixel alone, as the comparison of peaks below assumes.
  expectPicture(lookedUp, {0, 0, 1, 1}, [&](int, int) { return light.at(0, 0); }, 0.02f);
  const auto whiteOver = [&](const Ref<VLImage>& image) {
    return shown(white->imageByCroppingToRect({0, 0, 4, 4})->imageByCompositingOverImage(image));
  };
  // Five ways to end with nearly the same light. Each must carry the same peak, and darken white
  // by the same amount, as the image it came from.
  for (const auto& same : {exposed(exposed(hdrImage, -4), 4), curved, lookedUp, graded, steeper}) {
    EXPECT_NEAR(same->_light(), hdrImage->_light(), 1e-3);
    EXPECT_NEAR(whiteOver(same), whiteOver(hdrImage), 2e-3);
  }
  // The average of 16 frames.
  const auto frame = exposed(hdrImage, -4);
  auto mean = frame;
  for (int i = 1; i < 16; i++)
    mean = mean->imageByApplyingFilter("VLAdditionCompositing", {{kVLInputBackgroundImageKey, frame}});
  EXPECT_NEAR(whiteOver(mean), whiteOver(hdrImage), 2e-3);
  // If an HDR layer fades out, or opaque colours cover it, white must end as bright as without the layer.
  for (const double opacity : {0.001, 0.5}) {
    const auto layer =
        hdrImage->imageByApplyingFilter("VLColorMatrix", {{"inputAVector", VLVector::vectorWithX(0, 0, 0, opacity)}});
    // Black with the remaining opacity lies on the HDR image. At 0.001 it hides 99.9 percent of
    // it, which leaves as little HDR light as the faded layer does.
    const auto covered = VLImage::withColorR(0, 0, 0, 1 - opacity)->imageByCompositingOverImage(hdrImage);
    for (const auto& image : {layer->imageByCompositingOverImage(row), covered}) {
      EXPECT_GT(whiteOver(image), whiteOver(hdrImage) + 0.01f) << opacity;
      // At 0.5 enough HDR light remains for some darkening, so only the faintest layer has to give
      // full white.
      if (opacity < 0.5) EXPECT_NEAR(whiteOver(image), 1, 2e-3);
    }
  }
  // Beside a small foreground, the HDR background keeps its peak.
  const auto part = row->imageByApplyingFilter("VLMultiplyBlendMode", {{kVLInputBackgroundImageKey, hdrImage}});
  // The foreground covers two pixels of 64. The others still show the background at its peak.
  EXPECT_EQ(part->_light(), hdrImage->_light());
}

TEST(PhotoGrain, EndsAtWhite) {
  expectFlat(flat({4, 3, 2, 1})->imageByApplyingFilter("VLPhotoGrain", {{"inputISO", 3200}}), {1, 1, 1, 1});
}

TEST(ThresholdOtsu, ThresholdsEachChannelSeparately) {
  // Red and green have two tones with some spread. Blue has two exact ones, the upper just below the centre of its bin.
  const auto upper = [](int x, int y) { return vec4{float(x % 7 < 2), float(y % 5 < 3), float((x + y) % 2), 1}; };
  const auto tones = [&](int x, int y) {
    const vec4 u = upper(x, y);
    // Between 0 and 0.05. Red thus lies from 0.05 to 0.1 or from 0.25 to 0.3, so a fixed threshold
    // of 0.5 would turn all of it black.
    const float spread = float((x * 3 + y) % 11) / 200;
    return vec4{0.05f + 0.2f * u.x + spread, 0.6f + 0.3f * u.y + spread, 0.2f + 0.501f * u.z, 1};
  };
  // The shift by 70 and 50 keeps the pattern in step: 70 is a multiple of 7, 50 of 5, and their
  // sum is even. Therefore upper() can be called with the moved coordinates.
  const auto moved = picture(40, 30, tones)->imageByApplyingTransform({1, 0, 0, 1, 70, 50});
  expectPicture(moved->imageByApplyingFilter("VLColorThresholdOtsu"), {70, 50, 40, 30}, upper);

  // Both tones lie above 0.5, so the threshold must come from the image. Only ten columns on
  // either side of the border are compared.
  const auto halves = [](int x, int) { return x < 1500 ? vec4{0.6f, 0.6f, 0.6f, 1} : vec4{0.8f, 0.8f, 0.8f, 1}; };
  expectPicture(picture(3000, 2, halves)->imageByApplyingFilter("VLColorThresholdOtsu"), {1490, 0, 20, 2},
                [](int x, int) { return x < 1500 ? vec4{0, 0, 0, 1} : vec4{1, 1, 1, 1}; });
  // Green cells on black stay so, because red and blue have a single value each, which can't be separated.
  const auto cells = [](int x, int) { return vec4{0, x % 4 < 2 ? 0.8f : 0.1f, 0, 1}; };
  expectPicture(picture(40, 8, cells)->imageByApplyingFilter("VLColorThresholdOtsu"), {8, 2, 16, 4},
                [](int x, int) { return vec4{0, x % 4 < 2 ? 1.f : 0.f, 0, 1}; });
  // Ink on paper of several tones, with and without an alpha channel.
  for (const float paper : {0.81f, 0.87f, 0.94f, 0.99f}) {
    // Three quarters of the page are paper, and the ink is exactly black. Only the paper is
    // compared, which must become white however bright it is.
    const auto page =
        picture(40, 8, [=](int x, int) { return x < 30 ? vec4{paper, paper, paper, 1} : vec4{0, 0, 0, 1}; });
    for (const auto& image : {page, page->imageBySettingAlphaOneInExtent(page->extent())})
      expectPicture(image->imageByApplyingFilter("VLColorThresholdOtsu"), {0, 0, 30, 8},
                    [](int, int) { return vec4{1, 1, 1, 1}; });
  }
  // An infinite image can't be counted, so the result is empty.
  EXPECT_EQ(VLImage::grayImage()->imageByApplyingFilter("VLColorThresholdOtsu"), VLImage::emptyImage());
}

TEST(LocalContrast, ChangesDetailAndKeepsRegionsAtAnyOrigin) {
  const auto regions = picture(120, 40, [](int x, int y) {
    // A checkerboard of 0.02 above and below the mean of each half. Neighbours differ by 0.04.
    const float v = (x < 60 ? 0.15f : 0.5f) + ((x + y) % 2 ? 0.02f : -0.02f);
    return vec4{v, v, v, 1};
  });
  for (const double strength : {-2, 2}) {
    const Ref<BWDictionary> inputs{{"inputStrength", strength}};
    const Picture p = rendered(regions->imageByApplyingFilter("VLLocalContrast", inputs), {0, 0, 120, 40});
    // Both places are about 50 columns away from the step at x = 60, so that the other half
    // doesn't affect their surroundings.
    for (const auto [x, mean] : {std::pair{10, 0.15}, {110, 0.5}}) {
      // With y = 20 an even x has the darker tone and its right neighbour the lighter one, so the
      // difference is positive.
      const double dark = p.at(x, 20).x, light = p.at(x + 1, 20).x, root = std::sqrt(mean);
      EXPECT_NEAR((dark + light) / 2, mean, 5e-3);
      // The gain depends on the brightness. For a mean of 0.5 the root is 0.707, and a strength of
      // 2 gives 1 + 2 * 0.207 = 1.41. A strength of -2 gives 0.59, which flattens the detail.
      EXPECT_NEAR((light - dark) / 0.04, 1 + strength * root * (1 - root), 0.05);
    }
    // The odd shift would change the result if the filter placed its regions by the origin and not
    // by the image.
    const auto moved = regions->imageByApplyingTransform({1, 0, 0, 1, 301, -77});
    expectPicture(moved->imageByApplyingFilter("VLLocalContrast", inputs), {301, -77, 120, 40},
                  [&](int x, int y) { return p.at(x - 301, y + 77); });
  }
}

}  // namespace
}  // namespace VL
