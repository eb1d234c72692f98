#include "redeye/point-engine/infill.h"

#include <span>

#include "redeye/bitmap/bitmask-measures.h"
#include "redeye/bitmap/complaint.h"
#include "redeye/point-engine/geometry.h"

namespace VL::RedEye::PointEngine {
namespace {

constexpr int32_t kDirections = 18;
constexpr size_t kMaxCrossings = 40;
constexpr float kSlack = 0.01f;

// The closed chain of pixels just outside the mask, clockwise. Empty when there is none.
std::vector<IPoint> determineOutsidePath(const Bitmask& mask) {
  Bitmask outside(mask.width(), mask.height());
  mask.forEachSetBit(mask.bounds(), [&](int32_t x, int32_t y) {
    for (int32_t i = 0; i < 9; i++) outside.set(x + i % 3 - 1, y + i / 3 - 1);
  });
  bitmaskMinus(outside, mask);

  std::optional<IPoint> start;
  size_t capacity = 0;  // longest possible path: it passes twice through pixels in a gap of the mask
  outside.forEachSetBit(outside.bounds(), [&](int32_t x, int32_t y) {
    if (!start) start = {x, y};
    capacity += 1 + ((mask.at(x, y - 1) && mask.at(x, y + 1)) || (mask.at(x - 1, y) && mask.at(x + 1, y)));
  });
  const auto failure = [](const char* why) {
    complain("determineOutsidePath: %s", why);
    return std::vector<IPoint>();
  };
  if (!start) return failure("no bits set");
  if (!outside.at(start->x + 1, start->y)) return failure("isolated point");

  std::vector<IPoint> path;
  for (IPoint p = *start, heading{1, 0};;) {
    if (path.size() == capacity) return failure("overflow");
    path.push_back(p);
    p = {p.x + heading.x, p.y + heading.y};
    if (p == *start) return path;
    // Turns right if possible, else further and further to the left; the way back is always open.
    heading = {-heading.y, heading.x};
    while (!outside.at(p.x + heading.x, p.y + heading.y)) heading = {heading.y, -heading.x};
  }
}

// Where a chord meets the path.
struct Crossing {
  float along, value;
  bool rising;
};

// The path, cut into arcs that cross each chord of one direction at most once.
class Chords {
 public:
  Chords(int32_t index, const std::vector<IPoint>& path, const Bitmap& channel)
      : direction_(2 * index == kDirections ? vec2{0, 1} : direction(index, 2 * kDirections)) {
    const size_t count = path.size();
    const auto rise = [&](size_t i) { return across(path[(i + 1) % count]) - across(path[i % count]); };
    for (size_t first = count; first < 2 * count; first++) {
      const bool rising = rise(first) > 0;
      const auto goesOn = [&](size_t i) { return rising ? rise(i) > 0 : rise(i) < 0; };
      if (!goesOn(first) || goesOn(first - 1)) continue;
      Arc& arc = arcs_.emplace_back(Arc{.rising = rising});
      for (size_t i = first; i == first || goesOn(i - 1); i++) {
        const IPoint p = path[i % count];
        arc.samples.push_back({across(p), along(p), float(channel.at(p.x, p.y))});
      }
      if (!rising) std::ranges::reverse(arc.samples);
    }
  }

  // Which chord a point lies on, and where on it.
  float across(IPoint p) const { return float(p.y) * direction_.x - float(p.x) * direction_.y; }
  float along(IPoint p) const { return float(p.x) * direction_.x + float(p.y) * direction_.y; }

  // Returns the points at which the chord crosses the path, in order. The chord is inside the path between the first
  // and second, the third and fourth, and so on. Empty if the crossings don't form such pairs.
  std::span<const Crossing> crossings(float chord, const char* caller) {
    crossings_.clear();
    for (const Arc& arc : arcs_)
      if (arc.samples.front().across - kSlack <= chord && chord <= arc.samples.back().across - kSlack)
        crossings_.push_back(arc.crossingAt(chord));
    if (crossings_.size() > kMaxCrossings)
      complain("%s: too many crossings", caller);
    else if (crossings_.size() % 2)
      complain("%s: odd number of crossings", caller);
    else if (crossings_.empty())
      complain("%s: no crossings at f1", caller);
    else if (!pairCrossings())
      complain("%s: improper crossing pairing at f1 %.2f", caller, chord);
    else
      return crossings_;
    return {};
  }

 private:
  struct Sample {
    float across, along, value;
  };
  struct Arc {
    std::vector<Sample> samples;  // sorted by `across`
    bool rising;

    Crossing crossingAt(float chord) const {
      const auto next = std::ranges::lower_bound(samples, chord, {}, &Sample::across);
      if (next == samples.begin()) return {next->along, next->value, rising};
      const Sample &a = next[-1], &b = *next;
      const float t = (chord - a.across) / (b.across - a.across);
      return {a.along + (b.along - a.along) * t, a.value + (b.value - a.value) * t, rising};
    }
  };

  bool pairCrossings() {
    std::vector<Crossing>& c = crossings_;
    std::ranges::sort(c, {}, &Crossing::along);
    for (size_t i = 0; i < c.size(); i += 2) {
      if (c[i].rising != c[i + 1].rising) continue;
      // Where the path passes a pixel twice, the order of its two crossings is chance.
      if (i + 2 == c.size() || c[i + 2].along - c[i + 1].along > kSlack || c[i + 1].rising == c[i + 2].rising)
        return false;
      std::swap(c[i + 1], c[i + 2]);
    }
    return true;
  }

  vec2 direction_;
  std::vector<Arc> arcs_;
  std::vector<Crossing> crossings_;
};

// The mean squared difference between the channel's values at the two ends of a chord.
float arcCorrelation(Chords& chords, const Bitmask& mask) {
  float first = INFINITY, last = -INFINITY;
  mask.forEachSetBit(mask.bounds(), [&](int32_t x, int32_t y) {
    first = std::min(first, chords.across({x, y}));
    last = std::max(last, chords.across({x, y}));
  });
  float sum = 0, pairs = 0;
  for (float chord = first; chord <= last; chord += 0.5f) {
    const std::span<const Crossing> c = chords.crossings(chord, "arcCorrelation");
    if (c.empty()) return INFINITY;
    for (size_t i = 0; i < c.size(); i += 2, pairs++)
      sum += (c[i].value - c[i + 1].value) * (c[i].value - c[i + 1].value);
  }
  return sum / pairs;
}

void arcInfill(Bitmap& channel, const Bitmask& mask, Chords& chords) {
  bool stopped = false;
  mask.forEachSetBit(mask.bounds(), [&](int32_t x, int32_t y) {
    if (stopped) return;
    const std::span<const Crossing> c = chords.crossings(chords.across({x, y}), "arcInfill");
    stopped = c.empty();
    const float along = chords.along({x, y});
    for (size_t i = 0; i < c.size(); i += 2) {
      if (along < c[i].along || along > c[i + 1].along) continue;
      const float length = c[i + 1].along - c[i].along, t = length > 0 ? (along - c[i].along) / length : 0;
      const float from = std::trunc(c[i].value), to = std::trunc(c[i + 1].value);
      channel.at(x, y) = clampToByte(roundToInt(from + (to - from) * t));
      break;
    }
  });
}

}  // namespace

void infillChannelWithBitmask(Bitmap& channel, const Bitmask& mask) {
  const std::vector<IPoint> path = determineOutsidePath(mask);
  if (path.empty()) return;
  std::optional<Chords> best;
  float least = 0;
  for (int32_t i = 0; i < kDirections; i++) {
    Chords chords(i, path, channel);
    if (const float difference = arcCorrelation(chords, mask); !best || difference < least)
      least = difference, best = std::move(chords);
  }
  arcInfill(channel, mask, *best);
}

}  // namespace VL::RedEye::PointEngine
