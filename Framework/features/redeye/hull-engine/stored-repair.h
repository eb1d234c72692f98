// A repair of the hull engine, and the dictionary in which it is stored with a photo. Dictionaries hold positions as
// fractions of the image, with y upward, so they fit any size of it.
#pragma once
#include "redeye/hull-engine/face-geometry.h"
#include "redeye/hull-engine/face-statistics.h"
#include "redeye/hull-engine/recognition.h"

namespace VL::RedEye::HullEngine {

// Positions are in pixels of an image of size `imageSize`, with rows from its top.
struct HullRepair {
  LXSize imageSize;
  FaceContext face;
  RepairSettings settings;
  FaceStatistics statistics;
  int32_t ioffx = 0, ioffy = 0;  // the corner of the face in the upright picture; only stored
  Pupil pupil;
  double edge = 1;  // width of the pupil's edge in pixels; more than 1 if the image was upscaled since the search

  const Eye& eye() const { return face.eyes[size_t(settings.side)]; }
};

Ref<BWDictionary> repairDictionary(const HullRepair&);

// The only way to read dictionaries, which may come from untrusted files. Returns nothing for a wrong class, a short
// array, a number that is infinite, NaN or too large for its integer, or a geometry that no face has. So the result can
// be replayed without further checks.
std::optional<HullRepair> checkedRepair(const Any& dictionary);
// Also converts the repair to another size of the image. Returns nothing if the proportions differ by over 2 %, or if
// the eye gets too small.
std::optional<HullRepair> checkedRepair(const Any& dictionary, LXSize imageSize);

// Converts a repair from the upright image to the orientation in which the file has it.
void undoOrientation(HullRepair&, int orientation);

}  // namespace VL::RedEye::HullEngine
