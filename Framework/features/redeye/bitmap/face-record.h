// The face landmarks that both red-eye engines take, in pixels of the image that they analyse, y downward. Left and
// right are as the face detector has them. The numbers aren't checked: they may be far outside, infinite or NaN.
#pragma once
#include <array>
#include <optional>
#include <vector>

#include "Basework/Dictionary.h"
#include "Lattix/Geometry.h"

namespace VL::RedEye {

struct EyeLandmarks {
  LXPoint center;  // the pupil's centre
  // The outline of the opening between the lids. It runs from the corner on the picture's left (0) over the upper lid
  // (2) to the other corner (4), and back along the lower lid (6).
  std::array<LXPoint, 8> contour;
  bool present = true;
};

struct FaceRecord {
  EyeLandmarks leftEye, rightEye;
  std::optional<LXPoint> mouthCenter, center;
  LXPoint noseTip;
};
using FaceArray = std::vector<FaceRecord>;

// Reads a face from numbers under "leftEyeX", "leftEyeY", "rightEyelidNWX", "mouthCenterX" and similar keys. An eye, a
// mouth or a centre exists if both of its coordinates do; other missing numbers read as 0.
FaceRecord faceRecordFromDictionary(const BWDictionary&);

}  // namespace VL::RedEye
