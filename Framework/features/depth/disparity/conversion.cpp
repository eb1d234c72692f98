/*
 * Swaps depth and disparity with a single kernel. Both directions share the output() of the base
 * class, because a reciprocal undoes itself: 4 becomes 0.25, and 0.25 becomes 4 again.
 */
#include "depth/disparity/conversion.vlkl.h"
#include "filters/filter-kit.h"

namespace {

class VLDepthDisparityConverter : public VLFilter {
  VL_FILTER(VLDepthDisparityConverter, VLFilter, "11", "10.13", {ColorAdjustment, Video, StillImage, BuiltIn},
            "Takes the reciprocal of red, which turns a depth map into a disparity map and back.")
  VL_INPUT(VLImage, inputImage);

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    // The kernel's image has no bounds of its own, so the crop gives it those of the input.
    return kernelImage(VL::_convertDepthOrDisparity, LXRectInfinite, {inputImage})
        ->imageByCroppingToRect(inputImage->extent());
  }
};

class VLDepthToDisparity final : public VLDepthDisparityConverter {
  VL_FILTER(VLDepthToDisparity, VLDepthDisparityConverter, "11", "10.13", {ColorAdjustment, Video, StillImage, BuiltIn},
            "Turns distances into disparities, their reciprocals.")
};

class VLDisparityToDepth final : public VLDepthDisparityConverter {
  VL_FILTER(VLDisparityToDepth, VLDepthDisparityConverter, "11", "10.13", {ColorAdjustment, Video, StillImage, BuiltIn},
            "Turns disparities into distances, their reciprocals.")
};

}  // namespace
