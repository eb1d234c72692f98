// Repairs a single pupil. Earlier repairs of the frame are applied first; the new one isn't added to them: the caller
// may do so.
#pragma once
#include "redeye/point-engine/frame.h"

namespace VL::RedEye::PointEngine {

// How far around a point the analysis looks: no wider pupil is found.
inline constexpr int32_t kWorkingRadius = 42;

struct PointRequest {
  IPoint point;                  // in or near the pupil
  std::optional<Channel> force;  // the channel to search; if empty, the channels are compared
  float IOD = 0;
  bool align = false;  // give the pupil the shades of `matching`, and not those that suit the skin around it
  ShadeTemplate matching;
};

// Finds the pupil and mends it. Nothing when there is none, or no pixel would change.
std::optional<RepairRecord> redEyeRemovalWithPoint(const RedEyeFrame&, const PointRequest&);
// Repairs a pupil with the choices of an earlier repair, whose area has even sides and lies within the frame's pixels.
std::optional<RepairRecord> redEyeRemovalWithData(const RedEyeFrame&, const RepairData&);
// Repairs a pupil that is known to fill a rectangle, even if the search can't make it out there.
std::optional<RepairRecord> redEyeRemovalInRectangle(const RedEyeFrame&, const RepairData&, const BitmapRect&);

}  // namespace VL::RedEye::PointEngine
