// The code of the plug-in: a filter class and the principal class.
#include <Velorin/Velorin.h>

class Mirrored final : public VLFilter {
  VL_FILTER(Mirrored, VLFilter, .categories = {GeometryAdjustment}, .about = "Swaps left and right.")
  VL_INPUT(VLImage, inputImage);

  Ref<VLImage> output() override {
    return inputImage->imageByApplyingTransform({-1, 0, 0, 1, 2 * LXRectGetMidX(inputImage->extent()), 0});
  }
};

class SampleLoader final : public VLPlugInRegistration {
  BW_CLASS(SampleLoader)
};
BW_CLASS_IMPLEMENT(SampleLoader, VLPlugInRegistration)
