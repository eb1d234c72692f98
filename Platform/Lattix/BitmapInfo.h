// The layout of a pixel in memory, as one 32-bit word: position of alpha, byte order, float flag and packing.
#pragma once
#include <cstdint>

enum LXImageAlphaInfo : uint32_t {
  kLXImageAlphaNone = 0,
  kLXImageAlphaPremultipliedLast = 1,
  kLXImageAlphaPremultipliedFirst = 2,
  kLXImageAlphaLast = 3,
  kLXImageAlphaFirst = 4,
  kLXImageAlphaNoneSkipLast = 5,  // the fourth component is unused
  kLXImageAlphaNoneSkipFirst = 6,
  kLXImageAlphaOnly = 7,
};

using LXBitmapInfo = uint32_t;
inline constexpr LXBitmapInfo kLXBitmapAlphaInfoMask = 0x1f;
inline constexpr LXBitmapInfo kLXBitmapFloatComponents = 0x100;
inline constexpr LXBitmapInfo kLXBitmapByteOrderMask = 0x7000;
inline constexpr LXBitmapInfo kLXBitmapByteOrderDefault = 0;  // big-endian
inline constexpr LXBitmapInfo kLXBitmapByteOrder16Little = 0x1000;
inline constexpr LXBitmapInfo kLXBitmapByteOrder32Little = 0x2000;
inline constexpr LXBitmapInfo kLXBitmapByteOrder16Big = 0x3000;
inline constexpr LXBitmapInfo kLXBitmapByteOrder32Big = 0x4000;
inline constexpr LXBitmapInfo kLXBitmapPixelFormatMask = 0xf0000;
inline constexpr LXBitmapInfo kLXBitmapPixelFormatRGB101010 = 0x30000;  // red in bits 20 to 29, alpha in the top two
