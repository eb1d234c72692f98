// Computes changes of a blur map from a matte: more blur beside the subject, less within it.
#include "depth/blur-map/matte-deltas.vlkl.h"
#include "depth/ramp.h"
#include "depth/stage-image.h"

namespace {

class VLBlurmapRefinementThreshold final : public VLFilter {
  VL_FILTER(VLBlurmapRefinementThreshold, VLFilter, .about = "Makes a hard mask of a matte.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputThreshold);

  Ref<VLImage> output() override {
    if (!inputImage) return VLImage::emptyImage();
    // The result keeps the matte's own extent in one half-float channel, which is what
    // VLGaussianBlur is given further down. Only the image may be missing; the threshold is
    // dereferenced and must be set.
    return stageImage(VL::_thresholdRed, inputImage->extent(), {inputImage, inputThreshold->floatValue()}, kVLFormatRh);
  }
};

class VLBlurmapRefinementLinearMapping final : public VLFilter {
  VL_FILTER(VLBlurmapRefinementLinearMapping, VLFilter,
            .about = "The root of a blur that is whole outside a soft mask and fades within it.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputSecondaryImage, .about = "Where this mask is set there is no blur either.");
  VL_INPUT(BWNumber, inputScalingFactor, .about = "The whole blur.");

  Ref<VLImage> output() override {
    if (!inputImage) return VLImage::emptyImage();
    const float whole = inputScalingFactor->floatValue();
    if (!inputSecondaryImage)
      return stageImage(VL::_linearMappingNoSecondaryImage, inputImage->extent(), {inputImage, whole}, kVLFormatRh);
    return stageImage(VL::_linearMapping, inputImage->extent(), {inputImage, inputSecondaryImage, whole}, kVLFormatRh);
  }
};

class VLBlurmapRefinementDistanceDelta final : public VLFilter {
  VL_FILTER(VLBlurmapRefinementDistanceDelta, VLFilter,
            .about = "The root of a blur that is whole outside a matte and fades over a distance within it.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputSecondaryImage, .about = "Where this mask is set there is no blur either.");
  VL_INPUT(BWNumber, inputThreshold);
  VL_INPUT(BWNumber, inputDistance, .about = "In pixels.");
  VL_INPUT(BWNumber, inputScalingFactor, .about = "The whole blur.");

  // The matte is made hard first, so the width of the fade depends on inputDistance and not on how
  // soft the matte's own edge was. The blur of that hard mask is the soft mask that
  // VLBlurmapRefinementLinearMapping turns into a blur.
  Ref<VLImage> output() override {
    if (!inputImage) return VLImage::emptyImage();
    // Clamping comes before the blur because the blur would otherwise mix in transparent pixels
    // from outside the picture, and a person cut off by the border would seem to end there. A
    // clamped image has no bounds, so it is cropped back to the matte's extent before it is
    // rendered.
    return inputImage->imageByApplyingFilter("VLBlurmapRefinementThreshold", {{"inputThreshold", inputThreshold}})
        ->imageByClampingToExtent()
        ->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", inputDistance->doubleValue()}})
        ->imageByCroppingToRect(inputImage->extent())
        ->_imageByRenderingToIntermediate()
        ->imageByApplyingFilter("VLBlurmapRefinementLinearMapping", {{"inputSecondaryImage", inputSecondaryImage},
                                                                     {"inputScalingFactor", inputScalingFactor}});
  }
};

// Makes a ramp for a kernel of a vector (start, end, strength): the slope and the offset for this height, and the
// strength.
Ref<VLVector> rising(const Ref<VLVector>& v, double height, double strength) {
  // The strength comes as an argument and Z is not read here, so that a caller can scale it first.
  // From 0.2 to 0.7 the slope is 2 and the offset -0.4; a height of 0.5 makes that 1 and -0.2,
  // which gives 0 at 0.2 and 0.5 at 0.7.
  const Ramp ramp(v->X(), v->Y());
  return vec(height * ramp.slope(), height * ramp.offset(), strength);
}
Ref<VLVector> falling(const Ref<VLVector>& v, double height, double strength) {
  // This is the height minus the rising ramp: h * (1 - (slope * x + offset)). From 0.2 to 0.7 with
  // height 1 the slope becomes -2 and the offset 1.4, which gives 1 at 0.2 and 0 at 0.7.
  const Ramp ramp(v->X(), v->Y());
  return vec(-height * ramp.slope(), height * (1 - ramp.offset()), strength);
}

class VLFusionDelta final : public VLFilter {
  VL_FILTER(VLFusionDelta, VLFilter, .about = "Blur to add where a matte is low, and to remove where it is high.")
  VL_INPUT(VLImage, inputImage, .about = "The matte.");
  VL_INPUT(VLVector, inputAddBlur, .about = "Between which values of the matte the addition fades, and its strength.");
  VL_INPUT(VLVector, inputRemoveBlur,
           .about = "Between which values of the matte the removal sets in, and its strength.");
  VL_INPUT(BWNumber, inputApertureScaling, .type = Scalar, .def = 1.0, .identity = 1.0);
  VL_INPUT(BWNumber, inputMaxBlur, .about = "Changes nothing.");

  Ref<VLImage> output() override {
    // A missing matte gives null here, whereas the other filters in this namespace answer with the
    // empty image.
    if (!inputImage) return nullptr;
    // With both strengths at 0 there is nothing to add or remove, so no kernel is run.
    if (inputAddBlur->Z() == 0 && inputRemoveBlur->Z() == 0) return VLImage::emptyImage();
    // Both ramps have height 1, so the strength goes in once, as the third component, and the
    // aperture scaling is handed over by itself. VLFusionTwoImagesDelta differs in both respects.
    return stageImage(VL::_fusionDelta, inputImage->extent(),
                      {inputImage, falling(inputAddBlur, 1, inputAddBlur->Z()),
                       rising(inputRemoveBlur, 1, inputRemoveBlur->Z()), inputApertureScaling->floatValue()},
                      kVLFormatRh);
  }
};

class VLFusionTwoImagesDelta final : public VLFilter {
  VL_FILTER(VLFusionTwoImagesDelta, VLFilter,
            .about = "Blur to add and to remove by a second matte, less of it where the first is higher.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputSecondaryImage);
  VL_INPUT(VLVector, inputAdditive,
           .about = "Between which values of the second matte the addition fades, and its strength.");
  VL_INPUT(VLVector, inputSubtractive,
           .about = "Between which values of the second matte the removal sets in, and its strength.");
  VL_INPUT(BWNumber, inputProtectStrength);
  VL_INPUT(BWNumber, inputApertureScaling);
  VL_INPUT(BWNumber, inputMaxBlur, .about = "Changes nothing.");

  Ref<VLImage> output() override {
    if (!inputImage || !inputSecondaryImage) return VLImage::emptyImage();
    // Stored tunings are made for strengths that are applied twice: as the heights of the ramps, and as factors.
    const double scale = inputApertureScaling->floatValue(), added = inputAdditive->Z() * scale,
                 removed = inputSubtractive->Z() * scale;
    // With a Z of 0.5 and an aperture scaling of 0.8, added is 0.4. It multiplies the slope and
    // the offset and is passed again as the factor, so the addition peaks at 0.4 * 0.4 = 0.16.
    // Taking one of the two out would change the look of the tunings.
    return stageImage(VL::_fusionTwoImages, inputImage->extent(),
                      {inputImage, inputSecondaryImage, falling(inputAdditive, added, added),
                       rising(inputSubtractive, removed, removed), inputProtectStrength->floatValue(), scale},
                      kVLFormatRh);
  }
};

}  // namespace
