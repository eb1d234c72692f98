// The position of a face, from any of the forms in which applications and detectors give faces.
#pragma once
#include <optional>

#include "Basework/Any.h"
#include "Lattix/Geometry.h"

class VLFaceFeature;

namespace VL::Enhance {

// The bounds and the eyes of a face, in the coordinates of the image.
struct FacePlace {
  LXRect bounds;
  std::optional<LXPoint> leftEye, rightEye;
};

// `face` is a VLFeature that was found in an image of this extent, or a dictionary with "bounds", "leftEyePosition" and
// "rightEyePosition". Its bounds are a VLVector, or a dictionary of "X", "Y", "Width" and "Height". Bounds that are
// missing, infinite or NaN become empty.
FacePlace placeOfFace(const Any& face, const LXRect& extent);

// The point of the image to which the positions of a face are relative.
LXPoint originOfPositions(const VLFaceFeature&, const LXRect& extent);

}  // namespace VL::Enhance
