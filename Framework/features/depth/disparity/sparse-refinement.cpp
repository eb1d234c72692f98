// A coarse disparity map is wrong along its edges. There its values are found anew, from a few samples of the flat
// parts nearby that have the pixel's colour and its share of the matte.
#include <cmath>

#include "depth/disparity/sparse-refinement.vlkl.h"
#include "depth/maps.h"
#include "depth/stage-image.h"
#include "depth/tuning/tuning.h"
#include "filters/filter-kit.h"

namespace {

// Reads the tuning for the stages.
struct Tuned {
  Ref<BWDictionary> tuning;

  float operator()(const char* key) const { return SDOFDisparityRefinementParameterValue(key, tuning); }
  // The limit applies to pixels of the map. The sampler scales this radius up to the guide
  // afterwards and limits its own reach again.
  double radius() const { return within((*this)("radius"), 0, kMostRadius); }
  // Returns -1 / (2 sigma^2), limited to finite values because kernels multiply it with differences of 0.
  float gaussianFactor(const char* sigma) const { return std::max(-0.5f / ((*this)(sigma) * (*this)(sigma)), -1e9f); }
  // One factor for each channel of the guide, in the order luma, two chroma channels, matte. Both
  // chroma channels share a sigma. A sigma of 0.1 gives -0.5 / 0.01 = -50. A sigma of 0 gives
  // -1e9, because minus infinity times a difference of 0 would be NaN.
  Ref<VLVector> guideFactors(const char* luma, const char* chroma, const char* matte) const {
    return vec(gaussianFactor(luma), gaussianFactor(chroma), gaussianFactor(chroma), gaussianFactor(matte));
  }
};

// The first input is only read at the pixel itself, the others also around it.
Region othersGrownBy(double dx, double dy) {
  // Negative insets enlarge a rectangle: with dx 0 and dy 3, a region of 10 x 10 becomes 10 x 16.
  // The index is the image's place in the argument list, so callers have to put the image that is
  // read only at the pixel first.
  return [=](int image, LXRect r) { return image == 0 ? r : LXRectInset(r, -dx, -dy); };
}

class VLDisparityPreprocV3 final : public VLFilter {
  VL_FILTER(VLDisparityPreprocV3, VLFilter, .about = "Makes a guide of a photo's luma and chroma, and its matte.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputAlphaImage);

  Ref<VLImage> output() override {
    const auto ycc = VLImage::imageYCC444(inputImage, 709, true, LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
    if (!ycc) return nullptr;
    const LXRect all = ycc->extent();
    // Without a matte, another kernel runs that takes only the colours. It is applied without
    // bounds and cropped afterwards, so both ways end with the extent of the photo.
    const auto guide =
        inputAlphaImage
            ? stageImage(VL::disparity_refinement_preproc, all, {ycc, laidOver(inputAlphaImage, ycc)}, kVLFormatRGBA8)
            : kernelImage(VL::disparity_refinement_preproc_no_alpha, LXRectInfinite, {ycc})->imageByCroppingToRect(all);
    // The sampler and the antialiasing both read the guide, and around each pixel too. The
    // intermediate image lets them share one rendering of it.
    return guide->_imageByRenderingToIntermediate();
  }
};

class VLDisparityWeightsV3 final : public VLFilter {
  VL_FILTER(VLDisparityWeightsV3, VLFilter, .about = "Puts beside each disparity how flat the map is around it.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWDictionary, inputTuningParameters);
  VL_INPUT(BWNumber, inputScale, .about = "Has no effect: the radius counts in pixels of the map.");

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    const Tuned tuned{inputTuningParameters};
    // The window counts whole pixels, so a radius of 2.7 becomes 2. The same value sets the region
    // that is requested and the argument of the kernels, which have to agree.
    const double radius = std::floor(tuned.radius());
    // Windows at the border reach beyond the map. Clamping repeats the edge pixels there, so that
    // emptiness outside isn't taken for a jump in disparity.
    const auto map = inputImage->imageByClampingToExtent();
    // The window is split into a pass along x and one along y, which costs two short runs of
    // samples per pixel instead of a whole square. This pass therefore needs more pixels only to
    // the left and right.
    const auto rows = stageImage(VL::disparity_refinement_calcweightsX, inputImage->extent(), grownBy(radius, 0),
                                 {map, radius}, kVLFormatRGh)
                          ->imageByClampingToExtent();
    // The map has to stay in front of the rows: othersGrownBy leaves the first image's region as
    // it is and enlarges that of the rows by the radius in y. Swapped, the rows would lack the
    // pixels that the window reads above and below.
    return stageImage(VL::disparity_refinement_calcweightsY, inputImage->extent(), othersGrownBy(0, radius),
                      {map, rows, radius, tuned.gaussianFactor("weightScaling")}, kVLFormatRGh);
  }
};

class VLDisparityRefinementSparseSamplerV3 final : public VLFilter {
  VL_FILTER(VLDisparityRefinementSparseSamplerV3, VLFilter,
            .about = "Enlarges a weighted disparity map to its guide, and finds the values at its edges anew.")
  VL_INPUT(VLImage, inputImage, .about = "What VLDisparityWeightsV3 gives.");
  VL_INPUT(VLImage, inputPreprocImage, .about = "What VLDisparityPreprocV3 gives.");
  VL_INPUT(BWDictionary, inputTuningParameters);
  VL_INPUT(BWNumber, inputScale, .about = "Of the rendering.");

  Ref<VLImage> output() override {
    // Besides missing images this turns away empty and infinite ones, whose widths would spoil the
    // ratio below.
    if (!hasFiniteArea(inputImage) || !hasFiniteArea(inputPreprocImage)) return nullptr;
    const Tuned tuned{inputTuningParameters};
    const double scale = inputScale->floatValue();
    // Converts the radius from pixels of the map to pixels of the guide. With a tuned radius of 5,
    // a scale of 1, a map 504 wide and a guide 2016 wide it is 5 * 2016 / 504 = 20. The ratio of
    // the widths serves for both directions.
    const double radius = tuned.radius() * scale * sizeOf(inputPreprocImage).width / sizeOf(inputImage).width;
    // The tuning gives the spiral's radii as parts of the radius: at scale 1, 0.5 of a radius of
    // 20 is 10 pixels. The upper limit keeps an odd tuning from requesting a boundless region.
    const auto spiral = [&](const char* key) {
      return within(std::abs(tuned(key) * scale * radius), 0, kMostReferenceSize);
    };
    const double inner = spiral("innerSamplingRadius"), outer = spiral("outerSamplingRadius");
    // Smaller renderings take fewer samples, but at least half: 16 become 8 at a scale of 0.5 and
    // also at 0.25. The cast to float drops an excess too small for a float, which ceil would
    // otherwise turn into one more sample.
    const int samples = countOf(std::ceil(float(tuned("nSamples") * std::max(0.5, scale))), kMostSamples);
    // Nothing makes the outer radius the larger one, so the region grows by whichever is greater,
    // rounded up to whole pixels. The result has the guide's extent; this is where the map gets
    // enlarged.
    return stageImage(VL::disparity_refinement_sample, inputPreprocImage->extent(),
                      grownBy(std::ceil(std::max(inner, outer))),
                      {inputPreprocImage->imageByClampingToExtent(),
                       laidOver(inputImage, inputPreprocImage)->imageByClampingToExtent(),
                       vec(radius, tuned("maxReconstructionWeight"), samples, tuned.gaussianFactor("disparitySigma")),
                       tuned.guideFactors("lumaSigma", "chromaSigma", "segmentationSigma"),
                       vec(inner * inner, outer * outer, tuned("accumulatedWeightT0"), tuned("accumulatedWeightT1"))},
                      kVLFormatRh);
  }
};

class VLDisparityRefinementAntialiasV3 final : public VLFilter {
  VL_FILTER(VLDisparityRefinementAntialiasV3, VLFilter,
            .about = "Smooths the values that were found anew, along the edges of the guide.")
  VL_INPUT(VLImage, inputImage, .about = "What VLDisparityRefinementSparseSamplerV3 gives.");
  VL_INPUT(VLImage, inputPreprocImage, .about = "What VLDisparityPreprocV3 gives.");
  VL_INPUT(VLImage, inputDisparityWeightImage, .about = "What VLDisparityWeightsV3 gives.");
  VL_INPUT(BWDictionary, inputTuningParameters);
  VL_INPUT(BWNumber, inputScale, .about = "Of the rendering.");

  Ref<VLImage> output() override {
    if (!inputImage || !inputPreprocImage || !inputDisparityWeightImage) return nullptr;
    const Tuned tuned{inputTuningParameters};
    // Here the weighted map comes first, since it is the image read only at the pixel. The guide
    // and the sampled values follow, and are requested with a margin of 2 pixels. Reordering the
    // images changes which one gets the margin.
    return stageImage(
        VL::disparity_refinement_antialias, inputPreprocImage->extent(), othersGrownBy(2, 2),
        {laidOver(inputDisparityWeightImage, inputPreprocImage)->imageByClampingToExtent(),
         inputPreprocImage->imageByClampingToExtent(), inputImage->imageByClampingToExtent(),
         tuned.guideFactors("aaLumaSigma", "aaChromaSigma", "aaSegmentationSigma"),
         vec(tuned("maxReconstructionWeight"), tuned.gaussianFactor("aaSpatialSigma"), inputScale->floatValue())},
        kVLFormatRh);
  }
};

// Runs the other four filters' work as a chain: the photo and matte become a guide, the map gets
// its weights, the sampler enlarges it to the guide, and the antialiasing smooths the result,
// looking at the weights once more.
class VLDisparityRefinementV3 final : public VLFilter {
  VL_FILTER(
      VLDisparityRefinementV3, VLFilter, .categories = {ColorAdjustment, Video, StillImage, BuiltIn, TavrinPrivate},
      .about = "Enlarges a disparity map to half the size of its photo, with the edges of the photo and its matte.")
  VL_INPUT(VLImage, inputImage, .about = "The disparity map.");
  VL_INPUT(VLImage, inputMainImage, .about = "The photo.");
  VL_INPUT(VLImage, inputMatteImage);
  VL_INPUT(BWDictionary, inputTuningParameters);
  VL_INPUT(BWNumber, inputScale, .about = "Of the rendering.");
  VL_INPUT(BWNumber, inputDraftMode, .type = Integer, .def = 0, .sliderMin = 0, .sliderMax = 2,
           .about = "Has no effect.");

  // The matte at half the guide's size, but no smaller than the map.
  Ref<VLImage> alphaImageForMainImage(LXSize guide) const {
    // For a guide of 2016 x 1512 and a map of 504 x 378 the matte becomes 1008 x 756. With a map
    // of 1200 x 900 it would keep the map's size instead.
    const LXSize map = sizeOf(inputImage);
    return resizedTo(inputMatteImage, {std::ceil(std::max(map.width, guide.width / 2)),
                                       std::ceil(std::max(map.height, guide.height / 2))});
  }

  Ref<VLImage> output() override {
    // Unlike the single stages, which return null, the whole chain answers unusable input with an
    // empty image.
    if (!hasFiniteArea(inputImage) || !hasFiniteArea(inputMainImage) || !inputTuningParameters)
      return VLImage::emptyImage();
    // Odd sides are rounded up, so 4031 pixels give 2016 and a side of one pixel doesn't vanish.
    const LXSize half{std::ceil(sizeOf(inputMainImage).width / 2), std::ceil(sizeOf(inputMainImage).height / 2)};
    const auto guide =
        resizedTo(inputMainImage, half)
            ->imageByApplyingFilter("VLDisparityPreprocV3", {{"inputAlphaImage", alphaImageForMainImage(half)}});
    // Each stage gets the inputs of the stage before it, and one more.
    const Ref<BWDictionary> inputs = {{"inputTuningParameters", inputTuningParameters}, {"inputScale", inputScale}};
    const auto weighted = inputImage->imageByApplyingFilter("VLDisparityWeightsV3", inputs);
    // The dictionary is changed in place, so a key may be added only after the filters that don't
    // declare it were applied. Set earlier, this one would also reach VLDisparityWeightsV3, which
    // has no such input.
    inputs->set("inputPreprocImage", guide);
    const auto sampled = weighted->imageByApplyingFilter("VLDisparityRefinementSparseSamplerV3", inputs);
    inputs->set("inputDisparityWeightImage", weighted);
    return sampled->imageByApplyingFilter("VLDisparityRefinementAntialiasV3", inputs);
  }
};

}  // namespace
