// Chooses the thread, a chain of edge points, that outlines the pupil: it is round, of a pupil's size, and redder or
// brighter than the rest.
#pragma once
#include "redeye/hull-engine/failure.h"
#include "redeye/hull-engine/hull.h"
#include "redeye/hull-engine/threads.h"

namespace VL::RedEye::HullEngine {

struct EyeFacts {
  // Horizontal distance from the eye point, as a fraction of the distance between the eyes.
  float xPosition = 0;
  float hue = 0, saturation = 0, luminance = 0;  // those of `SpotColor`
};

struct Pupil {
  ConvexHull hull;
  EyeFacts facts;
};

// The eye point and the hull are in pixels of the images.
std::optional<Pupil> recognizeThreads(const std::vector<Thread>&, const SearchImages&, LXPoint eyePoint,
                                      const RepairSettings&);

// Refuses a pupil that has the colour of the white of the eye, or of a reflection.
Failure vetoOf(const EyeFacts&);

// Returns whether the image is redder inside the hull than outside. On a crop or an edited copy of the photo, a stored
// hull may lie on something else. `edge` is the width of the pupil's edge in pixels.
bool showsRed(const ConvexHull&, const Bitmap& colors, double edge);

}  // namespace VL::RedEye::HullEngine
