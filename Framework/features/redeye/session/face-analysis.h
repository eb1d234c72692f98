// Measures a face observation for its repair.
#pragma once
#include "Velorin/VLFaceFunctions.h"
#include "redeye/two-image/face-repair.h"

namespace VL::RedEye {

struct RedEyeFace {
  EyePair eyes;
  SegmentMasks segmentation;  // nil unless the tuning asks for them
  float faceOrientation = 0;
  float areaMax = 0;  // the area of the larger eye, in pixels

  LXRect aroundEyes() const { return LXRectUnion(eyes[0].rect, eyes[1].rect); }
};

// Returns nothing, and logs the reason, if the session tuning refuses the face. Without a context, the focus isn't
// tested.
std::optional<RedEyeFace> redEyeFaceFromObservation(const Ref<OQFaceObservation>&, int orientation,
                                                    const Ref<VLImage>& primary, const BWDictionary& tuning,
                                                    const Ref<VLContext>&);

}  // namespace VL::RedEye
