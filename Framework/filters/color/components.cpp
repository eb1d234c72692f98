// Small changes of the components of each pixel.
#include <algorithm>
#include <cmath>

#include "Velorin/image/full-alpha.h"
#include "filters/color/components.vlkl.h"
#include "filters/color/known-headroom.h"
#include "filters/filter-kit.h"

namespace {

class VLColorAbsoluteDifference final : public VLFilter {
  VL_FILTER(VLColorAbsoluteDifference, VLFilter, "14", "11.0",
            {ColorAdjustment, Video, Interlaced, NonSquarePixels, StillImage, HighDynamicRange, BuiltIn},
            "Shows by how much two pictures differ in each channel.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputImage2, .about = "The picture to compare with.");

  Ref<VLImage> output() override {
    // The difference is defined only where both pictures have pixels. If one spans 0 to 100 and
    // the other 60 to 160, the result spans 60 to 100, and pictures that don't touch give an empty
    // image.
    const LXRect shared = LXRectIntersection(inputImage->extent(), inputImage2->extent());
    if (!inputImage || !inputImage2 || LXRectIsEmpty(shared)) return VLImage::emptyImage();
    // Dividing alpha out first keeps a difference in opacity from passing for one in colour: 0.8
    // at half opacity is stored as 0.4, yet equals an opaque 0.8.
    return kernelImage(VL::_colorAbsDiff, shared,
                       {inputImage->imageByUnpremultiplyingAlpha(), inputImage2->imageByUnpremultiplyingAlpha()})
        ->imageByPremultiplyingAlpha();
  }
};

// Clamps the colours as they are without alpha, and multiplies the clamped alpha back in at the
// end. The bounds decide which kernel runs, how far the result extends and how bright it is said
// to be.
class VLColorClamp final : public VLFilter {
  VL_FILTER(VLColorClamp, VLFilter, "7", "10.9",
            {ColorAdjustment, Video, Interlaced, NonSquarePixels, StillImage, BuiltIn},
            "Keeps each channel between two bounds.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputMinComponents, .def = {0, 0, 0, 0}, .about = "The least red, green, blue and alpha.");
  VL_INPUT(VLVector, inputMaxComponents, .def = {1, 1, 1, 1}, .about = "The greatest red, green, blue and alpha.");

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    const VLVector &low = *inputMinComponents, &high = *inputMaxComponents;
    const bool shows = low.W() > 0;  // a minimum alpha above 0 also shows outside the image
    // _colorClampAP serves bounds that can't alter an alpha between 0 and 1, such as the defaults.
    // If the least alpha is above 0, even the empty surroundings become visible, so the result has
    // no edge. The headroom is the greatest colour bound, but at least 1: a red maximum of 2 gives
    // 2, and maxima of 0.5 give 1. The bound for alpha plays no part in it.
    return kernelImage(shows || high.W() < 1 ? VL::_colorClamp : VL::_colorClampAP,
                       shows ? LXRectInfinite : inputImage->extent(),
                       {inputImage->imageByUnpremultiplyingAlpha(), vec(low.X(), low.Y(), low.Z(), low.W()),
                        vec(high.X(), high.Y(), high.Z(), high.W())},
                       {{kVLImageContentHeadroom, std::max({high.X(), high.Y(), high.Z(), 1.0})}})
        ->imageByPremultiplyingAlpha();
  }
};

class VLColorThreshold final : public VLFilter {
  VL_FILTER(VLColorThreshold, VLFilter, "14", "11.0",
            {ColorAdjustment, Video, Interlaced, NonSquarePixels, StillImage, BuiltIn},
            "Makes each colour channel 1 from a threshold on, and 0 below it.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputThreshold, .type = Scalar, .def = 0.5, .sliderMin = 0, .sliderMax = 1);

  Ref<VLImage> output() override {
    if (LXRectIsEmpty(inputImage->extent())) return VLImage::emptyImage();
    // The 1 is the brightest value that can come out, however bright the input is. The threshold
    // is compared with straight colours, so the same colour passes or fails alike at any opacity
    // above 0.
    return onStraightColorUpTo(1, inputImage, VL::_colorThreshold, {inputThreshold->floatValue()});
  }
};

// Runs in three steps: histogramOf() counts the values of a reduced copy, _otsu turns the counts
// into a single pixel of thresholds, and _otsuThresh compares the full-size picture with that
// pixel. Whether the image is opaque selects the histogram and also the way bins are turned back
// into values. These two choices must stay in step.
class VLColorThresholdOtsu final : public VLFilter {
  VL_FILTER(
      VLColorThresholdOtsu, VLFilter, "14", "11.0",
      {ColorAdjustment, Video, Interlaced, NonSquarePixels, StillImage, BuiltIn},
      "Makes each colour component 0 or 1, at the threshold between these that parts the image's values best. That "
      "is one of 256 steps: stretch faint pictures first, with VLAreaMinMaxNormalize.")
  VL_INPUT(VLImage, inputImage);

  static constexpr int kBins = 256;
  static constexpr float kLongestSide = 1024;  // the longest side of the reduced copy whose pixels are counted

  // Transparent pixels aren't counted, but black ones are.
  static Ref<VLImage> histogramOf(const Ref<VLImage>& image) {
    const LXRect e = image->extent();
    // The copy is never enlarged: 4096 x 2048 is scaled by 0.25 to 1024 x 512, while 800 x 600
    // keeps its size.
    const double s = std::min(kLongestSide / float(std::max(e.width, e.height)), 1.0f);
    const LXAffineTransform scale = LXAffineTransformMakeScale(s, s);
    // Without the small inset, a side computed as 1024.0001 would be rounded out to 1025 and count
    // an extra line of pixels.
    const LXRect region = LXRectIntegral(LXRectInset(LXRectApplyAffineTransform(e, scale), 0.001, 0.001));
    // Clamping comes before scaling, so that the pixels at the border aren't mixed with the
    // transparency around the image, which would add values that the picture doesn't have.
    return image->imageByClampingToExtent()->imageByApplyingTransform(scale)->imageByApplyingFilter(
        image->isOpaque() ? "VLAreaHistogram" : "VLAreaAlphaWeightedHistogram",
        {{kVLInputExtentKey, VLVector::vectorWithLXRect(region)}, {"inputCount", kBins}});
  }
  Ref<VLImage> output() override {
    // An endless image has no longest side to scale by, and its values can't be counted.
    if (LXRectIsEmpty(inputImage->extent()) || isEndless(*this, inputImage)) return VLImage::emptyImage();
    // The one pixel of the result depends on every bin, so the full row is requested whatever
    // rectangle is asked for.
    const Region allBins = [](int, const LXRect&) { return LXRect{0, 0, kBins, 1}; };
    // The factor and the offset from a bin's number to its lowest value. The plain histogram rounds values to the
    // nearest bin, the alpha-weighted one rounds them down.
    const auto begin =
        inputImage->isOpaque() ? vec(1.0 / (kBins - 1), -0.5 / (kBins - 1)) : vec(1.0 / kBins, -0.01 / kBins);
    // For an opaque image, bin 128 begins at (128 - 0.5) / 255 = 0.5. For others it begins at (128
    // - 0.01) / 256, just under 0.5, so a value exactly on the edge of a bin lies above its
    // beginning.
    const auto thresholds = kernelImage(VL::_otsu, {0, 0, 1, 1}, allBins, {histogramOf(inputImage), kBins, begin});
    // The thresholds are a single pixel at the origin. Clamping spreads it without end, so it can
    // be read at any position of the picture.
    return onStraightColorUpTo(1, inputImage, VL::_otsuThresh, {thresholds->imageByClampingToExtent()});
  }
};

class VLColorPosterize final : public VLFilter {
  VL_FILTER(VLColorPosterize, VLFilter, "6", "10.4",
            {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, HighDynamicRange, BuiltIn},
            "Reduces each colour channel to a few levels.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputLevels, .type = Scalar, .def = 6, .min = 1, .sliderMin = 2, .sliderMax = 30, .identity = 300,
           .about = "The number of levels.");

  bool isIdentity() override { return inputLevels->doubleValue() >= 300; }
  Ref<VLImage> output() override {
    if (isIdentity()) return inputImage;
    // n levels have n - 1 steps between them: 6 levels give 5 steps of 0.2. Fractions are dropped,
    // so 2.5 levels count as 2.
    const float steps = std::floor(inputLevels->floatValue() - 1);
    // The kernel gets the number of steps and the size of one, here {5, 0.2} for the default.
    // Fewer than 2 levels leave no step, and the pair {0, 1} then avoids a division by 0.
    return onStraightColor(inputImage, VL::_colorPosterize, {steps > 0 ? vec(steps, 1 / steps) : vec(0, 1)});
  }
};

// Defines a filter that computes with premultiplied colours.
#define VL_COMPONENT_FILTER(Self, kernelName, headroom, sentence, ossa, ...)                                    \
  class Self final : public VLFilter {                                                                          \
    VL_FILTER(Self, VLFilter, "6", ossa,                                                                        \
              {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, __VA_OPT__(__VA_ARGS__, ) BuiltIn}, \
              sentence)                                                                                         \
    VL_INPUT(VLImage, inputImage);                                                                              \
    Ref<VLImage> output() override {                                                                            \
      if (!inputImage) return nullptr;                                                                          \
      return kernelImage(VL::kernelName, inputImage->extent(), {inputImage}, headroom);                         \
    }                                                                                                           \
  };
// These kernels get the pixels without alpha being divided out. Which channel is darkest or
// brightest stays the same, since alpha scales all three alike. The {} states no headroom for the
// result, whereas VLMaskToAlpha passes upToWhite(). It also names no extra category, in which case
// __VA_OPT__ drops the comma as well.
VL_COMPONENT_FILTER(VLMinimumComponent, _minimumComponent, {}, "Makes each pixel the gray of its darkest channel.",
                    "10.5", HighDynamicRange)
VL_COMPONENT_FILTER(VLMaximumComponent, _maximumComponent, {}, "Makes each pixel the gray of its brightest channel.",
                    "10.5", HighDynamicRange)
VL_COMPONENT_FILTER(VLMaskToAlpha, _maskToAlpha, upToWhite(), "Turns a gray mask into white of that opacity.", "10.4")

// Divides a sum of images by all of its alpha, which gives their mean. All other images use
// imageByUnpremultiplyingAlpha(), which keeps the colours of transparent pixels, but treats an alpha above 1 as 1.
Ref<VLImage> dividedByAlpha(const Ref<VLImage>& image) {
  if (!image || !mayExceedFullAlpha(image)) return image->imageByUnpremultiplyingAlpha();
  // Four opaque images added up have an alpha of 4. A channel that sums to 2 becomes 2 / 4 = 0.5,
  // the mean, whereas an alpha taken as 1 would leave it at 2.
  return kernelImage(VL::_dividedByAlpha, image->extent(), {image});
}

// The result argument is pasted into output(), so it is an expression that may name inputImage and
// is evaluated anew at every call.
#define VL_ALPHA_FILTER(Self, result, sentence)                                                                        \
  class Self final : public VLFilter {                                                                                 \
    VL_FILTER(Self, VLFilter,                                                                                          \
              .categories = {ColorAdjustment, Video, StillImage, Interlaced, NonSquarePixels, BuiltIn, TavrinPrivate}, \
              .about = sentence)                                                                                       \
    VL_INPUT(VLImage, inputImage);                                                                                     \
    Ref<VLImage> output() override { return result; }                                                                  \
  };
// VLUnpremultiply goes through dividedByAlpha(), so applied to a sum of images it yields their
// mean.
VL_ALPHA_FILTER(VLPremultiply, inputImage->imageByPremultiplyingAlpha(), "Multiplies the colours by alpha.")
VL_ALPHA_FILTER(VLUnpremultiply, dividedByAlpha(inputImage), "Divides the colours by alpha.")

}  // namespace
