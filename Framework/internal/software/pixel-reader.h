// Decodes pixels of every format to four floats, and encodes them: one at a time, or a run of a row into planes. Both
// give the same bits.
#pragma once
#include <cstdint>

#include "core/vec.h"
#include "format/pixel-format.h"
#include "software/software-dag.h"

namespace VL {

// A bitmap's memory, without its format.
struct PixelRows {
  const uint8_t* pixels = nullptr;
  int64_t width = 0, height = 0, rowBytes = 0;

  const uint8_t* row(int64_t y) const { return pixels + y * rowBytes; }
};

// Where to interpolate: the column and row before the point, and its fractional distance to the next ones. The fraction
// is 0 at the edges, where there is no next pixel.
struct Footprint {
  int32_t x, y;
  float fx, fy;
};

// The footprints of all points of a run.
struct Footprints {
  int32_t x[kRowLength], y[kRowLength];
  float fx[kRowLength], fy[kRowLength];
};

struct PixelReader {
  vec4 (*pixel)(const uint8_t* row, int64_t x);
  vec4 (*between)(const PixelRows&, const Footprint&);
  void (*run)(const uint8_t* row, int64_t x, const RowPlanes&, int count);  // decodes consecutive pixels of a row
  void (*scattered)(const PixelRows&, const Footprints&, const RowPlanes&, int count);
};
// Formats that can't be decoded are read as opaque black.
const PixelReader& reader_for_format(PixelFormat);

// Bilinear interpolation. Pixels with the weight 0 are ignored, even if they are NaN or infinite.
VL_INLINE float weighted(float weight, float value) { return weight != 0.0f ? weight * value : 0.0f; }
VL_INLINE float blended(float fx, float fy, float p00, float p01, float p10, float p11) {
  const float gx = 1.0f - fx, gy = 1.0f - fy;
  return ((weighted(gx * gy, p00) + weighted(fx * gy, p01)) + weighted(gx * fy, p10)) + weighted(fx * fy, p11);
}

struct PixelWriter {
  void (*pixel)(uint8_t* row, int64_t x, vec4);
  void (*run)(uint8_t* row, int64_t x, const RowPlanes&, int count);
};
// Null when the format can't be written.
const PixelWriter* writer_for_format(PixelFormat);

}  // namespace VL
