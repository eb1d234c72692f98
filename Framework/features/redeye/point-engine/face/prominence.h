// The spot near an eye that stands out most from what surrounds it.
#pragma once
#include "redeye/point-engine/planes.h"

namespace VL::RedEye::PointEngine {

struct Prominence {
  IPoint at;                     // the position in the engine's buffer
  int32_t max = 0, outside = 0;  // value of the channel at the spot, and around it
  float confidence = 0;          // roughly `max` minus `outside`, from 0 to 1
  float distance = 0;            // distance from the eye, as a share of the distance between the eyes
  float score = 0;               // the confidence, less for spots that lie far out
};

struct ProminenceSearch {
  BitmapRect area;  // the area that the planes cover
  IPoint eye;
  float IOD;
  int32_t repairSize;  // the most that a pupil can measure
};

std::optional<Prominence> reddestProminence(const Planes&, const ProminenceSearch&);
std::optional<Prominence> brightestProminence(const Planes&, const ProminenceSearch&);

}  // namespace VL::RedEye::PointEngine
