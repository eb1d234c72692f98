#include "redeye/pairs/eye-view.h"

namespace VL::RedEye::Pairs {

EyeViewer::EyeViewer(Ref<VLContext> context, const Ref<VLImage>& picture, Ref<BWString> cameraModel)
    : context_(std::move(context)),
      // If the application has downscaled the image, that step would be merged with the scaling of the plain close-ups,
      // but not with that of repaired ones, and every sharp edge would differ. The intermediate prevents this.
      picture_(picture->imageByInsertingIntermediate(false)),
      cameraModel_(std::move(cameraModel)) {}

EyeView EyeViewer::viewOf(const Ref<VLImage>& image, LXPoint eye, double scale) const {
  EyeView view{eye, scale, initBitmap(kViewSize, kViewSize, 4)};
  const LXRect photo = picture_->extent();
  const LXPoint middle{eye.x + 0.5, photo.height - eye.y - 0.5};
  if (!view.pixels) return view;
  context_->render(closeUpOf(image, middle, scale), view.pixels.baseAddress, ptrdiff_t(view.pixels.rowBytes),
                   {0, 0, kViewSize, kViewSize}, ::kVLFormatRGBA8, LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  const double half = kViewSize / 2.0;
  coverBeyond({half - middle.x * scale, half - middle.y * scale, photo.width * scale, photo.height * scale},
              view.pixels);
  return view;
}

Change EyeViewer::changeBy(const Ref<BWObject>& repair, const EyeView& view) const {
  if (!repair || !view.pixels) return {};
  const Ref<VLImage> repaired = picture_->imageByApplyingFilter(
      "VLRedEyeCorrections", {{"inputCameraModel", cameraModel_}, {"inputCorrectionInfo", BWArray::of(repair)}});
  return changeBetween(view.pixels, viewOf(repaired, view.eye, view.scale).pixels);
}

}  // namespace VL::RedEye::Pairs
