// Encodes light as logarithms, so that many stops fit into a file, and decodes them.
#include "Lattix/Color/FilmLight.h"
#include "filters/color/known-headroom.h"
#include "filters/color/log-curve.vlkl.h"
#include "filters/filter-kit.h"

namespace {

// Wraps two opposite kernels, one from linear light to logarithms and one back, as two filters
// made by the same macro. The encoded image is declared to be no brighter than white, which loses
// the peak of the light it came from. The decoder therefore has to declare a peak anew.
Ref<VLImage> encoded(const Ref<VLImage>& light) { return onStraightColorUpTo(1, light, VL::_linearToTavrinLog); }
// Logarithms don't tell the peak. That of HDR video is the usual one again.
Ref<VLImage> decoded(const Ref<VLImage>& logarithms) {
  // The quotient states the peak as a multiple of white. It is the same for each image, whatever
  // its pixels hold.
  return onStraightColor(logarithms, VL::_tavrinLogToLinear)->_imageWithLightUpTo(kLXHLGPeak / kLXFilmWhite);
}

// The second argument is the name of a function above that takes the image; it is not called when
// the input is missing.
#define VL_LOG_CURVE(Self, result, sentence)                                                               \
  class Self final : public VLFilter {                                                                     \
    VL_FILTER(Self, VLFilter, "18", "15.0",                                                                \
              {ColorAdjustment, Video, Interlaced, HighDynamicRange, NonSquarePixels, StillImage, BuiltIn, \
               TavrinPrivate},                                                                             \
              sentence)                                                                                    \
    VL_INPUT(VLImage, inputImage);                                                                         \
    Ref<VLImage> output() override { return inputImage ? result(inputImage) : nullptr; }                   \
  };
VL_LOG_CURVE(VLLinearToTavrinLog, encoded, "Encodes linear light with the logarithmic curve of video cameras.")
VL_LOG_CURVE(VLTavrinLogToLinear, decoded, "Decodes the logarithmic curve of video cameras to linear light.")

}  // namespace
