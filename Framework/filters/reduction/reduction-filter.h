// Filters that make one pixel of a region, to be read back as numbers.
#pragma once
#include "filters/filter-kit.h"

class VLReductionFilter : public VLFilter {
  VL_FILTER(VLReductionFilter, VLFilter, "9", "10.5", {Reduction, Video, StillImage, HighDynamicRange, BuiltIn})
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputExtent);

  // The whole pixels of the region, moved to the origin. Nil when there are none, or no end of them.
  Ref<VLImage> offsetAndCrop() const;
};

// By a pyramid: each pass makes one pixel of a block, until one is left. Partial blocks lie at the far edges; there the
// kernels leave out what is past the bound. They take (sampler, bound, pass), the bound as a vec2 or as a float.
class VLAreaReductionFilter : public VLReductionFilter {
  VL_FILTER(VLAreaReductionFilter, VLReductionFilter)
  virtual const VL::GeneralKernel* _reduce4X4() const { return nullptr; }
  virtual const VL::GeneralKernel* _reduce2X2() const { return nullptr; }
  virtual const VL::GeneralKernel* _reduce1X4() const { return nullptr; }
  virtual const VL::GeneralKernel* _reduce4X1() const { return nullptr; }
  Ref<VLImage> output() override;
};
