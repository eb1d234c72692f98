// The Gaussian blur, by the steps of QKBGaussianSteps along both axes at once.
#include <bit>
#include <cmath>
#include <cstdlib>
#include <mutex>

#include "Plexa/Purgeable.h"
#include "Quarn/Bank/BankRows.h"
#include "Quarn/Bank/GaussianSteps.h"

using namespace quarn;

BW_CLASS_IMPLEMENT(QKBImageGaussianBlur, QKBUnaryImageKernel)
BW_CLASS_IMPLEMENT(QKBImageUnsharpMask, QKBUnaryImageKernel)

namespace {

int64_t floorOf(int64_t a, uint64_t powerOfTwo) { return a >> std::countr_zero(powerOfTwo); }

// A range of pixels along one axis. `last` is included.
struct Span {
  int64_t first, last;
  uint32_t size() const { return static_cast<uint32_t>(last - first + 1); }
  Span within(Span o) const { return {std::clamp(first, o.first, o.last), std::clamp(last, o.first, o.last)}; }
};

// One weighted sum along each axis, for every `step`th pixel.
struct Pass : BothWays {
  int64_t beyond() const { return static_cast<int64_t>(weights.size() - step) / 2; }
  Span reads(Span s) const { return {s.first * step - beyond(), (s.last + 1) * step - 1 + beyond()}; }
  // If the source is constant outside `s`, the result is constant outside this range, and already at its two ends.
  Span varies(Span s) const { return {floorOf(s.first - beyond(), step) - 1, floorOf(s.last + beyond(), step) + 1}; }
};

// A bilinear sample for reductions: its distance from the centre of the pixels that become one, and its weight. Another
// sample lies on the opposite side of the centre.
struct Read {
  double distance, weight;
};
Pass reduction(uint32_t step, std::initializer_list<Read> reads) {
  const size_t side = 2 * step + 1;
  std::vector<float> weights(2 * side);
  for (const auto [distance, weight] : reads) {
    const double place = static_cast<double>(side) - 0.5 + distance, nearer = std::floor(place);
    for (const double i : {nearer, nearer + 1}) {
      const auto share = static_cast<float>(weight * (1 - std::fabs(place - i)));
      weights[static_cast<size_t>(i)] += share;
      weights[2 * side - 1 - static_cast<size_t>(i)] += share;
    }
  }
  return {{weights, step}};
}

std::vector<Pass> passesOf(const QKBGaussianSteps& steps) {
  std::vector<Pass> passes;
  passes.insert(passes.end(), steps.quarterings,
                reduction(4, {{0, 0.2491057 / 2},
                              {1.950197, 0.2049953},
                              {3.90137, 0.1142297},
                              {5.858401, 0.0433552},
                              {7.868863, 0.01286697}}));
  passes.insert(passes.end(), steps.halvings,
                reduction(2, {{0, 0.4322908 / 2}, {1.846239, 0.2406165}, {3.745181, 0.04323813}}));
  Pass rest;
  for (int i = -steps.reach; i <= steps.reach; i++) rest.weights.push_back(static_cast<float>(steps.taps[std::abs(i)]));
  passes.insert(passes.end(), steps.passes, rest);
  if (passes.empty()) passes.push_back({{{1}}});
  return passes;
}

// The cubic B-spline that enlarges: the first of the four small pixels around the centre of the large pixel `p`, and
// the weights of all four.
int64_t firstAround(int64_t p, int64_t factor) { return floorOf(2 * p + 1 - factor, 2 * factor) - 1; }
QuarnBankTaps<4> splineAt(int64_t p, int64_t factor, int64_t origin) {
  const int64_t first = firstAround(p, factor);
  const float t = (static_cast<float>(p - (first + 1) * factor) + 0.5f) / static_cast<float>(factor) - 0.5f;
  const auto near = [](float d) { return (d * d * (3 * d - 6) + 4) / 6; };
  const auto far = [](float d) { return d * d * d / 6; };
  return {static_cast<uint32_t>(first - origin), {far(1 - t), near(t), near(1 - t), far(t)}};
}
Span around(Span s, int64_t factor) { return {firstAround(s.first, factor), firstAround(s.last, factor) + 3}; }

// Enlarges along the rows first, as the small image has few of them. The four enlarged rows that a row of the result
// needs stay in the L1 cache.
void enlarge(const Source& small, const Destination& destination, int64_t factor) {
  const auto& f = bankFunctions();
  eachTile(destination, kTileWidth, 2 * kTileHeight, [&](const Tile& tile) {
    const Span columns = around({tile.x, tile.x + tile.width - 1}, factor);
    std::vector<QuarnBankTaps<4>> splines(tile.width);
    for (uint32_t i = 0; i < tile.width; i++) splines[i] = splineAt(tile.x + i, factor, columns.first);
    const Reader<> read(small, columns.first, columns.size());
    const Rows narrow(columns.size(), 1), out(tile.width, 1);
    auto window = windowOf(tile.width, 4, [&](int64_t y, float* row) {
      read(y, narrow[0]);
      f.interpolate(narrow[0], splines.data(), tile.width, row);
    });
    for (int64_t y = tile.y; y < tile.bottom(); y++) {
      f.weigh(window.at(firstAround(y, factor)), 0, 1, 4, splineAt(y, factor, 0).weights, 0, tile.width, out[0]);
      destination.write(tile.x, y, tile.width, out[0]);
    }
  });
}

// Memory for the images between passes. Getting new pages takes longer than the blur, so the last ones are kept as
// purgeable memory, which the next blur reuses unless it was purged.
class Scratch {
 public:
  explicit Scratch(uint64_t size) {
    if (const std::lock_guard guard(lock); kept && kept->size() >= size) pages_ = std::move(kept);
    if (!pages_) pages_ = std::make_shared<PlexaPurgeablePages>(size);
    if (!pages_->base()) throw std::bad_alloc();
    pages_->exchange(kPlexaNonVolatile | kPlexaForNewPixels);
  }
  ~Scratch() {
    pages_->exchange(kPlexaEmpty | kPlexaMayBeReusedSoon);
    const std::lock_guard guard(lock);
    std::swap(kept, pages_);
  }
  uint8_t* bytes() const { return reinterpret_cast<uint8_t*>(pages_->base()); }

 private:
  static inline std::mutex lock;
  [[clang::no_destroy]] static inline constinit std::shared_ptr<PlexaPurgeablePages> kept;
  std::shared_ptr<PlexaPurgeablePages> pages_;
};

// Images between passes are no more precise than the result will be.
uint32_t formatBetween(uint32_t result) {
  const bool full =
      result == QRNPixelFormatRGBA32Float || result == QRNPixelFormatRG32Float || result == QRNPixelFormatR32Float;
  return full ? QRNPixelFormatRGBA32Float : QRNPixelFormatRGBA16Float;
}

// The range that each pass must compute along one axis: what the next pass reads. Of the constant area beyond the
// image, one pixel is enough.
std::vector<Span> spansOf(const std::vector<Pass>& passes, Span source, Span last) {
  std::vector<Span> spans(passes.size());
  for (size_t i = passes.size(); i-- > 0; last = passes[i].reads(last)) spans[i] = last;
  for (size_t i = 0; i < passes.size(); i++) spans[i] = spans[i].within(source = passes[i].varies(source));
  return spans;
}

// Limits the scratch memory: larger images are blurred in halves, unless these have fewer rows, in the smallest copy,
// than kLeastBand. Lower ones would mostly compute the margins that they share.
constexpr uint64_t kMostScratch = 32 << 20;
constexpr int64_t kLeastBand = 128;

void blur(Source source, const Destination& destination, const std::vector<Pass>& passes, int64_t factor) {
  if (factor == 1) return weighBothWays(source, destination, passes[0]);
  const auto spans = [&](int64_t from, uint32_t fromSize, int64_t to, uint32_t toSize) {
    return spansOf(passes, {from, from + fromSize - 1}, around({to, to + toSize - 1}, factor));
  };
  const auto columns = spans(source.left, source.texture.width, destination.left, destination.texture.width);
  const auto rows = spans(source.top, source.texture.height, destination.top, destination.texture.height);
  const uint32_t format = formatBetween(destination.texture.format);
  const uint64_t pixel = QRNPixelFormatGetInfoForDevice(nullptr, format).bytesPerPixel;
  const auto rowBytes = [&](size_t i) { return (columns[i].size() * pixel + 63) & ~uint64_t{63}; };
  uint64_t size = 0;
  for (size_t i = 0; i < passes.size(); i++) size += rowBytes(i) * rows[i].size();
  if (const uint32_t half = destination.texture.height / 2; size > kMostScratch && half > kLeastBand * factor) {
    blur(source, destination.rows(0, half), passes, factor);
    return blur(source, destination.rows(half, destination.texture.height - half), passes, factor);
  }
  const Scratch scratch(size);
  uint8_t* next = scratch.bytes();
  for (size_t i = 0; i < passes.size(); next += rowBytes(i) * rows[i].size(), i++) {
    const qrn_texture made{next, columns[i].size(), rows[i].size(), 1, format, static_cast<long>(rowBytes(i)), 0};
    weighBothWays(source, {made, columns[i].first, rows[i].first}, passes[i]);
    source = {.texture = made, .left = columns[i].first, .top = rows[i].first};
  }
  enlarge(source, destination, factor);
}

QKBGaussianSteps stepsFor(float sigma) { return {sigma, sigma >= QKBGaussianSteps::kWide}; }
// For sigmas below kWide, which need a single pass.
BothWays sumsFor(float sigma, std::optional<float> unsharp = {}) {
  BothWays sums = passesOf(stepsFor(sigma))[0];
  sums.unsharp = unsharp;
  return sums;
}

}  // namespace

Ref<QKBImageGaussianBlur> QKBImageGaussianBlur::withDevice(const Ref<QRNDevice>& device, float sigma) {
  if (!device || !(sigma >= 0 && sigma <= kMostSigma)) return nullptr;
  auto k = make<QKBImageGaussianBlur>();
  k->sigma_ = sigma;
  return k;
}

int64_t QKBImageGaussianBlur::reachForSigma(float sigma) {
  const QKBGaussianSteps steps = stepsFor(sigma);
  // The outermost small pixel that the spline reads is up to 2.5 small pixels away.
  int64_t reach = steps.factor > 1 ? int64_t{steps.factor} * 5 / 2 : 0, size = 1;
  for (const Pass& pass : passesOf(steps)) reach += size * pass.beyond(), size *= pass.step;
  return reach;
}

QKBUnaryImageKernel::Work QKBImageGaussianBlur::work() const {
  const QKBGaussianSteps steps = stepsFor(sigma_);
  return [passes = passesOf(steps), factor = steps.factor](const Job& j) {
    blur(j.source, j.destination, passes, factor);
  };
}

RowMaking QKBImageGaussianBlur::making() const {
  return sigma_ < QKBGaussianSteps::kWide ? makingBothWays(sumsFor(sigma_)) : RowMaking();
}

Ref<QKBImageUnsharpMask> QKBImageUnsharpMask::withDevice(const Ref<QRNDevice>& device, float sigma, float intensity) {
  if (!device || !(sigma >= 0 && sigma < QKBGaussianSteps::kWide)) return nullptr;
  auto k = make<QKBImageUnsharpMask>();
  k->sigma_ = sigma, k->intensity_ = intensity;
  return k;
}
QKBUnaryImageKernel::Work QKBImageUnsharpMask::work() const {
  return [sums = sumsFor(sigma_, intensity_)](const Job& j) { weighBothWays(j.source, j.destination, sums); };
}
RowMaking QKBImageUnsharpMask::making() const { return makingBothWays(sumsFor(sigma_, intensity_)); }
