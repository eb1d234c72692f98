// How the kernel bank goes over pictures: tile by tile on all cores, and within a tile row by row from the top, with
// the few rows that are needed at a time kept near the processor.
#pragma once
#include <algorithm>
#include <optional>
#include <vector>

#include "Quarn/Bank/BankFunctions.h"
#include "Quarn/KernelBank.h"
#include "Work/ForEach.h"
#include "Work/Limits.h"

namespace quarn {

const QuarnBankFunctions& bankFunctions();  // those of this processor

template <class T>
const QuarnBankRowFunctions<T>& rowFunctions() {
  if constexpr (sizeof(T) == 1)
    return bankFunctions().bytes;
  else
    return bankFunctions();
}

bool isBytes(const qrn_texture&);                    // four to a pixel
bool hasCurve(const qrn_texture&, QuarnBankCoding);  // by its format or by the coding

// The part of a texture that the region has, as a texture.
qrn_texture partOf(const qrn_texture&, const QRNRegion&);

// Has the pixels fetched, as far as there are such. Memory is kept busy while the processor computes when each short
// run of work does so for one that comes soon.
void prefetch(const qrn_texture&, int64_t x, int64_t y, uint32_t count);

// A picture without end: beyond the texture's edges stand zeroes, or what the edge has.
struct Source {
  qrn_texture texture;
  QKBImageEdgeMode edgeMode = QKBImageEdgeModeClamp;
  QuarnBankCoding coding{};
  int64_t left = 0, top = 0;  // where the texture's first pixel is
  // Where a kernel makes the pixels of those of another source, the texture has only its size.
  RowMaking making;
  std::shared_ptr<Source> madeOf;

  template <class T>
  void read(int64_t x, int64_t y, uint32_t count, T* out) const;  // a Reader is for more than one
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
  bool shows(int64_t y) const;           // anything there; else all is clear
  void ahead(int64_t y, T* out) const {  // has a later row fetched meanwhile
    source_.expect(x_, y + 2, count_);
    (*this)(y, out);
  }

 private:
  const Source& source_;
  const int64_t x_;
  const uint32_t count_;
  // The columns that the texture has, and how many come before them.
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

// Rows, each at the start of a line of the cache, with the room that the bank's loops want. They hold nothing of use at
// first. The memory stays with the thread for the next rows that are made.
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

// For the least of colours. Wide ones have parts below 0, and those of a clear pixel would be more. So they are
// compared as opaque pixels have them, and multiplied by the least alpha at the end. Bytes have none.
void straightenBelowZero(float* row, uint32_t count);
void multiplyBelowZero(float* row, uint32_t count);
inline void straightenBelowZero(uint8_t*, uint32_t) {}
inline void multiplyBelowZero(uint8_t*, uint32_t) {}

// Some rows that follow one another, moving down. fill(y, row) makes each when it comes into sight.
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
// Over `width` columns of a source, from x on.
template <class T = float>
auto windowOver(const Source& source, int64_t x, uint32_t width, uint32_t height) {
  return windowOf<T>(width, height, Reader<T>(source, x, width));
}

struct Tile {
  int64_t x, y;
  uint32_t width, height;
  int64_t bottom() const { return y + height; }
  // Calls f(first, count) for the runs of a row. What passes from one step to the next then stays in the nearest cache.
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
  // Small pictures too have work for all, at the price of more rows that two tiles read.
  height = std::clamp(columns * d.texture.height / (8 * cores) & ~7u, (height + 3) / 4, height);
  work::forEach(size_t{columns} * ((d.texture.height + height - 1) / height), cores, [&](size_t i) {
    const uint32_t x = static_cast<uint32_t>(i % columns) * width, y = static_cast<uint32_t>(i / columns) * height;
    f(Tile{d.left + x, d.top + y, std::min(width, d.texture.width - x), std::min(height, d.texture.height - y)});
  });
}
// For work that looks only a few rows ahead.
inline constexpr uint32_t kTileWidth = 512, kTileHeight = 128, kRunLength = 128;

// Whether a kernel that only compares may do so with the bytes as they are stored. A curve keeps their order, as long
// as no alpha stands in its way.
bool comparesBytes(const Source&, const Destination&);
bool hasAlphaInCurve(const Source&, const Tile& read);

// For such kernels, which look so far beyond a pixel: calls f<T>(tile) as eachTile does, with the type of its rows.
// Tiles of bytes are wider.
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

// Weighted sums down the columns and then along the rows, with the same weights. Each pixel of the result stands for
// `step` by `step` pixels of the source, and the taps lie evenly around their middle. With a step of 1 the sums may
// serve as an unsharp mask of that intensity.
struct BothWays {
  std::vector<float> weights;
  uint32_t step = 1;
  std::optional<float> unsharp{};
  uint32_t rowsAtOnce() const { return step == 1 ? kBankRowsAtOnce : kBankReducedRowsAtOnce; }
};
void weighBothWays(const Source&, const Destination&, const BothWays&);
RowMaking makingBothWays(BothWays);  // with a step of 1

}  // namespace quarn

// Source and destination count their pixels alike.
struct QKBUnaryImageKernel::Job {
  quarn::Source source;
  quarn::Destination destination;
};
