#pragma once
#include "Neuralis/Model.h"
#include "Velorin/VLImageProcessorKernel.h"

// How an input or output of a model is laid out in an image. An array has its planes one below the other.
struct FeatureLayout {
  explicit FeatureLayout(const NQFeatureDescription&);
  LXRect extent() const { return {0, 0, size.width, size.height * channels}; }

  bool isImage;
  LXSize size;       // zero for an array that has no planes
  int channels = 1;  // the planes of an array; 1 for an image
};

// One prediction for a whole output. Its inputs are the model's, in their order.
class VLNeuralisProcessor final : public VLImageProcessorKernel {
  VL_PROCESSOR(VLNeuralisProcessor)
  Ref<VLImage> prediction(const Ref<NQModel>&, const std::vector<Ref<VLImage>>& inputs, size_t head, bool softmax,
                          std::string_view logName) const;

  LXRect roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect&) const override;
  VLFormat formatForInputAtIndex(int, const Ref<BWDictionary>& arguments) const override;
  VLFormat outputFormat(const Ref<BWDictionary>& arguments) const override;
  bool allowPartialOutputRegion() const override { return false; }
  std::string logDescription(const Ref<BWDictionary>& arguments) const override;
  bool processWithInputs(const Inputs&, const Ref<BWDictionary>& arguments, const Ref<VLImageProcessorOutput>&,
                         Ref<BWError>*) const override;
};
