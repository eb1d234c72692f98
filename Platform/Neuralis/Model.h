// Trained models in ONNX files, as VLNeuralisModelFilter takes them:
//
//   auto model = NQModel::modelWithContentsOfURL(BWURL::fileURLWithPath("style.onnx"), nullptr, &error);
//   auto styled = photo->imageByApplyingFilter("VLNeuralisModelFilter", {{"inputModel", model}});
//
// A feature that the file denotes as IMAGE is a picture. Its metadata "Image.BitmapPixelFormat" give the order of the
// channels, RGB without, and "Image.NominalPixelRange" their range, 0 to 255 without. All others are multi-arrays.
//
// The filter gives pictures to a model that makes a picture of one in sRGB. In all other cases the values are those of
// the working space, linear light. Networks that have learnt sRGB, as most have, then need conversions:
//
//   photo->imageByColorMatchingWorkingSpaceToColorSpace(sRGB)
//       ->imageByApplyingFilter("VLNeuralisModelFilter", {{"inputModel", model}})
//       ->imageByColorMatchingColorSpaceToWorkingSpace(sRGB);
#pragma once
#include <memory>

#include "Basework/Error.h"
#include "Basework/URL.h"
#include "Neuralis/Features.h"

struct NQFeatureDescription {
  std::string name;
  NQFeatureType type = NQFeatureTypeInvalid;
  NQMultiArray::Shape shape;     // the only one that it takes; that of a picture ends in channels, height and width
  uint32_t pixelFormatType = 0;  // of a picture: 'L008' for gray, else 'BGRA'
};

// In the order of the file.
struct NQModelDescription {
  std::vector<NQFeatureDescription> inputs, outputs;
};

struct NQPredictionOptions {
  // Buffers into which pictures are written, by the outputs' names. They are taken as inputs are.
  Ref<BWDictionary> outputBackings;
};

// An option of models: the width and height of inputs whose file leaves them free; 512 without. Other free sizes are 1.
inline constexpr const char* kNQModelOptionImageSide = "NQModelOptionImageSide";

// A model never changes, and any number of threads may use it at once.
class NQModel final : public BWObject {
  BW_CLASS(NQModel)
  NQModel();
  // Runs the model once, to learn the sizes of its outputs. Nil for a file that is damaged or has an operator that
  // can't be run, and without the vision module.
  static Ref<NQModel> modelWithContentsOfURL(const Ref<BWURL>&, const Ref<BWDictionary>& options = nullptr,
                                             Ref<BWError>* error = nullptr);
  const Ref<BWURL>& rootModelURL() const { return url_; }
  uint64_t digest() const { return digest_; }  // of the file's bytes and the options
  const NQModelDescription& modelDescription() const { return description_; }

  // Arrays must have the shape of their input, and pictures its size. Pictures may be 'BGRA' or 'L008', whatever the
  // model's own format. Arrays come back as doubles.
  Ref<NQFeatureProvider> predictionFromFeatures(const Ref<NQFeatureProvider>&, const NQPredictionOptions& = {},
                                                Ref<BWError>* error = nullptr) const;

 protected:
  ~NQModel() override;

 private:
  struct Engine;
  std::unique_ptr<const Engine> engine_;
  Ref<BWURL> url_;
  uint64_t digest_ = 0;
  NQModelDescription description_;
};

inline constexpr const char* kNQErrorDomain = "NQErrorDomain";
enum : int64_t { kNQErrorMissingModule = 1, kNQErrorInvalidModel, kNQErrorPredictionFailed };
