// A face as both engines take it: landmarks in pixels of the picture that they see, y downward. Left and right are
// those of whoever found the face. Nothing here is checked: any number may be far outside, or not finite.
#pragma once
#include <array>
#include <optional>
#include <vector>

#include "Basework/Dictionary.h"
#include "Lattix/Geometry.h"

namespace VL::RedEye {

struct EyeLandmarks {
  LXPoint center;  // of the pupil
  // From the corner on the picture's left (0) over the upper lid (2) to the other corner (4), and back by the lower
  // (6).
  std::array<LXPoint, 8> contour;
  bool present = true;
};

struct FaceRecord {
  EyeLandmarks leftEye, rightEye;
  std::optional<LXPoint> mouthCenter, center;
  LXPoint noseTip;
};
using FaceArray = std::vector<FaceRecord>;

// From numbers under "leftEyeX", "leftEyeY", "rightEyelidNWX", "mouthCenterX" and their like. An eye, a
// mouth or a centre is there when both of its coordinates are; whatever else is missing reads as 0.
FaceRecord faceRecordFromDictionary(const BWDictionary&);

}  // namespace VL::RedEye
