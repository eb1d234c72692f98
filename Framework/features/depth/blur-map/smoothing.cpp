/*
 * Smooths a blur map by repeated passes, each a horizontal stage followed by a vertical one. The
 * map is squared into radii first and goes back to square roots at the end. Each vertical stage
 * also gets the unsmoothed radii and the tuned edges, so later passes still compare with the
 * original map.
 */
#include "depth/blur-map/smoothing.vlkl.h"
#include "depth/ramp.h"
#include "depth/stage-image.h"
#include "depth/tuning/tuning.h"

namespace {

class VLBlurmapSmoothing final : public VLFilter {
  VL_FILTER(VLBlurmapSmoothing, VLFilter, "11", "10.13", {ColorAdjustment, Video, StillImage, BuiltIn, TavrinPrivate},
            "Evens out a blur map where it blurs much, and leaves the subject and its edges alone.")
  VL_INPUT(VLImage, inputImage, .about = "In red, the square root of the radius as a part of the largest.");
  VL_INPUT(BWDictionary, inputTuningParameters);
  VL_INPUT(BWNumber, inputScale, .about = "The size of the picture as a part of the whole photo's.");
  VL_INPUT(BWNumber, inputDraftMode, .type = Integer, .def = 0, .sliderMin = 0, .sliderMax = 2,
           .about = "Changes nothing.");

  Ref<VLImage> output() override {
    const auto value = [&](const char* key) { return SDOFBlurmapSmoothingParameterValue(key, inputTuningParameters); };
    const int tuned = countOf(value("nIterations"), kMostSmoothingPasses);
    if (!inputImage || tuned == 0) return orEmpty(inputImage);
    // Smaller pictures need fewer passes for the same reach: 5 tuned passes at scale 0.5 give 2.5,
    // rounded up to 3. There is at least one pass, and never more than the tuned number.
    const int passes = std::max(countOf(std::ceil(inputScale->floatValue() * static_cast<float>(tuned)), tuned), 1);

    const LXRect extent = inputImage->extent();
    const Ramp own(value("originalBlurValueT0"), value("originalBlurValueT1")),
        least(value("localMinimumBlurValueT0"), value("localMinimumBlurValueT1"));
    const auto edges = vec(own.from, own.to, least.from, least.to);
    // Only the output of the horizontal stage, input 0, is read four rows further up and down.
    const Region columns = [](int index, LXRect r) { return index == 0 ? LXRectInset(r, 0, -4) : r; };
    // Averages have to be taken of radii, not of their roots: radii 0 and 1 average to 0.5, but
    // their roots would average to 0.5 as well, which stands for a radius of 0.25.
    const auto reference = inputImage->_imageByApplyingGamma(2)->imageByClampingToExtent();
    auto radii = reference;
    for (int pass = 0; pass < passes; ++pass) {
      const auto rows =
          stageImage(VL::_xSmooth, extent, grownBy(4, 0), {radii->imageByClampingToExtent()}, kVLFormatRGh);
      radii =
          stageImage(VL::_ySmooth, extent, columns, {rows->imageByClampingToExtent(), reference, edges}, kVLFormatRh);
    }
    return radii->_imageByApplyingGamma(0.5);
  }
};

}  // namespace
