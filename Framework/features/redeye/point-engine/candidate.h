// An area around a pupil as one of the channels shows it.
#pragma once
#include "redeye/point-engine/planes.h"
#include "redeye/point-engine/pupil-region.h"

namespace VL::RedEye::PointEngine {

struct Candidate {
  BitmapRect area;  // in the engine's buffer; all other positions are relative to its corner
  Planes planes;
  Bitmap channel;
  std::optional<PupilRegion> region;

  BitmaskInfo info() const { return region ? region->info : BitmaskInfo{}; }
};

}  // namespace VL::RedEye::PointEngine
