// The Canny edge detector. Its steps move down a tile together, and each reads three rows of the step before it.
#include <deque>
#include <functional>

#include "Quarn/Bank/BankRows.h"

using namespace quarn;

// Finds edges by a chain of windows: split source rows, gradients, ridges, and then the passes
// that continue edges. Asking the last window for a row makes it fetch what it needs from the one
// before, back to the source, so no step stores a whole tile.
BW_CLASS_IMPLEMENT(QKBImageCannyEdges, QKBUnaryImageKernel)

Ref<QKBImageCannyEdges> QKBImageCannyEdges::withDevice(const Ref<QRNDevice>& device, float low, float high,
                                                       uint32_t passes, bool perceptual) {
  if (!device || passes > kMostPasses) return nullptr;
  auto k = make<QKBImageCannyEdges>();
  k->low_ = low, k->high_ = high, k->passes_ = passes, k->perceptual_ = perceptual;
  return k;
}

QKBUnaryImageKernel::Work QKBImageCannyEdges::work() const {
  return [low = low_, high = high_, passes = passes_, perceptual = perceptual_](const Job& j) {
    const auto& f = bankFunctions();
    // Must equal the passes + 2 steps after the first, so that the last row begins at tile.x. With
    // 1 pass and a tile of 64 pixels, the rows have 70, 68, 66 and 64 pixels.
    const uint32_t reach = reachForPasses(passes);
    eachTile(j.destination, kTileWidth, 2 * kTileHeight, [&](const Tile& tile) {
      const uint32_t widest = tile.width + 2 * reach, stride = (widest + 31) & ~15u;
      const Rows pixels(widest, 1);
      using Step = std::function<void(int64_t y, float* row)>;
      // Each step keeps a reference to the one before. A deque leaves its elements in place as it
      // grows; a vector would move them.
      std::deque<Window<float, Step>> steps;
      // Adds a step. Its rows are narrower than those of the step before by one pixel on each side.
      const auto then = [&](auto step) {
        const auto count = static_cast<uint32_t>(widest - 2 * steps.size());
        steps.emplace_back(widest, 3, [&before = steps.back(), count, step](int64_t y, float* row) {
          step(before.at(y - 1), count, row);
        });
      };
      const Reader<> read(j.source, tile.x - reach, widest);
      steps.emplace_back(widest, 3, [&](int64_t y, float* row) {
        read.ahead(y, pixels[0]);
        f.split(pixels[0], widest, stride, perceptual, row);
      });
      then([&](auto rows, uint32_t count, float* out) { f.gradients(rows, count, stride, out); });
      then([&](auto rows, uint32_t count, float* out) { f.ridges(rows, count, stride, low, high, out); });
      for (uint32_t i = 0; i < passes; i++) then(f.continueEdges);
      for (int64_t y = tile.y; y < tile.bottom(); y++) {
        // By now the steps have finished reading through pixels, so it can hold the result.
        f.drawEdges(steps.back().at(y)[0], tile.width, pixels[0]);
        j.destination.write(tile.x, y, tile.width, pixels[0]);
      }
    });
  };
}
