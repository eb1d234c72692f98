// Filters that choose colours by luminance, or from a palette.
#include <cmath>

#include "core/log.h"
#include "filters/color/color-maps.vlkl.h"
#include "filters/color/false-color-maps.h"
#include "filters/color/known-headroom.h"
#include "filters/filter-kit.h"
#include "filters/reduction/reduction-filter.h"

namespace {

// Region of interest: the first image at its own position, and all of the second.
Region wholeSecond(const LXRect& second) {
  // The colour of a pixel, and not its place, decides where the kernel reads the second image, so
  // the whole of it is requested however small r is. The rectangle is captured by value because
  // callers pass temporaries.
  return [second](int i, const LXRect& r) { return i == 0 ? r : second; };
}

// The lookup has two parts: the gradient, moved to the origin and clamped, and the position of its
// last pixel. For a gradient 256 pixels wide that position is 255. The result has the extent of
// inputImage and takes its headroom from the gradient, not from the picture.
class VLColorMap final : public VLFilter {
  VL_FILTER(VLColorMap, VLFilter, "6", "10.4", {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, BuiltIn},
            "Replaces each brightness with a colour from a gradient.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputGradientImage,
           .about = "The colours, from black's at the left to white's at the right, by how much light they stand for.");

  Ref<VLImage> output() override {
    if (!inputImage || !inputGradientImage) return nullptr;
    const auto colors = heldByTexture(inputGradientImage);
    const LXRect gradient = colors->extent();
    // This has to come before the lookup is built: an endless gradient has no last pixel, so width
    // - 1 would be no usable scale.
    if (LXRectIsInfinite(gradient)) {
      vl_logger_filter().log(BWLog::Error, "%s requires the inputGradientImage to be finite",
                             "-[VLColorMap outputImage]");
      return nullptr;
    }
    // The gradient is clamped, so that black and white get the colours of its ends, even if its outermost pixels are
    // partly transparent.
    return kernelImage(VL::_colorMap, inputImage->extent(), wholeSecond({0, 0, gradient.width, gradient.height}),
                       {inputImage, atOrigin(colors)->imageByClampingToExtent(), gradient.width - 1},
                       upToThoseOf(colors));
  }
};

// Works in stages: take one channel out, stretch it if asked, then look the value up in a map that
// falseColorMap supplies. The kernels at both ends run over an infinite rectangle, and a crop
// brings each result back to the extent of the input.
class VLSingleChannelColorMap final : public VLFilter {
  VL_FILTER(VLSingleChannelColorMap, VLFilter, "14", "11.0",
            {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, BuiltIn, TavrinPrivate},
            "Shows the values of one channel, as they are multiplied with alpha, in false colours.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputChannelIndex, .type = Integer, .def = 0, .min = 0, .max = 3,
           .about = "0 for red, 1 for green, 2 for blue, 3 for alpha.");
  VL_INPUT(BWNumber, inputShouldNormalize, .type = Boolean, .def = true,
           .about = "Whether the least and the greatest value of the image get the two ends of the map.");
  VL_INPUT(BWNumber, inputColorMapIndex, .type = Integer, .def = 0, .min = 0, .max = 1,
           .about = "0 runs from blue through green to yellow, 1 through the rainbow from blue to red.");

  Ref<VLImage> output() override {
    if (!inputImage) return VLImage::emptyImage();
    const LXRect extent = inputImage->extent();
    // The limits declared for the input are enforced again here, so an index of 7 reads alpha (3)
    // and one of -2 reads red (0).
    auto values = kernelImage(VL::_vlExtractChannel, LXRectInfinite,
                              {inputImage, std::clamp(inputChannelIndex->intValue(), 0, 3)})
                      ->imageByCroppingToRect(extent);
    if (inputShouldNormalize->boolValue()) {
      // The intermediate makes sure that the stretched values are those that were measured. Otherwise a uniform image
      // would show the difference in rounding.
      values = values->_imageByRenderingToIntermediate();
      // This measures the full extent, whatever part is drawn later. The colour of a pixel
      // therefore depends on the rest of the image, and cropping the input first can change it.
      const auto greatest =
          values->imageByApplyingFilter("VLAreaMaximum", {{kVLInputExtentKey, VLVector::vectorWithLXRect(extent)}});
      // The reduction above is the one measurement that the stretch receives, next to the values
      // themselves. Change what _vlExtractChannel writes only together with _vlStretchChannel.
      values = kernelImage(VL::_vlStretchChannel, extent, {values, pixelOfRow(greatest, 0)});
    }
    // Out-of-range indexes still pick a map: 5 gives Jet and -1 gives Parula.
    const auto map = falseColorMap(inputColorMapIndex->intValue() > 0 ? FalseColors::Jet : FalseColors::Parula);
    return kernelImage(VL::_vlSingleChannelColorMap, LXRectInfinite, wholeSecond(map->extent()), {values, map},
                       upToWhite())
        ->imageByCroppingToRect(extent);
  }
};

class VLColorMonochrome final : public VLFilter {
  VL_FILTER(VLColorMonochrome, VLFilter, "5", "10.4",
            {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, HighDynamicRange, BuiltIn},
            "Turns a picture into shades of one colour.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLColor, inputColor, .type = OpaqueColor, .def = {0.6, 0.45, 0.3});
  // 0 and 1 bound the slider but not the value, so an intensity of 1.5 set in code reaches the
  // kernel as it is.
  VL_INPUT(BWNumber, inputIntensity, .type = Scalar, .def = 1, .sliderMin = 0, .sliderMax = 1, .identity = 0);

  Ref<VLImage> output() override {
    if (!inputImage || !inputColor.object()) return nullptr;
    // Negative intensities also end here and leave the picture unchanged.
    if (inputIntensity->floatValue() < 0.001) return inputImage;
    return onStraightColor(inputImage, VL::_colorMonochrome, {inputColor, inputIntensity});
  }
};

// The picture and the palette go through the same curve, the kernel picks an entry for each pixel,
// and the result goes back through the opposite curve. The alpha of the picture is divided out
// before the search and multiplied in again afterwards.
class VLPalettize final : public VLFilter {
  VL_FILTER(VLPalettize, VLFilter, "13", "10.15", {ColorEffect, Video, StillImage, BuiltIn},
            "Replaces each colour with the nearest one of a palette.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputPaletteImage, .about = "A row of pixels, one for each colour.");
  VL_INPUT(BWNumber, inputPerceptual, .type = Boolean, .def = false, .min = false, .max = true,
           .about = "Whether distances count on the sRGB curve instead of in linear light.");

  Ref<VLImage> output() override {
    if (!inputImage || !inputPaletteImage) return VLImage::emptyImage();
    const LXRect p = inputPaletteImage->extent();
    // A palette of 16 x 2 is refused, not cut to its first row. The extent must be finite because
    // its width becomes the number of entries.
    if (LXRectIsInfinite(p) || p.height > 1) {
      vl_logger_api().log(BWLog::Error,
                          "%{public}s The input palette should be a K x 1 image but received %.1f x %.1f]",
                          "-[VLPalettize outputImage]", p.width, p.height);
      return VLImage::emptyImage();
    }
    const bool perceptual = inputPerceptual->boolValue();
    // Used for the picture as well as the palette, because distances mean nothing between values
    // on different curves. The conversion at the end of output() undoes it and must depend on the
    // same flag.
    const auto encoded = [&](const Ref<VLImage>& image) {
      return perceptual ? image->imageByApplyingFilter("VLLinearToSRGBToneCurve") : image;
    };
    // Rounding down leaves out a partial last pixel: a width of 7.6 gives 7 entries. The row and
    // the count passed to the kernel both come from this number, so they agree.
    const double count = std::floor(p.width);
    // In a palette of clusters, alpha is the share of each, and not its opacity. Transparent entries don't count.
    const LXRect row{0, 0, count, 1};
    const auto entries = atOrigin(inputPaletteImage)->imageByClampingToExtent();
    // The entries go in twice: once opaque and on the chosen curve, for their colours, and once
    // untouched, for the alpha that tells which of them count.
    const auto palette =
        kernelImage(VL::_paletteOf, row, {encoded(entries->imageBySettingAlphaOneInExtent(row)), entries});
    // Colours are compared without their alpha. A channel of 0.8 at half opacity is stored as 0.4,
    // and would otherwise be matched with a darker entry.
    const Ref<VLImage> result =
        kernelImage(VL::_palettize, inputImage->extent(), wholeSecond(row),
                    {encoded(inputImage)->imageByUnpremultiplyingAlpha(), palette, count}, upToThoseOf(palette))
            ->imageByCroppingToRect(inputImage->extent())
            ->imageByPremultiplyingAlpha();
    return perceptual ? result->imageByApplyingFilter("VLSRGBToneCurveToLinear") : result;
  }
};

class VLDither final : public VLFilter {
  VL_FILTER(VLDither, VLFilter, "12", "10.14", {ColorEffect, Video, StillImage, HighDynamicRange, BuiltIn},
            "Adds fine noise, which hides the steps of a coarse format.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputIntensity, .type = Scalar, .def = 0.1, .min = 0, .max = 5, .sliderMin = 0, .sliderMax = 1,
           .about = "How strong the noise is. 0.01 hides the steps of 8 bits, where values are as files store them.");

  Ref<VLImage> output() override {
    // This limit is a hundredth of the 0.01 that suits 8 bits, so weak but useful noise isn't
    // skipped.
    if (inputIntensity->floatValue() < 0.0001) return inputImage;
    // The generator gets no inputs, so the noise comes from its defaults, and inputIntensity alone
    // sets its strength.
    return onStraightColor(inputImage, VL::_ddither,
                           {VLFilter::filterWithName("VLRandomGenerator")->outputImage(), inputIntensity});
  }
};

class VLDesaturateShadows final : public VLFilter {
  VL_FILTER(VLDesaturateShadows, VLFilter, "12", "10.14",
            {ColorEffect, NonSquarePixels, StillImage, HighDynamicRange, BuiltIn, TavrinPrivate},
            "Takes the colour out of the darkest parts.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputIntensity, .type = Scalar, .def = 1, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1);
  VL_INPUT(BWNumber, inputThreshold, .type = Scalar, .def = 0.05, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .about = "The brightness below which colour fades.");
  VL_INPUT(BWNumber, inputSoftness, .type = Scalar, .def = 1, .min = 0, .max = 2, .sliderMin = 0, .sliderMax = 1,
           .about = "How gradually it fades.");

  Ref<VLImage> output() override {
    // The kernel takes the threshold before the intensity, unlike the order of the inputs above.
    // It gets softness reversed: the default 1 becomes 0, 0 becomes 1, and 2 becomes -1.
    return onStraightColor(inputImage, VL::_shadowdesat,
                           {inputThreshold, inputIntensity, 1 - inputSoftness->doubleValue()});
  }
};

}  // namespace
