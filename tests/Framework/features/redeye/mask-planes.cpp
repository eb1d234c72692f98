// Masks of bytes: fills and measurements.
#include "redeye/masks/mask-planes.h"

#include <gtest/gtest.h>

#include <functional>

#include "redeye/masks/eye-size.h"
#include "redeye/masks/mask-measures.h"

namespace VL::RedEye {
namespace {

Bitmap drawn(int size, int samples, const std::function<int(int x, int y)>& value) {
  Bitmap bitmap = initBitmap(size, size, samples);
  for (int y = 0; y < size; y++)
    for (int x = 0; x < size; x++) std::fill_n(bitmap.pixel(x, y), samples, uint8_t(value(x, y)));
  return bitmap;
}
Bitmap flat(int size, int samples, int value) {
  return drawn(size, samples, [=](int, int) { return value; });
}
int pixelsSet(const Bitmap& bitmap, int channel = 0) {
  // Element 0 counts the samples that are still 0, so the difference is the number of pixels with
  // some other value.
  return bitmap.width * bitmap.height - int(countBytes(bitmap, channel, bitmap.bounds())[0]);
}

TEST(EyeSizes, HaveTheirThresholds) {
  for (const auto& [length, tag] : {std::pair{34.9f, "S"}, {35.f, "M"}, {89.9f, "M"}, {90.f, "L"}})
    EXPECT_STREQ(tagForEye(VLRedEyeUtilsSizeFromScale(length)), tag);
  EXPECT_FLOAT_EQ(stretch(0.2f, 0, 0.4f, 0.25f, 0.8f), 0.525f);
  EXPECT_EQ(stretch(3, 0, 0.4f, 0.25f, 0.8f), 0.8f);
  EXPECT_EQ(interpolate(5, 3, 2), 3);
}

TEST(MaskPlanes, RadialFillsKeepToTheirBudgetChannelAndBitmap) {
  const Bitmap bright = flat(21, 4, 200);
  Bitmap squares = flat(21, 4, 0), circles = flat(21, 4, 0), splat = flat(21, 1, 0);
  for (const IPoint edge : {IPoint{0, 10}, IPoint{10, 20}, IPoint{-5, INT32_MIN}}) {
    // Seeds in column 0, in row 20 of 21 and outside the bitmap fill nothing. The circular fill
    // writes to the same channel, so a pixel it set here would raise the count of channel 1 below.
    EXPECT_EQ(radialFillRGBA8(bright, squares, 1, 100, 1000, edge), 0u);
    radialFillRGBA8_circular(bright, squares, 1, 100, 1000, 1, edge);
  }
  // The result is a different number from the budget of 4 and from the pixels set: 7 is returned,
  // yet one pixel is filled.
  EXPECT_EQ(radialFillRGBA8(bright, squares, 1, 100, 4, {10, 10}), 7u);
  EXPECT_EQ(pixelsSet(squares, 1), 1);
  EXPECT_EQ(pixelsSet(squares, 2), 0);

  // At radii of 0, 1 and 2 the fill visits 4, 12 and 20 pixels.
  radialFillRGBA8_circular(bright, circles, 3, 0, 100, 0.2f, {10, 10});
  EXPECT_EQ(pixelsSet(circles, 3), 17);
  EXPECT_EQ(circles.pixel(12, 9)[3], 255);

  // The limit of 10000 isn't reached: 13 pixels are as many as lie within 2 of (2, 10), where the
  // disc touches column 0.
  radialSplatR8(splat, 10000, {2, 10});
  EXPECT_EQ(pixelsSet(splat), 13);
}

TEST(MaskPlanes, AConvexFillCopiesValuesAndStopsAtANeck) {
  // Two blobs of 15 columns, joined in row 12 by 5.
  const Bitmap source =
      drawn(25, 1, [](int x, int y) { return y >= 2 && std::abs(x - 12) <= (y == 12 ? 2 : 7) ? 100 + x : 0; });
  Bitmap filled = flat(25, 1, 0);
  EXPECT_EQ(convexFill(source, filled, 1, {-1, 6}), 0u);
  // The source holds 112 in column 12, and a value has to exceed the threshold to be filled.
  EXPECT_EQ(convexFill(source, filled, 112, {12, 6}), 0u);
  EXPECT_EQ(convexFill(source, filled, 1, {12, 6}), 12u * 15 + 5);
  EXPECT_EQ(pixelsSet(filled), 10 * 15 + 5);
  EXPECT_EQ(filled.at(7, 2), 107);

  const Bitmap line = drawn(25, 1, [](int x, int) { return std::abs(x - 12) <= 1 ? 100 : 0; });
  EXPECT_EQ(convexFill(line, filled, 1, {12, 6}), 6u) << "a narrow run ends each half";
}

TEST(MaskMeasures, PercentilesLeaveOutOneEnd) {
  ByteCounts counts{};
  counts[0] = 1000;
  EXPECT_EQ(findPercentileNonZero(counts, 0.5f), 0);
  counts[100] = counts[200] = 10;
  // The 1000 zeros don't count. 0.75 of the other 20 is 15: ten in bin 100 and five of the ten in
  // bin 200, hence 200.5.
  EXPECT_FLOAT_EQ(findPercentileNonZero(counts, 0.75f), 200.5f * 255 / 256);
  counts = {};
  counts[255] = 10;
  EXPECT_EQ(percentile(counts, 0.5f), 0);
  EXPECT_FLOAT_EQ(sampleUnderCentroid(flat(20, 1, 100), {10, 10}, 0.25f), 1.f / 201);
  EXPECT_EQ(sampleUnderCentroid(flat(20, 1, 0), {0, 19}, 0.25f), 1);
}

TEST(MaskMeasures, DensityAndMeansLookAroundTheCentre) {
  const auto half = [](int x, int) { return x >= 10 ? 200 : 100; };
  const Bitmap four = drawn(20, 4, half), plane = drawn(20, 1, half);
  // Of the 3 by 3 pixels around (10, 10), columns 10 and 11 hold 200. Column 9 holds 100, which
  // doesn't exceed the threshold.
  EXPECT_FLOAT_EQ(*computeDensity(four, 2, 100, {10, 10}, 2), 6.f / 9);
  EXPECT_FALSE(computeDensity(four, 2, 100, {1, 10}, 5));
  // 50 / 350 is the difference of 200 and 150 over their sum: 200 is the plane's value under the
  // mask, 150 the mean of its halves.
  EXPECT_FLOAT_EQ(calculateMeans(plane, drawn(20, 4, [](int x, int) { return x >= 10; }), 2, {10, 10}), 50.f / 350);
  EXPECT_EQ(calculateMeans(plane, flat(20, 4, 0), 2, {10, 10}), 1);
}

}  // namespace
}  // namespace VL::RedEye
