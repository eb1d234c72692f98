// Where the eyes of a face are searched. Everything is in pixels of the picture, with rows from its top.
#pragma once
#include "redeye/bitmap/face-record.h"
#include "redeye/hull-engine/failure.h"
#include "redeye/hull-engine/settings.h"

namespace VL::RedEye::HullEngine {

inline constexpr int32_t kLeastEyePixels = 3;  // the least width and height of an eye

struct Eye {
  BitmapRect rect;  // it may leave the picture; empty when the eye is closed or its landmarks are of no use
  LXPoint point;
  std::array<LXPoint, 8> polygon;
  // A 2 × 2 matrix that rotates an offset onto the eye's axis and stretches it across, so that half the eye's width and
  // its opening count alike.
  std::array<float, 4> distMatrix{};
};

struct FaceContext {
  BitmapRect FR;            // the rectangle around both eyes
  std::array<Eye, 2> eyes;  // left, right
};

// How far the face is turned to a side, in radians.
double yawAngle(const FaceRecord&);

// Sets `IOD` and `scale`. A small face also sets `downsampleType` to 0, where it stays for the faces after it. Fails
// when neither eye can be searched.
OrFailure<FaceContext> faceContext(const FaceRecord&, RepairSettings&);

}  // namespace VL::RedEye::HullEngine
