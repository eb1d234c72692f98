// Converts linear colours to values with the sRGB curve, and back.
#include "filters/filter-kit.h"

namespace {

// The flag true selects encoding, which lifts dark and middle tones: linear 0.5 becomes about
// 0.735.
class VLLinearToSRGBToneCurve final : public VLFilter {
  VL_FILTER(VLLinearToSRGBToneCurve, VLFilter, "7", "10.10",
            {ColorAdjustment, Video, StillImage, Interlaced, NonSquarePixels, HighDynamicRange, BuiltIn},
            "Encodes linear light with the sRGB curve.")
  VL_INPUT(VLImage, inputImage);
  Ref<VLImage> output() override { return inputImage->_imageByApplyingSRGBCurve(true); }
};

// The opposite direction, chosen by false. VLToneCurve puts its kernel between these two filters,
// so a change to one of them has to be matched in the other.
class VLSRGBToneCurveToLinear final : public VLFilter {
  VL_FILTER(VLSRGBToneCurveToLinear, VLFilter, "7", "10.10",
            {ColorAdjustment, Video, StillImage, Interlaced, NonSquarePixels, HighDynamicRange, BuiltIn},
            "Decodes values on the sRGB curve to linear light.")
  VL_INPUT(VLImage, inputImage);
  Ref<VLImage> output() override { return inputImage->_imageByApplyingSRGBCurve(false); }
};

}  // namespace
