/*
 * Reduces a colour image to one gradient per pixel and finds edges from that. The constructor
 * filters the image once; the traced lines, the crossing test and the search along a normal then
 * just read gradient_. The latter two go through strengthAt, which drops edges that run the wrong
 * way.
 */
#include "Sightline/Vision/Edges.h"

#include <opencv2/imgproc.hpp>

namespace vision {

// The Sobel kernel adds up three such differences with the weights 1, 2 and 1, hence 4 * (1 + 2 +
// 1) = 16.
static constexpr float kWeakest = 16;  // a Sobel gradient: the pixels on both sides differ by 4 of 255 levels

Edges::Edges(const cv::Mat& colors) : gradient_(colors.size()) {
  cv::Mat3s dx, dy;
  cv::Sobel(colors, dx, CV_16S, 1, 0);
  cv::Sobel(colors, dy, CV_16S, 0, 1);
  for (int y = 0; y < colors.rows; y++)
    for (int x = 0; x < colors.cols; x++) {
      const cv::Vec3s &across = dx(y, x), &down = dy(y, x);
      const int c = std::ranges::max({0, 1, 2}, {}, [&](int i) { return across[i] * across[i] + down[i] * down[i]; });
      gradient_(y, x) = {across[c], down[c]};
    }
}

cv::Point2f Edges::gradientAt(cv::Point pixel) const { return cv::Vec2f(gradient_(pixel)); }

cv::Mat Edges::traced(double threshold) const {
  cv::Mat parts[2], lines;
  cv::split(gradient_, parts);
  cv::Canny(parts[0], parts[1], lines, threshold, 3 * threshold);
  return lines;
}

// The gradient must lie within about 27° of the normal or its opposite. For the normal (1, 0), a
// gradient of (40, 10) gives 40, but (40, 25) gives 0, because 40 isn't more than 2 * 25. Pixels
// outside the image count as 0.
float Edges::strengthAt(cv::Point pixel, cv::Point2f normal) const {
  if (!cv::Rect({}, size()).contains(pixel)) return 0;
  const cv::Point2f gradient = gradientAt(pixel);
  const float along = std::abs(gradient.dot(normal));
  return along > 2 * std::abs(gradient.cross(normal)) ? along : 0;
}

float Edges::strengthAt(cv::Point2f p, cv::Point2f normal) const {
  const int x = cvFloor(p.x), y = cvFloor(p.y);
  const auto inRow = [&](int row) {
    return std::lerp(strengthAt(cv::Point(x, row), normal), strengthAt(cv::Point(x + 1, row), normal), p.x - x);
  };
  return std::lerp(inRow(y), inRow(y + 1), p.y - y);
}

bool Edges::crosses(cv::Point2f point, cv::Point2f normal) const {
  return strengthAt(cv::Point(point - normal), normal) >= kWeakest ||
         strengthAt(cv::Point(point + normal), normal) >= kWeakest;
}

std::optional<cv::Point2f> Edges::strongestNear(cv::Point2f point, cv::Point2f normal, int reach) const {
  const auto strength = [&](int step) { return strengthAt(point + normal * step, normal); };
  std::optional<cv::Point2f> found;
  float strongest = kWeakest, before = strength(-reach - 1), here = strength(-reach);
  for (int step = -reach; step <= reach; step++) {
    const float after = strength(step + 1);
    // Of two equal neighbours the first is the peak. As `here` exceeds `before` and is at least
    // `after`, the divisor below is negative and never 0. The strengths 20, 40 and 30 shift the
    // result by -10 / -60 = 0.17 steps.
    if (here > strongest && here > before && here >= after) {
      strongest = here;
      // Subpixel position: the vertex of the parabola through the three values.
      found = point + normal * (step + (before - after) / (2 * (before - 2 * here + after)));
    }
    before = here, here = after;
  }
  return found;
}

}  // namespace vision
