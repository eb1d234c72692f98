// Where there are people, roughly.
#pragma once
#include "Sightline/Vision/Picture.h"

namespace vision {

// From 0 to 1 whether each place shows somebody, in a square map that is stretched over the picture. A picture that was
// stretched itself has pixels that are `pixelAspect` times as wide as high. Who stands in a group is found only if
// asked.
cv::Mat1f sightPeople(const cv::Mat& colors, float pixelAspect, bool inGroups);

}  // namespace vision
