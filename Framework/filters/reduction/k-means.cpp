// Finds the main colours of an image, and their positions, by k-means clustering.
#include <cmath>

#include "core/log.h"
#include "filters/reduction/centroid.vlkl.h"
#include "filters/reduction/clusters.h"
#include "filters/reduction/k-means.vlkl.h"
#include "filters/reduction/reduction-filter.h"

namespace {

LXRect rowOf(size_t count) { return {0, 0, static_cast<double>(count), 1}; }
// Only the height is tested, so an empty extent passes too; callers have to check the width or
// count themselves.
bool isRow(const LXRect& extent) { return !LXRectIsInfinite(extent) && extent.height <= 1; }
Ref<VLImage> withoutProperties(const Ref<VLImage>& image) {
  return image->imageBySettingProperties(make<BWDictionary>());
}

// Pixels and palette must both go through this with the same flag, or their distances would mean
// nothing.
Ref<VLImage> asCompared(const Ref<VLImage>& image, bool perceptual) {
  return perceptual ? image->_imageByApplyingSRGBCurve(true) : image;
}
// The alpha of a palette is the share of each colour, and not its opacity.
Ref<VLImage> colorsOfPalette(const Ref<VLImage>& palette, size_t count, bool perceptual) {
  return asCompared(palette->imageBySettingAlphaOneInExtent(rowOf(count)), perceptual);
}

// The seeds come from an image, an array or a gradient. Each pass then separates colours that are
// too close, sums the pixels nearest to each one and takes the means as the next colours. The
// number of colours is fixed by the seeds and stays the same through all passes.
class VLKMeans final : public VLReductionFilter {
  // More than 128 colours are refused, whereas 20 passes is only the declared maximum: output()
  // accepts up to 200.
  static constexpr int kMostColors = 128, kMostPasses = 20;
  VL_FILTER(VLKMeans, VLReductionFilter, "13", "10.15", {Reduction, Video, StillImage, HighDynamicRange, BuiltIn},
            "Answers a row of pixels with the main colours of a rectangle, each with its share in alpha. To see or "
            "read the colours, set that to 1 by imageBySettingAlphaOneInExtent.")
  VL_INPUT(VLImage, inputMeans, .orClass = "BWArray",
           .about = "The colours to start from: a row of pixels, or an array of colours.");
  VL_INPUT(BWNumber, inputCount, .type = Count, .def = 8, .min = 0, .max = kMostColors, .identity = 0,
           .about = "How many colours are to be found, when there are none to start from.");
  VL_INPUT(BWNumber, inputPasses, .type = Count, .def = 5, .min = 0, .max = kMostPasses, .identity = 0,
           .about = "How often the colours move to the mean of the pixels that are nearest to them.");
  VL_INPUT(BWNumber, inputPerceptual, .type = Boolean, .def = false, .min = false, .max = true,
           .about =
               "Compares colours with the sRGB curve, and answers them so: VLSRGBToneCurveToLinear leads back, "
               "once alpha is 1.");

  Ref<VLImage> output() override {
    const auto [seeds, count] = firstSeeds();
    // A count of 0 also stands for seeds that couldn't be used, so every failure of firstSeeds()
    // ends here.
    if (count < 1 || count > kMostColors) return VLImage::emptyImage();
    // Larger values than the usual maximum are allowed, but bounded, since each pass is part of the recipe.
    const int passes = std::min(truncated(inputPasses->doubleValue()), 10 * kMostPasses);
    // Without passes the seeds are the answer, neither curved nor given a new alpha. This comes
    // before the test of the image, which isn't needed for it.
    if (passes <= 0) return withoutProperties(seeds);
    if (!inputImage) return nullptr;

    // Parts of the region outside the image count as transparent.
    const LXRect region = wholePixelsOf(inputExtent ? inputExtent->LXRectValue() : inputImage->extent());
    if (LXRectIsNull(region)) return VLImage::emptyImage();
    const LXRect filled = LXRectIntersection(region, inputImage->extent());
    // With no pixels to cluster, the row keeps its length but is clear, so each colour has a share
    // of 0.
    if (LXRectIsEmpty(filled)) return VLImage::clearImage()->imageByCroppingToRect(rowOf(count));

    const bool perceptual = inputPerceptual->boolValue();
    const auto pixels = asCompared(inputImage, perceptual);
    Ref<VLImage> means = colorsOfPalette(seeds, count, perceptual);
    for (int pass = 0; pass < passes && means; ++pass) {
      const auto colors = defuse(means, count, pass);
      // The sum runs over the filled part, but the factor counts the whole region. If the image
      // covers half of a region of 200 x 100 pixels, the shares add up to 0.5 at most.
      const auto sums = colorSumsOfClusters(pixels, filled, colors, count, 1 / (region.width * region.height));
      means = sums ? kernelImage(VL::_KM_mean, rowOf(count), {sums}) : nullptr;
    }
    return withoutProperties(means);
  }

 private:
  // Without a usable row, the count stays 0.
  struct Seeds {
    Ref<VLImage> row;
    int count = 0;
  };
  Seeds firstSeeds() const {
    // The input is declared as an image but may hold an array, so its class is tested before it is
    // used as an image.
    if (const auto array = as<BWArray>(inputMeans.object())) {
      const auto row = array->count() <= kMostColors ? _combine(*array) : nullptr;
      return {row, row ? static_cast<int>(array->count()) : 0};
    }
    if (inputMeans) {
      const LXRect e = inputMeans->extent();
      // The count comes from the width, and inputCount is ignored. A width of 7.6 gives 8 colours.
      if (isRow(e)) return {inputMeans, truncated(std::round(e.width))};
      vl_logger_filter().log(BWLog::Error,
                             "%{public}@: Mean seeds should be passed as a K x 1 image but received %{public}@]",
                             isa().name, LXRectIsInfinite(e) ? "infinite" : bwFormat("%.1f x %.1f", e.width, e.height));
      return {};
    }
    if (!inputCount) {
      vl_logger_api().log(BWLog::Error, "%{public}s %{public}@", "-[VLKMeans outputImage]",
                          "Either inputMeans or inputCount should be specified.");
      return {};
    }
    // Negative counts become 0, for which output() answers an empty image.
    const int count = std::max(truncated(inputCount->doubleValue()), 0);
    // Spreads the seeds from magenta to green so that they differ from the start. With 8 colours
    // the gradient ends at x = 7, so the last pixel, with its centre at 7.5, is already past the
    // end.
    const auto gradient = VLFilter::filterWithName("VLLinearGradient", {{"inputPoint0", vec(0, 0)},
                                                                        {"inputPoint1", vec(count - 1, 0)},
                                                                        {"inputColor0", VLColor::magentaColor()},
                                                                        {"inputColor1", VLColor::greenColor()}});
    return {gradient->outputImage()->imageByCroppingToRect(rowOf(count)), count};
  }

  // Returns nil if an entry isn't a colour.
  static Ref<VLImage> _combine(const BWArray& entries) {
    std::vector<Ref<VLImage>> images;
    // An entry may be a colour, a vector of 3 or 4 numbers, or an image. A single entry of another
    // kind makes the whole array unusable, so that the remaining colours don't shift to other
    // places.
    for (const Ref<BWObject>& entry : entries) {
      auto color = as<VLColor>(entry);
      if (const auto v = as<VLVector>(entry); v->count() == 3 || v->count() == 4)
        color = VLColor::colorWithRed(v->X(), v->Y(), v->Z(), alphaOf(v));
      images.push_back(color ? VLImage::imageWithColor(color) : as<VLImage>(entry));
      if (!images.back()) return nullptr;
    }
    return rowOfPixels(images);
  }

  // Replaces seeds that are too similar: they would never separate.
  static Ref<VLImage> defuse(const Ref<VLImage>& seeds, size_t count, int pass) {
    const LXRect row = rowOf(count);
    // The noise moves by one pixel with each pass, so a colour replaced again gets another random
    // value. It depends on nothing but the pass and the place, which keeps the result repeatable.
    const auto random = VLFilter::filterWithName("VLRandomGenerator")
                            ->outputImage()
                            ->imageByApplyingTransform(LXAffineTransformMakeTranslation(pass, 0))
                            ->imageBySettingAlphaOneInExtent(row);
    // A seed can only be judged against the others, so each pixel of the result asks for the
    // entire row.
    return kernelImage(VL::_KM_defuse, row, [=](int, const LXRect&) { return row; },
                       {seeds, random, row.width, 0.001f});
  }
};

// Makes a single assignment of pixels to colours, without moving the palette, and averages places
// where VLKMeans averages colours. The palette may come from that filter, since its alpha is set
// to 1 before comparing.
class VLPaletteCentroid final : public VLFilter {
  VL_FILTER(
      VLPaletteCentroid, VLFilter, "13", "10.15", {ColorEffect, Video, StillImage, BuiltIn},
      "Answers for each colour of a palette the middle of the pixels nearest to it, with x in red and y in green.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputPaletteImage, .about = "The colours, as a row of pixels.");
  VL_INPUT(BWNumber, inputPerceptual, .type = Boolean, .def = false, .min = false, .max = true,
           .about = "Compares colours with the sRGB curve.");

  Ref<VLImage> output() override {
    if (!inputImage || !inputPaletteImage) return VLImage::emptyImage();
    const LXRect palette = inputPaletteImage->extent(), all = wholePixelsOf(inputImage->extent());
    if (!isRow(palette)) {
      vl_logger_api().log(BWLog::Error,
                          "%{public}s The input palette should be a K x 1 image but received %.1f x %.1f]",
                          "-[VLPaletteCentroid outputImage]", palette.width, palette.height);
      return VLImage::emptyImage();
    }
    if (isEndless(*this, inputImage) || LXRectIsEmpty(palette) || LXRectIsNull(all)) return VLImage::emptyImage();

    // Here a fractional width is cut off, not rounded as for the seeds of VLKMeans: 7.6 gives 7
    // colours.
    const auto count = static_cast<size_t>(truncated(palette.width));
    const bool perceptual = inputPerceptual->boolValue();
    // The sums expect the palette at the origin, so one that lies elsewhere is moved there first.
    const auto colors = inputPaletteImage->imageByApplyingTransform({1, 0, 0, 1, -palette.x, -palette.y});
    // The factor of 1 leaves the number of pixels in the last two channels as it is, ready to
    // divide the sums of x and y.
    const auto sums = placeSumsOfClusters(asCompared(inputImage, perceptual), all,
                                          colorsOfPalette(colors, count, perceptual), count, 1);
    if (!sums) return nullptr;
    // The sums hold fractions of the region, so the kernel needs its rectangle as well: a mean of
    // 0.3 in a region 200 wide that starts at 50 lies at x = 110.
    return withoutProperties(
        kernelImage(VL::_ACCentroid, LXRectInfinite, {sums, VLVector::vectorWithLXRect(all), vec(all.x, all.y)})
            ->imageByCroppingToRect(rowOf(count)));
  }
};

}  // namespace
