// Reduction by Lanczos resampling. It sums down the columns first, where all pixels of a source row have the same
// weight. The slower sums along the rows then have fewer rows.
#include <cmath>
#include <numbers>

#include "Quarn/Bank/BankRows.h"

using namespace quarn;

BW_CLASS_IMPLEMENT(QKBImageLanczosScale, QKBUnaryImageKernel)

namespace {

constexpr int kTaps = 2 * QKBImageLanczosScale::kReach;
using Taps = QuarnBankTaps<kTaps>;

float threeLobes(float x) {
  if (x == 0) return 1;
  const float third = x * std::numbers::pi_v<float> / 3, sine = std::sin(third), squared = sine * sine;
  return std::fabs(x) < 3 ? squared * (1 - squared * 4 / 3) / (third * third) : 0;  // sin 3t is sin t (3 - 4 sin² t)
}

// The taps of each pixel of the destination, along one axis.
struct Axis {
  const int64_t to;  // position of the destination's first pixel
  const double scale;
  std::vector<Taps> taps;

  Axis(int64_t first, uint32_t count, double s) : to(first), scale(s), taps(count) {
    constexpr uint32_t kPart = 256;
    work::forEach((count + kPart - 1) / kPart, work::processorCount(), [&](size_t part) {
      for (size_t i = part * kPart; i < std::min<size_t>(count, (part + 1) * kPart); i++)
        taps[i] = tapsOf(to + static_cast<int64_t>(i));
    });
  }
  int64_t firstOf(int64_t p) const { return static_cast<int64_t>(std::floor(placeOf(p))) - (kTaps / 2 - 1); }
  const Taps& operator[](int64_t p) const { return taps[static_cast<size_t>(p - to)]; }

 private:
  double placeOf(int64_t p) const { return (static_cast<double>(p) + 0.5) / scale - 0.5; }
  Taps tapsOf(int64_t p) const {
    const int64_t first = firstOf(p);
    Taps t{static_cast<uint32_t>(first - firstOf(to)), {}};
    float sum = 0;
    for (int i = 0; i < kTaps; i++)
      sum += t.weights[i] = threeLobes(static_cast<float>((static_cast<double>(first + i) - placeOf(p)) * scale));
    for (float& weight : t.weights) weight /= sum;
    return t;
  }
};

// Negative weights make alpha overshoot near edges. Such pixels become transparent, or are scaled to an alpha of 1.
void keepWithinPicture(float* pixels, uint32_t count) {
  for (float* p = pixels; p < pixels + size_t{4} * count; p += 4) {
    if (p[3] > 0 && p[3] <= 1) continue;
    const float share = p[3] > 1 ? 1 / p[3] : 0;
    for (int i = 0; i < 4; i++) p[i] *= share;
  }
}

}  // namespace

Ref<QKBImageLanczosScale> QKBImageLanczosScale::withDevice(const Ref<QRNDevice>& device, double scaleX, double scaleY,
                                                           bool staysWithinPicture) {
  const auto fits = [](double scale) { return scale >= 0.5 && scale <= 1; };
  if (!device || !fits(scaleX) || !fits(scaleY)) return nullptr;
  auto k = make<QKBImageLanczosScale>();
  k->scaleX_ = scaleX, k->scaleY_ = scaleY;
  k->staysWithinPicture_ = staysWithinPicture;
  return k;
}

QKBUnaryImageKernel::Work QKBImageLanczosScale::work() const {
  return [scaleX = scaleX_, scaleY = scaleY_, within = staysWithinPicture_](const Job& j) {
    const auto& f = bankFunctions();
    const Destination& d = j.destination;
    const Axis columns(d.left, d.texture.width, scaleX), rows(d.top, d.texture.height, scaleY);
    eachTile(d, kTileWidth / 2, kTileHeight, [&](const Tile& tile) {
      const int64_t left = columns.firstOf(tile.x);
      const auto width = static_cast<uint32_t>(columns.firstOf(tile.x + tile.width - 1) + kTaps - left);
      const Reader<> read(j.source, left, width);
      auto window = windowOf(width, kTaps, [&](int64_t y, float* row) { read.ahead(y, row); });
      const Rows sums(width, 1), out(tile.width, 1);
      for (int64_t y = tile.y; y < tile.bottom(); y++) {
        f.joinMany(QuarnBankJoin::Sum, window.at(rows.firstOf(y)), rows[y].weights, kTaps, width, sums[0]);
        f.resample(sums[0], &columns[tile.x], tile.width, out[0]);
        if (within && !j.source.coding.opaque) keepWithinPicture(out[0], tile.width);
        d.write(tile.x, y, tile.width, out[0]);
      }
    });
  };
}
