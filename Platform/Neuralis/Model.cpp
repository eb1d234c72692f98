/*
 * Loads a model from a file and runs it on named features. Loading reads the file, gets the
 * engines from the vision module, and describes the inputs and outputs in the engine's order, so
 * that one index serves both lists later. A prediction turns each input into a plain vector of
 * floats, runs the engine, and turns the results into arrays or pictures. Helpers report trouble
 * by throwing, and the two public functions turn that into a BWError and nil.
 */
#include "Neuralis/Model.h"

#include <xxhash.h>

#include <algorithm>
#include <stdexcept>

#include "Basework/Data.h"
#include "Neuralis/Pictures.h"
#include "Sightline/Engines.h"
#include "Work/DefaultFPEnvironment.h"

BW_CLASS_IMPLEMENT(NQModel, BWObject)

struct NQModel::Engine {
  // The coding reads the metadata through the member, as the parameter has been moved from by
  // then. So model must stay declared before coding.
  explicit Engine(std::unique_ptr<const vision::Model> loaded) : model(std::move(loaded)), coding(*model) {}
  const std::unique_ptr<const vision::Model> model;
  const neuralis::PictureCoding coding;
};

NQModel::NQModel() = default;
NQModel::~NQModel() = default;

static NQFeatureDescription descriptionOf(const vision::ModelFeature& feature) {
  const NQMultiArray::Shape shape(feature.shape.begin(), feature.shape.end());
  if (!feature.isImage) return {feature.name, NQFeatureTypeMultiArray, shape};
  // After this check the shape has two to four axes, so with more than two, the third from the end
  // exists and is the number of channels. {1, 3, 224, 224} becomes 'BGRA', and {224, 224} becomes
  // 'L008'.
  if (!neuralis::isPictureShape(feature.shape))
    throw std::runtime_error("'" + feature.name + "' is no single picture in 1, 3 or 4 planes.");
  return {feature.name, NQFeatureTypeImage, shape,
          static_cast<uint32_t>(shape.size() == 2 || shape.end()[-3] == 1 ? 'L008' : 'BGRA')};
}

static int imageSideIn(const BWDictionary& options) {
  const auto side = options[kNQModelOptionImageSide];
  // Checked as 64 bits, before intValue() narrows the number.
  if (side && (side->integerValue() < 1 || side->integerValue() > int64_t{kPlexaMaximumWidth}))
    throw std::runtime_error(bwFormat("No picture has a side of %@.", side));
  return side ? side->intValue() : 512;
}

Ref<NQModel> NQModel::modelWithContentsOfURL(const Ref<BWURL>& url, const Ref<BWDictionary>& options,
                                             Ref<BWError>* error) try {
  if (!url->isFileURL()) throw std::runtime_error("Models are read from files.");
  const auto file = BWData::withContentsOfFile(url->path(), BWData::Reading::Copied, error);
  if (!file) return nullptr;
  Ref<BWError> cause;
  // A module that can't be opened gets an error code of its own, so that callers can tell it from
  // a bad model.
  const vision::Module* engines = sightline::engines(&cause);
  if (!engines) {
    BWError::set(error, kNQErrorDomain, kNQErrorMissingModule, cause->localizedDescription());
    return nullptr;
  }

  const work::DefaultFPEnvironment fpEnvironment;
  const int side = imageSideIn(*options);
  auto model = make<NQModel>();
  model->url_ = url;
  // The side is the seed because it can change the shapes: one file loaded with sides 256 and 512
  // is two different models.
  model->digest_ = XXH3_64bits_withSeed(file->bytes(), file->length(), side);
  model->engine_ = std::make_unique<Engine>(engines->loadModel(*file, side));
  for (const auto& input : model->engine_->model->inputs) model->description_.inputs.push_back(descriptionOf(input));
  for (const auto& output : model->engine_->model->outputs)
    model->description_.outputs.push_back(descriptionOf(output));
  return model;
} catch (const std::exception& failure) {
  BWError::set(error, kNQErrorDomain, kNQErrorInvalidModel, failure.what());
  return nullptr;
}

static std::vector<float> valuesOf(const NQMultiArray& array, const NQFeatureDescription& input) {
  // Equal counts aren't enough: an array of {3, 224, 224} is refused for an input of {1, 3, 224,
  // 224}.
  if (array.shape() != input.shape) throw std::runtime_error("'" + input.name + "' needs an array of its own shape.");
  const size_t rows = array.rowCount(), length = array.rowLength();
  std::vector<float> values(rows * length);
  // Reading by rows leaves out any padding, so the values lie closely packed.
  for (size_t row = 0; row < rows; row++) array.getRow(row, &values[row * length]);
  return values;
}

static Ref<NQMultiArray> arrayOf(const std::vector<float>& values, const NQMultiArray::Shape& shape) {
  // A single number has a shape without axes, which withShape refuses, so it becomes an array of
  // one element. The copy below can ignore strides, since withShape packs its rows.
  const auto array =
      NQMultiArray::withShape(shape.empty() ? NQMultiArray::Shape{1} : shape, NQMultiArrayDataTypeDouble);
  if (!array) throw std::bad_alloc();
  std::ranges::copy(values, static_cast<double*>(array->dataPointer()));
  return array;
}

Ref<NQFeatureProvider> NQModel::predictionFromFeatures(const Ref<NQFeatureProvider>& features,
                                                       const NQPredictionOptions& options, Ref<BWError>* error) const
    try {
  if (!engine_) throw std::runtime_error("There is no model.");
  const vision::Model& model = *engine_->model;
  vision::Model::Values inputs;
  // The engine takes its inputs by position, so they are gathered in the model's order, whatever
  // the order in the provider.
  for (size_t i = 0; i < model.inputs.size(); i++) {
    const auto value = features->featureValueForName(model.inputs[i].name);
    inputs.push_back(model.inputs[i].isImage
                         ? neuralis::planesOf(value->imageBufferValue(), model.inputs[i], engine_->coding)
                         : valuesOf(*value->multiArrayValue(), description_.inputs[i]));
  }

  const work::DefaultFPEnvironment fpEnvironment;
  const vision::Model::Values outputs = model.run(inputs);
  auto prediction = make<NQFeatureProvider>();
  for (size_t i = 0; i < outputs.size(); i++) {
    const auto& [name, type, shape, format] = description_.outputs[i];
    if (type == NQFeatureTypeMultiArray) {
      prediction->addObject(arrayOf(outputs[i], shape), name);
      continue;
    }
    // A backing that is absent or no pixel buffer is replaced by a new buffer. One that is given
    // is written in place and is also the object in the result; writePlanes throws if its size or
    // format doesn't fit.
    auto pixels = as<DQPixelBuffer>((*options.outputBackings)[name]);
    if (!pixels) pixels = DQPixelBufferCreate(shape.back(), shape.end()[-2], format);
    neuralis::writePlanes(outputs[i], model.outputs[i], engine_->coding, pixels);
    prediction->addObject(pixels, name);
  }
  return prediction;
} catch (const std::exception& failure) {
  BWError::set(error, kNQErrorDomain, kNQErrorPredictionFailed, failure.what());
  return nullptr;
}
