// How an OpenCL kernel gets an image that it reads: as a pointer to its pixels, and these four numbers as an int4. The
// driver's own image functions give the same colours, but take four times as long.
#pragma once
#include <cstdint>

namespace quill {

struct OpenCLPixels {
  enum class Channel : int32_t { Half, Float, Byte, Word };     // integers represent values from 0 to 1
  enum class Order : int32_t { RGBA, BGRA, R, RG, A };          // missing colours are 0, and a missing alpha is 1
  static constexpr int32_t kOrder = 1 << 2;                     // way = channel + order * kOrder + flags
  enum Flag : int32_t { kLinear = 1 << 5, kClamped = 1 << 6 };  // bilinear sampling; edge pixels are repeated

  int32_t width, height, rowBytes, way;
};

// Defines `float4 _read(global const uchar* pixels, int4 them, float2 place)`; `@` begins a function.
extern const char* const kReadOpenCLPixels;

}  // namespace quill
