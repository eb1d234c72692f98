// One smooth curve through five points, for colours as a screen encodes them.
#include <algorithm>
#include <array>
#include <cmath>

#include "filters/color/known-headroom.h"
#include "filters/color/tone-curve.vlkl.h"
#include "filters/geometry/number-properties.h"

namespace {

// A piece of the curve: a + b·t + c·t² + d·t³, with t counted from its own x.
struct Piece {
  // a is the value at x, b the slope there and c half the second derivative.
  double x, a, b, c, d;
};

// Sorts the points by x, since a dragged point may pass its neighbour, and removes duplicates. The last point fills the
// rest.
std::array<LXPoint, 5> inOrder(std::array<LXPoint, 5> p) {
  constexpr double kSamePlace = 1e-6;
  // An insertion sort that swaps only on a strictly smaller x. Points with the same x thus keep
  // the order of the inputs, which decides whether a step goes up or down.
  for (size_t i = 1; i < p.size(); i++)
    for (size_t k = i; k > 0 && p[k].x < p[k - 1].x; k--) std::swap(p[k], p[k - 1]);
  // Gives points that nearly share an x exactly the same one, so that spline() sees a width of 0
  // and a step, rather than dividing by a tiny width.
  for (size_t i = 1; i < p.size(); i++)
    if (!(p[i].x - p[i - 1].x > kSamePlace)) p[i].x = p[i - 1].x;
  // Drops only neighbours equal in both x and y, so steps survive. This has to follow the snapping
  // above, which makes near duplicates equal. One point at least is left, so end[-1] exists.
  const auto end = std::unique(p.begin(), p.end());
  std::fill(end, p.end(), end[-1]);
  return p;
}

// The natural spline; the last piece holds the value and the slope at the end. Points above one another are a step, at
// which one curve ends and another begins.
std::array<Piece, 5> spline(const std::array<LXPoint, 5>& p) {
  // Solves the tridiagonal system for the c of each point in two passes. The zeros in mu and z
  // stand for a c of 0 at the first point, as a natural spline has it.
  double h[4], mu[4] = {}, z[4] = {};
  for (int i = 0; i < 4; ++i) h[i] = p[i + 1].x - p[i].x;
  for (int i = 1; i < 4; ++i) {
    // A point beside a step keeps its zeros, so its c is 0 and the curves on either side end there
    // without bending.
    if (!(h[i - 1] > 0 && h[i] > 0)) continue;
    // Three times the change of slope at the point: slopes of 2 before it and 0 after it give -6.
    const double bend = 3 * ((p[i + 1].y - p[i].y) / h[i] - (p[i].y - p[i - 1].y) / h[i - 1]);
    const double l = 2 * (p[i + 1].x - p[i - 1].x) - h[i - 1] * mu[i - 1];
    mu[i] = h[i] / l;
    z[i] = (bend - h[i - 1] * z[i - 1]) / l;
  }
  std::array<Piece, 5> s{};
  double slope = 0;  // the slope at the last point
  // Backwards, because each c depends on that of the next point. The first one used is s[4].c,
  // still 0.
  for (int i = 3; i >= 0; --i) {
    // Stays as it is for a piece without width: a constant.
    s[i] = {p[i].x, p[i].y};
    if (!(h[i] > 0)) continue;
    const double next = s[i + 1].c, c = z[i] - mu[i] * next;
    s[i] = {p[i].x, p[i].y, (p[i + 1].y - p[i].y) / h[i] - h[i] * (2 * c + next) / 3, c, (next - c) / (3 * h[i])};
    // The last piece with a width may come before piece 3, when duplicates fill the end or a step
    // stands there, so it is found by its x. If all points share one x, the slope stays 0.
    if (p[i + 1].x == p[4].x) slope = s[i].b + h[i] * (2 * c + h[i] * 3 * s[i].d);
  }
  s[4] = {p[4].x, p[4].y, slope};
  return s;
}

class VLToneCurve final : public VLFilter {
  VL_FILTER(
      VLToneCurve, VLFilter, "5", "10.7",
      {ColorAdjustment, Video, StillImage, Interlaced, NonSquarePixels, HighDynamicRange, BuiltIn},
      "Sends the tones, as files store them, through a smooth curve with five points. Two above one another make a "
      "step.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputPoint0, .type = Offset, .def = {0, 0}, .identity = {0, 0});
  VL_INPUT(VLVector, inputPoint1, .type = Offset, .def = {0.25, 0.25}, .identity = {0.25, 0.25});
  VL_INPUT(VLVector, inputPoint2, .type = Offset, .def = {0.5, 0.5}, .identity = {0.5, 0.5});
  VL_INPUT(VLVector, inputPoint3, .type = Offset, .def = {0.75, 0.75}, .identity = {0.75, 0.75});
  VL_INPUT(VLVector, inputPoint4, .type = Offset, .def = {1, 1}, .identity = {1, 1});
  VL_INPUT(BWNumber, inputExtrapolate, .type = Boolean, .def = false, .min = false, .max = true,
           .about = "Whether the curve goes on beyond its ends.");

  std::array<LXPoint, 5> points() const {
    const auto point = [](const VLVector& v) { return LXPoint{v.X(), v.Y()}; };
    return {point(*inputPoint0), point(*inputPoint1), point(*inputPoint2), point(*inputPoint3), point(*inputPoint4)};
  }
  // Looks at the points alone, in whatever order they are. A straight curve returns the image
  // unchanged, whether or not inputExtrapolate is set.
  bool isStraight() const {
    const auto all = points();
    return std::ranges::all_of(all, [](const LXPoint& p) { return std::fabs(p.x - p.y) < 0.001; });
  }
  bool isIdentity() override { return isStraight(); }
  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    Arguments curve;
    // Eleven arguments after the image, in the order that the kernel expects: an x and four
    // coefficients for each of the five pieces, then the flag.
    for (const Piece& s : spline(inOrder(points()))) {
      curve.push_back(s.x);
      curve.push_back(vec(s.a, s.b, s.c, s.d));
    }
    const bool goesOn = inputExtrapolate->boolValue();
    curve.push_back(goesOn ? 1.0 : 0.0);
    return onStraightColorUpTo(goesOn ? 0 : 1, inputImage->imageByApplyingFilter("VLLinearToSRGBToneCurve"),
                               VL::_toneCurve, curve)
        ->imageByApplyingFilter("VLSRGBToneCurveToLinear");
  }

  // The order is that of points(), x before y, with the flag last. Both methods below go by
  // position, so a name may not move alone.
  static constexpr const char* kProperties[] = {"ToneCurveX0", "ToneCurveY0", "ToneCurveX1",         "ToneCurveY1",
                                                "ToneCurveX2", "ToneCurveY2", "ToneCurveX3",         "ToneCurveY3",
                                                "ToneCurveX4", "ToneCurveY4", "ToneCurveExtrapolate"};
  Ref<BWArray> _outputProperties() const override {
    if (isStraight()) return nullptr;
    std::vector<double> values;
    for (const LXPoint& p : points()) values.insert(values.end(), {p.x, p.y});
    values.push_back(inputExtrapolate->boolValue());
    return numberProperties(kProperties, values);
  }
  bool _initFromProperties(const Ref<BWArray>& properties) override {
    const auto n = numbersOf(properties, kProperties);
    if (!n) return false;
    // Point i has its x at 2i and its y at 2i + 1: point 3 takes numbers 6 and 7.
    for (size_t i = 0; i < 5; i++) setValue(vec((*n)[2 * i], (*n)[2 * i + 1]), "inputPoint" + std::to_string(i));
    setValue(n->back() != 0, "inputExtrapolate");
    return true;
  }
};

}  // namespace
