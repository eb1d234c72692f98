// Light as a logarithm, so that many stops fit into a file, and back.
#include "filters/color/known-headroom.h"
#include "filters/color/log-curve.vlkl.h"
#include "filters/filter-kit.h"

namespace {

#define VL_LOG_CURVE(Self, kernelName, headroom, sentence)                                                 \
  class Self final : public VLFilter {                                                                     \
    VL_FILTER(Self, VLFilter, "18", "15.0",                                                                \
              {ColorAdjustment, Video, Interlaced, HighDynamicRange, NonSquarePixels, StillImage, BuiltIn, \
               TavrinPrivate},                                                                             \
              sentence)                                                                                    \
    VL_INPUT(VLImage, inputImage);                                                                         \
    Ref<VLImage> output() override { return onStraightColorUpTo(headroom, inputImage, VL::kernelName); }   \
  };
VL_LOG_CURVE(VLLinearToTavrinLog, _linearToTavrinLog, 1,
             "Encodes linear light with the logarithmic curve of video cameras.")
VL_LOG_CURVE(VLTavrinLogToLinear, _tavrinLogToLinear, 0,
             "Decodes the logarithmic curve of video cameras to linear light.")

}  // namespace
