#include "redeye/hull-engine/shape-improvement.h"

#include "redeye/bitmap/lookup.h"
#include "redeye/hull-engine/bent-trace.h"

namespace VL::RedEye::HullEngine {
namespace {

// Returns the angle of the edge, with y downward. The gradient field's own angles have y upward.
double edgeAngleAt(const Bitmap& gradient, LXPoint p) {
  return 2 * kPi - bilinearFloat4LookupComponents(gradient, float(p.x), float(p.y))[3];
}

Points checkpointsOf(const Shape& shape, const Bitmap& gradient) {
  constexpr size_t kMost = 100;
  constexpr double kTolerance = 10 * kPi / 180;
  Points checkpoints;
  for (const ShapePoint& p : shape)
    if (checkpoints.size() < kMost && std::abs(wrapped(edgeAngleAt(gradient, p.position) - p.angle)) < kTolerance)
      checkpoints.push_back(p.position);
  return checkpoints;
}

// Removes the most crowded checkpoints, until at most ten are left and each has enough room.
void thinOut(Points& checkpoints, double leastRoom) {
  while (checkpoints.size() >= 2) {
    size_t crowded = 0;
    double least = HUGE_VAL;
    for (size_t i = 0; i < checkpoints.size(); i++) {
      const LXPoint p = checkpoints[i];
      const double room = std::sqrt(length(p - around(checkpoints, i, -1)) * length(around(checkpoints, i, 1) - p));
      if (room < least) {
        least = room;
        crowded = i;
      }
    }
    if (checkpoints.size() <= 10 && least >= leastRoom) return;
    checkpoints.erase(checkpoints.begin() + ptrdiff_t(crowded));
  }
}

struct Mean {
  double sum = 0;
  int count = 0;
  void add(double v) {
    sum += v;
    count++;
  }
  double value() const { return sum / count; }
};

// The means of a map in strips a pixel wide that lie along an edge, from the inside outward.
class Profile {
 public:
  Profile(const Bitmap& map, LXPoint center, LXPoint outward, int width, int height) : strips_(size_t(height)) {
    const LXPoint along = LXPoint{-outward.y, outward.x} * (width / 2.0), across = outward * (height / 2.0);
    const LXPoint corners[] = {center + along + across, center + along - across, center - along - across,
                               center - along + across};
    forEachPixelIn(corners, map.bounds(), [&](int32_t x, int32_t y) {
      const double depth = dot(LXPoint{double(x), double(y)} - center, outward) + height / 2.0;
      if (depth > 0 && depth < height) strips_[size_t(depth)].add(map.at(x, y));
    });
    for (size_t i = 1; i < strips_.size(); i++)
      if (strips_[i - 1].count && strips_[i].count) valid_.push_back(i);
  }

  bool falls() const {
    return std::ranges::any_of(valid_, [&](size_t i) { return value(i - 1) > value(i); });
  }

  // Returns how far from the centre the profile first falls to a fifth of the way from its dark level to its bright
  // one; 0 if it doesn't have both.
  double edge() const {
    double average = 0;
    for (const size_t i : valid_) average += value(i) / double(strips_.size());
    Mean dark, bright;
    for (const size_t i : valid_) (value(i) >= average ? bright : dark).add(value(i));
    if (!dark.count || !bright.count) return 0;

    const double level = std::lerp(dark.value(), bright.value(), 0.2), half = double(strips_.size()) / 2;
    for (const size_t i : valid_)
      if (i + 1 < strips_.size() && strips_[i + 1].count && value(i) > level && value(i + 1) <= level)
        return double(i) + (level - value(i)) / (value(i + 1) - value(i)) - half;
    return half - 1;
  }

 private:
  double value(size_t i) const { return strips_[i].value(); }

  std::vector<Mean> strips_;
  std::vector<size_t> valid_;  // strips that have pixels and follow one that has some
};

std::optional<Shape> tracedThrough(const Points& checkpoints, const Bitmap& gradient) {
  const auto edge = [&](LXPoint p) { return direction(edgeAngleAt(gradient, p)); };
  Points outline;
  for (size_t i = 0; i < checkpoints.size(); i++) {
    const LXPoint from = checkpoints[i], to = around(checkpoints, i, 1);
    if (length(to - from) <= 0.25) return std::nullopt;
    const Points way = bentTrace(from, to, edge).value_or(Points{from + edge(from) * 0.5});
    outline.push_back(from);
    outline.insert(outline.end(), way.begin(), way.end());
  }
  return shapeOf(outline);
}

}  // namespace

std::optional<Shape> improvedShape(const Shape& shape, const SearchImages& images) {
  double perimeter = 0;
  for (size_t i = 0; i < shape.size(); i++) perimeter += length(around(shape, i, 1).position - shape[i].position);
  Points checkpoints = checkpointsOf(shape, images.gradient);
  thinOut(checkpoints, 0.1 * perimeter);
  if (checkpoints.size() < 2) return shape;

  const double size = 0.41 * perimeter;
  const int width = std::clamp(roundToInt(0.4 * size), 3, 10), height = std::clamp(roundToInt(0.8 * size), 6, 30);
  for (LXPoint& checkpoint : checkpoints) {
    const LXPoint outward = direction(edgeAngleAt(images.gradient, checkpoint) - kPi / 2);
    const Profile profile(images.recognition, checkpoint, outward, width, height);
    if (!profile.falls()) return std::nullopt;
    checkpoint = checkpoint + outward * profile.edge();
  }
  return tracedThrough(checkpoints, images.gradient);
}

}  // namespace VL::RedEye::HullEngine
