// Transitions without movement: all pixels change together, or each at its own time.
#include "filters/transition/dissolve.vlkl.h"
#include "filters/transition/transition.h"

namespace {

// Either picture may be missing on its own, and the other then fades against nothing. With both
// missing there is no result.
class VLDissolveTransition final : public TransitionFilter {
  VL_FILTER(VLDissolveTransition, VLFilter, "6", "10.4",
            {Transition, Video, StillImage, Interlaced, NonSquarePixels, BuiltIn}, "Fades from one picture to another.")

  Ref<VLImage> between() override {
    const float time = inputTime->floatValue();
    // The first and the last hundredth return an input as it is, even a null one, and run no
    // kernel. The negated comparison makes a time that is not a number count as the start.
    if (!(time > 0.01f)) return inputImage;
    if (time >= 0.99f) return inputTargetImage;
    // At time 0.25 a lone target has opacity 0.25, and a lone source 0.75.
    if (!inputImage) return faded(inputTargetImage, time);
    if (!inputTargetImage) return faded(inputImage, 1 - time);
    // The target comes before the source here, unlike in the kernel call of the mask transition
    // below.
    return kernelImage(VL::_disolve, LXRectUnion(inputImage->extent(), inputTargetImage->extent()),
                       {inputTargetImage, inputImage, time});
  }
  // The image can be null, because between() passes on the target unchecked when the source is
  // missing.
  static Ref<VLImage> faded(const Ref<VLImage>& image, float opacity) {
    return image ? kernelImage(VL::_fadeDissolve, image->extent(), {image, opacity}) : nullptr;
  }
};

// One kernel gets both pictures and four readings of the mask: as it is, moved by one pixel along
// each axis for its slope, and moved by the shadow's offset.
class VLDisintegrateWithMaskTransition final : public TransitionFilter {
  VL_FILTER(VLDisintegrateWithMaskTransition, VLFilter, "6", "10.4", {Transition, Video, StillImage, BuiltIn},
            "Eats one picture away in the order that a mask gives, and lets what is left cast a shadow on the next.")
  VL_INPUT(VLImage, inputMaskImage, .about = "Its red is the time at which each pixel changes.");
  VL_INPUT(BWNumber, inputTime);
  VL_INPUT(BWNumber, inputShadowRadius, .type = Distance, .def = 8, .min = 0, .sliderMin = 0, .sliderMax = 50,
           .about = "The width of the shadow's soft edge.");
  VL_INPUT(BWNumber, inputShadowDensity, .type = Scalar, .def = 0.65, .min = 0, .max = 1, .sliderMin = 0,
           .sliderMax = 1, .identity = 0);
  VL_INPUT(VLVector, inputShadowOffset, .type = Offset, .def = {0, -10}, .identity = {0, 0});

  Ref<VLImage> between() override {
    // This comes before the checks of the time, so a missing mask leaves no result even at the
    // start and the end.
    if (!inputImage || !inputTargetImage || !inputMaskImage) return nullptr;
    const float time = inputTime->floatValue();
    if (!(time > 0)) return inputImage;
    if (time >= 1) return inputTargetImage;

    constexpr double kBrightening = 0.25;
    const auto moved = [](const Ref<VLImage>& image, double dx, double dy) {
      return image->imageByApplyingTransform(LXAffineTransformMakeTranslation(dx, dy));
    };
    // The mask's slope is computed without its border.
    const auto neighbour = [&](double dx, double dy) {
      // Clamping first repeats the mask's border pixels: the leftmost pixel, which reads one to
      // its left, finds its own value, and so no slope. The crop takes back the infinite extent
      // that clamping gives.
      return moved(inputMaskImage->imageByClampingToExtent(), dx, dy)->imageByCroppingToRect(inputMaskImage->extent());
    };
    // With the default offset of (0, -10) a pixel reads the shadow's mask 10 pixels higher up. The
    // radius is passed as its reciprocal, so the default of 8 arrives as 0.125.
    return kernelImage(
        VL::_disintegrateWithMask, LXRectUnion(inputImage->extent(), inputTargetImage->extent()),
        {inputImage, inputTargetImage, inputMaskImage, neighbour(1, 0), neighbour(0, 1),
         moved(inputMaskImage, inputShadowOffset->X(), inputShadowOffset->Y()),
         vec(kBrightening, reciprocal(inputShadowRadius->floatValue()), inputShadowDensity->floatValue(), time)});
  }
};

}  // namespace
