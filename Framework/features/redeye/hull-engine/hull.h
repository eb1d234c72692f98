// A pupil's outline: a convex polygon that runs clockwise, as seen with y downward.
#pragma once
#include "redeye/hull-engine/plane.h"

namespace VL::RedEye::HullEngine {

using ConvexHull = Points;

// Removes the points at which a clockwise outline is concave.
ConvexHull convexHullOf(const Points& outline);
// Reverses a hull that runs anticlockwise, as after mirroring.
void windClockwise(ConvexHull&);

double majorDiameter(const ConvexHull&);
LXPoint centroidOf(const ConvexHull&);  // the centroid of the hull's area, which must not be 0

// Moves each edge outward, and keeps the number of points. Neighbouring points must differ.
ConvexHull widenedHull(const ConvexHull&, double by);
// The bounding box of all pixels that the hull touches.
BitmapRect pixelsAround(const ConvexHull&);

}  // namespace VL::RedEye::HullEngine
