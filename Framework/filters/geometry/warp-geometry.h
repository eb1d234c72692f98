// The plane geometry from which filters get their extents and the regions that they read. Bounds of
// points that are not all finite are the infinite rectangle.
#pragma once
#include <cmath>
#include <numbers>

#include "filters/filter-kit.h"

inline constexpr double kPi = std::numbers::pi;

inline LXPoint operator+(LXPoint a, LXPoint b) { return {a.x + b.x, a.y + b.y}; }
inline LXPoint operator-(LXPoint a, LXPoint b) { return {a.x - b.x, a.y - b.y}; }
inline LXPoint operator*(LXPoint p, double k) { return {p.x * k, p.y * k}; }
inline double dot(LXPoint a, LXPoint b) { return a.x * b.x + a.y * b.y; }
inline double length(LXPoint p) { return std::sqrt(dot(p, p)); }
inline LXPoint direction(double angle) { return {std::cos(angle), std::sin(angle)}; }
inline LXPoint turned(LXPoint p, double angle) {
  return LXPointApplyAffineTransform(p, LXAffineTransformMakeRotation(angle));
}

inline LXPoint pointOf(const Ref<VLVector>& v) { return {v->X(), v->Y()}; }
inline Ref<VLVector> vec(LXPoint p) { return vec(p.x, p.y); }

using Points = std::vector<LXPoint>;
using PointMap = std::function<LXPoint(LXPoint)>;

Points cornersOf(const LXRect&);  // in the order of its outline
// What is left of a convex outline on the side of a line to which the normal points.
Points clipToHalfplane(const Points& outline, LXPoint onLine, LXPoint normal);
double farthestFrom(LXPoint, const Points&);  // 0 without points
// Where a rectangle lies around a point: its distances, and its angles, which go all around where it holds the point.
struct Surroundings {
  double nearest, farthest, from, to;
};
Surroundings surroundings(LXPoint center, const LXRect&);

LXRect boundsOf(const Points&);
inline LXRect squareAround(LXPoint c, double radius) { return {c.x - radius, c.y - radius, 2 * radius, 2 * radius}; }
// Of the part of a ring between two angles, the first of which is the smaller.
LXRect boundsOfSector(LXPoint center, double innerRadius, double outerRadius, double from, double to);
// Of what becomes of a rectangle when points move along their rays from the centre and stay in order on them. It then
// reaches farthest at its corners, or where its edges pass the centre.
LXRect boundsThroughCentre(const LXRect&, LXPoint center, const PointMap&);

// A warp reads no more than the pixels beside a place. So a picture is reduced before one that makes its pixels so much
// smaller, by halves, and leaves as much for the warp as a transform does for its sampler. 1 where there is no need.
double reductionBefore(double scale);

// What a stretch of a tiled axis reads of the tile: its own part, when it lies within one tile.
struct Stretch {
  double start, length;
};
Stretch readOfTile(double from, double length, double origin, double size);
// The same of a part of the tile; none of it has no length.
Stretch readOfTile(double from, double length, double origin, double size, Stretch part);

// The region of a warp that moves x and y by themselves, and keeps the order of both.
Region throughCorners(PointMap);
// The region of a kernel that reads the same rectangle wherever it is.
inline Region always(const LXRect& r) {
  return [r](int, LXRect) { return r; };
}

// The pixel under the point, everywhere: what is left of an effect that has shrunk to that point.
Ref<VLImage> centerPixelImage(const Ref<VLImage>&, LXPoint center);
