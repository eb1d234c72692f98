// Somebody who points at an eye doesn't tell where its face is, by which a pupil is told from all else that is red.
#pragma once
#include "redeye/bitmap/face-record.h"
#include "redeye/pairs/pair-judge.h"

namespace VL::Enhance {

class FacesAround {
 public:
  FacesAround(Ref<VLContext>, Ref<VLImage> picture, Ref<BWObject> orientation);

  // Makes the eye one of two, if its face is seen.
  void complete(RedEye::EyePair& only, LXPoint pointedAt);

 private:
  RedEye::FaceArray facesIn(const LXRect& part) const;

  const Ref<VLContext> context_;
  const Ref<VLImage> picture_;
  const Ref<BWObject> orientation_;
  std::optional<RedEye::FaceArray> faces_;  // of the whole picture
};

}  // namespace VL::Enhance
