// Finds rough rectangles from closed contours.
#include <opencv2/imgproc.hpp>

#include "Sightline/Vision/RoughRectangles.h"

namespace vision {

// Binary images. Each shows closed contours for other kinds of sheets.
static std::vector<cv::Mat> twoValuedPictures(const cv::Mat& colors, const Edges& edges) {
  std::vector<cv::Mat> pictures, channels;
  // The empty kernel stands for 3 × 3, so edges grow by a pixel and tiny gaps that would leave a
  // contour open are closed.
  for (const double threshold : {20, 60}) cv::dilate(edges.traced(threshold), pictures.emplace_back(), cv::Mat());
  cv::split(colors, channels);
  for (const cv::Mat& channel : channels)
    cv::threshold(channel, pictures.emplace_back(), 0, 255, cv::THRESH_BINARY | cv::THRESH_OTSU);
  return pictures;
}

std::vector<Corners> cornersOfOutlines(const cv::Mat& colors, const Edges& edges) {
  // Counts border pixels, since CHAIN_APPROX_NONE keeps each one: a filled square of 11 × 11
  // pixels just passes with 40.
  constexpr size_t kShortestOutline = 40;
  std::vector<Corners> found;
  for (const cv::Mat& picture : twoValuedPictures(colors, edges)) {
    std::vector<std::vector<cv::Point>> outlines;
    cv::findContours(picture, outlines, cv::RETR_LIST, cv::CHAIN_APPROX_NONE);
    for (const auto& outline : outlines) {
      if (outline.size() < kShortestOutline) continue;
      std::vector<cv::Point> hull, p;
      cv::convexHull(outline, hull);
      // The tolerance grows with the hull, to 8 pixels for a perimeter of 400, so slightly rounded
      // corners still give four points.
      cv::approxPolyDP(hull, p, 0.02 * cv::arcLength(hull, true), true);
      // Several pictures may yield the same sheet; findRectangles drops such near copies through
      // canBothBe.
      if (p.size() == 4) found.push_back({p[0], p[1], p[2], p[3]});
    }
  }
  return found;
}

}  // namespace vision
