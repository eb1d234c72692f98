// All passes go over a tile together. Each needs a margin around what the next one needs.
#include "Quarn/Bank/BankRows.h"

using namespace quarn;

// Smooths a map held in the first component of an image. For each tile it reads the tile and a
// margin of kReach pixels per pass, runs all passes on planes of single numbers and writes the
// result with 0, 0 and 1 as the other components. `own` keeps the source's values for all passes,
// while `now` is replaced by each. Tiles share only the source, so neighbours compute their common
// margins twice.
BW_CLASS_IMPLEMENT(QKBImageMapSmoothing, QKBUnaryImageKernel)

namespace {

constexpr uint32_t kReach = QKBSmoothing::kReach;

// Numbers in rows. What lies beyond the picture is what its edge has.
struct Plane {
  uint32_t width, height;
  std::vector<float*> rows;

  // Planes lie one after the other in `memory`. Only pointers are kept, so the memory must outlive
  // the plane.
  Plane(const Rows<>& memory, uint32_t index, uint32_t width, uint32_t height) : width(width), height(height) {
    for (size_t y = 0; y < height; y++) rows.push_back(memory[index * height + y]);
  }
  // left, right, top and bottom: of the picture, as far as it is within the margin.
  void repeatEdges(uint32_t margin, uint32_t left, uint32_t right, uint32_t top, uint32_t bottom) const {
    // The sides come first: the rows copied below then include the filled ends, which gives the
    // corners their values.
    for (uint32_t y = top; y < bottom; y++) {
      std::fill(rows[y] + margin, rows[y] + left, rows[y][left]);
      std::fill(rows[y] + right, rows[y] + width - margin, rows[y][right - 1]);
    }
    for (uint32_t y = margin; y < top; y++) std::copy_n(rows[top], width, rows[y]);
    for (uint32_t y = bottom; y < height - margin; y++) std::copy_n(rows[bottom - 1], width, rows[y]);
  }
};

}  // namespace

Ref<QKBImageMapSmoothing> QKBImageMapSmoothing::withDevice(const Ref<QRNDevice>& device,
                                                           const QKBSmoothing& smoothing) {
  if (!device || smoothing.passes > kMostPasses) return nullptr;
  auto k = make<QKBImageMapSmoothing>();
  k->smoothing_ = smoothing;
  return k;
}

QKBUnaryImageKernel::Work QKBImageMapSmoothing::work() const {
  return [smoothing = smoothing_](const Job& j) {
    const auto& f = bankFunctions();
    const uint32_t most = kReach * smoothing.passes;
    eachTile(j.destination, kTileWidth / 2, kTileHeight / 2, [&](const Tile& tile) {
      const uint32_t width = tile.width + 2 * most, height = tile.height + 2 * most;
      const int64_t x = tile.x - most, y = tile.y - most;
      // Rows has four floats per pixel, so width / 4 + 1 pixels have room for `width` single
      // numbers.
      const Rows memory(width / 4 + 1, 4 * height), pixels(width, 1);
      const Plane own(memory, 0, width, height), now(memory, 1, width, height), squares(memory, 2, width, height),
          least(memory, 3, width, height);
      for (uint32_t row = 0; row < height; row++) {
        j.source.expect(x, y + row + 2, width);
        j.source.read(x, y + row, width, pixels[0]);
        for (size_t i = 0; i < width; i++) own.rows[row][i] = now.rows[row][i] = pixels[0][4 * i];
      }
      // The computed area shrinks by kReach on each side per pass. With two passes, the second
      // leaves out 2 * kReach and so covers just the tile.
      for (uint32_t margin = kReach; margin <= most; margin += kReach) {
        const uint32_t count = width - 2 * margin;
        // All rows are measured before the next loop overwrites `now`, which is the input here.
        // The range is kReach rows longer at both ends, as replaceLarge gets rows from row -
        // kReach on.
        for (uint32_t row = margin - kReach; row < height - margin + kReach; row++)
          f.meanSquares(now.rows[row] + margin, count, squares.rows[row] + margin, least.rows[row] + margin);
        for (uint32_t row = margin; row < height - margin; row++)
          f.replaceLarge(&squares.rows[row - kReach], &least.rows[row - kReach], own.rows[row], margin, smoothing,
                         count, now.rows[row]);
        // An edge of the picture outside the area of this pass moves to the area's limit, so
        // nothing is filled on that side.
        const auto within = [&](int64_t edge, uint32_t size) {
          return static_cast<uint32_t>(std::clamp<int64_t>(edge, margin, size - margin));
        };
        const qrn_texture& t = j.source.texture;
        now.repeatEdges(margin, within(j.source.left - x, width), within(j.source.left + t.width - x, width),
                        within(j.source.top - y, height), within(j.source.top + t.height - y, height));
      }
      for (uint32_t row = 0; row < tile.height; row++) {
        for (size_t i = 0; i < tile.width; i++) {
          float* const pixel = pixels[0] + 4 * i;
          pixel[0] = now.rows[most + row][most + i], pixel[1] = pixel[2] = 0, pixel[3] = 1;
        }
        j.destination.write(tile.x, tile.y + row, tile.width, pixels[0]);
      }
    });
  };
}
