// Lens blurs. Each pixel reads about a hundred others around it, so the source is first converted to compact texels,
// with a margin that makes bounds checks unnecessary.
#include <atomic>
#include <cmath>

#include "Quarn/Bank/BankRows.h"
#include "Quarn/Image.h"

using namespace quarn;

// Blurs by gathering or scattering light over a lens-shaped neighbourhood, band by band. For each
// band, the source and its margin are converted to texels, and then the bank's functions compute
// the result from these. Both kernels first try 16-bit integer texels, and start again with floats
// if a colour doesn't fit. The ring blur also prepares a table of sample points and can take a
// second image as a guide.
BW_CLASS_IMPLEMENT(QKBImageScatterBlur, QKBUnaryImageKernel)
BW_CLASS_IMPLEMENT(QKBImageRingBlur, QKBUnaryImageKernel)

namespace {

// The texels of a rectangle of the given size and of a margin around it. Each texel has kNumbers values.
template <class T, uint32_t kNumbers = 4>
class Texels {
 public:
  // Members are initialised in the order of their declaration, and each size here builds on the
  // one before it. The margin at the sides is a multiple of 8 texels, and the 64-bit factor keeps
  // the byte count from overflowing.
  Texels(uint32_t reach, uint32_t width, uint32_t height)
      : above_(reach + 2),
        beside_((above_ + kBankSpare) & ~7u),
        stride_(width + 2 * beside_),
        memory_(Storage::make(uint64_t{stride_} * (height + 2 * above_) * kNumbers * sizeof(T))) {
    if (!memory_) throw std::bad_alloc();
  }
  // Moves to another rectangle, whose rows are made by fill(x, y, count, to). Returns false if one of these calls did.
  template <class Fill>
  bool moveAround(const Destination& d, const Fill& fill) {
    // The rectangle may be smaller than the one given to the constructor, but not larger, as the
    // memory and the stride stay the same. Both corners must be set before at() is called.
    Destination all = d;
    all.left = left_ = d.left - beside_, all.top = top_ = d.top - above_;
    all.texture.width += 2 * beside_, all.texture.height += 2 * above_;
    std::atomic<bool> good = true;
    eachTile(all, kTileWidth, kTileHeight, [&](const Tile& tile) {
      for (int64_t y = tile.y; y < tile.bottom(); y++)
        if (!fill(tile.x, y, tile.width, at(tile.x, y))) good = false;
    });
    return good;
  }
  uint32_t stride() const { return stride_; }
  // Takes image coordinates, which may lie in the margin. With a reach of 10 there are 12 rows
  // above the rectangle, so its first row is row 12 in memory.
  T* at(int64_t x, int64_t y) const {
    return reinterpret_cast<T*>(memory_->bytes()) + kNumbers * ((y - top_) * stride_ + x - left_);
  }

 private:
  const uint32_t above_, beside_, stride_;
  const std::shared_ptr<Storage> memory_;
  int64_t left_ = 0, top_ = 0;
};

// Returns false if the image has colours that are too bright for texels of type T. The destination is then only
// partly written.
template <class T, class Blur>
bool blur(const QKBUnaryImageKernel::Job& j, float largest, const std::optional<Source>& guide, Blur f) {
  const auto put = [&](int64_t x, int64_t y, uint32_t count, T* to) {
    const Rows row(count, 1);
    j.source.expect(x, y + 2, count);
    j.source.read(x, y, count, row[0]);
    // Fails on colours outside the range of the integer texels; the float version below succeeds
    // always.
    if constexpr (std::is_integral_v<T>) return bankFunctions().toSteps(row[0], count, to);
    return std::copy_n(row[0], size_t{4} * count, to), true;
  };
  const auto putGuide = [&](int64_t x, int64_t y, uint32_t count, int16_t* to) {
    const Rows rows(count, 2);
    for (uint32_t i = 0; i < 2; i++) {
      guide->read(x, y + i, count, rows[i]);
      for (size_t n = 0; n < count; n++) {
        // Only the first channel counts. Each texel pairs the pixel's value with that of the pixel
        // below it. Values are clamped to -1…1 and NaN becomes 0, since converting a float that
        // doesn't fit to an integer is undefined.
        const float v = rows[i][4 * n];
        to[2 * n + i] = static_cast<int16_t>((std::fabs(v) <= 1 ? v
                                              : v > 0           ? 1.f
                                              : v < 0           ? -1.f
                                                                : 0) *
                                             kBankStepsToOne);
      }
    }
    return true;
  };

  // Bands whose texels stay in the CPU's caches.
  constexpr uint32_t kMostWidth = 4096, kMostHeight = 512;
  const qrn_texture& all = j.destination.texture;
  const uint32_t width = std::min(all.width, kMostWidth), height = std::min(all.height, kMostHeight);
  const auto reach = static_cast<uint32_t>(std::ceil(largest));
  Texels<T> texels(reach, width, height);
  std::optional<Texels<int16_t, 2>> guideTexels;
  // The same reach and width as above give the same stride, which matters because f gets a single
  // stride for both.
  if (guide) guideTexels.emplace(reach, width, height);
  for (uint32_t top = 0; top < all.height; top += height)
    for (uint32_t left = 0; left < all.width; left += width) {
      // A band may ask for more than is left, and partOf has to cut it: of 5000 columns, the
      // second band starts at 4096 and has 904.
      const Destination band{partOf(all, {{left, top, 0}, {width, height, 1}}), j.destination.left + left,
                             j.destination.top + top, j.destination.coding};
      if (!texels.moveAround(band, put)) return false;
      if (guide) guideTexels->moveAround(band, putGuide);
      eachTile(band, kRunLength, kTileHeight / 2, [&](const Tile& tile) {
        const Rows row(tile.width, 1);
        for (int64_t y = tile.y; y < tile.bottom(); y++) {
          j.source.read(tile.x, y, tile.width, row[0]);
          // The row holds the source's own pixels, and f replaces them with the result. Positions
          // are pixel centres with y pointing up, so row 3 becomes -3.5; pointsOf negates y for
          // the same reason.
          f(texels.at(tile.x, y), guide ? guideTexels->at(tile.x, y) : nullptr, texels.stride(),
            static_cast<float>(tile.x) + 0.5f, -static_cast<float>(y) - 0.5f, tile.width, row[0]);
          band.write(tile.x, y, tile.width, row[0]);
        }
      });
    }
  return true;
}

// Written so that NaN fails as well.
bool fits(const QKBLens& lens) { return lens.largest >= 0 && lens.largest <= QKBImageScatterBlur::kMostRadius; }

// Ring i has 6i + 3 samples, so that the first i rings have 3i². Each ring is rotated against the one inside it.
std::vector<QuarnBankPoint> pointsOf(const QKBRings& rings) {
  constexpr double kGoldenAngle = 2.39996323, kFullTurn = 6.28318531;
  std::vector<QuarnBankPoint> points;
  for (uint32_t ring = 0; ring < rings.count; ring++) {
    // The middle of the ring, as a part of the radius: 1/6, 1/2 and 5/6 for 3 rings. It is never
    // 0, so the division below is defined.
    const double away = (ring + 0.5) / rings.count;
    // Says how much of rimWeight a ring gets. A sharpness of 0 gives 1 everywhere; 6 with 3 rings
    // squares the distance, so the outermost ring gets 25/36 and the innermost 1/36.
    const double rim = std::pow(away, std::max(rings.rimSharpness, 0.f) / static_cast<float>(rings.count));
    for (uint32_t i = 0; i < 6 * ring + 3; i++) {
      const double angle = ring * kGoldenAngle + i * kFullTurn / (6 * ring + 3);
      const double x = away * std::cos(angle), y = away * std::sin(angle);
      const auto part = [](double v) { return static_cast<int16_t>(std::lround(v * kBankRim)); };
      points.push_back({{part(x), part(-y)},
                        static_cast<float>(x),
                        static_cast<float>(y),
                        static_cast<float>(1 / (away * kBankRim)),
                        static_cast<float>(1 + (rings.rimWeight - 1) * rim)});
    }
  }
  return points;
}

}  // namespace

Ref<QKBImageScatterBlur> QKBImageScatterBlur::withDevice(const Ref<QRNDevice>& device, const QKBLens& lens,
                                                         const QKBScattering& scattering) {
  if (!device || !fits(lens)) return nullptr;
  auto k = make<QKBImageScatterBlur>();
  k->lens_ = lens, k->scattering_ = scattering;
  return k;
}

QKBUnaryImageKernel::Work QKBImageScatterBlur::work() const {
  return [lens = lens_, scattering = scattering_](const Job& j) {
    const auto with = [&](auto f) {
      return [&, f](auto* texels, auto*, uint32_t stride, float x, float y, uint32_t count, float* pixels) {
        f(texels, stride, lens, scattering, x, y, count, pixels);
      };
    };
    const auto& f = bankFunctions();
    // The second blur runs only if the first returns false, and then overwrites all of its pixels.
    // It can read the source again because encodeToCommandBuffer has copied a source that overlaps
    // the destination.
    blur<int16_t>(j, lens.largest, {}, with(f.blurByScattering)) ||
        blur<float>(j, lens.largest, {}, with(f.blurFloatsByScattering));
  };
}

Ref<QKBImageRingBlur> QKBImageRingBlur::withDevice(const Ref<QRNDevice>& device, const QKBLens& lens,
                                                   const QKBRings& rings) {
  if (!device || !fits(lens) || !rings.count || rings.count > kMostRings) return nullptr;
  auto k = make<QKBImageRingBlur>();
  k->lens_ = lens, k->rings_ = rings;
  return k;
}

QKBUnaryImageKernel::Work QKBImageRingBlur::work() const {
  // The points are computed once for each call of work(), and the captured guide keeps its texture
  // alive.
  return [lens = lens_, rings = rings_, points = pointsOf(rings_), guide = guide_, at = guideOrigin_](const Job& j) {
    std::optional<Source> guideSource;
    // Puts the guide's pixel `at` on coordinate 0: with at.x = 10, the image's column 0 goes with
    // the guide's column 10.
    if (guide) guideSource = {guide->image()->layout, QKBImageEdgeModeClamp, {}, -at.x, -at.y};
    const auto with = [&](auto f) {
      return [&, f](auto* texels, const int16_t* guide, uint32_t stride, float x, float y, uint32_t count,
                    float* pixels) { f(texels, guide, stride, lens, rings, points.data(), x, y, count, pixels); };
    };
    const auto& f = bankFunctions();
    blur<int16_t>(j, lens.largest, guideSource, with(f.blurByRings)) ||
        blur<float>(j, lens.largest, guideSource, with(f.blurFloatsByRings));
  };
}
