// Geometry of a camera that is rotated about its centre. Used by filters that correct perspective, and by the
// estimators that find the angles. Angles are in radians.
#pragma once
#include <array>

#include "Lattix/Color/Matrix3.h"
#include "Lattix/Geometry.h"
#include "core/vec.h"

namespace VL::Perspective {

struct Line {
  vec2 a, b;
};
using Quad = std::array<vec2, 4>;

// Applies a homography: multiplies (x, y, 1) by the matrix and divides by the third component.
vec2 project(const LXMatrix3&, vec2);
// The camera matrix, which maps directions to pixels. The focal length is for a full frame of 36 by 24 mm.
LXMatrix3 computeCameraIntrinsics(const LXRect& extent, double focalLength);
// The rotation that undoes the camera's: Rz(-roll) · Ry(-yaw) · Rx(-pitch).
LXMatrix3 getRotation(float pitch, float yaw, float roll);

// These rectangles are (x, y, width, height).
bool pointInBounds(vec2, vec4 rectangle);  // false for a point on the edge
vec4 bbox(const Quad&);                    // bounding box; ignores NaN

// The point where the lines through two segments meet. False, with `point` unchanged, if they are nearly parallel; the
// limit is meant for pixels.
bool intersect(const Line&, const Line&, vec2& point);
// Clips the line origin + t * direction to (min x, min y, max x, max y), and returns the range of t. A direction of 0
// along an axis sets no limit there. False if the ray from the origin misses the rectangle; the range is set even then.
bool intersect(vec2 origin, vec2 direction, vec4 corners, float& tmin, float& tmax);

// Angles from two segments, p0 to p1 and p2 to p3, which are parallel in the scene. Points are relative to the optical
// axis, in focal lengths. All results are between -pi/2 and pi/2.
float keystoneV(vec2 p0, vec2 p1, vec2 p2, vec2 p3);  // pitch that makes vertical lines parallel
float keystoneH(vec2 p0, vec2 p1, vec2 p2, vec2 p3);  // yaw that makes horizontal lines parallel
// The roll that is left after pitch and yaw: the angle of the line between the two segments to the
// vertical or horizontal.
float horizonV(vec2 p0, vec2 p1, vec2 p2, vec2 p3, float pitch, float yaw);
float horizonH(vec2 p0, vec2 p1, vec2 p2, vec2 p3, float pitch, float yaw);

}  // namespace VL::Perspective
