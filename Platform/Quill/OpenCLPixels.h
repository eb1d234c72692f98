// How a kernel in OpenCL C is handed a picture that it reads: the memory of its pixels, and four numbers as an int4.
// The driver's way to read images gives the same, and takes four times as long.
#pragma once
#include <cstdint>

namespace quill {

struct OpenCLPixels {
  enum class Channel : int32_t { Half, Float, Byte, Word };     // those of whole numbers stand for 0 to 1
  enum class Order : int32_t { RGBA, BGRA, R, RG, A };          // what is missing is 0, and alpha 1
  static constexpr int32_t kOrder = 1 << 2;                     // the order's unit in `way`, above the channel
  enum Flag : int32_t { kLinear = 1 << 5, kClamped = 1 << 6 };  // mixes four pixels; repeats the outermost ones

  int32_t width, height, rowBytes, way;
};

// Defines `float4 _read(global const uchar* pixels, int4 them, float2 place)`; `@` begins a function.
extern const char* const kReadOpenCLPixels;

}  // namespace quill
