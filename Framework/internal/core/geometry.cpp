/*
 * Converts rectangles between floating-point and integer form, applies affine transforms to them,
 * and rounds them to whole pixels. Transforms leave tiny errors, which floor and ceil would turn
 * into an extra or a missing pixel, so edges are cleaned or given a tolerance before they are
 * rounded. Null and infinite rectangles are special values that are tested before any arithmetic.
 */
#include "core/geometry.h"

#include <algorithm>
#include <cmath>

#include "core/log.h"

// The lower limit is -INT32_MAX, the origin of IRectInfinite, and not INT32_MIN. Converting a
// double outside the range of int32_t would be undefined.
static int32_t clamped(double v) { return static_cast<int32_t>(std::clamp<double>(v, -INT32_MAX, INT32_MAX)); }

IRect IRectFromLXRect(const LXRect& r) {
  if (LXRectIsNull(r)) return IRectNull;
  if (LXRectIsInfinite(r)) return IRectInfinite;
  // The inset absorbs rounding errors: edges at 0.9999995 and 3.0000005 give 1 to 3 instead of 0
  // to 4.
  const LXRect whole = LXRectIntegral(LXRectInset(r, 1e-6, 1e-6));
  if (LXRectIsNull(whole)) return IRectNull;
  const auto size = [](double v) { return static_cast<uint64_t>(std::min<double>(v, UINT32_MAX)); };
  return {clamped(whole.x), clamped(whole.y), size(whole.width), size(whole.height)};
}

LXRect LXRectFromIRect(const IRect& r) {
  // Without these two cases the markers would become ordinary rectangles with very large
  // coordinates.
  if (r == IRectNull) return LXRectNull;
  if (r == IRectInfinite) return LXRectInfinite;
  return {static_cast<double>(r.x), static_cast<double>(r.y), static_cast<double>(r.width),
          static_cast<double>(r.height)};
}

namespace VL {

static bool isWhole(double v, double epsilon) { return std::fabs(v - std::round(v)) < epsilon; }

bool is_near_integral(const LXRect& r, double epsilon) {
  return isWhole(r.x, epsilon) && isWhole(r.y, epsilon) && isWhole(r.width, epsilon) && isWhole(r.height, epsilon);
}

Affine Affine::inverse() const {
  const double det = a * d - c * b;
  // The negated comparison catches a NaN determinant too. The limit is absolute, so a scale of
  // 1e-6 along both axes, with a determinant of 1e-12, counts as singular.
  if (!(std::fabs(det) >= 1e-10)) {
    x_log("Singular matrix cannot be inverted!\n");
    return {0, 0, 0, 0, 0, 0};
  }
  // A scale of 2 with tx = 10 has the determinant 4. The inverse then has the scale 2 / 4 = 0.5
  // and tx = -20 / 4 = -5.
  const double k = 1 / det;
  // Adding zero turns -0 into 0, since digests would tell them apart.
  return {
      d * k + 0.0, -b * k + 0.0, -c * k + 0.0, a * k + 0.0, (c * ty - d * tx) * k + 0.0, (b * tx - a * ty) * k + 0.0};
}

bool Affine::isNearIdentity(double epsilon) const {
  return std::ranges::all_of(std::initializer_list<double>{a - 1, b, c, d - 1, tx, ty},
                             [&](double v) { return std::fabs(v) < epsilon; });
}

bool Affine::isOrientationWithIntegralTranslation() const {
  const auto unit = [](double v) { return v == 0 || v == 1 || v == -1; };
  // The entries are tested one by one, so isAxisAligned() is needed to reject a shear such as a =
  // b = d = 1.
  return isAxisAligned() && unit(a) && unit(b) && unit(c) && unit(d) && isWhole(tx, 1e-10) && isWhole(ty, 1e-10);
}

bool Affine::isAxisAligned() const {
  const auto none = [](double v) { return std::fabs(v) < 0.0001; };
  return (none(b) && none(c)) || (none(a) && none(d));
}

// Removes rounding errors: rounds to a float, or to steps of 2^-14 where a float is too coarse for a thousandth of a
// pixel. Edges are limited to 2^51, since rectangles beyond would lose their near edge.
static double counted(double edge) {
  // Floats from 512 to 1024 are 2^-14 apart, so the fixed steps go on with the precision that
  // floats have just below the limit.
  constexpr double kFine = 1024, kStep = 0x1p-14;
  if (std::fabs(edge) < kFine) return static_cast<float>(edge);
  return std::round(std::clamp(edge, -0x1p51, 0x1p51) / kStep) * kStep;
}

LXRect Affine::applyToRect(const LXRect& r) const {
  if (LXRectIsNull(r) || LXRectIsInfinite(r) || isIdentity()) return r;
  double x0 = 0, x1 = 0, y0 = 0, y1 = 0;
  // Rotations and mirrors change which corner is outermost, so the bounds are taken over the four
  // of them.
  const LXPoint corners[] = {{r.x, r.y}, {r.x + r.width, r.y + r.height}, {r.x + r.width, r.y}, {r.x, r.y + r.height}};
  for (const LXPoint& corner : corners) {
    const LXPoint p = LXPointApplyAffineTransform(corner, *this);
    const double x = counted(p.x), y = counted(p.y);
    // The first corner sets the bounds. Starting from the zeros would stretch the box to the
    // origin.
    const bool first = &corner == corners;
    if (first || x < x0) x0 = x;
    if (first || x > x1) x1 = x;
    if (first || y < y0) y0 = y;
    if (first || y > y1) y1 = y;
  }
  return {x0, y0, x1 - x0, y1 - y0};
}

// Rounds the edges along both axes. If that leaves no pixel along an axis, takes the one at the rectangle's middle.
template <class Round>
static LXRect to_pixels(const LXRect& r, Round round) {
  if (LXRectIsInfinite(r)) return r;
  if (LXRectIsEmpty(r)) return LXRectNull;
  const auto side = [&](double from, double to) {
    const auto [start, end] = round(from, to);
    // Within 2.3 to 2.9, rounding inwards gives the start 3 and the end 2, so the pixel at
    // floor(2.6) = 2 is taken.
    return start < end ? std::pair(start, end - start) : std::pair(std::floor((from + to) / 2), 1.0);
  };
  const auto [x, width] = side(LXRectGetMinX(r), LXRectGetMaxX(r));
  const auto [y, height] = side(LXRectGetMinY(r), LXRectGetMaxY(r));
  return {x, y, width, height};
}

LXRect pixels_around(const LXRect& r, double tolerance) {
  // Moves the edges inwards before rounding outwards: 0.9995 to 3.0004 gives 1 to 3, not 0 to 4.
  return to_pixels(
      r, [=](double from, double to) { return std::pair(std::floor(from + tolerance), std::ceil(to - tolerance)); });
}

LXRect pixels_within(const LXRect& r, double tolerance) {
  return to_pixels(r, [=](double from, double to) {
    // Moves the edges outwards before rounding inwards: 1.0004 to 2.9995 gives 1 to 3, not 2 to 2.
    return std::pair(std::ceil(from - tolerance) + 0.0, std::floor(to + tolerance));  // + 0.0 turns -0 into 0
  });
}

}  // namespace VL
