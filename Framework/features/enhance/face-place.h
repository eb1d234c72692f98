// Where a face is, from any of the forms in which faces are given.
#pragma once
#include <optional>

#include "Basework/Any.h"
#include "Lattix/Geometry.h"

class VLFaceFeature;

namespace VL::Enhance {

// In the coordinates of the image.
struct FacePlace {
  LXRect bounds;
  std::optional<LXPoint> leftEye, rightEye;
};

// Of a VLFeature that was found in an image of this extent, or of a dictionary with "bounds", "leftEyePosition" and
// "rightEyePosition". Its bounds are a VLVector, or a dictionary of "X", "Y", "Width" and "Height"; they are empty when
// there are none, or they aren't finite.
FacePlace placeOfFace(const Any& face, const LXRect& extent);

// The point of the image from which the positions of a face count.
LXPoint originOfPositions(const VLFaceFeature&, const LXRect& extent);

}  // namespace VL::Enhance
