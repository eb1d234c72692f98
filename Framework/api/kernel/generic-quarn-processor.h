// Runs one of the library's compute functions over whole images. The function's textures are the inputs, in their
// order, and the output. Its buffers are the arguments of the same names: data, or numbers and vectors as floats. A
// buffer "_regions" gets the rectangles of the output and of each input, four floats each.
#pragma once
#include "Basework/Array.h"
#include "Velorin/VLImageProcessorKernel.h"

class QRNLibrary;

class VLGenericQuarnProcessor : public VLImageProcessorKernel {
  VL_PROCESSOR(VLGenericQuarnProcessor)

  // The region of interest of each input: one entry per input in each array. A method is "identity", "halfOutput" or
  // "doubleOutput". Instead, scale factors can multiply the output's rectangle, which insets then shrink on all sides.
  // If `like` is given, that processor decides.
  struct Regions {
    Ref<BWArray> methods, scaleFactors, insets;  // `methods` has texts, the others vectors of two numbers
    const VLImageProcessorKernel* like;
  };
  // Runs the function `shader`. Returns the empty image if no function is named.
  Ref<VLImage> applyWithExtent(const LXRect& extent, std::string_view shader, const std::vector<Ref<VLImage>>& inputs,
                               const Ref<BWDictionary>& arguments = nullptr, const Regions& regions = {},
                               Ref<BWError>* error = nullptr) const;

  bool processWithInputs(const Inputs&, const Ref<BWDictionary>& arguments, const Ref<VLImageProcessorOutput>&,
                         Ref<BWError>*) const override;
  LXRect roiForInput(int input, const Ref<BWDictionary>& arguments, const LXRect& outputRect) const override;
  bool synchronizeInputs() const override { return false; }
  bool skipFormatChecks() const override { return true; }
  std::string logDescription(const Ref<BWDictionary>& arguments) const override;

 protected:
  virtual Ref<QRNLibrary> functions() const;  // "default", the compute functions of all filters
};

// A VLGenericQuarnProcessor for images with a single half-float channel.
class VLGenericQuarnProcessorSingleChannel final : public VLGenericQuarnProcessor {
  VL_PROCESSOR(VLGenericQuarnProcessorSingleChannel)
  VLFormat formatForInputAtIndex(int, const Ref<BWDictionary>&) const override { return kVLFormatRh; }
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatRh; }
};
