// A repair of the hull engine, and the dictionary as which it travels with a photo. Dictionaries hold places as
// fractions of the picture, with y upward, so that they serve any size of it.
#pragma once
#include "redeye/hull-engine/face-geometry.h"
#include "redeye/hull-engine/face-statistics.h"
#include "redeye/hull-engine/recognition.h"

namespace VL::RedEye::HullEngine {

// In pixels of a picture of that size, with rows from its top.
struct HullRepair {
  LXSize imageSize;
  FaceContext face;
  RepairSettings settings;
  FaceStatistics statistics;
  int32_t ioffx = 0, ioffy = 0;  // the corner of the face in the upright picture; only stored
  Pupil pupil;
  double edge = 1;  // how many pixels wide the pupil's may be: more of them where the picture was enlarged since

  const Eye& eye() const { return face.eyes[size_t(settings.side)]; }
};

Ref<BWDictionary> repairDictionary(const HullRepair&);

// Dictionaries come from anybody's file, and this is the one way to read them. Nothing for a wrong class, a short
// array, a number that is not finite or doesn't fit its integer, or a geometry that no face has: what is answered can
// be replayed without further checks.
std::optional<HullRepair> checkedRepair(const Any& dictionary);
// For the picture at another size. Nothing when the proportions differ by over 2 %, or the eye gets too small.
std::optional<HullRepair> checkedRepair(const Any& dictionary, LXSize imageSize);

// From the upright picture to the one that a file of that orientation holds.
void undoOrientation(HullRepair&, int orientation);

}  // namespace VL::RedEye::HullEngine
