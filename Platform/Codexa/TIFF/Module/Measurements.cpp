/*
 * Turns samples that don't fit the plain pixel formats into floats, and later brings photographs
 * and alpha to the range 0 to 1. `makeFloat` stores unscaled numbers run by run through
 * `numberAt`. The scaling functions work in place on the finished picture, because they must see
 * all of its samples before they can choose a divisor.
 */
#include "Measurements.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "Samples.h"

namespace {

template <class Use>
void forEachSample(const Layout& l, const Target& to, size_t sample, Use use) {
  for (size_t y = 0; y < l.height; y++)
    for (size_t x = 0; x < l.width; x++) use(reinterpret_cast<float*>(to.at(x, y))[sample]);
}

// Starts at 0, so negative samples don't count, and neither does NaN, which fails the comparison.
float largestSample(const Layout& l, const Target& to, size_t sample) {
  float largest = 0;
  forEachSample(l, to, sample, [&](float v) { largest = std::max(largest, v); });
  return largest;
}

// Converts a float with 7 bits of exponent and 16 of fraction.
float floatOf24Bits(uint32_t bits) {
  constexpr int kBias = 63, kFractionBits = 16;
  const int exponent = static_cast<int>(bits >> kFractionBits & 0x7F);
  const auto fraction = static_cast<float>(bits & 0xFFFF), one = static_cast<float>(1 << kFractionBits);
  // Exponent 0 means a subnormal number, without the implicit leading one. For example, 0x3F0000
  // has exponent 63 and fraction 0, which gives 65536 · 2^-16 = 1.
  const float size = exponent == 0x7F ? (fraction > 0 ? NAN : INFINITY)
                                      : std::ldexp(exponent ? one + fraction : fraction,
                                                   std::max(exponent, 1) - kBias - kFractionBits);
  return bits >> 23 & 1 ? -size : size;
}

}  // namespace

float numberAt(const uint8_t* row, size_t index, const Layout& l) {
  if (l.bits == 64) {
    uint64_t sample;
    std::memcpy(&sample, row + index * sizeof sample, sizeof sample);
    if (l.format == SAMPLEFORMAT_IEEEFP) return static_cast<float>(std::bit_cast<double>(sample));
    return l.format == SAMPLEFORMAT_INT ? static_cast<float>(static_cast<int64_t>(sample)) : static_cast<float>(sample);
  }
  const uint32_t sample = sampleAt(row, index, l.bits);
  if (l.format == SAMPLEFORMAT_IEEEFP) return floatOf24Bits(sample);
  if (l.format == SAMPLEFORMAT_UINT) return static_cast<float>(sample);
  // Shifting up and back extends the sign: 0xFF in 8 bits becomes -1.
  const unsigned unused = 32 - l.bits;
  return static_cast<float>(static_cast<int32_t>(sample << unused) >> unused);
}

// With separate planes each run brings one sample per pixel, and `run.first` puts it beside those
// of the other planes.
void makeFloat(const Run& run, const Layout& l, const Target& to) {
  for (size_t i = 0; i < run.length; i++)
    for (size_t s = 0; s < run.used; s++)
      reinterpret_cast<float*>(to.at(run.x + i, run.y))[run.first + s] = numberAt(run.bytes, i * run.stride + s, l);
}

void scalePhotograph(const Layout& l, const Target& to) {
  ColorRange range(l);
  for (size_t color = 0; color < l.colorSamples(); color++) forEachSample(l, to, color, [&](float v) { range.add(v); });
  if (!range.isOfPhotograph()) return;
  const float white = l.largestNumber();
  // `decode` inverts only pixels that aren't floats, so where 0 is white, it is turned round here.
  const bool inverted = l.photometric == PHOTOMETRIC_MINISWHITE;
  for (size_t color = 0; color < l.colorSamples(); color++)
    forEachSample(l, to, color, [&](float& v) { v = inverted ? 1 - v / white : v / white; });
}

// Alpha is always scaled to 0 to 1, unlike measurements. Map programs write 255 for opaque,
// whatever the samples' size is.
void scaleAlpha(const Layout& l, const Target& to) {
  const size_t alpha = l.colorSamples();
  const float largest = largestSample(l, to, alpha), usual = l.largestNumber();
  // Floats up to 2 count as 0 to 1 with some excess, which is cut off below. In 16-bit unsigned
  // integers, a largest alpha of 255 makes 255 opaque instead of 65535.
  const bool isMap = usual == 1 ? largest > 2 : usual > 255 && largest <= 255;
  const float opaque = isMap ? 255 : usual;
  // NaN isn't greater than 0, so it becomes transparent too.
  forEachSample(l, to, alpha, [&](float& v) { v = v > 0 ? std::min(v / opaque, 1.0f) : 0; });
}
