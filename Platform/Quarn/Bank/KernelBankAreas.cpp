// Sums, minima and maxima over a rectangle around each pixel, at a cost that hardly grows with its size.
#include "Quarn/Bank/BankRows.h"

using namespace quarn;
using Join = QuarnBankJoin;

BW_CLASS_IMPLEMENT(QKBAreaKernel, QKBUnaryImageKernel)
BW_CLASS_IMPLEMENT(QKBImageBox, QKBAreaKernel)
BW_CLASS_IMPLEMENT(QKBImageAreaMax, QKBAreaKernel)
BW_CLASS_IMPLEMENT(QKBImageAreaMin, QKBAreaKernel)

namespace {

// Joins `size` consecutive pixels of a row, from each pixel on, and multiplies the result by a weight. Rows of partial
// results hold the join of 4, 16, 64… pixels from each pixel on; a few taps of these make up any size.
template <class T>
class JoinAcross {
 public:
  JoinAcross(Join how, uint32_t size, float weight, uint32_t count)
      : how_(how), size_(size), count_(count), levels_(levelsFor(size)), rows_(count + size - 1, levels_) {
    for (uint32_t level = levels_, taken = 0; level-- > 0;)
      for (; taken + reachOf(level) <= size; taken += reachOf(level)) taps_.push_back(rows_[level] + size_t{4} * taken);
    weights_.assign(taps_.size(), weight);
  }
  T* in() const { return rows_[0]; }
  void operator()(T* out) const {
    const auto& f = rowFunctions<T>();
    for (uint32_t level = 1; level < levels_; level++) {
      constexpr float kOnes[] = {1, 1, 1, 1};
      const T* four[4];
      for (size_t i = 0; i < 4; i++) four[i] = rows_[level - 1] + 4 * i * reachOf(level - 1);
      f.joinMany(how_, four, kOnes, 4, count_ + size_ - reachOf(level), rows_[level]);
    }
    f.joinMany(how_, taps_.data(), weights_.data(), static_cast<uint32_t>(taps_.size()), count_, out);
  }

 private:
  static uint32_t reachOf(uint32_t level) { return 1u << 2 * level; }
  static uint32_t levelsFor(uint32_t size) { return size < 8 ? 1 : 1 + levelsFor(size / 4); }

  const Join how_;
  const uint32_t size_, count_, levels_;
  const Rows<T> rows_;
  std::vector<const T*> taps_;
  std::vector<float> weights_;
};

// The van Herk algorithm: rows are taken in blocks as high as the rectangle, which then always covers the end of one
// block and the start of the next. Running joins of both ends take two joins for each row, and a third makes the
// result. Unlike with a running sum, nothing is subtracted, so rounding errors and infinities don't spread to later
// rows.
template <class T>
void fillTile(Join how, uint32_t width, uint32_t height, const QKBUnaryImageKernel::Job& j, const Tile& tile) {
  const auto& f = rowFunctions<T>();
  const JoinAcross<T> across(how, width, 1 / (static_cast<float>(width) * static_cast<float>(height)), tile.width);
  const Reader<T> read(j.source, tile.x - width / 2, tile.width + width - 1);
  const auto makeRow = [&](int64_t y, T* row) {
    read.ahead(y, across.in());
    if (how == Join::Minimum) straightenBelowZero(across.in(), tile.width + width - 1);
    across(row);
  };
  const Rows<T> block(tile.width, height), rows(tile.width, 2);
  T *start = rows[0], *out = rows[1];
  for (uint32_t i = 0; i < height; i++) makeRow(tile.y - height / 2 + i, block[i]);
  for (int64_t y = tile.y; y < tile.bottom(); y++) {
    const auto i = static_cast<uint32_t>((y - tile.y) % height);
    // The next block overwrites the rows that are no longer needed.
    if (y > tile.y) makeRow(y - height / 2 + height - 1, block[(i + height - 1) % height]);
    if (i == 0) {
      for (uint32_t k = height - 1; k-- > 0;) f.join(how, block[k], block[k + 1], tile.width, block[k]);
    } else {
      if (i > 1) f.join(how, i > 2 ? start : block[0], block[i - 1], tile.width, start);
      f.join(how, block[i], i > 1 ? start : block[0], tile.width, out);
    }
    T* const result = i ? out : block[0];
    if (how == Join::Minimum) multiplyBelowZero(result, tile.width);
    j.destination.write(tile.x, y, tile.width, result);
  }
}

void joinAround(Join how, uint32_t width, uint32_t height, const QKBUnaryImageKernel::Job& j) {
  constexpr uint32_t kPixelsInCache = 1 << 14;
  const uint32_t tileWidth = std::clamp(kPixelsInCache / height & ~31u, 32u, std::max(kTileWidth, 4 * width));
  const uint32_t tileHeight = std::max(9 * height, kTileHeight);
  const auto fill = [&]<class T = float>(const Tile& tile) { fillTile<T>(how, width, height, j, tile); };
  if (how == Join::Sum) return eachTile(j.destination, tileWidth, tileHeight, fill);
  eachTileToCompare(j.source, j.destination, tileWidth, tileHeight, width / 2, height / 2, fill);
}

}  // namespace

template <class Kernel>
Ref<Kernel> QKBAreaKernel::made(const Ref<QRNDevice>& device, uint64_t width, uint64_t height) {
  if (!device || !width || !height || width > kMostSize || height > kMostSize) return nullptr;
  auto k = make<Kernel>();
  k->width_ = static_cast<uint32_t>(width), k->height_ = static_cast<uint32_t>(height);
  return k;
}

Ref<QKBImageBox> QKBImageBox::withDevice(const Ref<QRNDevice>& device, uint64_t width, uint64_t height) {
  return made<QKBImageBox>(device, width, height);
}
QKBUnaryImageKernel::Work QKBImageBox::work() const {
  return [w = width_, h = height_](const Job& j) {
    if (w != h || w % 2 == 0 || w > kBankMostTaps) return joinAround(Join::Sum, w, h, j);
    weighBothWays(j.source, j.destination, {std::vector(w, 1 / static_cast<float>(w))});
  };
}

Ref<QKBImageAreaMax> QKBImageAreaMax::withDevice(const Ref<QRNDevice>& device, uint64_t width, uint64_t height) {
  return made<QKBImageAreaMax>(device, width, height);
}
QKBUnaryImageKernel::Work QKBImageAreaMax::work() const {
  return [w = width_, h = height_](const Job& j) { joinAround(Join::Maximum, w, h, j); };
}

Ref<QKBImageAreaMin> QKBImageAreaMin::withDevice(const Ref<QRNDevice>& device, uint64_t width, uint64_t height) {
  return made<QKBImageAreaMin>(device, width, height);
}
QKBUnaryImageKernel::Work QKBImageAreaMin::work() const {
  return [w = width_, h = height_](const Job& j) { joinAround(Join::Minimum, w, h, j); };
}
