// Filters that reduce a region to one pixel, which applications read back as numbers.
#pragma once
#include <span>

#include "filters/filter-kit.h"

// Returns the pixels that lie completely in the rectangle. Null if there are none, or infinitely many.
LXRect wholePixelsOf(const LXRect&);
// Returns the pixels that the image has in the rectangle. Null also for regions that are too large to be measured in
// reasonable time.
LXRect pixelsToSumUp(const Ref<VLImage>&, const Ref<VLVector>& rectangle);
// Returns a row at the origin. Pixel i is that of the clamped image i at this position; for an image of one pixel, that
// pixel.
Ref<VLImage> rowOfPixels(std::span<const Ref<VLImage>>);

// Applies a kernel for the one pixel at the origin. Cropped, because a kernel also has values outside its extent.
inline Ref<VLImage> onePixelOf(const VL::ColorKernel& kernel, const Arguments& arguments) {
  return kernelImage(kernel, LXRectInfinite, arguments)->imageByCroppingToRect({0, 0, 1, 1});
}
// Returns an infinite image of one pixel of a row.
inline Ref<VLImage> pixelOfRow(const Ref<VLImage>& row, double x) { return row->imageByClampingToRect({x, 0, 1, 1}); }

class VLReductionFilter : public VLFilter {
  VL_FILTER(VLReductionFilter, VLFilter, "9", "10.5", {Reduction, Video, StillImage, HighDynamicRange, BuiltIn},
            "What the filters that sum up a rectangle have in common.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputExtent);

  LXRect region() const;  // the pixels that the image has in "inputExtent"
  // Returns the pixels of region(), moved to the origin. Nil if there are none, or infinitely many.
  Ref<VLImage> offsetAndCrop() const;
};

// Reduces a region with a pyramid: each pass turns blocks into single pixels, until one is left. Blocks at the right
// and top edge may be incomplete: the kernels leave out what is beyond the bound. They take (sampler, bound, pass),
// with the bound as a vec2 or a float.
class VLAreaReductionFilter : public VLReductionFilter {
  VL_FILTER(VLAreaReductionFilter, VLReductionFilter,
            .about = "What the filters that sum up a rectangle in one pixel have in common.")
  virtual const VL::GeneralKernel* _reduce4X4() const { return nullptr; }
  virtual const VL::GeneralKernel* _reduce2X2() const { return nullptr; }
  virtual const VL::GeneralKernel* _reduce1X4() const { return nullptr; }
  virtual const VL::GeneralKernel* _reduce4X1() const { return nullptr; }
  Ref<VLImage> output() override;
};
