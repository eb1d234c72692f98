// Filters that draw a sun, a halo and a star, to composite over images.
#include <cmath>

#include "filters/generator/lights.vlkl.h"
#include "filters/generator/striations.h"
#include "filters/geometry/warp-geometry.h"

namespace {

// noiseCenterAt stays 30 away from (128, 128), so with the extra pixel the reads lie between 47
// and 209, inside one 256-pixel period of the noise.
constexpr double kNoiseRadius = 50;

// Region of interest: the circle of noise from which the rays are read, and a pixel more.
Region noiseAround(LXPoint center) { return always(squareAround(center, kNoiseRadius + 1)); }

// Reads the noise by direction to get the beams, and moves the place of reading with the time. The
// beams' reach is a multiple of the sun's radius, so a larger sun also has longer beams.
class VLSunbeamsGenerator final : public VLFilter {
  VL_FILTER(VLSunbeamsGenerator, VLFilter, "9", "10.4", {Generator, Video, StillImage, HighDynamicRange, BuiltIn},
            "Draws a sun with beams of uneven brightness.")
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(VLColor, inputColor, .def = {1, 0.5, 0});
  VL_INPUT(BWNumber, inputSunRadius, .type = Distance, .def = 40, .min = 0, .sliderMin = 0, .sliderMax = 800,
           .identity = 40);
  VL_INPUT(BWNumber, inputMaxStriationRadius, .type = Scalar, .def = 2.58, .min = 0, .sliderMin = 0, .sliderMax = 10,
           .identity = 2.58, .about = "Where the beams end, in radii of the sun.");
  VL_INPUT(BWNumber, inputStriationStrength, .type = Scalar, .def = 0.5, .min = 0, .sliderMin = 0, .sliderMax = 3,
           .identity = 0.5, .about = "How bright the beams are.");
  VL_INPUT(BWNumber, inputStriationContrast, .type = Scalar, .def = 1.375, .min = 0, .sliderMin = 0, .sliderMax = 5,
           .identity = 1.375, .about = "How much the beams differ.");
  VL_INPUT(BWNumber, inputTime, .type = Scalar, .about = "Makes the beams flicker; 1 looks like 0 again.");

  Ref<VLImage> output() override {
    // std::fmax returns the other argument when one is NaN, so NaN and negative sizes become 0.
    const auto size = [](const VLInput<BWNumber>& input) { return std::fmax(input->floatValue(), 0.0); };
    // The defaults give 2.58 · 40 = 103.2 pixels, which is also how far the extent goes from the
    // centre.
    const double radius = size(inputSunRadius), reach = size(inputMaxStriationRadius) * radius;
    // With the defaults the slope is 0.6875 and the offset -0.09375, so medium noise of 0.5 adds
    // 0.25, half the strength. More contrast spreads the beams around that value without making
    // them brighter on average.
    const Striations beams(size(inputStriationStrength), inputStriationContrast->floatValue());
    const LXPoint center = inputCenter->LXPointValue(), noise = noiseCenterAt(inputTime->doubleValue());
    // The region of interest depends on the noise centre alone, not on the rectangle being drawn,
    // because pixels anywhere read the same circle.
    return kernelImage(VL::_sunbeams, squareAround(center, reach), noiseAround(noise),
                       {VLImage::noiseImage(), vec(center.x, center.y, noise.x, noise.y),
                        vec(radius * radius, reciprocal(reach), beams.slope, beams.offset), inputColor});
  }
};

// Three rings of equal width, one for each colour channel, start one step apart. Their streaks
// come from the noise in the same way as the sun's beams.
class VLLenticularHaloGenerator final : public VLFilter {
  VL_FILTER(VLLenticularHaloGenerator, VLFilter, "9", "10.4", {Generator, Video, StillImage, HighDynamicRange, BuiltIn},
            "Draws the streaky rings, blue inside and red outside, that a lens makes around a light.")
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(VLColor, inputColor, .def = {1, 0.9, 0.8});
  VL_INPUT(BWNumber, inputHaloRadius, .type = Distance, .def = 70, .min = 0, .sliderMin = 0, .sliderMax = 1000,
           .about = "The inner radius of the blue ring.");
  VL_INPUT(BWNumber, inputHaloWidth, .type = Distance, .def = 87, .min = 0, .sliderMin = 0, .sliderMax = 300,
           .about = "The width of each ring.");
  VL_INPUT(BWNumber, inputHaloOverlap, .type = Scalar, .def = 0.77, .min = 0, .sliderMin = 0, .sliderMax = 1,
           .about = "How much of its width a ring shares with the next.");
  VL_INPUT(BWNumber, inputStriationStrength, .type = Scalar, .def = 0.5, .min = 0, .sliderMin = 0, .sliderMax = 3,
           .about = "How bright the streaks are.");
  VL_INPUT(BWNumber, inputStriationContrast, .type = Scalar, .def = 1, .min = 0, .sliderMin = 0, .sliderMax = 5,
           .about = "How much the streaks differ.");
  VL_INPUT(BWNumber, inputTime, .type = Scalar, .about = "Makes the streaks flicker; 1 looks like 0 again.");

  Ref<VLImage> output() override {
    // An overlap of 0 sets the rings side by side, and 1 puts them on top of each other. The
    // defaults leave a step of 0.23 · 87 = 20.01 pixels.
    const double width = inputHaloWidth->floatValue(), step = (1 - inputHaloOverlap->floatValue()) * width;
    // These are inner radii: 70, 90.01 and 110.01 with the defaults, so the extent reaches 110.01
    // + 87 = 197.01 pixels from the centre.
    const double blue = inputHaloRadius->floatValue(), green = blue + step, red = green + step;
    const Striations streaks(inputStriationStrength->floatValue(), inputStriationContrast->floatValue());
    const LXPoint noise = noiseCenterAt(inputTime->doubleValue());
    // With an overlap above 1, the rings are in reverse order.
    const LXRect extent = squareAround(inputCenter->LXPointValue(), std::max(red, blue) + width);
    return kernelImage(VL::_lenticularHalo, extent, noiseAround(noise),
                       {VLImage::noiseImage(), inputCenter, vec(noise), kNoiseRadius, reciprocal(width), streaks.slope,
                        streaks.offset, vec(red, green, blue), inputColor});
  }
};

// Unlike the sun and the halo, the star reads no noise, so it needs no region of interest and has
// no time.
class VLStarShineGenerator final : public VLFilter {
  VL_FILTER(VLStarShineGenerator, VLFilter, "6", "10.4", {Generator, Video, StillImage, HighDynamicRange, BuiltIn},
            "Draws a glowing star with a cross of four thin arms.")
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(VLColor, inputColor, .def = {1, 0.8, 0.6});
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 50, .min = 0, .sliderMin = 0, .sliderMax = 300,
           .about = "Where the glow has fallen to the colour itself.");
  VL_INPUT(BWNumber, inputCrossScale, .type = Scalar, .def = 15, .min = 0, .sliderMin = 0, .sliderMax = 100,
           .identity = 15, .about = "The length of the arms, in radii.");
  VL_INPUT(BWNumber, inputCrossAngle, .type = Angle, .def = 0.6, .sliderMin = -kPi, .sliderMax = kPi);
  // Since this is an exponent, equal steps change the brightness by equal factors: -2 stands for
  // 0.01, and 0 for 1.
  VL_INPUT(BWNumber, inputCrossOpacity, .type = Scalar, .def = -2, .min = -8, .sliderMin = -8, .sliderMax = 0,
           .identity = -2, .about = "The brightness of the arms, as a power of ten.");
  VL_INPUT(BWNumber, inputCrossWidth, .type = Distance, .def = 2.5, .min = 0, .sliderMin = 0.5, .sliderMax = 10);
  VL_INPUT(BWNumber, inputEpsilon, .type = Scalar, .def = -2, .min = -8, .sliderMin = -8, .sliderMax = 0,
           .identity = -2, .about = "How blunt the ridges of the arms are, as a power of ten.");

  Ref<VLImage> output() override {
    const double radius = inputRadius->floatValue();
    // The arm length is passed as a reciprocal, 1 / (50 · 15) = 1/750 with the defaults. The two
    // exponents become plain numbers here, 0.01 each.
    const auto parms = vec(radius, reciprocal(radius * inputCrossScale->floatValue()),
                           std::pow(10, inputCrossOpacity->floatValue()), std::pow(10, inputEpsilon->floatValue()));
    // No bounds are set for the glow, so whoever draws the star has to choose the rectangle.
    return kernelImage(VL::_starshine, LXRectInfinite,
                       {inputCenter, turnedAxes(inputCrossAngle->floatValue()), parms,
                        reciprocal(inputCrossWidth->floatValue()), inputColor});
  }
};

}  // namespace
