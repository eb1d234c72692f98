// Runs one of the library's compute functions over whole images. Its textures are the inputs in their order and the
// output, its buffers the arguments of their names: data, numbers as floats, vectors as floats. A buffer "_regions"
// gets the rectangles of the output and of each input, four floats each.
#pragma once
#include "Basework/Array.h"
#include "Velorin/VLImageProcessorKernel.h"

class QRNLibrary;

class VLGenericQuarnProcessor : public VLImageProcessorKernel {
  VL_PROCESSOR(VLGenericQuarnProcessor)

  // What of each input a rectangle of the output needs, an entry for each input. A method is "identity", "halfOutput"
  // or "doubleOutput"; factors multiply the output's rectangle instead, and insets then take from it on all sides.
  // Another processor, if one is given, decides in place of them all.
  struct Regions {
    Ref<BWArray> methods, scaleFactors, insets;  // of texts, and of vectors of two
    const VLImageProcessorKernel* like;
  };
  // The empty image when no function is named.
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

// The same over single channels of half floats.
class VLGenericQuarnProcessorSingleChannel final : public VLGenericQuarnProcessor {
  VL_PROCESSOR(VLGenericQuarnProcessorSingleChannel)
  VLFormat formatForInputAtIndex(int, const Ref<BWDictionary>&) const override { return kVLFormatRh; }
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatRh; }
};
