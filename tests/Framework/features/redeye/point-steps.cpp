// Single steps of the red-eye engine that starts from given points. Tests with whole synthetic faces wouldn't show the
// faults of these steps.
#include <gtest/gtest.h>

#include <functional>

#include "redeye/point-engine/alpha.h"
#include "redeye/point-engine/discernment.h"
#include "redeye/point-engine/face/skin.h"
#include "redeye/point-engine/frame.h"
#include "redeye/point-engine/histogram.h"
#include "redeye/point-engine/infill.h"
#include "redeye/point-engine/reflection.h"
#include "redeye/point-engine/snake.h"
#include "redeye/point-engine/snapping.h"
#include "redeye/point-engine/thresholds.h"
#include "redeye/point-engine/tonality.h"

namespace VL::RedEye::PointEngine {
namespace {

using Values = std::function<double(int x, int y)>;

// Rounds and clamps each value to a byte, so a bare disc() becomes ones up to about its radius and
// zeros beyond.
Bitmap planeOf(int side, const Values& value) {
  Bitmap plane = initBitmap(side, side);
  for (int y = 0; y < side; y++)
    for (int x = 0; x < side; x++) plane.at(x, y) = clampToByte(roundToInt(value(x, y)));
  return plane;
}

// A soft disc around the origin: 1 inside, 0 outside, with a ramp of two pixels between them.
double disc(double x, double y, double radius) { return std::clamp(0.5 + (radius - std::hypot(x, y)) / 2, 0.0, 1.0); }

Bitmap filledWith(int side, std::array<uint8_t, 4> color) {
  Bitmap pixels = initBitmap(side, side, 4);
  for (int i = 0; i < side * side; i++) std::ranges::copy(color, pixels.pixel(i % side, i / side));
  return pixels;
}

// Red has luma 0.299 * 255 = 76, Cb 85 and Cr 255.5, which is clamped to 255. On the way back, red
// is therefore 76 + 1.402 * 127 = 254. The alpha of 7 isn't kept: the result is opaque.
TEST(Planes, ConvertColorsToYCbCrAndBack) {
  const Planes red = ConvertREDEYEFORMATtoYCbCr(filledWith(4, {255, 0, 0, 7}));
  EXPECT_EQ(red.luma.at(3, 3), 76);
  EXPECT_EQ(red.chromaAt(0, 3).cb, 85);
  EXPECT_EQ(red.chromaAt(0, 3).cr, 255);
  const BitmapRect none;
  EXPECT_EQ(bitmapToBitmapDifferenceBitmapRect(ConvertYCbCrtoREDEYEFORMAT(red), filledWith(4, {254, 0, 0, 255})), none);

  Planes step = ConvertREDEYEFORMATtoYCbCr(filledWith(4, {90, 90, 90, 255}));
  // The 4 x 4 pixels share 2 x 2 chroma samples. Pixel 1 takes a quarter of the second sample, and
  // pixel 2 three quarters. So the step of 32 gives 32 / 16 = 2 at (1, 1), 3 * 32 / 16 = 6 at (2,
  // 1) and 9 * 32 / 16 = 18 at (2, 2).
  step.chroma.at(1, 1) = 128 + 32;
  EXPECT_EQ(step.chromaAt(1, 1).cb, 128 + 2);
  EXPECT_EQ(step.chromaAt(2, 1).cb, 128 + 6);
  EXPECT_EQ(step.chromaAt(2, 2).cb, 128 + 18);
  EXPECT_EQ(step.chromaAt(3, 3).cb, 128 + 32);
}

// The repairs cover the same square, each in its own grey, so the grey on top tells which one was
// kept last.
TEST(Frames, KeepUpTo32Repairs) {
  RedEyeFrame frame{filledWith(8, {0, 0, 0, 255})};
  for (uint8_t i = 1; i <= 33; i++)
    EXPECT_EQ(frame.keep(RepairRecord{.YR = {2, 6, 2, 6}, .fullNew = filledWith(4, {i, i, i, 255})}), i <= 32);
  // The rectangle is top, bottom, left, right: its pixel (2, 1) is (2, 5) in the frame, inside the
  // repaired square, while (1, 1) and (2, 2) are just outside. The frame's own pixels stay black,
  // as keep() doesn't write into them.
  const Planes planes = frame.currentPlanes({4, 8, 0, 4});
  EXPECT_EQ(planes.luma.at(2, 1), 32);
  EXPECT_EQ(planes.luma.at(1, 1) + planes.luma.at(2, 2) + frame.pixels.at(3, 3), 0);
}

TEST(Levels, IgnoreFourOutliers) {
  // The plane holds 0 to 15 once each. Without four values at either end, the lowest is 4 and the
  // highest 11.
  const Levels levels = histogramBitmap(planeOf(4, [](int x, int y) { return x + 4 * y; }));
  EXPECT_EQ(std::tuple(levels.low, levels.median, levels.high), std::tuple(4, 8, 11));
}

TEST(TransferTables, DarkenPupilsAndSpareCatchLights) {
  const auto entries = [](const TransferTable& table, std::vector<int> at) {
    for (int& i : at) i = table[size_t(i)];
    return at;
  };
  // Scaling by 40 / 80 turns 100 into 50. At 190 only half of that darkening is left, (95 + 190) /
  // 2 = 142, and at 230 none.
  EXPECT_EQ(entries(automaticTransferTable(80, 40), {100, 190, 230}), (std::vector{50, 142, 230}));
  // A median of 0 gives no scale to divide by, so the table changes nothing.
  EXPECT_EQ(entries(automaticTransferTable(0, 40), {100, 190}), (std::vector{100, 190}));
  // 20 becomes 10 and 60 becomes 40, with a straight line between them: 40 becomes 25. Below 20
  // the result stays 10; above 60 the darkening fades out.
  EXPECT_EQ(entries(buildTransferTable({20, 60}, {10, 40}), {0, 40, 60, 150, 250}),
            (std::vector{10, 25, 40, 140, 250}));
  // The reference's median lies a quarter of the way from 20 to 60, and so does 20 between 10 and
  // 50. A reference without a range gives the middle.
  EXPECT_EQ(withMedianLike({10, 0, 50}, {20, 30, 60}).med, 20);
  EXPECT_EQ(withMedianLike({10, 0, 50}, {30, 30, 30}).med, 30) << "a pupil of one shade";
}

TEST(Skin, LiesWithinAPolygon) {
  // The polygon is slanted: a Cb of 70 is outside at Cr 180, although 40 is inside at Cr 255.
  for (const Chroma c : {Chroma{100, 180}, {126, 138}, {40, 255}}) EXPECT_EQ(distanceMaskFromPoly(c), 255) << c.cb;
  for (const Chroma c : {Chroma{128, 128}, {70, 180}, {120, 180}}) EXPECT_EQ(distanceMaskFromPoly(c), 0) << c.cb;
}

TEST(Snapping, MovesUpANearSpotWithoutJumping) {
  const Bitmap spots =
      planeOf(60, [](int x, int y) { return 90 * disc(x - 15, y - 15, 3) + 255 * disc(x - 50, y - 50, 3); });
  // (17, 15) is the first pixel of the near spot with its full height; the walk stops there and
  // not at the centre. From (30, 15) neither spot is near enough, so the point stays, however
  // bright the far one is.
  EXPECT_EQ(snapToPupil(spots, {20, 15}), (IPoint{17, 15}));
  EXPECT_EQ(snapToPupil(spots, {30, 15}), (IPoint{30, 15}));
}

TEST(Thresholds, StopBeforeThePupilLeaks) {
  // A pupil, and a darker bridge from it to the edge.
  const Bitmap channel =
      planeOf(60, [](int x, int y) { return std::max(200 * disc(x - 30, y - 30, 8), y == 30 && x > 30 ? 70.0 : 10); });
  for (const Channel kind : {kRedness, kLuma})
    for (const float IOD : {0.f, 150.f}) {
      // The start is inside the pupil but off its centre. Down to a threshold of 70 the bridge
      // stays out of the mask; at 69 the flood would run along it to the edge.
      const std::optional<PupilRegion> region = computeBitmask(channel, kind, {33, 28}, IOD);
      ASSERT_TRUE(region) << kind << " " << IOD;
      EXPECT_GE(region->flood.threshold, 70);
      // The disc has 3.14 * 8 * 8 = 201 pixels.
      EXPECT_NEAR(region->info.area, 200, 40);
      // The stored start and threshold are enough to get the same mask again, which replaying a
      // repair relies on.
      EXPECT_EQ(recomputeBitmask(channel, region->flood)->mask, region->mask);
    }
  EXPECT_FALSE(computeBitmask(channel, kRedness, {30, 30}, 400)) << "too small for such a face";
  EXPECT_FALSE(recomputeBitmask(channel, {{30, 30}, 69}));
  const BitmaskInfo small{.area = 10, .ovalness = 1, .contrast = 9}, large{.area = 60, .ovalness = 1, .contrast = 9};
  EXPECT_EQ(breakoutScore(small, large), 0.5f);
}

TEST(Discernment, ComparesTheRegionsOfThreeChannels) {
  struct Spot {
    // A radius of 0 stands for a channel in which no region was found.
    double radius = 0, x = 30, height = 200;
  };
  struct Case {
    const char* what;
    Spot redness, red, luma;
    Channel expected;
  };
  for (const Case& c : {Case{"nothing", {}, {}, {}, kLuma},
                        {"red alone", {}, {8}, {}, kRed},
                        {"a red pupil with a catch-light", {8}, {8}, {2}, kRedness},
                        {"the same without a red region", {8}, {}, {2}, kRedness},
                        {"a red core in a large glow", {4}, {}, {8}, kLuma},
                        {"redness much larger", {9}, {6}, {}, kRedness},
                        {"redness a little larger", {8}, {6}, {}, kRed},
                        {"bright all over", {7}, {8}, {8}, kRed},
                        {"faint redness in a glow", {4, 30, 8}, {8}, {8}, kRed},
                        {"faint redness beside a larger glow", {4, 26, 8}, {5}, {9}, kRed},
                        {"luma much the largest", {2, 30, 8}, {5}, {9}, kLuma}}) {
    std::array<Candidate, 3> candidates;
    int32_t shift = 0;  // moves the search area of each channel
    for (const auto& [kind, spot] : {std::pair{kRedness, c.redness}, {kRed, c.red}, {kLuma, c.luma}}) {
      // Each channel gets its own offset, so masks can't be compared pixel by pixel without their
      // areas. Redness has a shift of 4: its spot is drawn at (34, 26), and the area's offset of
      // (-4, 4) brings it back to (30, 30).
      shift += 4;
      candidates[kind].area = offsetBitmapRect({0, 60, 0, 60}, -shift, shift);
      if (!spot.radius) continue;
      const Bitmap channel = planeOf(
          60, [&](int x, int y) { return spot.height * disc(x - shift - spot.x, y + shift - 30, spot.radius); });
      // At half the height, the soft disc is cut at its nominal radius.
      candidates[kind].region = recomputeBitmask(channel, {{int(spot.x) + shift, 30 - shift}, int(spot.height / 2)});
    }
    EXPECT_EQ(redEyeDiscernment(candidates, {30, 30}), c.expected) << c.what;
  }
}

TEST(Infill, ContinuesEdgesThroughTheHole) {
  // The holes are a single pixel, a disc, and a square into which a line of known pixels reaches
  // from above as far as the centre.
  const Values holes[] = {
      [](int x, int y) { return x == 12 && y == 12; }, [](int x, int y) { return disc(x - 12, y - 12, 5); },
      [](int x, int y) { return std::abs(x - 12) < 5 && std::abs(y - 12) < 5 && (x != 12 || y > 12); }};
  const Values edges[] = {[](int x, int) { return x < 12 ? 40 : 200; }, [](int, int y) { return y < 11 ? 40 : 200; },
                          [](int x, int y) { return 5 * (x + y); }};
  for (const Values& hole : holes)
    for (const Values& edge : edges) {
      const Bitmask mask = computeThresholdedBitmask(planeOf(24, hole), 0);
      // Pixels in the hole are set to 0, so an infill that reads them instead of their
      // surroundings fails.
      Bitmap channel = planeOf(24, [&](int x, int y) { return mask.at(x, y) ? 0 : edge(x, y); });
      infillChannelWithBitmask(channel, mask);
      // Pixels outside the hole are compared too: the infill must leave them alone.
      for (int i = 0; i < 24 * 24; i++)
        ASSERT_NEAR(channel.at(i % 24, i / 24), edge(i % 24, i / 24), 1)
            << "hole " << &hole - holes << ", edge " << &edge - edges;
    }
}

TEST(Reflections, ArePaintedOverFromTheirCore) {
  const Values pupil = [](int x, int y) { return 180 * disc(x - 20, y - 20, 12); };
  Bitmap redness = planeOf(40, [&](int x, int y) { return pupil(x, y) * (1 - disc(x - 18, y - 19, 2.5)); });
  // The core reaches 2.5 pixels from the centre of the reflection, but its soft rim 3.5. The rim
  // has to be painted over as well, or a ring would remain.
  const Bitmask core =
      computeThresholdedBitmask(planeOf(40, [](int x, int y) { return disc(x - 18, y - 19, 2.5); }), 0);
  // The region is flooded from (25, 20), which is in the pupil but outside the reflection, at half
  // the pupil's height.
  removeCornealReflection(redness, *recomputeBitmask(redness, {{25, 20}, 90}), core);
  EXPECT_EQ(bitmapToBitmapDifferenceBitmapRect(redness, planeOf(40, pupil)), BitmapRect{});
}

TEST(Snakes, FollowTheStrongestSmoothChain) {
  std::vector<EdgeList> edges(8);
  for (EdgeList& list : edges) list.insert({50, 10, 0.5f}), list.insert({20, 20, 0.1f});
  edges[0].insert({55, 14, 0.5f});  // starts the first snake, which takes the best edges
  edges[3].insert({500, 4, 0.9f});
  // The second number of an edge is its radius. The step from 14 to 10 is accepted, but the far
  // stronger edge at radius 4 is too great a jump from its neighbours.
  EXPECT_EQ(computeOutlineByTracingSnake(edges), (std::vector<float>{14, 10, 10, 10, 10, 10, 10, 10}));
  // The outline must close, so one direction without an edge is enough to give none.
  edges[5].clear();
  EXPECT_TRUE(computeOutlineByTracingSnake(edges).empty());
  edges[5].insert({50, 40, 0.5f});
  EXPECT_TRUE(computeOutlineByTracingSnake(edges).empty()) << "a jump";
}

TEST(Alphas, CoverThePupilByOutlineOrByMask) {
  const Bitmap channel = planeOf(50, [](int x, int y) { return 20 + 150 * disc(x - 24, y - 26, 10); });
  const std::optional<Outline> outline = traceOutline(channel, 300);
  ASSERT_TRUE(outline);
  EXPECT_EQ(outline->radii.size(), 63u);
  for (const float radius : outline->radii) ASSERT_NEAR(radius, 10, 1);
  EXPECT_FALSE(traceOutline(planeOf(50, [](int, int) { return 99; }), 0));

  // Both ways must give nearly the same alpha. The threshold of 95 is halfway between the
  // background of 20 and the pupil's 170, so the mask ends at the same radius of 10 as the
  // outline.
  Bitmap alphas[] = {computePupilAlphaMap(channel, *outline),
                     extractAlpha(channel, computeThresholdedBitmask(channel, 95))};
  for (Bitmap& alpha : alphas) {
    EXPECT_EQ(alpha.at(24, 26 + 12), 0);
    // Widens the alpha in place: 12 pixels from the centre it was 0 and is now partly covered,
    // while 17 pixels away it stays 0. The first count is near the area of the pupil, 314 pixels;
    // the second is near that of a radius of 11, 380.
    const PupilSize size = featheredOutsize(alpha);
    EXPECT_NEAR(size.npixels, 330, 20);
    EXPECT_NEAR(size.bignpixels, 380, 40);
    EXPECT_EQ(alpha.at(24 - 9, 26), 255);
    EXPECT_NEAR(alpha.at(24, 26 + 12), 100, 30);
    EXPECT_EQ(alpha.at(24, 26 + 17), 0);
  }
}

}  // namespace
}  // namespace VL::RedEye::PointEngine
