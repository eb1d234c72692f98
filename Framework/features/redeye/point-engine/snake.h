// Picks one edge in each direction around a pupil, so that neighbours agree.
#pragma once
#include <vector>

#include "redeye/bitmap/best-few.h"

namespace VL::RedEye::PointEngine {

// A place along a ray where the channel falls steeply.
struct Edge {
  float strength = 0, radius = 0;
  float level = 0;  // the channel's value there, from 0 to 1
};
using EdgeList = BestFew<Edge, 4, Largest<&Edge::strength>>;

// The radii of the strongest chain of edges that closes, for three directions or more. None when a direction has no
// edge, or the chain has a jump in it.
std::vector<float> computeOutlineByTracingSnake(std::vector<EdgeList> byDirection);

}  // namespace VL::RedEye::PointEngine
