// Edge points become threads: each is chained to the next along its edge, and chains whose ends meet are joined.
#pragma once
#include "redeye/hull-engine/edge-points.h"

namespace VL::RedEye::HullEngine {

struct Thread {
  std::vector<EdgePoint> points;  // two at least
  bool closed = false;            // whether its end leads back to its start
};

std::vector<Thread> findThreads(const Edges&, const RepairSettings&);

// Joins threads over gaps, such as a glint leaves, the narrowest first; up to ten stray points are dropped at each.
// `image` is the one that they were found in.
void connectThreads(std::vector<Thread>&, const BitmapRect& image, float connectThreshold);

}  // namespace VL::RedEye::HullEngine
