#pragma once
#include "Sightline/Vision/RoughRectangles.h"

namespace vision {

struct FittedRectangle {
  Corners corners;
  float confidence;
};

// Moves the sides of a rough quadrilateral to edges in the image, and rates how well they match.
std::optional<FittedRectangle> fitRectangle(const cv::Mat& colors, const Edges&, const Corners& rough);

inline cv::Point2f sideOf(const Corners& corners, size_t i) { return corners[(i + 1) % 4] - corners[i % 4]; }
inline float lengthOf(cv::Point2f v) { return std::hypot(v.x, v.y); }

}  // namespace vision
