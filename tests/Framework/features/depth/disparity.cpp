/*
 * Checks the filters that convert, smooth and refine disparity maps, by comparing rendered pixels
 * with values worked out by hand or with a second way of computing them. Small synthetic maps go
 * through a filter or kernel, and the output is compared with a function of x and y. Where two
 * implementations are compared, one is rendered to stored values first, and the other must then
 * reproduce them.
 */
#include "core/settings.h"
#include "depth/device-work.h"
#include "depth/disparity/pyramid-refinement.vlkl.h"
#include "depth/maps.h"
#include "support/depth-maps.h"

namespace VL {
namespace {

TEST(DepthAndDisparity, AreReciprocals) {
  // Red is 0 at x = 0 and 2 at x = 1, so the results are 1e6 and 0.5: zero gives a large finite
  // number instead of infinity. The other channels must pass through unchanged.
  const auto map = picture(2, 1, [](int x, int) { return vec4{2.f * float(x), 0.25f, 0.5f, 1}; });
  for (const char* name : {"VLDepthToDisparity", "VLDisparityToDepth"}) {
    const Picture p = rendered(Renderer::GPU, map->imageByApplyingFilter(name, nullptr), {0, 0, 2, 1}, kVLFormatRGBAf);
    EXPECT_EQ(differences(p, [](int x, int) { return vec4{x ? 0.5f : 1e6f, 0.25f, 0.5f, 1}; }, 0.1f).first, "");
    expectPicture(map->imageByApplyingFilter(name, nullptr)->imageByCompositingOverImage(flatMap(4, 1, 0.5f)),
                  {2, 0, 2, 1}, [](int, int) { return vec4{0.5f, 0, 0, 1}; });
    // Half a pixel of shift leaves pixels 0 and 4 half covered. Their red is 1 / 0.25 times the
    // alpha of 0.5, which is 2, so the reciprocal must be that of the colour without its alpha.
    const auto moved = flatMap(4, 1, 0.25f)->imageByApplyingTransform({1, 0, 0, 1, 0.5, 0});
    expectPicture(moved->imageByApplyingFilter(name, nullptr), {0, 0, 5, 1},
                  [](int x, int) { return x % 4 ? vec4{4, 0, 0, 1} : vec4{2, 0, 0, 0.5f}; });
  }
}

TEST(DisparitySmoothing, SpreadsFarPixelsButNotNearOnes) {
  const auto map = mapOf(21, 9, [](int x, int y) { return y != 4 ? 0.5f : x == 5 ? 0 : x == 15 ? 1 : 0.5f; });
  // The numbers fit the smaller of a pixel and the mean of its 5 by 5 surroundings. Around the 0
  // the mean is 24 * 0.5 / 25 = 0.48, which wins over 0.5; around the 1 it is 0.52, which lowers
  // only the 1 itself.
  expectMap(map->imageByApplyingFilter("VLDisparitySmoothing", {{"inputNumIterations", 1}}), [](int x, int y) {
    if (y == 4 && (x == 5 || x == 15)) return x == 5 ? 0 : 0.52f;
    return std::abs(x - 5) <= 2 && std::abs(y - 4) <= 2 ? 0.48f : 0.5f;
  });
}

TEST(DisparitySmoothing, ItsFunctionAgreesWithItsKernel) {
  const auto map = mapOf(37, 23, [](int x, int y) { return testColor(x, y).z; });
  const auto filter =
      VLFilter::filterWithName("VLDisparitySmoothing", {{"inputImage", map}, {"inputNumIterations", 3}});
  const auto computed = as<VLImage>(filter->valueForKey("outputImageQuarn"));
  EXPECT_TRUE(LXRectEqualToRect(computed->extent(), map->extent()));
  expectMap(computed, redOf(whole(filter->outputImage())));
}

TEST(ThreadGroups, DivideTheGrid) {
  // The last two numbers of a row divide its grid, and except for the zero limits of the last row
  // their product stays within the first number. They needn't be the largest divisors: 30 also
  // divides 1080, but 24 is expected.
  constexpr uint32_t cases[][6] = {{1024, 32, 1920, 1080, 32, 24},
                                   {1024, 64, 4032, 3024, 64, 16},
                                   {512, 32, 1000, 750, 8, 30},
                                   {1024, 32, 1023, 767, 31, 1},
                                   {1024, 32, 1, 1, 1, 1},
                                   {1024, 32, 0, 0, 32, 32},
                                   {0, 0, 0, 0, 1, 1}};
  for (const auto& c : cases) {
    uint32_t width, height;
    qrnutl_ComputeThreadGroupParameters(c[0], c[1], &width, &height, c[2], c[3]);
    EXPECT_EQ(std::pair(width, height), std::pair(c[4], c[5])) << c[2] << " x " << c[3];
  }
}

Ref<VLImage> pyramidRefined(const DiscScene& scene, const Ref<VLImage>& coarse, int radius = 1, double sigma = 3) {
  return scene.photo()->imageByApplyingFilter(
      "VLDisparityRefinement",
      {{"inputDisparityImage", coarse}, {"inputPropagateKernel", radius}, {"inputPropagateSigmaChma", sigma}});
}

TEST(DisparityRefinement, FollowsThePhotoBetterThanEnlarging) {
  const DiscScene scene{320, 256};
  const auto coarse = scene.map(40, 32), refined = pyramidRefined(scene, coarse);
  EXPECT_TRUE(LXRectEqualToRect(refined->extent(), {0, 0, 160, 128}));
  EXPECT_LT(scene.error(refined), 0.9 * scene.error(resizedTo(coarse, {160, 128})));
  // A flat map stays flat up to its edges, with any number of levels, and if only equal colours count.
  for (const int columns : {5, 40, 100})
    expectMap(pyramidRefined(scene, flatMap(columns, columns * 4 / 5, 1.5f), 2, 0), [](int, int) { return 1.5f; });
}

TEST(DisparityRefinement, GivesEachColorItsOwnDisparity) {
  const auto photo =
      picture(64, 48, [](int x, int) { return x < 32 ? vec4{0.1f, 0.4f, 0.2f, 1} : vec4{0.8f, 0.2f, 0.2f, 1}; });
  const auto coarse = mapOf(16, 12, [](int x, int) { return x < 8 ? 0.25f : 0.75f; });
  expectMap(
      photo->imageByApplyingFilter("VLDisparityRefinement", {{"inputDisparityImage", coarse}, {"inputSmoothSigma", 0}}),
      [](int x, int) { return x < 16 ? 0.25f : 0.75f; });
}

TEST(DisparityRefinement, ItsFunctionsAgreeWithItsKernels) {
  const DiscScene scene{203, 150};
  for (const int radius : {0, 1, 2}) {
    // Rendered before the setting below exists, which lasts until the end of the loop body.
    const Picture byKernels = whole(pyramidRefined(scene, scene.map(23, 17), radius));
    const SettingOverride setting("VL_QUARN_SDOF", "1");
    expectMap(pyramidRefined(scene, scene.map(23, 17), radius), redOf(byKernels), kRendererStep);
  }
}

TEST(DisparityRefinement, CombinedKernelsAgreeWithTheSeparateOnes) {
  const auto fine = testPicture(32, 24), coarse = testPicture(16, 12)->imageByClampingToExtent();
  const auto map = mapOf(16, 12, [](int x, int y) { return float(x + y) / 32; })->imageByClampingToExtent();
  const auto combined = kernelImage(_combineImages, LXRectInfinite, {coarse, map});
  // The 32 by 24 picture with 2 more pixels on each side, whichever part of the output is asked
  // for.
  const Region all = [](int, LXRect) { return LXRect{-2, -2, 36, 28}; };
  const auto parameters = vec(1, 20, 40, 1e-4);
  const Values separate =
      redOf(whole(kernelImage(_VLPropagateDisparity, fine->extent(), all, {map, fine, coarse, parameters})));
  for (const auto* kernel : {&_VLPropagateDisparityRC, &_VLPropagateDisparityR1C})
    expectMap(kernelImage(*kernel, fine->extent(), all, {combined, fine, parameters}), separate);
}

}  // namespace
}  // namespace VL
