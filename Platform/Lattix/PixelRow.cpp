/*
 * Works out once where each component lies inside a pixel, then uses that to move rows between
 * bytes and four floats. LXPixelLayout::of() turns the bitmap info into byte offsets, a kind of
 * sample and a swap flag, or gives nothing for a layout that these can't describe. Reading and
 * writing go over the row one channel at a time, so the kind of sample is chosen once per channel
 * and not once per pixel. Packed 10-bit pixels have no byte offsets and take a path of their own
 * in both directions. Alpha is neither multiplied in nor divided out.
 */
#include "Lattix/PixelRow.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "Pixway/Half.h"

std::optional<LXPixelLayout> LXPixelLayout::of(const LXImageDescription& d) {
  const auto alpha = static_cast<LXImageAlphaInfo>(d.bitmapInfo & kLXBitmapAlphaInfoMask);
  const LXBitmapInfo order = d.bitmapInfo & kLXBitmapByteOrderMask;
  const size_t colors = alpha == kLXImageAlphaOnly ? 0 : LXColorSpaceGetNumberOfComponents(d.colorSpace);
  const bool first = alpha == kLXImageAlphaPremultipliedFirst || alpha == kLXImageAlphaFirst;
  const bool last = alpha == kLXImageAlphaPremultipliedLast || alpha == kLXImageAlphaLast;
  const bool skipFirst = alpha == kLXImageAlphaNoneSkipFirst, skipLast = alpha == kLXImageAlphaNoneSkipLast;
  // Only three slots of at_ are for colours, the fourth being alpha, so a space with four
  // components can't be described.
  if (colors > 3) return std::nullopt;
  LXPixelLayout l;
  l.premultiplied_ = alpha == kLXImageAlphaPremultipliedFirst || alpha == kLXImageAlphaPremultipliedLast;
  l.bytes_ = static_cast<uint8_t>(d.bitsPerPixel / 8);
  if ((d.bitmapInfo & kLXBitmapPixelFormatMask) == kLXBitmapPixelFormatRGB101010) {
    if (colors != 3 || d.bitsPerPixel != 32 || order != kLXBitmapByteOrder32Little) return std::nullopt;
    l.sample_ = Sample::Packed10;
    // Not an offset here: any value from 0 up makes hasAlpha() true, and the packed paths find
    // alpha by its bits.
    if (first || last) l.at_[3] = 0;
    return l;
  }
  const bool isFloat = d.bitmapInfo & kLXBitmapFloatComponents;
  l.sampleBytes_ = static_cast<uint8_t>(d.bitsPerComponent / 8);
  switch (d.bitsPerComponent) {
    case 8: l.sample_ = Sample::Integer8; break;
    case 16: l.sample_ = isFloat ? Sample::Float16 : Sample::Integer16; break;
    case 32: l.sample_ = Sample::Float32; break;
    default: return std::nullopt;
  }
  // Four 8-bit components may be stored as a little-endian word, in reverse order.
  const bool word = l.sampleBytes_ == 1 && order == kLXBitmapByteOrder32Little && l.bytes_ == 4;
  // Samples of several bytes count as big-endian unless the info names the little-endian order of
  // their own size.
  l.swapped_ = l.sampleBytes_ == 2   ? order != kLXBitmapByteOrder16Little
               : l.sampleBytes_ == 4 ? order != kLXBitmapByteOrder32Little
                                     : false;
  // In a reversed word, offsets count from the far end. With alpha first, alpha goes to 3, red to
  // 2, green to 1 and blue to 0, which is BGRA in memory.
  const auto place = [&](size_t component) {
    const size_t offset = component * l.sampleBytes_;
    return static_cast<int8_t>(word ? 3 - offset : offset);
  };
  // Becomes 0 or 1: the colours start one component later when alpha or an unused component leads.
  const size_t start = first || skipFirst;
  // A gray space fills slot 0 alone; green and blue keep -1.
  for (size_t i = 0; i < colors; i++) l.at_[i] = place(start + i);
  if (first || alpha == kLXImageAlphaOnly) l.at_[3] = place(0);
  if (last) l.at_[3] = place(colors);
  if (skipFirst) l.unused_ = place(0);
  if (skipLast) l.unused_ = place(colors);
  return l;
}

namespace {

template <class T>
T load(const uint8_t* p, bool swapped) {
  T v;
  // Copying the bytes works at any address, while a cast pointer would need an aligned one.
  std::memcpy(&v, p, sizeof v);
  if constexpr (sizeof v == 2) return swapped ? static_cast<T>(__builtin_bswap16(v)) : v;
  if constexpr (sizeof v == 4) return swapped ? __builtin_bswap32(v) : v;
  return v;
}
template <class T>
void store(T v, uint8_t* p, bool swapped) {
  // Swapping bytes undoes itself, so load() on the value's own bytes gives the order to store.
  const T ordered = load<T>(reinterpret_cast<const uint8_t*>(&v), swapped);
  std::memcpy(p, &ordered, sizeof v);
}

// Clamping comes first, so the sum stays in range; adding a half then makes the cast round. For 8
// bits, 0.5 gives 127.5 + 0.5 = 128.
uint32_t code(float v, float largest) { return static_cast<uint32_t>(std::clamp(v, 0.0f, 1.0f) * largest + 0.5f); }

}  // namespace

void LXPixelLayout::read(const uint8_t* from, size_t count, float* rgba) const {
  if (sample_ == Sample::Packed10) {
    for (size_t i = 0; i < count; i++, rgba += 4) {
      const uint32_t v = load<uint32_t>(from + i * 4, false);
      // The shifts are 20, 10 and 0, so red has the highest ten bits of the three.
      for (int c = 0; c < 3; c++) rgba[c] = static_cast<float>(v >> (20 - 10 * c) & 1023) / 1023;
      // Two bits leave four levels of alpha: 0, 1/3, 2/3 and 1.
      rgba[3] = hasAlpha() ? static_cast<float>(v >> 30) / 3 : 1;
    }
    return;
  }
  const auto channel = [&](int c, auto value) {
    for (size_t i = 0; i < count; i++) rgba[i * 4 + c] = value(from + i * bytes_ + at_[c]);
  };
  for (int c = 0; c < 4; c++) {
    if (at_[c] < 0) {
      // The comparison gives 1 for a missing alpha and 0 for a missing colour.
      for (size_t i = 0; i < count; i++) rgba[i * 4 + c] = c == 3;
      continue;
    }
    const bool swap = swapped_;
    switch (sample_) {
      case Sample::Integer8: channel(c, [](auto* p) { return *p / 255.0f; }); break;
      case Sample::Integer16: channel(c, [=](auto* p) { return load<uint16_t>(p, swap) / 65535.0f; }); break;
      case Sample::Float16: channel(c, [=](auto* p) { return PixwayFloatFromHalf(load<uint16_t>(p, swap)); }); break;
      // The bytes are put in order as an integer, and only the finished bits are taken as a float.
      default: channel(c, [=](auto* p) { return std::bit_cast<float>(load<uint32_t>(p, swap)); });
    }
  }
}

void LXPixelLayout::write(const float* rgba, size_t count, uint8_t* to) const {
  if (sample_ == Sample::Packed10) {
    // Without alpha, the top two bits are set to 3, which is full opacity if they are ever read as
    // alpha.
    for (size_t i = 0; i < count; i++, rgba += 4)
      store(code(rgba[0], 1023) << 20 | code(rgba[1], 1023) << 10 | code(rgba[2], 1023) |
                (hasAlpha() ? code(rgba[3], 3) : 3) << 30,
            to + i * 4, false);
    return;
  }
  const auto channel = [&](int at, int c, auto put) {
    for (size_t i = 0; i < count; i++) put(c < 0 ? 1.0f : rgba[i * 4 + c], to + i * bytes_ + at);
  };
  // The round for -1 stands for the unused component. It takes the same switch as the others, so
  // its 1.0 is stored in the layout's own sample format, such as 255 for 8 bits.
  for (int c = -1; c < 4; c++) {
    const int at = c < 0 ? unused_ : at_[c];
    const bool swap = swapped_;
    // Components without a place are dropped: a gray layout stores the first float of each pixel
    // and ignores green and blue.
    if (at < 0) continue;
    switch (sample_) {
      case Sample::Integer8: channel(at, c, [](float v, auto* p) { *p = static_cast<uint8_t>(code(v, 255)); }); break;
      case Sample::Integer16:
        channel(at, c, [=](float v, auto* p) { store(static_cast<uint16_t>(code(v, 65535)), p, swap); });
        break;
      case Sample::Float16: channel(at, c, [=](float v, auto* p) { store(PixwayHalfFromFloat(v), p, swap); }); break;
      default: channel(at, c, [=](float v, auto* p) { store(std::bit_cast<uint32_t>(v), p, swap); });
    }
  }
}
