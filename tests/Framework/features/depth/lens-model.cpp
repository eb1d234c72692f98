/*
 * Checks how disparity becomes blur: a lens model is derived from the map and a focus rectangle,
 * and then turns each disparity into a radius. Further stages pull the subject towards the focus
 * or correct radii with a matte. The filters are compared with formulas written out here, and the
 * processors with the filters. Radius maps hold square roots, so the expected radii pass through
 * std::sqrt before they are compared.
 */
#include "depth/blur-map/lens-processors.h"
#include "support/depth-maps.h"

namespace VL {
namespace {

constexpr int kWidth = 101, kHeight = 63;

// The disparity increases to the right and to the top, which are nearer.
float slope(int x, int y) { return 0.25f + float(x) / 256 + float(y) / 256; }

Ref<VLImage> boundsOf(const Ref<VLImage>& shifts) {
  return shifts->imageByApplyingFilter("VLAreaMinMaxRed", {{"inputExtent", shifts->extent()}});
}

// The rectangle is in fractions measured from the bottom left. The result has the same colour
// everywhere, so tests may read it at any pixel.
Ref<VLImage> lensOf(const Ref<VLImage>& shifts, LXRect focus, float percentile = 0.75f, double focalLength = 6600) {
  const auto tuning = BWDictionary::of({{"SLM", BWDictionary::of({{"zeroShiftPercentile", percentile}})}});
  return shifts->imageByApplyingFilter("VLLensModelCalculator", {{"inputMinMaxImage", boundsOf(shifts)},
                                                                 {"inputOriginalSize", vec(3024, 4032)},
                                                                 {"inputFocusRect", focus},
                                                                 {"inputSimulatedAperture", 4.5},
                                                                 {"inputIntrinsicMatrixFocalLength", focalLength},
                                                                 {"inputTuningParameters", tuning}});
}

TEST(LensModel, FocusesOnAPercentileOfTheRectangle) {
  const auto shifts = mapOf(kWidth, kHeight, slope);
  const struct {
    Ref<VLImage> shifts;
    LXRect focus;
    float percentile, expected;
  } cases[] = {{shifts, {0.1, 0.1, 0.2, 0.2}, 0.5f, 0.25f + 31.8f / 256},
               {shifts, {0.7, 0.7, 0.2, 0.2}, 0.5f, 0.25f + 130.2f / 256},
               {shifts, {0.7, 0.7, 0.2, 0.2}, 1, 0.25f + 146.6f / 256},
               {shifts, {0.7, 0.7, 0.2, 0.2}, 0, 0.25f},
               {shifts, {0.5, 0.5, 0, 0}, 0.75f, slope(50, 31)},
               {shifts, {3, 3, 0.1, 0.1}, 0.75f, 0.25f},
               {flatMap(1, 1, 0.5f), {0.45, 0.45, 0.1, 0.1}, 0.75f, 0.5f}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const vec4 lens = rendered(lensOf(c.shifts, c.focus, c.percentile), {7, 7, 1, 1}).at(7, 7);
    EXPECT_NEAR(lens.x, c.expected, 0.005);
    EXPECT_NEAR(lens.y, 0.010718 / 0.03, 1e-3);
    EXPECT_NEAR(lens.z, 0.0002 / 0.010718, 1e-4);
    EXPECT_NEAR(lens.w, 1 / 0.3, 4e-3);
  }
}

TEST(LensModel, BlursTheBackgroundAndHardlyTheForeground) {
  // The focus is at 1. A distance of 0.75 behind it gives 0.5 * 0.75, while 0.125 gets only half
  // of its share. At -5 the product would be 3 and is limited to 1. The foreground at 3 gets a
  // small radius, however near it is.
  constexpr float shifts[] = {1, 0.875f, 0.25f, -5, 3},
                  radii[] = {0, 0.5f * 0.125f * 0.5f, 0.5f * 0.75f, 1, 0.0078125f};
  const auto map = mapOf(5, 1, [&](int x, int) { return shifts[x]; });
  const auto lens = picture(1, 1, [](int, int) { return vec4{1, 0.5f, 0.0625f, 4}; });
  const auto expected = [&](int x, int) { return std::sqrt(radii[x]); };
  expectMap(map->imageByApplyingFilter("VLLensModelApply", {{"inputLensModelParams", lens}}), expected);
  expectMap(map->imageByApplyingFilter("VLLensModelApplyV3", {{"inputLensModelImage", lens}}), expected);
}

TEST(LensModel, ProcessorsAgreeWithTheKernels) {
  const auto shifts = mapOf(kWidth, kHeight, slope);
  // The processor below is given no focal length and reports 0.836892, so the filter gets the same
  // fraction of the longer side, 4032.
  const auto lens = lensOf(shifts, {0.7, 0.6, 0.2, 0.3}, 0.75f, 0.836892 * 4032);

  const auto found = VLLensModelCalculatorCPU::shared().applyWithExtent(
      {0, 0, 1, 1}, {shifts, boundsOf(shifts)},
      BWDictionary::of({{"inputFocusRect", LXRect{0.7 * kWidth, 0.6 * kHeight, 0.2 * kWidth, 0.3 * kHeight}}}));
  expectPicture(
      found, {0, 0, 1, 1},
      [&](int, int) {
        return vec4{0.25f, rendered(lens, {0, 0, 1, 1}).at(0, 0).x, 0.836892f, slope(kWidth - 1, kHeight - 1)};
      },
      0.006f);

  // Here the rectangle counts from the top: 0.1 is 1 - 0.6 - 0.3, the same area as the one given
  // to the filter.
  const auto blurs = VLLensModelKernelQuarnProcessor::shared().applyWithExtent(shifts->extent(), {shifts},
                                                                               {{"focusRect", shifts->extent()},
                                                                                {"width", kWidth},
                                                                                {"height", kHeight},
                                                                                {"roi_left", 0.7},
                                                                                {"roi_top", 0.1},
                                                                                {"roi_width", 0.2},
                                                                                {"roi_height", 0.3}});
  expectMap(blurs, redOf(whole(shifts->imageByApplyingFilter("VLLensModelApply", {{"inputLensModelParams", lens}}))),
            kRendererStep);
}

TEST(FocalPlane, BothFormsMoveTheSubjectTowardsTheFocus) {
  const auto shifts = mapOf(kWidth, kHeight, slope);
  // Twice the size of the map, so row 40 of the matte is row 20 of the map. The upper part is 0.5,
  // below the threshold of 0.9, and must not move at all.
  const auto matte = mapOf(2 * kWidth, 2 * kHeight, [](int, int y) { return y < 40 ? 1.f : 0.5f; });
  const auto lens = lensOf(shifts, {0.7, 0.6, 0.2, 0.3});
  const float focus = rendered(lens, {0, 0, 1, 1}).at(0, 0).x;
  for (const float exponent : {2.f, 0.7f}) {
    const auto expected = [&](int x, int y) {
      const float away = slope(x, y) - focus;
      // At the focus 1.2 is limited to 1, so close pixels land exactly on it. Distant ones still
      // move by 0.4 of their distance. The absolute value is needed because a negative number has
      // no real power of 0.7.
      const float factor = std::clamp(1.2f * std::exp(-std::pow(std::fabs(away), exponent) / 0.4f), 0.4f, 1.f);
      return slope(x, y) - (y < 20 ? away * factor : 0);
    };
    const auto applied = [&](const Ref<VLImage>& map, const char* filter, const char* key, Any value) {
      return map->imageByApplyingFilter(filter, {{"inputMatteImage", matte},
                                                 {"inputAlphaThreshold", 0.9},
                                                 {"inputAmplitude", 1.2},
                                                 {"inputExponent", exponent},
                                                 {"inputGamma", 0.4},
                                                 {"inputMinFactor", 0.4},
                                                 {key, value}});
    };
    expectMap(applied(shifts, "VLFocalPlaneNative", "inputLensModelCalculatorImage", lens), expected);
    // The focus rectangle is measured from the top, and the map may have any origin.
    const auto moved = shifts->imageByApplyingTransform(LXAffineTransformMakeTranslation(-30, 11));
    // Only the map is moved and not the matte, so the filter has to fit the matte to the map's
    // extent.
    expectMap(applied(moved, "VLFocalPlane", "inputFocusRect", LXRect{0.7, 0.1, 0.2, 0.3}),
              [&](int x, int y) { return expected(x + 30, y - 11); });
  }
}

TEST(SegmentationFusion, CorrectsRadiiAlongItsRamps) {
  constexpr float alphas[] = {0, 0.1f, 0.5f, 0.9f, 1};
  const auto blurs = flatMap(5, 2, 0.5f), matte = mapOf(5, 4, [&](int x, int) { return alphas[x]; });
  const auto fused = [&](const Ref<VLVector>& add, const Ref<VLVector>& remove) {
    return blurs->imageByApplyingFilter(
        "VLSegmentationFusion", {{"inputMatteImage", matte}, {"inputAddBlur", add}, {"inputRemoveBlur", remove}});
  };
  // The stored 0.5 is a radius of 0.25. The amounts 0.006 and 0.003 change it by up to +0.2 and
  // -0.1: an alpha of 0.1 is halfway along the ramp from 0 to 0.2 and gets 0.35. Ramps without
  // width act as steps, so the same alpha gets the full 0.45.
  constexpr float ramps[] = {0.45f, 0.35f, 0.25f, 0.2f, 0.15f}, steps[] = {0.45f, 0.45f, 0.25f, 0.15f, 0.15f};
  expectMap(fused(vec(0, 0.2, 0.006), vec(0.8, 1, 0.003)), [&](int x, int) { return std::sqrt(ramps[x]); });
  expectMap(fused(vec(0.2, 0.2, 0.006), vec(0.8, 0.8, 0.003)), [&](int x, int) { return std::sqrt(steps[x]); });
  // If both amounts are zero, the very same image object must come back, without another stage.
  EXPECT_EQ(fused(vec(0, 0.2, 0), vec(0.8, 1, 0)).get(), blurs.get());
}

}  // namespace
}  // namespace VL
