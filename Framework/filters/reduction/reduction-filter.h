// Filters that make one pixel of a region, to be read back as numbers.
#pragma once
#include <span>

#include "filters/filter-kit.h"

// Those that lie in the rectangle with all of their area. Null when there are none, or no end of them.
LXRect wholePixelsOf(const LXRect&);
// Those that the image has in the rectangle. Null also for more than anybody would live to see summed up.
LXRect pixelsToSumUp(const Ref<VLImage>&, const Ref<VLVector>& rectangle);
// A row at the origin whose pixel i is what image i has there when it is clamped: all of it, for an image of one pixel.
Ref<VLImage> rowOfPixels(std::span<const Ref<VLImage>>);

// A kernel's result as the one pixel at the origin. A kernel alone would go on around its extent.
inline Ref<VLImage> onePixelOf(const VL::ColorKernel& kernel, const Arguments& arguments) {
  return kernelImage(kernel, LXRectInfinite, arguments)->imageByCroppingToRect({0, 0, 1, 1});
}
// One pixel of a row, everywhere.
inline Ref<VLImage> pixelOfRow(const Ref<VLImage>& row, double x) { return row->imageByClampingToRect({x, 0, 1, 1}); }

class VLReductionFilter : public VLFilter {
  VL_FILTER(VLReductionFilter, VLFilter, "9", "10.5", {Reduction, Video, StillImage, HighDynamicRange, BuiltIn},
            "What the filters that sum up a rectangle have in common.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputExtent);

  LXRect region() const;  // the whole pixels that the image has in "inputExtent"
  // The whole pixels of the region, moved to the origin. Nil when there are none, or no end of them.
  Ref<VLImage> offsetAndCrop() const;
};

// By a pyramid: each pass makes one pixel of a block, until one is left. Partial blocks lie at the far edges; there the
// kernels leave out what is past the bound. They take (sampler, bound, pass), the bound as a vec2 or as a float.
class VLAreaReductionFilter : public VLReductionFilter {
  VL_FILTER(VLAreaReductionFilter, VLReductionFilter,
            .about = "What the filters that sum up a rectangle in one pixel have in common.")
  virtual const VL::GeneralKernel* _reduce4X4() const { return nullptr; }
  virtual const VL::GeneralKernel* _reduce2X2() const { return nullptr; }
  virtual const VL::GeneralKernel* _reduce1X4() const { return nullptr; }
  virtual const VL::GeneralKernel* _reduce4X1() const { return nullptr; }
  Ref<VLImage> output() override;
};
