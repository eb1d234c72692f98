// Which of an eye's threads outlines the pupil: one near the eye's middle that is round and of a pupil's size, and red
// or at least bright.
#pragma once
#include <span>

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
  double recognition = 0;   // the mean of that map
  bool isDoubtful = false;  // as orange or pale as irises and reflections can be, so that it takes two to be sure
};

// What is known of a pupil before it is found.
struct Expected {
  LXPoint eyePoint;
  const Pupil* twin = nullptr;  // that of the other eye; what is just like it may be farther from the point
  double twinDiameter = 0;      // as a fraction of the distance between the eyes
};

// Whether the two stand out in the same way, as both pupils of a face do in one flash.
bool areTwins(const Pupil&, const Pupil&, double diameterRatio);

// The eye point and the hull are in pixels of the images.
std::optional<Pupil> recognizeThreads(const std::vector<Thread>&, const SearchImages&, const Expected&,
                                      const RepairSettings&);

// Whether the winner has the colour of the white of the eye, or of a reflection, after all.
Failure vetoOf(const EyeFacts&);

// Where the red ends, seen from a hull.
struct RedEnd {
  double step = 0;    // by how much redder it is inside
  double shares = 0;  // of the hull's points for which that holds: at most 1 inside, and 1 outside
};

// What is left of a pupil under the hull by which it is known.
struct PupilSigns {
  bool isLikeIt = false;      // it stands out as pupils do, or at least has the hue of that one
  std::optional<RedEnd> end;  // nothing for white pupils
};

// Within an edge of so many pixels.
PupilSigns pupilSignsUnder(const ConvexHull&, const RepairImages&, const EyeFacts&, double edge);

// Of one pupil, or of both of a face, which needs less of each: hardly ever do two other things look like pupils.
bool showPupils(std::span<const PupilSigns>);

}  // namespace VL::RedEye::HullEngine
