/*
 * Computes the size of a growing light and the state of a fade from the time, and leaves the
 * pixels to two kernels. The first turns noise into a pattern around the centre, which the second
 * reads together with both pictures. Up to the threshold only the light grows; from there the fade
 * runs to the end of the transition while the radius goes on growing.
 */
#include <cmath>

#include "filters/generator/striations.h"
#include "filters/geometry/warp-geometry.h"
#include "filters/transition/flash.vlkl.h"
#include "filters/transition/transition.h"

namespace {

constexpr double kFirstRadius = 0.1;
constexpr double kLargestRadius = 1e12;  // its square over that of any distance fits into the kernel's floats
// Spans 26 to 230 on both axes. The noise kernel asks for this part whatever rectangle is
// rendered, since its output is infinite.
constexpr LXRect kNoiseRead{26, 26, 204, 204};

class VLFlashTransition final : public TransitionFilter {
  VL_FILTER(VLFlashTransition, VLFilter, "6", "10.4", {Transition, Video, StillImage, BuiltIn},
            "Lets a flash of light grow over a picture, and fades from there to the next one.")
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(VLVector, inputExtent, .def = {0, 0, 300, 300}, .about = "The rectangle that the flash comes to fill.");
  VL_INPUT(VLColor, inputColor, .def = {1, 0.8, 0.6});
  VL_INPUT(BWNumber, inputTime);
  VL_INPUT(BWNumber, inputMaxStriationRadius, .type = Scalar, .def = 2.58, .min = 0, .sliderMin = 0, .sliderMax = 10,
           .about = "Where the rays end, in radii of the flash.");
  VL_INPUT(BWNumber, inputStriationStrength, .type = Scalar, .def = 0.5, .min = 0, .sliderMin = 0, .sliderMax = 3,
           .about = "How bright the rays are.");
  VL_INPUT(BWNumber, inputStriationContrast, .type = Scalar, .def = 1.375, .min = 0, .sliderMin = 0, .sliderMax = 5,
           .about = "How much the rays differ.");
  VL_INPUT(BWNumber, inputFadeThreshold, .type = Scalar, .def = 0.85, .min = 0, .max = 1, .sliderMin = 0,
           .sliderMax = 1, .about = "The time at which the flash fills the rectangle and the fade begins.");

  Ref<VLImage> between() override {
    if (!inputImage || !inputTargetImage) return nullptr;
    const double time = inputTime->floatValue(), threshold = inputFadeThreshold->floatValue();
    // The division is reached only when the threshold is at most the time and the time is below 1,
    // so a threshold of 1 can't divide by zero. With the default 0.85, time 0.925 gives 0.075 /
    // 0.15 = 0.5.
    const double fade = threshold > time ? 0 : time >= 1 ? 1 : (time - threshold) / (1 - threshold);

    const LXPoint center = inputCenter->LXPointValue();
    const LXRect filled = inputExtent->LXRectValue();
    // The factor from the first radius to the farthest corner. For a corner 100 away it is 1000,
    // so half-way to the threshold the radius is 0.1 * sqrt(1000), about 3.2.
    const double growth = farthestFrom(center, cornersOf(filled)) / kFirstRadius;
    // The power is 1 at time 0, which would leave a light of kFirstRadius. Radius and ray strength
    // are therefore set to 0 until the time is positive.
    const bool begun = time > 0;
    // The light's radius grows exponentially, and reaches the farthest corner when the fade begins.
    const double radius =
        begun ? within(kFirstRadius * std::pow(growth, time * reciprocal(threshold)), 0, kLargestRadius) : 0;
    const double reach = inputMaxStriationRadius->floatValue() * radius;

    const Striations rays(begun ? inputStriationStrength->floatValue() : 0, inputStriationContrast->floatValue());
    const auto noise =
        kernelImage(VL::_flashGeom, LXRectInfinite, always(kNoiseRead), VLImage::noiseImage(), {vec(center)});
    const LXRect both = LXRectUnion(inputImage->extent(), inputTargetImage->extent());
    // The rays can reach far beyond the pictures, so the extent includes their square, and the
    // crop then limits the result to the pictures and the filled rectangle.
    return kernelImage(VL::_flashColor, LXRectUnion(both, squareAround(center, reach)),
                       {inputImage, inputTargetImage, inputCenter, inputColor, noise,
                        vec(100, radius * radius, reciprocal(reach), fade), vec(rays.slope, rays.offset)})
        ->imageByCroppingToRect(LXRectUnion(both, filled));
  }
};

}  // namespace
