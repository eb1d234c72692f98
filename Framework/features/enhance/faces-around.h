// After a tap on an eye only its position is known. This class finds the face around it, which helps to tell a pupil
// from other red things.
#pragma once
#include "redeye/bitmap/face-record.h"
#include "redeye/pairs/pair-judge.h"

namespace VL::Enhance {

class FacesAround {
 public:
  FacesAround(Ref<VLContext>, Ref<VLImage> picture, Ref<BWObject> orientation);

  // If a face is found around the point, replaces the single eye by the pair of that face.
  void complete(RedEye::EyePair& only, LXPoint pointedAt);

 private:
  RedEye::FaceArray facesIn(const LXRect& part) const;

  const Ref<VLContext> context_;
  const Ref<VLImage> picture_;
  const Ref<BWObject> orientation_;
  std::optional<RedEye::FaceArray> faces_;  // the faces in the whole picture
};

}  // namespace VL::Enhance
