#include <cmath>

#include "raw/decoder/lost-light.h"
#include "raw/decoder/reduce-noise.vlkl.h"
#include "raw/decoder/stage.h"

namespace {

// In square roots of light at ISO 100, and for an amount of 1: how strong the detail is that counts as noise on each
// wavelet level, and the differences at which a neighbour's chroma has a weight of a quarter.
constexpr double kLumaNoise[] = {0.012, 0.006, 0.003, 0};
constexpr double kLumaEdge = 0.03, kChromaEdge = 0.06;
// How far blurs reach, in the sensor's pixels.
constexpr double kMoireReach = 8, kContrastReach = 16;

// A blur of passes that each reach twice as far as the one before.
Ref<VLImage> spread(Ref<VLImage> image, double reach) {
  for (double spacing = 1; spacing <= std::max(1.0, reach * 1.4); spacing *= 2)
    image = pass(VL::_rawSpread, spacing, {image, spacing});
  return image;
}

class RAWReduceNoise final : public VLFilter {
  VL_FILTER(RAWReduceNoise, VLFilter,
            .about = "Takes noise and false colours out of a camera's picture, and sharpens it.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCameraNeutral, .about = "The camera's colour of white as shot.");
  VL_INPUT(BWNumber, inputNoiseScale, .def = 1.0, .about = "The noise, as a multiple of that at ISO 100.");
  VL_INPUT(BWNumber, inputScaleFactor, .def = 1.0, .about = "The picture's size, as a share of the sensor's.");
  VL_INPUT(BWNumber, inputLNRAmount, .def = 0.0, .about = "Against noise of luminance.");
  VL_INPUT(BWNumber, inputCNRAmount, .def = 0.0, .about = "Against noise of colour.");
  VL_INPUT(BWNumber, inputGeneralAmount, .def = 0.0, .about = "Adds to both.");
  VL_INPUT(BWNumber, inputDetailAmount, .def = 0.0);
  VL_INPUT(BWNumber, inputMoireAmount, .def = 0.0);
  VL_INPUT(BWNumber, inputContrastAmount, .def = 0.0);
  VL_INPUT(BWNumber, inputSharpenAmount, .def = 0.0);
  VL_INPUT(BWNumber, inputSharpenEnabled, .type = Boolean, .def = true);

  // Contexts cache this result, because the later stages are cheap and change often. The lost light is measured in the
  // cached image: if it were measured between the passes, each of them would run twice.
  Ref<VLImage> output() override {
    if (!hasEdges(inputImage)) return inputImage;
    const auto kept = filtered()->imageByInsertingIntermediate(true);
    const double noise = noiseOf(inputNoiseScale);
    if (noise <= kLeastLosingNoise || luminance() + color() == 0) return kept;
    const auto lost = kernelImage(VL::_rawSmoothedAway, LXRectInfinite, scaledBy(kLostLightSpacing),
                                  {kept->imageByClampingToExtent(), inputImage->imageByClampingToExtent(),
                                   noiseOfFullLight(noise), darkLight(noise)});
    return withLostLight(kept, lost, noise)->imageByCroppingToRect(inputImage->extent());
  }

  static double amount(const VLInput<BWNumber>& input) { return within(input->doubleValue(), 0, 1); }

  double luminance() const { return std::min(amount(inputLNRAmount) + amount(inputGeneralAmount), 1.0); }
  double color() const { return std::min(amount(inputCNRAmount) + amount(inputGeneralAmount), 1.0); }

  Ref<VLImage> filtered() const {
    const double scale = amount(inputScaleFactor);
    const double moire = amount(inputMoireAmount), contrast = amount(inputContrastAmount);
    const double sharpness = inputSharpenEnabled->boolValue() ? amount(inputSharpenAmount) : 0;
    if (luminance() + color() + moire + contrast + sharpness == 0) return inputImage;

    const auto neutral = neutralOf(inputCameraNeutral);
    const double noise = noiseOf(inputNoiseScale), black = rootOfBlack(noise, *neutral);
    const LXRect all = LXRectInfinite;
    auto image = kernelImage(VL::_rawLumaChroma, all, {inputImage->imageByClampingToExtent(), neutral, black});
    if (luminance() + color() > 0) image = denoised(image);
    if (moire > 0) {
      const auto fine = pass(VL::_rawFineDetail, 1, {image});
      image = kernelImage(VL::_rawReduceMoire, all, {image, spread(fine, kMoireReach * scale), moire});
    }
    if (contrast > 0)
      image = kernelImage(VL::_rawLocalContrast, all, {image, spread(image, kContrastReach * scale), contrast});
    // In a reduced image the radius would be below a pixel, so the amount is lowered instead.
    return kernelImage(VL::_rawSharpen, all, grownBy(1), {image, 2.5 * sharpness * scale, neutral, black})
        ->imageByCroppingToRect(inputImage->extent());
  }

  Ref<VLImage> denoised(Ref<VLImage> image) const {
    const double noise = noiseOf(inputNoiseScale), luminance = this->luminance(), color = this->color();
    const double lumaEdge = kLumaEdge * std::sqrt(noise),
                 chromaEdge = kChromaEdge * std::sqrt(noise) * std::max(color, 0.25);
    const auto strictness = vec(1 / lumaEdge, 1 / chromaEdge, 1 / chromaEdge);
    for (size_t level = 0; level < std::size(kLumaNoise); level++) {
      // As the amount grows, one level after another loses its colour noise, and the coarsest only for the highest
      // amounts.
      const double chromaShare = within(color * 6 - (level < 3 ? static_cast<double>(level) : 5), 0, 1);
      const double lumaNoise = kLumaNoise[level] * noise * luminance;
      // Levels finer than a pixel have been averaged away when the image was reduced.
      const double spacing = std::round((1 << level) * amount(inputScaleFactor) - 0.2);
      if (spacing < 1 || chromaShare + lumaNoise == 0) continue;
      const double kept = level == 0 ? 0.6 * amount(inputDetailAmount) : 0;
      const auto smooth = pass(VL::_rawSmooth, spacing, {image, spacing, strictness, chromaShare});
      image = pass(VL::_rawDenoise, spacing, {smooth, image, spacing, lumaNoise, kept});
    }
    return image;
  }
};

}  // namespace
