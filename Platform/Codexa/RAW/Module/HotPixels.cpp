#include "HotPixels.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cmath>
#include <memory>
#include <numbers>
#include <numeric>
#include <utility>

#include "Black.h"

namespace {

constexpr ptrdiff_t kReach = 3;

// Of the picture, without the sensor's covered pixels. Those of a kind see the same colour.
struct Mosaic {
  const uint16_t* values;
  ptrdiff_t width, height, pitch, period = 1;
  std::array<uint8_t, 36> kinds{};
  double black, range;

  size_t kindAt(ptrdiff_t x, ptrdiff_t y) const { return kinds[static_cast<size_t>(y % period * period + x % period)]; }
  double light(ptrdiff_t x, ptrdiff_t y) const { return values[y * pitch + x] - black; }
  // Whether it is above the next of its kind by so much, and by more than they differ. Few pixels are, so this keeps
  // all that follows cheap; without a branch it is done for many at once.
  bool risesAt(ptrdiff_t x, ptrdiff_t y, int least) const {
    constexpr int kMore = 3;
    const uint16_t* v = values + y * pitch + x;
    int most = 0, lowest = INT_MAX;
    for (const ptrdiff_t step : {period, -period, period * pitch, -period * pitch}) {
      most = std::max(most, int{v[step]});
      lowest = std::min(lowest, int{v[step]});
    }
    return *v - most >= std::max(least, kMore * (most - lowest));
  }
  // Whether it sees next to nothing, where the next of its kind have light.
  bool staysDarkAt(ptrdiff_t x, ptrdiff_t y, int least) const {
    constexpr int kFarLess = 4;
    const uint16_t* v = values + y * pitch + x;
    const int dark = static_cast<int>(black);
    int lowest = INT_MAX;
    for (const ptrdiff_t step : {period, -period, period * pitch, -period * pitch})
      lowest = std::min(lowest, int{v[step]});
    return lowest - dark >= std::max(least, kFarLess * (*v - dark));
  }
};

// What the pixels of one kind are like around a place: a slope with noise on it. One that is far brighter than the
// others doesn't count, as hot pixels may be close to each other. Values are above black.
class Ground {
 public:
  void add(double x, double y, double value) {
    const Pixel pixel{1, x, y, value};
    count(pixel, 1);
    if (value >= brightest_[3]) brightest_ = pixel;
  }
  // When all have been added.
  void measure() {
    constexpr double kFar = 4;
    count(brightest_, -1);
    fit();
    if (isKnown() && brightest_[3] - at(brightest_[1], brightest_[2]) > kFar * std::sqrt(variance_)) return;
    count(brightest_, 1);
    fit();
  }

  bool isKnown() const { return sums_[0][0] > kFewest; }
  double most() const { return brightest_[3]; }
  double at(double x, double y) const { return middle_ + across_ * x + down_ * y; }
  // No less than that of light itself, where a file has rounded it away.
  double variance(const Mosaic& mosaic) const {
    constexpr double kMostElectrons = 100000, kOfRounding = 0.25;
    return std::max({variance_, middle_ * mosaic.range / kMostElectrons, kOfRounding});
  }
  double varianceOfMean(const Mosaic& mosaic) const { return variance(mosaic) / sums_[0][0]; }

 private:
  using Pixel = std::array<double, 4>;  // 1, its place from the middle, and its value
  static constexpr double kFewest = 4;

  void count(const Pixel& pixel, double sign) {
    for (size_t i = 0; i < 4; i++)
      for (size_t k = i; k < 4; k++) sums_[i][k] += sign * pixel[i] * pixel[k];
  }
  void fit() {
    if (!isKnown()) return;
    const auto& [ones, x, y, value] = sums_;
    const double n = ones[0];
    const double xx = x[1] - ones[1] * ones[1] / n, xy = x[2] - ones[1] * ones[2] / n,
                 yy = y[2] - ones[2] * ones[2] / n, xv = x[3] - ones[1] * ones[3] / n,
                 yv = y[3] - ones[2] * ones[3] / n, vv = value[3] - ones[3] * ones[3] / n;
    const double determinant = xx * yy - xy * xy;
    across_ = determinant > 0 ? (xv * yy - yv * xy) / determinant : 0;
    down_ = determinant > 0 ? (yv * xx - xv * xy) / determinant : 0;
    middle_ = (ones[3] - across_ * ones[1] - down_ * ones[2]) / n;
    variance_ = (vv - across_ * xv - down_ * yv) / (n - 3);
  }

  std::array<Pixel, 4> sums_{};  // of products of the above
  Pixel brightest_{0, 0, 0, -HUGE_VAL};
  double middle_ = 0, across_ = 0, down_ = 0, variance_ = 0;
};

// Without the pixel there and those beside it.
Ground groundAround(const Mosaic& mosaic, ptrdiff_t x, ptrdiff_t y, size_t kind) {
  Ground ground;
  for (ptrdiff_t j = -kReach; j <= kReach; j++)
    for (ptrdiff_t i = -kReach; i <= kReach; i++)
      if (std::max(std::abs(i), std::abs(j)) > 1 && mosaic.kindAt(x + i, y + j) == kind)
        ground.add(static_cast<double>(i), static_cast<double>(j), mosaic.light(x + i, y + j));
  ground.measure();
  return ground;
}

constexpr std::pair<ptrdiff_t, ptrdiff_t> kBeside[] = {{-1, 0}, {1, 0}, {0, -1}, {0, 1}};

// A pixel that is far brighter than those of its kind. How much light there is in the four beside it, in sum, and the
// deviation of that by noise: as shares of what it has above the others.
struct Spike {
  ptrdiff_t x, y;
  double spill, doubt;
};

std::optional<Spike> spikeAt(const Mosaic& mosaic, ptrdiff_t x, ptrdiff_t y) {
  constexpr double kFar = 8, kMostDoubt = 0.25, kLeastDoubt = 0.01, kFewestDeviations = -3;
  const Ground own = groundAround(mosaic, x, y, mosaic.kindAt(x, y));
  if (!own.isKnown()) return {};
  const double ground = own.at(0, 0), above = mosaic.light(x, y) - ground;
  if (own.most() - ground > above / 2 || above < kFar * std::sqrt(own.variance(mosaic))) return {};

  double spill = 0, variance = 0;
  for (const auto& [i, j] : kBeside) {
    const Ground beside = groundAround(mosaic, x, y, mosaic.kindAt(x + i, y + j));
    if (!beside.isKnown()) return {};
    spill += mosaic.light(x + i, y + j) - beside.at(static_cast<double>(i), static_cast<double>(j));
    variance += beside.variance(mosaic) + 4 * beside.varianceOfMean(mosaic);
  }
  const double doubt = std::sqrt(variance);
  if (doubt > kMostDoubt * above || spill < kFewestDeviations * doubt) return {};
  return Spike{x, y, spill / above, std::max(doubt / above, kLeastDoubt)};
}

// Next to hot pixels there is no light. A lens brings some to the pixels beside the smallest lamp or star as well, but
// little is seen of it there if that has one colour. Where noise leaves both possible, it counts what most others in
// the picture are.
std::vector<Spike> hotOnes(const std::vector<Spike>& spikes) {
  constexpr size_t kCount = 3, kRounds = 8;
  constexpr struct {
    double leastSpill, mostSpill, usual;
  } kOrigins[kCount] = {{0, 0.02, 0.6}, {0.06, 0.4, 0.02}, {0.4, 4, 0.38}};  // hot; a lamp in one colour; others
  constexpr double kSure = 0.75, kLeastLikely = 1e-9, kWeightOfUsual = 5;
  using Shares = std::array<double, kCount>;
  const auto below = [](double deviations) { return std::erfc(-deviations / std::numbers::sqrt2) / 2; };

  std::vector<Shares> likely;
  for (const Spike& spike : spikes) {
    Shares& all = likely.emplace_back();
    for (size_t i = 0; i < kCount; i++) {
      const auto& [least, most, usual] = kOrigins[i];
      all[i] =
          (below((spike.spill - least) / spike.doubt) - below((spike.spill - most) / spike.doubt)) / (most - least);
    }
    all.back() += kLeastLikely;
  }
  Shares common;
  for (size_t i = 0; i < kCount; i++) common[i] = kOrigins[i].usual;
  const auto shareOf = [&](const Shares& of, size_t i) {
    return of[i] * common[i] / std::inner_product(of.begin(), of.end(), common.begin(), 0.0);
  };
  for (size_t round = 0; round < kRounds; round++) {
    Shares next;
    for (size_t i = 0; i < kCount; i++) {
      next[i] = kOrigins[i].usual * kWeightOfUsual;
      for (const Shares& of : likely) next[i] += shareOf(of, i);
      next[i] /= static_cast<double>(likely.size()) + kWeightOfUsual;
    }
    common = next;
  }
  std::vector<Spike> hot;
  for (size_t i = 0; i < spikes.size(); i++)
    if (shareOf(likely[i], 0) > kSure) hot.push_back(spikes[i]);
  return hot;
}

// However small a dark thing is, it takes light from the pixels beside as well.
bool isDead(const Mosaic& mosaic, ptrdiff_t x, ptrdiff_t y) {
  constexpr double kDeviations = 10, kMostShade = 0.25;
  const Ground own = groundAround(mosaic, x, y, mosaic.kindAt(x, y));
  if (!own.isKnown() || own.at(0, 0) - mosaic.light(x, y) < kDeviations * std::sqrt(own.variance(mosaic))) return false;
  double shade = 0;  // as a share of one pixel's light
  for (const auto& [i, j] : kBeside) {
    const Ground beside = groundAround(mosaic, x, y, mosaic.kindAt(x + i, y + j));
    if (!beside.isKnown()) return false;
    const double light = beside.at(static_cast<double>(i), static_cast<double>(j));
    shade += (light - mosaic.light(x + i, y + j)) / std::max(light, 1.0);
  }
  return shade < kMostShade;
}

}  // namespace

codexa::BadPixels hotAndDeadPixels(const libraw_rawdata_t& data) {
  constexpr int kLeastShare = 200;  // of white
  constexpr ptrdiff_t kAtOnce = 64;
  const auto& sizes = data.sizes;
  const unsigned filters = data.iparams.filters;
  if (!data.raw_image || sizes.left_margin + sizes.width > sizes.raw_width ||
      sizes.top_margin + sizes.height > sizes.raw_height)
    return {};
  const auto levels = std::make_unique<libraw_colordata_t>(data.color);
  const unsigned black = lowerBlack(*levels, UINT_MAX), white = std::max(data.color.maximum, black + 1);
  Mosaic mosaic{.values = data.raw_image + sizes.top_margin * (sizes.raw_pitch / 2) + sizes.left_margin,
                .width = sizes.width,
                .height = sizes.height,
                .pitch = sizes.raw_pitch / 2,
                .black = static_cast<double>(black),
                .range = static_cast<double>(white - black)};
  if (filters == LIBRAW_XTRANS) {
    mosaic.period = 6;
    for (size_t i = 0; i < 36; i++) mosaic.kinds[i] = static_cast<uint8_t>(data.iparams.xtrans[i / 6][i % 6] & 3);
  } else if (filters) {
    mosaic.period = 2;
    mosaic.kinds = {0, 1, 2, 3};
  }

  codexa::BadPixels found;
  const auto add = [&](ptrdiff_t x, ptrdiff_t y) {
    found.areas.push_back(
        {static_cast<size_t>(x) + sizes.left_margin, static_cast<size_t>(y) + sizes.top_margin, 1, 1});
  };
  std::vector<Spike> spikes;
  const int least = std::max(static_cast<int>(white - black) / kLeastShare, 1);
  const ptrdiff_t margin = std::max(kReach, mosaic.period + 1);
  for (ptrdiff_t y = margin; y < mosaic.height - margin; y++)
    for (ptrdiff_t from = margin, to; from < mosaic.width - margin; from = to) {
      to = std::min(from + kAtOnce, mosaic.width - margin);
      int rising = 0, dark = 0;
      for (ptrdiff_t x = from; x < to; x++) {
        rising |= int{mosaic.risesAt(x, y, least)};
        dark |= int{mosaic.staysDarkAt(x, y, least)};
      }
      for (ptrdiff_t x = from; rising && x < to; x++)
        if (mosaic.risesAt(x, y, least))
          if (const auto spike = spikeAt(mosaic, x, y)) spikes.push_back(*spike);
      for (ptrdiff_t x = from; dark && x < to; x++)
        if (mosaic.staysDarkAt(x, y, least) && isDead(mosaic, x, y)) add(x, y);
    }
  for (const Spike& spike : hotOnes(spikes)) add(spike.x, spike.y);
  return found;
}
