/*
 * Turns pairs of lines into hypotheses, keeps those that span the largest areas, and splits all
 * lines into inliers and outliers of each. The hypotheses hold indices, so largestCluster must get
 * the same lines in the same order as hypothesesOf got them. The limit on hypotheses bounds the
 * run time, since each one is tested against every line.
 */
#include "enhance/perspective/vanishing-points.h"

#include <algorithm>
#include <utility>

namespace VL::Perspective {
namespace {

// Sine of the largest angle by which an inlier may miss the vanishing point, about 0.6°.
constexpr float kLargestSine = 0.01f;

Cluster clusterOf(const Lines& lines, const Hypothesis& hypothesis) {
  Cluster cluster{.pair = {lines[hypothesis.i], lines[hypothesis.j]}};
  const vec2 mean = (direction(cluster.pair[0]) + direction(cluster.pair[1])) / 2;
  const auto agrees = [&](const Line& line) {
    const vec2 d = direction(line);
    // Compares the line's own direction with that from its end to the point; the absolute sine
    // ignores which way either runs.
    if (hypothesis.point) return std::fabs(cross(d, direction({line.a, *hypothesis.point}))) < kLargestSine;
    return std::fabs(d.x - mean.x) < kLargestSine && std::fabs(d.y - mean.y) < kLargestSine;
  };
  for (const Line& line : lines) (agrees(line) ? cluster.inliers : cluster.outliers).push_back(line);
  return cluster;
}

}  // namespace

std::vector<Hypothesis> hypothesesOf(const Lines& lines, vec2 pictureSize, size_t most) {
  // Becomes a heap with the smallest area on top once there are too many hypotheses.
  std::vector<Hypothesis> kept;
  const auto larger = [](const Hypothesis& a, const Hypothesis& b) { return a.area > b.area; };
  bool tooMany = false;
  for (size_t i = 1; i < lines.size(); i++)
    for (size_t j = 0; j < i; j++) {
      Hypothesis made{i, j, std::nullopt, areaSpanned(lines[i], lines[j])};
      // The smallest kept area is in front, so a pair that would be dropped at once is spared the
      // intersection. A tie goes to the pair kept earlier.
      if (tooMany && !larger(made, kept.front())) continue;
      if (vec2 point; intersect(lines[i], lines[j], point)) {
        if (pointInBounds(point, {0, 0, pictureSize.x, pictureSize.y})) continue;
        made.point = point;
      }
      kept.push_back(made);
      if (kept.size() <= most) continue;
      // The first overflow orders all hypotheses at once; later ones only sift in the newest.
      if (std::exchange(tooMany, true))
        std::ranges::push_heap(kept, larger);
      else
        std::ranges::make_heap(kept, larger);
      std::ranges::pop_heap(kept, larger);
      kept.pop_back();
    }
  if (tooMany) std::ranges::sort_heap(kept, larger);
  return kept;
}

Cluster largestCluster(const Lines& lines, const std::vector<Hypothesis>& hypotheses, const ClusterObserver& observer) {
  Cluster largest;
  for (const Hypothesis& hypothesis : hypotheses) {
    Cluster cluster = clusterOf(lines, hypothesis);
    if (observer) observer(hypothesis, cluster);
    if (cluster.inliers.size() > largest.inliers.size()) largest = std::move(cluster);
  }
  return largest;
}

}  // namespace VL::Perspective
