// Strengthens the colours of sky and grass, which people remember as stronger than they were.
#include <cmath>

#include "filters/color/enhance/sky-and-grass.vlkl.h"
#include "filters/filter-kit.h"

namespace {

class VLSkyAndGrassAdjust final : public VLFilter {
  VL_FILTER(VLSkyAndGrassAdjust, VLFilter,
            .categories = {ColorAdjustment, Video, StillImage, Interlaced, NonSquarePixels, BuiltIn, TavrinPrivate},
            .about =
                "Makes a sky deeper or lighter, and foliage richer. What is gray changes with the sky, and pale skin "
                "a little.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputSkyAmount, .type = Scalar, .def = 0, .min = -1, .max = 1, .sliderMin = -1, .sliderMax = 1,
           .identity = 0, .about = "Above 0 makes the sky lighter, below 0 deeper.");
  VL_INPUT(BWNumber, inputGrassAmount, .type = Scalar, .def = 1, .min = 0, .max = 4, .sliderMin = 0, .sliderMax = 4,
           .identity = 1,
           .about =
               "0 makes foliage gray; the more above 1, the more of a rich, yellowish green it gets. What is bright "
               "green, from byte 150 on, stays.");

  Ref<VLImage> output() override {
    // The declared limits are applied again here, so a grass amount of 7 counts as 4.
    const double sky = within(inputSkyAmount->doubleValue(), -1, 1),
                 grass = within(inputGrassAmount->doubleValue(), 0, 4);
    // Sky rests at 0 but grass at 1, and both must be close to that for the picture to be returned
    // as it is. A sky of 0.04 is dropped with a grass of 1.04, yet still reaches the kernel with a
    // grass of 2.
    if (std::fabs(sky) < 0.05 && grass > 0.95 && grass < 1.05) return inputImage;
    // The vector holds grass first and sky second, the reverse of the order of the inputs.
    return onStraightColor(inputImage, VL::_grassAndSkyAdjust, {vec(grass, sky)});
  }
};

}  // namespace
