/*
 * Turns camera angles into matrices, and finds such angles from pairs of lines. keystoneV and
 * keystoneH take pitch or yaw from the vanishing point of two lines, and horizonV and horizonH
 * turn the points by pitch and yaw and measure the roll that is left. Vanishing points are
 * homogeneous, so parallel lines need no special case until a division.
 */
#include "core/perspective.h"

#include <cmath>
#include <numbers>

namespace VL::Perspective {
namespace {

constexpr double kPi = std::numbers::pi;

LXTriple cross(const LXTriple& a, const LXTriple& b) {
  return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}

// The intersection of two lines in homogeneous coordinates, which parallel lines have too.
LXTriple vanishingPoint(vec2 p0, vec2 p1, vec2 p2, vec2 p3) {
  const auto lineThrough = [](vec2 a, vec2 b) { return cross({a.x, a.y, 1}, {b.x, b.y, 1}); };
  // The lines y = 0 and y = 1, both drawn from x = 0 to 1, meet at (-1, 0, 0): a pure direction,
  // for which keystoneH gives 0.
  return cross(lineThrough(p0, p1), lineThrough(p2, p3));
}

// Maps an angle to -pi/2 to pi/2, as lines have no direction.
float folded(double angle) {
  // One step is enough, as atan2 stays within pi and horizonV's shift goes no lower than -3pi/2.
  // For example, 3pi/4 becomes -pi/4.
  if (angle < -kPi / 2) angle += kPi;
  if (angle > kPi / 2) angle -= kPi;
  return static_cast<float>(angle);
}

// The angle of the line from the middle of p1 and p3 to the middle of p0 and p2, after the rotation.
double angleBetween(vec2 p0, vec2 p1, vec2 p2, vec2 p3, float pitch, float yaw) {
  const LXMatrix3 r = getRotation(pitch, yaw, 0);
  // Twice the vector between the middles, which is fine as atan2 ignores length.
  const vec2 d = project(r, p0) + project(r, p2) - project(r, p1) - project(r, p3);
  return std::atan2(double{d.y}, double{d.x});
}

}  // namespace

vec2 project(const LXMatrix3& m, vec2 p) {
  const auto [x, y, z] = LXMatrix3Apply(m, {p.x, p.y, 1});
  return {static_cast<float>(x / z), static_cast<float>(y / z)};
}

LXMatrix3 computeCameraIntrinsics(const LXRect& extent, double focalLength) {
  // Scales by the diagonals: 50 mm on 3600 by 2400 pixels gives 5000 pixels.
  const double f = focalLength / std::hypot(36, 24) * std::hypot(extent.width, extent.height);
  return {f, 0, LXRectGetMidX(extent), 0, f, LXRectGetMidY(extent), 0, 0, 1};
}

LXMatrix3 getRotation(float pitch, float yaw, float roll) {
  const auto cosineAndSine = [](double angle) { return std::pair(std::cos(angle), std::sin(angle)); };
  const auto [cx, sx] = cosineAndSine(pitch);
  const auto [cy, sy] = cosineAndSine(yaw);
  const auto [cz, sz] = cosineAndSine(roll);
  const LXMatrix3 x{1, 0, 0, 0, cx, sx, 0, -sx, cx}, y{cy, 0, -sy, 0, 1, 0, sy, 0, cy},
      z{cz, sz, 0, -sz, cz, 0, 0, 0, 1};
  return LXMatrix3Multiply(z, LXMatrix3Multiply(y, x));
}

bool pointInBounds(vec2 p, vec4 r) { return r.x < p.x && p.x < r.x + r.z && r.y < p.y && p.y < r.y + r.w; }

vec4 bbox(const Quad& quad) {
  vec2 low = quad[0], high = low;
  for (const vec2 p : quad) {
    low = {std::fmin(low.x, p.x), std::fmin(low.y, p.y)};
    high = {std::fmax(high.x, p.x), std::fmax(high.y, p.y)};
  }
  return {low.x, low.y, high.x - low.x, high.y - low.y};
}

bool intersect(const Line& first, const Line& second, vec2& point) {
  const auto [x, y, z] = vanishingPoint(first.a, first.b, second.a, second.b);
  // z is the product of the segments' lengths and the sine of their angle, so for two of 100
  // pixels the limit is about 0.000001 radians.
  if (std::fabs(z) < 0.01) return false;
  point = {static_cast<float>(x / z), static_cast<float>(y / z)};
  return true;
}

bool intersect(vec2 origin, vec2 direction, vec4 corners, float& tmin, float& tmax) {
  const auto slab = [](float from, float step, float low, float high) {
    if (step == 0) return vec2{-INFINITY, INFINITY};
    // Swaps the edges for a negative step, so that entry precedes exit: from 10 by -2 through 0 to
    // 4 gives 3 and 5.
    return ((step > 0 ? vec2{low, high} : vec2{high, low}) - from) / step;
  };
  const vec2 x = slab(origin.x, direction.x, corners.x, corners.z),
             y = slab(origin.y, direction.y, corners.y, corners.w);
  tmin = std::fmax(x.x, y.x);
  tmax = std::fmin(x.y, y.y);
  return !(tmax < 0 || tmax < tmin);
}

float keystoneV(vec2 p0, vec2 p1, vec2 p2, vec2 p3) {
  const auto [x, y, z] = vanishingPoint(p0, p1, p2, p3);
  // Swapping the segments negates the vector and turns the angle by pi, which folded() removes.
  return folded(-std::atan2(z, -y));
}

float keystoneH(vec2 p0, vec2 p1, vec2 p2, vec2 p3) {
  const auto [x, y, z] = vanishingPoint(p0, p1, p2, p3);
  return folded(-std::atan2(-z, -x));
}

float horizonV(vec2 p0, vec2 p1, vec2 p2, vec2 p3, float pitch, float yaw) {
  return folded(angleBetween(p0, p1, p2, p3, pitch, yaw) - kPi / 2);
}

float horizonH(vec2 p0, vec2 p1, vec2 p2, vec2 p3, float pitch, float yaw) {
  return folded(angleBetween(p0, p1, p2, p3, pitch, yaw));
}

}  // namespace VL::Perspective
