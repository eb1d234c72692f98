// Mixes two images by a weight, or pixel by pixel by a channel of a mask.
#include <cmath>

#include "Velorin/image/fill-color.h"
#include "filters/filter-kit.h"
#include "filters/stylize/mix.vlkl.h"

namespace {

bool hasPixels(const Ref<VLImage>& image) { return !LXRectIsEmpty(image->extent()); }

// Without either image the result is null; if neither has pixels, it is an empty image.
class VLMix final : public VLFilter {
  VL_FILTER(VLMix, VLFilter, "12", "10.14", {Stylize, Video, StillImage, HighDynamicRange, BuiltIn},
            "Mixes an image with a background, by the same amount everywhere.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputBackgroundImage);
  VL_INPUT(BWNumber, inputAmount, .type = Scalar, .def = 1.0, .sliderMin = 0.0, .sliderMax = 1.0, .identity = 1.0,
           .about = "The share of the image: 0 gives the background, 1 the image.");

  Ref<VLImage> output() override {
    if (!inputImage && !inputBackgroundImage) return nullptr;
    if (!hasPixels(inputImage) && !hasPixels(inputBackgroundImage)) return VLImage::emptyImage();
    const auto f = orEmpty(inputImage), b = orEmpty(inputBackgroundImage);
    // Limited, so that an amount of 1.5 gives the plain image and doesn't extrapolate beyond it.
    const double k = within(inputAmount->floatValue(), 0, 1);
    // At both ends one input is returned as it is, which saves a kernel and keeps that input's own
    // extent.
    if (k == 0) return b;
    if (k == 1) return f;
    // The result covers both images, also where they don't overlap. The kernel takes the image
    // first, but the last call takes the background first; the weight counts towards the image in
    // both.
    return kernelImage(VL::_mix, LXRectUnion(f->extent(), b->extent()), {f, b, k})->_imageWithLightBetween(b, f, k);
  }
};

// Describes which channel of the mask is the weight. The index serves for masks of a single colour
// and the kernels for all others, so the three must refer to the same channel.
struct MaskChannel {
  size_t index;
  const VL::ColorKernel &kernel, &withoutBackground;
};

// The subclasses replace only channel(); the shortcuts and the choice of extent in output() hold
// for them too.
class VLBlendWithMask : public VLFilter {
  VL_FILTER(VLBlendWithMask, VLFilter, "6", "10.4", {Stylize, Video, StillImage, HighDynamicRange, BuiltIn},
            "Shows an image where a mask is white and a background where it is black, by the mask's green.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputBackgroundImage);
  VL_INPUT(VLImage, inputMaskImage, .about = "The share of the image at each pixel, from 0 to 1.");

  virtual MaskChannel channel() const { return {1, VL::_blendWithMask, VL::_blendWithMaskB0}; }
  Ref<VLImage> output() override {
    if (!inputImage && !inputBackgroundImage) return nullptr;
    if (!hasPixels(inputImage) && !hasPixels(inputBackgroundImage)) return VLImage::emptyImage();
    // A mask without pixels counts as 0 everywhere.
    if (!hasPixels(inputMaskImage)) return inputBackgroundImage;
    const MaskChannel mask = channel();
    const LXRect both = LXRectUnion(inputImage->extent(), inputBackgroundImage->extent());
    // If the mask has one colour over both images, its weight is known before rendering. Close to
    // 0 or 1, one input can be returned without a kernel; a uniform 0.5 goes on to the kernels
    // below.
    if (const auto color = fillColorOf(*inputMaskImage, both)) {
      const double weight = (*color)[mask.index];
      if (weight < 1e-10) return inputBackgroundImage;
      if (weight > 1 - 1e-10) return inputImage;
    }
    // Outside the mask the image has no share, so it is cropped. With an image 100 wide, a mask 60
    // wide and a background 80 wide, all from the same corner, the image is cut to 60 and the
    // result is 80 wide.
    const auto f = orEmpty(inputImage->imageByCroppingToRect(inputMaskImage->extent()));
    // Without a background nothing can show outside the cropped image, so its extent is enough.
    if (!hasPixels(inputBackgroundImage)) return kernelImage(mask.withoutBackground, f->extent(), {f, inputMaskImage});
    return kernelImage(mask.kernel, LXRectUnion(f->extent(), inputBackgroundImage->extent()),
                       {f, inputBackgroundImage, inputMaskImage});
  }
};

// Component 0 of a uniform mask decides about the shortcuts.
class VLBlendWithRedMask final : public VLBlendWithMask {
  VL_FILTER(VLBlendWithRedMask, VLBlendWithMask, "11", "10.13", {Stylize, Video, StillImage, HighDynamicRange, BuiltIn},
            "Shows an image where a mask has red and a background where it has none.")
  MaskChannel channel() const override { return {0, VL::_blendWithRedMask, VL::_blendWithRedMaskB0}; }
};

// Works like its base class, with component 2 as the weight.
class VLBlendWithBlueMask final : public VLBlendWithMask {
  VL_FILTER(VLBlendWithBlueMask, VLBlendWithMask, "11", "10.13",
            {Stylize, Video, StillImage, HighDynamicRange, BuiltIn},
            "Shows an image where a mask has blue and a background where it has none.")
  MaskChannel channel() const override { return {2, VL::_blendWithBlueMask, VL::_blendWithBlueMaskB0}; }
};

// As the weight is component 3, a uniform opaque mask returns the image itself, whatever the
// mask's colour.
class VLBlendWithAlphaMask final : public VLBlendWithMask {
  VL_FILTER(VLBlendWithAlphaMask, VLBlendWithMask, "7", "10.9", {Stylize, Video, StillImage, HighDynamicRange, BuiltIn},
            "Shows an image where a mask is opaque and a background where it is clear.")
  MaskChannel channel() const override { return {3, VL::_blendWithAlphaMask, VL::_blendWithAlphaMaskB0}; }
};

}  // namespace
