// Two ways to find quadrilaterals roughly, to within a few pixels.
#pragma once
#include <array>
#include <vector>

#include "Sightline/Vision/Edges.h"

namespace vision {

using Corners = std::array<cv::Point2f, 4>;  // in clockwise order

// Finds any number of quadrilaterals of any size, if their contour is closed.
std::vector<Corners> cornersOfOutlines(const cv::Mat& colors, const Edges&);
// Finds the most prominent quadrilaterals, even if a side is partly hidden or has the colour of the background.
std::vector<Corners> cornersOfLines(const Edges&);

}  // namespace vision
