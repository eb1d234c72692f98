// Makes a blur map of a shift map: finds the shift that is in focus, and how much the lens blurs the others.
#include <cmath>

#include "depth/blur-map/lens-model.vlkl.h"
#include "depth/stage-image.h"
#include "depth/tuning/tuning.h"
#include "filters/filter-kit.h"

namespace {

// The lens is stored as half floats. Sizes, apertures and dead zones of 0 must not become infinite or NaN there.
float storable(float v) { return std::isnan(v) ? 0 : std::clamp(v, -65504.f, 65504.f); }

class VLLensModelCalculator final : public VLFilter {
  VL_FILTER(VLLensModelCalculator, VLFilter, "11", "10.13",
            {ColorAdjustment, Video, StillImage, BuiltIn, TavrinPrivate},
            "Finds the disparity that is in focus, and puts it into one pixel with the strength of the lens.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputMinMaxImage, .about = "A pixel with the least disparity in red and the greatest in green.");
  VL_INPUT(VLVector, inputOriginalSize, .about = "The width and the height of the full photo.");
  VL_INPUT(VLVector, inputFocusRect, .about = "Where to focus, in fractions of the map.");
  VL_INPUT(BWNumber, inputSimulatedAperture, .about = "The f-number.");
  VL_INPUT(BWNumber, inputIntrinsicMatrixFocalLength, .about = "In pixels of the full photo.");
  VL_INPUT(BWDictionary, inputTuningParameters);

  // The lens as the kernel needs it. In place of the shift in focus it has the percentile by which the kernel finds
  // that shift.
  Ref<VLVector> cpuParams() const {
    const auto value = [&](const char* key) { return SDOFSimpleLensModelValue(key, inputTuningParameters); };
    const auto side = static_cast<float>(std::max(inputOriginalSize->X(), inputOriginalSize->Y()));
    const float focalLength = inputIntrinsicMatrixFocalLength->floatValue();
    const auto pupil = static_cast<float>(36.0 * focalLength / side / (1000.0 * inputSimulatedAperture->floatValue()));
    const float radiusPerShift = 0.5f * (focalLength / side) * pupil;
    const float scaling = value("disparityScalingFactor") == 0 ? 1 : value("disparityScalingFactor");
    return vec(value("zeroShiftPercentile"),
               storable(scaling * radiusPerShift / SDOFRenderingValue("maxBlur", inputTuningParameters)),
               storable(value("maxFGBlur") / radiusPerShift), storable(1 / value("shiftDeadZone")));
  }

  Ref<VLImage> output() override {
    if (!inputImage) return VLImage::emptyImage();
    constexpr LXRect kPixel{0, 0, 1, 1};
    const LXRect all = inputImage->extent(), unit = inputFocusRect->LXRectValue();
    const LXRect focus{unit.x * all.width, unit.y * all.height, unit.width * all.width, unit.height * all.height};
    // Points on the rectangle's rim are interpolated between two pixels, and even an empty rectangle is read.
    const Region region = [=](int image, LXRect) { return image == 0 ? LXRectInset(focus, -1, -1) : kPixel; };
    return stageImage(VL::_vlLensModelCalculator, kPixel, region,
                      {inputImage, focus, inputMinMaxImage->imageByClampingToExtent(), cpuParams()}, kVLFormatRGBAf)
        ->imageByInsertingIntermediate()
        ->imageByClampingToExtent();
  }
};

class VLLensModelApply final : public VLFilter {
  VL_FILTER(VLLensModelApply, VLFilter, .about = "Turns a disparity map into a blur map.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputLensModelParams, .about = "What VLLensModelCalculator gives.");

  Ref<VLImage> output() override {
    if (!inputImage || !inputLensModelParams) return inputImage;
    return kernelImage(VL::_VLLensModelApply, LXRectInfinite,
                       {inputImage, inputLensModelParams->imageByClampingToExtent()})
        ->imageByCroppingToRect(inputImage->extent());
  }
};

class VLLensModelApplyV3 final : public VLFilter {
  VL_FILTER(VLLensModelApplyV3, VLFilter, .about = "Turns a disparity map into a blur map of half floats.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputLensModelImage, .about = "What VLLensModelCalculator gives.");

  Ref<VLImage> output() override {
    if (!inputImage || !inputLensModelImage) return inputImage;
    return stageImage(VL::disparity_refinement_slm_passthrough, inputImage->extent(),
                      {inputLensModelImage->imageByClampingToExtent(), inputImage}, kVLFormatRh);
  }
};

}  // namespace
