/*
 * Computes what is the same for all pixels of a spotlight once, and leaves the shading to a
 * kernel. The kernel gets the light's position, the direction towards the light, its colour and
 * the reciprocal of the concentration. The result keeps the picture's extent.
 */
#include <cmath>

#include "filters/filter-kit.h"
#include "filters/stylize/spot-light.vlkl.h"

namespace {

class VLSpotLight final : public VLFilter {
  VL_FILTER(VLSpotLight, VLFilter, "9", "10.4", {Stylize, Video, StillImage, HighDynamicRange, BuiltIn},
            "Lights a picture with a spot that stands above it; what the light doesn't reach becomes clear.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputLightPosition, .type = Position3, .def = {400, 600, 150},
           .about = "Where the light stands; the third number is its height above the picture.");
  VL_INPUT(VLVector, inputLightPointsAt, .type = Position3, .def = {200, 200, 0},
           .about = "The point at which it is aimed.");
  VL_INPUT(BWNumber, inputBrightness, .type = Distance, .def = 3, .min = 0, .sliderMin = 0, .sliderMax = 10,
           .identity = 1, .about = "The factor for the light's colour.");
  VL_INPUT(BWNumber, inputConcentration, .type = Scalar, .def = 0.1, .min = 0.001, .sliderMin = 0.001, .sliderMax = 1.5,
           .identity = 20, .about = "The smaller, the narrower the cone.");
  VL_INPUT(VLColor, inputColor, .type = OpaqueColor, .def = {1, 1, 1, 1}, .about = "The colour of the light.");

  Ref<VLImage> output() override {
    if (!inputImage || !inputLightPosition) return nullptr;
    const VLVector &light = *inputLightPosition, &aim = *inputLightPointsAt;
    // Points from the aim to the light, not along the beam. The defaults give (200, 400, 150) with
    // a length of about 471.7, so the unit vector is about (0.42, 0.85, 0.32).
    const double x = light.X() - aim.X(), y = light.Y() - aim.Y(), z = light.Z() - aim.Z();
    const double unit = reciprocal(std::hypot(x, y, z)), brightness = inputBrightness->floatValue();
    const auto [red, green, blue, alpha] = numbersOf(inputColor.object());
    // Brightness scales the colour but not its alpha, which is set to 1; white at 3 becomes (3, 3,
    // 3, 1). A concentration of 0.1 is passed as 10, so a narrower cone means a larger number.
    return kernelImage(VL::_spotLight, inputImage->extent(),
                       {inputImage, vec(light.X(), light.Y(), light.Z()), vec(x * unit, y * unit, z * unit),
                        vec(red * brightness, green * brightness, blue * brightness, 1),
                        vec(reciprocal(inputConcentration->floatValue()), 0)});
  }
};

}  // namespace
