/*
 * Prepares the numbers with which one kernel cuts a lattice of round holes into the source. The
 * time drives both the radius of the holes and the turn of the lattice, while two fixed arcs and
 * the compression shape its sideways squeeze. All of it is computed anew for each time, without
 * state between frames.
 */
#include <cmath>
#include <numbers>

#include "filters/transition/mod.vlkl.h"
#include "filters/transition/transition.h"

namespace {

using std::numbers::pi;

// The lattice is squeezed along an S-curve of two hyperbolas through (0, 0), (½, ½) and (1, 1).
constexpr double kA = 1.1737745, kB = 1 / kA;
// Read as c / (a * x + b) + d, the four numbers give 0 at 0 and ½ at ½. The slope there is kA
// squared, about 1.38, the same as that of upperArc(), so the halves join without a kink. A change
// to one arc needs the matching change in the other.
Ref<VLVector> lowerArc() { return vec(2 * (kB - kA), kA, 1 / (2 * (kA - kB)), 1 / (2 * kA * (kB - kA))); }
Ref<VLVector> upperArc() { return vec(2 * (kA - kB), 2 * kB - kA, -1 / (2 * (kA - kB)), (kA - kB / 2) / (kA - kB)); }

// In half cells: slightly more than the distance from a corner to the middle, so that the soft rims disappear too.
constexpr double kLastHoleRadius = 1.4730370917848599;
// The soft rim is a seventeenth of the hole's radius wide. At time 1 the line in `parms` gives
// 11.54 * 1.4142 - 16.5, about -0.18, at a cell's corner, which is past the rim.
constexpr double kRimsInARadius = 17;

class VLModTransition final : public TransitionFilter {
  VL_FILTER(VLModTransition, VLFilter, "6", "10.4", {Transition, Video, StillImage, BuiltIn},
            "Shows the next picture through a turning lattice of holes that grow until they meet.")
  VL_INPUT(VLVector, inputCenter,
           .about =
               "The point about which the lattice turns. Where it moves, keep it whole: half a pixel shifts the holes "
               "by half their distance.");
  VL_INPUT(BWNumber, inputTime);
  VL_INPUT(BWNumber, inputAngle, .def = 2, .sliderMin = -2 * pi, .sliderMax = 2 * pi,
           .about = "The lattice's angle at the end; it starts at an eighth of a turn.");
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 150, .min = 1, .sliderMin = 1, .sliderMax = 200,
           .about = "The distance from one hole to the next.");
  VL_INPUT(BWNumber, inputCompression, .type = Distance, .def = 300, .min = 1, .sliderMin = 100, .sliderMax = 800,
           .about = "The width, right of the centre, beyond which the holes are drawn out sideways.");

  Ref<VLImage> between() override {
    if (!inputImage || !inputTargetImage) return nullptr;
    const double time = inputTime->floatValue(), compression = inputCompression->floatValue();
    const bool begun = time > 0;  // at time 0 there is no hole
    // Slope and offset of a line over the distance from a hole's middle: 0.5 at the radius, 0 and
    // 1 half a rim to either side. At time 0 it is 1 everywhere, which also avoids dividing by the
    // time.
    const auto parms = vec(begun ? kRimsInARadius * reciprocal(time * kLastHoleRadius) : 0,
                           begun ? 0.5 - kRimsInARadius : 1, reciprocal(compression), kA * compression);
    // The scale turns pixels into cells, so the default radius makes one cell 150 pixels wide.
    const auto axes =
        turnedAxes(std::lerp(pi / 4, inputAngle->floatValue(), time), reciprocal(inputRadius->floatValue()));
    return kernelImage(VL::_modTransition, LXRectUnion(inputImage->extent(), inputTargetImage->extent()),
                       {inputImage, inputTargetImage, inputCenter, parms, axes, lowerArc(), upperArc()});
  }
};

}  // namespace
