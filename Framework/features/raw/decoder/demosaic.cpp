/*
 * Scales a sensor's values to the range between its black and white levels, and fills in the
 * colours that each pixel of a mosaic lacks. The sensor's image is first moved to the origin, and
 * the crop and the red site count from there. Then control takes one of three ways: images without
 * a mosaic are only scaled, small drafts are made at half size by one kernel, and the rest go
 * through a chain of passes on square roots of light. If there is much noise, the chain ends by
 * measuring the light that was lost on the way and adding it again.
 */
#include <cmath>

#include "raw/decoder/demosaic.vlkl.h"
#include "raw/decoder/lost-light.h"
#include "raw/decoder/stage.h"

namespace {

class RAWDemosaicFilter final : public VLFilter {
  VL_FILTER(RAWDemosaicFilter, VLFilter,
            .about = "Makes the camera's colours of a sensor's values: 0 is black, 1 a full sensor.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCropRect, .type = Rectangle);
  VL_INPUT(VLVector, inputRedSite, .about = "A red pixel of a Bayer mosaic; none when pixels have all colours.");
  VL_INPUT(VLVector, inputBlackLevels, .def = {0, 0, 0, 0},
           .about = "Of red, the green beside it, the other green, and blue.");
  VL_INPUT(BWNumber, inputWhiteLevel, .def = 65535);
  VL_INPUT(VLVector, inputCameraNeutral, .about = "The camera's colour of white as shot.");
  VL_INPUT(BWNumber, inputNoiseScale, .def = 1.0, .about = "The noise, as a multiple of that at ISO 100.");
  VL_INPUT(BWNumber, inputDraftMode, .type = Boolean, .def = false);
  VL_INPUT(BWNumber, inputScaleFactor, .type = Scalar, .def = 1.0, .about = "Up to a half, a draft has half the size.");

  Ref<VLImage> output() override {
    if (!hasEdges(inputImage)) return nullptr;
    const auto sensor = atOrigin(inputImage);
    const LXRect whole = sensor->extent();
    const LXRect crop = inputCropRect ? LXRectIntegral(LXRectIntersection(whole, inputCropRect->LXRectValue())) : whole;
    // Negated so that a width or height that is NaN ends here too; a test for less than 1 would
    // let it pass.
    if (!(crop.width >= 1 && crop.height >= 1)) return nullptr;
    if (!inputRedSite)
      return atOrigin(
          kernelImage(VL::_rawLevels, LXRectInfinite, {sensor, black(0), scale(0)})->imageByCroppingToRect(crop));
    const bool draft = inputDraftMode->boolValue() && inputScaleFactor->doubleValue() <= 0.5;
    // halved() already puts its result at the origin, while demosaiced() leaves it where the crop
    // lies in the sensor.
    return draft ? halved(sensor, crop) : atOrigin(demosaiced(sensor, crop));
  }

  static constexpr double kFull = 65535;
  double black(size_t site) const { return within(inputBlackLevels->valueAtIndex(site), 0, kFull) / kFull; }
  double scale(size_t site) const {
    // With black at 512 and white at 16383, the range is 0.242 and the factor about 4.13. The
    // lower bound of one 16-bit step keeps the factor finite and positive when white isn't above
    // black.
    return 1 / std::max(within(inputWhiteLevel->doubleValue(), 0, kFull) / kFull - black(site), 1 / kFull);
  }
  Ref<VLVector> blacks() const { return vec(black(0), black(1), black(2), black(3)); }
  // Only odd or even matters, as the mosaic repeats every two pixels: a site of {3, 2} gives {1,
  // 0}.
  Ref<VLVector> red() const { return vec(truncated(inputRedSite->X()) & 1, truncated(inputRedSite->Y()) & 1); }
  static Ref<VLVector> lastPixel(const Ref<VLImage>& image) {
    return vec(image->extent().width - 1, image->extent().height - 1);
  }

  Ref<VLImage> halved(const Ref<VLImage>& sensor, const LXRect& crop) const {
    // An odd side is rounded up, so a crop 4001 pixels wide gives a draft of 2001 and keeps its
    // last column.
    const LXRect extent{0, 0, std::ceil(crop.width / 2), std::ceil(crop.height / 2)};
    const auto region = [=](int, LXRect r) {
      // Doubling leads from the draft's pixels to the crop's, and the crop's corner from there to
      // the sensor's. The kernel may read up to three sensor pixels further on each side.
      return LXRectInset(LXRectOffset(scaledBy(2)(0, r), crop.x, crop.y), -3, -3);
    };
    return kernelImage(VL::_rawDraft, LXRectInfinite, region,
                       {sensor, vec(crop.x, crop.y), lastPixel(sensor), red(), blacks(),
                        vec(scale(0), scale(1), scale(2), scale(3)), neutralOf(inputCameraNeutral)})
        ->imageByCroppingToRect(extent);
  }

  // White balance is applied while demosaicing, because colour differences are only smooth if gray has equal values.
  Ref<VLImage> demosaiced(const Ref<VLImage>& sensor, const LXRect& crop) const {
    // The four kernels after the roots reach 2, 3, 2 and 1 pixels, which makes 8. If one of them
    // changes, this has to change too.
    constexpr double kReach = 8;  // how far all passes together read around a pixel
    const auto neutral = neutralOf(inputCameraNeutral);
    const double noise = noiseOf(inputNoiseScale), black = rootOfBlack(noise, *neutral);
    // Dividing by the neutral balances white: where red has 0.5 and green 1, red is doubled. Both
    // greens use the neutral's second value, but each has its own black level.
    const auto scales =
        vec(scale(0) / neutral->X(), scale(1) / neutral->Y(), scale(2) / neutral->Y(), scale(3) / neutral->Z());
    // After balancing, a full sensor gives 1 divided by the channel's neutral. For {0.5, 1, 0.6}
    // these are 2, 1 and 1.67; the least, here 1, is where the first channel clips. The offset is
    // added before the root, as for the picture's values.
    const double full = std::sqrt(1 / std::max({neutral->X(), neutral->Y(), neutral->Z()}) + black * black);
    const auto roots = pass(VL::_rawRoots, 2 * kReach, {sensor, lastPixel(sensor), red(), blacks(), scales, black});
    const auto differences = pass(VL::_rawDifferences, 2, {roots, red(), full});
    const auto variations = pass(VL::_rawVariations, 3, {differences});
    const auto green = pass(VL::_rawGreen, 2, {variations, roots, red(), black, full});
    const auto colors = kernelImage(VL::_rawColors, LXRectInfinite, grownBy(1), {green, red(), neutral, black, full});
    if (noise <= kLeastLosingNoise) return colors->imageByCroppingToRect(crop);
    // Both the measurement and the final addition read this image, and the intermediate spares
    // running the chain twice.
    const auto whole = colors->imageByInsertingIntermediate(false);
    const auto lost = kernelImage(VL::_rawLostLight, LXRectInfinite, scaledBy(kLostLightSpacing),
                                  {whole, red(), noiseOfFullLight(noise), darkLight(noise)});
    return withLostLight(whole, lost, noise)->imageByCroppingToRect(crop);
  }
};

}  // namespace
