// Samples bitmaps for kernels: any format as four floats, at any coordinate, clamped to the edge.
#pragma once
#include "software/pixel-reader.h"

namespace VL {

// One sampling position for each pixel of a run, and the colours read there.
struct Tap {
  float x[kRowLength], y[kRowLength];
  float color[4][kRowLength];
};

struct Sampling {
  bool nearest = false;     // returns the pixel that contains the point, without interpolation
  bool normalised = false;  // coordinates run from 0 to 1 over the image
};

// Does not own the pixels. Any number of threads may read at once; threads that write to one bitmap must write to
// different rows. Pixel (i, j) covers [i, i + 1) x [j, j + 1).
class PixelSampler {
 public:
  PixelSampler() = default;  // without pixels; reads as transparent black
  PixelSampler(void* pixels, uint64_t width, uint64_t height, uint64_t rowBytes, PixelFormat, Sampling = {});

  vec4 read(vec2) const;
  // Returns pixel x of a row.
  vec4 read(const void* row, uint64_t x) const;
  // Aborts the process if the point is outside. Does nothing for formats that can't be written.
  void write(IPoint, vec4) const;

  // Read and write runs of up to kRowLength points.
  void read(const float* x, const float* y, const RowPlanes& to, int count) const;
  void read(Tap*, int taps, int count) const;
  void write(IPoint, const RowPlanes& from, int count) const;

  Sampling sampling() const { return sampling_; }

 private:
  uint8_t* rowForWriting(IPoint, int count) const;

  PixelRows rows_;
  const PixelReader* reader_ = nullptr;
  const PixelWriter* writer_ = nullptr;
  Sampling sampling_{.nearest = true};
};

}  // namespace VL
