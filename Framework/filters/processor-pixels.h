// Helpers for processors that work on pixels in memory.
#pragma once
#include <algorithm>
#include <thread>
#include <vector>

#include "Velorin/VLImageProcessorInOut.h"
#include "Work/ForEach.h"
#include "core/vec.h"

// The column and the row, in memory or in the texture, where a rectangle of the image begins.
LXPoint placeInMemory(const VLImageProcessorInOut&, const LXRect&);
size_t pixelBytes(const VLImageProcessorInOut&);

// A rectangle of a processor's input or output, which may hold more than was requested. Coordinates count from the
// rectangle's bottom left corner, whatever the order of rows in memory.
class PixelsInMemory {
 public:
  // False, without pixels, if a part of the rectangle is missing.
  PixelsInMemory(VLImageProcessorInput&, const LXRect&);
  explicit PixelsInMemory(VLImageProcessorOutput&);
  explicit operator bool() const { return bottom_; }

  size_t width() const { return width_; }
  size_t height() const { return height_; }
  VLFormat format() const { return format_; }
  template <class Pixel>
  Pixel* row(size_t y) const {
    return reinterpret_cast<Pixel*>(bottom_ + static_cast<ptrdiff_t>(y) * step_);
  }

  // Read and write runs of pixels as floats, in the formats that a context works in.
  bool holdsColors() const;
  void read(size_t x, size_t y, size_t count, vec4* to) const;
  void write(size_t x, size_t y, size_t count, const vec4* from) const;

 private:
  PixelsInMemory(const VLImageProcessorInOut&, const void* base, const LXRect&);
  uint8_t* bottom_ = nullptr;
  ptrdiff_t step_ = 0;  // the distance to the row above, in bytes
  size_t width_ = 0, height_ = 0;
  VLFormat format_;
};

template <class F>
void onAllCores(size_t count, const F& f) {
  work::forEach(count, std::thread::hardware_concurrency(), f);
}

// Calls f(first, end) for bands of rows, on all cores, and returns the results in their order. The bands only depend on
// the number of rows, so that sums are the same on every machine.
template <class F>
auto resultsOfBands(size_t rows, const F& f) {
  const size_t count = std::clamp<size_t>(rows / 16, 1, 32);
  std::vector<decltype(f(rows, rows))> results(count);
  onAllCores(count, [&](size_t i) { results[i] = f(i * rows / count, (i + 1) * rows / count); });
  return results;
}
