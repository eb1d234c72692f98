// Plane geometry with which filters compute extents and regions of interest. The bounds of points that are not all
// finite are the infinite rectangle.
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

Points cornersOf(const LXRect&);  // counterclockwise, from the bottom left
// Clips a convex polygon at a line, and keeps the side to which the normal points.
Points clipToHalfplane(const Points& outline, LXPoint onLine, LXPoint normal);
double farthestFrom(LXPoint, const Points&);  // 0 if there are no points
// The distances and angles at which a rectangle lies around a point. The angles are a full turn if it contains the
// point.
struct Surroundings {
  double nearest, farthest, from, to;
};
Surroundings surroundings(LXPoint center, const LXRect&);

LXRect boundsOf(const Points&);
inline LXRect squareAround(LXPoint c, double radius) { return {c.x - radius, c.y - radius, 2 * radius, 2 * radius}; }
// Returns the bounds of the part of a ring between two angles, the smaller one first.
LXRect boundsOfSector(LXPoint center, double innerRadius, double outerRadius, double from, double to);
// Returns the bounds of a rectangle whose points are moved along their rays from the centre, and stay in order there.
// These are given by its corners, and by the points where its edges pass the centre.
LXRect boundsThroughCentre(const LXRect&, LXPoint center, const PointMap&);

// A warp only samples the pixels next to a position. So an image that becomes much smaller must be scaled down first:
// returns by how much, as a power of a half, or 1. The rest of the reduction is left to the warp, as transforms leave
// it to their sampler.
double reductionBefore(double scale);

// Returns the range of a tile that a range on a tiled axis reads: the whole tile, unless it lies within one.
struct Stretch {
  double start, length;
};
Stretch readOfTile(double from, double length, double origin, double size);
// Returns the range that is read of a part of the tile; its length is 0 if nothing of the part is read.
Stretch readOfTile(double from, double length, double origin, double size, Stretch part);

// Region of interest of a warp that moves x and y independently, and keeps the order on each axis.
Region throughCorners(PointMap);
// Region of interest of a kernel that always reads the same rectangle.
inline Region always(const LXRect& r) {
  return [r](int, LXRect) { return r; };
}

// Returns an infinite image of the pixel under the point, which remains of an effect whose size is 0.
Ref<VLImage> centerPixelImage(const Ref<VLImage>&, LXPoint center);
