// Every pixel reads a hundred others around it, so these first become small numbers with a margin.
#include <atomic>

#include "Quarn/Bank/BankRows.h"
#include "Quarn/Image.h"

using namespace quarn;

BW_CLASS_IMPLEMENT(QKBImageLensBlur, QKBUnaryImageKernel)

namespace {

// The part of a picture around a rectangle of that size, which moves.
template <class T>
class Texels {
 public:
  Texels(uint32_t reach, uint32_t width, uint32_t height)
      : above_(reach + 2),
        beside_((above_ + kBankSpare) & ~7u),
        stride_(width + 2 * beside_),
        memory_(Storage::make(uint64_t{stride_} * (height + 2 * above_) * 4 * sizeof(T))) {
    if (!memory_) throw std::bad_alloc();
  }
  // False when some are beyond such numbers.
  bool moveAround(const Destination& d, const Source& source) {
    Destination all = d;
    all.left = left_ = d.left - beside_, all.top = top_ = d.top - above_;
    all.texture.width += 2 * beside_, all.texture.height += 2 * above_;
    std::atomic<bool> fit = true;
    eachTile(all, kTileWidth, kTileHeight, [&](const Tile& tile) {
      const Rows row(tile.width, 1);
      for (int64_t y = tile.y; y < tile.bottom(); y++) {
        source.expect(tile.x, y + 2, tile.width);
        source.read(tile.x, y, tile.width, row[0]);
        if (!put(row[0], tile.width, at(tile.x, y))) fit = false;
      }
    });
    return fit;
  }
  uint32_t stride() const { return stride_; }
  T* at(int64_t x, int64_t y) const {
    return reinterpret_cast<T*>(memory_->bytes()) + 4 * ((y - top_) * stride_ + x - left_);
  }

 private:
  static bool put(const float* row, uint32_t count, int16_t* to) { return bankFunctions().toSteps(row, count, to); }
  static bool put(const float* row, uint32_t count, float* to) { return std::copy_n(row, 4 * count, to), true; }

  const uint32_t above_, beside_, stride_;
  const std::shared_ptr<Storage> memory_;
  int64_t left_ = 0, top_ = 0;
};

// False when the picture has brighter colours than such texels, and only a part is done.
template <class T, class Blur>
bool blur(const QKBUnaryImageKernel::Job& j, const QKBLens& lens, Blur f) {
  // Bands whose texels stay in the processor's caches.
  constexpr uint32_t kMostWidth = 4096, kMostHeight = 512;
  const qrn_texture& all = j.destination.texture;
  const uint32_t width = std::min(all.width, kMostWidth), height = std::min(all.height, kMostHeight);
  Texels<T> texels(static_cast<uint32_t>(std::ceil(lens.largest)), width, height);
  for (uint32_t top = 0; top < all.height; top += height)
    for (uint32_t left = 0; left < all.width; left += width) {
      const Destination band{partOf(all, {{left, top, 0}, {width, height, 1}}), j.destination.left + left,
                             j.destination.top + top, j.destination.coding};
      if (!texels.moveAround(band, j.source)) return false;
      eachTile(band, kRunLength, kTileHeight / 2, [&](const Tile& tile) {
        const Rows row(tile.width, 1);
        for (int64_t y = tile.y; y < tile.bottom(); y++) {
          j.source.read(tile.x, y, tile.width, row[0]);
          f(texels.at(tile.x, y), texels.stride(), lens, static_cast<float>(tile.x) + 0.5f,
            -static_cast<float>(y) - 0.5f, tile.width, row[0]);
          band.write(tile.x, y, tile.width, row[0]);
        }
      });
    }
  return true;
}

}  // namespace

Ref<QKBImageLensBlur> QKBImageLensBlur::withDevice(const Ref<QRNDevice>& device, const QKBLens& lens) {
  if (!device || !(lens.largest >= 0 && lens.largest <= kMostRadius)) return nullptr;
  auto k = make<QKBImageLensBlur>();
  k->lens_ = lens;
  return k;
}

QKBUnaryImageKernel::Work QKBImageLensBlur::work() const {
  return [lens = lens_](const Job& j) {
    const auto& f = bankFunctions();
    blur<int16_t>(j, lens, f.blurByLens) || blur<float>(j, lens, f.blurByLensFromFloats);
  };
}
