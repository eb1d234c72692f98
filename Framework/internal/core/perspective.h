// The geometry of a camera that turns about its own centre: for the filters that correct perspective, and for the
// estimators that find out by how much. Angles are in radians.
#pragma once
#include <array>

#include "Lattix/Geometry.h"
#include "Lattix/Matrix3.h"
#include "core/vec.h"

namespace VL::Perspective {

struct Line {
  vec2 a, b;
};
using Quad = std::array<vec2, 4>;

// What a matrix makes of (x, y, 1), divided by its third component.
vec2 project(const LXMatrix3&, vec2);
// From directions to pixels. The picture's diagonal stands for that of a frame of 36 by 24 millimetres.
LXMatrix3 computeCameraIntrinsics(const LXRect& extent, double focalLength);
// Undoes a turn of the camera: Rz(-roll) · Ry(-yaw) · Rx(-pitch).
LXMatrix3 getRotation(float pitch, float yaw, float roll);

// These rectangles are (x, y, width, height).
bool pointInBounds(vec2, vec4 rectangle);  // not on its edge
vec4 bbox(const Quad&);                    // passes over coordinates that are no numbers

// Where the lines through two segments meet. False, leaving the point alone, for lines that are as good as parallel
// when their coordinates are pixels.
bool intersect(const Line&, const Line&, vec2& point);
// Between which multiples of its direction a line is within (min x, min y, max x, max y); an axis along which it
// doesn't move sets no limit. False when the ray from the origin misses; the limits are written all the same.
bool intersect(vec2 origin, vec2 direction, vec4 corners, float& tmin, float& tmax);

// Angles from two segments, p0 to p1 and p2 to p3, that are parallel in the scene. Points count from the optical axis,
// in focal lengths. All results lie within a quarter turn of 0.
float keystoneV(vec2 p0, vec2 p1, vec2 p2, vec2 p3);  // the pitch that makes upright ones parallel
float keystoneH(vec2 p0, vec2 p1, vec2 p2, vec2 p3);  // the yaw that makes level ones parallel
// The roll that is left after a pitch and a yaw: of the line between the two, against the vertical or the horizontal.
float horizonV(vec2 p0, vec2 p1, vec2 p2, vec2 p3, float pitch, float yaw);
float horizonH(vec2 p0, vec2 p1, vec2 p2, vec2 p3, float pitch, float yaw);

}  // namespace VL::Perspective
