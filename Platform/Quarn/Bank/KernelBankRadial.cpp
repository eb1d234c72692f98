// Radial blur. The samples at one fraction of the way from the centre to each pixel are a copy of the image, scaled
// about the centre. The copies are added up tile by tile.
#include <cmath>

#include "Quarn/Bank/BankRows.h"
#include "Quarn/Image.h"

using namespace quarn;

BW_CLASS_IMPLEMENT(QKBImageRadialMean, QKBUnaryImageKernel)

namespace {

// The source with linear colours: as each copy reads every pixel once, all are decoded beforehand. The margin has the
// colours beyond the edges.
struct Decoded {
  static constexpr uint32_t kMargin = 2;
  Destination pixels;
  std::shared_ptr<Storage> memory;

  explicit Decoded(const Source& s) : pixels{s.texture, s.left - kMargin, s.top - kMargin} {
    qrn_texture& t = pixels.texture;
    const bool halves = isBytes(t) || t.format == QRNPixelFormatRGBA16Float;
    t.format = halves ? QRNPixelFormatRGBA16Float : QRNPixelFormatRGBA32Float;
    t.width += 2 * kMargin, t.height += 2 * kMargin, t.row = long{t.width} * (halves ? 8 : 16);
    memory = Storage::make(static_cast<uint64_t>(t.row) * t.height);
    if (!memory) throw std::bad_alloc();
    t.base = memory->bytes();
    eachTile(pixels, kTileWidth, kTileHeight, [&](const Tile& tile) {
      const Rows row(tile.width, 1);
      for (int64_t y = tile.y; y < tile.bottom(); y++) {
        s.read(tile.x, y, tile.width, row[0]);
        pixels.write(tile.x, y, tile.width, row[0]);
      }
    });
  }
};

// Maps pixels to positions in the source along one axis: `part` of the way from the centre to the pixel.
struct Axis {
  double center, part;
  double operator()(int64_t p) const { return center + (static_cast<double>(p) + 0.5 - center) * part - 0.5; }
};

void addCopy(const Destination& source, const Axis& columns, const Axis& rows, float weight, const Tile& tile,
             const Rows<>& sums) {
  std::vector<QuarnBankLine> lines;
  for (int64_t y = tile.y; y < tile.bottom(); y++) {
    const uint32_t last = source.texture.height - Decoded::kMargin;
    const double row = std::clamp<double>(rows(y) - static_cast<double>(source.top), 0, last), upper = std::floor(row);
    const auto down = static_cast<float>(row - upper);
    lines.push_back({static_cast<uint32_t>(upper), {weight * (1 - down), weight * down}});
  }
  const double first = columns(tile.x) - static_cast<double>(source.left);
  bankFunctions().addReduced(source.texture, lines.data(), tile.height, first, columns.part, tile.width, sums[0],
                             static_cast<size_t>(sums[1] - sums[0]));
}

}  // namespace

Ref<QKBImageRadialMean> QKBImageRadialMean::withDevice(const Ref<QRNDevice>& device, double centerX, double centerY,
                                                       std::vector<double> parts) {
  const auto fits = [](double part) { return part >= 0 && std::isfinite(part); };
  if (!device || !std::isfinite(centerX) || !std::isfinite(centerY) || parts.empty() ||
      !std::ranges::all_of(parts, fits))
    return nullptr;
  auto k = make<QKBImageRadialMean>();
  k->centerX_ = centerX, k->centerY_ = centerY, k->parts_ = std::move(parts);
  return k;
}

QKBUnaryImageKernel::Work QKBImageRadialMean::work() const {
  return [x = centerX_, y = centerY_, parts = parts_](const Job& j) {
    const Decoded source(j.source);
    const float weight = 1 / static_cast<float>(parts.size());
    constexpr uint32_t kHeight = 16;  // the sums of so many rows stay in the caches
    eachTile(j.destination, kRunLength, kHeight, [&](const Tile& tile) {
      const Rows sums(tile.width, tile.height);
      for (uint32_t i = 0; i < tile.height; i++) std::fill_n(sums[i], size_t{4} * tile.width, 0.f);
      for (const double part : parts) addCopy(source.pixels, {x, part}, {y, part}, weight, tile, sums);
      for (uint32_t i = 0; i < tile.height; i++) j.destination.write(tile.x, tile.y + i, tile.width, sums[i]);
    });
  };
}
