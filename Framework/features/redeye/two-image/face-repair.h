// The recipe that repairs both eyes of a face. Decisions that depend on pixels are made when it is rendered; an eye
// that isn't repaired then shows the primary.
#pragma once
#include <array>
#include <optional>

#include "redeye/masks/mask-graph.h"
#include "redeye/two-image/repair-numbers.h"

namespace VL::RedEye {

struct EyeGeometry {
  LXRect rect;                        // both eyes have rectangles of the same size
  Ref<VLVector> axisLong, axisShort;  // from the eye's centre to its corner, and to its lid
  Ref<VLVector> pupil;                // a first estimate of the pupil's position
};
using EyePair = std::array<EyeGeometry, 2>;  // left and right

// The probability of each pixel to be skin, white of the eye or iris, in the red channel.
struct SegmentMasks {
  ImageRef skin, sclera, iris;
};

// Returns the rectangles of both eyes, transparent between them. The primary may extend beyond `photo`, the extent of
// its photo. No argument may be nil.
ImageRef repairedEyes(const ImageRef& primary, const LXRect& photo, const ImageRef& secondary, const EyePair&,
                      const std::optional<SegmentMasks>&, const RepairNumbers&);

}  // namespace VL::RedEye
