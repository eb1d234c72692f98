// Moves pixels by the slope of a second image, whose red is a height from 0 to 1. The results are cropped, because
// pixels also move over the edge of the image.
#include "filters/distortion/displacement.vlkl.h"
#include "filters/geometry/warp-geometry.h"

namespace {

class VLDisplacementDistortion final : public VLFilter {
  VL_FILTER(VLDisplacementDistortion, VLFilter, "9", "10.4", {DistortionEffect, Video, StillImage, BuiltIn},
            "Shifts the image wherever a second image gets lighter or darker.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputDisplacementImage,
           .about =
               "A relief that lies over the image: its red is the height. Where that grows to the right, the image "
               "moves left; where it grows upwards, the image moves up.");
  VL_INPUT(BWNumber, inputScale, .type = Distance, .def = 50, .min = 0, .sliderMin = 0, .sliderMax = 200, .identity = 0,
           .about = "The shift at an edge from black to white.");

  Ref<VLImage> output() override {
    const double scale = inputScale->floatValue();
    if (!inputImage || !inputDisplacementImage || !(std::fabs(scale) >= 0.001)) return inputImage;
    const Region region = [scale](int index, const LXRect& r) {
      const double reach = index == 0 ? std::fabs(scale) : 1;
      return LXRectInset(r, -reach, -reach);
    };
    // Around a smaller relief the height is 0. A relief that covers the image is clamped, so that there is no step at
    // its edge.
    const bool covers = LXRectContainsRect(inputDisplacementImage->extent(), inputImage->extent());
    const Ref<VLImage> relief = covers ? inputDisplacementImage->imageByClampingToExtent() : inputDisplacementImage;
    return kernelImage(VL::_displaceFromImage, LXRectInfinite, region, {inputImage, relief, scale})
        ->imageByCroppingToRect(inputImage->extent());
  }
};

class VLGlassDistortion final : public VLFilter {
  VL_FILTER(VLGlassDistortion, VLFilter, "8", "10.4", {DistortionEffect, Video, StillImage, BuiltIn},
            "Shows the image through a pane of patterned glass.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputTexture, .type = Image, .about = "One tile of the pattern: its red is the glass's thickness.");
  VL_INPUT(VLVector, inputCenter,
           .about = "Where a tile begins; of a texture that isn't square, only its left edge lies there.");
  VL_INPUT(BWNumber, inputScale, .type = Distance, .def = 200, .min = 0, .sliderMin = 0.01, .sliderMax = 500,
           .identity = 0, .about = "The shift at an edge from black to white.");

  Ref<VLImage> output() override {
    const double scale = inputScale->floatValue();
    const LXRect e = inputTexture->extent();
    if (!inputImage || !(scale >= 0.001) || isEndless(*this, inputTexture) || e.width < 2 || e.height < 2)
      return inputImage;
    // A tile of the pattern runs from the centre of the texture's first pixel to that of the last. On the glass it is a
    // square of that width.
    const auto held = heldByTexture(inputTexture);
    const LXPoint first{e.x + 0.5, e.y + 0.5}, tile{held->extent().width - 1, held->extent().height - 1};
    const LXPoint texel{1 / (e.width - 1), 1 / (e.height - 1)}, center = pointOf(inputCenter);
    const LXPoint here{-center.x * texel.x, -center.y * texel.y};
    const Region region = [=](int index, const LXRect& r) {
      if (index == 0) return LXRectInset(r, -scale, -scale);
      const Stretch x = readOfTile(r.x * texel.x + here.x, r.width * texel.x + texel.x, 0, 1);
      const Stretch y = readOfTile(r.y * texel.x + here.y, r.height * texel.x + texel.y, 0, 1);
      return LXRect{first.x + x.start * tile.x, first.y + y.start * tile.y, x.length * tile.x, y.length * tile.y};
    };
    return kernelImage(VL::_glassDistort, LXRectInfinite, region,
                       {inputImage, held->imageByClampingToExtent(), vec(texel.x, texel.x), vec(here),
                        vec(here + texel), vec(tile), vec(first), scale})
        ->imageByCroppingToRect(inputImage->extent());
  }
};

}  // namespace
