/*
 * Runs conversions, channel operations and histograms on short rows held in vectors and compares
 * the results with known samples. Buffers merely point into those vectors, so a test can let
 * source and destination share memory or leave padding after a row. The edge cases are values out
 * of range, NaN, row lengths that leave a remainder, and sources smaller than their destination.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <vector>

#include "Pixway/Pixway.h"

namespace {

// The stride takes in whatever a row of the vector holds, be it several channels or padding: 8
// floats at width 2 give 32 bytes. The height must not be 0, and the vector must outlive the
// buffer and keep its size.
template <class T>
Pixway_Buffer rows(std::vector<T>& samples, size_t width, size_t height = 1) {
  return {samples.data(), height, width, samples.size() / height * sizeof(T)};
}

}  // namespace

TEST(Pixway, ConversionsToIntegersRoundAndClamp) {
  // 0.5 * 255 = 127.5 rounds up to 128, 0.00195 * 255 = 0.497 goes to 0 and 0.9981 * 255 = 254.5
  // to 255. NaN becomes 0. The last two stay on the same side of the rounding limit when they pass
  // through halves.
  const float one[] = {-1, 0, 0.5f, 1, 7, NAN, 0.00195f, 0.9981f};
  const uint8_t expected[] = {0, 0, 128, 255, 255, 0, 0, 255};
  std::vector<float> floats(one, std::end(one));
  std::vector<uint8_t> bytes(8), fromHalves(8);
  std::vector<uint16_t> halves(8);
  PixwayConvert_PlanarFtoPlanar8(rows(floats, 8), rows(bytes, 8), 1, 0);
  PixwayConvert_PlanarFtoPlanar16F(rows(floats, 8), rows(halves, 8));
  PixwayConvert_Planar16FtoPlanar8(rows(halves, 8), rows(fromHalves, 8));
  for (int i = 0; i < 8; i++) {
    EXPECT_EQ(bytes[i], expected[i]) << one[i];
    EXPECT_EQ(fromHalves[i], expected[i]) << one[i];
  }

  // All 8-bit values survive as halves and as floats, in a row longer than one chunk and not a multiple of it.
  std::vector<uint8_t> all(700), back(700);
  for (size_t i = 0; i < all.size(); i++) all[i] = static_cast<uint8_t>(i);
  std::vector<uint16_t> asHalves(700);
  std::vector<float> asFloats(700);
  PixwayConvert_Planar8toPlanar16F(rows(all, 700), rows(asHalves, 700));
  PixwayConvert_Planar16FtoPlanar8(rows(asHalves, 700), rows(back, 700));
  EXPECT_EQ(all, back);
  // The bounds are given as maximum, then minimum: 0 maps to -1 and 255 to 3. The way back needs
  // the same pair.
  PixwayConvert_Planar8toPlanarF(rows(all, 700), rows(asFloats, 700), 3, -1);
  EXPECT_EQ(asFloats[0], -1);
  EXPECT_EQ(asFloats[255], 3);
  PixwayConvert_PlanarFtoPlanar8(rows(asFloats, 700), rows(back, 700), 3, -1);
  EXPECT_EQ(all, back);
}

TEST(Pixway, AddsAlphaToRowsInPlace) {
  const size_t width = 37;
  std::vector<uint16_t> samples(4 * width * 2);
  // Each row has room for 4 * 37 samples, and its RGB samples fill the last 3 * 37. Working
  // forward, pixel x is written up to sample 4x + 4, while the next unread one is at 37 + 3x + 3.
  // These meet at the last pixel, x = 36, so nothing is overwritten before it is read.
  for (size_t y = 0; y < 2; y++)
    for (size_t i = 0; i < 3 * width; i++) samples[y * 4 * width + width + i] = static_cast<uint16_t>(1000 * y + i);
  Pixway_Buffer to = rows(samples, width, 2), from = to;
  from.data = samples.data() + width;
  ASSERT_EQ(PixwayConvert_RGB16UtoRGBA16U(from, 65535, to), kPixwayNoError);
  for (size_t y = 0; y < 2; y++)
    for (size_t x = 0; x < width; x++)
      for (size_t c = 0; c < 4; c++)
        ASSERT_EQ(samples[(y * width + x) * 4 + c], c == 3 ? 65535 : 1000 * y + 3 * x + c) << x << "," << y;
}

TEST(Pixway, Channels) {
  std::vector<float> plane = {0.25f, 0.5f}, out(8), back(2);
  const float rest[] = {0, 0, 1};
  // The plane goes to the first channel in memory and the three constants to the others.
  PixwayConvert_PlanarFtoARGBFFFF(rows(plane, 2), rest, rows(out, 2));
  EXPECT_EQ(out, (std::vector<float>{0.25f, 0, 0, 1, 0.5f, 0, 0, 1}));
  PixwayExtractChannel_ARGBFFFF(rows(out, 2), rows(back, 2), 0);
  EXPECT_EQ(back, plane);
}

TEST(Pixway, HistogramsCountEveryPixel) {
  // Starting from 99 shows that the tables are cleared before counting.
  std::vector<uint32_t> tables(4 * 256, 99);
  uint32_t* const channels[] = {&tables[0], &tables[256], &tables[512], &tables[768]};
  std::vector<uint8_t> bytes = {0, 1, 255, 7, 0, 2, 255, 7, 9, 9, 9, 9};  // then padding
  // Two pixels take 8 of the 12 bytes. The 9s after them must not be counted.
  ASSERT_EQ(PixwayHistogramCalculation_ARGB8888({bytes.data(), 1, 2, 12}, channels), kPixwayNoError);
  EXPECT_EQ(channels[0][0], 2u);
  EXPECT_EQ(channels[1][1], 1u);
  EXPECT_EQ(channels[2][255], 2u);
  EXPECT_EQ(channels[0][9], 0u);

  std::vector<float> floats = {0, 0.999f, 1, NAN, -5, 0.5f, 1e9f, 0.1f};
  // Ten bins cover 0 to 1. Values outside go to the nearest end bin, as do 1 itself, to bin 9, and
  // NaN, to bin 0.
  ASSERT_EQ(PixwayHistogramCalculation_ARGBFFFF(rows(floats, 2), channels, 10, 0, 1), kPixwayNoError);
  EXPECT_EQ(channels[0][0], 2u);
  EXPECT_EQ(channels[1][9], 1u);
  EXPECT_EQ(channels[1][5], 1u);
  EXPECT_EQ(channels[2][9], 2u);
  EXPECT_EQ(channels[3][0], 1u);
  EXPECT_EQ(channels[3][1], 1u);
}

TEST(Pixway, RefusesASourceThatEndsTooSoon) {
  std::vector<uint16_t> small(8), large(16, 5);
  // Too few columns and, in the next call, too few rows are both refused. The destination must
  // still hold its 5s afterwards.
  EXPECT_EQ(PixwayConvert_16Uto16F(rows(small, 8), rows(large, 16)), kPixwaySourceTooSmall);
  EXPECT_EQ(PixwayConvert_16Uto16F(rows(small, 4, 2), rows(large, 4, 4)), kPixwaySourceTooSmall);
  EXPECT_EQ(PixwayConvert_16Uto16F({}, rows(large, 16)), kPixwayNoPixels);
  EXPECT_EQ(large, std::vector<uint16_t>(16, 5));
}
