/*
 * Tests the bilateral solver in three stages: the grid that groups pixels by position and colour,
 * the VLFastBilateralSolver filter on a synthetic disc scene, and the GPU processor against the
 * CPU one. The filter tests share one path: a disparity map and a confidence map go through solved
 * together with the scene's photo, and the output is compared with the values expected at each
 * pixel.
 */
#include <numeric>
#include <random>

#include "depth/bilateral/processors.h"
#include "support/depth-maps.h"

namespace VL {
namespace {

TEST(BilateralGrid, KeepsFarCellsApartAndJoinsNearOnes) {
  constexpr size_t kWidth = 600;
  const std::vector<uint8_t> grey(4 * kWidth * 2, 128);
  VLBilateralGridHash grid(kWidth, 2, 5000);
  ASSERT_TRUE(grid.createWithReference({grey.data(), 4 * kWidth}, {2, 8, 8}));
  ASSERT_EQ(grid.countVertices(), 300u);
  EXPECT_TRUE(std::ranges::equal(grid.blur_indices(0), std::vector{1u}));
  EXPECT_TRUE(std::ranges::equal(grid.blur_indices(255), std::vector{254u, 256u}));
  // Each vertex holds 4 pixels. Its own count weighs 10 and its two neighbours add 4 each: 40 + 8
  // = 48.
  EXPECT_EQ(grid.tables().vertices[256].blurredPixels, 4u * 10 + 8);

  std::vector<float> values(300), pixels(2 * kWidth);
  std::iota(values.begin(), values.end(), 0.f);
  grid.slice_trilinear({grey.data(), 4 * kWidth}, values, pixels);
  // Vertex v has the value v, so pixel x of the second row lies at x / 2; the last pixel is left
  // out because 299.5 would need a vertex 300.
  for (size_t x = 0; x < kWidth - 1; ++x) EXPECT_EQ(pixels[kWidth + x], float(x) / 2);
  grid.slice(values, pixels);
  EXPECT_EQ(grid.splat(pixels)[299], 4 * 299);
}

TEST(BilateralGrid, DropsChromaAndThenGivesUp) {
  const uint8_t pixels[] = {0, 0, 9, 0, 255, 0, 9, 0, 0, 90, 9, 0, 0, 0, 200, 0};
  // Four cells do not fit in room for 3, so the grid is rebuilt in three dimensions with 2 cells;
  // room for 1 cannot hold even those, and creation fails.
  const struct {
    size_t room, vertices;
    int dimensions;
  } cases[] = {{4, 4, 5}, {3, 2, 3}, {1, 0, 3}};
  for (const auto& c : cases) {
    VLBilateralGridHash grid(4, 1, c.room);
    EXPECT_EQ(grid.createWithReference({pixels, 16}, {8, 8, 8}), c.vertices > 0);
    EXPECT_EQ(grid.countVertices(), c.vertices);
    EXPECT_EQ(grid.countDims(), c.dimensions);
  }
}

constexpr DiscScene kScene{101, 75};
float truth(int x, int y) { return kScene.distance(x, y, kScene.width, kScene.height) < 0 ? 1 : 0.25f; }

// The disparity is noisy, and infinite in some pixels, which count as holes.
Ref<VLImage> noisyMap() {
  return mapOf(kScene.width, kScene.height, [](int x, int y) {
    // Seeding by position gives a pixel the same noise however often or in whatever order it is
    // evaluated.
    std::mt19937 random(unsigned(y * 1000 + x));
    return (x + 7 * y) % 31 ? truth(x, y) + float(random() % 1000) / 5000 - 0.1f : HUGE_VALF;
  });
}
Ref<VLImage> trusted(float confidence) { return flatMap(kScene.width, kScene.height, confidence); }

Ref<VLImage> solved(const Ref<VLImage>& disparity, const Ref<VLImage>& confidence,
                    const Ref<BWDictionary>& numbers = nullptr, LXPoint origin = {}) {
  // All three images move by the same offset, so the output moves too: with origin (-40, 17),
  // pixel (-40, 17) shows truth(0, 0).
  const auto moved = [&](const Ref<VLImage>& image) {
    return image->imageByApplyingTransform(LXAffineTransformMakeTranslation(origin.x, origin.y));
  };
  const Ref<BWDictionary> inputs = {{"inputDisparityImage", moved(disparity)},
                                    {"inputConfidenceMapImage", moved(confidence)}};
  if (numbers) inputs->addEntriesFrom(*numbers);
  return moved(kScene.photo())->imageByApplyingFilter("VLFastBilateralSolver", inputs);
}

TEST(FastBilateralSolver, RemovesNoiseAndHolesAndKeepsEdges) {
  expectMap(solved(noisyMap(), trusted(1)), truth, 0.01f);
  expectMap(
      solved(noisyMap(), trusted(1), nullptr, {-40, 17}), [](int x, int y) { return truth(x + 40, y - 17); }, 0.01f);
}

TEST(FastBilateralSolver, FillsAreasWithoutTrustedNeighbors) {
  // Only the left edge is trusted; the disc's colours are far from those around it.
  const auto edge = mapOf(kScene.width, kScene.height, [](int x, int) { return x < 6 ? 1.f : 0.f; });
  expectMap(solved(trusted(0.25f), edge), [](int, int) { return 0.25f; }, 0.01f);
}

TEST(FastBilateralSolver, HandlesInputsWithNothingToSolve) {
  const auto zero = [](int, int) { return 0.f; };
  expectMap(solved(trusted(0), trusted(1)), zero);
  expectMap(solved(noisyMap(), trusted(0)), zero);

  // Values change at every pixel, so any smoothing would show; unusable settings must return the
  // disparity untouched. In the last case sigma 1 needs 101 * 75 = 7575 cells, more than the 1001
  // allowed.
  const auto stripes = [](int x, int y) { return float((x + 2 * y) % 4) / 4; };
  const Ref<BWDictionary> cases[] = {BWDictionary::of({{"inputSigmaS", 0}}), BWDictionary::of({{"inputLambda", -1}}),
                                     BWDictionary::of({{"inputMaxNumIterations", 0}}),
                                     BWDictionary::of({{"inputMaxNumVertices", 1001}, {"inputSigmaS", 1}})};
  for (const auto& numbers : cases)
    expectMap(solved(mapOf(kScene.width, kScene.height, stripes), trusted(1), numbers), stripes);
  expectMap(solved(mapOf(9, 9, stripes), trusted(1)), stripes);
}

TEST(FastBilateralSolver, TheDeviceAgreesWithTheCPU) {
  const auto photo = picture(kScene.width, kScene.height,
                             [](int x, int y) { return vec4{float(x + y) / 256, truth(x, y) / 2, 0.5f, 1}; });
  // Patchy confidence mixes 0, 0.5 and 1 in nearby pixels; the other map, all 0, compares the
  // processors when there is nothing to solve.
  const auto patchy = mapOf(kScene.width, kScene.height, [](int x, int y) { return float(x / 9 % 2 + y % 2) / 2; });
  for (const auto& confidence : {patchy, trusted(0)}) {
    const auto by = [&](const FBSProcessor& processor) {
      return processor.applyWithExtent(photo->extent(), {photo, confidence, noisyMap()},
                                       {{"fullROI", photo->extent()},
                                        {"inputMaxNumVertices", 9000},
                                        {"inputSigmaS", 3},
                                        {"inputSigmaRLuma", 5},
                                        {"inputSigmaRChroma", 8},
                                        {"inputLambda", 2},
                                        {"inputMaxNumIterations", 8}});
    };
    expectMap(by(FBSProcessorGPU::shared()), redOf(whole(by(FBSProcessorCPU::shared()))));
  }
}

}  // namespace
}  // namespace VL
