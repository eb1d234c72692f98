// How the kernel bank processes images: tile by tile on all cores, and within a tile row by row from the top. Only
// the few rows that are needed at a time are kept, so that they stay in the caches.
#pragma once
#include <algorithm>
#include <optional>
#include <vector>

#include "Quarn/Bank/BankFunctions.h"
#include "Quarn/KernelBank.h"
#include "Work/ForEach.h"
#include "Work/Limits.h"

namespace quarn {

const QuarnBankFunctions& bankFunctions();  // the functions for this CPU

template <class T>
const QuarnBankRowFunctions<T>& rowFunctions() {
  if constexpr (sizeof(T) == 1)
    return bankFunctions().bytes;
  else
    return bankFunctions();
}

bool isBytes(const qrn_texture&);                    // whether a pixel is four bytes
bool hasCurve(const qrn_texture&, QuarnBankCoding);  // whether values have the sRGB curve, by the format or the coding

// The region's part of a texture, as a texture that shares its memory.
qrn_texture partOf(const qrn_texture&, const QRNRegion&);

// Prefetches those of the pixels that lie within the texture. Call this in each short run of work for a later one, so
// that memory works while the CPU computes.
void prefetch(const qrn_texture&, int64_t x, int64_t y, uint32_t count);

// An image without bounds: beyond the texture's edges, pixels are 0 or repeat the edge, as `edgeMode` says.
struct Source {
  qrn_texture texture;
  QKBImageEdgeMode edgeMode = QKBImageEdgeModeClamp;
  QuarnBankCoding coding{};
  int64_t left = 0, top = 0;  // the position of the texture's first pixel
  // If `making` is set, another kernel computes the pixels from the source `madeOf`, and `texture` has only a size.
  RowMaking making;
  std::shared_ptr<Source> madeOf;

  template <class T>
  void read(int64_t x, int64_t y, uint32_t count, T* out) const;  // reads one row; for several rows, create a Reader
  void expect(int64_t x, int64_t y, uint32_t count) const {
    if (!making) prefetch(texture, x - left, y - top, count);
  }
};

// Reads some columns of a source, one row after another, from the top down.
template <class T = float>
class Reader {
 public:
  Reader(const Source&, int64_t x, uint32_t count);
  void operator()(int64_t y, T* out) const;
  bool shows(int64_t y) const;           // false if the whole row is transparent
  void ahead(int64_t y, T* out) const {  // also prefetches a later row
    source_.expect(x_, y + 2, count_);
    (*this)(y, out);
  }

 private:
  const Source& source_;
  const int64_t x_;
  const uint32_t count_;
  // The first column within the texture, the number of such columns, and how many columns to read lie left of them.
  uint32_t first_ = 0, own_ = 0, before_ = 0;
  RowMaker maker_;
};

template <class T>
void Source::read(int64_t x, int64_t y, uint32_t count, T* out) const {
  Reader<T>(*this, x, count)(y, out);
}

// A texture that is to be filled, and where its first pixel is.
struct Destination {
  qrn_texture texture;
  int64_t left = 0, top = 0;
  QuarnBankCoding coding{};
  Destination rows(uint32_t first, uint32_t count) const {
    return {partOf(texture, {{0, first, 0}, {texture.width, count, 1}}), left, top + first, coding};
  }
  template <class T>
  void write(int64_t x, int64_t y, uint32_t count, const T* in) const {
    prefetch(texture, x - left, y - top + kBankRowsAtOnce, count);
    rowFunctions<T>().store(texture, static_cast<uint32_t>(x - left), static_cast<uint32_t>(y - top), count, coding,
                            in);
  }
};

// Rows that begin at a cache line and have the spare room that the bank's loops need. They aren't initialised. Their
// memory is kept for the next rows that the thread makes.
template <class T = float>
class Rows {
 public:
  Rows(uint32_t width, uint32_t count);
  ~Rows();
  T* operator[](size_t i) const { return first_ + i * stride_; }

 private:
  std::vector<T> memory_;
  T* first_;
  const size_t stride_;
};

// For minima of premultiplied colours. Colours of wide gamuts have negative components, which grow as alpha falls. So
// these are divided by alpha before the comparison, and multiplied by the least alpha afterwards. Bytes are never
// negative.
void straightenBelowZero(float* row, uint32_t count);
void multiplyBelowZero(float* row, uint32_t count);
inline void straightenBelowZero(uint8_t*, uint32_t) {}
inline void multiplyBelowZero(uint8_t*, uint32_t) {}

// A sliding window of consecutive rows that moves down. fill(y, row) makes each row that enters it.
template <class T, class Fill>
class Window {
 public:
  Window(uint32_t width, uint32_t height, Fill fill) : memory_(width, height), rows_(height), fill_(std::move(fill)) {
    for (size_t i = 0; i < height; i++) rows_[i] = memory_[i];
  }
  T* const* at(int64_t top) {
    const auto height = static_cast<int64_t>(rows_.size());
    const int64_t fresh = started_ ? std::min(top - top_, height) : height;
    std::rotate(rows_.begin(), rows_.begin() + fresh, rows_.end());
    for (int64_t i = height - fresh; i < height; i++) fill_(top + i, rows_[static_cast<size_t>(i)]);
    top_ = top, started_ = true;
    return rows_.data();
  }

 private:
  const Rows<T> memory_;
  std::vector<T*> rows_;
  Fill fill_;
  int64_t top_ = 0;
  bool started_ = false;
};
template <class T = float, class Fill>
Window<T, Fill> windowOf(uint32_t width, uint32_t height, Fill fill) {
  return {width, height, std::move(fill)};
}
// Returns a window of `height` rows over `width` columns of a source, from x on.
template <class T = float>
auto windowOver(const Source& source, int64_t x, uint32_t width, uint32_t height) {
  return windowOf<T>(width, height, Reader<T>(source, x, width));
}

struct Tile {
  int64_t x, y;
  uint32_t width, height;
  int64_t bottom() const { return y + height; }
  // Calls f(first, count) for short runs of a row. What one step of the work hands to the next then stays in the L1
  // cache.
  template <class F>
  void eachRun(uint32_t length, const F& f) const {
    for (uint32_t first = 0; first < width; first += length) f(first, std::min(length, width - first));
  }
};
// Calls f(tile) on all cores for tiles of at most that size, which cover the destination.
template <class F>
void eachTile(const Destination& d, uint32_t width, uint32_t height, const F& f) {
  const uint32_t cores = static_cast<uint32_t>(work::processorCount()), columns = (d.texture.width + width - 1) / width;
  if (!columns) return;
  // Small images get lower tiles, so that all cores have work, though more rows are then read twice.
  height = std::clamp(columns * d.texture.height / (8 * cores) & ~7u, (height + 3) / 4, height);
  work::forEach(size_t{columns} * ((d.texture.height + height - 1) / height), cores, [&](size_t i) {
    const uint32_t x = static_cast<uint32_t>(i % columns) * width, y = static_cast<uint32_t>(i / columns) * height;
    f(Tile{d.left + x, d.top + y, std::min(width, d.texture.width - x), std::min(height, d.texture.height - y)});
  });
}
// Tile sizes for kernels that read only a few rows around each pixel.
inline constexpr uint32_t kTileWidth = 512, kTileHeight = 128, kRunLength = 128;

// Whether a kernel that only compares values can do so with the stored bytes. The sRGB curve keeps their order, unless
// it applies to colours divided by a partial alpha: hasAlphaInCurve() finds such pixels in the part that is read.
bool comparesBytes(const Source&, const Destination&);
bool hasAlphaInCurve(const Source&, const Tile& read);

// Like eachTile(), for kernels that only compare values: calls f<T>(tile), where T is the type of the rows to use
// (uint8_t or float). The reaches are how far the kernel reads beyond a pixel. Tiles of bytes are wider.
template <class F>
void eachTileToCompare(const Source& s, const Destination& d, uint32_t width, uint32_t height, uint32_t reachX,
                       uint32_t reachY, const F& f) {
  const bool bytes = comparesBytes(s, d);
  eachTile(d, bytes ? 4 * width : width, height, [&](const Tile& t) {
    if (bytes && !hasAlphaInCurve(s, {t.x - reachX, t.y - reachY, t.width + 2 * reachX, t.height + 2 * reachY}))
      return f.template operator()<uint8_t>(t);
    t.eachRun(width,
              [&](uint32_t x, uint32_t count) { f.template operator()<float>({t.x + x, t.y, count, t.height}); });
  });
}

// A separable convolution: symmetric weights, first down the columns and then along the rows. With a step above 1 it
// also reduces: each pixel of the result stands for `step` × `step` pixels of the source, and the taps are centred on
// these. With a step of 1 it can be an unsharp mask of the given intensity.
struct BothWays {
  std::vector<float> weights;
  uint32_t step = 1;
  std::optional<float> unsharp{};
  uint32_t rowsAtOnce() const { return step == 1 ? kBankRowsAtOnce : kBankReducedRowsAtOnce; }
};
void weighBothWays(const Source&, const Destination&, const BothWays&);
RowMaking makingBothWays(BothWays);  // `step` must be 1

}  // namespace quarn

// Source and destination share one coordinate system.
struct QKBUnaryImageKernel::Job {
  quarn::Source source;
  quarn::Destination destination;
};
