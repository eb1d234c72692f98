// Converts faces to the dictionaries that the red-eye engines read. The dictionaries have numbers under "leftEyeX",
// "mouthCenterY" and similar keys, in pixels from the top left corner of the searched image. The full form has the
// contours of the eyes and the nose; the short form has no more than the eyes and the mouth.
#pragma once
#include "Basework/Dictionary.h"
#include "Lattix/Geometry.h"

namespace VL::Enhance {

// The image in which faces were found, and the one that is searched for their red eyes.
struct FaceFrames {
  LXRect detected, searched;  // the extents of both images, before `searched` is turned upright
  int orientation = 1;        // turns the searched image upright
};

// True for a VLFaceFeature with all landmarks of the full form, and for a dictionary with "leftEyeX".
bool hasFullForm(const Any& face);

// Scales and turns the landmarks of a VLFaceFeature from the detected to the searched image. An application's
// dictionary is either in the full form, or has points of the searched image under "leftEye", "rightEye" and
// "mouthCenter" (or "leftEyePosition", "rightEyePosition" and "mouthPosition"). Anything else gives an empty
// dictionary.
Ref<BWDictionary> faceDictionary(const Any& face, const FaceFrames&);

}  // namespace VL::Enhance
