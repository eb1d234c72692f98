// Maps of the plane that keep lines straight, as a camera does. A matrix takes (x, y, 1) to a point times its depth;
// where the depth is 0 lies the horizon.
#pragma once
#include <optional>

#include "Lattix/Matrix3.h"
#include "filters/geometry/warp-geometry.h"

struct Homography {
  LXMatrix3 forward, inverse;
  static std::optional<Homography> of(const LXMatrix3& forward);  // nothing when it is singular, or not finite
};

struct Quadrilateral {
  LXPoint bottomLeft, bottomRight, topRight, topLeft;
  Points corners() const { return {bottomLeft, bottomRight, topRight, topLeft}; }
};
// From the unit square onto the corners. The depth at the bottom left is 1.
std::optional<Homography> computeHomogeneousPerspectiveTransformAndInverse(const Quadrilateral&);

// Kernels take no smaller depth than this, so that what lies behind the horizon is far away and not mirrored.
inline constexpr double kLeastDepth = 0.000001;
// Of what kernels make of a rectangle, also where it lies behind the horizon.
LXRect boundsThrough(const LXMatrix3&, const LXRect&);
// Of what a picture in the rectangle shows: nothing that has less than the least depth.
LXRect boundsBeforeHorizon(const LXMatrix3&, const LXRect&, double leastDepth = kLeastDepth);

// An image within an extent, whose points the matrix takes to those of the source. The source's coordinates count from
// `origin` there.
Ref<VLImage> projected(const Ref<VLImage>& source, const LXMatrix3& toSource, const LXRect& extent,
                       LXPoint origin = {});
// The same with the whole picture, which lies in the extent then. That of a clamped source goes on around it.
Ref<VLImage> projectedWhole(const Ref<VLImage>& source, const LXMatrix3& toSource, const LXRect& extent,
                            LXPoint origin = {});
inline Ref<VLVector> rowOf(const LXMatrix3& m, size_t row) { return VLVector::vectorWithValues(&m[3 * row], 3); }
