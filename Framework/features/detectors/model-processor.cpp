/*
 * Runs a trained model as a kernel of a render. prediction passes the model, the output's index
 * and the options as arguments, from which the other methods work out regions and formats.
 * processWithInputs then wraps the rendered inputs, predicts into the output's buffer, and writes
 * arrays out as stacked planes of half floats. FeatureLayout is the common measure: the images,
 * the regions and the written rows must all agree with it.
 */
#include "detectors/model-processor.h"

#include <algorithm>
#include <cmath>

#include "Pixway/Half.h"
#include "core/log.h"
#include "filters/processor-rows.h"

// Reads the shape from its end, so that a leading batch dimension doesn't matter: {1, 3, 480, 640}
// and {3, 480, 640} both give a size of 640 x 480 and 3 channels. With other than 2 to 4
// dimensions, size and channels keep their defaults.
FeatureLayout::FeatureLayout(const NQFeatureDescription& feature) : isImage(feature.type == NQFeatureTypeImage) {
  const NQMultiArray::Shape& shape = feature.shape;
  if (shape.size() < 2 || shape.size() > 4) return;
  size = {static_cast<double>(shape.back()), static_cast<double>(shape.end()[-2])};
  if (!isImage && shape.size() > 2) channels = static_cast<int>(shape.end()[-3]);
}

namespace {

const NQModelDescription& featuresIn(const BWDictionary& arguments) {
  return as<NQModel>(arguments["model"])->modelDescription();
}
// The index isn't checked here; VLNeuralisModelFilter::output compares it with the number of
// outputs before it asks for a prediction.
const NQFeatureDescription& headIn(const BWDictionary& arguments) {
  return featuresIn(arguments).outputs[arguments["headIndex"]->integerValue()];
}

// An array is rendered with one half-float channel per pixel, which is why its planes lie below
// each other instead of sharing pixels.
VLFormat formatOf(const NQFeatureDescription& feature) {
  return feature.type == NQFeatureTypeImage ? kVLFormatBGRA8 : kVLFormatRh;
}

// The model reads the render's own memory.
Ref<BWObject> valueOf(const VLImageProcessorInput& input, const NQFeatureDescription& feature) {
  if (feature.type == NQFeatureTypeImage) return input.pixelBuffer();
  return NQMultiArray::withPixelBuffer(input.pixelBuffer(), feature.shape);
}

// Replaces each column of `count` rows by its softmax. The largest value is subtracted first, so that no exponential
// overflows.
void softmax(float* rows, size_t count, size_t width) {
  for (float* column = rows; column < rows + width; column++) {
    float largest = -INFINITY;
    for (size_t k = 0; k < count; k++) largest = std::max(largest, column[k * width]);
    double sum = 0;
    // Stores the exponential and adds it up in one go. The largest value contributes exp(0) = 1,
    // so for finite values the divisor below is at least 1.
    for (size_t k = 0; k < count; k++) sum += column[k * width] = std::exp(column[k * width] - largest);
    for (size_t k = 0; k < count; k++) column[k * width] /= sum;
  }
}

// Writes the first array of a batch.
void writePlanes(const NQMultiArray& array, const FeatureLayout& layout, bool normalizes,
                 VLImageProcessorOutput& output) {
  const size_t width = array.rowLength(), height = static_cast<size_t>(layout.size.height), planes = layout.channels;
  auto* const pixels = static_cast<uint16_t*>(output.baseAddress());
  // The stride is given in bytes, and a half float takes 2.
  const size_t rowStride = output.bytesPerRow() / 2;
  std::vector<float> rows(planes * width);  // one row of each plane
  // Goes through the rows outside and the planes inside, because softmax needs the values of all
  // planes at the same place. It also reads row y of all planes before writing any of them, which
  // matters if the array lies in the output's own memory.
  for (size_t y = 0; y < height; y++) {
    // Rows count on through the planes: with a height of 480, row 10 of plane 2 is row 970. The
    // index stays below planes * height, so later arrays of a batch are never reached.
    for (size_t k = 0; k < planes; k++) array.getRow(k * height + y, &rows[k * width]);
    if (normalizes) softmax(rows.data(), planes, width);
    for (size_t k = 0; k < planes; k++)
      PixwayHalvesFromFloats(&rows[k * width], pixels + (k * height + y) * rowStride, width);
  }
}

}  // namespace

// The inputs must come in the order of the model's description and already have the size it asks
// for. Rows are flipped on the way in and again on the way out, since a model expects the top row
// first.
Ref<VLImage> VLNeuralisProcessor::prediction(const Ref<NQModel>& model, const std::vector<Ref<VLImage>>& inputs,
                                             size_t head, bool softmax, std::string_view logName) const {
  const auto& features = model->modelDescription();
  std::vector<Ref<VLImage>> seen;
  for (size_t i = 0; i < inputs.size(); i++)
    seen.push_back(withTopRowFirst(inputs[i], FeatureLayout(features.inputs[i]).extent()));
  const LXRect extent = FeatureLayout(features.outputs[head]).extent();
  return withTopRowFirst(
      applyWithExtent(extent, seen,
                      {{"model", model}, {"headIndex", head}, {"softmax", softmax}, {"logName", logName}}),
      extent);
}

// Asks for the whole input whatever part of the output is wanted, as a model can't run on a piece
// of it.
LXRect VLNeuralisProcessor::roiForInput(int input, const Ref<BWDictionary>& arguments, const LXRect&) const {
  return FeatureLayout(featuresIn(*arguments).inputs[input]).extent();
}

VLFormat VLNeuralisProcessor::formatForInputAtIndex(int input, const Ref<BWDictionary>& arguments) const {
  return formatOf(featuresIn(*arguments).inputs[input]);
}

VLFormat VLNeuralisProcessor::outputFormat(const Ref<BWDictionary>& arguments) const {
  return formatOf(headIn(*arguments));
}

std::string VLNeuralisProcessor::logDescription(const Ref<BWDictionary>& arguments) const {
  const std::string name = as<BWString>((*arguments)["logName"])->str();
  return name.empty() ? "VLNeuralisProcessor" : "VLNeuralisProcessor-" + name;
}

bool VLNeuralisProcessor::processWithInputs(const Inputs& inputs, const Ref<BWDictionary>& arguments,
                                            const Ref<VLImageProcessorOutput>& output, Ref<BWError>* error) const {
  const auto provider = make<NQFeatureProvider>();
  // The order of the kernel's inputs is that of the description, so a running index pairs them;
  // the model itself finds them by name.
  for (size_t i = 0; const NQFeatureDescription& feature : featuresIn(*arguments).inputs)
    provider->addObject(valueOf(*inputs[i++], feature), feature.name);

  const NQFeatureDescription& head = headIn(*arguments);
  const FeatureLayout layout(head);
  const auto backing = output->pixelBuffer();
  Ref<NQFeatureProvider> result;
  // The model fills a complete output, so the prediction runs only if the region covers all of it.
  // Otherwise `result` stays null and ends as a failure below.
  if (backing && output->region() == layout.extent())
    result = as<NQModel>((*arguments)["model"])
                 ->predictionFromFeatures(provider, {.outputBackings = {{head.name, backing}}}, error);
  if (!result) {
    vl_logger_api().log(BWLog::Error, "%{public}s prediction error",
                        "+[VLNeuralisProcessor processWithInputs:arguments:output:error:]");
    return false;
  }
  // An image needs no copy, as the model was given the output's buffer to write to. An array still
  // has to be normalised if asked, and laid out by the output's stride.
  if (!layout.isImage)
    writePlanes(*result->featureValueForName(head.name)->multiArrayValue(), layout,
                (*arguments)["softmax"]->boolValue(), *output);
  return true;
}
