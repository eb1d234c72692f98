// A pupil's outline: a convex polygon that runs clockwise, as seen with y downward.
#pragma once
#include "redeye/hull-engine/plane.h"

namespace VL::RedEye::HullEngine {

using ConvexHull = Points;

// What is left of a clockwise outline without the points at which it turns the other way.
ConvexHull convexHullOf(const Points& outline);
// Reverses one that runs the other way, as it does in a mirror.
void windClockwise(ConvexHull&);

double majorDiameter(const ConvexHull&);
LXPoint centroidOf(const ConvexHull&);  // of its area, which it must have

// With each edge moved outward, and a point for each of its own. No two neighbours may be the same point.
ConvexHull widenedHull(const ConvexHull&, double by);
// All pixels that it touches.
BitmapRect pixelsAround(const ConvexHull&);

}  // namespace VL::RedEye::HullEngine
