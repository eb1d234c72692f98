#pragma once
#include "redeye/hull-engine/plane.h"

namespace VL::RedEye::HullEngine {

// Follows a field of unit vectors from one point, in steps of half a pixel, for up to twice the distance to another
// point. Then bends the path so that the step that came closest lands on that point. Returns the steps before that one;
// nothing if no step comes closer than the start.
std::optional<Points> bentTrace(LXPoint from, LXPoint to, auto&& field) {
  double least = length(to - from);
  Points way(size_t(roundToInt(std::ceil(4 * least))));
  std::optional<size_t> closest;
  for (size_t k = 0; k < way.size(); k++) {
    way[k] = from = from + field(from) * 0.5;
    if (const double distance = length(to - from); distance < least) {
      least = distance;
      closest = k;
    }
  }
  if (!closest) return std::nullopt;

  const LXPoint missed = to - way[*closest];
  way.resize(*closest);
  for (size_t k = 0; k < way.size(); k++) way[k] = way[k] + missed * (double(k) / double(way.size()));
  return way;
}

}  // namespace VL::RedEye::HullEngine
