// Which of an eye's threads outlines the pupil: one that is round, of a pupil's size, and redder or brighter than the
// rest.
#pragma once
#include "redeye/hull-engine/failure.h"
#include "redeye/hull-engine/hull.h"
#include "redeye/hull-engine/threads.h"

namespace VL::RedEye::HullEngine {

struct EyeFacts {
  float xPosition = 0;                           // from the eye point, as a fraction of the distance between the eyes
  float hue = 0, saturation = 0, luminance = 0;  // those of `SpotColor`
};

struct Pupil {
  ConvexHull hull;
  EyeFacts facts;
};

// The eye point and the hull are in pixels of the images.
std::optional<Pupil> recognizeThreads(const std::vector<Thread>&, const SearchImages&, LXPoint eyePoint,
                                      const RepairSettings&);

// Whether the winner has the colour of the white of the eye, or of a reflection, after all.
Failure vetoOf(const EyeFacts&);

// Whether red ends at a hull, with an edge of so many pixels. On a crop or an edited copy of the photo, something else
// may lie there.
bool showsRed(const ConvexHull&, const Bitmap& colors, double edge);

}  // namespace VL::RedEye::HullEngine
