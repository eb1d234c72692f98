// Transitions with a band that crosses a rectangle.
#include <cmath>

#include "filters/geometry/warp-geometry.h"
#include "filters/transition/sweep.h"
#include "filters/transition/swipe.vlkl.h"
#include "filters/transition/transition.h"

namespace {

// Distances are measured in widths of the band. It starts just before the rectangle and ends just behind it.
struct Band {
  // The slope is the direction divided by the width, so a point's dot product with it counts in
  // widths. The lower limit of 0.1 keeps a width of 0 from dividing by zero.
  Band(const LXRect& crossed, double angle, double width) {
    slope = direction(angle) * (1 / std::fmax(width, 0.1));
    const Span span = projectionOf(crossed, slope);
    // The way is one width longer than the rectangle, so that the band can leave it entirely. With
    // a slope of (0.01, 0), a rectangle from x = 0 to 300 gives start 0 and way 4.
    start = span.lowest, way = span.length() + 1;
  }
  LXPoint slope;
  double start, way;
};

// The extent input sets only the path and pace of the edge; the size of the result comes from the
// two images.
class VLSwipeTransition final : public TransitionFilter {
  VL_FILTER(VLSwipeTransition, VLFilter, "6", "10.4", {Transition, Video, StillImage, BuiltIn},
            "Wipes from one picture to another with a soft straight edge.")
  VL_INPUT(VLVector, inputExtent, .def = {0, 0, 300, 300}, .about = "The rectangle that the edge crosses.");
  VL_INPUT(VLColor, inputColor, .type = OpaqueColor, .def = {1, 1, 1}, .about = "What is laid over the edge.");
  VL_INPUT(BWNumber, inputTime);
  VL_INPUT(BWNumber, inputAngle, .about = "The direction in which the edge moves.");
  VL_INPUT(BWNumber, inputWidth, .type = Distance, .def = 300, .min = 0.1, .sliderMin = 0.1, .sliderMax = 800,
           .about = "The width of the edge.");
  VL_INPUT(BWNumber, inputOpacity, .type = Scalar, .def = 0, .min = 0, .sliderMin = 0, .sliderMax = 1, .identity = 0,
           .about = "That of the colour in the middle of the edge.");

  Ref<VLImage> between() override {
    if (!inputImage || !inputTargetImage) return nullptr;
    const Band band(inputExtent->LXRectValue(), inputAngle->floatValue(), inputWidth->floatValue());
    // Added to a point's dot product with the slope, the third number gives at least 1 throughout
    // the rectangle at time 0 and at most 0 at time 1. For x from 0 to 300 and a width of 300 it
    // runs from 1 to -1.
    const auto parms = vec(band.slope.x, band.slope.y, 1 - band.start - inputTime->floatValue() * band.way,
                           within(inputOpacity->floatValue(), 0, 1));
    return kernelImage(VL::_swipeTransition, LXRectInfinite,
                       {inputImage, inputTargetImage, orClear(inputColor.object()), parms})
        ->imageByCroppingToRect(LXRectUnion(inputImage->extent(), inputTargetImage->extent()));
  }
};

class VLCopyMachineTransition final : public TransitionFilter {
  VL_FILTER(VLCopyMachineTransition, VLFilter, "6", "10.4", {Transition, Video, StillImage, BuiltIn},
            "Changes one picture for another behind a bar of light, which then runs back as in a copier.")
  VL_INPUT(VLVector, inputExtent, .def = {0, 0, 300, 300}, .about = "The rectangle that the light crosses.");
  VL_INPUT(VLColor, inputColor, .type = OpaqueColor, .def = {0.6, 1, 0.8}, .about = "The colour of the light.");
  VL_INPUT(BWNumber, inputTime);
  VL_INPUT(BWNumber, inputAngle, .min = 0, .sliderMin = 0, .sliderMax = 2 * kPi,
           .about = "The direction in which the light sets out.");
  VL_INPUT(BWNumber, inputWidth, .type = Distance, .def = 200, .min = 0.1, .sliderMin = 0.1, .sliderMax = 500,
           .identity = 200, .about = "The width of the bar.");
  VL_INPUT(BWNumber, inputOpacity, .type = Scalar, .def = 1.3, .min = 0, .sliderMin = 0, .sliderMax = 3,
           .identity = 1.3, .about = "The brightness of the light.");

  Ref<VLImage> between() override {
    if (!inputImage || !inputTargetImage) return nullptr;
    constexpr float kTurn = 0.65f;       // the time at which the light has crossed and turns back
    constexpr double kBrightest = 0.17;  // how far the brightest line lies behind the bar's front, in widths of the bar
    const float time = inputTime->floatValue();
    const bool returns = time >= kTurn;
    // The way out is even, the way back starts slowly and speeds up: progress is 0.5 at time
    // 0.325, 1 at 0.65, 0.75 at 0.825 and 0 again at 1.
    const double progress = returns ? 1 - std::pow((time - kTurn) / (1 - kTurn), 2) : time / kTurn;
    // On the way back the bar's other side leads, so the brightest line moves from 0.17 to 0.83.
    const double peak = returns ? 1 - kBrightest : kBrightest;

    const LXRect crossed = inputExtent->LXRectValue();
    const Band band(crossed, inputAngle->floatValue(), inputWidth->floatValue());
    const auto [red, green, blue, alpha] = numbersOf(inputColor.object());
    // The first vector holds two lines that meet at 1 at the peak: (1 - x) / (1 - peak) reaches 0
    // at x = 1, and x / peak at x = 0. The crop includes the crossed rectangle, so that the result
    // also covers parts of it where neither image lies.
    return kernelImage(VL::_copyMachineTransition, LXRectInfinite,
                       {inputImage, inputTargetImage, vec(-1 / (1 - peak), 1 / (1 - peak), 1 / peak),
                        vec(-band.slope.x, -band.slope.y, band.way, band.start), vec(red, green, blue, alpha),
                        vec(progress, inputOpacity->floatValue(), returns)})
        ->imageByCroppingToRect(LXRectUnion(LXRectUnion(inputImage->extent(), inputTargetImage->extent()), crossed));
  }
};

}  // namespace
