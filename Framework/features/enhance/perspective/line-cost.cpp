#include "enhance/perspective/line-cost.h"

#include <algorithm>

#include "enhance/perspective/simplex.h"

namespace VL::Perspective {
namespace {

constexpr float kLeastLength = 500;  // of all lines of a family together, in pixels
constexpr double kSure = 0.5;
// A road that runs away, or a jetty, has the same lines as a wall that is seen from the side.
constexpr double kMostWithoutUprights = 0.4;
constexpr float kStartingAngles[] = {-45 * kDegree, 15 * kDegree, 30 * kDegree, 0};

// From every combination of the starting angles.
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

// Within the picture, x and y of a plane's normal are at right angles to its line: an upright line has no y there, and
// a level one no x.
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

bool LineCost::hasLevelLines() const { return h_.length > kLeastLength; }

// What stands upright does so in every right answer. What is level may run to any side, as the walls at a corner do, so
// all lines decide only where one turn suits both families, and level ones by themselves only where nothing is upright.
std::vector<LineCost::Solution> LineCost::solutions() const {
  std::vector<Solution> found;
  const auto add = [&](const Solution& solution, float cost) {
    if (std::isfinite(cost)) found.push_back(solution);
  };
  const bool upright = v_.length > kLeastLength, level = hasLevelLines();
  if (upright && level) {
    const auto [angles, cost] = search<vec3>([&](vec3 a) { return evaluateCost(a); });
    add({angles, true, true}, cost);
  }
  if (upright) {
    const auto [angles, cost] = search<vec2>([&](vec2 a) { return evaluateCostXZ(a); });
    add({{angles.x, 0, angles.y}, true, false}, cost);
  } else if (level) {
    const auto [angles, cost] = search<vec2>([&](vec2 a) { return evaluateCostYZ(a); });
    add({{0, angles.x, angles.y}, false, true}, cost);
  }
  const auto suitsAll = [&](const Solution& s) {
    return computeConfidence({s.angles, true, false}, s.angles) >= kSure &&
           computeConfidence({s.angles, false, true}, s.angles) >= kSure * kMostWithoutUprights;
  };
  if (found.size() == 2 && !suitsAll(found.front())) std::swap(found[0], found[1]);
  return found;
}

double LineCost::averageMiss(const Solution& solution, vec3 angles) const {
  const LXMatrix3 rotation = getRotation(angles.x, angles.y, angles.z);
  double error = 0, weight = 0;
  if (solution.byUpright) error += v_.error(rotation, 2), weight += v_.weight();
  if (solution.byLevel) error += h_.error(rotation, 2), weight += h_.weight();
  return error / weight;
}

// 1 when the lines that were searched with miss by a sine of 0.01 on average, 0 from 0.1 on. Many level lines don't
// outvote a few upright ones.
double LineCost::computeConfidence(const Solution& solution, vec3 angles) const {
  const double t = std::fmax(0, std::fmin((averageMiss(solution, angles) - 0.01) / 0.09, 1));
  const double confidence = (solution.byUpright ? 1 : kMostWithoutUprights) * (1 - t * t * (3 - 2 * t));
  return solution.byUpright && solution.byLevel ? std::min(confidence, computeConfidence({{}, true, false}, angles))
                                                : confidence;
}

// Some turn suits any lines a little better than none does. Bayes' criterion tells how much better it must be for as
// many lines and angles; doubled, since each thing that is seen has two edges. One line may lean by itself.
bool LineCost::isWorthwhile(const Solution& solution) const {
  constexpr double kPrecision = 0.003;  // of the sines, as short lines are measured
  const double angles = solution.byUpright && solution.byLevel ? 3 : 2;
  const auto lines = double((solution.byUpright ? v_.count() : 0) + (solution.byLevel ? h_.count() : 0));
  const double gain = (averageMiss(solution, {}) + kPrecision) / (averageMiss(solution, solution.angles) + kPrecision);
  return lines > 1 && lines * std::log(gain) > angles * std::log(lines);
}

LineCost::Outcome LineCost::runOptimization(const VLPerspectiveAutoCalcConfig& config) const {
  const std::vector<Solution> found = solutions();
  if (found.empty()) return {};
  const Solution& best = found.front();
  for (const Solution& solution : std::span(found).first(std::min<size_t>(found.size(), 2))) {
    const auto [pitch, yaw, roll] = solution.angles;
    if (withinLimit(pitch, config.pitchLimit) && withinLimit(yaw, config.yawLimit) &&
        withinLimit(roll, config.rollLimit)) {
      const vec3 turn = isWorthwhile(solution) ? solution.angles : vec3{};
      return {{turn.x, turn.y, turn.z, computeConfidence(solution, turn), FailureReason::None, FailureReason::None},
              best.angles};
    }
  }
  return {{0, 0, 0, computeConfidence(best, {}), FailureReason::BeyondLimit, FailureReason::BeyondLimit}, best.angles};
}

}  // namespace VL::Perspective
