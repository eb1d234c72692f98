// Faces as the red-eye engines take them: numbers under "leftEyeX", "mouthCenterY" and their like, in pixels from the
// top left corner of the picture that is searched. The full form has the contours of the eyes and the nose; the short
// form has no more than the eyes and the mouth.
#pragma once
#include "Basework/Dictionary.h"
#include "Lattix/Geometry.h"

namespace VL::Enhance {

// The image in which faces were found, and the one that is searched for their red eyes.
struct FaceFrames {
  LXRect detected, searched;  // their extents, before the second is turned
  int orientation = 1;        // by which it is turned upright
};

// A VLFaceFeature with all the landmarks of the full form, or a dictionary that claims to be in it.
bool hasFullForm(const Any& face);

// Features are in the detected image; they are scaled and turned. A client's dictionary is taken as it is: in the full
// form, or with points of the searched image under "leftEye", "rightEye" and "mouthCenter" (or "leftEyePosition",
// "rightEyePosition" and "mouthPosition"). Anything else gives an empty dictionary.
Ref<BWDictionary> faceDictionary(const Any& face, const FaceFrames&);

}  // namespace VL::Enhance
