#include "HotPixels.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cmath>
#include <memory>
#include <numeric>
#include <utility>

#include "Black.h"

namespace {

constexpr ptrdiff_t kReach = 3;
constexpr size_t kMostKinds = 4;

// Of the picture, without the sensor's covered pixels. Those of a kind see the same colour.
struct Mosaic {
  const uint16_t* values;
  ptrdiff_t width, height, pitch, period = 1;
  std::array<uint8_t, 36> kinds{};
  double black, range;

  size_t kindAt(ptrdiff_t x, ptrdiff_t y) const { return kinds[static_cast<size_t>(y % period * period + x % period)]; }
  int at(ptrdiff_t x, ptrdiff_t y) const { return values[y * pitch + x]; }
  // Calls it for each pixel that is no farther away in both directions.
  static void eachAround(ptrdiff_t x, ptrdiff_t y, ptrdiff_t reach, auto&& f) {
    for (ptrdiff_t j = y - reach; j <= y + reach; j++)
      for (ptrdiff_t i = x - reach; i <= x + reach; i++) f(i, j);
  }
  // Whether it is above its neighbours and the next of its kind by so much, and by far more than the former differ from
  // theirs. Nearly no pixel is, so this keeps all that follows cheap; without a branch it is done for many at once.
  bool risesAt(ptrdiff_t x, ptrdiff_t y, int least) const {
    constexpr int kFarMore = 16;
    const uint16_t* v = values + y * pitch + x;
    int most = 0, differences = 0;
    for (const ptrdiff_t step : {ptrdiff_t{1}, ptrdiff_t{-1}, pitch, -pitch}) {
      most = std::max({most, int{v[step]}, int{v[step * period]}});
      differences = std::max(differences, std::abs(v[step] - v[step * (1 + period)]));
    }
    return *v - most >= std::max(least, kFarMore * differences);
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

// What the pixels of one kind are like around a place. The brightest is left out: hot pixels may be close to each
// other.
struct Ground {
  double count = 0, sum = 0, squares = 0, most = 0;

  void add(double value) {
    count++;
    sum += value;
    squares += value * value;
    most = std::max(most, value);
  }
  bool isKnown() const { return count > 2; }
  double mean() const { return (sum - most) / (count - 1); }
  // No less than that of light itself, where a file has rounded it away.
  double variance(const Mosaic& mosaic) const {
    constexpr double kMostElectrons = 100000, kOfRounding = 0.25;
    const double light = (mean() - mosaic.black) * mosaic.range / kMostElectrons;
    return std::max({(squares - most * most) / (count - 1) - mean() * mean(), light, kOfRounding});
  }
};

using Grounds = std::array<Ground, kMostKinds>;

// Without the pixel and those beside it.
Grounds groundsAround(const Mosaic& mosaic, ptrdiff_t x, ptrdiff_t y) {
  Grounds grounds;
  Mosaic::eachAround(x, y, kReach, [&](ptrdiff_t i, ptrdiff_t j) {
    if (std::max(std::abs(i - x), std::abs(j - y)) > 1) grounds[mosaic.kindAt(i, j)].add(mosaic.at(i, j));
  });
  return grounds;
}

// A pixel that is far brighter than those around it: by how much, how much light there is beside it in sum, and how
// much of that noise and the ground's own pattern may add or take away.
struct Spike {
  ptrdiff_t x, y;
  size_t kind;
  double above, spill, doubt;

  // Of the light of a lamp, however small and sharp, the four pixels beside get more than this share in sum.
  bool hasLess(double share) const { return std::max(spill, 0.0) + doubt < share * above; }
};

std::optional<Spike> spikeAt(const Mosaic& mosaic, ptrdiff_t x, ptrdiff_t y) {
  constexpr double kDeviations = 3.5, kMostSpill = 0.35;  // as of white lamps, which are none of those in question
  const Grounds grounds = groundsAround(mosaic, x, y);
  const Ground& own = grounds[mosaic.kindAt(x, y)];
  const double dark = own.isKnown() ? own.mean() : mosaic.black, above = mosaic.at(x, y) - dark;
  if (own.most - dark > above / 2) return {};

  double spill = 0, variance = 0;
  bool isKnown = true;
  Mosaic::eachAround(x, y, 1, [&](ptrdiff_t i, ptrdiff_t j) {
    const Ground& ground = grounds[mosaic.kindAt(i, j)];
    if (std::abs(i - x) + std::abs(j - y) != 1 || !(isKnown &= ground.isKnown())) return;
    spill += mosaic.at(i, j) - ground.mean();
    variance += ground.variance(mosaic) * (1 + 4 / ground.count);  // its mean isn't certain either
  });
  const double doubt = kDeviations * std::sqrt(variance);
  if (!isKnown || spill < -doubt || spill > kMostSpill * above) return {};
  return Spike{x, y, mosaic.kindAt(x, y), above, spill, doubt};
}

// However small a dark thing is, it takes light from the pixels beside as well.
bool isDead(const Mosaic& mosaic, ptrdiff_t x, ptrdiff_t y) {
  constexpr double kDeviations = 8, kMostShade = 0.25;
  const Grounds grounds = groundsAround(mosaic, x, y);
  const Ground& own = grounds[mosaic.kindAt(x, y)];
  if (!own.isKnown() || own.mean() - mosaic.at(x, y) < kDeviations * std::sqrt(own.variance(mosaic))) return false;
  double shade = 0;  // as a share of one pixel's light
  for (const auto& [i, j] : {std::pair{x - 1, y}, {x + 1, y}, {x, y - 1}, {x, y + 1}}) {
    const Ground& ground = grounds[mosaic.kindAt(i, j)];
    if (!ground.isKnown()) return false;
    shade += (ground.mean() - mosaic.at(i, j)) / std::max(ground.mean() - mosaic.black, 1.0);
  }
  return shade < kMostShade;
}

// Pixels get hot whatever colour they see, while lamps in one colour are found where that is seen. Where there are many
// spikes of all kinds, with next to no light beside them on the whole, less certain ones are hot as well.
std::vector<Spike> hotOnes(std::vector<Spike> spikes, size_t kinds) {
  constexpr double kLeastSpill = 0.02, kUsualSpill = 0.04, kNextToNone = 0.005;
  constexpr size_t kMany = 20, kLeastShare = 10;
  std::array<size_t, kMostKinds> counts{};
  double above = 0, spill = 0, variance = 0;
  for (const Spike& spike : spikes) {
    if (spike.doubt > kUsualSpill * spike.above) continue;
    counts[spike.kind]++;
    above += spike.above;
    spill += spike.spill;
    variance += spike.doubt * spike.doubt;
  }
  const size_t all = std::reduce(counts.begin(), counts.end()),
               least = *std::min_element(counts.begin(), counts.begin() + kinds);
  const bool noLamps = all >= kMany && kLeastShare * least >= all && spill + std::sqrt(variance) < kNextToNone * above;
  std::erase_if(spikes, [&](const Spike& spike) { return !spike.hasLess(noLamps ? kUsualSpill : kLeastSpill); });
  return spikes;
}

}  // namespace

codexa::BadPixels hotAndDeadPixels(const libraw_rawdata_t& data) {
  constexpr int kLeastShare = 100;  // of white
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
  for (const Spike& spike : hotOnes(std::move(spikes), mosaic.period == 6 ? 3 : mosaic.period == 2 ? 4 : 1))
    add(spike.x, spike.y);
  return found;
}
