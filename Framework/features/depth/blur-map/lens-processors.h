// The lens model without kernels. The filters use neither of the two.
#pragma once
#include "Velorin/VLImageProcessorKernel.h"

// One component of the pixel at a point that counts from the first pixel in the input's memory. 0 outside of the
// region, and for formats that aren't red alone or four components of bytes, halves or floats.
float sampleLinearWithOffset(VLImageProcessorInput&, LXPoint, int channel);

// From a shift map and a pixel of its least and greatest shift to a pixel of the least, the one in focus, the relative
// focal length and the greatest. Arguments: "inputFocusRect" in pixels, and "inputTuningParameters".
class VLLensModelCalculatorCPU final : public VLImageProcessorKernel {
  VL_PROCESSOR(VLLensModelCalculatorCPU)
  bool processWithInputs(const Inputs&, const Ref<BWDictionary>& arguments, const Ref<VLImageProcessorOutput>&,
                         Ref<BWError>*) const override;
  LXRect roiForInput(int input, const Ref<BWDictionary>& arguments, const LXRect&) const override;
  VLFormat formatForInputAtIndex(int input, const Ref<BWDictionary>&) const override;
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatRGBAf; }
};

// From the rectangle "focusRect" of a shift map to a blur map of "width" x "height". The lens is focused on "roi_left",
// "roi_top", "roi_width" and "roi_height", in fractions of that rectangle, and opened to "aperture". What is missing
// comes from "inputTuningParameters".
class VLLensModelKernelQuarnProcessor final : public VLImageProcessorKernel {
  VL_PROCESSOR(VLLensModelKernelQuarnProcessor)
  bool processWithInputs(const Inputs&, const Ref<BWDictionary>& arguments, const Ref<VLImageProcessorOutput>&,
                         Ref<BWError>*) const override;
  LXRect roiForInput(int input, const Ref<BWDictionary>& arguments, const LXRect&) const override;
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatR8; }
  bool synchronizeInputs() const override { return false; }
  bool allowPartialOutputRegion() const override { return false; }
};
