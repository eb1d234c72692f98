// Finds vanishing points. Lines that are parallel in the scene meet in one point of the image plane, or stay parallel.
// Each pair of lines proposes a point, and the one on which most lines agree wins.
#pragma once
#include <functional>
#include <optional>

#include "enhance/perspective/lines.h"

namespace VL::Perspective {

struct Hypothesis {
  size_t i, j;                // indices of the two lines; j < i
  std::optional<vec2> point;  // none when they are parallel
  float area;                 // of the box around both lines: long lines far apart are the best evidence
};
// Returns a hypothesis for each pair of lines that doesn't meet inside the image. If there are more than `most`,
// returns those with the largest areas, beginning with the largest.
std::vector<Hypothesis> hypothesesOf(const Lines&, vec2 pictureSize, size_t most);

struct Cluster {
  Lines inliers, outliers;
  Lines pair;  // the lines that proposed the cluster
};
using ClusterObserver = std::function<void(const Hypothesis&, const Cluster&)>;
// Returns the first of the largest clusters. All its fields are empty if no hypothesis has an inlier. The observer sees
// every cluster that is tried.
Cluster largestCluster(const Lines&, const std::vector<Hypothesis>&, const ClusterObserver& = nullptr);

}  // namespace VL::Perspective
