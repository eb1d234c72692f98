#include "redeye/hull-engine/pupil-mask.h"

#include "redeye/bitmap/fill-polygon.h"
#include "redeye/bitmap/lookup.h"

namespace VL::RedEye::HullEngine {
namespace {

// A linear contrast stretch. Where there is no contrast its numbers are infinite or NaN, and its result is 0.
struct Stretch {
  double factor, offset;

  uint8_t operator()(double sample) const {
    const double v = sample * factor + offset;
    return std::isfinite(v) ? clampToByte(roundToInt(v)) : 0;
  }
  Stretch toward(const Stretch& other, double share) const {
    return {factor + share * (other.factor - factor), offset + share * (other.offset - offset)};
  }
};

struct Range {
  int32_t low = 255, high = 0;
};

// Returns the range of the samples on the ray from the centre through the point, up to four pixels before and behind
// that.
Range rangeAcross(const Bitmap& map, LXPoint center, LXPoint point) {
  const double reach = std::min(0.8 * length(point - center), 4.0);
  const LXPoint outward = unit(point - center);
  Range range;
  for (int k = 0; k < std::max(roundToInt(2 * reach), 1); k++) {
    const LXPoint p = point + outward * (k - reach);
    const int32_t sample = bilinearLookup(map, float(p.x), float(p.y));
    range = {std::min(range.low, sample), std::max(range.high, sample)};
  }
  return range;
}

// Returns a stretch for each point of the hull, which maps the middle 80 % of the range there to 0 to 255.
std::vector<Stretch> stretchesOf(const Bitmap& map, const ConvexHull& hull, LXPoint center) {
  std::vector<Stretch> stretches;
  double usualHigh = 0;
  for (const LXPoint& point : hull) {
    const auto [low, high] = rangeAcross(map, center, point);
    const double factor = 255 / (0.8 * (high - low));
    stretches.push_back({factor, -factor * (low + 0.1 * (high - low))});
    usualHigh += high / double(hull.size());
  }

  // A glint on the edge can widen the range so far that the rest of the pupil hardly shows. There the stretch is
  // interpolated between the neighbours.
  constexpr int kEnough = 200;
  std::vector<int> shown;
  for (const Stretch& stretch : stretches) shown.push_back(stretch(usualHigh));
  if (std::ranges::max(shown) <= kEnough) return stretches;
  for (size_t i = 0; i < stretches.size(); i++) {
    if (shown[i] >= kEnough) continue;
    int back = 1, forth = 1;
    while (around(shown, i, -back) <= kEnough) back++;
    while (around(shown, i, forth) <= kEnough) forth++;
    stretches[i] = around(stretches, i, -back).toward(around(stretches, i, forth), double(back) / (back + forth));
  }
  return stretches;
}

}  // namespace

void stretchAcrossHull(const Bitmap& recognition, const ConvexHull& hull, Bitmap& mask) {
  const LXPoint center = centroidOf(hull);
  const std::vector<Stretch> stretches = stretchesOf(recognition, hull, center);
  for (size_t i = 0; i < hull.size(); i++) {
    const LXPoint first = hull[i], second = around(hull, i, 1);
    const Line from = lineThrough(center, first), to = lineThrough(center, second);
    const LXPoint sector[] = {center, center + (first - center) * 6, center + (second - center) * 6};
    const Stretch &start = stretches[i], &end = around(stretches, i, 1);
    forEachPixelIn(sector, mask.bounds(), [&](int32_t x, int32_t y) {
      const LXPoint p{double(x), double(y)};
      mask.at(x, y) = start.toward(end, from(p) / (from(p) - to(p)))(recognition.at(x, y));
    });
  }
}

void renderHullField(const ConvexHull& hull, Bitmap& field) {
  constexpr double kSolid = 1;
  const ConvexHull solid = widenedHull(hull, kSolid), rim = widenedHull(hull, kHullReach);
  const BitmapRect filled = fillPolygon(solid, field);
  for (int32_t y = filled.minrow; y < filled.maxrow; y++)
    for (int32_t x = filled.mincol; x < filled.maxcol; x++) field.at(x, y) = field.at(x, y) > 120 ? 255 : 0;

  for (size_t i = 0; i < hull.size(); i++) {
    const Line edge = lineThrough(hull[i], around(hull, i, 1));
    const LXPoint band[] = {solid[i], around(solid, i, 1), around(rim, i, 1), rim[i]};
    forEachPixelIn(band, field.bounds(), [&](int32_t x, int32_t y) {
      const double share = (kHullReach + edge({double(x), double(y)})) / (kHullReach - kSolid);
      field.at(x, y) = std::max(field.at(x, y), clampToByte(roundToInt(255 * share)));
    });
  }
}

}  // namespace VL::RedEye::HullEngine
