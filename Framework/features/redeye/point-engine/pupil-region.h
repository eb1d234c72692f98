// The pixels of a pupil, or of its catch-light: a bright region of a channel, found by flooding it from a peak.
#pragma once
#include "redeye/point-engine/repair.h"

namespace VL::RedEye::PointEngine {

// A region never touches the edge of its channel. The mask has its notches closed; `info` was measured before that.
struct PupilRegion {
  Bitmask mask;
  BitmaskInfo info;
  Flood flood;
};

// Finds the pupil near a point. `IOD`, the distance between the eyes, limits the pupil's size; 0 allows any.
std::optional<PupilRegion> computeBitmask(const Bitmap& channel, Channel, IPoint, float IOD);
std::optional<PupilRegion> computeReflectionBitmask(const Bitmap& luma, IPoint);
// Repeats the flood fill of a region that was found before.
std::optional<PupilRegion> recomputeBitmask(const Bitmap& channel, const Flood&);

// Of the regions above a threshold, the one whose centroid is nearest to the middle of the channel: its rectangle.
std::optional<BitmapRect> closestConnectedComponent(const Bitmap& channel, int32_t threshold);

}  // namespace VL::RedEye::PointEngine
