// Draws the disparity within the subject's matte towards the focus, so that the subject stays sharp where its disparity
// was measured wrongly.
#include <cmath>

#include "depth/device-work.h"
#include "depth/disparity/focal-plane-finder.h"
#include "depth/disparity/focal-plane.vlkl.h"
#include "depth/maps.h"
#include "filters/filter-kit.h"
#include "filters/processor-rows.h"

namespace {

// Works on the map in one piece, because the focus depends on the range of all its shifts. A tile
// on its own would find a focus of its own, and the tiles wouldn't match.
class VLFocalPlaneProcessor final : public WholeMapProcessor {
  VL_PROCESSOR(VLFocalPlaneProcessor)
  VLFormat formatForInputAtIndex(int input, const Ref<BWDictionary>&) const override {
    // Input 0 is the disparity and input 1 the matte, in the order in which
    // VLFocalPlanePreprocessorInternal::output() passes them.
    return input == 0 ? kVLFormatRh : kVLFormatR8;
  }

  bool process(const std::vector<Ref<QRNTexture>>& inputs, const BWDictionary& arguments,
               VLImageProcessorOutput& output) const override {
    const auto number = [&](const char* key) { return arguments[key]->floatValue(); };
    const LXRect focus = as<VLVector>(arguments["inputFocusRect"])->LXRectValue();
    // The rectangle arrives measured from the bottom. With y = 0.7 and a height of 0.1, y stays
    // 0.7 if the top row comes first, and otherwise becomes 1 - 0.7 - 0.1 = 0.2.
    const double y = topRowFirst() ? focus.y : 1 - focus.y - focus.height;
    // Made anew for each run, because its buffers can hold the results of only one command buffer
    // at a time.
    XFocalPlane plane;
    plane.config = {float(focus.x), float(y), float(focus.width), float(focus.height),
                    number("inputZeroShiftPercentile")};
    return !failed(plane.allocateResources()) &&
           !failed(plane.encodeDisparityRefinementPreprocessingOn(
               output.quarnCommandBuffer(), inputs[1], inputs[0], output.quarnTexture(),
               {number("inputZeroShiftPercentile"), number("inputAlphaThreshold"), number("inputAmplitude"),
                number("inputExponent"), number("inputGamma"), number("inputMinFactor"), number("inputMaxFactor")}));
  }
};

#define VL_FRACTION(key, value, text)                                                                       \
  VL_INPUT(BWNumber, key, .type = Scalar, .def = value, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1, \
           .about = text)
// One list for the kernel filter and the compute filter, so that their keys and defaults agree.
// Both read these inputs by name in output().
#define VL_PULL_INPUTS                                                                                      \
  VL_FRACTION(inputAlphaThreshold, 0, "Pixels move where the matte is above this.");                        \
  VL_FRACTION(inputAmplitude, 0, "How much of the way a pixel moves that is close to the focus.");          \
  VL_FRACTION(inputExponent, 1, "The power of the distance from the focus with which the pull falls off."); \
  VL_FRACTION(inputGamma, 1, "What that power is divided by.");                                             \
  VL_FRACTION(inputMinFactor, 0, "The least part of the way that a pixel moves.");                          \
  VL_FRACTION(inputMaxFactor, 1, "The greatest part of the way that a pixel moves.")

// Does the pull with a kernel alone. It doesn't search for the focus, but gets it from
// inputLensModelCalculatorImage.
class VLFocalPlaneNative final : public VLFilter {
  VL_FILTER(VLFocalPlaneNative, VLFilter, "12", "10.14", {ColorAdjustment, StillImage, BuiltIn, TavrinPrivate},
            "Draws the disparity of a subject towards the one that a lens model has in focus.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputMatteImage);
  VL_INPUT(VLImage, inputLensModelCalculatorImage);
  VL_PULL_INPUTS;

  Ref<VLImage> output() override {
    if (!inputImage || !inputLensModelCalculatorImage) return VLImage::emptyImage();
    // Without a matte there is no subject to move, so the map goes through unchanged.
    if (!inputMatteImage) return inputImage;
    // An exponent within 0.001 of 2 takes the kernel for squares: 1.9995 does, 1.99 doesn't.
    const bool squares = std::abs(2 - inputExponent->doubleValue()) < 0.001f;
    // The six numbers travel in two vectors, whose order the kernel relies on; zeros fill the last
    // two places. Clamping the lens model's image lets it be read at any position, even beyond its
    // few pixels.
    return kernelImage(squares ? VL::_disparityRefinementPreprocessingPow2 : VL::_disparityRefinementPreprocessing,
                       LXRectInfinite,
                       {inputImage, laidOver(inputMatteImage, inputImage),
                        inputLensModelCalculatorImage->imageByClampingToExtent(),
                        vec(inputAmplitude->floatValue(), inputExponent->floatValue(), inputGamma->floatValue(),
                            inputMinFactor->floatValue()),
                        vec(inputMaxFactor->floatValue(), inputAlphaThreshold->floatValue(), 0, 0)})
        ->imageByCroppingToRect(inputImage->extent());
  }
};

class VLFocalPlanePreprocessorInternal : public VLFilter {
  static constexpr double kEverywhere[] = {LXRectInfinite.x, LXRectInfinite.y, LXRectInfinite.width,
                                           LXRectInfinite.height};
  VL_FILTER(VLFocalPlanePreprocessorInternal, VLFilter, "12", "10.14",
            {ColorAdjustment, StillImage, BuiltIn, TavrinPrivate}, "VLFocalPlane by another name.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputMatteImage);
  VL_INPUT(VLVector, inputFocusRect, .type = Rectangle, .def = {0.45, 0.45, 0.1, 0.1}, .identity = kEverywhere,
           .about = "Where to focus, in fractions of the map, from its top left corner.");
  VL_FRACTION(inputZeroShiftPercentile, 0.75, "How much of that rectangle lies behind the focus.");
  VL_PULL_INPUTS;

  Ref<VLImage> output() override {
    if (!inputImage) return VLImage::emptyImage();
    if (!inputMatteImage) return inputImage;
    LXRect focus = inputFocusRect->LXRectValue();
    // Turns the distance from the top into one from the bottom, as the processor expects it. With
    // a height of 0.1, a y of 0.2 becomes 0.7, while the default of 0.45 stays the same.
    focus.y = 1 - (focus.y + focus.height);
    const Ref<BWDictionary> arguments = BWDictionary::of({{"inputFocusRect", focus}});
    // The processor looks these up by the same keys, so a key that is added or renamed has to
    // change in both places.
    for (const char* key : {"inputZeroShiftPercentile", "inputAlphaThreshold", "inputAmplitude", "inputExponent",
                            "inputGamma", "inputMinFactor", "inputMaxFactor"})
      arguments->set(key, valueForKey(key)->floatValue());
    return VLFocalPlaneProcessor::shared().applyToWholeMaps(inputImage->extent(), {inputImage, inputMatteImage},
                                                            arguments);
  }
};

// Differs from its base only in name and description, so a change to the base's output() changes
// both filters.
class VLFocalPlane final : public VLFocalPlanePreprocessorInternal {
  VL_FILTER(VLFocalPlane, VLFocalPlanePreprocessorInternal, "12", "10.14",
            {ColorAdjustment, StillImage, BuiltIn, TavrinPrivate},
            "Finds the disparity that is in focus, and draws that of a subject towards it.")
};

}  // namespace
