// The axes of an eye and the rectangle around it, from its outline.
#include <numbers>

#include "Velorin/VLDualRedEyeFunctions.h"
#include "redeye/masks/repair-log.h"
#include "redeye/two-image/vector-algebra.h"

using namespace VL::RedEye;

namespace {

// Half the way from one point to another.
Ref<VLVector> half(LXPoint from, LXPoint to) { return VLVector::vectorWithX((to.x - from.x) / 2, (to.y - from.y) / 2); }
LXPoint middle(LXPoint a, LXPoint b) { return {(a.x + b.x) / 2, (a.y + b.y) / 2}; }
LXPoint pointAt(const Ref<BWArray>& points, size_t i) { return as<VLVector>((*points)[i])->LXPointValue(); }

// The long axis comes first and keeps its direction; the short one is adjusted to it. Callers rely
// on this order.
Ref<BWArray> axes(const Ref<VLVector>& along, const Ref<VLVector>& across) {
  return BWArray::of(along, _orthonormalizeTo(across, along));
}

// Each of the four values is floored on its own, so the far edge can move inwards: x 5 with width
// 7 becomes x 4 with width 6.
LXRect roundedDownToEven(const LXRect& r) {
  const auto even = [](double v) { return 2 * std::floor(v / 2); };
  return {even(r.x), even(r.y), even(r.width), even(r.height)};
}

}  // namespace

// In an outline of 8 points, points 0 and 4 are opposite ends of the long axis, and 6 and 2 of the
// short one.
Ref<BWArray> axesForEyePointsV2(const Ref<BWArray>& points) {
  if (points->count() < 8) return nullptr;
  const auto p = [&](size_t i) { return pointAt(points, i); };
  return axes(half(p(0), p(4)), half(p(6), p(2)));
}

// With 6 points, no single pair spans the short axis, so it runs between the midpoints of points 4
// and 5 and of points 1 and 2.
Ref<BWArray> axesForEyePointsV3(const Ref<BWArray>& points) {
  if (points->count() < 6) return nullptr;
  const auto p = [&](size_t i) { return pointAt(points, i); };
  return axes(half(p(0), p(3)), half(middle(p(4), p(5)), middle(p(1), p(2))));
}

// This is the area of an ellipse, so it needs half axes: lengths of 20 and 10 give about 628.
float areaForAxes(const Ref<VLVector>& a, const Ref<VLVector>& b) {
  return float(std::numbers::pi * _norm(a) * _norm(b));
}

// Both axes add to each side, so a tilted eye also gets enough room. With axes (20, 0) and (0, 8)
// and outsets 0.5 and 1, dx is 10 and dy is 8, and a box of 40 x 16 grows to 60 x 32.
LXRect repairROIforEyePoints(const Ref<BWArray>& points, const Ref<BWArray>& axes, std::array<float, 2> outset) {
  const LXPoint along = pointAt(axes, 0), across = pointAt(axes, 1);
  const auto dx = float(std::abs(along.x * outset[0]) + std::abs(across.x * outset[1]));
  const auto dy = float(std::abs(along.y * outset[0]) + std::abs(across.y * outset[1]));
  logRepair("repairROIforEyePoints", "eye outset = %.3f x %.3f", dx, dy);
  return roundedDownToEven(LXRectInset(LXRectIntegral(VLOQBoundingRect(points)), -dx, -dy));
}

// Rounding to whole pixels can change the size depending on the position, so the requested size is
// restored before the final rounding. A width of 25 thus becomes 24 wherever the eye lies, which
// keeps two eyes equal.
LXRect expandFromCenter(const LXRect& r, double width, double height) {
  const LXRect grown = LXRectIntegral(LXRectInset(r, float(width - r.width) * -0.5f, float(height - r.height) * -0.5f));
  return roundedDownToEven(
      {grown.x, grown.y, grown.width + float(width - grown.width), grown.height + float(height - grown.height)});
}

// Side 0 is left, any other value right. Detected pupils are used just if both exist, so the two
// eyes are measured the same way; otherwise the mean of the eye's outline stands in.
Ref<VLVector> orientedPupilFromLandmarks(const Ref<VLImage>& image, const Ref<OQFaceLandmarks2D>& landmarks, int side) {
  const bool hasPupils = landmarks->requestRevision() == 3 && landmarks->leftPupil() && landmarks->rightPupil();
  const auto region = hasPupils ? (side ? landmarks->rightPupil() : landmarks->leftPupil())
                                : (side ? landmarks->rightEye() : landmarks->leftEye());
  return VLVector::vectorWithLXPoint(VLOQAverage(VLOQLandmarkInOrientedImage(region, image)));
}
