/*
 * Reduces each family of lines to two guides and derives pitch, yaw and roll from them.
 * computeGuides() picks the pairs and records why a pair is unusable; computeTransform() carries
 * that reason into the estimate. Pitch and yaw must be settled before the roll, which is measured
 * with both of them given.
 */
#include "enhance/perspective/guides.h"

#include <algorithm>

namespace VL::Perspective {
namespace {

// Extends a line to the borders of the image.
Line drawnAcross(const Line& line, vec2 size) {
  const vec2 d = direction(line);
  float from, to;
  intersect(line.a, d, {0, 0, size.x, size.y}, from, to);
  return {line.a + from * d, line.a + to * d};
}

Guides guidesOf(const Lines& cluster, float vec2::* across, vec2 size, double minimumCoverage) {
  if (cluster.size() < 2) return {};
  // The offset from the centre is signed, so the least and the greatest score lie on opposite
  // sides if the cluster has lines on both. In a picture 1000 wide, a line of length 200 at x =
  // 100 scores -80000 and beats one of length 100 at x = 50 with -45000.
  const auto score = [&](const Line& line) { return (midpoint(line) - size / 2).*across * length(line); };
  const Line first = std::ranges::min(cluster, {}, score), second = std::ranges::max(cluster, {}, score);
  const float coverage = areaSpanned(drawnAcross(first, size), drawnAcross(second, size)) / (size.x * size.y);
  // Coverage is kept even for a rejected pair, so the confidence can be above 0 when both angles
  // have failed.
  return {coverage > minimumCoverage ? FailureReason::None : FailureReason::TooLittleArea, first, second, coverage,
          totalLength(cluster)};
}

// Calls `f` with the four end points of a pair of guides.
template <class F, class... Angles>
double measured(F f, const Guides& guides, const LXMatrix3& toCamera, Angles... angles) {
  const Line first = project(toCamera, guides.first), second = project(toCamera, guides.second);
  return f(first.a, first.b, second.a, second.b, float(angles)...);
}

}  // namespace

Families<Guides> computeGuides(const Families<Lines>& clusters, vec2 size, const VLPerspectiveAutoCalcConfig& config) {
  return {guidesOf(clusters.v, &vec2::x, size, config.minimumPitchCorrectionAreaCoverage),
          guidesOf(clusters.h, &vec2::y, size, config.minimumYawCorrectionAreaCoverage)};
}

Estimate computeTransform(const Families<Guides>& guides, const LXMatrix3& toCamera,
                          const VLPerspectiveAutoCalcConfig& config) {
  const auto& [v, h] = guides;
  Estimate e{.pitch = v.valid() ? measured(keystoneV, v, toCamera) : 0,
             .yaw = h.valid() ? measured(keystoneH, h, toCamera) : 0,
             .confidence = std::max(v.coverage, h.coverage),
             .pitchFailureReason = v.failure,
             .yawFailureReason = h.failure};
  // From here on, an angle of 0 means that its pair has no say in the roll.
  const auto dropPitch = [&](FailureReason reason) { e.pitch = 0, e.pitchFailureReason = reason; };
  const auto dropYaw = [&](FailureReason reason) { e.yaw = 0, e.yawFailureReason = reason; };
  if (!withinLimit(e.pitch, config.pitchLimit)) dropPitch(FailureReason::BeyondLimit);
  if (!withinLimit(e.yaw, config.yawLimit)) dropYaw(FailureReason::BeyondLimit);
  if (e.pitch == 0 && e.yaw == 0) return e;

  // With both angles present, coverage times length decides: 0.5 · 3000 for the verticals loses to
  // 0.4 · 4000 for the horizontals.
  const bool byUpright = e.yaw == 0 || (e.pitch != 0 && v.coverage * v.clusterLength > h.coverage * h.clusterLength);
  const double roll =
      byUpright ? measured(horizonV, v, toCamera, e.pitch, e.yaw) : measured(horizonH, h, toCamera, e.pitch, e.yaw);
  if (withinLimit(roll, config.rollLimit)) {
    e.roll = roll;
  } else {
    // Too much roll discards the other angles as well. An angle that is already 0 keeps its
    // earlier reason.
    if (e.pitch != 0) dropPitch(FailureReason::RollBeyondLimit);
    if (e.yaw != 0) dropYaw(FailureReason::RollBeyondLimit);
  }
  return e;
}

}  // namespace VL::Perspective
