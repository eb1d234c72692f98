// A portrait bundle with three of the six possible classes. The colours that it returns show the arguments that it got.
#include <Velorin/Velorin.h>

namespace {

class BQSDOFMetadata final : public VLPortraitMetadata {
  BW_CLASS(BQSDOFMetadata)
  int getUnifiedRenderingMaxVersionSupported() const override { return 6; }
};

// Red is the last face's chin, green the aperture, blue the count of faces.
class BQMakeBlurMap final : public VLPortraitRenderer {
  BW_CLASS(BQMakeBlurMap)
  Ref<VLImage> imageUsingArgs(const Ref<VLPortraitValues>& arguments) override {
    const auto faces = as<BWArray>(arguments->valueForKey("facePoints"));
    const double chin = as<VLVector>((*faces)[faces->count() - 1]->valueForKey("chinCenterPos"))->X();
    const auto color =
        VLColor::colorWithRed(chin, arguments->valueForKey("simulatedAperture")->doubleValue() / 10,
                              double(faces->count()) / 5, 1, LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
    return VLImage::imageWithColor(color)->imageByCroppingToRect(
        as<VLImage>(arguments->valueForKey("inputImage"))->extent());
  }
};

class BQApplyBlurMap final : public VLPortraitRenderer {
  BW_CLASS(BQApplyBlurMap)
  Ref<VLImage> imageUsingArgs(const Ref<VLPortraitValues>& arguments) override {
    return as<VLImage>(arguments->valueForKey("inputBlurMap"));
  }
};

BW_CLASS_IMPLEMENT(BQSDOFMetadata, VLPortraitMetadata)
BW_CLASS_IMPLEMENT(BQMakeBlurMap, VLPortraitRenderer)
BW_CLASS_IMPLEMENT(BQApplyBlurMap, VLPortraitRenderer)

}  // namespace
