// Histograms that weight pixels by their alpha, or whose bins are exposure stops.
#include <cmath>

#include "core/log.h"
#include "filters/reduction/area-histogram.h"
#include "filters/reduction/histogram-variants.vlkl.h"
#include "filters/reduction/sums-processor.h"

namespace {

// Adds the alpha of each pixel to the bins of its red, green and blue.
class TiledHistogram final : public SumsProcessor {
  VL_PROCESSOR(TiledHistogram)
  VLFormat formatForInputAtIndex(int, const Ref<BWDictionary>&) const override { return kVLFormatRGBAh; }

 private:
  // In each pixel, x, y and z are the bin numbers of red, green and blue, and w is the alpha that
  // is added. The three channels of a sum are thus independent histograms.
  void add(const Band& band, Sums& sums) const override {
    const auto bins = static_cast<float>(sums.size());
    // A number between two bins counts in the lower one: 3.7 goes to bin 3. The comparison comes
    // before the cast and also fails for NaN, so no index leaves the sums.
    const auto count = [&](float bin, size_t channel, double weight) {
      if (bin >= 0 && bin < bins) sums[static_cast<uint32_t>(bin)][channel] += weight;
    };
    std::vector<vec4> pixels(band.tile.width());
    for (size_t y = band.first; y < band.end; ++y) {
      band.tile.read(0, y, pixels.size(), pixels.data());
      for (const vec4 p : pixels) count(p.x, 0, p.w), count(p.y, 1, p.w), count(p.z, 2, p.w);
    }
  }
};

class VLAreaAlphaWeightedHistogram final : public VLAreaHistogram {
  VL_FILTER(VLAreaAlphaWeightedHistogram, VLAreaHistogram, "18", "15.0", {Reduction, Video, StillImage, BuiltIn},
            "Answers the histogram of the colours of a rectangle, in which each pixel counts as much as it is opaque.")

  Ref<VLImage> output() override {
    if (!_inputsAreOK()) return nullptr;
    const int bins = inputCount->intValue();
    const LXRect row = LXRectMake(0, 0, bins, 1);
    const LXRect r = LXRectIntersection(inputImage->extent(), inputExtent->LXRectValue());
    // The size is truncated by itself, not the far edge: x = 10.6 with a width of 5.9 becomes the
    // columns 10 to 14, although the rectangle reaches to 16.5.
    const LXRect area{std::trunc(r.x), std::trunc(r.y), std::trunc(r.width), std::trunc(r.height)};
    // A rectangle beside the image still gives a full row of bins, all of them black.
    if (LXRectIsEmpty(area)) return VLImage::blackImage()->imageByCroppingToRect(row);
    // Alpha is the weight, so it must not darken the colour too: half transparent white would
    // otherwise count in the bin of a medium gray.
    const auto straight = inputImage->imageByUnpremultiplyingAlpha();
    // The divisor is the number of pixels in the clipped area. With a scale of 1, the bins of a
    // channel add up to 1 if all pixels are opaque, and to 0.5 if all are half transparent.
    return TiledHistogram::shared()
        .sumsOver(area, {kernelImage(VL::_prepHistogram, straight->extent(), {straight, bins})}, bins,
                  inputScale->doubleValue() / (area.width * area.height))
        ->imageBySettingAlphaOneInExtent(row);
  }

 private:
  Ref<BWData> countsAsData() const override { return nullptr; }  // nil, because weighted counts aren't whole numbers
};

class VLAreaLogarithmicHistogram final : public VLAreaHistogram {
  VL_FILTER(
      VLAreaLogarithmicHistogram, VLAreaHistogram, "16", "13.0",
      {Reduction, Video, StillImage, HighDynamicRange, BuiltIn},
      "Answers the histogram of a rectangle in stops, for pictures of high dynamic range. Its data count plain values.")
  VL_INPUT(BWNumber, inputMinimumStop, .type = Scalar, .def = -10, .sliderMin = -12, .sliderMax = -4,
           .about = "Where the first bin begins, in doublings from white.");
  VL_INPUT(BWNumber, inputMaximumStop, .type = Scalar, .def = 4, .sliderMin = 0, .sliderMax = 8,
           .about = "Where the last bin ends, in doublings from white.");

  Ref<VLImage> output() override {
    const float low = inputMinimumStop->floatValue(), high = inputMaximumStop->floatValue();
    // Written as a negation so that NaN is refused as well, along with equal stops, which would
    // leave no range to divide.
    if (!(low < high)) {
      vl_logger_filter().log(BWLog::Error, "%{public}@: inputMinimumStop must be less than inputMaximumStop.",
                             isa().name);
      return nullptr;
    }
    if (!inputImage) return nullptr;
    // The range between the stops is spread over the bins of the plain histogram. The defaults
    // span 14 stops, so with 140 bins each is a tenth of a stop wide.
    const auto stops = kernelImage(VL::_logHistogram, inputImage->extent(), {inputImage, low, high});
    return stops->imageByApplyingFilter(
        "VLAreaHistogram", {{kVLInputExtentKey, inputExtent}, {"inputScale", inputScale}, {"inputCount", inputCount}});
  }
};

}  // namespace
