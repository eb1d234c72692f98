#include "Quarn/Bank/BankRows.h"

#include <cstring>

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
  for (int64_t i = std::max<int64_t>(x, 0) * pixel; i < end; i += 64) __builtin_prefetch(t.base + y * t.row + i, 0, 2);
}

template <class T>
void Source::read(int64_t x, int64_t y, uint32_t count, T* out) const {
  x -= left, y -= top;
  const bool clamps = edgeMode == QKBImageEdgeModeClamp;
  if (!texture.width || !texture.height || (!clamps && (y < 0 || y >= texture.height)))
    return void(std::fill_n(out, size_t{4} * count, T{}));
  const auto load = [&, row = std::clamp<int64_t>(y, 0, texture.height - 1)](int64_t from, int64_t n, T* to) {
    rowFunctions<T>().load(texture, static_cast<uint32_t>(from), static_cast<uint32_t>(row), static_cast<uint32_t>(n),
                           coding, to);
  };
  const auto repeat = [&](int64_t edge, int64_t begin, int64_t end) {
    T pixel[4] = {};
    if (clamps && begin < end) load(edge, 1, pixel);
    for (int64_t i = begin; i < end; i++) std::memcpy(out + 4 * i, pixel, sizeof pixel);
  };
  // The part of the row that the texture has.
  const int64_t begin = std::clamp<int64_t>(-x, 0, count), end = std::clamp<int64_t>(texture.width - x, begin, count);
  repeat(0, 0, begin);
  if (begin < end) load(x + begin, end - begin, out + 4 * begin);
  repeat(texture.width - 1, end, count);
}
template void Source::read(int64_t, int64_t, uint32_t, float*) const;
template void Source::read(int64_t, int64_t, uint32_t, uint8_t*) const;

// Rows go in the opposite order to that in which they came, so each tile finds the sizes that the one before left.
template <class T>
static std::vector<std::vector<T>>& unused() {
  static thread_local std::vector<std::vector<T>> rows;
  return rows;
}

constexpr size_t kLine = 64;

// An odd number of cache lines from row to row spreads a column over the whole cache.
template <class T>
Rows<T>::Rows(uint32_t width, uint32_t count)
    : stride_(((4 * (width * sizeof(T) + kBankSpare * sizeof(float)) + kLine - 1) / kLine | 1) * kLine / sizeof(T)) {
  if (auto& kept = unused<T>(); !kept.empty()) memory_ = std::move(kept.back()), kept.pop_back();
  if (const size_t size = stride_ * count + kLine; memory_.size() < size) memory_.resize(size);
  first_ = memory_.data() + -reinterpret_cast<uintptr_t>(memory_.data()) % kLine / sizeof(T);
}
template <class T>
Rows<T>::~Rows() {
  constexpr size_t kMostKept = 2 << 20;
  if (memory_.size() * sizeof(T) <= kMostKept) unused<T>().push_back(std::move(memory_));
}
template class Rows<float>;
template class Rows<uint8_t>;

bool comparesBytes(const Source& s, const Destination& d) {
  return isBytes(s.texture) && isBytes(d.texture) && hasCurve(s.texture, s.coding) == hasCurve(d.texture, d.coding);
}

// The clear pixels beyond an edge have no colour, with or without a curve.
bool hasAlphaInCurve(const Source& s, const Tile& read) {
  const qrn_texture& t = s.texture;
  if (!hasCurve(t, s.coding) || s.coding.opaque || !t.width || !t.height) return false;
  const auto column = [&](int64_t x) { return std::clamp<int64_t>(x - s.left, 0, t.width - 1); };
  const auto row = [&](int64_t y) { return std::clamp<int64_t>(y - s.top, 0, t.height - 1); };
  const int64_t first = column(read.x);
  const auto count = static_cast<uint32_t>(column(read.x + read.width - 1) - first + 1);
  for (int64_t y = row(read.y); y <= row(read.bottom() - 1); y++)
    if (!bankFunctions().isOpaque(t.base + y * t.row + 4 * first, count)) return true;
  return false;
}

void weighBothWays(const Source& source, const Destination& destination, const std::vector<float>& weights,
                   uint32_t step, std::optional<float> unsharp) {
  const auto& f = bankFunctions();
  const auto taps = static_cast<uint32_t>(weights.size());
  const int64_t before = (taps - step) / 2;
  // The longer its rows, the better memory keeps up.
  eachTile(destination, 2 * kTileWidth / step, kTileHeight * 2 / (step + 1), [&](const Tile& tile) {
    const auto widthFor = [&](uint32_t count) { return (count - 1) * step + taps; };
    const int64_t left = tile.x * step - before;
    auto window = windowOver(source, left, widthFor(tile.width), widthFor(kBankRowsAtOnce));
    const Rows rows(widthFor(kRunLength / step), kBankRowsAtOnce + 1);
    float *columnSums[kBankRowsAtOnce], *out = rows[kBankRowsAtOnce];
    for (uint32_t i = 0; i < kBankRowsAtOnce; i++) columnSums[i] = rows[i];
    for (int64_t y = tile.y; y < tile.bottom(); y += kBankRowsAtOnce) {
      const int64_t top = y * step - before, next = top + widthFor(kBankRowsAtOnce);
      float* const* in = window.at(top);
      tile.eachRun(kRunLength / step, [&](uint32_t x, uint32_t count) {
        f.weighDown(in, x * step, taps, step, weights.data(), widthFor(count), columnSums);
        for (uint32_t i = 0; i < kBankRowsAtOnce && y + i < tile.bottom(); i++) {
          for (uint32_t j = 0; j < step; j++) source.expect(left + x * step, next + i * step + j, widthFor(count));
          f.weighAcross(columnSums[i], taps, step, weights.data(), count, out);
          if (unsharp) f.unsharp(in[i + before] + 4 * (x + before), *unsharp, count, out);
          destination.write(tile.x + x, y + i, count, out);
        }
      });
    }
  });
}

}  // namespace quarn
