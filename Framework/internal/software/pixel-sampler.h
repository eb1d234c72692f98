// Pixels as kernels read and write them: any format as four floats, at any coordinate, clamped to the edge.
#pragma once
#include "software/pixel-reader.h"

namespace VL {

// A point for each pixel of a run, and the colours there.
struct Tap {
  float x[kRowLength], y[kRowLength];
  float color[4][kRowLength];
};

struct Sampling {
  bool nearest = false;     // reads the pixel that holds the point, without its neighbours
  bool normalised = false;  // coordinates go from 0 to 1 over the pixels
};

// Does not own the pixels. Immutable while it is read, by any number of threads; writers of one bitmap write different
// rows. Pixel (i, j) covers [i, i + 1) x [j, j + 1).
class PixelSampler {
 public:
  PixelSampler() = default;  // has no pixels and reads as transparent black
  PixelSampler(void* pixels, uint64_t width, uint64_t height, uint64_t rowBytes, PixelFormat, Sampling = {});

  vec4 read(vec2) const;
  // The pixel x of a row.
  vec4 read(const void* row, uint64_t x) const;
  // Stops the process for a point outside. Formats that can't be written stay as they are.
  void write(IPoint, vec4) const;

  // The same for the points of a run, of up to kRowLength.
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
