// Single steps of the hull engine, on cases that drawn pupils don't have: gaps, overshoots, noise, a turned head.
#include <gtest/gtest.h>

#include "redeye/bitmap/lookup.h"
#include "redeye/hull-engine/closure.h"
#include "redeye/hull-engine/pupil-mask.h"
#include "redeye/hull-engine/red-rim.h"
#include "redeye/hull-engine/shape-improvement.h"
#include "redeye/hull-engine/stored-repair.h"
#include "support/drawn-face.h"

namespace VL::RedEye::HullEngine {
namespace {

// Feeds hand-made bitmaps, edge threads and outlines straight into single functions of the engine,
// so that the expected numbers follow from simple geometry. The shapes lie around kCenter: arc
// makes threads of edge points, circle takes a closed outline from such a thread, and bitmapOf
// fills a bitmap from each pixel's offset to the centre. The tests go from face data and
// statistics through edges, threads, closure, cleaning and improvement to the hull, its mask and
// the final veto.
constexpr LXPoint kCenter{20, 20};
constexpr BitmapRect kImage{0, 40, 0, 40};

// Edge points clockwise around the centre, one every ten degrees.
Thread arc(int from, int to, double radius = 10, double growth = 0) {
  Thread thread;
  for (int degrees = from; degrees <= to; degrees += 10, radius += growth) {
    // The tangent is the outward direction turned by a quarter, so each point carries the line
    // along which its edge runs.
    const LXPoint outward = direction(degrees * kPi / 180), p = kCenter + outward * radius,
                  along{-outward.y, outward.x};
    thread.points.push_back({p, along, lineThrough(p, p + along)});
  }
  return thread;
}
Points circle(double radius) {
  Points points;
  // Stopping at 350 degrees gives 36 points; 360 would repeat the first one.
  for (const EdgePoint& p : arc(0, 350, radius).points) points.push_back(p.position);
  return points;
}

Bitmap bitmapOf(int32_t samples, int32_t bytes, auto&& fill) {
  Bitmap bitmap = initBitmap(kImage.width(), kImage.height(), samples, bytes);
  for (int32_t y = 0; y < bitmap.height; y++)
    for (int32_t x = 0; x < bitmap.width; x++) fill(bitmap, x, y, LXPoint{double(x), double(y)} - kCenter);
  return bitmap;
}

TEST(HullSteps, YawWidensTheDistanceAndLargeFacesSnapToTheirGrid) {
  FaceRecord face = drawFace(10).record;
  // Scaling about the origin, with the same factor for eyes, mouth and nose, keeps the
  // proportions, so the enlarged face still looks straight ahead.
  const auto enlarge = [](EyeLandmarks& eye, double by) {
    eye.center = eye.center * by;
    for (LXPoint& p : eye.contour) p = p * by;
  };
  for (EyeLandmarks* eye : {&face.leftEye, &face.rightEye}) enlarge(*eye, 19.9);
  face.mouthCenter = *face.mouthCenter * 19.9;
  face.noseTip = face.noseTip * 19.9;
  EXPECT_NEAR(yawAngle(face), 0, 1e-9);
  RepairSettings small{.downsampleType = 2};
  faceContext(face, small);
  // At an eye distance of 199 with no yaw, the requested downsampling is switched off.
  EXPECT_EQ(small.downsampleType, 0);

  face.noseTip.x += 199 / 4.0;  // halfway to the right eye
  EXPECT_NEAR(yawAngle(face) * 180 / kPi, 22.5 * std::sin(0.65), 1e-6);
  RepairSettings large{.downsampleType = 2}, illegal{.downsampleType = 4};
  const BitmapRect r = std::get<FaceContext>(faceContext(face, large)).eyes[0].rect;
  // The yaw is 22.5 * sin(0.65) = 13.6 degrees, and 199 / cos(13.6°) = 204.75. The turn alone
  // lifts the distance past the point where downsampling stays on, and the edges of the rectangle
  // must then be multiples of 3.
  EXPECT_NEAR(large.IOD, 204.75, 0.01);
  for (const int32_t edge : {r.mincol, r.maxcol, r.minrow, r.maxrow}) EXPECT_EQ(edge % 3, 0);
  // The size follows the unwidened distance: 1.3 * 0.46 * 199 = 119. The tolerance allows zero to
  // six pixels more, which leaves room for snapping both edges to the grid.
  EXPECT_NEAR(r.width(), 1.3 * 0.46 * 199 + 3, 3);
  EXPECT_NEAR(r.height(), 1.8 * 0.16 * 199 + 3, 3);
  EXPECT_EQ(std::get<Failure>(faceContext(face, illegal)), Failure::IllegalDownsampleType);
}

TEST(HullSteps, StatisticsOfStripesAndOfFlatFaces) {
  const auto stripes = [](std::array<uint8_t, 3> even, std::array<uint8_t, 3> odd) {
    return gatherFaceStatistics(bitmapOf(
        4, 1, [&](Bitmap& b, int x, int y, LXPoint) { std::ranges::copy(x % 2 ? odd : even, b.pixel(x, y)); }));
  };
  const FaceStatistics s = stripes({40, 40, 255}, {100, 100, 100});
  EXPECT_NEAR(s.skinval, 215 / 255.0, 1e-6);
  // The bytes are in the order blue, green, red. The even columns have a luminance of 40 + 0.299 *
  // 215 = 104.285, the odd ones 100.
  EXPECT_NEAR(s.avgLuminance, (104.285 + 100) / 2, 1e-4);
  EXPECT_EQ(s.darkPercent, 50);
  EXPECT_EQ(s.clipPercent, 50);
  EXPECT_EQ(s.focus.nNonZero, 2);
  // The values 40 and 100 both lie 30 from their mean, so the variance is 900, scaled by 255 / 60
  // for the range of 60: 3825. A flat face has range 0, which this scaling could not divide by,
  // and must give 0.
  EXPECT_NEAR(s.focus.variance, 30 * 30 * 255 / 60.0, 1e-6);
  EXPECT_EQ(stripes({9, 9, 9}, {9, 9, 9}).focus.variance, 0);
  EXPECT_EQ(stripes({0, 250, 0}, {0, 255, 0}).focus.variance, 0);
}

TEST(HullSteps, EdgesLieBetweenPixelsAndOnlyWhereTheChannelRises) {
  // Red and green rise together between columns 21 and 22, which makes one step that all three
  // channels must place at 21.5. The ray to the left and the one along column 20 meet no rise.
  const Bitmap yellowToTheRight = bitmapOf(4, 1, [](Bitmap& b, int x, int y, LXPoint) {
    b.pixel(x, y)[2] = x > 21 ? 160 : 0;
    b.pixel(x, y)[1] = x > 21 ? 130 : 0;
  });
  for (const EdgeChannel channel : {EdgeChannel::Red, EdgeChannel::RedOrWhite, EdgeChannel::Yellow}) {
    EXPECT_NEAR(edgePoint(yellowToTheRight, channel, kCenter, {1, 0}).value().x, 21.5, 1e-6);
    EXPECT_FALSE(edgePoint(yellowToTheRight, channel, kCenter, {-1, 0}));
    EXPECT_FALSE(edgePoint(yellowToTheRight, channel, kCenter, {0, 1}));
  }
}

TEST(HullSteps, ThreadsJoinOverNarrowGapsAndClose) {
  // The threads come out of order and leave three gaps of 20 degrees. Each gap is 2 * 10 *
  // sin(10°) = 3.5 wide, under the limit of 7, so all 15 + 10 + 8 = 33 points end up in one closed
  // thread.
  std::vector<Thread> threads{arc(200, 340), arc(0, 90), arc(110, 180)};
  connectThreads(threads, kImage, 7);
  ASSERT_EQ(threads.size(), 1u);
  EXPECT_EQ(threads[0].points.size(), 33u);
  EXPECT_TRUE(threads[0].closed);

  // Both gaps are now 60 degrees, or 10 pixels, which is over the limit.
  threads = {arc(0, 120), arc(180, 300)};
  connectThreads(threads, kImage, 7);
  EXPECT_EQ(threads.size(), 2u);

  // If two ends overlap, they are joined without the overlapping points.
  threads = {arc(0, 100), arc(85, 185)};
  connectThreads(threads, kImage, 7);
  ASSERT_EQ(threads.size(), 1u);
  EXPECT_FALSE(threads[0].closed);
  // Each thread has 11 points; two of the 22 are dropped where 85 to 100 degrees is covered twice.
  EXPECT_EQ(threads[0].points.size(), 20u);
}

TEST(HullSteps, ClosureCutsOvershootsAndBridgesNarrowGaps) {
  const Bitmap upward = bitmapOf(4, 4, [](Bitmap& b, int x, int y, LXPoint) { b.pixel<float>(x, y)[1] = -1; });
  const Bitmap downward = bitmapOf(4, 4, [](Bitmap& b, int x, int y, LXPoint) { b.pixel<float>(x, y)[1] = 1; });
  // A gap of 90 degrees is too wide to close, even in the field that allows bridges.
  EXPECT_FALSE(closedOutline(arc(0, 270), downward));
  Thread overshooting = arc(0, 350);
  // The tail runs 12 degrees past the start, at 366 and 372. The point at 0 degrees is therefore
  // cut and the outline begins at 10.
  for (const int degrees : {366, 372}) overshooting.points.push_back(arc(degrees, degrees).points[0]);
  EXPECT_EQ(closedOutline(overshooting, upward).value().front(), overshooting.points[1].position);
  std::ranges::reverse(overshooting.points);
  EXPECT_EQ(closedOutline(overshooting, upward).value().size(), 36u)
      << "each end is cut by the other's original points";

  const Thread open = arc(20, 340);
  EXPECT_EQ(closedOutline(open, upward).value().size(), open.points.size());
  const Points bridged = closedOutline(open, downward).value();
  // The gap of 40 degrees is 6.8 pixels wide. Thirteen new points split it into 14 steps of about
  // half a pixel, which the next line checks. In the upward field the same thread comes back with
  // just its own points.
  EXPECT_EQ(bridged.size(), open.points.size() + 13);
  EXPECT_LT(length(bridged.back() - bridged.front()), 0.6);
}

TEST(HullSteps, CleaningTakesRepeatsBumpsAndSpikesFromACircle) {
  Points outline = circle(10);
  // Three defects are planted: a spike at radius 15, a near repeat 0.2 away, and two points that
  // zigzag half a pixel to either side of one edge. Each insertion shifts the later indices, so
  // the order of these lines matters.
  outline[5] = kCenter + (outline[5] - kCenter) * 1.5;
  outline.insert(outline.begin() + 20, outline[20] + LXPoint{0.2, 0});
  const LXPoint step = outline[31] - outline[30], aside = LXPoint{step.y, -step.x} * 0.3;
  outline.insert(outline.begin() + 31, {outline[30] + step * 0.4 + aside, outline[30] + step * 0.6 - aside});
  EXPECT_GT(slidingWindowAnalysis(shapeOf(outline))[2].neg, 0);

  const Shape shape = cleanedShape(outline, 1.5);
  // The outline went in with 39 points, three of them added. Cleaning may cost at most three
  // points more than that.
  EXPECT_GE(shape.size(), 33u);
  for (const ShapePoint& p : shape) EXPECT_NEAR(length(p.position - kCenter), 10, 0.25);
  for (const WindowStats& window : slidingWindowAnalysis(shape)) {
    EXPECT_EQ(window.neg, 0);
    EXPECT_LT(window.avg, 0.25);
  }
  // All three points lie closer together than 1.5, so no shape is left.
  EXPECT_TRUE(cleanedShape({{0, 0}, {0.1, 0}, {0, 0.2}}, 1.5).empty());
}

TEST(HullSteps, ImprovementPullsAShapeOntoTheEdge) {
  SearchImages images;
  // The gradient of a bright disc points to its centre. The angle uses y upward and a quarter
  // turn, as the gradient filter does; 2.5π rather than 0.5π keeps the dividend positive, since
  // fmod would keep a minus sign.
  images.gradient = bitmapOf(4, 4, [](Bitmap& b, int x, int y, LXPoint d) {
    b.pixel<float>(x, y)[3] = float(std::fmod(std::atan2(d.y, -d.x) + 2.5 * kPi, 2 * kPi));
  });
  // The field's angle passes from 2π to 0 straight above the centre.
  EXPECT_NEAR(std::sin(bilinearFloat4LookupComponents(images.gradient, 20.5f, 10)[3]), -0.05, 0.01);
  // One of the two lookups blends angles on either side of the wrap, where a plain mean of values
  // near 0 and 2π would give about π, the opposite direction. The sine is compared because it is
  // the same on both sides of the wrap.
  EXPECT_NEAR(std::sin(bilinearFloat4LookupComponents(images.gradient, 19.5f, 10)[3]), 0.05, 0.01);

  // The disc ends at radius 11 while the shape starts at 8, so it has to travel three pixels
  // outward.
  images.recognition =
      bitmapOf(1, 1, [](Bitmap& b, int x, int y, LXPoint d) { b.at(x, y) = length(d) < 11 ? 200 : 0; });
  const Shape improved = improvedShape(shapeOf(circle(8)), images).value();
  for (const ShapePoint& p : improved) EXPECT_NEAR(length(p.position - kCenter), 11, 1);
  images.recognition = initBitmap(40, 40);
  EXPECT_FALSE(improvedShape(shapeOf(circle(8)), images));
}

TEST(HullSteps, HullsLoseTheirDentsAndWidenWithMitres) {
  // The three extra points lie inside the square, between its corners in the order given.
  const ConvexHull square = convexHullOf({{12, 15}, {10, 10}, {15, 12}, {20, 10}, {20, 20}, {10, 20}, {13, 17}});
  EXPECT_EQ(square, (Points{{10, 10}, {20, 10}, {20, 20}, {10, 20}}));
  // Both edges at the corner move out by 2, so the corner itself moves by 2 in x and in y.
  EXPECT_EQ(widenedHull(square, 2)[1], (LXPoint{22, 8}));
  EXPECT_NEAR(majorDiameter(square), std::sqrt(200), 1e-9);

  // A point in the middle of an edge changes neither the centroid nor the distance field.
  const ConvexHull five{{10, 10}, {12, 10}, {20, 10}, {20, 20}, {10, 20}};
  EXPECT_NEAR(length(centroidOf(five) - LXPoint{15, 15}), 0, 1e-9);
  Bitmap field = initBitmap(40, 40);
  renderHullField(five, field);
  for (int y = 0; y < 40; y++)
    for (int x = 0; x < 40; x++) {
      // Counts pixels beyond the square, with square corners. The field stays at 255 up to one
      // pixel outside, is half at two and 0 from three on.
      const int outside = std::max(std::abs(x - 15), std::abs(y - 15)) - 5;
      EXPECT_NEAR(field.at(x, y), 127.5 * std::clamp(3 - outside, 0, 2), 0.5) << x << ", " << y;
    }
}

TEST(HullSteps, TheMaskIsFullWhereThePupilIsFaintAndBesideAGlint) {
  // The pupil has only 60, and a small spot of 255 lies near its right edge. Stretching by that
  // maximum would leave the pupil faint, yet the mask must be full across it.
  const Bitmap recognition = bitmapOf(1, 1, [](Bitmap& b, int x, int y, LXPoint d) {
    b.at(x, y) = length(d - LXPoint{8, 0}) < 1.2 ? 255 : length(d) < 10 ? 60 : 10;
  });
  Bitmap mask = initBitmap(40, 40);
  stretchAcrossHull(recognition, circle(10), mask);
  for (const LXPoint d : {LXPoint{-5, 1}, {4, 0.0}, {1, 7}}) EXPECT_EQ(mask.at(int(20 + d.x), int(20 + d.y)), 255);
  EXPECT_EQ(mask.at(7, 21), 0);
}

TEST(HullSteps, TheMaskGrowsOverRedThatTouchesItAndNotOverSkin) {
  const LXPoint middle{20, 20};
  Bitmap colors = initBitmap(41, 41, 4), mask = initBitmap(41, 41);
  for (int32_t y = 0; y < 41; y++)
    for (int32_t x = 0; x < 41; x++) {
      const double away = length(LXPoint{double(x), double(y)} - middle);
      const std::array<uint8_t, 3> iris{110, 90, 70}, skin{135, 160, 205}, red{30, 20, 150};
      // Skin wins over red in the rows above 8, so the red disc is cut off at its top.
      std::ranges::copy(y < 8 ? skin : away < 14 ? red : iris, colors.pixel(x, y));
      mask.at(x, y) = away < 11 ? 255 : 0;
    }
  coverRedRim(colors, 1, mask);
  // The mask reaches column 30 and grows by one pixel per unit of reach.
  EXPECT_EQ(mask.at(31, 20), 255);
  EXPECT_EQ(mask.at(32, 20), 0);
  // This continues from the grown mask. A reach of 4 would lead to column 35, but red ends at 33,
  // 13 pixels from the middle. Above, growth must stop at the skin in row 7, although that pixel
  // is also 13 away.
  coverRedRim(colors, 4, mask);
  for (const int32_t x : {7, 20, 33}) EXPECT_EQ(mask.at(x, 20), 255);
  for (const IPoint p : {IPoint{20, 7}, {34, 20}, {20, 34}}) EXPECT_EQ(mask.at(p.x, p.y), 0) << p.x << " " << p.y;
}

TEST(HullSteps, ScleraAndShineAreVetoed) {
  // Each pair differs in a single field: going from -0.08 to 0.07 in the first lifts the sclera
  // veto, and from 200 to 190 in the last the shine veto.
  EXPECT_EQ(vetoOf({-0.08f, 0.4f, 0.2f, 150}), Failure::ScleraRepair);
  EXPECT_EQ(vetoOf({0.07f, 0.4f, 0.2f, 150}), Failure::None);
  EXPECT_EQ(vetoOf({0, 0.7f, 0.5f, 200}), Failure::ShineRepair);
  EXPECT_EQ(vetoOf({0, 0.7f, 0.5f, 190}), Failure::None);
}

}  // namespace
}  // namespace VL::RedEye::HullEngine
