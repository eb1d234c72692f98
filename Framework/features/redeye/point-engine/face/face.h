// A face as this engine knows it: a few points in whole pixels.
#pragma once
#include "redeye/bitmap/face-record.h"
#include "redeye/point-engine/repair.h"

namespace VL::RedEye::PointEngine {

struct Face {
  std::optional<IPoint> onlyEye;  // the eye, if only one is known; then the other fields are unknown too
  IPoint leftEye, rightEye, center, mouth;
  float IOD = 0;
};

// Returns the first 32 faces, with positions relative to the top left corner of `seenFrom`. A missing centre or mouth
// is estimated from the eyes. Empty if any face has no eye.
std::vector<Face> completedFaces(const FaceArray&, const BitmapRect& seenFrom);

// Where a pupil may lie around an eye, within a picture of that size.
BitmapRect searchArea(const Face&, IPoint eye, int32_t width, int32_t height);
// All that the repair of a face may read or write. It may reach beyond the picture.
BitmapRect supportOfFace(const Face&, int32_t width, int32_t height);

// The shades of a pupil that suit the brightness and contrast of the cheeks; nothing where those are black.
std::optional<ShadeTemplate> shadesForFace(const Face&, const Bitmap& pixels);

}  // namespace VL::RedEye::PointEngine
