// How version 2 of the estimator finds the angles: it searches for the rotation after which the vertical lines lean the
// least and the horizontal ones slope the least.
#pragma once
#include "enhance/perspective/estimate.h"
#include "enhance/perspective/vanishing-points.h"

namespace VL::Perspective {

// Angles are (pitch, yaw, roll).
class LineCost {
 public:
  // The matrix converts the clusters' pixels to distances from the optical axis, in focal lengths.
  LineCost(const Families<Cluster>&, const LXMatrix3& toCamera);

  struct Outcome {
    Estimate estimate;
    vec3 unlimited{};  // the best angles, even if they exceed a limit
  };
  // Searches for the best angles for all lines, and for each family alone, unless the lines are too short. Returns the
  // best of these solutions, or the second best if the best exceeds a limit.
  Outcome runOptimization(const VLPerspectiveAutoCalcConfig&) const;

 private:
  // A line, stored as the plane through it and the camera, because the plane's normal is rotated like any vector.
  struct LineCostProxy {
    vec3 normal;
    float weight;  // more for long lines, and for those near the centre
  };
  struct Family {
    std::vector<LineCostProxy> inliers, outliers;
    float length = 0;  // in pixels
    bool upright = false;

    // The weighted sum of the sines of the angles by which the rotated lines miss the vertical or the horizontal.
    float error(const LXMatrix3& rotation, float inlierFactor) const;
    float weight() const;
  };
  struct Solution {
    vec3 angles;
    float cost;  // per pixel of the lines' length, so that searches with different lines can be compared
    bool byUpright, byLevel;
  };

  float evaluateCost(vec3 angles) const;
  float evaluateCostXZ(vec2 pitchAndRoll) const;
  float evaluateCostYZ(vec2 yawAndRoll) const;
  std::vector<Solution> solutions() const;  // the best first
  double computeConfidence(const Solution&, vec3 angles) const;
  bool isConvincing(const Solution&, double confidence) const;

  Family v_, h_;
};

}  // namespace VL::Perspective
