// The blur of version 1: each pixel gathers samples from random places of its disc.
#include <numbers>

#include "Codexa/ImageProperties.h"
#include "depth/bokeh/blur.vlkl.h"
#include "depth/bokeh/bokeh.h"
#include "depth/bokeh/lens.h"
#include "depth/maps.h"
#include "depth/stage-dumps.h"
#include "depth/stage-image.h"

namespace {

// The kernel is told a shape by its place in this list, hearts being 0 and lens2 being 7, so the
// order must not change by itself.
constexpr std::string_view kShapes[] = {"hearts", "pentagons", "rings", "stars", "swirl", "warp", "lens1", "lens2"};

// Shapes stand upright once the photo is turned as its properties say.
Ref<VLVector> uprightIn(const Ref<VLImage>& photo) {
  const int orientation = (*photo->properties())[kLXImagePropertyOrientation]->intValue();
  // Counts quarter turns: orientation 6 is one, 3 is two and 8 is three. Any other, the mirrored
  // ones included, counts as upright.
  const float angle = std::numbers::pi_v<float> / 2 *
                      (orientation == 6   ? 1
                       : orientation == 3 ? 2
                       : orientation == 8 ? 3
                                          : 0);
  // The four numbers of a matrix that turns and also flips the vertical axis: no turn gives 1, 0,
  // 0, -1, and one quarter turn gives 0, 1, 1, 0, within rounding.
  return vec(std::cos(angle), std::sin(angle), std::sin(angle), -std::cos(angle));
}

// Renders the blur with the kernel bank's form of _VLPortraitBlur.
class VLScatteredSamplesProcessor final : public NeighborhoodProcessor {
  VL_PROCESSOR(VLScatteredSamplesProcessor)

  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatRGBAh; }
  LXRect roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect& r) const override {
    return reachedBy(valueIn<QKBLens>(arguments, "lens"), r);
  }

 private:
  Ref<QKBUnaryImageKernel> kernel(const Call& call) const override {
    return QKBImageScatterBlur::withDevice(call.device, valueIn<QKBLens>(call.arguments, "lens"),
                                           valueIn<QKBScattering>(call.arguments, "scattering"));
  }
};

Ref<VLImage> gathered(const Ref<VLImage>& image, const Ref<BWDictionary>& tuning, float scale, std::string_view shape,
                      const Ref<VLVector>& upright) {
  const auto value = [&](const char* key) { return SDOFRenderingValue(key, tuning); };
  const LXSize size = sizeOf(image);
  // The radius is a part of the width here, while the region below is grown by a part of the
  // longer side, which is never less: a 750 by 1000 image with a maxBlur of 0.04 blurs over 30
  // pixels and asks for 40.
  const QKBLens lens = lensOf(tuning, maxBlurOf(tuning) * size.width,
                              Ramp(value("spatialWeightSoftMin"), value("spatialWeightSoftMax")));
  // Smaller images make do with fewer samples: a scale of 0.49 takes 70 percent of them, and one
  // of 0.25 or less takes half.
  const double samples = value("nSamples") * std::clamp(std::sqrt(scale), 0.5f, 1.0f);
  // The pattern is scaled by 1 / scale, so by 2 for an image at half size. The cap of a million
  // keeps a tiny scale from making it infinite.
  const QKBScattering scattering{.samples = static_cast<uint32_t>(countOf(samples, kMostSamples)),
                                 .patternWidth = static_cast<float>(size.width),
                                 .patternHeight = static_cast<float>(size.height),
                                 .patternScale = std::min(1 / scale, 1e6f)};

  const auto around = image->imageByClampingToExtent();
  // These are filled from lens and scattering, so that the kernels and the bank's form work from
  // the same numbers. A new number has to reach both.
  Arguments arguments{around, vec(size.width, size.height, scattering.patternScale, scattering.patternScale),
                      vec(lens.largest, lens.sharp, lens.brightness),
                      vec(lens.reaching[0], lens.reaching[1], lens.ownWeight, scattering.samples),
                      vec(lens.relative[0], lens.relative[1])};
  const Region region = grownBy(maxBlurOf(tuning) * std::max(size.width, size.height));
  const auto apply = [&](const VL::GeneralKernel& kernel) {
    return stageImage(kernel, LXRectInfinite, region, arguments, kVLFormatRGBAh);
  };
  // A name must match exactly; an unknown one gives the plain blur. Shapes take two arguments more
  // and are drawn without the kernel bank.
  if (const auto* found = std::ranges::find(kShapes, shape); found != std::end(kShapes)) {
    arguments.insert(arguments.end(), {upright, static_cast<float>(found - kShapes)});
    return apply(VL::_VLPortraitBlurShape);
  }
  return withLensForm(apply(VL::_VLPortraitBlur), lens, [&] {
    return VLScatteredSamplesProcessor::shared().applyWithExtent(
        LXRectInfinite, {around}, {{"lens", dataOf(lens)}, {"scattering", dataOf(scattering)}});
  });
}

class VLPortraitBlurDirectionalBlur final : public VLFilter {
  VL_FILTER(VLPortraitBlurDirectionalBlur, VLFilter,
            .about = "Smooths a portrait's blur along one axis, the more where its alpha is higher.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputHorizontalBlur);
  VL_INPUT(BWNumber, inputMaxBlur, .about = "The radius of the blur where alpha is 1, in pixels.");
  VL_INPUT(BWNumber, inputAntiAliasBlurStrength, .about = "The sigma, as a part of a pixel's radius.");
  VL_INPUT(BWNumber, inputUseQuarn, .about = "Changes nothing.");

  Ref<VLImage> output() override {
    if (!inputImage) return VLImage::emptyImage();
    // Just one of the two is 1, so a pass works along a single axis, and smoothing both takes two
    // passes.
    const int dx = inputHorizontalBlur->boolValue(), dy = 1 - dx;
    const float widest = inputAntiAliasBlurStrength->floatValue() * inputMaxBlur->floatValue();
    // The region allows the kernel three pixels on either side along its axis, however large the
    // sigma. The result is left infinite, so that a second pass has pixels to read beyond the
    // edge.
    return stageImage(VL::_VLPortraitBlurDir, LXRectInfinite, grownBy(3 * dx, 3 * dy),
                      {inputImage->imageByClampingToExtent(), vec(widest, dx, dy)}, kVLFormatRGBAh);
  }
};

class VLPortraitBlurNoise final : public VLFilter {
  VL_FILTER(VLPortraitBlurNoise, VLFilter, .about = "Gives a portrait's blur the grain of a photo.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputLumaNoiseAmpl, .about = "The standard deviation of the grain on white.");
  VL_INPUT(BWNumber, inputLumaNoiseModelCoeff,
           .about = "0 for the same grain everywhere, 1 for grain in proportion to luma.");
  VL_INPUT(VLVector, inputExtent, .about = "Its size chooses the pattern.");
  VL_INPUT(BWNumber, inputUseQuarn, .about = "Changes nothing.");

  Ref<VLImage> output() override {
    if (!inputImage) return VLImage::emptyImage();
    const auto grain = vec(inputLumaNoiseAmpl->floatValue(), inputLumaNoiseModelCoeff->floatValue(), inputExtent->Z(),
                           inputExtent->W());
    return stageImage(VL::_VLPortraitBlurNoise, inputImage->extent(), {inputImage, grain}, kVLFormatRGBAh);
  }
};

}  // namespace

Ref<VLImage> scatteredSampleBlur(const Ref<VLImage>& photo, const Ref<VLImage>& blurMap,
                                 const Ref<BWDictionary>& tuning, float scale, float grain, std::string_view shape) {
  auto image = photoWithBlurMap(photo, blurMap, tuning);
  const LXRect working = image->extent();
  // The blur stages can yield infinite images, which have no size to save at, so those are cropped
  // first.
  const auto dump = [&](const char* path) {
    saveImage(LXRectIsInfinite(image->extent()) ? image->imageByCroppingToRect(working) : image, path);
  };
  // The grain is given for the whole photo and shrinks with the scale: 0.0175 becomes 0.00875 at
  // half size. The extent stays the working one even after the blur has been enlarged.
  const auto addGrain = [&](const char* path) {
    image = image->imageByApplyingFilter(
        "VLPortraitBlurNoise", {{"inputLumaNoiseAmpl", grain * scale},
                                {"inputLumaNoiseModelCoeff", SDOFRenderingValue("lumaNoiseModelCoeff", tuning)},
                                {"inputExtent", working}});
    dump(path);
  };
  dump("/tmp/preprocessed-VL.tiff");

  image = gathered(image, tuning, scale, shape, uprightIn(photo));
  dump("/tmp/blur-VL.tiff");
  // Alpha has to survive the first pass, as the second takes its strength from it too.
  for (const bool horizontal : {true, false}) {
    image = image->imageByApplyingFilter(
        "VLPortraitBlurDirectionalBlur",
        {{"inputHorizontalBlur", horizontal},
         {"inputMaxBlur", maxBlurOf(tuning) * working.width},
         {"inputAntiAliasBlurStrength", SDOFRenderingValue("antiAliasBlurStrength", tuning)}});
    dump(horizontal ? "/tmp/blur-X-VL.tiff" : "/tmp/blur-Y-VL.tiff");
  }

  // For a small preview, grain is added after the blur has been enlarged: otherwise it would be too coarse.
  const bool grainLast = 1 / scale >= 1.5f;
  if (!grainLast) addGrain("/tmp/blur-NoiseAddedHalfRes-VL.tiff");
  image = laidOver(image->imageByCroppingToRect(working)->_imageByRenderingToIntermediate(), photo);
  dump("/tmp/upsampledBlurredImage.tiff");
  if (grainLast) addGrain("/tmp/blur-NoiseAddedFullRes-VL.tiff");

  // The mixing is done at the photo's size, but the radii were parts of the working width, so that
  // width is passed and not the photo's.
  image = blendedByRadius(photo, image, working.width, tuning);
  dump("/tmp/finalBlend.tiff");
  return image;
}
