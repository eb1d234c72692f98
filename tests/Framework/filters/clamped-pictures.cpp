// Filters that measure their picture find one that was clamped, whatever has been done to it since.
#include "Velorin/VLFilter.h"
#include "filters/filter-kit.h"
#include "support/copying-processor.h"
#include "support/pictures.h"

namespace VL {
namespace {

constexpr LXRect kPlace{30, 20, 150, 90};

using Settings = std::vector<std::pair<const char*, Any>>;
Ref<VLImage> filtered(const Ref<VLImage>& image, const char* name, const Settings& settings) {
  const auto filter = VLFilter::filterWithName(name);
  for (const auto& [key, value] : settings) filter->setValue(value, key);
  filter->setValue(image, kVLInputImageKey);
  return filter->outputImage();
}

// Where the outermost pixels are like those beyond them, it doesn't matter to a filter whether there are any.
Ref<VLImage> softPhoto() {
  return picture(150, 90,
                 [](int x, int y) {
                   const float v = 0.35f + 0.25f * std::sin(x * 0.05f) * std::cos(y * 0.07f);
                   return vec4{v, v * 0.8f, v + 0.1f * std::sin(x * 0.11f), 1};
                 })
      ->imageByApplyingTransform(LXAffineTransformMakeTranslation(kPlace.x, kPlace.y));
}

struct Step {
  const char* filter;
  Settings settings;
  LXAffineTransform moves = LXAffineTransformIdentity;  // what it does to the picture's place
};
Ref<VLImage> after(const Ref<VLImage>& image, const Step& s) {
  return s.filter ? filtered(image, s.filter, s.settings) : image->imageByApplyingTransform(s.moves);
}
const std::vector<Step>& steps() {
  static const std::vector<Step> all{
      {"VLGaussianBlur", {{"inputRadius", 2.0}}},
      {"VLLanczosScaleTransform", {{"inputScale", 0.63}}, LXAffineTransformMakeScale(0.63, 0.63)},
      {"VLGaussianBlur", {{"inputRadius", 30.0}}},
      {nullptr, {}, {0, 1.7, -1.7, 0, 12, -7}},
      {"VLPixellate", {{"inputScale", 5.0}}},
      {"VLExposureAdjust", {{"inputEV", 0.4}}},
      {"VLBicubicScaleTransform", {{"inputScale", 1.3}}, LXAffineTransformMakeScale(1.3, 1.3)},
      {"VLDither", {}},  // with noise, which has no end of its own
      {"VLZoomBlur", {{"inputAmount", 8.0}}},
      {"VLMedianFilter", {}},
      {nullptr, {}, {-0.6, 0, 0, 0.9, 0, 0}},
      {"VLDiscBlur", {{"inputRadius", 6.0}}}};
  return all;
}

// As they do the same picture when it is cropped first.
TEST(ClampedPictures, AreMeasuredAfterAnyStepsAsIfTheyHadAnEnd) {
  const std::pair<const char*, Settings> measuring[] = {
      {"VLCheapBilateral", {}},
      {"VLColorThresholdOtsu", {}},
      {"VLContrastEnhancer", {}},
      {"VLDocumentEnhancer", {}},
      {"VLLocalContrast", {{"inputStrength", 1.5}}},
      {"VLPaperWash", {}},
      {"VLStraightenFilter", {{"inputAngle", 0.2}}},
      {"VLVariableBoxBlur", {{"inputScale", 6}, {"inputRadiusImage", VLImage::grayImage()}}},
      {"VLVignette", {{"inputIntensity", 1}}},
  };
  for (size_t first = 0; first < steps().size(); first += 2) {
    Ref<VLImage> image = softPhoto()->imageByClampingToExtent();
    LXRect place = kPlace;
    std::string chain = "clamped";
    for (size_t i = 0; i < 3; ++i) {
      const Step& s = steps()[(first + i) % steps().size()];
      image = after(image, s);
      place = LXRectApplyAffineTransform(place, s.moves);
      chain += std::string(", ") + (s.filter ? s.filter : "transformed");
    }
    SCOPED_TRACE(chain);
    place = pixels_around(place);
    ASSERT_EQ(image->_extentWithoutClamp(), place);
    for (const auto& [name, settings] : measuring) {
      SCOPED_TRACE(name);
      const auto bounded = filtered(image->imageByCroppingToRect(place), name, settings);
      const Picture expected = rendered(Renderer::GPU, bounded, place);
      const auto found = differences(
          rendered(Renderer::GPU, filtered(image, name, settings), place),
          [&](int x, int y) { return expected.at(x, y); }, 0.02f);
      EXPECT_EQ(found.count, 0) << found.first;
    }
  }
}

TEST(ClampedPictures, AreMeasuredAfterAClientsProcessor) {
  const auto clamped = softPhoto()->imageByClampingToExtent();
  EXPECT_EQ(copiedByProcessor(clamped)->_extentWithoutClamp(), kPlace);
  EXPECT_EQ(copiedByProcessor(VLImage::grayImage())->_extentWithoutClamp(), LXRectInfinite);
}

// As a face is cut out of a photo: the clamp repeats the outermost pixels that are wholly the photo's.
TEST(ClampedPictures, ArentFadedByACropBeforeAClientsProcessor) {
  const auto face = softPhoto()->imageByCroppingToRect({40.3, 30.8, 60.1, 50.5});
  const LXRect place{20, 10, 100, 90};
  const Picture expected = rendered(Renderer::GPU, face->imageByClampingToExtent(), place);
  EXPECT_GT(expected.at(22, 50).w, 0.999f);
  const auto found =
      differences(rendered(Renderer::GPU, copiedByProcessor(face)->imageByClampingToExtent(), place), expected);
  EXPECT_EQ(found.count, 0) << found.first;
}

// Warps put the clamped picture where they put the whole one, and it is measured there.
TEST(ClampedPictures, AreWhereWarpsPutThem) {
  const std::pair<const char*, Settings> warps[] = {
      {"VLHoleDistortion", {{"inputCenter", vec(100, 60)}, {"inputRadius", 15}}},
      {"VLKaleidoscope", {{"inputCenter", vec(110, 70)}, {"inputAngle", 0.5}}},
      {"VLKeystoneCorrectionCombined",
       {{"inputBottomLeft", vec(40, 25)},
        {"inputBottomRight", vec(170, 30)},
        {"inputTopLeft", vec(50, 100)},
        {"inputTopRight", vec(150, 105)}}},
      {"VLMirror", {{"inputPoint", vec(120, 60)}}},
      {"VLMirror", {{"inputPoint", vec(60, 60)}, {"inputAngle", 2.5}}},
      {"VLNinePartStretched", {{"inputBreakpoint0", vec(60, 40)}, {"inputBreakpoint1", vec(90, 70)}}},
      {"VLNinePartTiled", {{"inputBreakpoint0", vec(60, 40)}, {"inputBreakpoint1", vec(90, 70)}}},
      {"VLPerspectiveCorrection",
       {{"inputBottomLeft", vec(40, 25)},
        {"inputBottomRight", vec(170, 30)},
        {"inputTopLeft", vec(50, 100)},
        {"inputTopRight", vec(150, 105)},
        {"inputCrop", false}}},
      {"VLPerspectiveRotate", {{"inputPitch", 0.2}, {"inputRoll", 0.1}}},
      {"VLPerspectiveTransform",
       {{"inputBottomLeft", vec(10, 5)},
        {"inputBottomRight", vec(210, 20)},
        {"inputTopLeft", vec(40, 130)},
        {"inputTopRight", vec(170, 120)}}},
      {"VLPinchDistortion", {{"inputCenter", vec(90, 70)}, {"inputRadius", 60}}},
      {"VLStretchCrop", {{"inputSize", vec(160, 60)}}},
  };
  const auto expectInPlace = [](const Ref<VLImage>& photo, const char* name, const Settings& settings) {
    const auto whole = filtered(photo, name, settings),
               clamped = filtered(photo->imageByClampingToExtent(), name, settings);
    SCOPED_TRACE(name);
    EXPECT_TRUE(LXRectIsInfinite(clamped->extent()));
    const LXRect place = whole->extent();
    ASSERT_EQ(clamped->_extentWithoutClamp(), place);
    constexpr LXAffineTransform turn{0, 1, -1, 0, 0, 0};
    EXPECT_EQ(clamped->imageByApplyingTransform(turn)->_extentWithoutClamp(), LXRectApplyAffineTransform(place, turn));
    const Picture shown = rendered(Renderer::GPU, whole, place);
    for (const bool measured : {false, true}) {
      const auto seen = [&](const Ref<VLImage>& image) {
        return rendered(Renderer::GPU, measured ? filtered(image, "VLVignette", {{"inputIntensity", 1}}) : image,
                        place);
      };
      const Picture expected = seen(whole), got = seen(clamped);
      const auto found = differences(
          got, [&](int x, int y) { return shown.at(x, y).w > 0.999f ? expected.at(x, y) : got.at(x, y); }, 0.02f);
      EXPECT_EQ(found.count, 0) << (measured ? "measured, " : "") << found.first;
    }
  };
  for (const auto& [name, settings] : warps) expectInPlace(softPhoto(), name, settings);
  const auto farOff = softPhoto()->imageByApplyingTransform(LXAffineTransformMakeTranslation(7000, -6000));
  expectInPlace(farOff, "VLPerspectiveRotate", {{"inputYaw", 0.2}});
}

// What is made of the whole picture, and has a size of its own.
TEST(ClampedPictures, AreAnalyzedAsTheyWere) {
  for (const char* name : {"VLCircularWrap", "VLDistanceGradientFromRedMask", "VLDroste", "VLFillHolesInRedMask",
                           "VLHistogramDisplayFilter", "VLIntegralImage", "VLInterleavedToPlanar3", "VLPercentileRed",
                           "VLPerspectiveTile"}) {
    SCOPED_TRACE(name);
    const auto whole = filtered(softPhoto(), name, {});
    const LXRect place = LXRectIntersection(whole->extent(), {-60, -60, 460, 360});
    const Picture expected = rendered(Renderer::GPU, whole, place);
    const auto found = differences(
        rendered(Renderer::GPU, filtered(softPhoto()->imageByClampingToExtent(), name, {}), place), expected);
    EXPECT_EQ(found.count, 0) << found.first;
  }
}

// A plane that is covered already needs no tiles and no mirror images.
TEST(ClampedPictures, ArentRepeated) {
  const auto clamped = softPhoto()->imageByClampingToExtent();
  EXPECT_EQ(filtered(clamped, "VLSimpleTile", {}), clamped);
  EXPECT_EQ(filtered(clamped, "VLWrapMirror", {}), clamped);
  constexpr LXAffineTransform kTurn{0.5, 0.5, -0.5, 0.5, 10, 0};
  const LXRect place{-80, -40, 250, 200};
  const Picture expected = rendered(Renderer::GPU, clamped->imageByApplyingTransform(kTurn), place);
  const auto found = differences(
      rendered(Renderer::GPU, filtered(clamped, "VLAffineTile", {{"inputTransform", kTurn}}), place), expected);
  EXPECT_EQ(found.count, 0) << found.first;
}

// Strong pinches carry corners off without end.
TEST(ClampedPictures, AreMeasuredHoweverStronglyTheyArePinched) {
  const auto photo = softPhoto();
  const LXRect place = LXRectInset(kPlace, -1.5 * kPlace.width, -1.5 * kPlace.height);
  for (const double radius : {0.0, 5.0, 30.0}) {
    for (const double scale : {0.9, 0.99, 1.25, 2.0}) {
      SCOPED_TRACE(testing::Message() << "radius " << radius << ", scale " << scale);
      const Settings settings{{"inputCenter", vec(90, 60)}, {"inputRadius", radius}, {"inputScale", scale}};
      const auto whole = filtered(photo, "VLPinchDistortion", settings),
                 clamped = filtered(photo->imageByClampingToExtent(), "VLPinchDistortion", settings);
      if (radius == 0 && scale >= 1) continue;  // one colour everywhere
      EXPECT_TRUE(LXRectContainsRect(place, whole->extent())) << whole->extent().width;
      EXPECT_EQ(clamped->_extentWithoutClamp(), whole->extent());
      const Settings dark{{"inputIntensity", 1}};
      const Picture expected = rendered(Renderer::GPU, filtered(whole, "VLVignette", dark), kPlace);
      const auto found = differences(
          rendered(Renderer::GPU, filtered(clamped, "VLVignette", dark), kPlace),
          [&](int x, int y) { return expected.at(x, y); }, 0.02f);
      EXPECT_EQ(found.count, 0) << found.first;
      EXPECT_GT(expected.at(90, 60).y, 0.1f);
    }
  }
}

// A mask or a relief may reach much further than what it shapes.
TEST(ClampedPictures, AreWhereTheirColorsAre) {
  const auto wide = softPhoto()->imageByApplyingTransform({4, 0, 0, 4, -200, -100});
  const auto soft = softPhoto()->imageByClampingToExtent();
  const Ref<VLImage> shaped[] = {filtered(soft, "VLDisplacementDistortion", {{"inputDisplacementImage", wide}}),
                                 filtered(soft, "VLMaskedVariableBlur", {{"inputMask", wide}}),
                                 filtered(soft, "VLStretch", {})};
  for (const auto& image : shaped) EXPECT_EQ(image->_extentWithoutClamp(), kPlace);
}

// As a canvas shows that is larger than the picture: the middle of this one is dark, and it gets bright far to the
// right.
TEST(ClampedPictures, KeepWhatLiesBeyondThem) {
  const auto ramp = VLFilter::filterWithName("VLLinearGradient", {{"inputPoint0", vec(100, 0)},
                                                                  {"inputPoint1", vec(400, 0)},
                                                                  {"inputColor0", VLColor::colorWithRed(0.2, 0.2, 0.2)},
                                                                  {"inputColor1", VLColor::whiteColor()}})
                        ->outputImage();
  const auto image = softPhoto()->imageByClampingToExtent()->imageByApplyingFilter(
      "VLMultiplyBlendMode", {{kVLInputBackgroundImageKey, ramp}});
  for (const auto& [name, settings] : {std::pair<const char*, Settings>{"VLColorThresholdOtsu", {}},
                                       {"VLContrastEnhancer", {}},
                                       {"VLContrastEnhancer", {{"inputLocal", true}}},
                                       {"VLVignette", {{"inputIntensity", -0.5}}}}) {
    const Picture p = rendered(Renderer::GPU, filtered(image, name, settings), {30, 20, 400, 90});
    EXPECT_GT(p.at(390, 60).x, p.at(182, 60).x + 0.1f) << name;
  }
}

// Cut to the picture that they were made of, they would be lost.
TEST(ClampedPictures, ArentTakenForPatternsWithoutEnd) {
  const auto photo = softPhoto();
  const auto expectPattern = [](const Ref<VLImage>& image, const char* name) {
    EXPECT_EQ(filtered(image, name, {})->_extentWithoutClamp(), LXRectInfinite) << name;
  };
  for (const char* name : {"VLAffineTile", "VLLightTunnel", "VLOpTile", "VLSimpleTile"}) expectPattern(photo, name);
  for (const char* name : {"VLEightfoldReflectedTile", "VLLightTunnel", "VLTriangleKaleidoscope"})
    expectPattern(photo->imageByClampingToExtent(), name);
  EXPECT_EQ(VLImage::grayImage()->_extentWithoutClamp(), LXRectInfinite);
  // Between mirrors that show only what lies beyond the picture.
  const Settings away{{"inputCenter", vec(-500, -500)}, {"inputAngle", 3}};
  EXPECT_EQ(filtered(photo->imageByClampingToExtent(), "VLKaleidoscope", away)->_extentWithoutClamp(), LXRectInfinite);
}

}  // namespace
}  // namespace VL
