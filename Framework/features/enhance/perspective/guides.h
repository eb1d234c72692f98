// How version 1 of the estimator finds the angles: two lines stand for each cluster, like the guides that a user would
// lay on the image.
#pragma once
#include "enhance/perspective/estimate.h"
#include "enhance/perspective/lines.h"

namespace VL::Perspective {

struct Guides {
  FailureReason failure = FailureReason::TooFewLines;
  Line first{}, second{};  // the left and the right one, or the lower and the upper
  float coverage = 0;      // the part of the picture that they span when they are drawn across it
  float clusterLength = 0;

  bool valid() const { return failure == FailureReason::None; }
};

// The guides are the outermost lines of each cluster. The longer a line, the farther out it counts.
Families<Guides> computeGuides(const Families<Lines>& clusters, vec2 pictureSize, const VLPerspectiveAutoCalcConfig&);
// Finds the pitch from the vertical guides, the yaw from the horizontal ones, and the roll from the pair with more
// evidence. The matrix converts pixels to distances from the optical axis, in focal lengths.
Estimate computeTransform(const Families<Guides>&, const LXMatrix3& toCamera, const VLPerspectiveAutoCalcConfig&);

}  // namespace VL::Perspective
