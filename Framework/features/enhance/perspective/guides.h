// How version 1 gets its angles: two lines stand for each cluster, like the guides that a user would lay on the
// picture.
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

// The outermost lines of each cluster, where long ones count as farther out.
Families<Guides> computeGuides(const Families<Lines>& clusters, vec2 pictureSize, const VLPerspectiveAutoCalcConfig&);
// The pitch from the upright guides, the yaw from the level ones, and the roll from the pair with more evidence. The
// matrix takes pixels to focal lengths from the optical axis.
Estimate computeTransform(const Families<Guides>&, const LXMatrix3& toCamera, const VLPerspectiveAutoCalcConfig&);

}  // namespace VL::Perspective
