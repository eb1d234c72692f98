// Colour filters, compared with their formulas for colours that aren't premultiplied.
#include <array>

#include "Velorin/VLColor.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLVector.h"
#include "core/host.h"
#include "support/pictures.h"

namespace VL {
namespace {

// Each row of the table names a filter, its inputs and a formula for one colour. The formulas work
// on colours that aren't premultiplied, while the pictures hold premultiplied ones, so the loop at
// the end converts in both directions around each formula. A new case needs only a row, as long as
// its result depends on nothing but the pixel's own colour.
TEST(ColorFilters, ComputeTheirFormulas) {
  // The weights add up to 1, so a gray keeps its value. Several formulas below share this
  // luminance; the one for VLDesaturateShadows has weights of its own.
  const auto gray = [](vec4 c) { return 0.2125f * c.x + 0.7154f * c.y + 0.0721f * c.z; };
  // Lifts a curve for one component to a whole colour and passes alpha through. The inner lambda
  // captures by copy because it outlives the call that made it.
  const auto inColors = [](auto f) { return [=](vec4 c) { return vec4{f(c.x), f(c.y), f(c.z), c.w}; }; };
  const struct {
    const char* filter;
    // Null where the filter runs without inputs. A row may also give only some of them:
    // VLColorMatrix gets no vectors for green and blue, and its formula expects these to keep
    // their own component.
    Ref<BWDictionary> inputs;
    // Has to be a std::function because some rows capture gray, which rules out a plain function
    // pointer.
    std::function<vec4(vec4)> formula;
  } cases[] = {
      {"VLColorMatrix",
       {{"inputRVector", VLVector::vectorWithX(0, 0.5, 0, 0.25)},
        {"inputBiasVector", VLVector::vectorWithX(0, 0.1, 0)}},
       [](vec4 c) { return vec4{c.y / 2 + c.w / 4, c.y + 0.1f, c.z, c.w}; }},
      {"VLColorControls", {{"inputSaturation", 0}}, [=](vec4 c) { return vec4{gray(c), gray(c), gray(c), c.w}; }},
      {"VLColorControls",
       {{"inputContrast", 0}, {"inputBrightness", 0.25}},
       [](vec4 c) { return vec4{0.75f, 0.75f, 0.75f, c.w}; }},
      {"VLHueAdjust",
       {{"inputAngle", 1.5707963}},
       [](vec4 c) {
         // The angle is a quarter turn, with a cosine of 0 and a sine of 1. Both terms of red are
         // blue with weights that add up to 1, so the old blue becomes the new red.
         return vec4{0.9279f * c.z + 0.0721f * c.z, 0.3529f * c.x + 0.8558f * c.y - 0.2125f * c.z,
                     -0.575f * c.x + 1.4308f * c.y + 0.1442f * c.z, c.w};
       }},
      {"VLExposureAdjust", {{"inputEV", -1}}, [](vec4 c) { return vec4{c.x / 2, c.y / 2, c.z / 2, c.w}; }},
      {"VLGammaAdjust", {{"inputPower", 2}}, [](vec4 c) { return vec4{c.x * c.x, c.y * c.y, c.z * c.z, c.w}; }},
      {"VLLinearToSRGBToneCurve", nullptr,
       inColors([](float v) { return v < 0.0031308f ? 12.92f * v : 1.055f * std::pow(v, 1 / 2.4f) - 0.055f; })},
      {"VLSRGBToneCurveToLinear", nullptr,
       inColors([](float v) { return v < 0.04045f ? v / 12.92f : std::pow((v + 0.055f) / 1.055f, 2.4f); })},
      {"VLColorInvert", nullptr, [](vec4 c) { return vec4{1 - c.x, 1 - c.y, 1 - c.z, c.w}; }},
      {"VLOpacity", {{"inputOpacity", 0.5}}, [](vec4 c) { return vec4{c.x, c.y, c.z, c.w / 2}; }},
      {"VLOpacity", {{"inputOpacity", 1.5}}, [](vec4 c) { return vec4{c.x, c.y, c.z, c.w * 1.5f}; }},
      {"VLColorPolynomial",
       {{"inputRedCoefficients", VLVector::vectorWithX(0.1, 0.5, 0.25, 0.125)}},
       [](vec4 c) { return vec4{0.1f + c.x * (0.5f + c.x * (0.25f + c.x / 8)), c.y, c.z, c.w}; }},
      {"VLColorPolynomialInverse",
       {{"inputRedCoefficients", VLVector::vectorWithX(0, 2, 0, 0)},
        {"inputGreenCoefficients", VLVector::vectorWithX(0, 0, 1, 0)},
        {"inputBlueCoefficients", VLVector::vectorWithX(0, 0, 0, 1)}},
       [](vec4 c) { return vec4{c.x / 2, std::sqrt(c.y), std::cbrt(c.z), c.w}; }},
      // Coefficients this close to 0 count as missing, and nothing is divided by them.
      {"VLColorPolynomialInverse",
       {{"inputRedCoefficients", VLVector::vectorWithX(0, 1, 1, 0.000001)},
        {"inputGreenCoefficients", VLVector::vectorWithX(0, 1, 0.000001, 0)}},
       [](vec4 c) { return vec4{std::sqrt(0.25f + c.x) - 0.5f, c.y, c.z, c.w}; }},
      {"VLColorCrossPolynomial",
       {{"inputRedCoefficients", VLVector::vectorWithValues({0, 0.5, 0, 0, 0, 0, 0.25, 0, 0, 0.125})}},
       [](vec4 c) { return vec4{c.y / 2 + c.x * c.y / 4 + 0.125f, c.y, c.z, c.w}; }},
      {"VLColorClamp",
       {{"inputMinComponents", VLVector::vectorWithX(0.3, 0, 0, 0)},
        {"inputMaxComponents", VLVector::vectorWithX(0.5, 0.2, 1, 1)}},
       [](vec4 c) { return vec4{std::clamp(c.x, 0.3f, 0.5f), std::min(c.y, 0.2f), c.z, c.w}; }},
      {"VLColorThreshold",
       {{"inputThreshold", 0.375}},
       [](vec4 c) { return vec4{float(c.x >= 0.375f), float(c.y >= 0.375f), float(c.z >= 0.375f), c.w}; }},
      {"VLColorPosterize",
       {{"inputLevels", 5}},
       [](vec4 c) {
         // Five levels have four steps between them, hence the factor 4, and adding 0.5 before the
         // floor rounds to the nearest level. For example, 0.3 gives floor(1.7) / 4 = 0.25 and 0.4
         // gives floor(2.1) / 4 = 0.5.
         return vec4{std::floor(c.x * 4 + 0.5f) / 4, std::floor(c.y * 4 + 0.5f) / 4, std::floor(c.z * 4 + 0.5f) / 4,
                     c.w};
       }},
      {"VLColorAbsoluteDifference",
       {{"inputImage2", VLImage::imageWithColor(VLColor::colorWithRed(0.25, 0.25, 0.25, 0.5))}},
       [](vec4 c) { return vec4{std::fabs(c.x - 0.25f), std::fabs(c.y - 0.25f), std::fabs(c.z - 0.25f), c.w / 2}; }},
      {"VLMinimumComponent", nullptr,
       [](vec4 c) {
         const float least = std::min({c.x, c.y, c.z});
         return vec4{least, least, least, c.w};
       }},
      {"VLMaximumComponent", nullptr,
       [](vec4 c) {
         const float most = std::max({c.x, c.y, c.z});
         return vec4{most, most, most, c.w};
       }},
      {"VLMaskToAlpha", nullptr, [](vec4 c) { return vec4{1, 1, 1, c.y * c.w}; }},
      {"VLPremultiply", nullptr, [](vec4 c) { return vec4{c.x * c.w, c.y * c.w, c.z * c.w, c.w}; }},
      {"VLUnpremultiply", nullptr, [](vec4 c) { return vec4{c.x / c.w, c.y / c.w, c.z / c.w, c.w}; }},
      {"VLWhitePointAdjust",
       {{"inputColor", VLColor::colorWithRed(0.5, 1, 0.25)}},
       [](vec4 c) { return vec4{c.x / 2, c.y, c.z / 4, c.w}; }},
      {"VLColorMap",
       {{"inputGradientImage",
         picture(101, 1, [](int x, int) { return vec4{float(x) / 100, 0, 1 - float(x) / 100, 1}; })
             ->imageByApplyingTransform({1, 0, 0, 1, 100, 7})}},
       [=](vec4 c) { return vec4{gray(c), 0, 1 - gray(c), c.w}; }},
      {"VLPalettize",
       {{"inputPaletteImage",
         picture(3, 1, [](int x, int) { return vec4{float(x == 0), float(x == 1), float(x == 2), 1}; })}},
       [](vec4 c) {
         const float most = std::max({c.x, c.y, c.z});
         // The palette holds pure red, green and blue, and the nearest of these belongs to the
         // largest component. Exactly one of the three conditions holds, since a tie goes to the
         // earlier entry: (0.2, 0.7, 0.7) is as far from green as from blue and must become green.
         return vec4{float(c.x == most), float(c.x < most && c.y == most), float(c.x < most && c.y < most), c.w};
       }},
      {"VLColorMonochrome",
       {{"inputColor", VLColor::colorWithRed(0.5, 1, 0)}},
       [=](vec4 c) {
         const float l = gray(c);
         // Runs from black through the tint to white. A luminance of 0.5 gives the tint itself,
         // (0.5, 1, 0); 0.25 gives (0.25, 0.5, 0) and 0.75 gives (0.75, 1, 0.5).
         return vec4{l, std::min(2 * l, 1.0f), std::max(2 * l - 1, 0.0f), c.w};
       }},
      {"VLDesaturateShadows",
       {{"inputThreshold", 5}, {"inputSoftness", -1}},
       [](vec4 c) {
         // Not interchangeable with gray(): pure red counts 0.299 here and 0.2125 there. With the
         // inputs above, the whole picture is expected to lose its colour, not just its dark
         // parts.
         const float y = 0.299f * c.x + 0.587f * c.y + 0.114f * c.z;
         return vec4{y, y, y, c.w};
       }},
      {"VLFalseColor", nullptr,
       [=](vec4 c) {
         const float l = gray(c);
         // Without inputs the filter uses its default colours, so this line pins them down: (0.3,
         // 0, 0) for black and (1, 0.9, 0.8) for white.
         return vec4{0.3f + 0.7f * l, 0.9f * l, 0.8f * l, c.w};
       }},
  };
  for (const auto& c : cases) {
    // Only the name is traced. Where two rows share a filter, as with VLOpacity, a failure has to
    // be told apart by its values.
    SCOPED_TRACE(c.filter);
    expectPicture(testPicture()->imageByApplyingFilter(c.filter, c.inputs), {0, 0, 64, 48}, [&](int x, int y) {
      // Dividing by alpha requires that testColor() is nowhere fully transparent.
      const vec4 p = testColor(x, y), out = c.formula({p.x / p.w, p.y / p.w, p.z / p.w, p.w});
      // Multiplies by the alpha of the result, not of the input, because a formula may change it.
      // With an opacity of 1.5, an alpha of 0.4 becomes 0.6 and the premultiplied components grow
      // by the same factor.
      return vec4{out.x * out.w, out.y * out.w, out.z * out.w, out.w};
    });
  }
}

// Carrying the monochrome formula above on to a luminance of 3 would give 2 * 3 - 1 = 5 for a tint
// component of 0 and 1 for a full one. Equal components of 3 are expected instead, whatever the
// default tint is.
TEST(ColorFilters, MonochromeDoesntTintColorsBrighterThanWhite) {
  const auto bright = VLImage::imageWithColor(VLColor::colorWithRed(3, 3, 3));
  expectPicture(bright->imageByApplyingFilter("VLColorMonochrome"), {0, 0, 2, 2},
                [&](int, int) { return vec4{3, 3, 3, 1}; });
}

// Colours outside sRGB have negative components in the working space.
TEST(ColorFilters, CurvesAreMirroredBelowBlack) {
  // Over the 8 by 6 pixels, red falls from 1.1 to -0.3, green rises from -0.5 to 1 and blue falls
  // from 0.2 to -0.5, so each channel crosses 0. Alpha is 1, which spares the conversion from
  // premultiplied colours.
  const auto wide = [](int x, int y) { return vec4{1.1f - x * 0.2f, y * 0.3f - 0.5f, 0.2f - x * 0.1f, 1}; };
  // For inputs so close to neutral that the result should hardly differ from the input. A filter
  // that cut off at black would turn -0.5 into 0 and fail by far more than the tolerance.
  const auto same = [](float v) { return v; };
  const struct {
    const char* filter;
    Ref<BWDictionary> inputs;
    // The sign has to survive: with a power of 2, -0.5 becomes -0.25 and not 0.25, and with a
    // power of 0.5, -0.25 becomes -0.5. The formulas capture nothing, so a function pointer is
    // enough.
    float (*formula)(float);
  } cases[] = {
      {"VLGammaAdjust", {{"inputPower", 2}}, [](float v) { return v * std::fabs(v); }},
      {"VLGammaAdjust", {{"inputPower", 0.5}}, [](float v) { return std::copysign(std::sqrt(std::fabs(v)), v); }},
      {"VLGammaAdjust", {{"inputPower", 1.001}}, same},
      {"VLFaceBalance", {{"inputStrength", 0.02}, {"inputOrigI", 0.2}}, same},
      {"VLColorBalance", {{"inputStrength", 0.001}}, same},
      {"VLToneCurve", {{"inputExtrapolate", true}, {"inputPoint2", LXPoint{0.5, 0.502}}}, same}};
  for (const auto& [filter, inputs, formula] : cases) {
    SCOPED_TRACE(filter);
    // The tolerance of 0.02 makes room for the nearly neutral rows, which do change colours a
    // little. The tone curve, for instance, is lifted by 0.002 in the middle.
    expectPicture(
        picture(8, 6, wide)->imageByApplyingFilter(filter, inputs), {0, 0, 8, 6},
        [&](int x, int y) {
          const vec4 c = wide(x, y);
          return vec4{formula(c.x), formula(c.y), formula(c.z), 1};
        },
        0.02f);
  }
}

// Compares the returned image with the one passed in, not their pixels: a filter with neutral
// inputs must hand back its input instead of adding a step to the rendering.
TEST(ColorFilters, LeaveTheImageAloneWhenTheyChangeNothing) {
  const auto image = testPicture();
  for (const char* name :
       {"VLColorMatrix", "VLColorControls", "VLHueAdjust", "VLExposureAdjust", "VLGammaAdjust", "VLOpacity"})
    EXPECT_EQ(image->imageByApplyingFilter(name), image) << name;
  // Neutral has a tolerance. The same holds for the angle below, a full turn that a decimal number
  // can't state exactly.
  EXPECT_EQ(image->imageByApplyingFilter("VLColorControls", {{"inputSaturation", 1.00001}}), image);
  EXPECT_EQ(image->imageByApplyingFilter("VLHueAdjust", {{"inputAngle", 6.2831853}}), image);
  // An opacity of 0 or less leaves nothing to see, so the empty image is expected in place of a
  // transparent one.
  for (const double fadedOut : {0.0, -0.1})
    EXPECT_EQ(image->imageByApplyingFilter("VLOpacity", {{"inputOpacity", fadedOut}}), VLImage::emptyImage());
}

TEST(ColorFilters, DrawNothingAroundTheImage) {
  const auto image = testPicture(8, 8);
  for (const auto& result : {image->imageByApplyingFilter("VLConvertRGBtoLab", {{"inputNormalize", true}}),
                             image->imageByApplyingFilter("VLConvertLabToRGB", {{"inputNormalize", true}}),
                             image->imageByApplyingFilter("VLSingleChannelColorMap")}) {
    EXPECT_EQ(result->extent(), image->extent());
    // The rendered area starts four pixels left of the image. Over opaque black, whatever a filter
    // adds outside its extent would show up there, for example because it maps transparent black
    // to another colour.
    const Picture p = rendered(result->imageByCompositingOverImage(VLImage::blackImage()), {-4, 0, 12, 8});
    const vec4 beside = p.at(-2, 4);
    // Absolute values, so that a negative component can't cancel out a positive one.
    EXPECT_LT(std::fabs(beside.x) + std::fabs(beside.y) + std::fabs(beside.z), 1e-3);
  }
}

TEST(ColorFilters, KeepTheirOldDefaultsInOldDesktopApplications) {
  const auto defaultOf = [](const char* name, const char* key) {
    const auto filter = VLFilter::filterWithName(name);
    // The override is a local variable, so it is in place while attributes() runs and until the
    // default has been read. The filter is made before it, which means the default must follow the
    // host at the time of the query.
    HostOverride old;
    old->current = false;
    return (*as<BWDictionary>((*filter->attributes())[key]))[kVLAttributeDefault];
  };
  EXPECT_EQ(defaultOf("VLGammaAdjust", "inputPower")->doubleValue(), 0.75);
  // Unlike 0.75, 0.8 has no exact binary form, hence the tolerance.
  EXPECT_NEAR(as<VLColor>(defaultOf("VLWhitePointAdjust", "inputColor"))->blue(), 0.8, 1e-6);
}

Ref<VLImage> flat(double r, double g, double b) { return VLImage::imageWithColor(VLColor::colorWithRed(r, g, b)); }
// One pixel at the origin is enough, as the callers pass flat colours or pictures of a single
// pixel.
vec4 pixelOf(const Ref<VLImage>& image) { return rendered(image, {0, 0, 1, 1}).at(0, 0); }

// Checks directions, limits and a few fixed points for filters whose full formula isn't spelled
// out here.
TEST(ColorFilters, MoveColorsTheRightWay) {
  const auto vibrant = [](double amount, double r, double g, double b) {
    const vec4 c = pixelOf(flat(r, g, b)->imageByApplyingFilter("VLVibrance", {{"inputAmount", amount}}));
    // The distance between the largest and the smallest component stands for the saturation. It is
    // 0.2 for the colours below, so a positive amount must raise it above 0.25 and a negative one
    // push it below 0.15.
    return std::max({c.x, c.y, c.z}) - std::min({c.x, c.y, c.z});
  };
  EXPECT_NEAR(vibrant(1, 0.5, 0.5, 0.5), 0, 1e-4) << "gray stays gray";
  EXPECT_GT(vibrant(1, 0.3, 0.4, 0.5), 0.25);
  EXPECT_LT(vibrant(-1, 0.3, 0.4, 0.5), 0.15);
  // Both colours have the same three numbers in opposite order, so only the hue can make the
  // difference.
  EXPECT_LT(vibrant(1, 0.5, 0.4, 0.3), vibrant(1, 0.3, 0.4, 0.5)) << "skin follows less";

  const auto mapped = [](const char* name, double luma) {
    const vec4 c = pixelOf(flat(luma, luma, luma)->imageByApplyingFilter(name));
    // lround() returns long, which is why the expected arrays need the suffix l: std::array
    // deduces its type from its elements, and different types wouldn't compare.
    return std::array{std::lround(c.x * 255), std::lround(c.y * 255), std::lround(c.z * 255)};
  };
  EXPECT_EQ(mapped("VLXRay", 0), (std::array{242l, 247l, 206l}));
  EXPECT_EQ(mapped("VLXRay", 1), (std::array{0l, 0l, 0l}));
  EXPECT_EQ(mapped("VLThermal", 55 / 255.0), (std::array{253l, 162l, 61l}));
  EXPECT_EQ(mapped("VLThermal", 1), (std::array{25l, 0l, 246l}));

  const auto white = picture(80, 60, [](int, int) { return vec4{1, 1, 1, 1}; });
  const auto vignette = rendered(white->imageByApplyingFilter("VLVignette", {{"inputIntensity", 0.5}}), {0, 0, 80, 60});
  EXPECT_NEAR(vignette.at(40, 30).x, 1, 1e-2);
  // The corner is 40 and 30 pixels from the centre, squared 1600 + 900 = 2500, and black lies at 3
  // * 30 = 90 pixels, squared 8100. That leaves about 0.69. Measured from the pixel's centre it is
  // 0.70, still within the tolerance.
  EXPECT_NEAR(vignette.at(0, 0).x, 1 - 2500.0 / 8100, 1e-2) << "black at three times half the height";
  const auto panorama = picture(200, 50, [](int, int) { return vec4{1, 1, 1, 1}; });
  const auto farEnd = [&](double intensity) {
    const auto image = panorama->imageByApplyingFilter("VLVignette", {{"inputIntensity", intensity}});
    return rendered(image, {0, 0, 200, 50}).at(0, 0).x;
  };
  // The corner is about 103 pixels from the centre, beyond the 3 * 25 = 75 at which an intensity
  // of 0.5 reaches black. The falloff would go on to 1 - 10625 / 5625 = -0.89, so an exact 0 shows
  // that it stops at black.
  for (const double intensity : {0.5, 1.0}) EXPECT_EQ(farEnd(intensity), 0);
  EXPECT_GT(farEnd(0.02), 0.9) << "a weak vignette has no black rim";
  EXPECT_LT(farEnd(-0.02), 1.1) << "nor a white one";
  EXPECT_LT(farEnd(-1), 120);
  // Without a falloff the edge is hard. Pixel (3, 3) lies well inside the radius of 20 and (40, 5)
  // well outside, so neither depends on how the edge is drawn.
  const Ref<BWDictionary> ring{{"inputCenter", VLVector::vectorWithX(0, 0)}, {"inputRadius", 20}, {"inputFalloff", 0}};
  const auto effect = rendered(white->imageByApplyingFilter("VLVignetteEffect", ring), {0, 0, 80, 60});
  EXPECT_NEAR(effect.at(3, 3).x, 1, 1e-2);
  EXPECT_NEAR(effect.at(40, 5).x, 0, 1e-2);

  // Changes the dictionary in place. Centre, radius and falloff stay as they are for the remaining
  // checks, so their order matters.
  ring->set("inputIntensity", -0.125);
  const auto glow = rendered(white->imageByApplyingFilter("VLVignetteEffect", ring), {0, 0, 80, 60});
  EXPECT_NEAR(glow.at(3, 3).x, 1, 1e-2);
  // A negative intensity brightens the outside instead, here beyond white, which the result must
  // not cut off.
  EXPECT_NEAR(glow.at(40, 5).x, 3, 1e-2);
  ring->set("inputIntensity", -0.005);
  EXPECT_EQ(white->imageByApplyingFilter("VLVignetteEffect", ring), white);

  const vec4 sepia = pixelOf(flat(0.5, 0.5, 0.5)->imageByApplyingFilter("VLSepiaTone"));
  EXPECT_GT(sepia.x, sepia.y);
  EXPECT_GT(sepia.y, sepia.z);

  const auto balanced = [](double warmth) {
    return pixelOf(flat(0.6, 0.5, 0.3)
                       ->imageByApplyingFilter("VLColorBalance", {{"inputColor", VLColor::colorWithRed(0.6, 0.5, 0.3)},
                                                                  {"inputStrength", 1},
                                                                  {"inputDamping", 0},
                                                                  {"inputWarmth", warmth}}));
  };
  // The picture has exactly the colour that is declared neutral, so its red of 0.6 and blue of 0.3
  // must meet. A warmth of 0.5 adds no tint of its own, while 0.8 must push red above blue again.
  EXPECT_NEAR(balanced(0.5).x, balanced(0.5).z, 5e-3) << "the given neutral colour turns gray";
  EXPECT_GT(balanced(0.8).x, balanced(0.8).z + 0.05);

  const auto petal = [](float blue) {
    const auto image = picture(1, 1, [=](int, int) { return vec4{0.9f, 0.5f, blue, 1}; });
    return pixelOf(image->imageByApplyingFilter("VLFaceBalance", {{"inputOrigI", 0.2}})).x;
  };
  // Red starts at 0.9, so this proves that the filter acts on the colour at all. Without it, the
  // next check would also pass for a filter that does nothing.
  EXPECT_LT(petal(0), 0.88);
  EXPECT_NEAR(petal(-0.001f), petal(0), 2e-3) << "no visible step at the border of sRGB";
}

TEST(ColorFilters, DitherAllChannelsAlike) {
  const Picture p = rendered(flat(0.25, 0.5, 0.75)->imageByApplyingFilter("VLDither"), {0, 0, 32, 32});
  float least = 1, most = -1;
  for (int i = 0; i < 32 * 32; i++) {
    const vec4 c = p.at(i % 32, i / 32);
    // Blue minus red is 0.75 - 0.25 = 0.5 before dithering and stays so only if both get the same
    // noise. The assertion ends the test at the first bad pixel instead of reporting up to 1024 of
    // them.
    ASSERT_NEAR(c.z - c.x, 0.5, 2e-3);
    least = std::min(least, c.y - 0.5f), most = std::max(most, c.y - 0.5f);
  }
  // The extremes of the noise must come close to 0.04 on both sides, so noise that is too weak
  // fails as well as noise that is too strong.
  EXPECT_NEAR(least, -0.04, 0.011);
  EXPECT_NEAR(most, 0.04, 0.011);
}

TEST(ColorFilters, RefuseToInvertPolynomialsThatArentMonotonic) {
  const auto inverted = [](double b, double c, double d) {
    return testPicture()->imageByApplyingFilter("VLColorPolynomialInverse",
                                                {{"inputRedCoefficients", VLVector::vectorWithX(0, b, c, d)}});
  };
  // A constant has no inverse.
  EXPECT_EQ(inverted(0, 0, 0), VLImage::emptyImage());
  // The slope of x + 2x² + x³ is (1 + x)(1 + 3x), which is negative between -1 and -1/3.
  EXPECT_EQ(inverted(1, 2, 1), VLImage::emptyImage());
  // The limiting case: 3x + 3x² + x³ is (x + 1)³ - 1, whose slope touches 0 at -1 but never turns
  // negative, so it must be accepted.
  EXPECT_NE(inverted(3, 3, 1), VLImage::emptyImage());
}

}  // namespace
}  // namespace VL
