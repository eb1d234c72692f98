// Shows a shape as a raised surface: computes heights from a mask, and shades them.
#include <cmath>

#include "filters/blur/gaussian-pass.h"
#include "filters/blur/own-edge.h"
#include "filters/blur/reach.h"
#include "filters/filter-kit.h"
#include "filters/stylize/relief.vlkl.h"

namespace {

class VLHeightFieldFromMask final : public VLFilter {
  VL_FILTER(VLHeightFieldFromMask, VLFilter, "9", "10.4", {Stylize, Video, StillImage, BuiltIn},
            "Turns a mask into heights that round down towards its edges.")
  VL_INPUT(VLImage, inputImage, .about = "The mask: white where the surface is raised.");
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 10, .min = 0, .sliderMin = 0, .sliderMax = 300,
           .identity = 10, .about = "How far from the edges the rounding reaches, in pixels.");

  Ref<VLImage> output() override {
    const double radius = within(inputRadius->floatValue(), 0, kMostBlurReach);
    if (!inputImage || radius < 1) return inputImage;
    // Each pass multiplies the blur with the mask, which leaves a step at the edge. The next blur smooths that.
    Ref<VLImage> field = inputImage;
    for (double sigma = radius; sigma >= 1; sigma /= 2)
      field = kernelImage(VL::_heightfield, inputImage->extent(), {inputImage, gaussianBlurInFloats(field, sigma)});
    return field;
  }
};

class VLShadedMaterial final : public VLFilter {
  VL_FILTER(VLShadedMaterial, VLFilter, "9", "10.4", {Stylize, Video, StillImage, HighDynamicRange, BuiltIn},
            "Shades a field of heights with the colours that a lit sphere has where it faces the same way.")
  VL_INPUT(VLImage, inputImage, .about = "The heights, in red; alpha says where there is a surface.");
  VL_INPUT(VLImage, inputShadingImage);
  VL_INPUT(BWNumber, inputScale, .type = Distance, .def = 10, .min = 0, .sliderMin = 0.5, .sliderMax = 200,
           .about = "The higher, the steeper the slopes.");

  Ref<VLImage> output() override {
    if (!inputImage || !inputShadingImage) return nullptr;
    // An infinite shading image, such as a colour, has no size over which normals could be spread.
    const auto shading = atOrigin(heldByTexture(inputShadingImage));
    const LXRect shades = LXRectIsInfinite(shading->extent()) ? LXRect{0, 0, 1, 1} : shading->extent();
    const auto sphere = shading->imageByClampingToExtent();
    const auto size = vec(shades.width, shades.height);
    const double scale = within(std::fabs(inputScale->floatValue()), 0, 1e9);
    const bool flat = scale < 0.001;
    // Clamped, so that the border of the heights is no slope.
    const auto heights = inputImage->imageByClampingToExtent();
    const Region region = [=](int index, LXRect r) { return index == 1 ? shades : flat ? r : LXRectInset(r, -1, -1); };
    const auto shaded =
        flat ? kernelImage(VL::_shadedmaterial_0, LXRectInfinite, region, {heights, sphere, size})
             : kernelImage(VL::_shadedmaterial, LXRectInfinite, region, {heights, sphere, 1 / scale, size});
    return endingLike(inputImage, shaded);
  }
};

}  // namespace
