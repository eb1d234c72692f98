/*
 * Computes, for warps, which part of an image a given rectangle of the result needs, and how far
 * effects extend. Shapes are reduced to a few decisive points, and boundsOf() turns these into a
 * rectangle; the sector, centre and corner functions all end there, and so share its handling of
 * values that are not finite. The tile functions work on one axis at a time.
 */
#include "filters/geometry/warp-geometry.h"

#include "core/halvings-to.h"

Points cornersOf(const LXRect& r) {
  return {{r.x, r.y}, {r.x + r.width, r.y}, {r.x + r.width, r.y + r.height}, {r.x, r.y + r.height}};
}

Points clipToHalfplane(const Points& outline, LXPoint onLine, LXPoint normal) {
  Points kept;
  for (size_t i = 0; i < outline.size(); ++i) {
    const LXPoint from = outline[i], to = outline[(i + 1) % outline.size()];
    const double d0 = dot(from - onLine, normal), d1 = dot(to - onLine, normal);
    // A point exactly on the line isn't kept here. If the next one is inside, the crossing below
    // adds it once, since d0 is 0.
    if (d0 > 0) kept.push_back(from);
    // The signs differ, so d0 - d1 is not 0. Distances of 3 and -1 put the crossing at 3 / 4 of
    // the way.
    if ((d0 > 0) != (d1 > 0)) kept.push_back(from + (to - from) * (d0 / (d0 - d1)));
  }
  return kept;
}

double farthestFrom(LXPoint center, const Points& points) {
  double farthest = 0;
  for (const LXPoint p : points) farthest = std::max(farthest, length(p - center));
  return farthest;
}

Surroundings surroundings(LXPoint center, const LXRect& r) {
  const LXPoint nearest{std::clamp(center.x, LXRectGetMinX(r), LXRectGetMaxX(r)),
                        std::clamp(center.y, LXRectGetMinY(r), LXRectGetMaxY(r))};
  const Points corners = cornersOf(r);
  const double near = length(nearest - center), far = farthestFrom(center, corners);
  // Taken also for a centre on the border, whose nearest distance is 0 as well.
  if (!(near > 0)) return {0, far, -kPi, kPi};
  // From outside, the rectangle covers less than half a turn.
  const LXPoint middle = LXPoint{LXRectGetMidX(r), LXRectGetMidY(r)} - center;
  const double toMiddle = std::atan2(middle.y, middle.x);
  double low = 0, high = 0;
  for (const LXPoint corner : corners) {
    // Angles are measured from the direction of the middle, so that the jump of atan2() at half a
    // turn can't fall within the rectangle. The sums returned may therefore lie beyond ±kPi.
    const LXPoint p = turned(corner - center, -toMiddle);
    const double angle = std::atan2(p.y, p.x);
    low = std::min(low, angle);
    high = std::max(high, angle);
  }
  return {near, far, toMiddle + low, toMiddle + high};
}

LXRect boundsOf(const Points& points) {
  if (points.empty()) return LXRectNull;
  LXPoint low = points[0], high = low;
  for (const LXPoint p : points) {
    // Tested as floats: 1e39 is finite as a double, but counts as infinite here.
    if (!std::isfinite(static_cast<float>(p.x)) || !std::isfinite(static_cast<float>(p.y))) return LXRectInfinite;
    low = {std::min(low.x, p.x), std::min(low.y, p.y)};
    high = {std::max(high.x, p.x), std::max(high.y, p.y)};
  }
  return {low.x, low.y, high.x - low.x, high.y - low.y};
}

LXRect boundsOfSector(LXPoint center, double innerRadius, double outerRadius, double from, double to) {
  Points points;
  for (const double angle : {from, to})
    for (const double radius : {innerRadius, outerRadius}) points.push_back(center + direction(angle) * radius);
  constexpr LXPoint kAxes[] = {{1, 0}, {0, 1}, {-1, 0}, {0, -1}};
  for (int k = 0; k < 4; ++k) {
    // A sector bulges past its four ends where it crosses an axis. The fraction of turns is the
    // way from the first angle on to the axis: for a sector from -45 to 45 degrees, the axis at 0
    // is 45 degrees on, within its 90, and that at 90 is 135 on, and left out.
    const double turns = (k * kPi / 2 - from) / (2 * kPi);
    if ((turns - std::floor(turns)) * 2 * kPi <= to - from)
      points.push_back(center + kAxes[k] * std::max(innerRadius, outerRadius));
  }
  return boundsOf(points);
}

LXRect boundsThroughCentre(const LXRect& r, LXPoint center, const PointMap& map) {
  if (LXRectIsNull(r) || LXRectIsInfinite(r)) return r;
  Points points = cornersOf(r);
  // Where an edge passes the centre, its nearest point can be moved farther than the corners,
  // which alone would give too small a rectangle.
  if (LXRectGetMinX(r) < center.x && center.x < LXRectGetMaxX(r))
    points.insert(points.end(), {{center.x, r.y}, {center.x, r.y + r.height}});
  if (LXRectGetMinY(r) < center.y && center.y < LXRectGetMaxY(r))
    points.insert(points.end(), {{r.x, center.y}, {r.x + r.width, center.y}});
  std::ranges::transform(points, points.begin(), map);
  return boundsOf(points);
}

double reductionBefore(double scale) { return std::ldexp(1, -VL::halvings_to(scale)); }

Stretch readOfTile(double from, double length, double origin, double size) {
  const double first = std::floor((from - origin) / size), last = std::floor((from + length - origin) / size);
  // With an origin of 0 and a size of 100, 250 to 280 reads 50 to 80, but 280 to 310 crosses a
  // border and reads the whole tile.
  return first == last ? Stretch{from - first * size, length} : Stretch{origin, size};
}

Stretch readOfTile(double from, double length, double origin, double size, Stretch part) {
  const double first = std::floor((from - origin) / size), start = from - first * size, end = start + length;
  const double partEnd = part.start + part.length;
  if (length >= size) return part;
  // A range that exceeds the tile's end continues at its beginning.
  const double over = end - size;
  // The range may meet the part before the tile's end, after wrapping, or both. For a part from 20
  // to 50 in a tile of 100, a range from 40 to 60 reads 40 to 50; one from 80 to 130 wraps to 30
  // and reads 20 to 30; one from 40 to 130 does both and reads all of it.
  const bool late = start < partEnd;
  const bool early = over > part.start;
  const double low = early ? part.start : std::max(start, part.start);
  const double high = late ? std::min(end, partEnd) : std::min(over, partEnd);
  return {low, late || early ? std::max(high - low, 0.0) : 0};
}

Region throughCorners(PointMap map) {
  return [map = std::move(map)](int, const LXRect& r) {
    if (LXRectIsNull(r) || LXRectIsInfinite(r)) return r;
    return boundsOf({map({r.x, r.y}), map({r.x + r.width, r.y + r.height})});
  };
}

Ref<VLImage> centerPixelImage(const Ref<VLImage>& image, LXPoint center) {
  return image->imageByCroppingToRect({std::floor(center.x), std::floor(center.y), 1, 1})->imageByClampingToExtent();
}
