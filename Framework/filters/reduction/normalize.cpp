// Stretches the values of an image so that those of a region range from 0 to 1.
#include "filters/color/known-headroom.h"
#include "filters/reduction/normalize.vlkl.h"
#include "filters/reduction/reduction-filter.h"

namespace {

// `stretch` gets the unpremultiplied colours, and the result of the reduction.
template <class F>
Ref<VLImage> normalized(const Ref<VLImage>& image, const Ref<VLVector>& region, const char* reduction, F stretch) {
  if (LXRectIsNull(pixelsToSumUp(image, region))) return VLImage::emptyImage();
  // The intermediate makes sure that the stretched values are those that were measured: a narrow range would magnify
  // any difference in rounding.
  const auto straight = image->imageByUnpremultiplyingAlpha()->_imageByRenderingToIntermediate();
  return stretch(straight, straight->imageByApplyingFilter(reduction, {{kVLInputExtentKey, region}}))
      ->imageByPremultiplyingAlpha();
}

class VLAreaMinMaxNormalize final : public VLFilter {
  VL_FILTER(VLAreaMinMaxNormalize, VLFilter, "11", "10.13",
            {ColorAdjustment, Video, StillImage, BuiltIn, HighDynamicRange, TavrinPrivate},
            "Stretches each colour channel so that its values in a region reach from 0 to 1.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputExtent);

  Ref<VLImage> output() override {
    // Outside the region, the image may be brighter.
    const bool all = LXRectContainsRect(inputExtent->LXRectValue(), inputImage->extent());
    return normalized(inputImage, inputExtent, "VLAreaMinMax", [=](const auto& colors, const auto& extremes) {
      return kernelImage(VL::_minMaxNormalize, colors->extent(),
                         {colors, pixelOfRow(extremes, 0), pixelOfRow(extremes, 1)}, all ? upToWhite() : nullptr);
    });
  }
};

class VLAreaMinMaxRedNormalize final : public VLFilter {
  VL_FILTER(VLAreaMinMaxRedNormalize, VLFilter, "11", "10.13",
            {ColorAdjustment, Video, StillImage, BuiltIn, HighDynamicRange, TavrinPrivate},
            "Stretches the red channel so that its values in a region reach from 0 to 1.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputExtent);

  Ref<VLImage> output() override {
    return normalized(inputImage, inputExtent, "VLAreaMinMaxRed", [](const auto& colors, const auto& range) {
      return kernelImage(VL::_minMaxRedNormalize, colors->extent(), {colors, pixelOfRow(range, 0)});
    });
  }
};

}  // namespace
