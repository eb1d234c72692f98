#include "redeye/bitmap/fill-polygon.h"

#include <vector>

namespace VL::RedEye {
namespace {

// The coverage of each pixel minus that of its left neighbour, so that running sums along a row give the coverage. Here
// pixel (x, y) is the square from (x, y) to (x + 1, y + 1).
class CoverageSteps {
 public:
  CoverageSteps(int32_t width, int32_t height)
      : width_(width), height_(height), steps_((size_t(width) + 1) * size_t(height)) {}

  void addEdge(LXPoint a, LXPoint b) {
    if (a.y == b.y) return;
    const double sign = a.y < b.y ? 1 : -1;
    if (sign < 0) std::swap(a, b);
    const auto xAt = [&](double y) { return std::lerp(a.x, b.x, (y - a.y) / (b.y - a.y)); };
    for (int32_t y = std::max(truncateToInt(a.y), 0); y < height_ && y < b.y; y++) {
      const double top = std::max<double>(a.y, y), bottom = std::min<double>(b.y, y + 1);
      const double x0 = xAt(top), x1 = xAt(bottom);
      addToRow(row(y), std::min(x0, x1), std::max(x0, x1), sign * (bottom - top));
    }
  }

  void sumInto(Bitmap&& plane) {
    for (int32_t y = 0; y < height_; y++) {
      double coverage = 0;
      for (int32_t x = 0; x < width_; x++) {
        coverage += row(y)[x];
        plane.at(x, y) = clampToByte(roundToInt(255 * std::abs(coverage)));
      }
    }
  }

 private:
  float* row(int32_t y) { return &steps_[size_t(y) * (size_t(width_) + 1)]; }

  // A piece of an edge that descends by `fall` within a row covers what lies to its right.
  void addToRow(float* steps, double left, double right, double fall) const {
    const auto share = [&](double from, double to) {
      return right > left ? fall * (to - from) / (right - left) : fall;
    };
    if (left < 0) steps[0] += float(share(left, std::min(right, 0.0)));
    for (int32_t x = std::max(truncateToInt(left), 0); x < width_ && x <= right; x++) {
      const double from = std::max<double>(left, x), to = std::min<double>(right, x + 1);
      const double part = share(from, to), middle = (from + to) / 2 - x;
      steps[x] += float(part * (1 - middle));
      steps[x + 1] += float(part * middle);
    }
  }

  int32_t width_, height_;
  std::vector<float> steps_;
};

}  // namespace

BitmapRect fillPolygon(std::span<const LXPoint> points, Bitmap& plane) {
  std::vector<LXPoint> corners;
  BitmapRect around{INT32_MAX, INT32_MIN, INT32_MAX, INT32_MIN};
  for (const LXPoint& p : points) {
    if (!std::isfinite(p.x) || !std::isfinite(p.y)) continue;
    const LXPoint c = corners.emplace_back(LXPoint{p.x + 0.5, p.y + 0.5});
    around = unionBitmapRects(around, makeBitmapRect(truncateToInt(std::floor(c.x)), truncateToInt(std::floor(c.y)),
                                                     truncateToInt(std::ceil(c.x)), truncateToInt(std::ceil(c.y))));
  }
  around = intersectBitmapRects(around, plane.bounds());
  if (around.empty()) return {};

  for (LXPoint& c : corners) c = {c.x - around.mincol, c.y - around.minrow};
  CoverageSteps steps(around.width(), around.height());
  for (size_t i = 0; i < corners.size(); i++) steps.addEdge(corners[i], corners[(i + 1) % corners.size()]);
  steps.sumInto(constructSliceBitmap(plane, around));
  return around;
}

}  // namespace VL::RedEye
