/*
 * Does the arithmetic of rectangles and affine transforms. Rectangles may have a negative width or
 * height, so functions read their edges through the min and max getters or standardize them first.
 * Null and infinite rectangles are sorted out before any arithmetic, because their coordinates
 * would give meaningless results. Results built from edges go through one helper, which turns an
 * overflowing size into the infinite rectangle. Transforms treat points as row vectors, so the
 * left operand of a product acts first.
 */
#include "Lattix/Geometry.h"

#include <algorithm>
#include <cmath>

// One infinite coordinate is enough, whatever the size is.
bool LXRectIsNull(const LXRect& r) { return r.x == LXRectNull.x || r.y == LXRectNull.y; }
bool LXRectIsInfinite(const LXRect& r) { return r == LXRectInfinite; }
bool LXRectIsEmpty(const LXRect& r) { return LXRectIsNull(r) || !(r.width != 0 && r.height != 0); }

LXRect LXRectStandardize(const LXRect& r) {
  if (LXRectIsNull(r)) return LXRectNull;
  // {10, 0, -4, 5} becomes {6, 0, 4, 5}: the origin moves to the lower edge.
  return {r.width < 0 ? r.x + r.width : r.x, r.height < 0 ? r.y + r.height : r.y, std::fabs(r.width),
          std::fabs(r.height)};
}

double LXRectGetMinX(const LXRect& r) { return r.width < 0 ? r.x + r.width : r.x; }
// Needs no check of the sign: 10 - 4 / 2 and 6 + 4 / 2 are both 8.
double LXRectGetMidX(const LXRect& r) { return r.x + r.width / 2; }
double LXRectGetMaxX(const LXRect& r) { return r.width < 0 ? r.x : r.x + r.width; }
double LXRectGetMinY(const LXRect& r) { return r.height < 0 ? r.y + r.height : r.y; }
double LXRectGetMidY(const LXRect& r) { return r.y + r.height / 2; }
double LXRectGetMaxY(const LXRect& r) { return r.height < 0 ? r.y : r.y + r.height; }

// The rectangle between two corners. Infinite if its size overflows.
static LXRect between(double x0, double y0, double x1, double y1) {
  const LXRect r{x0, y0, x1 - x0, y1 - y0};
  return std::isfinite(r.width) && std::isfinite(r.height) ? r : LXRectInfinite;
}

bool LXRectEqualToRect(const LXRect& a, const LXRect& b) { return LXRectStandardize(a) == LXRectStandardize(b); }

bool LXRectContainsRect(const LXRect& a, const LXRect& b) {
  // The infinite rectangle has finite edges, so comparing them could wrongly exclude a rectangle
  // that lies further out.
  if (LXRectIsNull(b) || LXRectIsInfinite(a)) return true;
  return !LXRectIsNull(a) && LXRectGetMinX(a) <= LXRectGetMinX(b) && LXRectGetMaxX(b) <= LXRectGetMaxX(a) &&
         LXRectGetMinY(a) <= LXRectGetMinY(b) && LXRectGetMaxY(b) <= LXRectGetMaxY(a);
}

bool LXRectContainsPoint(const LXRect& r, LXPoint p) {
  // The lower edges belong to the rectangle and the upper ones don't, so a point on the border
  // between two neighbours is in only one of them.
  return !LXRectIsEmpty(r) && p.x >= LXRectGetMinX(r) && p.x < LXRectGetMaxX(r) && p.y >= LXRectGetMinY(r) &&
         p.y < LXRectGetMaxY(r);
}

bool LXRectIntersectsRect(const LXRect& a, const LXRect& b) { return !LXRectIsNull(LXRectIntersection(a, b)); }

LXRect LXRectIntersection(const LXRect& a, const LXRect& b) {
  if (LXRectIsNull(a) || LXRectIsNull(b)) return LXRectNull;
  if (LXRectIsInfinite(a)) return LXRectStandardize(b);
  if (LXRectIsInfinite(b)) return LXRectStandardize(a);
  const double x0 = std::max(LXRectGetMinX(a), LXRectGetMinX(b)), x1 = std::min(LXRectGetMaxX(a), LXRectGetMaxX(b));
  const double y0 = std::max(LXRectGetMinY(a), LXRectGetMinY(b)), y1 = std::min(LXRectGetMaxY(a), LXRectGetMaxY(b));
  // Strict comparisons make rectangles that merely touch, such as 0 to 5 and 5 to 9, give null. A
  // rectangle without area therefore intersects nothing but the infinite one, which is handled
  // above.
  return x0 < x1 && y0 < y1 ? between(x0, y0, x1, y1) : LXRectNull;
}

LXRect LXRectUnion(const LXRect& a, const LXRect& b) {
  if (LXRectIsNull(a)) return LXRectStandardize(b);
  if (LXRectIsNull(b)) return LXRectStandardize(a);
  if (LXRectIsInfinite(a) || LXRectIsInfinite(b)) return LXRectInfinite;
  // Empty rectangles that aren't null still count here: their position stretches the union.
  return between(std::min(LXRectGetMinX(a), LXRectGetMinX(b)), std::min(LXRectGetMinY(a), LXRectGetMinY(b)),
                 std::max(LXRectGetMaxX(a), LXRectGetMaxX(b)), std::max(LXRectGetMaxY(a), LXRectGetMaxY(b)));
}

LXRect LXRectInset(const LXRect& r, double dx, double dy) {
  if (LXRectIsNull(r) || LXRectIsInfinite(r)) return r;
  // With a negative width, adding dx to x would move that edge outwards instead of inwards.
  const LXRect s = LXRectStandardize(r);
  const LXRect inset{s.x + dx, s.y + dy, s.width - 2 * dx, s.height - 2 * dy};
  // A width of 10 with dx = 5 leaves 0, which is kept as an empty rectangle; dx = 6 leaves -2 and
  // gives null.
  return inset.width < 0 || inset.height < 0 ? LXRectNull : inset;
}

LXRect LXRectOffset(const LXRect& r, double dx, double dy) {
  if (LXRectIsNull(r) || LXRectIsInfinite(r)) return r;
  const LXRect s = LXRectStandardize(r);
  return {s.x + dx, s.y + dy, s.width, s.height};
}

LXRect LXRectIntegral(const LXRect& r) {
  if (LXRectIsNull(r) || LXRectIsInfinite(r)) return r;
  // Rounds the edges, not the size: x = 0.5 with width 1.7 ends at 2.2 and so becomes 0 to 3,
  // while rounding the width up to 2 would cut it off.
  return between(std::floor(LXRectGetMinX(r)), std::floor(LXRectGetMinY(r)), std::ceil(LXRectGetMaxX(r)),
                 std::ceil(LXRectGetMaxY(r)));
}

LXRect LXRectApplyAffineTransform(const LXRect& r, const LXAffineTransform& m) {
  if (LXRectIsNull(r) || LXRectIsInfinite(r)) return r;
  const double x0 = LXRectGetMinX(r), y0 = LXRectGetMinY(r), x1 = LXRectGetMaxX(r), y1 = LXRectGetMaxY(r);
  // All four corners are needed, since a rotation can make any of them the outermost. A quarter
  // turn takes {0, 0, 4, 2} to about {-2, 0, 2, 4}.
  const LXPoint p[] = {LXPointApplyAffineTransform({x0, y0}, m), LXPointApplyAffineTransform({x1, y0}, m),
                       LXPointApplyAffineTransform({x0, y1}, m), LXPointApplyAffineTransform({x1, y1}, m)};
  const auto [left, right] = std::minmax({p[0].x, p[1].x, p[2].x, p[3].x});
  const auto [low, high] = std::minmax({p[0].y, p[1].y, p[2].y, p[3].y});
  return between(left, low, right, high);
}

// Compares exactly, so a rotation by a full turn may fail this because of rounding.
bool LXAffineTransformIsIdentity(const LXAffineTransform& m) { return m == LXAffineTransformIdentity; }
LXAffineTransform LXAffineTransformMakeScale(double sx, double sy) { return {sx, 0, 0, sy, 0, 0}; }
LXAffineTransform LXAffineTransformMakeTranslation(double tx, double ty) { return {1, 0, 0, 1, tx, ty}; }

LXAffineTransform LXAffineTransformMakeRotation(double radians) {
  const double s = std::sin(radians), c = std::cos(radians);
  return {c, s, -s, c, 0, 0};
}

LXAffineTransform LXAffineTransformTranslate(const LXAffineTransform& m, double tx, double ty) {
  // On a transform that scales by 2, a translation by 3 adds 6 to tx, because the scale acts after
  // it.
  return LXAffineTransformConcat(LXAffineTransformMakeTranslation(tx, ty), m);
}

LXAffineTransform LXAffineTransformScale(const LXAffineTransform& m, double sx, double sy) {
  return LXAffineTransformConcat(LXAffineTransformMakeScale(sx, sy), m);
}

LXAffineTransform LXAffineTransformConcat(const LXAffineTransform& p, const LXAffineTransform& q) {
  // The first translation passes through the second matrix before the second translation is added.
  // Scaling by 2 and then moving by 3 takes 1 to 5; the other order gives 8.
  return {p.a * q.a + p.b * q.c, p.a * q.b + p.b * q.d,          p.c * q.a + p.d * q.c,
          p.c * q.b + p.d * q.d, p.tx * q.a + p.ty * q.c + q.tx, p.tx * q.b + p.ty * q.d + q.ty};
}

LXAffineTransform LXAffineTransformInvert(const LXAffineTransform& m) {
  const double det = m.a * m.d - m.b * m.c;
  // The result doesn't show that the inversion failed, so callers that depend on a real inverse
  // have to check for this themselves.
  if (det == 0 || !std::isfinite(det)) return m;
  // For a scale by 2 with tx = 6, this gives a scale by 0.5 with tx = -3, which takes 8 back to 1.
  return {
      m.d / det, -m.b / det, -m.c / det, m.a / det, (m.c * m.ty - m.d * m.tx) / det, (m.b * m.tx - m.a * m.ty) / det};
}

LXPoint LXPointApplyAffineTransform(LXPoint p, const LXAffineTransform& m) {
  return {m.a * p.x + m.c * p.y + m.tx, m.b * p.x + m.d * p.y + m.ty};
}

LXSize LXSizeApplyAffineTransform(LXSize s, const LXAffineTransform& m) {
  // Leaves out the translation, as a size has no position. Flips and rotations can make the result
  // negative.
  return {m.a * s.width + m.c * s.height, m.b * s.width + m.d * s.height};
}
