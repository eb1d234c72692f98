// Image helpers for the module. Pixel (x, y) covers the square from (x, y) to (x + 1, y + 1).
#pragma once
#include <numbers>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "Sightline/VisionModule.h"

namespace vision {

cv::Mat uprightColors(const Pixels&);  // 8-bit RGB
cv::Mat resized(const cv::Mat&, cv::Size);

template <class T>
cv::Mat matrixOver(const Plane<T>& plane) {
  return cv::Mat(plane.height, plane.width, cv::traits::Type<T>::value, plane.values, plane.rowBytes);
}

inline constexpr float kFullTurn = 2 * std::numbers::pi_v<float>;
cv::Point2f turned(cv::Point2f, float angle);  // clockwise, in radians
inline float directionOf(cv::Point2f v) { return std::atan2(v.y, v.x); }
inline float angleBetween(float a, float b) { return std::abs(std::remainder(a - b, kFullTurn)); }

// A rectangle in an image, rotated about its centre. Its own coordinates run from 0 to 1.
struct Window {
  cv::Point2f center;
  cv::Size2f size;
  float angle = 0;

  // Returns the bounding box of the points, rotated by the angle.
  static Window around(const std::vector<cv::Point2f>&, float angle);
  Window scaled(float factor) const { return {center, size * factor, angle}; }
  Window squared() const;  // a square as wide as the longer side
  cv::Point2f at(cv::Point2f own) const;
  // Samples `from` over the window into `to`, which must have its size and type. Pixels outside `from`
  // are 0 by default.
  void sample(const cv::Mat& from, cv::Mat& to, int interpolation = cv::INTER_LINEAR,
              int border = cv::BORDER_CONSTANT) const;
};

// An image pyramid (mipmaps), from which windows of any size are cut equally fast.
class Pyramid {
 public:
  explicit Pyramid(const cv::Mat& colors);
  cv::Size2f size() const { return levels_[0].size(); }
  cv::Mat cut(const Window& square, int side) const;

 private:
  std::vector<cv::Mat> levels_;
};

// Calls f(0) … f(count - 1) on all cores. A single call runs on this thread, and can use all cores itself.
template <class F>
void inParallel(size_t count, const F& f) {
  if (count == 1) return f(0);
  cv::parallel_for_(cv::Range(0, static_cast<int>(count)), [&](const cv::Range& part) {
    for (int i = part.start; i < part.end; i++) f(i);
  });
}

}  // namespace vision
