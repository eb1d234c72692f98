/*
 * Builds chains of filters and kernels that make a gradient map from a picture and then rescale
 * it, threshold it or limit it by direction. The functions return images; only
 * maxGradientMagnitude() renders, to bring a number back to the CPU. Both ways of normalizing rest
 * on reducedMagnitude().
 */
#include "enhance/perspective/gradient-map.h"

#include "enhance/perspective/estimate.h"
#include "enhance/perspective/gradient-map.vlkl.h"
#include "filters/filter-kit.h"

namespace VL::Perspective {
namespace {

template <class... A>
Ref<VLImage> applied(const ColorKernel& kernel, const Ref<VLImage>& image, const A&... others) {
  return kernelImage(kernel, image->extent(), {image, others...});
}

// The result is a single pixel at the origin.
Ref<VLImage> reducedMagnitude(const Ref<VLImage>& gradients, const char* filter) {
  return gradMagImage(gradients)->imageByApplyingFilter(
      filter, {{kVLInputExtentKey, VLVector::vectorWithLXRect(gradients->extent())}});
}

}  // namespace

Ref<VLImage> withShadowsEnhanced(const Ref<VLImage>& image) {
  const auto lifted = image->imageByApplyingFilter("VLColorControls", {{"inputBrightness", 0.5}, {"inputContrast", 2}});
  return image->imageByApplyingFilter("VLBlendWithMask", {{"inputBackgroundImage", lifted},
                                                          {"inputMaskImage", applied(_lumaRange, image, 0.05, 0.35)}});
}

Ref<VLImage> blurredWithinExtent(const Ref<VLImage>& image, double sigma) {
  // Clamping repeats the border pixels outwards, so that the blur doesn't mix in emptiness. It
  // also makes the extent infinite, hence the crop.
  return image->imageByClampingToExtent()->imageByApplyingGaussianBlurWithSigma(sigma)->imageByCroppingToRect(
      image->extent());
}

Ref<VLImage> gradientMapOf(const Ref<VLImage>& image) {
  constexpr double kFrame = 5;
  // A frame of 5 pixels is cut off and filled with black: of 100 × 80 pixels, 90 × 70 keep their
  // gradients. The black image has no bounds, so the last crop restores the extent.
  return image->imageByApplyingFilter("VLGaborGradients")
      ->imageByCroppingToRect(LXRectInset(image->extent(), kFrame, kFrame))
      ->imageByCompositingOverImage(VLImage::blackImage())
      ->imageByCroppingToRect(image->extent())
      ->imageByInsertingIntermediate(true);
}

Ref<VLImage> gradDirImage(const Ref<VLImage>& gradients) { return applied(_gradientDirection, gradients); }

Ref<VLImage> gradMagImage(const Ref<VLImage>& gradients) { return applied(_gradientMagnitude, gradients); }

float maxGradientMagnitude(const Ref<VLImage>& gradients, VLContext& context) {
  float strongest = 0;
  context.render(reducedMagnitude(gradients, "VLAreaMaximum"), &strongest, sizeof strongest, {0, 0, 1, 1},
                 ::kVLFormatRf, nullptr);
  return strongest;
}

Ref<VLImage> normalizedBy(const Ref<VLImage>& gradients, float strongest) {
  // A map without gradients gets the factor 0 instead of a division by zero.
  return applied(_gradientNormalizeV1, gradients, strongest > 0 ? 1 / strongest : 0);
}

Ref<VLImage> normalized(const Ref<VLImage>& gradients) {
  // Clamping spreads the single pixel over the plane, so that the kernel can read it at every
  // position.
  return applied(_gradientNormalizeV2, gradients,
                 reducedMagnitude(gradients, "VLAreaMinMaxRed")->imageByClampingToExtent());
}

Ref<VLImage> thresholded(const Ref<VLImage>& gradients, float gone, float whole) {
  return applied(_gradientThreshold, gradients, gone, whole);
}

Ref<VLImage> rangeLimited(const Ref<VLImage>& gradients, double rangeV, double rangeH) {
  constexpr double kFade = 3 * kDegree;
  // The limits are passed as tangents, horizontal first. For a rangeH of 20° the fade runs from
  // tan 17° ≈ 0.31 to tan 23° ≈ 0.42. Angles must stay below 87°, or the upper tangent turns
  // negative.
  return applied(_gradientRangeLimit, gradients, std::tan(rangeH - kFade), std::tan(rangeH + kFade),
                 std::tan(rangeV - kFade), std::tan(rangeV + kFade));
}

}  // namespace VL::Perspective
