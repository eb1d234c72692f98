/*
 * Checks how a sampler turns bytes of many pixel formats into colours and back. Small pictures are
 * written through the sampler or filled with random bytes, then read at places that include edges,
 * NaN and infinity. Single reads and writes serve as the reference for the row forms, in their
 * narrow and, where the processor has it, wide version. Reads outside are clamped to the edge,
 * whereas writes outside end the process.
 */
#include "software/pixel-sampler.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <random>

#include "software/processor.h"

namespace VL {
namespace {

constexpr float kNaN = std::numeric_limits<float>::quiet_NaN(), kInfinity = std::numeric_limits<float>::infinity();

// A picture that owns its memory. The order of the members matters: the length of a row sizes the
// memory, and the sampler points to it. Rows get 16 to 31 bytes more than they need; four RGBA8
// pixels take 16 bytes, and (16 + 31) / 16 * 16 = 32.
struct Pixels {
  Pixels(PixelFormat f, int width, int height, Sampling sampling = {})
      : rowBytes((format_bytes_per_row(f, static_cast<size_t>(width)) + 31) / 16 * 16),
        bytes(rowBytes * static_cast<size_t>(height)),
        sampler(bytes.data(), width, height, rowBytes, f, sampling) {}
  size_t rowBytes;
  std::vector<uint8_t> bytes;
  PixelSampler sampler;
};

struct Planes {
  float values[4][kRowLength];
  RowPlanes all() { return {{values[0], values[1], values[2], values[3]}}; }
  vec4 at(int i) const { return {values[0][i], values[1][i], values[2][i], values[3][i]}; }
};

// Stricter than ==: it tells 0 from -0, and finds NaNs with the same bits equal.
bool sameBits(vec4 a, vec4 b) { return std::memcmp(&a, &b, sizeof a) == 0; }

// Expands the list of formats in the header, so a format that is added there is covered here
// without a change.
std::vector<PixelFormat> allFormats() {
  return {
#define ROW(code, identifier, ...) kVLFormat##identifier,
      VL_PIXEL_FORMATS(ROW)
#undef ROW
  };
}

TEST(PixelSampler, ReadsBetweenPixelsAndStaysInside) {
  // Each pixel holds its own column and row, so a colour that was read tells its place. Centres
  // lie at .5, so the result is the place minus 0.5, clamped to 0 to 7 and 0 to 6: (4.5, 5.25)
  // gives 4 and 4.75. NaN ends up at the first column.
  Pixels p(kVLFormatRGBAf, 8, 7);
  for (int y = 0; y < 7; y++)
    for (int x = 0; x < 8; x++) p.sampler.write({x, y}, {float(x), float(y), 0, 1});
  const struct {
    vec2 at;
    float x, y;
  } cases[] = {{{3.5, 5.5}, 3, 5},         {{4.0, 5.5}, 3.5, 5},     {{4.5, 5.25}, 4, 4.75}, {{-10, -10}, 0, 0},
               {{18, 0.5}, 7, 0},          {{0.2f, 2.5}, 0, 2},      {{7.9f, 6.9f}, 7, 6},   {{kNaN, 3.5}, 0, 3},
               {{kInfinity, 1e30f}, 7, 6}, {{-kInfinity, 3}, 0, 2.5}};
  for (const auto& c : cases) EXPECT_EQ(p.sampler.read(c.at), (vec4{c.x, c.y, 0, 1})) << c.at.x << " " << c.at.y;

  PixelSampler nearest(p.bytes.data(), 8, 7, p.rowBytes, kVLFormatRGBAf, {.nearest = true});
  // Takes the pixel that contains the place: 2.7 lies in row 2, and -0.5 is clamped to column 0.
  EXPECT_EQ(nearest.read({-0.5, 2.7f}), (vec4{0, 2, 0, 1}));
  PixelSampler normalised(p.bytes.data(), 8, 7, p.rowBytes, kVLFormatRGBAf, {.normalised = true});
  // Places run from 0 to 1 here. The middle is 0.5 * 8 = 4 and 0.5 * 7 = 3.5 in pixels, less 0.5
  // for the centres.
  EXPECT_EQ(normalised.read({0.5, 0.5}), (vec4{3.5, 3, 0, 1}));
  // A sampler without a picture returns zeros.
  EXPECT_EQ(PixelSampler().read({0.5, 0.5}), vec4{});
}

TEST(PixelSampler, APixelWithoutWeightDoesNotCount) {
  Pixels p(kVLFormatRGBAf, 2, 2);
  p.sampler.write({0, 0}, {1, 2, 3, 4});
  for (IPoint other : {IPoint{1, 0}, IPoint{0, 1}, IPoint{1, 1}})
    p.sampler.write(other, {kInfinity, kNaN, -kInfinity, kInfinity});
  // At the exact centre of a pixel the three neighbours have weight 0. Infinity times 0 is NaN, so
  // simply adding the weighted pixels would spoil the result.
  EXPECT_EQ(p.sampler.read({0.5, 0.5}), (vec4{1, 2, 3, 4}));
}

TEST(PixelSampler, RoundsToTheNearestValue) {
  // Halves round up: 0.5 * 255 = 127.5 is stored as 128. In A2BGR10 red fills the low ten bits
  // with 1023, and alpha is 0.5 * 3 = 1.5, rounded to 2 in the top two bits, so the last byte is
  // 0x80. NaN becomes 0, and infinity the largest value.
  const struct {
    PixelFormat format;
    vec4 color;
    std::vector<uint8_t> bytes;
  } cases[] = {
      {kVLFormatRGBA8, {1, 0.5, 0, 1}, {255, 128, 0, 255}},
      {kVLFormatRGBA8, {-0.2f, kNaN, 7, kInfinity}, {0, 0, 255, 255}},
      {kVLFormatBGRA8, {1, 0.5, 0, 1}, {0, 128, 255, 255}},
      {kVLFormatA2BGR10, {1, 0, 0, 0.5}, {0xff, 0x03, 0x00, 0x80}},
      {kVLFormatA2RGB10, {0, 0, 1, 1}, {0xff, 0x03, 0x00, 0xc0}},
      {kVLFormatRG16, {1, 0.5, 0, 0}, {0xff, 0xff, 0x00, 0x80}},
      {kVLFormatRh, {1, 0, 0, 0}, {0x00, 0x3c}},
      {kVLFormatRGB8, {1, 0, 1, 0}, {255, 0, 255}},
  };
  for (const auto& c : cases) {
    Pixels p(c.format, 1, 1);
    p.sampler.write({0, 0}, c.color);
    // Cuts off the padding at the end of the row, which the expected bytes don't contain.
    p.bytes.resize(c.bytes.size());
    EXPECT_EQ(p.bytes, c.bytes) << name_for_format(c.format);
  }
}

TEST(PixelSampler, ReadsWhatWasWritten) {
  for (PixelFormat f : {kVLFormatR8, kVLFormatRG8, kVLFormatRGB8, kVLFormatRGBA8, kVLFormatBGRA8, kVLFormatA2BGR10,
                        kVLFormatR16, kVLFormatRG16, kVLFormatRGB16, kVLFormatRGBA16, kVLFormatRh, kVLFormatRGh,
                        kVLFormatRGBh, kVLFormatRGBAh, kVLFormatRf, kVLFormatRGf, kVLFormatRGBf, kVLFormatRGBAf}) {
    Pixels p(f, 3, 1);
    // Alpha is 1 because formats without alpha have to read back as opaque, so one check fits the
    // whole list.
    const vec4 color{0.9f, 0.25f, 0.6f, 1};
    p.sampler.write({1, 0}, color);
    const vec4 back = p.sampler.read({1.5, 0.5});
    const int components = format_component_count(f);
    EXPECT_NEAR(back.x, color.x, 1 / 255.0) << name_for_format(f);
    if (components > 1) EXPECT_NEAR(back.y, color.y, 1 / 255.0) << name_for_format(f);
    if (components > 2) EXPECT_NEAR(back.z, color.z, 1 / 255.0) << name_for_format(f);
    EXPECT_EQ(back.w, 1) << name_for_format(f);
  }
}

// Compares rows with single reads in every format and in both forms of the loops. The points are adjacent or scattered,
// inside and outside.
TEST(PixelSampler, RowsReturnTheSameBitsAsSinglePixels) {
  constexpr int kWidth = 200, kHeight = 20;
  std::mt19937 random(1);
  float x[10][kRowLength], y[10][kRowLength];
  for (int i = 0; i < kRowLength; i++) {
    x[0][i] = 10.5f + float(i), y[0][i] = 3.5f;             // pixel centres
    x[1][i] = 10.8f + float(i), y[1][i] = 3.5f;             // between columns
    x[2][i] = 10.5f + float(i), y[2][i] = 3.7f;             // between rows
    x[3][i] = 71.9f + float(i), y[3][i] = 18.1f;            // up to the last column
    x[4][i] = -20.3f + float(i), y[4][i] = -4;              // over the left edge
    x[5][i] = 150.25f + float(i), y[5][i] = 30;             // over the right one
    x[6][i] = 5 + float(i) * 0.7f, y[6][i] = float(i) / 9;  // turned
    x[7][i] = float(random() % 2200) / 10 - 10, y[7][i] = float(random() % 300) / 10 - 5;
    x[8][i] = float(i) * 1.7f - 3, y[8][i] = 4.2f;      // made smaller, over both edges
    x[9][i] = 150 + float(i) * 0.45f, y[9][i] = 19.5f;  // made larger
  }
  // Single bad places within the scattered row, so that clamping has to work separately for each
  // point of a block.
  x[7][5] = kNaN, y[7][6] = kInfinity, x[7][7] = -kInfinity;

  for (bool wide : {false, true}) {
    if (wide && !processor_is_wide()) continue;
    use_wide_rows() = wide;
    for (PixelFormat f : allFormats()) {
      for (bool nearest : {false, true}) {
        Pixels p(f, kWidth, kHeight, {.nearest = nearest});
        for (uint8_t& b : p.bytes) b = static_cast<uint8_t>(random());
        // Most random floats are NaN or huge, so their exponent is limited.
        if (format_is_full_float(f))
          for (size_t i = 0; i + 4 <= p.bytes.size(); i += 4) p.bytes[i + 3] = 0x3e;
        for (int run = 0; run < 10; run++) {
          // 37 is odd, so loops that take several points at a time are left with a remainder.
          for (int count : {kRowLength, 37}) {
            Planes planes;
            p.sampler.read(x[run], y[run], planes.all(), count);
            int different = 0;
            for (int i = 0; i < count; i++) {
              const vec4 pixel = p.sampler.read(vec2{x[run][i], y[run][i]}), row = planes.at(i);
              // False as soon as one component is NaN. The bits of NaNs may differ, so in that
              // case the row just needs to have a NaN as well.
              const bool numbers = pixel == pixel;
              different += numbers ? !sameBits(pixel, row) : row == row;
            }
            ASSERT_EQ(different, 0) << name_for_format(f) << " run " << run << " nearest " << nearest << " wide "
                                    << wide;
          }
        }
      }
      // Some formats can be read but not written. They are done at this point.
      if (!writer_for_format(f)) continue;
      Planes colors;
      for (auto& plane : colors.values)
        for (float& v : plane) v = float(random() % 1400) / 1000 - 0.2f;
      colors.values[1][4] = kNaN;
      // The same 101 colours go to row 2 from column 7 on, once one by one and once as a row.
      // Comparing the whole memory also finds bytes that the row form would change beside them.
      Pixels byPixel(f, kWidth, kHeight), byRow(f, kWidth, kHeight);
      for (int i = 0; i < 101; i++) byPixel.sampler.write({7 + i, 2}, colors.at(i));
      byRow.sampler.write({7, 2}, colors.all(), 101);
      ASSERT_EQ(byPixel.bytes, byRow.bytes) << name_for_format(f) << " wide " << wide;
    }
  }
  use_wide_rows() = processor_is_wide();
}

TEST(PixelSamplerDeathTest, WritesOutsideStopTheProcess) {
  Pixels p(kVLFormatRGBA8, 4, 4);
  Planes planes{};
  EXPECT_DEATH(p.sampler.write({4, 0}, vec4{}), "out of bounds \\(4x4\\)");
  // Starts inside, but three pixels from column 2 would need column 4, and the last one is 3.
  EXPECT_DEATH(p.sampler.write({2, 3}, planes.all(), 3), "out of bounds");
  EXPECT_DEATH(PixelSampler().write({0, 0}, vec4{}), "corrupted bitmap size");
}

}  // namespace
}  // namespace VL
