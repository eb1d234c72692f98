// Lines that are parallel in the scene meet in one point of the picture's plane, or not at all. Pairs of lines propose
// such points, and the one on which most lines agree wins.
#pragma once
#include <functional>
#include <optional>

#include "enhance/perspective/lines.h"

namespace VL::Perspective {

struct Hypothesis {
  size_t i, j;                // the two lines; j < i
  std::optional<vec2> point;  // none when they are parallel
  float area;                 // that they span: long lines far apart say the most
};
// Of all pairs that don't meet inside the picture, in order. When they are too many, those of the largest areas, and
// the largest first.
std::vector<Hypothesis> hypothesesOf(const Lines&, vec2 pictureSize, size_t most);

struct Cluster {
  Lines inliers, outliers;
  Lines pair;  // that proposed it
};
using ClusterObserver = std::function<void(const Hypothesis&, const Cluster&)>;
// The first of the largest. It is all empty when no hypothesis has an inlier. The observer is shown each that is tried.
Cluster largestCluster(const Lines&, const std::vector<Hypothesis>&, const ClusterObserver& = nullptr);

}  // namespace VL::Perspective
