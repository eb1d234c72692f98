// Points, sizes, rectangles and affine transforms in doubles.
#pragma once
#include <limits>

struct LXPoint {
  double x = 0, y = 0;
  bool operator==(const LXPoint&) const = default;
};
struct LXSize {
  double width = 0, height = 0;
  bool operator==(const LXSize&) const = default;
};
struct LXRect {
  double x = 0, y = 0, width = 0, height = 0;
  bool operator==(const LXRect&) const = default;
};
// Maps (x, y) to (a·x + c·y + tx, b·x + d·y + ty).
struct LXAffineTransform {
  double a = 1, b = 0, c = 0, d = 1, tx = 0, ty = 0;
  bool operator==(const LXAffineTransform&) const = default;
};

// No rectangle at all, which a union ignores; and the whole plane, which insets and rounding leave as it is.
inline constexpr LXRect LXRectNull{std::numeric_limits<double>::infinity(), std::numeric_limits<double>::infinity(), 0,
                                   0};
inline constexpr LXRect LXRectZero{};
inline constexpr LXRect LXRectInfinite{-std::numeric_limits<double>::max() / 2, -std::numeric_limits<double>::max() / 2,
                                       std::numeric_limits<double>::max(), std::numeric_limits<double>::max()};
inline constexpr LXAffineTransform LXAffineTransformIdentity{};

inline LXRect LXRectMake(double x, double y, double width, double height) { return {x, y, width, height}; }
bool LXRectIsNull(const LXRect&);
bool LXRectIsInfinite(const LXRect&);
bool LXRectIsEmpty(const LXRect&);        // null, or without area
LXRect LXRectStandardize(const LXRect&);  // the same area with a size that is not negative
bool LXRectEqualToRect(const LXRect&, const LXRect&);
bool LXRectContainsRect(const LXRect& outer, const LXRect& inner);
bool LXRectContainsPoint(const LXRect&, LXPoint);
bool LXRectIntersectsRect(const LXRect&, const LXRect&);
LXRect LXRectIntersection(const LXRect&, const LXRect&);  // null when they are apart
LXRect LXRectUnion(const LXRect&, const LXRect&);
LXRect LXRectInset(const LXRect&, double dx, double dy);  // negative insets grow; null when nothing is left
LXRect LXRectOffset(const LXRect&, double dx, double dy);
LXRect LXRectIntegral(const LXRect&);  // the smallest one around it with whole edges
double LXRectGetMinX(const LXRect&);
double LXRectGetMidX(const LXRect&);
double LXRectGetMaxX(const LXRect&);
double LXRectGetMinY(const LXRect&);
double LXRectGetMidY(const LXRect&);
double LXRectGetMaxY(const LXRect&);
LXRect LXRectApplyAffineTransform(const LXRect&, const LXAffineTransform&);  // the box around the mapped corners

bool LXAffineTransformIsIdentity(const LXAffineTransform&);
LXAffineTransform LXAffineTransformMakeScale(double sx, double sy);
LXAffineTransform LXAffineTransformMakeTranslation(double tx, double ty);
LXAffineTransform LXAffineTransformMakeRotation(double radians);
LXAffineTransform LXAffineTransformTranslate(const LXAffineTransform&, double tx, double ty);  // before the transform
LXAffineTransform LXAffineTransformScale(const LXAffineTransform&, double sx, double sy);      // before the transform
LXAffineTransform LXAffineTransformConcat(const LXAffineTransform& first, const LXAffineTransform& second);
LXAffineTransform LXAffineTransformInvert(const LXAffineTransform&);  // itself when it can't be inverted
LXPoint LXPointApplyAffineTransform(LXPoint, const LXAffineTransform&);
LXSize LXSizeApplyAffineTransform(LXSize, const LXAffineTransform&);
