/*
 * Checks the steps that give a coarse depth map the edges of a photo, first as whole image filters
 * and then as single steps on the device. Several filter tests run a coarse map of a scene through
 * a filter and compare its error with that of plain enlargement. The step tests write small float
 * textures, encode work into a command buffer and let expectValues commit it and read the result
 * back. That uses the buffer up, so a test with several checks takes further buffers from its
 * queue.
 */
#include "depth/maps.h"
#include "depth/matting/solver.h"
#include "depth/tuning/tuning.h"
#include "support/depth-maps.h"

namespace VL {
namespace {

Ref<VLImage> sparselyRefined(const DiscScene& scene, const Ref<VLImage>& coarse, const Ref<VLImage>& matte,
                             const Ref<BWDictionary>& tuning = completedTuning(BWDictionary::of({{"Version", 3}}))) {
  return coarse->imageByApplyingFilter("VLDisparityRefinementV3", {{"inputMainImage", scene.photo()},
                                                                   {"inputMatteImage", matte},
                                                                   {"inputTuningParameters", tuning},
                                                                   {"inputScale", 1}});
}

TEST(SparseRefinement, FollowsThePhotoAlsoInTiles) {
  const DiscScene scene{319, 256};
  const auto coarse = scene.map(40, 32);
  for (const auto& matte : {Ref<VLImage>(), scene.map(160, 128, 1, 0)}) {
    const auto refined = sparselyRefined(scene, coarse, matte);
    EXPECT_TRUE(LXRectEqualToRect(refined->extent(), {0, 0, 160, 128}));
    // Plain enlargement is the yardstick: the refined map must have less than 85 percent of its
    // error, so passing the enlarged map through would fail.
    EXPECT_LT(scene.error(refined), 0.85 * scene.error(resizedTo(coarse, {160, 128})));
    const Picture all = whole(refined);
    // Rendering just this 45 by 66 piece must give the values it has in the whole picture, which
    // fails if too few surrounding pixels are fetched for a piece.
    expectMap(refined->imageByCroppingToRect({30, 40, 45, 66}), redOf(all), 0.01f);
  }
}

TEST(SparseRefinement, WithoutTuningOnlyEnlarges) {
  const DiscScene scene{80, 64};
  const auto coarse = scene.map(10, 8);
  // An empty dictionary still gives a map of half the photo's size, 40 by 32, but with the values
  // of plain enlargement. A null one gives an empty image.
  expectMap(sparselyRefined(scene, coarse, nullptr, make<BWDictionary>()), redOf(whole(resizedTo(coarse, {40, 32}))));
  EXPECT_TRUE(LXRectIsEmpty(sparselyRefined(scene, coarse, nullptr, nullptr)->extent()));
}

TEST(MattingSolver, GivesAMapTheEdgesOfItsGuides) {
  const DiscScene scene{161, 127};
  const auto rough = scene.map(80, 64, 3, -0.75f, 6), matte = scene.map(161, 127, 1, 0, 0.01f);
  // Brings a map to the range in which its error is measured: the new red is 0.2 * red + 0.4 *
  // alpha. With an alpha of 1, a 3 becomes 1 and a -2 becomes 0.
  const auto scaledBack = [](const Ref<VLImage>& map) {
    return map->imageByApplyingFilter("VLColorMatrix", {{"inputRVector", vec(0.2, 0, 0, 0.4)}});
  };
  const auto solved = [&](const Ref<VLImage>& photo, bool useDepth, int rounds = 10) {
    return rough->imageByApplyingFilter("VLMattingSolver", {{"inputMainImage", photo},
                                                            {"inputPredicateImage", matte},
                                                            {"inputSubsampling", 2},
                                                            {"inputNumIterations", rounds},
                                                            {"inputUseDepthFilter", useDepth}});
  };
  const float before = scene.error(scaledBack(resizedTo(rough, {161, 127})));
  // A photo of one value has no edges, so only the matte can guide the solve. Its size of 50 by 40
  // also shows that the result takes its extent from the matte, not from the photo.
  const auto plain = flatMap(50, 40, 0.5f);
  EXPECT_TRUE(LXRectEqualToRect(solved(plain, true)->extent(), matte->extent()));
  // Edges in one guide are enough to halve the error, here those of the matte and next those of
  // the photo. With neither, the result must be worse than plain enlargement, so the gain does
  // come from the guides.
  EXPECT_LT(scene.error(scaledBack(solved(plain, true))), before / 2);
  EXPECT_LT(scene.error(scaledBack(solved(scene.photo(), false))), before / 2);
  EXPECT_GT(scene.error(scaledBack(solved(plain, false))), before);
  // Without iterations the input itself comes back, not a copy, hence the comparison of pointers.
  EXPECT_EQ(solved(plain, true, 0).get(), rough.get());
}

TEST(MattingSolver, ItsWindowsGrowUpToTheLargestRadius) {
  const DiscScene scene{400, 300};
  const auto matte = scene.map(400, 300, 1, 0, 0.01f);
  const auto withRadius = [&](int radius) {
    return whole(scene.map(200, 150, 3, -0.75f, 6)
                     ->imageByApplyingFilter("VLMattingSolver", {{"inputMainImage", scene.photo()},
                                                                 {"inputPredicateImage", matte},
                                                                 {"inputSubsampling", 1},
                                                                 {"inputEPS", 0.01},
                                                                 {"inputRadius", radius}}));
  };
  // If radii were cut off at 64, both pictures would be equal and the largest difference would be
  // 0.
  const Picture smaller = withRadius(64), largest = withRadius(100);
  float difference = 0;
  for (int y = 0; y < 300; y++)
    for (int x = 0; x < 400; x++) difference = std::max(difference, std::fabs(smaller.at(x, y).x - largest.at(x, y).x));
  EXPECT_GT(difference, 0.01);
}

TEST(MattingSolver, StaysFiniteForAPhotoOfOneHue) {
  constexpr int kSide = 24;
  // The channels are fixed multiples of one level, so their covariance matrix has no inverse. With
  // an inputEPS of 0 nothing makes it invertible either. The level itself jumps from pixel to
  // pixel: at (1, 1) it is 105 % 101 = 4, divided by 101.
  const auto photo = picture(kSide, kSide, [](int x, int y) {
    const float level = float((x * 37 + y * 61 + x * y * 7) % 101) / 101;
    return vec4{level, 0.7f * level, 0.5f * level, 1};
  });
  const auto matte = mapOf(kSide, kSide, [](int x, int y) { return float((x / 5 + y / 7) % 2); });
  for (const bool useDepth : {false, true}) {
    const Picture solved = whole(matte->imageByApplyingFilter("VLMattingSolver", {{"inputMainImage", photo},
                                                                                  {"inputPredicateImage", matte},
                                                                                  {"inputRadius", 1},
                                                                                  {"inputSubsampling", 1},
                                                                                  {"inputNumIterations", 200},
                                                                                  {"inputEPS", 0},
                                                                                  {"inputUseDepthFilter", useDepth}}));
    float farthest = 0;  // from the middle of the matte's range
    for (int y = 0; y < kSide; y++)
      for (int x = 0; x < kSide; x++) {
        const float value = solved.at(x, y).x;
        // std::max would pass over a NaN here, because comparisons with NaN are false. Infinity
        // instead stays the maximum, so a single bad pixel fails the test.
        farthest = std::isfinite(value) ? std::max(farthest, std::fabs(value - 0.5f)) : HUGE_VALF;
      }
    EXPECT_LT(farthest, 0.6f) << useDepth;
  }
}

// Tests of single steps of the matting, which run on the device.

Ref<QRNTexture> textureOf(uint64_t width, uint64_t height, const std::vector<float>& values, uint64_t slices = 0) {
  const auto texture = QRNCreateSystemDefaultDevice()->newTextureWithDescriptor(
      {slices ? QRNTextureType2DArray : QRNTextureType2D, QRNPixelFormatR32Float, width, height,
       std::max<uint64_t>(slices, 1),
       QRNTextureUsageShaderRead | QRNTextureUsageShaderWrite | QRNTextureUsagePixelFormatView});
  // Fills as many whole slices as there are values for. An empty list writes nothing, which suits
  // a texture that is only a target.
  for (uint64_t i = 0; i < values.size() / (width * height); ++i)
    texture->replaceRegion({{}, {width, height, 1}}, &values[i * width * height], 4 * width, i);
  return texture;
}

// The commands must not be committed yet. want needs a value for each pixel of each slice, slice
// after slice, because got takes its size from it and whole slices are copied there.
void expectValues(const Ref<QRNCommandBuffer>& commands, const Ref<QRNTexture>& texture, const std::vector<float>& want,
                  float tolerance = 1e-4f) {
  commands->commit();
  commands->waitUntilCompleted();
  const uint64_t width = texture->width(), height = texture->height();
  std::vector<float> got(want.size());
  for (uint64_t i = 0; i < texture->arrayLength(); ++i)
    texture->getBytes(&got[i * width * height], 4 * width, {{}, {width, height, 1}}, i);
  for (size_t i = 0; i < want.size(); ++i) EXPECT_NEAR(got[i], want[i], tolerance) << "at " << i;
}

class Matting : public testing::Test {
 protected:
  const Ref<QRNCommandQueue> queue = QRNCreateSystemDefaultDevice()->newCommandQueue();
  const Ref<QRNCommandBuffer> commands = queue->commandBuffer();
};

TEST_F(Matting, BoxAveragesIgnorePositionsOutside) {
  // With radius 1 a box spans neighbouring pixels and neighbouring slices, and divides by the
  // positions that exist. The first pixel of the middle slice becomes (0 + 6 + 6 + 12 + 24 + 24) /
  // 6 = 12, that of the last slice (6 + 12 + 24 + 24) / 4 = 16.5.
  const auto stack = textureOf(3, 1, {0, 6, 12, 6, 12, 18, 24, 24, 24}, 3);
  XMattingBoxTensorFilter box;
  ASSERT_EQ(box.allocateResources({1, 1}), DeviceStatus::Success);
  EXPECT_EQ(box.encodeOnCommandBuffer(commands, stack, textureOf(3, 1, {}, 2)), DeviceStatus::WrongTexture);
  EXPECT_EQ(box.encodeOnCommandBuffer(commands, stack, stack), DeviceStatus::Success);
  // Pushing drops the first slice, moves the others forward and puts the new one last, so the
  // averages of the second slice are expected first.
  XMattingFilter::encodePushOn(commands, stack, textureOf(3, 1, {1, 2, 3}));
  expectValues(commands, stack, {12, 14, 16, 16.5f, 18, 19.5f, 1, 2, 3});
}

TEST_F(Matting, AnAlphaThatIsLinearInTheGuideIsEnlargedExactly) {
  const auto guide = textureOf(6, 1, {0, 0.1f, 0.9f, 0.5f, 0.3f, 0.2f}), matte = textureOf(6, 1, {});
  XMattingRGBFilter filter;
  ASSERT_EQ(filter.allocateResources({2, 1, 1, 0, 1, 0}), DeviceStatus::Success);
  EXPECT_EQ(filter.encodeStepOn(commands), DeviceStatus::TooEarly);
  // The two coarse pixels are centred on the guide's 0.1 and 0.3. The line through (0.1, 1.2) and
  // (0.3, 1.6) is 1 + 2 * guide, so the guide's 0.9 gives 2.8. An epsilon above 0 would flatten
  // that slope.
  EXPECT_EQ(filter.encodeUpsampleOn(commands, textureOf(2, 1, {1.2f, 1.6f}), guide, nullptr, matte),
            DeviceStatus::Success);
  expectValues(commands, matte, {1, 1.2f, 2.8f, 2, 1.6f, 1.4f}, 1e-3f);
}

// The guide has a single colour channel, so that the fit is a straight line. Small and large windows are computed
// differently, and some are as large as the image.
TEST_F(Matting, FitsTheWindowsOfAnyRadius) {
  constexpr int kWidth = 23, kHeight = 17;
  constexpr double kEpsilon = 0.01;
  std::vector<float> guide, alpha;
  for (int i = 0; i < kWidth * kHeight; ++i) {
    guide.push_back(float(i * 37 % 101) / 101);
    alpha.push_back(float(i % kWidth) / kWidth + guide.back() * float(i / kWidth) / kHeight);
  }
  // Windows are clipped at the borders and divided by the pixels inside: with radius 1 a corner
  // averages 4 pixels, not 9.
  const auto meansOf = [&](int radius, const auto& value) {
    std::vector<double> means;
    for (int y = 0; y < kHeight; ++y)
      for (int x = 0; x < kWidth; ++x) {
        double sum = 0;
        int count = 0;
        for (int v = std::max(y - radius, 0); v <= std::min(y + radius, kHeight - 1); ++v)
          for (int u = std::max(x - radius, 0); u <= std::min(x + radius, kWidth - 1); ++u, ++count)
            sum += value(size_t(v * kWidth + u));
        means.push_back(sum / count);
      }
    return means;
  };
  for (const int radius : {1, 3, 4, 9, 64}) {
    SCOPED_TRACE(radius);
    const auto g = meansOf(radius, [&](size_t i) { return guide[i]; });
    const auto p = meansOf(radius, [&](size_t i) { return alpha[i]; });
    const auto gg = meansOf(radius, [&](size_t i) { return double(guide[i]) * guide[i]; });
    const auto gp = meansOf(radius, [&](size_t i) { return double(guide[i]) * alpha[i]; });
    // The slope of a window's line is the covariance of guide and alpha over the guide's variance
    // plus epsilon. Slopes and offsets are then averaged over the windows once more before they
    // are applied to a pixel's guide.
    const auto slope = [&](size_t i) { return (gp[i] - g[i] * p[i]) / (gg[i] - g[i] * g[i] + kEpsilon); };
    const auto a = meansOf(radius, slope), b = meansOf(radius, [&](size_t i) { return p[i] - slope(i) * g[i]; });
    std::vector<float> want;
    for (size_t i = 0; i < guide.size(); ++i) want.push_back(float(a[i] * guide[i] + b[i]));

    const auto colors = textureOf(kWidth, kHeight, guide), matte = textureOf(kWidth, kHeight, {});
    const auto flat = QRNCreateSystemDefaultDevice()->newTextureWithDescriptor(
        {.pixelFormat = QRNPixelFormatR8Unorm, .width = kWidth, .height = kHeight, .usage = QRNTextureUsageShaderRead});
    const XMattingFilter::Configuration configuration{kWidth, kHeight, uint32_t(radius), 0, 1, float(kEpsilon)};
    // Needs a buffer of its own for each filter, since expectValues commits it.
    const auto expectFit = [&](auto filter) {
      const auto commands = queue->commandBuffer();
      ASSERT_EQ(filter.allocateResources(configuration), DeviceStatus::Success);
      EXPECT_EQ(filter.encodeUpsampleOn(commands, textureOf(kWidth, kHeight, alpha), colors, flat, matte),
                DeviceStatus::Success);
      expectValues(commands, matte, want);
    };
    expectFit(XMattingRGBFilter());
    expectFit(XMattingRGBDFilter());
  }
}

TEST_F(Matting, ConstraintsHoldThroughASolve) {
  const auto segmentation = textureOf(5, 1, {1, 0.95f, 0.8f, 0.05f, 0}), constraints = textureOf(5, 1, {});
  const auto flat = textureOf(5, 1, {0, 0, 0, 0, 0}), matte = textureOf(5, 1, {});
  XMattingSolver solver;
  EXPECT_EQ(solver.enqueueSolveOn(queue, nullptr, flat, nullptr, segmentation, matte), DeviceStatus::NoResource);
  ASSERT_EQ(solver.allocateResources({5, 1, 1, 0, 1e-4f, 30, false, 0.9f, 0.1f, 1}), DeviceStatus::Success);
  // Values beyond the thresholds 0.9 and 0.1 are pinned to 1 and 0, and -1 marks a free pixel:
  // 0.95 becomes 1, 0.05 becomes 0 and 0.8 becomes -1.
  EXPECT_EQ(solver.encodeConstraintsOn(commands, segmentation, constraints), DeviceStatus::Success);
  expectValues(commands, constraints, {1, 1, -1, 0, 0});

  EXPECT_EQ(solver.enqueueSolveOn(queue, constraints, flat, nullptr, textureOf(4, 1, {}), matte),
            DeviceStatus::WrongTexture);
  EXPECT_EQ(solver.enqueueSolveOn(queue, constraints, flat, nullptr, segmentation, matte), DeviceStatus::Success);
  // The solve was given the queue, not a buffer, so an empty buffer committed after it serves to
  // wait for it. With a flat guide the free pixel settles halfway between its neighbours 1 and 0,
  // no longer at 0.8.
  expectValues(queue->commandBuffer(), matte, {1, 1, 0.5f, 0, 0});

  const auto later = queue->commandBuffer();
  // Applying the constraints solves nothing: pinned pixels become 1 or 0, and the free one keeps
  // its 0.8.
  EXPECT_EQ(solver.encodeApplySolverConstraintsOn(later, constraints, segmentation, matte), DeviceStatus::Success);
  expectValues(later, matte, {1, 1, 0.8f, 0, 0});
}

}  // namespace
}  // namespace VL
