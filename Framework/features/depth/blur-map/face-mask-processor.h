#pragma once
#include "Velorin/VLImageProcessorKernel.h"

// VLFaceMaskCalculator and VLFaceMaskApply in one step, on a blur map of 8 bits and with a tuning of its own. The
// arguments are "face0CentreX", "face0LeftEyeX", "face0RightEyeX", "face0ChinX" and so on to "face3ChinY", from 0 to 1
// and from the lower left corner. A face that lacks one isn't there.
class VLFaceMaskKernel final : public VLImageProcessorKernel {
  VL_PROCESSOR(VLFaceMaskKernel)
  bool processWithInputs(const Inputs&, const Ref<BWDictionary>& arguments, const Ref<VLImageProcessorOutput>&,
                         Ref<BWError>*) const override;
  VLFormat formatForInputAtIndex(int, const Ref<BWDictionary>&) const override { return kVLFormatR8; }
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatR8; }
  bool synchronizeInputs() const override { return false; }
  bool allowPartialOutputRegion() const override { return false; }  // every pixel depends on the blur at the eyes
};
