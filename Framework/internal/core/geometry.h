// Integer geometry for tiles and textures, the transform of the render graph, and the matrix that kernel arguments
// carry.
#pragma once
#include <cstdint>

#include "Lattix/Geometry.h"
#include "core/vec.h"

struct IPoint {
  int32_t x = 0, y = 0;
  bool operator==(const IPoint&) const = default;
};
struct ISize {
  uint64_t width = 0, height = 0;
  bool operator==(const ISize&) const = default;
};
struct IRect {
  int32_t x = 0, y = 0;
  uint64_t width = 0, height = 0;
  bool operator==(const IRect&) const = default;
};
inline constexpr IRect IRectNull{INT32_MAX, INT32_MAX, 0, 0};
inline constexpr IRect IRectInfinite{-INT32_MAX, -INT32_MAX, UINT32_MAX, UINT32_MAX};

// The smallest rectangle around the given one; edges within 1e-6 of an integer are rounded.
IRect IRectFromLXRect(const LXRect&);
LXRect LXRectFromIRect(const IRect&);

// A 3 × 3 matrix by rows. `type`: 2 for the identity, 1 for scale and translation only, 0 for anything else.
struct mat3 {
  float m0 = 0, m1 = 0, m2 = 0, m3 = 0, m4 = 0, m5 = 0, m6 = 0, m7 = 0, m8 = 0;
  int32_t type = 0;
  int32_t classify() const {
    if (m1 != 0 || m3 != 0 || m6 != 0 || m7 != 0 || m8 != 1) return 0;
    return m0 == 1 && m4 == 1 && m2 == 0 && m5 == 0 ? 2 : 1;
  }
};
static_assert(sizeof(mat3) == 40);

namespace VL {

// The layout of LXAffineTransform. A * B applies A first.
struct Affine {
  double a = 1, b = 0, c = 0, d = 1, tx = 0, ty = 0;
  constexpr Affine() = default;
  constexpr Affine(double a, double b, double c, double d, double tx, double ty)
      : a(a), b(b), c(c), d(d), tx(tx), ty(ty) {}
  constexpr Affine(const LXAffineTransform& m) : a(m.a), b(m.b), c(m.c), d(m.d), tx(m.tx), ty(m.ty) {}
  constexpr operator LXAffineTransform() const { return {a, b, c, d, tx, ty}; }
  bool operator==(const Affine&) const = default;

  Affine inverse() const;  // all zero, with a log message, if it is singular
  bool isIdentity() const { return *this == Affine(); }
  bool isNearIdentity(double epsilon) const;
  // Quarter turns, mirrors and whole translations: each pixel of the result is exactly one of the source.
  bool isOrientationWithIntegralTranslation() const;
  bool isAxisAligned() const;               // rectangles stay rectangles
  LXRect applyToRect(const LXRect&) const;  // bounding box, with small rounding errors removed
};
bool is_near_integral(const LXRect&, double epsilon);  // whether origin and size are nearly integers
inline Affine operator*(const Affine& first, const Affine& second) { return LXAffineTransformConcat(first, second); }

// Edges that are nearer than this to each other or to an integer count as equal, because transforms round.
inline constexpr double kSnap = 0.001;

// The whole pixels that a rectangle touches, at least one in each direction. Edges within the tolerance
// are rounded first.
LXRect pixels_around(const LXRect&, double tolerance = kSnap);
// The whole pixels inside a rectangle. In a direction without any, the pixel at its middle.
LXRect pixels_within(const LXRect&, double tolerance = kSnap);

// A rectangle for chained calls. Each of them returns null and infinite rectangles unchanged.
class Rectangle {
 public:
  Rectangle() : rect_(LXRectNull) {}
  Rectangle(const LXRect& r) : rect_(r) {}
  operator LXRect() const { return rect_; }
  Rectangle inset(double dx, double dy) const { return LXRectInset(rect_, dx, dy); }
  Rectangle scale(double sx, double sy) const {
    if (LXRectIsNull(rect_) || LXRectIsInfinite(rect_)) return rect_;
    return LXRect{rect_.x * sx, rect_.y * sy, rect_.width * sx, rect_.height * sy};
  }
  Rectangle scale(double s) const { return scale(s, s); }
  Rectangle translate(double dx, double dy) const {
    if (LXRectIsNull(rect_) || LXRectIsInfinite(rect_)) return rect_;
    return LXRect{rect_.x + dx, rect_.y + dy, rect_.width, rect_.height};
  }
  // The smallest rectangle around both. One without area counts as its corner points.
  Rectangle Union(const Rectangle& other) const { return LXRectUnion(rect_, other.rect_); }
  Rectangle Union(const vec2& p) const { return Union(Rectangle(LXRect{p.x, p.y, 0, 0})); }
  Rectangle integralize(double tolerance) const { return pixels_around(rect_, tolerance); }

 private:
  LXRect rect_;
};

}  // namespace VL
