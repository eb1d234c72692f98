// Renders the eyes of an image as close-ups of one size, however large the face is.
#pragma once
#include "Velorin/VLContext.h"
#include "redeye/pairs/change.h"
#include "redeye/pairs/close-up.h"
#include "redeye/pairs/region.h"

namespace VL::RedEye::Pairs {

struct EyeView {
  LXPoint eye;  // the eye's centre in the picture
  double scale = 1;
  Bitmap pixels;  // empty if memory is short

  LXPoint inPicture(LXPoint p) const { return eye + (p - kMiddle) * (1 / scale); }
  Points inPicture(Points outline) const {
    for (LXPoint& p : outline) p = inPicture(p);
    return outline;
  }
};

class EyeViewer {
 public:
  EyeViewer(Ref<VLContext>, const Ref<VLImage>& picture, Ref<BWString> cameraModel);

  LXSize pictureSize() const { return {picture_->extent().width, picture_->extent().height}; }
  EyeView viewOf(LXPoint eye, double scale) const { return viewOf(picture_, eye, scale); }
  Change changeBy(const Ref<BWObject>& repair, const EyeView&) const;

 private:
  EyeView viewOf(const Ref<VLImage>&, LXPoint eye, double scale) const;

  Ref<VLContext> context_;
  Ref<VLImage> picture_;
  Ref<BWString> cameraModel_;
};

}  // namespace VL::RedEye::Pairs
