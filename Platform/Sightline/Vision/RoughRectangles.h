// Two ways to guess where a picture has shapes of four corners, to within a few pixels.
#pragma once
#include <array>
#include <vector>

#include "Sightline/Vision/Edges.h"

namespace vision {

using Corners = std::array<cv::Point2f, 4>;  // clockwise

// Finds shapes of any size among any number of others, if their outline is closed.
std::vector<Corners> cornersOfOutlines(const cv::Mat& colors, const Edges&);
// Finds the most prominent ones, even where a side is partly hidden or has the colour of the ground.
std::vector<Corners> cornersOfLines(const Edges&);

}  // namespace vision
