/*
 * Brings images into the form that networks need: upright RGB, scaled, or cut out along a turned
 * window. A Pyramid prepares halved copies with resized, and its cut picks one of them and lets
 * Window::sample read the pixels. Angles are in radians, and turned does all rotations.
 */
#include "Sightline/Vision/Picture.h"

namespace vision {

cv::Mat uprightColors(const Pixels& pixels) {
  cv::Mat colors;
  cv::cvtColor(cv::Mat(pixels.height, pixels.width, CV_8UC4, const_cast<uint8_t*>(pixels.bgra), pixels.rowBytes),
               colors, cv::COLOR_BGRA2RGB);
  // Orientations 5 to 8 are 1 to 4 of the transposed image.
  if (pixels.orientation > 4) colors = colors.t();
  constexpr int kAcross = 1, kBoth = -1, kDown = 0;
  constexpr int kFlips[] = {kAcross, kBoth, kDown};
  // Orientation 6, for example, is transposed and then flipped across, which is a quarter turn
  // clockwise.
  if (const int flip = (pixels.orientation - 1) % 4) cv::flip(colors, colors, kFlips[flip - 1]);
  return colors;
}

cv::Mat resized(const cv::Mat& picture, cv::Size size) {
  // OpenCV halves images much faster than it scales by other factors.
  const cv::Size half = picture.size() / 2;
  // The strict comparison ends the recursion. From 1024 to 300 pixels, it halves once to 512, and
  // the rest is scaled directly.
  if (half * 2 == picture.size() && half.width > size.width && half.height > size.height)
    return resized(resized(picture, half), size);
  const bool reduces = size.width <= picture.cols && size.height <= picture.rows;
  cv::Mat result;
  cv::resize(picture, result, size, 0, 0, reduces ? cv::INTER_AREA : cv::INTER_LINEAR);
  return result;
}

cv::Point2f turned(cv::Point2f p, float angle) {
  const float c = std::cos(angle), s = std::sin(angle);
  return {c * p.x - s * p.y, s * p.x + c * p.y};
}

Window Window::around(const std::vector<cv::Point2f>& points, float angle) {
  // The points are turned back by the angle, so that a plain bounding box fits. They must not be
  // empty.
  cv::Point2f low(FLT_MAX, FLT_MAX), high = -low;
  for (const cv::Point2f& point : points) {
    const cv::Point2f p = turned(point, -angle);
    low = {std::min(low.x, p.x), std::min(low.y, p.y)};
    high = {std::max(high.x, p.x), std::max(high.y, p.y)};
  }
  return {turned((low + high) / 2, angle), high - low, angle};
}

Window Window::squared() const {
  const float side = std::max(size.width, size.height);
  return {center, {side, side}, angle};
}

cv::Point2f Window::at(cv::Point2f own) const {
  return center + turned({(own.x - 0.5f) * size.width, (own.y - 0.5f) * size.height}, angle);
}

void Window::sample(const cv::Mat& from, cv::Mat& to, int interpolation, int border) const {
  // The steps in the source for one output pixel, so `to` must already have its size.
  const cv::Point2f across = turned({size.width / to.cols, 0}, angle), down = turned({0, size.height / to.rows}, angle);
  // In OpenCV, (0, 0) is the centre of the first pixel.
  const cv::Point2f first = at({0, 0}) + (across + down) / 2 - cv::Point2f(0.5f, 0.5f);
  cv::warpAffine(from, to, cv::Matx23f(across.x, down.x, first.x, across.y, down.y, first.y), to.size(),
                 interpolation | cv::WARP_INVERSE_MAP, border);
}

Pyramid::Pyramid(const cv::Mat& colors) : levels_{colors} {
  constexpr int kSmallestSide = 16;
  // An odd last row or column is cut off, so each level is exactly half as large: 100 × 70 gives
  // 50 × 35, then 25 × 17.
  for (cv::Size half = colors.size() / 2; std::min(half.width, half.height) >= kSmallestSide; half /= 2)
    levels_.push_back(resized(levels_.back()(cv::Rect({}, half * 2)), half));
}

cv::Mat Pyramid::cut(const Window& square, int side) const {
  Window window = square;
  size_t level = 0;
  // Stops while the window still has at least `side` pixels: for 128, a window of 500 is read at
  // 250.
  for (; level + 1 < levels_.size() && window.size.width >= 2 * side; level++)
    window = {window.center / 2, window.size / 2.f, window.angle};
  cv::Mat colors(side, side, CV_8UC3);
  window.sample(levels_[level], colors);
  return colors;
}

}  // namespace vision
