#include "enhance/perspective/line-cost.h"

#include <algorithm>

#include "enhance/perspective/simplex.h"

namespace VL::Perspective {
namespace {

constexpr float kLeastLength = 500;  // least total length of a family's lines, in pixels
constexpr float kStartingAngles[] = {-45 * kDegree, 15 * kDegree, 30 * kDegree, 0};

// Searches for the angles with the least cost, starting from every combination of the angles above.
template <class V>
typename NMSimplex<V>::NMVertex search(typename NMSimplex<V>::CostFunction cost) {
  std::vector<V> start;
  for (const float x : kStartingAngles)
    for (const float y : kStartingAngles) {
      if constexpr (std::is_same_v<V, vec2>)
        start.push_back({x, y});
      else
        for (const float z : kStartingAngles) start.push_back({x, y, z});
    }
  return NMSimplex<V>({}, std::move(cost), start).vertices().front();
}

vec3 rowOf(const LXMatrix3& m, size_t row) { return {float(m[3 * row]), float(m[3 * row + 1]), float(m[3 * row + 2])}; }

}  // namespace

LineCost::LineCost(const Families<Cluster>& clusters, const LXMatrix3& toCamera) {
  const auto proxies = [&](const Lines& lines) {
    std::vector<LineCostProxy> all;
    for (const Line& inPixels : lines) {
      const Line line = project(toCamera, inPixels);
      const double lengthWeight = std::min(1.0, std::pow(double{length(line)}, 0.25));
      const double centerWeight = std::pow(1.0 + length(midpoint(line)), -2);
      const vec2 d = direction(line);
      all.push_back({{-d.y, d.x, cross(line.a, d)}, float(lengthWeight * centerWeight)});
    }
    return all;
  };
  const auto family = [&](const Cluster& c, bool upright) {
    return Family{proxies(c.inliers), proxies(c.outliers), totalLength(c.inliers) + totalLength(c.outliers), upright};
  };
  v_ = family(clusters.v, true);
  h_ = family(clusters.h, false);
}

// In the image plane, the normal of a line's plane is at right angles to the line. So its y should be 0 for a vertical
// line, and its x for a horizontal one.
float LineCost::Family::error(const LXMatrix3& rotation, float inlierFactor) const {
  const vec3 wanted = rowOf(rotation, upright ? 0 : 1), unwanted = rowOf(rotation, upright ? 1 : 0);
  const auto sum = [&](const std::vector<LineCostProxy>& lines) {
    float total = 0;
    for (const LineCostProxy& line : lines) {
      const vec2 normal{dot(wanted, line.normal), dot(unwanted, line.normal)};
      total += line.weight * std::fabs(normal.y) / Perspective::length(normal);
    }
    return total;
  };
  return inlierFactor * sum(inliers) + sum(outliers);
}

float LineCost::Family::weight() const {
  float total = 0;
  for (const auto* lines : {&inliers, &outliers})
    for (const LineCostProxy& line : *lines) total += line.weight;
  return total;
}

float LineCost::evaluateCost(vec3 angles) const {
  const LXMatrix3 rotation = getRotation(angles.x, angles.y, angles.z);
  return (0.75f * h_.error(rotation, 1.5f) + 1.25f * v_.error(rotation, 1.5f)) / 2;
}

float LineCost::evaluateCostXZ(vec2 angles) const { return v_.error(getRotation(angles.x, 0, angles.y), 1.5f); }

float LineCost::evaluateCostYZ(vec2 angles) const { return h_.error(getRotation(0, angles.x, angles.y), 2); }

// The factors prefer the solution for all lines, and then the one for the vertical lines. Equal costs keep this order.
std::vector<LineCost::Solution> LineCost::solutions() const {
  std::vector<Solution> found;
  const auto add = [&](const Solution& solution) {
    if (std::isfinite(solution.cost))
      found.insert(std::ranges::upper_bound(found, solution.cost, {}, &Solution::cost), solution);
  };
  const bool upright = v_.length > kLeastLength, level = h_.length > kLeastLength;
  if (upright && level) {
    const auto [angles, cost] = search<vec3>([&](vec3 a) { return evaluateCost(a); });
    add({angles, 0.5f * cost / (v_.length + h_.length), true, true});
  }
  if (upright) {
    const auto [angles, cost] = search<vec2>([&](vec2 a) { return evaluateCostXZ(a); });
    add({{angles.x, 0, angles.y}, 0.75f * cost / v_.length, true, false});
  }
  if (level) {
    const auto [angles, cost] = search<vec2>([&](vec2 a) { return evaluateCostYZ(a); });
    add({{0, angles.x, angles.y}, cost / h_.length, false, true});
  }
  return found;
}

// Returns 1 if the rotated lines are off the vertical or horizontal by a sine of at most 0.01 on average, and 0 from
// 0.1 on. Only the families that the solution was searched with count.
double LineCost::computeConfidence(const Solution& solution, vec3 angles) const {
  const LXMatrix3 rotation = getRotation(angles.x, angles.y, angles.z);
  double error = 0, weight = 0;
  if (solution.byUpright) error += v_.error(rotation, 2), weight += v_.weight();
  if (solution.byLevel) error += h_.error(rotation, 2), weight += h_.weight();
  const double t = std::fmax(0, std::fmin((error / weight - 0.01) / 0.09, 1));
  return 1 - t * t * (3 - 2 * t);
}

// A few lines don't prove that the camera was tilted, because some rotation always suits them: in landscapes and
// portraits, these may be shores and clouds, trunks and people, or grass that leans in the wind. A facade
// photographed from far aside is meant to look so.
bool LineCost::isConvincing(const Solution& solution, double confidence) const {
  constexpr double kLeastConfidence = 0.5, kMostYaw = 16 * kDegree, kMostRoll = 10 * kDegree;
  constexpr size_t kFewestUprightLines = 8;  // house fronts have more, most landscapes and portraits fewer
  constexpr size_t kFewestLevelLines = 15;   // shelves and blinds have more, landscapes up to ten
  return confidence >= kLeastConfidence && std::fabs(solution.angles.y) <= kMostYaw &&
         std::fabs(solution.angles.z) <= kMostRoll &&
         ((solution.byUpright && v_.inliers.size() >= kFewestUprightLines) ||
          (solution.byLevel && h_.inliers.size() >= kFewestLevelLines));
}

LineCost::Outcome LineCost::runOptimization(const VLPerspectiveAutoCalcConfig& config) const {
  const std::vector<Solution> found = solutions();
  if (found.empty()) return {};
  const Solution& best = found.front();
  for (const Solution& solution : std::span(found).first(std::min<size_t>(found.size(), 2))) {
    const auto [pitch, yaw, roll] = solution.angles;
    if (!withinLimit(pitch, config.pitchLimit) || !withinLimit(yaw, config.yawLimit) ||
        !withinLimit(roll, config.rollLimit))
      continue;
    const double confidence = computeConfidence(solution, solution.angles);
    return {
        {pitch, yaw, roll, confidence, FailureReason::None, FailureReason::None, isConvincing(solution, confidence)},
        best.angles};
  }
  return {{0, 0, 0, computeConfidence(best, {}), FailureReason::BeyondLimit, FailureReason::BeyondLimit}, best.angles};
}

}  // namespace VL::Perspective
