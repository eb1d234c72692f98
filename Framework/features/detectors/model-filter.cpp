// A client's trained model as a step of a recipe.
#include "core/log.h"
#include "detectors/model-processor.h"
#include "detectors/working-image.h"
#include "filters/filter-kit.h"

namespace {

// Arrays need 3 or 4 dimensions: {3, 224, 224} and {1, 3, 224, 224} pass with 3 channels, while
// {2, 224, 224} and a plain {224, 224} don't. Images skip the test of dimensions.
bool hasChannelsOfAColor(const NQFeatureDescription& input) {
  const FeatureLayout layout(input);
  if (!layout.isImage && input.shape.size() != 3 && input.shape.size() != 4) return false;
  return layout.channels == 1 || layout.channels == 3 || layout.channels == 4;
}

// Converts an image to the size, colour space and layout of a model's input. Nil if the image is empty or infinite, or
// the input takes a batch of several images.
Ref<VLImage> laidOut(Ref<VLImage> image, const NQFeatureDescription& input, const Ref<LXColorSpace>& space) {
  if (!hasFiniteArea(image) || (input.shape.size() == 4 && input.shape[0] != 1)) return nullptr;
  const FeatureLayout layout(input);
  // The origin counts, too: an image of the right size that lies elsewhere is still passed on to
  // be laid out from (0, 0).
  if (image->extent() != LXRect{0, 0, layout.size.width, layout.size.height}) image = stretchedTo(image, layout.size);
  if (space) image = image->imageByColorMatchingWorkingSpaceToColorSpace(space);
  // Splitting into planes has to be last. Afterwards a pixel holds a single channel, and neither
  // colour matching nor scaling would work on whole colours.
  return layout.channels > 1 ? image->imageByApplyingFilter(bwFormat("VLInterleavedToPlanar%d", layout.channels))
                             : image;
}

// Checks the model's description first, then lays out the images in the order of the model's
// inputs, has the shared VLNeuralisProcessor predict, and turns the planes back into colours.
// Problems found on the way give a null image; only those of the description are logged.
class VLNeuralisModelFilter final : public VLFilter {
  VL_FILTER(
      VLNeuralisModelFilter, VLFilter, "12", "10.14", {StillImage, BuiltIn, Stylize},
      "Runs a trained model on pictures, stretched to its size, and makes a picture of one of its outputs. Arrays hold "
      "linear light: convert to sRGB before, and back after, for networks that have learnt that.")
  VL_INPUT(VLImage, inputImage, .orClass = "BWDictionary",
           .about = "One image, or a dictionary of images by the names of the model's inputs.");
  VL_INPUT(NQModel, inputModel);
  VL_INPUT(BWNumber, inputHeadIndex, .type = Integer, .def = 0, .min = 0, .max = 10,
           .about = "Which output. An array of 3 or 4 planes becomes colours; other planes lie one below the other.");
  VL_INPUT(BWNumber, inputSoftmaxNormalization, .type = Boolean, .def = false, .min = false, .max = true,
           .about = "Turns the planes of an array into shares that add up to 1.");

  // The log name is reached by key alone and isn't declared as an input. Other unknown keys go on
  // to the base class.
  void setValueForUndefinedKey(Any value, std::string_view key) override {
    if (key != kLogNameKey) return VLFilter::setValueForUndefinedKey(std::move(value), key);
    logName_ = as<BWString>(value);
  }
  Ref<BWObject> valueForUndefinedKey(std::string_view key) const override {
    return key == kLogNameKey ? logName_ : VLFilter::valueForUndefinedKey(key);
  }
  // logName_ is a plain member rather than a declared input, so it is handed to the copy
  // explicitly.
  Ref<BWObject> copy() const override {
    const auto other = VLFilter::copy();
    other->setValue(logName_, kLogNameKey);
    return other;
  }

  Ref<VLImage> output() override {
    const auto& [inputs, outputs] = inputModel->modelDescription();
    // As an unsigned number, a negative index becomes huge (-1 turns into 2^64 - 1), so the single
    // comparison with the number of outputs rejects it as well.
    const auto head = static_cast<uint64_t>(inputHeadIndex->integerValue());
    std::string fault = faultOf(inputs);
    if (fault.empty() && head >= outputs.size())
      fault = "Only supports NQModels with output that is NQFeatureTypeMultiArray or NQFeatureTypeImage.";
    if (!fault.empty()) {
      vl_logger_filter().log(BWLog::Error, "%{public}s: %{public}s", isa().name, fault);
      return nullptr;
    }

    // Models that make one image of another get sRGB values, as files have them. All others get values of the working
    // space.
    const FeatureLayout layout(outputs[head]);
    // The output must be an image and the only input an image, too. Such a model gets sRGB in
    // laidOut, and its result is converted back at the end; the two conversions must stay paired.
    const bool isImageModel = layout.isImage && inputs.size() == 1 && inputs[0].type == NQFeatureTypeImage;
    const auto space = isImageModel ? LXColorSpaceCreateWithName(kLXColorSpaceSRGB) : nullptr;
    std::vector<Ref<VLImage>> images;
    // The position in `images` must match that in the model's inputs, because the processor pairs
    // them by index. One image that can't be laid out ends the whole prediction.
    for (const NQFeatureDescription& input : inputs)
      if (!images.emplace_back(laidOut(imageFor(input), input, space))) return nullptr;
    // FeatureLayout sets no size for an output with fewer than 2 or more than 4 dimensions.
    if (LXRectIsEmpty(layout.extent())) return nullptr;

    auto result = VLNeuralisProcessor::shared().prediction(inputModel, images, head,
                                                           inputSoftmaxNormalization->boolValue(), logName_->str());
    // Only 3 or 4 planes can be read as colours. An output of, say, 21 planes stays a tall picture
    // with the planes stacked.
    if (layout.channels == 3 || layout.channels == 4)
      result = result->imageByApplyingFilter(bwFormat("VLPlanarToInterleaved%d", layout.channels));
    return space ? result->imageByColorMatchingColorSpaceToWorkingSpace(space) : result;
  }

 private:
  Ref<BWDictionary> namedImages() const { return as<BWDictionary>(inputImage.object()); }
  Ref<VLImage> imageFor(const NQFeatureDescription& input) const {
    // A single image serves the model's only input whatever its name; otherwise the dictionary is
    // searched by the input's name.
    return inputImage ? Ref<VLImage>(inputImage.get()) : as<VLImage>((*namedImages())[input.name]);
  }

  // Returns why the model's inputs can't be fed; empty if they can.
  std::string faultOf(const std::vector<NQFeatureDescription>& inputs) const {
    // A single image counts as one. This must be checked before the loop, which looks up names
    // only for models with several inputs.
    if ((inputImage ? 1 : namedImages()->count()) != inputs.size())
      return "Number of input VLImages does not match the inputModel input count.";
    for (const NQFeatureDescription& input : inputs) {
      if (!hasChannelsOfAColor(input)) return "Only supports NQModels with inputs that are 1, 3, or 4 channels.";
      // Comparing with the first input is enough to show that all types are equal.
      if (input.type != inputs[0].type) return "Only supports NQModels where all inputs have the same NQFeatureType.";
      if (inputs.size() > 1 && !(*namedImages())[input.name])
        return bwFormat("The input VLImage for %s was not provided.", input.name);
    }
    return {};
  }

  static constexpr std::string_view kLogNameKey = "_logName";  // tells this use of a model from others in logs
  Ref<BWString> logName_;
};

}  // namespace
