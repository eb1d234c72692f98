// Makes an image look like a printed comic: lines of ink, a few flat colours, and both together.
#include <algorithm>

#include "filters/blur/noise-reduction.h"
#include "filters/color/known-headroom.h"
#include "filters/filter-kit.h"
#include "filters/stylize/comic.vlkl.h"

namespace {

// Works in three steps: noise is smoothed away, a Sobel kernel measures the edges, and the last
// kernel turns their strength into lines by threshold and contrast. The order matters, as noise
// left in the picture would be measured as edges.
class VLLineOverlay final : public VLFilter {
  VL_FILTER(VLLineOverlay, VLFilter, "9", "10.5", {BuiltIn, StillImage, Video, Stylize},
            "Draws the edges of a picture as black lines on a clear ground.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputNRNoiseLevel, .type = Scalar, .def = 0.07, .min = 0.0, .sliderMin = 0.0, .sliderMax = 0.1,
           .identity = 0.0, .about = "Differences up to about this are smoothed away before edges are looked for.");
  VL_INPUT(BWNumber, inputNRSharpness, .type = Scalar, .def = 0.71, .min = 0.0, .sliderMin = 0.0, .sliderMax = 2.0,
           .identity = 0.0, .about = "How much larger differences are sharpened before that.");
  VL_INPUT(BWNumber, inputEdgeIntensity, .type = Scalar, .def = 1.0, .min = 0.0, .sliderMin = 0.0, .sliderMax = 200.0,
           .identity = 0.0, .about = "The higher, the fainter the edges that get a line.");
  VL_INPUT(BWNumber, inputThreshold, .type = Scalar, .def = 0.1, .min = 0.0, .sliderMin = 0.0, .sliderMax = 1.0,
           .identity = 0.0, .about = "The strength of an edge from which it gets a line.");
  VL_INPUT(BWNumber, inputContrast, .type = Scalar, .def = 50.0, .min = 0.25, .sliderMin = 0.25, .sliderMax = 200.0,
           .identity = 1.0, .about = "How hard the borders of the lines are.");

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    // Clamped, so that the image's own border gets no line.
    const auto smooth = withLessNoise(inputImage->imageByClampingToExtent(), inputNRNoiseLevel->floatValue(),
                                      inputNRSharpness->floatValue());
    // Each pixel is calculated from its direct neighbours, hence the reach of 1. The crop ends the
    // infinite result of the clamped image where the picture ends.
    const auto edges =
        kernelImage(VL::_sobelEdges, LXRectInfinite, grownBy(1), {smooth, inputEdgeIntensity->floatValue()})
            ->imageByCroppingToRect(inputImage->extent());
    // One pixel larger than the picture on each side: 100 by 100 pixels give 102 by 102. Whoever
    // lays the lines over something of the picture's size has to crop them, as VLComicEffect does.
    return kernelImage(VL::_colorControls, LXRectInset(edges->extent(), -1, -1),
                       {edges, inputThreshold->floatValue(), inputContrast->floatValue()}, upToWhite());
  }
};

// Replaces all three colours in a single kernel pass. The inputs come in three sets of equal
// build, numbered 1 to 3, and the order of the sets counts where their colours overlap.
class VLSpotColor final : public VLFilter {
  VL_FILTER(VLSpotColor, VLFilter, "9", "10.5", {BuiltIn, StillImage, Video, HighDynamicRange, Stylize},
            "Prints three flat colours on white, each where the picture is close to a colour that stands for it.")
  static constexpr const char *kCenter = "The colour of the picture that is replaced.",
                              *kReplacement = "The colour that is printed there; later ones cover earlier ones.",
                              *kCloseness = "How far a colour may be from the centre colour and still be replaced.",
                              *kContrast = "How abruptly the replacement ends; 1 is a hard edge.";
  VL_INPUT(VLImage, inputImage);
  // The default centre colours go from nearly black over a middle tone to a light one, so that
  // together they cover shadows, midtones and highlights.
  VL_INPUT(VLColor, inputCenterColor1, .def = {0.0784, 0.0627, 0.0706, 1}, .about = kCenter);
  VL_INPUT(VLColor, inputReplacementColor1, .def = {0.4392, 0.1922, 0.1961, 1}, .about = kReplacement);
  VL_INPUT(BWNumber, inputCloseness1, .type = Scalar, .def = 0.22, .min = 0.0, .sliderMin = 0.0, .sliderMax = 0.5,
           .about = kCloseness);
  VL_INPUT(BWNumber, inputContrast1, .type = Scalar, .def = 0.98, .min = 0.0, .sliderMin = 0.0, .sliderMax = 1.0,
           .about = kContrast);
  VL_INPUT(VLColor, inputCenterColor2, .def = {0.5255, 0.3059, 0.3451, 1}, .about = kCenter);
  VL_INPUT(VLColor, inputReplacementColor2, .def = {0.9137, 0.5608, 0.5059, 1}, .about = kReplacement);
  VL_INPUT(BWNumber, inputCloseness2, .type = Scalar, .def = 0.15, .min = 0.0, .sliderMin = 0.0, .sliderMax = 0.5,
           .about = kCloseness);
  VL_INPUT(BWNumber, inputContrast2, .type = Scalar, .def = 0.98, .min = 0.0, .sliderMin = 0.0, .sliderMax = 1.0,
           .about = kContrast);
  VL_INPUT(VLColor, inputCenterColor3, .def = {0.9216, 0.4549, 0.3333, 1}, .about = kCenter);
  VL_INPUT(VLColor, inputReplacementColor3, .def = {0.9098, 0.7529, 0.6078, 1}, .about = kReplacement);
  // The default is the widest of the three, at the end of the slider, so the light colour takes in
  // more of the picture than the other two.
  VL_INPUT(BWNumber, inputCloseness3, .type = Scalar, .def = 0.5, .min = 0.0, .sliderMin = 0.0, .sliderMax = 0.5,
           .about = kCloseness);
  VL_INPUT(BWNumber, inputContrast3, .type = Scalar, .def = 0.99, .min = 0.0, .sliderMin = 0.0, .sliderMax = 1.0,
           .about = kContrast);

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    const auto color = [](const VLInput<VLColor>& input) { return orClear(input.object()); };
    // Turns a contrast from 0 to 1 into a steepness: 0 gives about 1, 0.98 about 50 and 0.99 about
    // 100. At 1 the small excess in 1.000001 prevents a division by zero and gives about a
    // million. Larger contrasts count as 1, because the steepness would otherwise become negative.
    const auto slope = [](const Ref<BWNumber>& contrast) {
      return 1 / (1.000001f - std::min(contrast->floatValue(), 1.f));
    };
    // Closeness and steepness are packed by set: x belongs to colour 1, y to colour 2 and z to
    // colour 3, and the fourth component is 0. A new order here has to be matched in the kernel.
    return kernelImage(
               VL::_spotColor, LXRectInfinite,
               {inputImage, color(inputCenterColor1), color(inputReplacementColor1), color(inputCenterColor2),
                color(inputReplacementColor2), color(inputCenterColor3), color(inputReplacementColor3),
                vec(inputCloseness1->floatValue(), inputCloseness2->floatValue(), inputCloseness3->floatValue(), 0),
                vec(slope(inputContrast1), slope(inputContrast2), slope(inputContrast3), 0)},
               upToWhite())
        ->imageByCroppingToRect(inputImage->extent());
  }
};

// Puts the other two filters of this file together. They are looked up by name and run with their
// default inputs, so renaming them or changing a default changes the comic too.
class VLComicEffect final : public VLFilter {
  VL_FILTER(VLComicEffect, VLFilter, "9", "10.5", {Stylize, Video, StillImage, BuiltIn},
            "Draws a picture as a comic book would: black outlines over a few colours, printed in dots.")
  VL_INPUT(VLImage, inputImage);

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    // The colours are made flat before the halftone, so that the dots are made from the few
    // printed colours and not from the picture's own.
    const auto dots = kernelImage(VL::_shown, inputImage->extent(), {inputImage})
                          ->imageByApplyingFilter("VLSpotColor")
                          ->imageByApplyingFilter("VLCMYKHalftone", {{"inputSharpness", 0.9}, {"inputWidth", 7.0}});
    // The lines are taken from the picture itself, not from `dots`, where each printed dot would
    // have an edge of its own. The final crop removes what the lines have beyond the dots.
    return inputImage->imageByApplyingFilter("VLLineOverlay")
        ->imageByCompositingOverImage(dots)
        ->imageByCroppingToRect(dots->extent());
  }
};

}  // namespace
