// Filters of clamped images, which are infinite.
#include "Velorin/VLFilter.h"
#include "filters/filter-kit.h"
#include "support/copying-processor.h"
#include "support/pictures.h"

namespace VL {
namespace {

// Clamps a soft photo to infinity, puts it through filters and checks which of three things
// happens: no output, the input handed back, or a picture that agrees with one made another way.
// The tests start from softPhoto(), which lies in kPlace, and all but the cropping test go through
// filtered(). An infinite image can't be rendered whole, so a test picks a finite rectangle and
// compares the pixels there.
constexpr LXRect kPlace{30, 20, 150, 90};

using Settings = std::vector<std::pair<const char*, Any>>;
// The image is set last, so no entry of the settings can replace it. A filter that has no result
// gives an empty reference, which the first test relies on.
Ref<VLImage> filtered(const Ref<VLImage>& image, const char* name, const Settings& settings) {
  const auto filter = VLFilter::filterWithName(name);
  for (const auto& [key, value] : settings) filter->setValue(value, key);
  filter->setValue(image, kVLInputImageKey);
  return filter->outputImage();
}

// The colours hardly change near the edges, so that a filter's result is the same with and without a clamp.
Ref<VLImage> softPhoto() {
  // A step to the right changes v by at most 0.25 * 0.05 = 0.0125, and a step up or down by at
  // most 0.25 * 0.07 = 0.0175.
  return picture(150, 90,
                 [](int x, int y) {
                   const float v = 0.35f + 0.25f * std::sin(x * 0.05f) * std::cos(y * 0.07f);
                   return vec4{v, v * 0.8f, v + 0.1f * std::sin(x * 0.11f), 1};
                 })
      ->imageByApplyingTransform(LXAffineTransformMakeTranslation(kPlace.x, kPlace.y));
}

// These filters need a finite extent.
TEST(ClampedImages, AreRefusedByFiltersThatNeedAnExtent) {
  const auto clamped = softPhoto()->imageByClampingToExtent();
  // The output must be missing altogether. An image without pixels would count as true and fail
  // here.
  for (const char* name :
       {"VLCheapBilateral", "VLCircularWrap", "VLDistanceGradientFromRedMask", "VLDroste", "VLHistogramDisplayFilter",
        "VLIntegralImage", "VLPercentileRed", "VLPerspectiveTile", "VLStretchCrop"})
    EXPECT_FALSE(filtered(clamped, name, {})) << name;
  // The amount is 1, so that an unchanged image can't be put down to an amount of zero.
  for (const auto& [name, key] : {std::pair{"VLContrastEnhancer", "inputIntensity"},
                                  {"VLDocumentEnhancer", "inputAmount"},
                                  {"VLLocalContrast", "inputStrength"},
                                  {"VLVignette", "inputIntensity"}})
    EXPECT_EQ(filtered(clamped, name, {{key, 1}}), clamped) << name;
}

// A face is cut out of a photo between pixels. The clamp must repeat the outermost pixels that are covered entirely.
TEST(ClampedImages, KeepFullAlphaWhenCroppedBeforeAProcessor) {
  // The face spans x from 40.3 to 100.4 and y from 30.8 to 81.3. Columns 41 to 99 and rows 31 to
  // 80 are covered entirely, while column 40 is covered only to 70 percent.
  const auto face = softPhoto()->imageByCroppingToRect({40.3, 30.8, 60.1, 50.5});
  const LXRect place{20, 10, 100, 90};
  const Picture expected = rendered(Renderer::GPU, face->imageByClampingToExtent(), place);
  // The pixel lies left of the face and is filled by the clamp alone. Without this check, two
  // pictures that are equally faint would pass the comparison below.
  EXPECT_GT(expected.at(22, 50).w, 0.999f);
  const auto found =
      differences(rendered(Renderer::GPU, copiedByProcessor(face)->imageByClampingToExtent(), place), expected);
  EXPECT_EQ(found.count, 0) << found.first;
  // Clamped to its partly covered column, the face shows no rows that were cropped away.
  const Picture column = rendered(Renderer::GPU, face->imageByClampingToRect({40, 20, 1, 90}), place);
  // Row 50 lies inside the face, so the partly covered column has some alpha there. Row 25 lies in
  // the clamped rectangle but below 30.8, where the crop has left nothing to repeat.
  EXPECT_GT(column.at(40, 50).w, 0);
  EXPECT_EQ(column.at(40, 25).w, 0);
}

// Inside the extent of the warped image, clamping before the warp must change nothing.
TEST(ClampedImages, AreWarpedLikeFiniteOnes) {
  // Points are in the coordinates of the moved photo, which spans x from 30 to 180 and y from 20
  // to 110.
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
  };
  // The finite result decides where to compare, because the clamped one has no bounds of its own.
  const auto expectInPlace = [](const Ref<VLImage>& photo, const char* name, const Settings& settings) {
    const auto whole = filtered(photo, name, settings),
               clamped = filtered(photo->imageByClampingToExtent(), name, settings);
    SCOPED_TRACE(name);
    EXPECT_TRUE(LXRectIsInfinite(clamped->extent()));
    const LXRect place = whole->extent();
    const Picture expected = rendered(Renderer::GPU, whole, place), got = rendered(Renderer::GPU, clamped, place);
    // Where the finite result isn't opaque, its edge has been blended with transparency and the
    // clamped one rightly differs. There, got is compared with itself, which leaves the pixel out.
    const auto found = differences(
        got, [&](int x, int y) { return expected.at(x, y).w > 0.999f ? expected.at(x, y) : got.at(x, y); }, 0.02f);
    EXPECT_EQ(found.count, 0) << found.first;
  };
  for (const auto& [name, settings] : warps) expectInPlace(softPhoto(), name, settings);
  // Far from the origin, at x from 7030 and y from -5980, small errors in a perspective would grow
  // large enough to be seen.
  const auto farOff = softPhoto()->imageByApplyingTransform(LXAffineTransformMakeTranslation(7000, -6000));
  expectInPlace(farOff, "VLPerspectiveRotate", {{"inputYaw", 0.2}});
}

// A clamped image already covers the plane, so tiling and mirroring change nothing.
TEST(ClampedImages, ArentTiled) {
  const auto clamped = softPhoto()->imageByClampingToExtent();
  EXPECT_EQ(filtered(clamped, "VLSimpleTile", {}), clamped);
  EXPECT_EQ(filtered(clamped, "VLWrapMirror", {}), clamped);
  // Turns by 45 degrees and scales by the root of 0.5 * 0.5 + 0.5 * 0.5, about 0.71. The tiled
  // image must still be transformed, so it is compared with a plain transform and not with its
  // input.
  constexpr LXAffineTransform kTurn{0.5, 0.5, -0.5, 0.5, 10, 0};
  const LXRect place{-80, -40, 250, 200};
  const Picture expected = rendered(Renderer::GPU, clamped->imageByApplyingTransform(kTurn), place);
  const auto found = differences(
      rendered(Renderer::GPU, filtered(clamped, "VLAffineTile", {{"inputTransform", kTurn}}), place), expected);
  EXPECT_EQ(found.count, 0) << found.first;
}

}  // namespace
}  // namespace VL
