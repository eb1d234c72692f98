/*
 * Blurs pictures on the CPU with a Gaussian, sharing the pixels out among threads. A sigma of at
 * most 6 is handled directly: each tile is summed down its columns and then along its rows with
 * one set of weights. A larger sigma goes through a reduced copy in floats, which is averaged from
 * the source, blurred by the same direct routine and interpolated back to full size. If memory for
 * the reduced pictures can't be had, the direct way does the whole job.
 */
#include <algorithm>
#include <cmath>
#include <thread>

#include "Quarn/Image.h"
#include "Quarn/KernelBank.h"
#include "Quarn/Tile.h"
#include "Work/ForEach.h"

using namespace quarn;

BW_CLASS_IMPLEMENT(QKBImageGaussianBlur, QKBUnaryImageKernel)

namespace {

// The weights reach 3.2 sigma to each side and are divided by their sum, so that flat areas keep
// their value. Sigma 2 gives a radius of ceil(6.4) = 7 and so 15 weights.
std::vector<float> gaussian(double sigma) {
  const int radius = std::max(1, static_cast<int>(std::ceil(sigma * 3.2)));
  std::vector<double> exact(2 * radius + 1);
  double sum = 0;
  for (int i = -radius; i <= radius; i++) sum += exact[i + radius] = std::exp(-i * i / (2 * sigma * sigma));
  std::vector<float> weights;
  for (double w : exact) weights.push_back(static_cast<float>(w / sum));
  return weights;
}

void blur(const qrn_texture& source, const qrn_texture& destination, const Area& area, QKBImageEdgeMode mode,
          double sigma) {
  const auto weights = gaussian(sigma);
  const auto n = static_cast<uint32_t>(weights.size());
  // Two passes take 2n products per pixel instead of n * n: for sigma 6, n is 41, so 82 instead of
  // 1681. The first pass spans in.width, margins included, because the second needs summed columns
  // beyond the output's edges.
  eachTile(source, destination, area, marginsFor(n, n), mode, [&](Tile& in, Tile& out) {
    for (int k = 0; k < 4; k++)
      for (uint32_t y = 0; y < out.height; y++) {
        // Rows above are done with, so the sums down the columns may take the place of the first row that they come
        // from.
        bankFunctions().weigh(in.at(k, y), in.row, in.width, weights.data(), 1, n, in.at(k, y));
        bankFunctions().weigh(in.at(k, y), 0, out.width, weights.data(), n, 1, out.at(k, y));
      }
  });
}

// A picture of our own in floats.
struct Reduced {
  qrn_texture layout;
  std::shared_ptr<Storage> storage;
  Reduced(uint32_t width, uint32_t height) : storage(Storage::make(size_t{16} * width * height)) {
    // The base is null if there is no storage, so storage must be checked before the layout is
    // used.
    layout = {storage ? storage->bytes() : nullptr, width, height, 1, QRNPixelFormatRGBA32Float, long{16} * width, 0};
  }
};

// Each pixel of the result is the mean of factor times factor pixels.
void reduce(const qrn_texture& source, QKBImageEdgeMode mode, int64_t left, int64_t top, uint32_t factor,
            const Reduced& to) {
  constexpr uint32_t kCells = QRN_RUN;
  const uint32_t columns = (to.layout.width + kCells - 1) / kCells;
  work::forEach(size_t{1} * columns * to.layout.height, std::thread::hardware_concurrency(), [&](size_t i) {
    static thread_local Tile in;
    const uint32_t x = static_cast<uint32_t>(i % columns) * kCells, y = static_cast<uint32_t>(i / columns);
    const uint32_t count = std::min(kCells, to.layout.width - x);
    // left and top count reduced pixels and may be negative. The edge mode supplies what lies
    // outside the source.
    in.resize((left + x) * factor, (top + y) * factor, count * factor, factor);
    in.read(source, mode);
    alignas(64) float planes[4 * QRN_RUN];
    const float scale = 1.f / static_cast<float>(factor * factor);
    for (int k = 0; k < 4; k++) {
      for (uint32_t j = 1; j < factor; j++)
        bankFunctions().join(QuarnBankFunctions::Sum, in.at(k, 0), in.at(k, j), in.width, in.at(k, 0));
      const float* from = in.at(k, 0);
      for (uint32_t c = 0; c < count; c++, from += factor) {
        float sum = 0;
        for (uint32_t j = 0; j < factor; j++) sum += from[j];
        planes[k * QRN_RUN + c] = sum * scale;
      }
    }
    quarnTextureFunctions().storeRow(to.layout, 0, x, y, count, planes, QRN_RUN);
  });
}

// A wide blur of a picture is a narrow one of a smaller picture. What making it smaller and larger again blurs is taken
// off.
bool blurReduced(const QKBUnaryImageKernel::Job& j, double sigma) {
  // Callers pass a sigma above 6, so this ends with sigma / factor above 1.5 and at most 3, which
  // keeps the root below real.
  uint32_t factor = 2;
  while (sigma / factor > 3) factor *= 2;
  // Variances add up. In reduced pixels, averaging contributes (1 - 1/f²) / 12 and linear
  // interpolation 1/6. For sigma 10, factor is 4 and rest is sqrt(6.25 - 0.078 - 0.167), about
  // 2.45.
  const double f = factor, rest = std::sqrt(sigma * sigma / (f * f) - (1 - 1 / (f * f)) / 12 - 1. / 6);
  const auto margin = static_cast<int64_t>(std::ceil(rest * 3.2)) + 2;
  // Rounds down for negative positions too, where integer division would round towards zero.
  const auto cell = [&](int64_t p) { return static_cast<int64_t>(std::floor(static_cast<double>(p) / f)); };
  // The extra pixels at each side are neighbours for the interpolation.
  const int64_t left = cell(j.area.sourceX) - 1, top = cell(j.area.sourceY) - 1;
  const auto width = static_cast<uint32_t>(cell(j.area.sourceX + j.area.width) + 2 - left),
             height = static_cast<uint32_t>(cell(j.area.sourceY + j.area.height) + 2 - top);
  const Reduced small(width + 2 * static_cast<uint32_t>(margin), height + 2 * static_cast<uint32_t>(margin)),
      blurred(width, height);
  if (!small.storage || !blurred.storage) return false;
  reduce(j.source, j.edgeMode, left - margin, top - margin, factor, small);
  // The clamping mode suffices here, as reduce has already applied the job's edge mode and filled
  // the margins.
  blur(small.layout, blurred.layout, {0, 0, width, height, margin, margin}, QKBImageEdgeModeClamp, rest);

  const auto& functions = quarnTextureFunctions();
  const uint32_t columns = (j.area.width + QRN_RUN - 1) / QRN_RUN, rows = 16;
  work::forEach(size_t{1} * (j.area.height + rows - 1) / rows, std::thread::hardware_concurrency(), [&](size_t band) {
    alignas(64) float planes[4 * QRN_RUN], u[QRN_RUN], v[QRN_RUN];
    for (uint32_t y = static_cast<uint32_t>(band) * rows;
         y < std::min(j.area.height, (static_cast<uint32_t>(band) + 1) * rows); y++)
      for (uint32_t c = 0; c < columns; c++) {
        const uint32_t x = c * QRN_RUN, count = std::min<uint32_t>(QRN_RUN, j.area.width - x);
        // sampleRun gets the count rounded up to a multiple of 16, so places past the last pixel
        // repeat its position.
        for (uint32_t i = 0; i < QRN_RUN; i++) {
          // Pixel centres are mapped: with f = 4, sourceX = 0 and left = -1, pixel 0 lands at 0.5
          // / 4 + 1 = 1.125.
          u[i] = static_cast<float>((static_cast<double>(j.area.sourceX + x + std::min(i, count - 1)) + 0.5) / f -
                                    static_cast<double>(left));
          v[i] = static_cast<float>((static_cast<double>(j.area.sourceY + y) + 0.5) / f - static_cast<double>(top));
        }
        functions.sampleRun(&blurred.layout, QRN_LINEAR | QRN_PIXELS, 0, u, v, (count + 15) & ~15u, planes);
        functions.storeRow(j.destination, 0, j.area.x + x, j.area.y + y, count, planes, QRN_RUN);
      }
  });
  return true;
}

}  // namespace

Ref<QKBImageGaussianBlur> QKBImageGaussianBlur::withDevice(const Ref<QRNDevice>& device, float sigma) {
  // Written as a negation so that NaN is refused as well.
  if (!device || !(sigma >= 0) || sigma > 4096) return nullptr;
  auto k = make<QKBImageGaussianBlur>();
  k->sigma_ = sigma;
  return k;
}
std::function<void(const QKBUnaryImageKernel::Job&)> QKBImageGaussianBlur::work() const {
  // With sigma 0 the middle weight would be 0 / 0. At 0.01 the outer weights vanish and the
  // picture is copied.
  return [sigma = std::max(sigma_, 0.01f)](const Job& j) {
    if (sigma <= 6 || !blurReduced(j, sigma)) blur(j.source, j.destination, j.area, j.edgeMode, sigma);
  };
}
