// Colour edges in an image. As in OpenCV, integer coordinates are the centres of pixels.
#pragma once
#include <opencv2/core.hpp>
#include <optional>

namespace vision {

class Edges {
 public:
  explicit Edges(const cv::Mat& colors);
  cv::Size size() const { return gradient_.size(); }
  cv::Point2f gradientAt(cv::Point pixel) const;  // the gradient of the colour channel that changes most
  cv::Mat traced(double threshold) const;         // Canny edges: 255 along each edge, one pixel wide

  // `normal` must have the length 1. Only edges that run across it count.
  bool crosses(cv::Point2f point, cv::Point2f normal) const;
  std::optional<cv::Point2f> strongestNear(cv::Point2f point, cv::Point2f normal, int reach) const;

 private:
  float strengthAt(cv::Point pixel, cv::Point2f normal) const;
  float strengthAt(cv::Point2f, cv::Point2f normal) const;
  cv::Mat2s gradient_;
};

}  // namespace vision
