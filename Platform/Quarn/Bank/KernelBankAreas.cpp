// Sums, minima and maxima over a rectangle around each pixel, at a cost that hardly grows with its size.
#include "Quarn/Bank/BankRows.h"

using namespace quarn;
using Join = QuarnBankFunctions::Join;

BW_CLASS_IMPLEMENT(QKBAreaKernel, QKBUnaryImageKernel)
BW_CLASS_IMPLEMENT(QKBImageBox, QKBAreaKernel)
BW_CLASS_IMPLEMENT(QKBImageAreaMax, QKBAreaKernel)
BW_CLASS_IMPLEMENT(QKBImageAreaMin, QKBAreaKernel)

namespace {

// out[x] becomes the join of `size` pixels from x on, in as many steps as the size has digits: each pixel of the row
// comes to stand for 2, 4, 8… of them.
void joinAcross(Join how, float* row, uint32_t size, uint32_t count, float* out) {
  const auto& f = bankFunctions();
  const float* joined = nullptr;
  for (uint32_t reach = 1, taken = 0;; reach *= 2) {
    if (size & reach) {
      const float* part = row + size_t{4} * taken;
      joined ? f.join(how, out, part, count, out) : void(joined = std::copy_n(part, size_t{4} * count, out));
      if ((taken += reach) == size) return;
    }
    f.join(how, row, row + size_t{4} * reach, count + size - 2 * reach, row);
  }
}

// Rows are taken in blocks as high as the rectangle, which then always covers the end of one block and the start of the
// next: two joins for each row make those, and a third the result. Nothing is ever subtracted, so that no rounding and
// no infinity is carried on.
void joinAround(Join how, uint32_t width, uint32_t height, const QKBUnaryImageKernel::Job& j) {
  const auto& f = bankFunctions();
  const float scale = how == Join::Sum ? 1 / (static_cast<float>(width) * static_cast<float>(height)) : 1;
  constexpr uint32_t kPixelsInCache = 1 << 15;
  const uint32_t tileWidth = std::clamp(kPixelsInCache / (2 * height) & ~31u, 32u, std::max(kTileWidth, 4 * width));
  eachTile(j.destination, tileWidth, height * std::max(8u, kTileHeight / height), [&](const Tile& tile) {
    const Rows wide(tile.width + width - 1, 1), rows(tile.width, 2);
    float *start = rows[0], *out = rows[1];
    Window window(tile.width, 2 * height - 1, [&](int64_t y, float* row) {
      if (y - (height - 1 - height / 2) >= tile.bottom()) return;
      j.source.expect(tile.x, y + kBankRowsAtOnce, tile.width);
      j.source.read(tile.x - width / 2, y, tile.width + width - 1, width > 1 ? wide[0] : row);
      if (width > 1) joinAcross(how, wide[0], width, tile.width, row);
    });
    for (int64_t y = tile.y; y < tile.bottom(); y += height) {
      float* const* block = window.at(y - height / 2);
      for (uint32_t i = height - 1; i-- > 0;) f.join(how, block[i], block[i + 1], tile.width, block[i]);
      const float* below = nullptr;
      for (uint32_t i = 0; i < height && y + i < tile.bottom(); i++) {
        if (i > 1) f.join(how, below, block[height + i - 1], tile.width, start);
        if (i > 0) f.join(how, block[i], below = i > 1 ? start : block[height], tile.width, block[i]);
        if (scale != 1) f.weigh(block + i, 0, 1, 1, &scale, 0, tile.width, out);
        j.destination.write(tile.x, y + i, tile.width, scale != 1 ? out : block[i]);
      }
    }
  });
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
    weighBothWays(j.source, j.destination, std::vector(w, 1 / static_cast<float>(w)), 1);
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
