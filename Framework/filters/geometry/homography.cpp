#include "filters/geometry/homography.h"

#include "core/geometry.h"
#include "filters/geometry/homography.vlkl.h"

std::optional<Homography> Homography::of(const LXMatrix3& forward) {
  Homography h{forward};
  const auto finite = [](double v) { return std::isfinite(v); };
  if (!LXMatrix3Invert(forward, h.inverse) || !std::ranges::all_of(h.inverse, finite)) return std::nullopt;
  return h;
}

std::optional<Homography> computeHomogeneousPerspectiveTransformAndInverse(const Quadrilateral& quadrilateral) {
  const auto [p0, p1, p2, p3] = quadrilateral;
  const auto cross = [](LXPoint a, LXPoint b) { return a.x * b.y - a.y * b.x; };
  // The depths at the four corners are in proportion to the areas of the triangles across from them.
  const double area = cross(p1 - p2, p3 - p2);
  const LXPoint excess = p0 - p1 + p2 - p3;  // over a parallelogram
  const double g = cross(excess, p3 - p2) / area, h = cross(p1 - p2, excess) / area;
  // Three corners in a line leave the fourth without depth, which rounding would hide from the determinant.
  for (const double depth : {1 + g, 1 + h, 1 + g + h})
    if (!(std::fabs(depth) > 1e-12)) return std::nullopt;
  const LXPoint u = p1 * (1 + g) - p0, v = p3 * (1 + h) - p0;
  return Homography::of({u.x, v.x, p0.x, u.y, v.y, p0.y, g, h, 1});
}

// The map is projective where the depth is above the least, and affine where it isn't. Each part of the rectangle so
// reaches farthest at its corners: the rectangle's own, and where its edges cross from one part into the other.
LXRect boundsThrough(const LXMatrix3& m, const LXRect& r, double leastDepth) {
  if (LXRectIsNull(r) || LXRectIsInfinite(r)) return r;
  Points points;
  const auto add = [&](const LXTriple& p, double depth) { points.push_back(LXPoint{p[0], p[1]} * (1 / depth)); };
  const Points corners = cornersOf(r);
  LXTriple from = LXMatrix3Apply(m, {corners[3].x, corners[3].y, 1});
  for (const LXPoint corner : corners) {
    const LXTriple to = LXMatrix3Apply(m, {corner.x, corner.y, 1});
    add(to, std::max(to[2], leastDepth));
    if ((from[2] < leastDepth) != (to[2] < leastDepth)) {
      const double t = (leastDepth - from[2]) / (to[2] - from[2]);
      add({std::lerp(from[0], to[0], t), std::lerp(from[1], to[1], t)}, leastDepth);
    }
    from = to;
  }
  return boundsOf(points);
}

Ref<VLImage> projected(const Ref<VLImage>& source, const LXMatrix3& toSource, const LXRect& extent, LXPoint origin) {
  const Region region = [=](int, const LXRect& r) {
    return LXRectOffset(boundsThrough(toSource, r), origin.x, origin.y);
  };
  return kernelImage(VL::_perspectiveTransform, LXRectInfinite, region, source,
                     {rowOf(toSource, 0), rowOf(toSource, 1), rowOf(toSource, 2), vec(origin)})
      ->imageByCroppingToRect(VL::Rectangle(extent).integralize(0.0001));
}
