// What processors that work on the pixels in memory are written with.
#pragma once
#include <algorithm>
#include <thread>
#include <vector>

#include "Velorin/VLImageProcessorInOut.h"
#include "Work/ForEach.h"
#include "core/vec.h"

// The column and the row of memory, or of the texture, at which a rectangle of the picture begins.
LXPoint placeInMemory(const VLImageProcessorInOut&, const LXRect&);
size_t pixelBytes(const VLImageProcessorInOut&);

// A rectangle of a processor's input or output, which may hold more than was asked for. Coordinates count from the
// rectangle's lower left corner, however the rows lie in memory.
class PixelsInMemory {
 public:
  // False, and without pixels, unless the whole rectangle is there.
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

  // Runs of pixels as floats, for the formats that a context works in.
  bool holdsColors() const;
  void read(size_t x, size_t y, size_t count, vec4* to) const;
  void write(size_t x, size_t y, size_t count, const vec4* from) const;

 private:
  PixelsInMemory(const VLImageProcessorInOut&, const void* base, const LXRect&);
  uint8_t* bottom_ = nullptr;
  ptrdiff_t step_ = 0;  // to the row above
  size_t width_ = 0, height_ = 0;
  VLFormat format_;
};

template <class F>
void onAllCores(size_t count, const F& f) {
  work::forEach(count, std::thread::hardware_concurrency(), f);
}

// Rows in bands, on all cores: what f(first, end) answers for each, in their order. The bands depend on nothing but the
// number of rows, so that sums are the same on every machine.
template <class F>
auto resultsOfBands(size_t rows, const F& f) {
  const size_t count = std::clamp<size_t>(rows / 16, 1, 32);
  std::vector<decltype(f(rows, rows))> results(count);
  onAllCores(count, [&](size_t i) { results[i] = f(i * rows / count, (i + 1) * rows / count); });
  return results;
}
