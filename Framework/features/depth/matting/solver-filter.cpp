/*
 * Offers the matting solver as an image filter that refines a map along the edges of a photo and a
 * second guide. output() settles the cases that need no solving, prepares the photo, and hands
 * images and settings to the processor. The processor sets up a solver for this one run and has it
 * write to the output texture. It finds the images by position and the settings by key, so both
 * sides have to agree on their order and spelling.
 */
#include "core/log.h"
#include "depth/device-work.h"
#include "depth/maps.h"
#include "depth/matting/solver.h"
#include "depth/tuning/tuning.h"
#include "filters/filter-kit.h"

namespace {

// The inputs are the fourth value of the guide, its colours, and the map to refine.
class VLMattingRGBDProcessor final : public WholeMapProcessor {
  VL_PROCESSOR(VLMattingRGBDProcessor)
  VLFormat formatForInputAtIndex(int input, const Ref<BWDictionary>&) const override {
    // When the second guide is in use, encodeStateOn turns it down unless it has bytes or half
    // floats in one channel.
    return input == 0 ? kVLFormatR8 : input == 1 ? kVLFormatBGRA8 : kVLFormatRh;
  }

  bool process(const std::vector<Ref<QRNTexture>>& inputs, const BWDictionary& arguments,
               VLImageProcessorOutput& output) const override {
    const auto count = [&](const char* key, int most) {
      // Makes a whole number of inputSubsampling too, which is a scalar, because the solver
      // divides integer sizes by it.
      return static_cast<uint32_t>(countOf(arguments[key]->doubleValue(), most));
    };
    XMattingSolver solver;
    // The size has to be that of the map, since enqueueSolveOn refuses a segmentation of any other
    // size than the allocated one.
    if (failed(solver.allocateResources(
            {.width = static_cast<uint32_t>(inputs[2]->width()),
             .height = static_cast<uint32_t>(inputs[2]->height()),
             .radius = count("inputRadius", 100),
             .subsampling = count("inputSubsampling", kMostReferenceSize),
             .epsilon = static_cast<float>(within(arguments["inputEPS"]->doubleValue(), 0, 1e9)),
             .iterations = count("inputNumIterations", kMostRounds),
             .useDepth = arguments["useDepthFilter"]->boolValue(),
             .foregroundThreshold = arguments["fgThresholdValue"]->floatValue(),
             .backgroundThreshold = arguments["bgThresholdValue"]->floatValue(),
             .erosionSize = count("erosionKernelSize", 2 * kMostRadius)}))) {
      vl_logger_filter().log(BWLog::Error, "Unable to allocate resources for matting solver.");
      return false;
    }
    // Without constraints, the thresholds and the erosion size have no effect. The output's
    // command buffer only lends its queue, as the solver commits buffers of its own. The solver
    // takes the colours before the second guide, the reverse of the inputs' order.
    return !failed(solver.enqueueSolveOn(output.quarnCommandBuffer()->commandQueue(), nullptr, inputs[1], inputs[0],
                                         inputs[2], output.quarnTexture()));
  }
};

#define VL_RANGED(key, kind, least, most, value, text)                                               \
  VL_INPUT(BWNumber, key, .type = kind, .def = value, .min = least, .max = most, .sliderMin = least, \
           .sliderMax = most, .about = text)

class VLMattingSolverInternal : public VLFilter {
  VL_FILTER(VLMattingSolverInternal, VLFilter, "12", "10.14", {ColorAdjustment, StillImage, BuiltIn, TavrinPrivate},
            "VLMattingSolver by another name.")
  VL_INPUT(VLImage, inputImage, .about = "The map to refine, in red.");
  VL_INPUT(VLImage, inputMainImage, .about = "The photo.");
  VL_INPUT(VLImage, inputPredicateImage, .about = "The second guide, from 0 to 1. The result has its extent.");
  VL_RANGED(inputRadius, Integer, 1, 100, 2, "Of the windows, in pixels of the subsampled map.");
  // With the defaults, a radius of 2 and a subsampling of 20, a window is 5 small pixels wide and
  // covers about 100 pixels of the map.
  VL_RANGED(inputSubsampling, Scalar, 1, 100, 20, "How many times smaller the map is while it is worked on.");
  VL_RANGED(inputNumIterations, Integer, 0, 200, 20, "The more, the further values spread within the guides' areas.");
  // The guided filter raises values below 1e-6 to that.
  VL_RANGED(inputEPS, Scalar, 0.0, 0.01, 0.0001, "Detail of the guides with less variance than this is smoothed over.");
  VL_RANGED(inputFGThresholdValue, Scalar, 0.0, 1.0, 0.9,
            "Of the solver's constraints, which this filter doesn't use.");
  VL_RANGED(inputBGThresholdValue, Scalar, 0.0, 1.0, 0.1,
            "Of the solver's constraints, which this filter doesn't use.");
  VL_RANGED(inputErosionKernelSize, Scalar, 0, 100, 1, "Of the solver's constraints, which this filter doesn't use.");
  VL_INPUT(BWNumber, inputUseDepthFilter, .type = Boolean, .def = 1, .about = "Whether the second guide counts.");

  Ref<VLImage> output() override {
    if (!inputImage) return VLImage::emptyImage();
    // The second guide is needed even if inputUseDepthFilter is off, because the result takes its
    // extent. With no rounds there would be no coefficients, and applying them would fail with
    // TooEarly.
    if (!inputPredicateImage || !inputMainImage || !countOf(inputNumIterations->doubleValue(), kMostRounds))
      return inputImage;
    // Further down, only widths decide whether it shrinks: against a second guide 1000 wide, a
    // photo 4000 wide is reduced, and one 800 wide keeps its size.
    Ref<VLImage> photo = inputMainImage;
    // Gives the guide the values of the photo's own colour space instead of the working space. A
    // photo without an RGB space is left as it is.
    if (const auto space = photo->colorSpace(); space && LXColorSpaceGetModel(space) == kLXColorSpaceModelRGB)
      photo = photo->imageByColorMatchingWorkingSpaceToColorSpace(space);
    // A photo with more pixels than the result would add no detail.
    if (const LXSize size = sizeOf(inputPredicateImage); photo->extent().width > size.width && hasFiniteArea(photo))
      photo = resizedTo(photo, size);
    return VLMattingRGBDProcessor::shared().applyToWholeMaps(inputPredicateImage->extent(),
                                                             {inputPredicateImage, photo, inputImage},
                                                             {{"inputRadius", inputRadius},
                                                              {"inputSubsampling", inputSubsampling},
                                                              {"inputEPS", inputEPS},
                                                              {"inputNumIterations", inputNumIterations},
                                                              {"fgThresholdValue", inputFGThresholdValue},
                                                              {"bgThresholdValue", inputBGThresholdValue},
                                                              {"erosionKernelSize", inputErosionKernelSize},
                                                              {"useDepthFilter", inputUseDepthFilter}});
  }
};

// Adds only a registration under its own name, and inherits the inputs and output().
class VLMattingSolver final : public VLMattingSolverInternal {
  VL_FILTER(VLMattingSolver, VLMattingSolverInternal, "12", "10.14",
            {ColorAdjustment, StillImage, BuiltIn, TavrinPrivate},
            "Refines a rough matte or disparity map so that it follows the edges of a photo and of a second guide.")
};

}  // namespace
