#include "filters/geometry/homography.h"

#include "Velorin/image/fading-edge.h"
#include "Velorin/image/nearest-sampling.h"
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
  // The depths at the four corners are proportional to the areas of the opposite triangles.
  const double area = cross(p1 - p2, p3 - p2);
  const LXPoint excess = p0 - p1 + p2 - p3;  // how far the quadrilateral deviates from a parallelogram
  const double g = cross(excess, p3 - p2) / area, h = cross(p1 - p2, excess) / area;
  // If three corners are on a line, the fourth has no depth. Rounding would hide that from the determinant.
  for (const double depth : {1 + g, 1 + h, 1 + g + h})
    if (!(std::fabs(depth) > 1e-12)) return std::nullopt;
  const LXPoint u = p1 * (1 + g) - p0, v = p3 * (1 + h) - p0;
  return Homography::of({u.x, v.x, p0.x, u.y, v.y, p0.y, g, h, 1});
}

// Depths below `leastDepth` are clamped to it, so the map is projective on one side of that line and affine on the
// other. The bounds are therefore given by the rectangle's corners and by the points where its edges cross the line.
static LXRect boundsThrough(const LXMatrix3& m, const LXRect& r, double leastDepth, bool andBehind) {
  if (LXRectIsNull(r) || LXRectIsInfinite(r)) return r;
  Points points;
  const auto add = [&](const LXTriple& p, double depth) { points.push_back(LXPoint{p[0], p[1]} * (1 / depth)); };
  const Points corners = cornersOf(r);
  LXTriple from = LXMatrix3Apply(m, {corners[3].x, corners[3].y, 1});
  for (const LXPoint corner : corners) {
    const LXTriple to = LXMatrix3Apply(m, {corner.x, corner.y, 1});
    if (andBehind || to[2] >= leastDepth) add(to, std::max(to[2], leastDepth));
    if ((from[2] < leastDepth) != (to[2] < leastDepth)) {
      const double t = (leastDepth - from[2]) / (to[2] - from[2]);
      add({std::lerp(from[0], to[0], t), std::lerp(from[1], to[1], t)}, leastDepth);
    }
    from = to;
  }
  return boundsOf(points);
}

LXRect boundsThrough(const LXMatrix3& m, const LXRect& r) { return boundsThrough(m, r, kLeastDepth, true); }
LXRect boundsBeforeHorizon(const LXMatrix3& m, const LXRect& r, double leastDepth) {
  return boundsThrough(m, r, leastDepth, false);
}

namespace {

// Returns the line in the result where a source coordinate, a row of the matrix, is `at`. Its coefficients give the
// distance from that edge in pixels of the result, positive inside, plus half a pixel.
LXTriple edgeAt(double at, const LXMatrix3& toSource, size_t row, double inwards) {
  LXTriple line;
  for (size_t i = 0; i < 3; i++) line[i] = inwards * (toSource[3 * row + i] - at * toSource[6 + i]);
  const double slope = std::hypot(line[0], line[1]);
  // If this edge is on the horizon, the whole image is on one side of it.
  if (!(slope > 1e-12 * std::fabs(line[2]))) return {0, 0, line[2] > 0 ? 2.0 : 0.0};
  return {line[0] / slope, line[1] / slope, line[2] / slope + 0.5};
}

// Converts an edge for pixels that are sampled without interpolation: they are shown or not, never partly.
LXTriple sharp(const LXTriple& line) {
  constexpr double kSteep = 1e6;
  return {line[0] * kSteep, line[1] * kSteep, (line[2] - 0.5) * kSteep + 0.5};
}

double distanceFrom(const LXTriple& line, LXPoint p) { return line[0] * p.x + line[1] * p.y + line[2]; }

// Multiplies each pixel by the part of it that the image covers. So edges are one pixel wide in the result, however
// much the image is enlarged.
Ref<VLImage> endingAt(const std::array<LXTriple, 4>& edges, const Ref<VLImage>& endless, const LXRect& shown) {
  const Points corners = cornersOf(shown), centres = cornersOf(LXRectInset(shown, 0.5, 0.5));
  if (std::ranges::all_of(edges, [&](const LXTriple& edge) {
        return std::ranges::all_of(centres, [&](LXPoint p) { return distanceFrom(edge, p) >= 1; });
      }))
    return endless;
  const auto most = [&](const LXTriple& start, const LXTriple& end) {
    double size = 0;
    for (const LXPoint p : corners) size = std::max(size, distanceFrom(start, p) + distanceFrom(end, p) - 1);
    return std::min(size, 1.0);
  };
  const auto line = [](const LXTriple& l) { return VLVector::vectorWithValues(l.data(), l.size()); };
  const auto& [left, right, bottom, top] = edges;
  return kernelImage(
      VL::_perspectiveEdge, LXRectInfinite,
      {endless, line(left), line(right), line(bottom), line(top), vec(most(left, right), most(bottom, top))});
}

// Returns the greatest length that the sides of a source pixel have in the result; infinite if the horizon is visible.
LXPoint longestPixel(const LXMatrix3& toSource, const LXRect& picture) {
  constexpr LXPoint kEndless{HUGE_VAL, HUGE_VAL};
  LXMatrix3 m;
  if (!LXMatrix3Invert(toSource, m)) return kEndless;
  LXPoint longest;
  for (const LXPoint corner : cornersOf(picture)) {
    const auto [x, y, scale] = LXMatrix3Apply(m, {corner.x, corner.y, 1});
    if (!(scale > 0)) return kEndless;
    const auto along = [&, x = x / scale, y = y / scale, scale = scale](size_t side) {
      return std::hypot(m[side] - x * m[6 + side], m[3 + side] - y * m[6 + side]) / scale;
    };
    longest = {std::max(longest.x, along(0)), std::max(longest.y, along(1))};
  }
  return longest;
}

// Renders a clamped image to an intermediate. Near a horizon a warp's region of interest is unbounded, so only the
// image itself is stored, and clamped again.
Ref<VLImage> storedUpToItsEdge(const Ref<VLImage>& image) {
  const LXRect picture = image->_extentThatRepeats();
  if (LXRectIsInfinite(picture)) return image->_imageByRenderingToIntermediate();
  return image->imageByCroppingToRect(picture)->_imageByRenderingToIntermediate()->imageByClampingToRect(picture);
}

// Whether the extent crops the result, or contains the whole image.
enum class Wanted { Extent, Picture };

Ref<VLImage> projected(const Ref<VLImage>& source, const LXMatrix3& toSource, const LXRect& extent, LXPoint origin,
                       Wanted wanted) {
  const bool isNearest = isSampledNearest(source);
  const auto warped = [](const Ref<VLImage>& image, const LXMatrix3& m, LXPoint from) {
    const Region region = [=](int, const LXRect& r) { return LXRectOffset(boundsThrough(m, r), from.x, from.y); };
    return kernelImage(VL::_perspectiveTransform, LXRectInfinite, region, image,
                       {rowOf(m, 0), rowOf(m, 1), rowOf(m, 2), vec(from)});
  };
  // If the image gets much smaller everywhere, it is scaled down first, so that each pixel averages all that it covers.
  const auto through = [&](const Ref<VLImage>& image) {
    const LXRect picture = LXRectOffset(source->_extentThatRepeats(), -origin.x, -origin.y);
    const LXPoint longest = LXRectIsInfinite(picture) ? LXPoint{1, 1} : longestPixel(toSource, picture);
    const double x = reductionBefore(longest.x), y = reductionBefore(longest.y);
    if ((x == 1 && y == 1) || isNearest) return warped(image, toSource, origin);
    const auto smaller = image->imageByApplyingTransform({x, 0, 0, y, -origin.x * x, -origin.y * y}, true);
    return warped(storedUpToItsEdge(smaller), LXMatrix3Multiply({x, 0, 0, 0, y, 0, 0, 0, 1}, toSource), {});
  };
  const LXRect shown = VL::Rectangle(extent).integralize(0.0001), whole = extentBetweenPixels(source);
  if (LXRectIsInfinite(whole) && wanted == Wanted::Picture) return withPictureIn(shown, source, through(source));
  if (LXRectIsEmpty(shown)) return VLImage::emptyImage();
  if (LXRectIsInfinite(whole) || LXRectIsEmpty(whole)) return through(source)->imageByCroppingToRect(shown);
  // Without interpolation, pixels begin slightly early, as in all other samplers.
  const double early = isNearest ? 0.0005 : 0;
  const LXRect e = LXRectOffset(whole, -origin.x - early, -origin.y - early);
  std::array edges{edgeAt(LXRectGetMinX(e), toSource, 0, 1), edgeAt(LXRectGetMaxX(e), toSource, 0, -1),
                   edgeAt(LXRectGetMinY(e), toSource, 1, 1), edgeAt(LXRectGetMaxY(e), toSource, 1, -1)};
  if (isNearest) std::ranges::transform(edges, edges.begin(), sharp);
  return endingAt(edges, through(source->imageByClampingToExtent()), shown)->imageByCroppingToRect(shown);
}

}  // namespace

Ref<VLImage> projected(const Ref<VLImage>& source, const LXMatrix3& toSource, const LXRect& extent, LXPoint origin) {
  return projected(source, toSource, extent, origin, Wanted::Extent);
}
Ref<VLImage> projectedWhole(const Ref<VLImage>& source, const LXMatrix3& toSource, const LXRect& extent,
                            LXPoint origin) {
  return projected(source, toSource, extent, origin, Wanted::Picture);
}
