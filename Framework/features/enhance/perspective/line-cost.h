// How version 2 gets its angles: it searches for the turn after which the upright lines lean the least and the level
// ones slope the least.
#pragma once
#include "enhance/perspective/estimate.h"
#include "enhance/perspective/vanishing-points.h"

namespace VL::Perspective {

// Angles are (pitch, yaw, roll).
class LineCost {
 public:
  // The matrix takes the clusters' pixels to focal lengths from the optical axis.
  LineCost(const Families<Cluster>&, const LXMatrix3& toCamera);

  struct Outcome {
    Estimate estimate;
    vec3 unlimited{};  // the best angles, whatever the limits say
  };
  // Searches with all lines, and with each family by itself, as far as they are long enough. The answer is the best
  // one, or where that passes a limit the second best.
  Outcome runOptimization(const VLPerspectiveAutoCalcConfig&) const;

 private:
  // A line as the plane through it and the camera, which turns like a vector.
  struct LineCostProxy {
    vec3 normal;
    float weight;  // more for long lines, and for those near the centre
  };
  struct Family {
    std::vector<LineCostProxy> inliers, outliers;
    float length = 0;  // in pixels
    bool upright = false;

    // The weighted sum of the sines by which the lines miss their direction.
    float error(const LXMatrix3& rotation, float inlierFactor) const;
    float weight() const;
  };
  struct Solution {
    vec3 angles;
    float cost;  // for a pixel of line, so that searches over different lines compare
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
