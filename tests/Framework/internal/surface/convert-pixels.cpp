// Compares every conversion with a simple reference, which computes one sample at a time in double precision.
#include "surface/convert-pixels.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>
#include <vector>

using namespace VL;

namespace {

// Both are odd, so the last column and row share their chroma with no other pixel, and the last
// pair of a row is incomplete.
constexpr int kWidth = 23, kHeight = 9;

// A plane that owns its memory, with a buffer that points to it. The bytes must not be resized
// later. Rows are a multiple of 4 bytes long and have 4 to 7 spare bytes: 23 bytes become (23 + 7)
// / 4 * 4 = 28.
struct Plane {
  std::vector<uint8_t> bytes;
  Pixway_Buffer buffer;
  Plane(PixelFormat f, size_t width, size_t height) {
    const size_t rowBytes = (format_bytes_per_row(f, width) + 7) / 4 * 4;
    bytes.resize(rowBytes * height);
    buffer = {bytes.data(), height, width, rowBytes};
  }
  template <class T>
  T at(size_t y, size_t sample) const {
    T value;
    // Copies the bytes, which needs no alignment. The index counts samples, not pixels.
    std::memcpy(&value, &bytes[y * buffer.rowBytes + sample * sizeof(T)], sizeof(T));
    return value;
  }
};

// A sample of a format with one size of sample, as a number.
double sample(PixelFormat f, const Plane& p, size_t y, size_t i) {
  if (format_is_half_float(f)) return PixwayFloatFromHalf(p.at<uint16_t>(y, i));
  if (format_is_full_float(f)) return p.at<float>(y, i);
  // Three samples share a word, with the first in the low ten bits. Sample 4 is in word 1, shifted
  // by 4 % 3 * 10 = 10.
  if (format_is_packed(f)) return (p.at<uint32_t>(y, i / 3) >> i % 3 * 10 & 1023) / 1023.0;
  if (format_bits_per_component(f) == 8) return p.at<uint8_t>(y, i) / 255.0;
  return p.at<uint16_t>(y, i) / 65535.0;
}

int tenBits(PixelFormat f, const Plane& p, size_t y, size_t i) {
  // Formats that aren't packed keep the ten bits at the top of 16, so the low six are dropped.
  return format_is_packed(f) ? p.at<uint32_t>(y, i / 3) >> i % 3 * 10 & 1023 : p.at<uint16_t>(y, i) >> 6;
}

// Cb or Cr at a pixel, interpolated towards the neighbours that it doesn't share its chroma with.
double chroma(PixelFormat f, const Plane& p, int x, int y, int which) {
  const int w = static_cast<int>(p.buffer.width), h = static_cast<int>(p.buffer.height);
  const auto c = [&](int cx, int cy) {
    // Beyond the edge the outermost sample is repeated. Cb and Cr alternate, and which selects one
    // of them.
    return tenBits(f, p, std::clamp(cy, 0, h - 1), 2 * std::clamp(cx, 0, w - 1) + which);
  };
  if (format_is_ycc_444(f)) return c(x, y) / 1023.0;
  // An even pixel leans towards the sample before its own, an odd one towards the next. Pixel 4
  // uses samples 2 and 1, pixel 5 uses 2 and 3.
  const int x0 = x / 2, x1 = x % 2 ? x0 + 1 : x0 - 1, y0 = y / 2, y1 = y % 2 ? y0 + 1 : y0 - 1;
  // Own and neighbouring sample count 3 to 1, and in both directions together 9, 3, 3 and 1. The
  // added 2 or 8 is half the divisor, so that floor() below rounds: 100 and 102 give (300 + 102 +
  // 2) / 4 = 101.
  const double mixed = format_is_ycc_422(f) ? (3 * c(x0, y) + c(x1, y) + 2) / 4.0
                                            : (9 * c(x0, y0) + 3 * c(x0, y1) + 3 * c(x1, y0) + c(x1, y1) + 8) / 16.0;
  return std::floor(mixed) / 1023;
}

}  // namespace

TEST(ConvertPixels, AgreesWithThePlainReference) {
  std::mt19937 random(7);
  for (uint32_t n = 1; n < kConvertCount; n++) {
    const auto c = static_cast<ConvertType>(n);
    const PixelFormat from = input_format_for_conversion(c), to = output_format_for_conversion(c);
    const bool planes = format_is_ycc_biplanar(from), pairs = format_is_ycc(from) && !planes;
    Plane source(planes ? format_of_plane(from, 0) : from, kWidth, kHeight);
    // Chroma sizes are rounded up, so that the odd last pixel has a sample too: 23 columns need 12
    // and 9 rows need 5.
    Plane second(planes ? format_of_plane(from, 1) : kVLFormatRG8, format_is_ycc_444(from) ? kWidth : (kWidth + 1) / 2,
                 format_is_ycc_420(from) ? (kHeight + 1) / 2 : kHeight);
    for (Plane* p : {&source, &second})
      for (size_t i = 0; i + 4 <= p->bytes.size(); i += 4) {
        uint32_t bits = random();
        // Floats from -0.2 to just below 1.2, because conversions to integers have to clamp at
        // both ends.
        if (format_is_full_float(from)) bits = std::bit_cast<uint32_t>(static_cast<float>(bits % 1400) / 1000 - 0.2f);
        // The masks clear the sign and keep the exponent below that of 1, so there are no NaNs or
        // infinities to compare.
        if (format_is_half_float(from)) bits = (bits & 0x3bff3bff) | 0x20000000;  // values from 0 to 1
        std::memcpy(&p->bytes[i], &bits, 4);
      }

    const int inputs = format_component_count(from), outputs = format_component_count(to);
    // What rounding may cost in the output format. Integers get half a step and a little more, for
    // 8 bits 0.501 / 255.
    const double step = format_is_half_float(to)   ? 1 / 2048.0
                        : format_is_full_float(to) ? 1e-7
                                                   : 0.501 / ((1 << format_bits_per_component(to)) - 1);
    // Starts at the origin, in the middle of a chroma pair and at the beginning of one.
    for (auto [x, y] : {std::pair{0, 0}, {5, 3}, {6, 2}}) {
      Plane result(to, kWidth - x, kHeight - y);
      convert_pixels(source.buffer, second.buffer, x, y, result.buffer, c);
      for (int row = y; row < kHeight; row++)
        for (int column = x; column < kWidth; column++)
          for (int channel = 0; channel < outputs; channel++) {
            // Channels that the source doesn't have: alpha is 1, the others are 0.
            double expected = channel == 3 ? 1 : 0;
            if (pairs) {
              // Two pixels share Cb from the even column and Cr from the odd one. The last column,
              // 22, has no partner and takes Cr from column 21. luma is the position of the luma
              // byte within its two bytes; if it is 0, column 5 reads bytes 10, 9 and 11.
              const int cb = column / 2 * 2, cr = cb + 1 < kWidth ? cb + 1 : cb - 1, luma = c == kConvert_CYCY_to_YCC1;
              const int bytes[] = {2 * column + luma, 2 * cb + 1 - luma, 2 * cr + 1 - luma};
              if (channel < 3) expected = source.at<uint8_t>(row, bytes[channel]) / 255.0;
            } else if (planes) {
              if (channel == 0) expected = tenBits(from, source, row, column) / 1023.0;
              if (channel == 1 || channel == 2) expected = chroma(from, second, column, row, channel - 1);
            } else if (channel < inputs) {
              expected = sample(from, source, row, column * inputs + channel);
            }
            // Float outputs keep values below 0 and above 1.
            if (!format_is_float(to)) expected = std::clamp(expected, 0.0, 1.0);
            ASSERT_NEAR(sample(to, result, row - y, (column - x) * outputs + channel), expected, step)
                << name_for_conversion(c) << " at " << column << "," << row << " channel " << channel << " from " << x;
          }
    }
  }
}

TEST(ConvertPixels, StaysInsideBothBuffers) {
  Plane source(kVLFormatR8, 4, 2), result(kVLFormatRf, 6, 3);
  std::fill(source.bytes.begin(), source.bytes.end(), 255);
  // Starting at (1, 1), the source has three pixels in one row left. The larger result must keep
  // its zeros beyond them.
  convert_pixels(source.buffer, {}, 1, 1, result.buffer, kConvert_r8_to_rf);
  EXPECT_EQ(result.at<float>(0, 2), 1);
  EXPECT_EQ(result.at<float>(0, 3), 0);
  EXPECT_EQ(result.at<float>(1, 0), 0);
  // Nothing is left to the right of column 3, the next call has no output, and the last one has an
  // unknown type. A conversion from column 0 would set the fourth pixel, which therefore shows
  // that nothing was written.
  convert_pixels(source.buffer, {}, 4, 0, result.buffer, kConvert_r8_to_rf);
  convert_pixels(source.buffer, {}, 0, 0, {}, kConvert_r8_to_rf);
  convert_pixels(source.buffer, {}, 0, 0, result.buffer, static_cast<ConvertType>(99));
  EXPECT_EQ(result.at<float>(0, 3), 0);

  // A single pixel with luma only: its chroma is neutral.
  Plane luma(kVLFormatR16, 1, 1), pixel(kVLFormatRGBAh, 1, 1);
  // The chroma plane is missing altogether. Sample 1 of the result is Cb, where 0.5 means no
  // colour.
  convert_pixels(luma.buffer, {}, 0, 0, pixel.buffer, kConvert_420f16_to_YCC1fh);
  EXPECT_NEAR(PixwayFloatFromHalf(pixel.at<uint16_t>(0, 1)), 0.5, 0.001);
}
