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

// Null: no rectangle at all; unions ignore it. Infinite: the whole plane; insets and rounding don't change it.
inline constexpr LXRect LXRectNull{std::numeric_limits<double>::infinity(), std::numeric_limits<double>::infinity(), 0,
                                   0};
inline constexpr LXRect LXRectZero{};
inline constexpr LXRect LXRectInfinite{-std::numeric_limits<double>::max() / 2, -std::numeric_limits<double>::max() / 2,
                                       std::numeric_limits<double>::max(), std::numeric_limits<double>::max()};
inline constexpr LXAffineTransform LXAffineTransformIdentity{};

inline LXRect LXRectMake(double x, double y, double width, double height) { return {x, y, width, height}; }
bool LXRectIsNull(const LXRect&);
bool LXRectIsInfinite(const LXRect&);
bool LXRectIsEmpty(const LXRect&);        // true for null and for rectangles without area
LXRect LXRectStandardize(const LXRect&);  // the same area, with a positive width and height
bool LXRectEqualToRect(const LXRect&, const LXRect&);
bool LXRectContainsRect(const LXRect& outer, const LXRect& inner);
bool LXRectContainsPoint(const LXRect&, LXPoint);
bool LXRectIntersectsRect(const LXRect&, const LXRect&);
LXRect LXRectIntersection(const LXRect&, const LXRect&);  // null if they don't overlap
LXRect LXRectUnion(const LXRect&, const LXRect&);
LXRect LXRectInset(const LXRect&, double dx, double dy);  // negative values enlarge it; null if nothing is left
LXRect LXRectOffset(const LXRect&, double dx, double dy);
LXRect LXRectIntegral(const LXRect&);  // the smallest rectangle with integer edges around it
double LXRectGetMinX(const LXRect&);
double LXRectGetMidX(const LXRect&);
double LXRectGetMaxX(const LXRect&);
double LXRectGetMinY(const LXRect&);
double LXRectGetMidY(const LXRect&);
double LXRectGetMaxY(const LXRect&);
// The bounding box of the transformed corners.
LXRect LXRectApplyAffineTransform(const LXRect&, const LXAffineTransform&);

bool LXAffineTransformIsIdentity(const LXAffineTransform&);
LXAffineTransform LXAffineTransformMakeScale(double sx, double sy);
LXAffineTransform LXAffineTransformMakeTranslation(double tx, double ty);
LXAffineTransform LXAffineTransformMakeRotation(double radians);
// These apply the translation or scale first, then the transform.
LXAffineTransform LXAffineTransformTranslate(const LXAffineTransform&, double tx, double ty);
LXAffineTransform LXAffineTransformScale(const LXAffineTransform&, double sx, double sy);
LXAffineTransform LXAffineTransformConcat(const LXAffineTransform& first, const LXAffineTransform& second);
LXAffineTransform LXAffineTransformInvert(const LXAffineTransform&);  // returns the transform itself if it is singular
LXPoint LXPointApplyAffineTransform(LXPoint, const LXAffineTransform&);
LXSize LXSizeApplyAffineTransform(LXSize, const LXAffineTransform&);
