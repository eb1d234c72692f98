// Homographies: maps of the plane that keep lines straight, as a camera does. A matrix maps (x, y, 1) to a point
// multiplied by its depth. On the horizon the depth is 0.
#pragma once
#include <optional>

#include "Lattix/Color/Matrix3.h"
#include "filters/geometry/warp-geometry.h"

struct Homography {
  LXMatrix3 forward, inverse;
  static std::optional<Homography> of(const LXMatrix3& forward);  // nothing if the matrix is singular or not finite
};

struct Quadrilateral {
  LXPoint bottomLeft, bottomRight, topRight, topLeft;
  Points corners() const { return {bottomLeft, bottomRight, topRight, topLeft}; }
};
// Returns the map from the unit square to the corners. The depth at the bottom left is 1.
std::optional<Homography> computeHomogeneousPerspectiveTransformAndInverse(const Quadrilateral&);

// Kernels clamp the depth to this, so that points behind the horizon are far away instead of mirrored.
inline constexpr double kLeastDepth = 0.000001;
// Returns the bounds of a rectangle as kernels map it, including its part behind the horizon.
LXRect boundsThrough(const LXMatrix3&, const LXRect&);
// Returns the bounds of the part of a mapped rectangle that has at least this depth.
LXRect boundsBeforeHorizon(const LXMatrix3&, const LXRect&, double leastDepth = kLeastDepth);

// Warps an image: the matrix maps positions in the result to those in the source, relative to `origin`. The result is
// cropped to the extent.
Ref<VLImage> projected(const Ref<VLImage>& source, const LXMatrix3& toSource, const LXRect& extent,
                       LXPoint origin = {});
// Like projected(), for an extent that contains the whole result. A clamped source then also continues around it.
Ref<VLImage> projectedWhole(const Ref<VLImage>& source, const LXMatrix3& toSource, const LXRect& extent,
                            LXPoint origin = {});
inline Ref<VLVector> rowOf(const LXMatrix3& m, size_t row) { return VLVector::vectorWithValues(&m[3 * row], 3); }
