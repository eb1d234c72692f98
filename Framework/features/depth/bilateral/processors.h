// The bilateral solver as a step of a recipe. The inputs are luma and chroma, the confidence and the disparity. The
// arguments are the numbers of VLFastBilateralSolver, within their ranges, and the rectangle of all images, "fullROI".
#pragma once
#include "Velorin/VLImageProcessorKernel.h"
#include "depth/bilateral/solver.h"

class FBSProcessor : public VLImageProcessorKernel {
 public:
  // Returns the disparity unchanged if the grid has too many vertices.
  bool processWithInputs(const Inputs&, const Ref<BWDictionary>& arguments, const Ref<VLImageProcessorOutput>&,
                         Ref<BWError>*) const final;
  LXRect roiForInput(int input, const Ref<BWDictionary>& arguments, const LXRect&) const final;
  VLFormat formatForInputAtIndex(int input, const Ref<BWDictionary>&) const final {
    return input == 0 ? kVLFormatBGRA8 : kVLFormatRh;
  }
  VLFormat outputFormat(const Ref<BWDictionary>&) const final { return kVLFormatRh; }
  bool allowPartialOutputRegion() const final { return false; }
  bool skipFormatChecks() const final { return true; }

 protected:
  struct Problem {
    const VLBilateralGridHash& grid;
    VLBilateralGridHash::Reference reference;
    BilateralSolver settings;
    const Inputs& inputs;
    VLImageProcessorOutput& output;
  };
  virtual bool solve(const Problem&, Ref<BWError>*) const = 0;
};

class FBSProcessorCPU final : public FBSProcessor {
  VL_PROCESSOR(FBSProcessorCPU)
  bool solve(const Problem&, Ref<BWError>*) const override;
};

class FBSProcessorGPU final : public FBSProcessor {
  VL_PROCESSOR(FBSProcessorGPU)
  bool solve(const Problem&, Ref<BWError>*) const override;
};
