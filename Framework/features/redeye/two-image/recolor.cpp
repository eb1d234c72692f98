// The two private filters that change the colours of a pupil.
#include "filters/filter-kit.h"
#include "redeye/masks/mask-graph.h"
#include "redeye/two-image/recolor.vlkl.h"

namespace VL::RedEye {
namespace {

// These kernels take colours from a source that may be larger than the picture.
Ref<VLImage> croppedKernelImage(const ColorKernel& kernel, const LXRect& extent, const Arguments& arguments) {
  // The kernel runs over an unbounded area, so the extents of its arguments don't limit the
  // result; the crop alone does. Callers must therefore pass the extent they want to end up with.
  return kernelImage(kernel, LXRectInfinite, arguments)->imageByCroppingToRect(extent);
}

// Up to two kernels run in a row: the optional recovery lowers highlights, and the repair then
// works on its result. Both get the same mean colour of the eye.
class RedEyeRecolor final : public VLFilter {
  VL_FILTER(RedEyeRecolor, VLFilter, .about = "Turns the red within a mask into a dark, slightly grainy gray.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputSource, .about = "The picture as it was, which shows outside the mask.");
  VL_INPUT(VLImage, inputMask);
  VL_INPUT(BWNumber, inputNoiseAmount);
  VL_INPUT(BWNumber, inputBrightness);
  // Serves as the switch and as the amount: at 0 the recovery kernel isn't run at all.
  VL_INPUT(BWNumber, inputRecovery, .about = "How far highlights are first lowered to those of the source.");
  VL_INPUT(VLVector, inputExtent, .about = "The rectangle of the eye.");
  VL_INPUT(BWNumber, inputWhiteCutoff, .about = "The luminance from which pixels keep their brightness.");
  VL_INPUT(BWNumber, inputChroma, .about = "How far the gray takes on the mean colour of the eye.");

  Ref<VLImage> output() override {
    if (!inputImage || !inputSource || !inputMask) return nullptr;
    const LXRect rect = inputExtent->LXRectValue();
    // Taken before the recovery, so the mean colour given to the repair doesn't depend on how far
    // highlights are lowered.
    const Ref<VLImage> average = averageOver(inputImage, rect);
    Ref<VLImage> image = inputImage;
    // This also changes the size of the result. The recovered image covers no more than the eye's
    // rectangle, and the final crop below uses its extent. For a photo of 4000 by 3000 and an eye
    // of 200 by 100 inside it, the output is 200 by 100 with recovery and 4000 by 3000 without.
    if (inputRecovery->boolValue())
      image = croppedKernelImage(
          _drr_recovery, LXRectIntersection(LXRectUnion(image->extent(), inputSource->extent()), rect),
          {image, inputSource, average, averageOver(inputSource, rect), inputRecovery->floatValue()});
    // The pattern has fixed settings; inputNoiseAmount goes to the repair kernel separately.
    const Ref<VLImage> noise =
        VLFilter::filterWithName("CheapRandomness", {{"inputDither", 0.3}, {"inputScale", 3}})->outputImage();
    return croppedKernelImage(
        _drr_repair, image->extent(),
        {image, inputSource, inputMask, average, noise, inputBrightness->floatValue(), inputNoiseAmount->floatValue(),
         inputWhiteCutoff->floatValue(), inputChroma->floatValue()});
  }
};

// One kernel does the work, and its output has the extent of inputImage, however large the source
// or the mask is.
class RedEyeSpecular final : public VLFilter {
  VL_FILTER(RedEyeSpecular, VLFilter, .about = "Puts the highlight back into a repaired pupil.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputSource, .about = "The picture that tells how bright the highlight is.");
  VL_INPUT(VLImage, inputSpecularMask);
  VL_INPUT(BWNumber, inputSpecularThreshold, .about = "Where the mask is no higher, nothing changes.");
  VL_INPUT(BWNumber, inputSpecIntensity);
  VL_INPUT(BWNumber, inputDebugFlag, .about = "1 shows only red, 2 only green.");

  Ref<VLImage> output() override {
    if (!inputImage || !inputSource || !inputSpecularMask) return nullptr;
    // Both kernels get the same arguments, so their parameter lists must stay alike. Arguments go
    // by position, and the intensity comes before the threshold, unlike in the declarations above;
    // both are floats, so a swap would still compile. The flag is passed on so that the debug
    // kernel can tell 1 from 2.
    return croppedKernelImage(inputDebugFlag->integerValue() > 0 ? _drr_spec_debug : _drr_spec, inputImage->extent(),
                              {inputImage, inputSource, inputSpecularMask, inputSpecIntensity->floatValue(),
                               inputSpecularThreshold->floatValue(), inputDebugFlag->floatValue()});
  }
};

}  // namespace
}  // namespace VL::RedEye
