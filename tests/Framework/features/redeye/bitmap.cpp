// The basis of both red-eye engines: bitmaps, masks and their measures, fills and face records.
#include "redeye/bitmap/bitmap.h"

#include <gtest/gtest.h>

#include "redeye/bitmap/best-few.h"
#include "redeye/bitmap/lookup.h"
#include "redeye/bitmap/seed-fill.h"
#include "support/drawn-face.h"

namespace VL::RedEye {
namespace {

// The cast keeps only the low 8 bits, so callers must give values from 0 to 255. A predicate gives
// 0 or 1.
Bitmap planeOf(int width, int height, const std::function<int(int x, int y)>& value) {
  Bitmap plane = initBitmap(width, height);
  for (int y = 0; y < height; y++)
    for (int x = 0; x < width; x++) plane.at(x, y) = uint8_t(value(x, y));
  return plane;
}

// A '#' becomes 1 and any other character 0, and the threshold 0 sets the pixels above it. The
// first row gives the width, so no row may be shorter than it.
Bitmask maskOf(const std::vector<std::string>& rows) {
  const auto drawn = [&](int x, int y) { return rows[size_t(y)][size_t(x)] == '#'; };
  return computeThresholdedBitmask(planeOf(int(rows[0].size()), int(rows.size()), drawn), 0);
}

TEST(BitmapRects, AreAlignedAndClippedToEvenEdges) {
  // Rectangles list top, bottom, left and right, and their ends are exclusive. Row 7 ± 3 covers
  // rows 4 to 10, whose end 11 is rounded up to 12. Column 10 ± 3 begins at 7, rounded down to 6,
  // and ends at 14.
  EXPECT_EQ(alignedBitmapRectAroundPoint(10, 7, 3), (BitmapRect{4, 12, 6, 14}));
  EXPECT_EQ(evenBitmapRect({-3, -1, 1, 5}), (BitmapRect{-4, 0, 0, 6}));
  const Bitmap narrow = initBitmap(7, 4);
  // Clipping makes the width even, not the edges: columns 0 to 7 become 0 to 6, and 1 to 6 become
  // 1 to 5.
  EXPECT_EQ(clipBitmapRectToBitmapBounds({0, 9, -3, 9}, narrow), (BitmapRect{0, 4, 0, 6}));
  EXPECT_EQ(clipBitmapRectToBitmapBounds({0, 4, 1, 6}, narrow), (BitmapRect{0, 4, 1, 5}));
  EXPECT_TRUE(clipBitmapRectToBitmapBounds(alignedBitmapRectAroundPoint(INT32_MAX, INT32_MIN, 43), narrow).empty());
}

TEST(Bitmaps, RefuseInvalidSizesAndSlices) {
  EXPECT_FALSE(initBitmap(0, 5));
  EXPECT_FALSE(initBitmap(INT32_MAX, INT32_MAX, 4, 4));
  const Bitmap a = planeOf(6, 4, [](int x, int y) { return 1 + x + 10 * y; });
  Bitmap b = initBitmap(3, 3), pairs = initBitmap(3, 3, 2);
  EXPECT_FALSE(constructBitmap(a.baseAddress, 6, 4, 4, 1, 16));
  EXPECT_FALSE(constructSliceBitmap(a, {0, 5, 0, 6}));
  EXPECT_FALSE(copySliceOfBitmapToBitmap(a, b, {0, 4, 0, 2}));
  EXPECT_FALSE(copyBitmapToSliceOfBitmap(a, b, {-1, 1, 0, 2}));
  EXPECT_FALSE(copySliceOfBitmapToBitmap(a, pairs, {0, 1, 0, 1}));
  // b still equals a fresh bitmap, so the refused copies wrote nothing into it.
  EXPECT_EQ(bitmapToBitmapDifferenceBitmapRect(b, initBitmap(3, 3)), BitmapRect{});
}

TEST(Bitmaps, AreCopiedOntoThemselves) {
  Bitmap a = planeOf(6, 4, [](int x, int y) { return x + 10 * y; });
  const Bitmap before = copyOfBitmap(a);
  // The 3 × 3 pixels at the top left move two columns right and one row down, onto a part of
  // themselves. A plain copy from the top row down would overwrite (2, 2) with 10 before reading
  // it, and (4, 3) would become 10 instead of 22.
  ASSERT_TRUE(copyBitmapToSliceOfBitmap(a, a, {1, 4, 2, 5}));
  EXPECT_EQ(a.at(4, 3), 22);
  EXPECT_EQ(bitmapToBitmapDifferenceBitmapRect(a, before), (BitmapRect{1, 4, 2, 5}));
}

TEST(Bitmaps, MaximaAreThoseOfTheirWindows) {
  const auto value = [](int x, int y) { return (x * 73 + y * 151 + x * y * 29) % 251; };
  for (const int n : {1, 2, 3, 4, 7, 11, 12}) {
    Bitmap plane = planeOf(17, 11, value);
    applyMaxFilter8(plane, n);
    const Bitmap expected = planeOf(17, 11, [&](int x, int y) {
      int most = value(x, y);
      // A window of even size reaches one pixel further up and left: for n = 4 it spans y - 2 to y
      // + 1. For n = 12, more than the 11 rows, the loop doesn't run, so the plane must stay
      // unchanged.
      for (int j = y - n / 2; j < y - n / 2 + n && n <= 11; j++)
        for (int i = x - n / 2; i < x - n / 2 + n; i++)
          if (plane.bounds().contains(i, j)) most = std::max(most, value(i, j));
      return most;
    });
    EXPECT_EQ(bitmapToBitmapDifferenceBitmapRect(plane, expected), BitmapRect{}) << n;
  }
}

TEST(Lookups, InterpolateAndStayInside) {
  const Bitmap ramp = planeOf(3, 2, [](int x, int y) { return 20 * x + 100 * y; });
  // 20 · 1.25 + 100 · 0.5 = 75. The accurate lookup below returns 64 times the value: 64 · 25 + 64
  // · 12.5.
  EXPECT_EQ(bilinearLookup(ramp, 1.25f, 0.5f), 75);
  EXPECT_EQ(bilinearLookupAccurate(ramp, 1.25f, 0.125f), 64 * 25 + 800);
  // An infinite x is clamped to the last column, which holds 40 in row 0, and NaN counts as 0.
  EXPECT_EQ(bilinearLookup(ramp, INFINITY, NAN), 40);
  EXPECT_FALSE(bilinearLookupTest(ramp, 2.01f, 0));
  // The slice is the single pixel (1, 1), so every position must give 120 and never mix in its
  // neighbours in the ramp.
  EXPECT_EQ(bilinearLookup(constructSliceBitmap(ramp, {1, 2, 1, 2}), 0.7f, 9), 120);
}

TEST(Bitmasks, SpreadAndChoke) {
  const Bitmask two = maskOf({".....", ".#.#.", "....."});
  EXPECT_EQ(spreadBitmask(two, false), maskOf({".#.#.", "#####", ".#.#."}));
  EXPECT_EQ(chokeBitmask(spreadBitmask(two, false), false), two);
  // With true, pixels beyond the border count as set, so the choke eats only from the clear corner
  // inside.
  EXPECT_EQ(chokeBitmask(maskOf({"###", "##."}), true), maskOf({"##.", "#.."}));
  // Here a clear pixel is set if two of its neighbours are set. With true, diagonal neighbours
  // don't count, so the pixels above and below the gap stay clear.
  EXPECT_EQ(spreadBitmask3(two, true), maskOf({".....", ".###.", "....."}));
  EXPECT_EQ(spreadBitmask3(maskOf({"....", "#.#.", "...."}), false), maskOf({".#..", "###.", ".#.."}));
}

TEST(Bitmasks, AreMeasured) {
  const Bitmap disc = planeOf(140, 110, [](int x, int y) { return std::hypot(x - 79.5, y - 54.5) < 50 ? 100 : 0; });
  const BitmaskInfo info = getBitmaskInfo(computeThresholdedBitmask(disc, 0), disc);
  EXPECT_EQ(info.IR, (BitmapRect{5, 105, 30, 130}));
  EXPECT_NEAR(info.area, 2500 * std::numbers::pi, 20);
  EXPECT_NEAR(info.centroid.x, 79.5, 1e-3);
  EXPECT_NEAR(info.ovalness, 1, 0.005);
  EXPECT_NEAR(info.contrast, 300, 50);
  EXPECT_FALSE(info.touchingEdge);
  // The threshold -1 sets every pixel. A full square exceeds its inscribed oval by 1 - π/4, about
  // 0.215 of its area, and the measure loses twice that.
  EXPECT_NEAR(bitmaskOvalnessUsingBoundingRect(computeThresholdedBitmask(disc, -1), info.IR), 1 - 2 * 0.215, 0.005);

  // An empty mask has an inverted rectangle, with its start at the far edges and its end at 0, and
  // its centroid is the middle of the bitmap.
  EXPECT_EQ(bitmaskBoundingBitmapRect(Bitmask(10, 8)), (BitmapRect{8, 0, 10, 0}));
  EXPECT_EQ(bitmaskCentroid(Bitmask(10, 8)), (LXPoint{5, 4}));
  const Bitmask hook = maskOf({"#....", ".#.#.", ".###."});
  // The pixel at the top left touches the hook only at a corner, so it isn't part of the seed's
  // region.
  EXPECT_EQ(bitmaskBoundingBitmapRectWithSeedPoint(hook, 3, 1), (BitmapRect{1, 3, 1, 4}));
  EXPECT_EQ(closestSetBitInBitmaskUsingBoundingRect(hook, hook.bounds(), {2, 1}), (IPoint{1, 1}));
}

TEST(SeedFills, FollowSidesAndNotCorners) {
  const Bitmask comb = maskOf({"#.#.#.#..", "#.#.#.#.#", "#######..", ".......##"});
  const Bitmask region = maskOf({"#.#.#.#..", "#.#.#.#..", "#######..", "........."});
  Bitmask mask = comb;
  // Column 9 is just outside the mask. The fill must refuse it and leave the mask as it was.
  EXPECT_FALSE(seedFill(mask, 9, 0, [](int, int) { return true; }));
  EXPECT_EQ(mask, comb);
  // The seed is set without asking the predicate, and everything else is cleared. The incremental
  // fill then grows from what the mask already holds.
  ASSERT_TRUE(seedFill(mask, 6, 0, [](int, int) { return false; }));
  EXPECT_EQ(bitmaskArea(mask), 1);
  incrementalSeedFill(mask, 6, 0, [&](int x, int y) { return comb.at(x, y); });
  EXPECT_EQ(mask, region);

  std::vector<std::pair<int, BitmapRect>> found;
  forEachComponent(comb, [&](const Bitmask& one, const BitmapRect& r) { found.emplace_back(bitmaskArea(one), r); });
  EXPECT_EQ(found, (decltype(found){{15, {0, 3, 0, 7}}, {1, {1, 2, 8, 9}}, {2, {3, 4, 7, 9}}}));
}

TEST(Polygons, CoverPixelsByTheirArea) {
  // The corners may go round in either direction. Some lie outside the bitmap, on three of its sides.
  std::vector<LXPoint> corners{{-6.3, 4.1}, {5.2, -3.4}, {NAN, 1}, {14.7, 3.3}, {4, 7.8}, {4, 5}};
  const auto inside = [&](double x, double y) {
    bool odd = false;
    LXPoint a = corners.back();
    for (const LXPoint& b : corners) {
      if (std::isnan(b.x)) continue;
      // An edge counts only if its ends lie on different sides of y, so a horizontal edge never
      // leads to a division by zero.
      odd ^= (a.y < y) != (b.y < y) && x < a.x + (b.x - a.x) * (y - a.y) / (b.y - a.y);
      a = b;
    }
    return odd;
  };
  for (int winding = 0; winding < 2; winding++, std::ranges::reverse(corners)) {
    Bitmap plane = initBitmap(12, 12);
    EXPECT_EQ(fillPolygon(corners, plane), (BitmapRect{0, 9, 0, 12}));
    for (int i = 0; i < 144; i++) {
      int hits = 0;
      // 40 × 40 samples are spread evenly over each pixel, from -0.4875 to 0.4875 around its
      // centre, which lies at whole coordinates.
      for (int s = 0; s < 1600; s++) hits += inside(i % 12 + (s % 40 - 19.5) / 40, i / 12 + (s / 40 - 19.5) / 40);
      EXPECT_NEAR(plane.at(i % 12, i / 12), hits * 255.0 / 1600, 2) << i % 12 << ", " << i / 12;
    }
  }
}

TEST(BestFew, KeepsTheOlderOfEqualsAndDropsTheWorst) {
  using Entry = std::pair<int, char>;
  BestFew<Entry, 3, Largest<&Entry::first>> best;
  // 'd' pushes out 'a', the worst. 'e' only equals the older 'b' and 'c', so it finds no place.
  for (const Entry& e : {Entry{1, 'a'}, {5, 'b'}, {5, 'c'}, {7, 'd'}, {5, 'e'}}) best.insert(e);
  EXPECT_EQ(std::vector(best.begin(), best.end()), (std::vector<Entry>{{7, 'd'}, {5, 'b'}, {5, 'c'}}));
}

TEST(FaceRecords, AreReadFromDictionaries) {
  const FaceRecord face = faceRecordFromDictionary(*BWDictionary::of(
      {{"leftEyeX", 1.5}, {"leftEyeY", 2}, {"rightEyelidSEX", 3}, {"rightEyelidSEY", 4}, {"centerX", 5}}));
  EXPECT_EQ(face.leftEye.center, (LXPoint{1.5, 2}));
  EXPECT_TRUE(face.leftEye.present);
  // A point of the contour doesn't make an eye present; its centre is missing. Likewise, centerX
  // without centerY gives no centre.
  EXPECT_FALSE(face.rightEye.present);
  EXPECT_EQ(face.rightEye.contour[5], (LXPoint{3, 4}));
  EXPECT_FALSE(face.center);
}

TEST(DrawnFace, HasRedEyesOnlyOncePainted) {
  const DrawnFace healthy = drawFace(120, {.roll = 30});
  Photo painted = healthy.photo;
  const Coverage pupils = paintRedEyes(painted, healthy.record);
  EXPECT_LT(redness(healthy.photo, pupils), 2);
  EXPECT_GT(redness(painted, pupils), 110);
  EXPECT_NEAR(reachOfChanges(healthy.photo, painted, healthy.record), 0.048, 0.003);
}

}  // namespace
}  // namespace VL::RedEye
