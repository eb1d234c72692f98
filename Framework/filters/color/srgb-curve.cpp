// Between linear colours and those with the sRGB curve.
#include "filters/filter-kit.h"

namespace {

class VLLinearToSRGBToneCurve final : public VLFilter {
  VL_FILTER(VLLinearToSRGBToneCurve, VLFilter, "7", "10.10",
            {ColorAdjustment, Video, StillImage, Interlaced, NonSquarePixels, HighDynamicRange, BuiltIn})
  VL_INPUT(VLImage, inputImage);
  Ref<VLImage> output() override { return inputImage->_imageByApplyingSRGBCurve(true); }
};

class VLSRGBToneCurveToLinear final : public VLFilter {
  VL_FILTER(VLSRGBToneCurveToLinear, VLFilter, "7", "10.10",
            {ColorAdjustment, Video, StillImage, Interlaced, NonSquarePixels, HighDynamicRange, BuiltIn})
  VL_INPUT(VLImage, inputImage);
  Ref<VLImage> output() override { return inputImage->_imageByApplyingSRGBCurve(false); }
};

}  // namespace
