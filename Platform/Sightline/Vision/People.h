// A rough segmentation of people.
#pragma once
#include "Sightline/Vision/Picture.h"

namespace vision {

// A probability map, from 0 to 1, of where people are. It is square and covers the whole image. `pixelAspect` is the
// width of a pixel divided by its height, for stretched images. `inGroups`: also finds the single people of a group,
// which takes longer.
cv::Mat1f sightPeople(const cv::Mat& colors, float pixelAspect, bool inGroups);

}  // namespace vision
