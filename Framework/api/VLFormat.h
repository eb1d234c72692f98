// Pixel formats: the kind of sample in the high byte, the layout of the channels in the low one. Letters name the
// channels in the order of memory (X for one without a value, L for gray, I for gray that is alpha too), the end the
// sample: 8 or 16 bits, h for half floats, f for floats.
#pragma once
#include <cstdint>

using VLFormat = int32_t;

// clang-format off
#define VL_PUBLIC_FORMATS(X) \
  X(0x101, A8) X(0x102, I8) X(0x103, L8) X(0x104, LA8) X(0x105, R8) X(0x106, RG8) X(0x107, RGB8) X(0x108, RGBA8) \
  X(0x109, ARGB8) X(0x10a, BGRA8) X(0x10b, ABGR8) X(0x10c, RGBX8) X(0x10d, XRGB8) X(0x10e, BGRX8) X(0x10f, XBGR8) \
  X(0x112, YCC420f) X(0x113, YCC444f) X(0x212, YCC420v) X(0x213, YCC444v) X(0x214, CbYCrY8) X(0x215, YCbYCr8) \
  X(0x307, RGB10) X(0x310, A2RGB10) X(0x311, A2BGR10) \
  X(0x701, A16) X(0x703, L16) X(0x704, LA16) X(0x705, R16) X(0x706, RG16) X(0x707, RGB16) X(0x708, RGBA16) \
  X(0x709, ARGB16) X(0x70c, RGBX16) \
  X(0x801, Ah) X(0x803, Lh) X(0x804, LAh) X(0x805, Rh) X(0x806, RGh) X(0x807, RGBh) X(0x808, RGBAh) X(0x80c, RGBXh) \
  X(0x901, Af) X(0x903, Lf) X(0x904, LAf) X(0x905, Rf) X(0x906, RGf) X(0x907, RGBf) X(0x908, RGBAf) X(0x909, ARGBf) \
  X(0x90c, RGBXf)
// clang-format on
#define VL_PUBLIC_FORMAT(code, name) inline constexpr VLFormat kVLFormat##name = code;
VL_PUBLIC_FORMATS(VL_PUBLIC_FORMAT)
#undef VL_PUBLIC_FORMAT

// For processor blocks: the context's format, whose values may be stored with the sRGB curve where they have 8 bits.
inline constexpr VLFormat kVLFormatAllowSRGB = -1;
