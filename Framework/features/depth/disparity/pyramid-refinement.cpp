// Joint bilateral upsampling. A coarse disparity map climbs a pyramid of the photo, and at each level takes its values
// from those of its neighbours that have the pixel's colour. Every stage is there as a kernel and as a compute
// function.
#include <cmath>

#include "Velorin/kernel/generic-quarn-processor.h"
#include "core/settings.h"
#include "depth/disparity/pyramid-refinement.vlkl.h"
#include "depth/maps.h"
#include "depth/stage-dumps.h"
#include "depth/stage-image.h"
#include "depth/tuning/tuning.h"
#include "filters/filter-kit.h"
#include "filters/processor-rows.h"

namespace {

// Counts the level of full size too, so the photo is halved at most three times.
constexpr size_t kMostLevels = 4;

// Has the layout that the compute functions read.
struct Configuration {
  float smoothSigma2;  // all values named "Sigma2" are 2 sigma^2
  int32_t radius;
  float minWeightSum, lumaSigma2, chromaSigma2;
};
// The bytes are handed to the compute functions as they are, so a change of fields or of their
// order has to be made there too.
static_assert(sizeof(Configuration) == 20);

// An input of a stage. For a rectangle of the result, the stage reads that rectangle scaled by `scale`, and then grown
// by `margin`.
struct Source {
  Ref<VLImage> image;
  LXSize scale;
  double margin;
};

Region regionOf(const std::vector<Source>& sources) {
  std::vector<std::pair<Region, Region>> steps;
  for (const Source& s : sources) steps.emplace_back(scaledBy(s.scale.width, s.scale.height), grownBy(s.margin));
  return [steps](int image, LXRect r) {
    const auto& [scaled, grown] = steps[static_cast<size_t>(image)];
    return grown(image, scaled(image, r));
  };
}

// A part of a pixel counts as a whole one: 187.5 rows become 188.
LXRect wholePixels(LXSize size) { return {0, 0, std::ceil(size.width), std::ceil(size.height)}; }

// One run of the refinement, either by compute functions or by kernels. The fields are filled in
// the order of their declaration, and result() then chains the stages: each takes the image of the
// one before, and passes it through a dump on the way.
class Refinement {
 public:
  Ref<VLImage> photo, disparity;  // have their origin at (0, 0)
  LXSize size;                    // size of the result
  Configuration config;
  bool useQuarn;

  // For a result of 1000 by 750 and a map of 100 by 75, the levels are 1000 by 750, 500 by 375,
  // 250 by 188 and 125 by 94. The map is first resized to the last of these, and then propagated
  // three times, each time to the next finer level.
  Ref<VLImage> result() const {
    std::vector<Ref<VLImage>> pyramid{initialConversionForSize()};
    if (!pyramid[0]) return VLImage::emptyImage();
    // A level is halved only if the half is still no smaller than the map, so the map isn't shrunk
    // below its whole pixels. Rounding down lets a map 100.5 wide count as 100.
    const auto isTwiceTheMap = [map = sizeOf(disparity)](LXSize level) {
      return level.width >= 2 * std::floor(map.width) && level.height >= 2 * std::floor(map.height);
    };
    while (pyramid.size() < kMostLevels && isTwiceTheMap(sizeOf(pyramid.back())))
      pyramid.push_back(generatePyramidLevel(pyramid.back()));

    auto map = shiftmapLevelZeroWithSize(sizeOf(pyramid.back()));
    for (size_t level = pyramid.size() - 1; level > 0; --level)
      map = dumpedMap(propagateDisparity(map, pyramid[level - 1], pyramid[level]),
                      bwFormat("propagateDisparity_%d", static_cast<int>(level)));
    return dumpedMap(dumpedMap(smoothDisparityImage(map), "smoothDisparity"), "smoothed");
  }

 private:
  // The ending keeps the dumps of the two runs apart, which output() of the filter makes one after
  // the other.
  std::string pathOf(const std::string& stage) const {
    return "/tmp/" + stage + (useQuarn ? "-Quarn.tiff" : "-VL.tiff");
  }
  Ref<VLImage> dumped(const Ref<VLImage>& image, const std::string& stage) const {
    saveImage(image, pathOf(stage));
    return image;
  }
  Ref<VLImage> dumpedMap(const Ref<VLImage>& map, const std::string& stage) const {
    saveMap(map, pathOf(stage));
    return map;
  }

  // Renders a stage by its compute function. Returns nil if `useQuarn` is false, or if the processor can't run the
  // function.
  Ref<VLImage> computed(const VLGenericQuarnProcessor& processor, const char* function, const LXRect& extent,
                        const std::vector<Source>& sources) const {
    if (!useQuarn) return nullptr;
    std::vector<Ref<VLImage>> images;
    // One entry for each source, in step with `images`. An inset of -margin grows the rectangle
    // that is read.
    const auto scales = make<BWArray>(), insets = make<BWArray>();
    for (const Source& s : sources) {
      images.push_back(s.image);
      scales->push_back(vec(s.scale.width, s.scale.height));
      insets->push_back(vec(-s.margin, -s.margin));
    }
    // The function itself is told only the scale of the first source, so the source whose scale it
    // needs has to come first.
    return processor.applyWithExtent(extent, function, images,
                                     {{"config", BWData::withBytes(&config, sizeof config)},
                                      {"scaleFactors", (*scales)[0]},
                                      {"topRowFirst", topRowFirst() ? 1 : 0}},
                                     {.scaleFactors = scales, .insets = insets});
  }

  // Renders a stage by its compute function if that is possible, otherwise by its kernel.
  Ref<VLImage> stage(const VLGenericQuarnProcessor& processor, const char* function, const VL::GeneralKernel& kernel,
                     const LXRect& extent, const std::vector<Source>& sources, const Ref<VLVector>& parameters,
                     const Ref<BWDictionary>& options = nullptr) const {
    // Each stage falls back by itself, so one run may mix compute functions and kernels. Both read
    // the same sources, but the function gets its settings from `config` and the kernel from
    // `parameters`.
    if (const auto image = computed(processor, function, extent, sources)) return image;
    Arguments arguments;
    for (const Source& s : sources) arguments.push_back(s.image);
    if (parameters) arguments.push_back(parameters);
    return kernelImage(kernel, LXRectInfinite, regionOf(sources), arguments, options)->imageByCroppingToRect(extent);
  }

  static const VLGenericQuarnProcessor& colors() { return VLGenericQuarnProcessor::shared(); }
  static const VLGenericQuarnProcessor& redAlone() { return VLGenericQuarnProcessorSingleChannel::shared(); }

  Ref<VLImage> initialConversionForSize() const {
    const auto space = photo->colorSpace() ? photo->colorSpace() : LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
    // The rows give luma and two chroma values with the weights of BT.709. The last number of a
    // row is multiplied by alpha, so it moves the chroma of opaque pixels to a middle of 0.5:
    // white becomes (1, 0.5, 0.5), and blue about (0.07, 1, 0.45). The photo is matched to its own
    // colour space first, so that the weights apply to its encoded values.
    const auto ycc = photo->imageByColorMatchingWorkingSpaceToColorSpace(space)->imageByApplyingFilter(
        "VLColorMatrix", {{"inputRVector", vec(0.2126, 0.7152, 0.0722, 0)},
                          {"inputGVector", vec(-0.114572, -0.385428, 0.5, 0.5)},
                          {"inputBVector", vec(0.5, -0.454153, -0.045847, 0.5)}});
    saveImage(ycc, "/tmp/yuvImageUsingConstants.tiff");
    const LXSize scale{float(sizeOf(photo).width / size.width), float(sizeOf(photo).height / size.height)};
    return dumped(stage(colors(), "kernel_InitialConversion", VL::_VLInitialConversionRGB, wholePixels(size),
                        {{ycc, scale, 3}}, vec(scale.width, scale.height)),
                  "initialConversion");
  }

  Ref<VLImage> generatePyramidLevel(const Ref<VLImage>& finer) const {
    // Rounds up, so 375 rows give 188. The last of them covers rows 374 and 375 of the finer
    // level, of which only 374 exists; the clamped image supplies the other.
    const LXRect extent = wholePixels({sizeOf(finer).width / 2, sizeOf(finer).height / 2});
    return dumped(stage(colors(), "kernel_PyramidGenerateLevel", VL::_VLPyramidGenerateLevel, extent,
                        {{finer->imageByClampingToExtent(), {2, 2}, 0}}, nullptr),
                  "pyramidLevel1");
  }

  Ref<VLImage> shiftmapLevelZeroWithSize(LXSize coarsest) const {
    const LXSize scale{sizeOf(disparity).width / coarsest.width, sizeOf(disparity).height / coarsest.height};
    // Calls computed() and not stage(), because the other way here is a plain resize and not a
    // kernel of this pyramid.
    const auto map = computed(redAlone(), "kernel_UpscaleShiftmap", wholePixels(coarsest),
                              {{disparity->imageByClampingToExtent(), scale, 1}});
    return dumpedMap(map ? map : resizedTo(disparity, coarsest), "upsampledShiftmap");
  }

  Ref<VLImage> propagateDisparity(const Ref<VLImage>& map, const Ref<VLImage>& fine, const Ref<VLImage>& coarse) const {
    // Sigmas are in steps of 8-bit values.
    const auto factor = [](float sigma2) { return within(65025.0 / sigma2, 0, 1e9); };
    const auto radius = static_cast<double>(config.radius);
    // The map has the size of the coarse level, so both are read at half the position and with the
    // same radius: pixel (10, 6) looks around (5, 3). The fine level is read only at the pixel
    // itself, whose colour the neighbours are compared with. A radius of 1 has a kernel of its
    // own.
    return stage(colors(), "kernel_PropagateDisparity",
                 config.radius == 1 ? VL::_VLPropagateDisparityR1 : VL::_VLPropagateDisparity, fine->extent(),
                 {{map->imageByClampingToExtent(), {0.5, 0.5}, radius},
                  {fine->imageByClampingToExtent(), {1, 1}, 0},
                  {coarse->imageByClampingToExtent(), {0.5, 0.5}, radius}},
                 vec(radius, factor(config.lumaSigma2), factor(config.chromaSigma2), config.minWeightSum),
                 storedAsMap());
  }

  Ref<VLImage> smoothDisparityImage(const Ref<VLImage>& map) const {
    // Weights of the 4 neighbours at distance 1 and the 4 at the square root of 2, where the
    // centre has 1. The default sigma of 0.6 gives sigma2 = 0.72, and weights of about 0.25 and
    // 0.14. The last parameter, about 0.39, makes all nine add up to 1.
    const auto side = static_cast<float>(std::exp(-1.0 / config.smoothSigma2)),
               corner = static_cast<float>(std::exp(-M_SQRT2 / config.smoothSigma2));
    // With the smallest sigma2, 0.0001, the weight is exp(-10000), which underflows to 0.
    // Smoothing would change nothing then.
    if (side == 0) return map;
    return stage(redAlone(), "kernel_SmoothDisparity", VL::_VLSmoothDisparity, wholePixels(size),
                 {{map->imageByClampingToExtent(), {1, 1}, 2}}, vec(side, corner, 1 / (1 + 4.0 * side + 4.0 * corner)),
                 storedAsMap());
  }
};

#define VL_UP_TO(key, most, value, text)                                                                          \
  VL_INPUT(BWNumber, key, .type = Scalar, .def = value, .min = 0, .max = most, .sliderMin = 0, .sliderMax = most, \
           .about = text)

class VLDisparityRefinement final : public VLFilter {
  VL_FILTER(VLDisparityRefinement, VLFilter, "11", "10.13",
            {ColorAdjustment, Video, StillImage, BuiltIn, TavrinPrivate},
            "Enlarges a coarse disparity map so that its edges follow those of the photo.")
  VL_INPUT(VLImage, inputImage, .about = "The photo.");
  VL_INPUT(VLImage, inputDisparityImage);
  VL_UP_TO(inputPropagateKernel, 3, 1, "How many pixels of the coarser level count on each side.");
  VL_UP_TO(inputSmoothSigma, 1, 0.6, "Of the smoothing at the end, in pixels.");
  VL_UP_TO(inputPropagateMinWeightSum, 0.001, 7e-05, "A pixel whose neighbours weigh less keeps its coarse value.");
  VL_UP_TO(inputPropagateSigmaLuma, 20, 12, "How much a neighbour's luma may differ, in steps of 8 bits.");
  VL_UP_TO(inputPropagateSigmaChma, 20, 3, "How much a neighbour's chroma may differ, in steps of 8 bits.");
  VL_INPUT(BWNumber, inputScale, .about = "Has no effect.");
  VL_INPUT(VLVector, inputOriginalSize, .about = "The width and the height of the full photo.");

  Ref<VLImage> outputImageUsingQuarn(bool useQuarn) const {
    const auto twiceTheSquare = [](float sigma) { return (sigma + sigma) * sigma; };
    const float smoothing = twiceTheSquare(inputSmoothSigma->floatValue());
    // The lower limit keeps the divisions by smoothSigma2 finite. Adding 0.001 to the radius lets
    // a value just below a whole number, such as 2.9995, still reach it.
    const Configuration config{
        smoothing > 0.0001f ? smoothing : 0.0001f, countOf(inputPropagateKernel->doubleValue() + 0.001, kMostRadius),
        inputPropagateMinWeightSum->floatValue(), twiceTheSquare(inputPropagateSigmaLuma->floatValue()),
        twiceTheSquare(inputPropagateSigmaChma->floatValue())};
    const LXSize size =
        shiftmapSize(sizeOf(inputImage), sizeOf(inputDisparityImage), {inputOriginalSize->X(), inputOriginalSize->Y()});
    // Both images are moved to (0, 0), because the stages lay out their extents from there.
    return Refinement{atOrigin(inputImage), atOrigin(inputDisparityImage), size, config, useQuarn}.result();
  }

  Ref<VLImage> output() override {
    if (!hasFiniteArea(inputImage) || !hasFiniteArea(inputDisparityImage)) return VLImage::emptyImage();
    saveMap(inputDisparityImage, "/tmp/inputToDisparity.tiff");
    const auto byKernels = outputImageUsingQuarn(false), byFunctions = outputImageUsingQuarn(true);
    // The kernels' result is the one to fall back on: it is returned alone if a run failed or the
    // setting is off, and otherwise still serves the contexts that don't use Quarn.
    if (!byKernels || !byFunctions || !VL_QUARN_SDOF()) return byKernels;
    return VLImage::imageForRenderingWithQuarn(byFunctions, byKernels);
  }
};

}  // namespace
