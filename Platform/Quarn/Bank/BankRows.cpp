/*
 * Supplies kernels with rows of pixels and computes separable convolutions from them. A Reader
 * clips its columns to the texture once, then loads or makes a row per call and fills what lies
 * beyond the edges. Weighing slides a window of such rows down the source and sums them in short
 * runs, first down, then across. weighBothWays() writes the results to a destination, while
 * makingBothWays() hands them row by row to another kernel. Both go from the top down, as the
 * window can't move back up.
 */
#include "Quarn/Bank/BankRows.h"

#include <bit>
#include <cstring>

#include "Basework/Process/ThreadLocal.h"
#include "Quarn/TextureFunctions.h"

namespace quarn {

const QuarnBankFunctions& bankFunctions() {
  return quarnProcessorLevel() == 4 ? kQuarnBankFunctionsV4 : kQuarnBankFunctionsV3;
}

bool isBytes(const qrn_texture& t) {
  return t.format == QRNPixelFormatRGBA8Unorm || t.format == QRNPixelFormatBGRA8Unorm || hasCurve(t, {});
}
bool hasCurve(const qrn_texture& t, QuarnBankCoding coding) {
  return coding.curved || t.format == QRNPixelFormatRGBA8Unorm_sRGB || t.format == QRNPixelFormatBGRA8Unorm_sRGB;
}

// The region is clamped to the texture, so one that begins beyond an edge gives a part of width or
// height 0.
qrn_texture partOf(const qrn_texture& whole, const QRNRegion& r) {
  const uint64_t x = std::min<uint64_t>(r.origin.x, whole.width), y = std::min<uint64_t>(r.origin.y, whole.height);
  qrn_texture part = whole;
  part.base +=
      static_cast<long>(y) * whole.row + x * QRNPixelFormatGetInfoForDevice(nullptr, whole.format).bytesPerPixel;
  part.width = static_cast<uint32_t>(std::min(r.size.width, whole.width - x));
  part.height = static_cast<uint32_t>(std::min(r.size.height, whole.height - y));
  return part;
}

void prefetch(const qrn_texture& t, int64_t x, int64_t y, uint32_t count) {
  if (y < 0 || y >= t.height) return;
  const int64_t pixel = QRNPixelFormatGetInfoForDevice(nullptr, t.format).bytesPerPixel;
  const int64_t end = std::min<int64_t>(x + count, t.width) * pixel;
  // One prefetch for every 64 bytes, from the first visible pixel on. If none is visible, `end`
  // isn't above the start and the loop doesn't run.
  for (int64_t i = std::max<int64_t>(x, 0) * pixel; i < end; i += 64) __builtin_prefetch(t.base + y * t.row + i, 0, 2);
}

// Multiplies negative colours by factorOf(alpha).
template <class F>
static void scaleBelowZero(float* row, uint32_t count, F factorOf) {
  using Pixel = float __attribute__((vector_size(16)));
  // Joins the bits of all values, so that the top bit is set if one of them has its sign bit set.
  // Rows without such values are left after this one cheap pass.
  uint32_t signs = 0;
  for (size_t i = 0; i < size_t{4} * count; i++) signs |= std::bit_cast<uint32_t>(row[i]);
  if (!(signs >> 31)) return;
  for (float* end = row + size_t{4} * count; row < end; row += 4) {
    const float alpha = row[3];
    if (alpha == 1) continue;
    Pixel p;
    std::memcpy(&p, row, sizeof p);
    p = p < 0 ? p * factorOf(alpha) : p;
    // The comparison above covers all four lanes, so a negative alpha would have been scaled too.
    p[3] = alpha;
    std::memcpy(row, &p, sizeof p);
  }
}
void straightenBelowZero(float* row, uint32_t count) {
  // At alpha 0.5, -0.25 becomes -0.5. An alpha of 0 or less keeps the colour, which avoids a
  // division by zero.
  scaleBelowZero(row, count, [](float alpha) { return alpha > 0 ? 1 / alpha : 1; });
}
void multiplyBelowZero(float* row, uint32_t count) {
  scaleBelowZero(row, count, [](float alpha) { return std::max(alpha, 0.f); });
}

template <class T>
Reader<T>::Reader(const Source& source, int64_t x, uint32_t count) : source_(source), x_(x), count_(count) {
  const int64_t width = source.texture.width;
  // own_ stays 0 here and in the next case, which makes shows() false for each row.
  if (!width || !source.texture.height || !count) return;
  x -= source.left;
  if (source.edgeMode == QKBImageEdgeModeZero && (x >= width || x + count <= 0)) return;
  // At least one column, the one at the edge, which is repeated beyond the texture.
  first_ = static_cast<uint32_t>(std::clamp<int64_t>(x, 0, width - 1));
  // For a texture 10 wide at left 0, x = -3 and count = 8 give first_ 0, own_ 5 and before_ 3.
  // With x = 12 and count = 4 they are 9, 1 and 0: the last column, then its repeats.
  own_ = static_cast<uint32_t>(std::clamp<int64_t>(x + count, 1, width)) - first_;
  before_ = static_cast<uint32_t>(std::clamp<int64_t>(-x, 0, count - 1));
  if (source.making) maker_ = source.making(*source.madeOf, source.left + first_, own_);
}

template <class T>
bool Reader<T>::shows(int64_t y) const {
  y -= source_.top;
  return own_ && (source_.edgeMode == QKBImageEdgeModeClamp || (y >= 0 && y < source_.texture.height));
}

template <class T>
void Reader<T>::operator()(int64_t y, T* out) const {
  if (!shows(y)) return void(std::fill_n(out, size_t{4} * count_, T{}));
  const qrn_texture& t = source_.texture;
  const bool clamps = source_.edgeMode == QKBImageEdgeModeClamp;
  // Changes y only in clamp mode, since shows() has turned away other rows outside the texture.
  y = std::clamp<int64_t>(y - source_.top, 0, t.height - 1);
  T* const own = out + size_t{4} * before_;
  // Makers only produce floats. comparesBytes() is false for sources that are made, which keeps
  // kernels that rely on it from reading them as bytes.
  if constexpr (std::is_same_v<T, float>)
    if (maker_) maker_(source_.top + y, own);
  if (!maker_) rowFunctions<T>().load(t, first_, static_cast<uint32_t>(y), own_, source_.coding, own);
  const auto repeat = [&](const T* edge, T* begin, T* end) {
    T pixel[4] = {};
    if (clamps) std::memcpy(pixel, edge, sizeof pixel);
    for (; begin < end; begin += 4) std::memcpy(begin, pixel, sizeof pixel);
  };
  // The pixels left of the texture come from its first own column, those to the right from the
  // last one. Without clamping they become 0.
  repeat(own, out, own);
  repeat(own + size_t{4} * (own_ - 1), own + size_t{4} * own_, out + size_t{4} * count_);
}
template class Reader<float>;
template class Reader<uint8_t>;

// Memory of destroyed `Rows`, kept for the thread's next ones. The last one is taken first: as rows are destroyed in
// reverse order, each row of the next tile then finds memory of its size.
template <class T>
struct Unused {
  std::vector<std::vector<T>> rows;
};
template <class T>
static std::vector<std::vector<T>>& unused() {
  return bwThreadLocal<Unused<T>>().rows;
}

// Row strides are odd multiples of this many bytes. 512 float pixels with their spare take 4 *
// (2048 + 192) = 8960 bytes or 140 lines, which are raised to 141.
constexpr size_t kLine = 64;

// An odd number of cache lines from row to row spreads a column over the whole cache.
template <class T>
Rows<T>::Rows(uint32_t width, uint32_t count)
    : stride_(((4 * (width * sizeof(T) + kBankSpare * sizeof(float)) + kLine - 1) / kLine | 1) * kLine / sizeof(T)) {
  if (auto& kept = unused<T>(); !kept.empty()) memory_ = std::move(kept.back()), kept.pop_back();
  // Memory that is already large enough keeps its old contents. The extra kLine elements leave
  // room to move the first row to a line boundary.
  if (const size_t size = stride_ * count + kLine; memory_.size() < size) memory_.resize(size);
  // The negated address modulo 64 is the distance in bytes to the next boundary: 48 bytes, or 12
  // floats, for an address that is 16 past one.
  first_ = memory_.data() + -reinterpret_cast<uintptr_t>(memory_.data()) % kLine / sizeof(T);
}
template <class T>
Rows<T>::~Rows() {
  // Larger blocks than 2 MiB are freed instead of being held by the thread.
  constexpr size_t kMostKept = 2 << 20;
  if (memory_.size() * sizeof(T) <= kMostKept) unused<T>().push_back(std::move(memory_));
}
template class Rows<float>;
template class Rows<uint8_t>;

bool comparesBytes(const Source& s, const Destination& d) {
  const auto areBytes = [](const qrn_texture& t, QuarnBankCoding coding) {
    return coding.gray ? t.format == QRNPixelFormatR8Unorm : isBytes(t);
  };
  // Stored bytes are compared and written as they are, so both ends must agree on the curve.
  return !s.making && areBytes(s.texture, s.coding) && areBytes(d.texture, d.coding) &&
         hasCurve(s.texture, s.coding) == hasCurve(d.texture, d.coding);
}

// Transparent pixels beyond an edge don't matter: they are 0 with or without the curve.
bool hasAlphaInCurve(const Source& s, const Tile& read) {
  const qrn_texture& t = s.texture;
  if (!hasCurve(t, s.coding) || s.coding.opaque || !t.width || !t.height) return false;
  // Positions beyond an edge map to the edge pixel, so the scan below stays within the texture
  // even if the tile reaches outside.
  const auto column = [&](int64_t x) { return std::clamp<int64_t>(x - s.left, 0, t.width - 1); };
  const auto row = [&](int64_t y) { return std::clamp<int64_t>(y - s.top, 0, t.height - 1); };
  const int64_t first = column(read.x);
  const auto count = static_cast<uint32_t>(column(read.x + read.width - 1) - first + 1);
  for (int64_t y = row(read.y); y <= row(read.bottom() - 1); y++)
    if (!bankFunctions().isOpaque(t.base + y * t.row + 4 * first, count)) return true;
  return false;
}

namespace {

// Computes separable weighted sums for a range of columns, a few rows at a time.
class Weighing {
 public:
  // The window reads left_ and the spans while it is being made, so before_ and left_ must be
  // declared ahead of it. `source` and `sums` are kept by reference and must outlive the object.
  Weighing(const Source& source, const BothWays& sums, int64_t x, uint32_t width)
      : source_(source),
        sums_(sums),
        left_(x * sums.step - before_),
        width_(width),
        window_(windowOver(source, left_, spanOf(width), spanOf(sums.rowsAtOnce()))),
        rows_(spanOf(kRunLength / sums.step), sums.rowsAtOnce()) {}

  // Computes the rows from y on, one run of pixels at a time. Each run is written to to(row, x), and then f(row, x,
  // count, pixels) is called.
  template <class To, class F>
  void eachRun(int64_t y, uint32_t rows, const To& to, const F& f) {
    const auto& bank = bankFunctions();
    const auto& [weights, step, unsharp] = sums_;
    const auto taps = static_cast<uint32_t>(weights.size());
    // `next` is the first row below the window, where the rows that the following batch adds
    // begin.
    const int64_t top = y * step - before_, next = top + spanOf(sums_.rowsAtOnce());
    float* const* in = window_.at(top);
    float* columns[kBankRowsAtOnce];
    for (uint32_t i = 0; i < sums_.rowsAtOnce(); i++) columns[i] = rows_[i];
    // A run has fewer pixels when reducing, 64 at a step of 2, so that it still covers about
    // kRunLength source pixels.
    for (uint32_t x = 0; x < width_; x += kRunLength / step) {
      const uint32_t count = std::min(kRunLength / step, width_ - x);
      // Always makes a full batch of rows, even if fewer are wanted at the end of a tile. It
      // covers the extra columns that the sums across need.
      bank.weighDown(in, x * step, taps, step, weights.data(), spanOf(count), columns);
      for (uint32_t i = 0; i < rows; i++) {
        // Spreads the prefetching of the next batch over the runs of this one, `step` source rows
        // for each row of results.
        for (uint32_t j = 0; j < step; j++) source_.expect(left_ + x * step, next + i * step + j, spanOf(count));
        float* const out = to(i, x);
        bank.weighAcross(columns[i], taps, step, weights.data(), count, out);
        // Skipping before_ rows and columns gives the source pixel at the centre of the taps, for
        // a step of 1.
        if (unsharp) bank.unsharp(in[i + before_] + 4 * (x + before_), *unsharp, count, out);
        f(i, x, count, out);
      }
    }
  }

 private:
  uint32_t spanOf(uint32_t count) const {  // returns the number of source pixels for `count` pixels
    // For 4 pixels at a step of 2 with 10 taps, this is 3 * 2 + 10 = 16.
    return (count - 1) * sums_.step + static_cast<uint32_t>(sums_.weights.size());
  }

  const Source& source_;
  const BothWays& sums_;
  // The taps that lie before a pixel's own block: 2 for 5 taps at a step of 1, and 4 for 10 taps
  // at a step of 2.
  const int64_t before_ = (static_cast<int64_t>(sums_.weights.size()) - sums_.step) / 2, left_;
  const uint32_t width_;
  decltype(windowOver(source_, 0, 0, 0)) window_;
  const Rows<> rows_;
};

}  // namespace

void weighBothWays(const Source& source, const Destination& destination, const BothWays& sums) {
  // Rounded down to whole batches: 128 rows for a step of 1, 84 for 2 and 48 for 4.
  const uint32_t rows = sums.rowsAtOnce(), height = kTileHeight * 2 / (sums.step + 1) / rows * rows;
  // The tiles are wide, because memory is faster with long rows.
  eachTile(destination, 2 * kTileWidth / sums.step, height, [&](const Tile& tile) {
    // Each tile has its own window, since tiles run on several cores at once.
    Weighing weighing(source, sums, tile.x, tile.width);
    const Rows<> run(kRunLength, 1);
    for (int64_t y = tile.y; y < tile.bottom(); y += rows)
      weighing.eachRun(
          y, static_cast<uint32_t>(std::min<int64_t>(rows, tile.bottom() - y)),
          [&](uint32_t, uint32_t) { return run[0]; },
          [&](uint32_t i, uint32_t x, uint32_t count, const float* pixels) {
            destination.write(tile.x + x, y + i, count, pixels);
          });
  });
}

RowMaking makingBothWays(BothWays sums) {
  return [sums = std::move(sums)](const Source& source, int64_t x, uint32_t width) -> RowMaker {
    struct Made {
      Weighing weighing;
      Rows<> rows;
      // So far up that the first row asked for triggers a batch.
      int64_t top = INT64_MIN / 2;
    };
    // Copies of the returned maker share this state. It refers to `source` and to the `sums` held
    // by the outer lambda, so both must outlive the maker.
    const std::shared_ptr<Made> made(new Made{{source, sums, x, width}, {width, kBankRowsAtOnce}});
    // Row 0 makes rows 0 to 7, the next seven calls only copy, and row 8 starts a new batch. Rows
    // may be skipped, but y must never fall below `top`.
    return [=](int64_t y, float* row) {
      if (y >= made->top + kBankRowsAtOnce)
        made->weighing.eachRun(
            made->top = y, kBankRowsAtOnce,
            [&](uint32_t i, uint32_t first) { return made->rows[i] + size_t{4} * first; }, [](auto...) {});
      std::copy_n(made->rows[static_cast<size_t>(y - made->top)], size_t{4} * width, row);
    };
  };
}

}  // namespace quarn
