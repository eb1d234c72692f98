// The lens model as processors in place of kernels. The effect's own filters use neither of them.
#pragma once
#include "Velorin/VLImageProcessorKernel.h"

// Reads one component of a pixel. The point is relative to the first pixel in the input's memory. Returns 0 outside the
// region, and for formats other than Rf, R8, RGBAf, RGBAh, RGBA8 and BGRA8.
float sampleLinearWithOffset(VLImageProcessorInput&, LXPoint, int channel);

// The inputs are a shift map, and a pixel with its least and greatest shift. The result is a pixel with the least
// shift, the one in focus, the relative focal length, and the greatest shift. The arguments are "inputFocusRect" in
// pixels, and "inputTuningParameters".
class VLLensModelCalculatorCPU final : public VLImageProcessorKernel {
  VL_PROCESSOR(VLLensModelCalculatorCPU)
  bool processWithInputs(const Inputs&, const Ref<BWDictionary>& arguments, const Ref<VLImageProcessorOutput>&,
                         Ref<BWError>*) const override;
  LXRect roiForInput(int input, const Ref<BWDictionary>& arguments, const LXRect&) const override;
  VLFormat formatForInputAtIndex(int input, const Ref<BWDictionary>&) const override;
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatRGBAf; }
};

// Makes a blur map of "width" x "height" from the rectangle "focusRect" of a shift map. The lens is focused on
// "roi_left", "roi_top", "roi_width" and "roi_height", in fractions of that rectangle. Its f-number is "aperture".
// Missing arguments come from "inputTuningParameters".
class VLLensModelKernelQuarnProcessor final : public VLImageProcessorKernel {
  VL_PROCESSOR(VLLensModelKernelQuarnProcessor)
  bool processWithInputs(const Inputs&, const Ref<BWDictionary>& arguments, const Ref<VLImageProcessorOutput>&,
                         Ref<BWError>*) const override;
  LXRect roiForInput(int input, const Ref<BWDictionary>& arguments, const LXRect&) const override;
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatR8; }
  bool synchronizeInputs() const override { return false; }
  bool allowPartialOutputRegion() const override { return false; }
};
