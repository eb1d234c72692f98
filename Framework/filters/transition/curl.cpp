#include "filters/transition/curl.h"

#include "filters/geometry/warp-geometry.h"
#include "filters/transition/sweep.h"

// The kernels' approximation of the arc sine. It differs by up to a hundredth, which is several pixels on a large roll.
static double arcAt(double u) { return u <= 0 ? u : u + 0.5625 * std::pow(std::sqrt(1 - u * std::sqrt(u)) - 1, 2); }
// The inverse of arcAt(): the height at which an arc of up to a quarter turn is shown.
static double heightAt(double arc) {
  double low = 0, high = 1;
  for (int i = 0; i < 30; i++) {
    const double middle = (low + high) / 2;
    (arcAt(middle) < arc ? low : high) = middle;
  }
  return high;
}

Curl::Curl(const LXRect& page, double angle, double time, double radius) : radius_(std::fmax(radius, 0)) {
  const double r = std::max(radius_, 0.01), s = std::sin(angle), c = std::cos(angle);
  const Span span = projectionOf(page, {c, s});
  const double line = span.lowest + std::fmax(time, 0) * (span.length() + radius_);
  remaining_ = within((span.highest + radius_ - line) / r, 0, 1);
  const double middle = LXRectGetMidX(page) * s - LXRectGetMidY(page) * c;
  toCurl_ = {-c / r, -s, -s / r, c, line / r, middle};
  fromCurl_ = {-c * r, -s * r, -s, c, line * c + middle * s, line * s - middle * c};
  turningBack_ = std::sqrt(1 - std::pow(std::min(s * s, c * c) / std::max(s * s, c * c), 2));
}

Arguments Curl::arguments() const {
  const LXAffineTransform mirror =
      LXAffineTransformConcat(LXAffineTransformConcat(toCurl_, {-1, 0, 0, 1, kPi, 0}), fromCurl_);
  Arguments all;
  for (const LXAffineTransform& m : {toCurl_, fromCurl_, mirror})
    all.insert(all.end(), {vec(m.a, m.c, m.b, m.d), vec(m.tx, m.ty)});
  all.push_back(radius_);
  return all;
}

template <class F>
void Curl::forEachCrossing(const LXRect& r, double u, F f) const {
  const auto corners = cornersOf(r);
  LXPoint from = LXPointApplyAffineTransform(corners.back(), toCurl_);
  for (const LXPoint corner : corners) {
    const LXPoint to = LXPointApplyAffineTransform(corner, toCurl_);
    const double share = (u - from.x) / (to.x - from.x);
    if (share >= 0 && share <= 1) f(std::lerp(from.y, to.y, share));
    from = to;
  }
}

LXRect Curl::extentOf(const LXRect& flat) const {
  if (LXRectIsEmpty(flat)) return LXRectNull;
  Points all;
  for (const LXPoint corner : cornersOf(flat)) {
    const auto [u, v] = LXPointApplyAffineTransform(corner, toCurl_);
    all.push_back(u > 0 ? pointAt(u < kPi ? heightAt(std::min(u, kPi - u)) : kPi - u, v) : corner);
  }
  // The points where the edges cross the top of the roll, at their positions before the curl, leave room for their
  // bulge.
  forEachCrossing(flat, kPi / 2, [&](double v) { all.push_back(pointAt(kPi / 2, v)); });
  return boundsOf(all);
}

// The extremes lie at the corners of the part that the roll leaves of the rectangle, or where an edge turns back.
LXRect Curl::regionOf(Layer layer, const LXRect& shown) const {
  if (LXRectIsInfinite(shown) || LXRectIsNull(shown)) return shown;
  Points all;
  const auto add = [&](double u, double v) {
    all.push_back(pointAt(layer == Layer::Lower ? arcAt(u) : kPi - arcAt(u), v));
  };
  for (const LXPoint corner : cornersOf(shown))
    if (const auto [u, v] = LXPointApplyAffineTransform(corner, toCurl_); u <= 1) add(u, v);
  for (const double u : {1.0, turningBack_}) forEachCrossing(shown, u, [&](double v) { add(u, v); });
  return LXRectInset(boundsOf(all), -1, -1);
}
