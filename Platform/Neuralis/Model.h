// Trained models from ONNX files, for VLNeuralisModelFilter:
//
//   auto model = NQModel::modelWithContentsOfURL(BWURL::fileURLWithPath("style.onnx"), nullptr, &error);
//   auto styled = photo->imageByApplyingFilter("VLNeuralisModelFilter", {{"inputModel", model}});
//
// A feature is a picture if the file's metadata mark it as IMAGE. All others are multi-arrays. Of pictures, the
// metadata "Image.BitmapPixelFormat" tell the order of the channels (by default RGB), and "Image.NominalPixelRange"
// their range (by default 0 to 255).
//
// If a model turns one picture into another, the filter passes it colours in sRGB. All other models get the values of
// the working space, which is linear. Networks that were trained with sRGB, as most were, then need conversions:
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
  NQMultiArray::Shape shape;     // the only shape it accepts; for a picture it ends in channels, height and width
  uint32_t pixelFormatType = 0;  // for a picture: 'L008' if it is gray, otherwise 'BGRA'
};

// The model's features, in the order of its file.
struct NQModelDescription {
  std::vector<NQFeatureDescription> inputs, outputs;
};

struct NQPredictionOptions {
  // Buffers for output pictures, by the names of the outputs. The same formats are allowed as for inputs.
  Ref<BWDictionary> outputBackings;
};

// An option for models: width and height of inputs whose size the file leaves open. The default is 512. Other axes that
// are left open have size 1.
inline constexpr const char* kNQModelOptionImageSide = "NQModelOptionImageSide";

// Immutable, and can be used by several threads at once.
class NQModel final : public BWObject {
  BW_CLASS(NQModel)
  NQModel();
  // Runs the model once, to learn the sizes of its outputs. Returns nil if the file is damaged or has an operator that
  // isn't supported, and if the vision module can't be opened.
  static Ref<NQModel> modelWithContentsOfURL(const Ref<BWURL>&, const Ref<BWDictionary>& options = nullptr,
                                             Ref<BWError>* error = nullptr);
  const Ref<BWURL>& rootModelURL() const { return url_; }
  uint64_t digest() const { return digest_; }  // hash of the file's bytes and the options
  const NQModelDescription& modelDescription() const { return description_; }

  // Arrays must have the shape of their input, and pictures its size. Pictures may be 'BGRA' or 'L008', whatever format
  // the model has. Output arrays have doubles.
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
