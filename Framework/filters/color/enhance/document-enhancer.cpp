// Cleans up the photograph of a page. It finds how the paper would look without what is on it, light and shadows
// included, and divides the photograph by that.
#include <cmath>

#include "filters/color/enhance/document-enhancer.vlkl.h"
#include "filters/color/enhance/small-copies.h"
#include "filters/color/known-headroom.h"

namespace {

// Returns the limits within which _DEcreateForegroundMask takes a pixel for paper. They get wider with the strength.
Ref<VLVector> paperLimits(double strength) {
  if (strength > 1) {
    const double t = strength - 1;
    return vec(0.25 - 0.25 * t, 3 + 9 * t, 0, 0.054 + 0.946 * t);
  }
  const double u = 1 - std::log2(1 + 10000 * strength) / std::log2(10001);
  return vec(0.25 + 6.75 * u, 3 - 3 * u, 0, 0.054 - 0.054 * u);
}

// Averages the pixels around that aren't transparent; transparent where there are hardly any.
Ref<VLImage> normalizedBlur(const Ref<VLImage>& image, double sigma) {
  const auto blurred = image->imageByApplyingGaussianBlurWithSigma(sigma);
  return kernelImage(VL::_DEnormalizeAlpha, blurred->extent(), {blurred})->imageByCroppingToRect(image->extent());
}

// Fills the transparent parts of an image with the nearest colours.
Ref<VLImage> spread(const Ref<VLImage>& image) {
  Ref<VLImage> all = VLImage::whiteImage();
  for (const double sigma : {200, 135, 45, 15}) all = normalizedBlur(image, sigma)->imageByCompositingOverImage(all);
  return all->imageByCroppingToRect(image->extent());
}

// Returns the blank paper, computed from a square copy of the page at the origin.
Ref<VLImage> paperOf(const Ref<VLImage>& page, double strength) {
  const LXRect all = page->extent();
  const auto brightest = halvings(page, truncated(0.75 * std::log2(all.width)), VL::_DEmax4);
  // Rounded to the working format, so that all renderers draw the same line between paper and print.
  const auto usual = meanOver(brightest, brightest->extent())->imageByInsertingIntermediate();
  const auto bare =
      kernelImage(VL::_DEcreateForegroundMask, all, {page, resample(brightest, all), usual, paperLimits(strength)});
  return spread(bare)
      ->imageByApplyingFilter("VLCheapBilateral", {{"inputSource", page},
                                                   {"inputSigmaSpace", std::max(1.0, 0.04 * M_SQRT2 * all.width)},
                                                   {"inputSigmaRange", 0.05}})
      ->imageByInsertingIntermediate();  // the result is read twice
}

// Returns the average of a measurement on a page, as an infinite image. Where `image`, from which the page was made, is
// transparent, there was nothing to measure. Without an image, all pixels count.
Ref<VLImage> meanOfPage(const Ref<VLImage>& measured, const LXRect& all, const Ref<VLImage>& image) {
  if (!image) return meanOver(measured, all);
  const auto seen = kernelImage(VL::_DEseen, all, {measured, fitted(image, all)});
  return kernelImage(VL::_DEofSeen, LXRectInfinite, {meanOver(seen, all)});
}

// Returns an infinite image that is above 0 for light writing on a dark ground, and below 0 for print on paper. It
// compares the writing with what is around it, since no lamp, shadow or reflection makes print lighter than its paper.
Ref<VLImage> lightWriting(const Ref<VLImage>& page, const Ref<VLImage>& image) {
  constexpr double kAround = 0.02;  // the blur's sigma, relative to the page's width
  const LXRect all = page->extent();
  const auto seen = page->_imageByApplyingSRGBCurve(true)->imageByClampingToExtent();
  return meanOfPage(kernelImage(VL::_DEwriting, LXRectInfinite,
                                {seen, seen->imageByApplyingGaussianBlurWithSigma(kAround * all.width)}),
                    all, image);
}

// Returns the share of the page that is light or colourful, as an infinite image.
Ref<VLImage> lightShare(const Ref<VLImage>& page, const Ref<VLImage>& image) {
  const LXRect all = page->extent();
  const auto range =
      kernelImage(VL::_CElumaToR, all, {page})
          ->imageByApplyingFilter("VLAreaMinMaxRed", {{kVLInputExtentKey, VLVector::vectorWithLXRect(all)}})
          ->imageByClampingToExtent();
  return meanOfPage(kernelImage(VL::_DEcomputeInversionMask, LXRectInfinite, {page, range, 3.0, 0.005}), all, image);
}

Ref<VLImage> controlled(const Ref<VLImage>& image, double saturation, double brightness, double contrast) {
  return image->imageByApplyingFilter(
      "VLColorControls",
      {{"inputSaturation", saturation}, {"inputBrightness", brightness}, {"inputContrast", contrast}});
}

// More contrast for light writing on a dark ground. That alone would blacken everything that is less than half as
// bright as white, even gray writing, so the dark tones keep most of their brightness.
Ref<VLImage> clearerDarkPage(const Ref<VLImage>& page) {
  constexpr double kStopsLost = 0.32;  // loses a fifth of the light
  return controlled(page, 0.7, 0, 1.5)
      ->imageByApplyingFilter(
          "VLMaximumCompositing",
          {{kVLInputBackgroundImageKey,
            controlled(page, 0.7, 0, 1)->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", -kStopsLost}})}});
}

// The first image if the measure exceeds the threshold, else the second. It is known only when the image is rendered.
Ref<VLImage> conditionallyFilteredMaxThreshold(const Ref<VLImage>& above, const Ref<VLImage>& otherwise,
                                               const Ref<VLImage>& measure, double threshold) {
  return kernelImage(VL::_DEconditionalFilter, LXRectUnion(above->extent(), otherwise->extent()),
                     {above, otherwise, measure, threshold});
}

Ref<VLImage> lumaSharpened(const Ref<VLImage>& image, double sigma) {
  const auto blurred = image->imageByApplyingGaussianBlurWithSigma(sigma);
  const auto lost = kernelImage(VL::_DE_sub, blurred->extent(), {image, blurred});
  return kernelImage(VL::_DE_scaleAdd, image->extent(), {image, lost, 0.15}, upToWhite());
}

LXRect smallCopyOf(const Ref<VLImage>& page) {
  const double side = std::min({page->extent().width, page->extent().height, 512.0});
  return {0, 0, side, side};
}

// Enhances an opaque page. `image` is the image from which the page was made, if that isn't opaque itself.
Ref<VLImage> enhancedPage(const Ref<VLImage>& page, float amount, const Ref<VLImage>& image = nullptr) {
  const LXRect all = page->extent();
  const auto small = fitted(page, smallCopyOf(page));
  const auto paper = paperOf(small, 0.8 * amount);
  const auto washed = kernelImage(VL::_DEWash, all, {page, fitted(paper, all)});

  // Used instead of `washed` for paper that is white already, and for dark pages.
  const auto plain = page->imageByApplyingFilter(
      "VLDesaturateShadows", {{"inputThreshold", 0.1}, {"inputSoftness", 1}, {"inputIntensity", 0.55}});
  const auto dimness = meanOfPage(kernelImage(VL::_DE_compinv, LXRectInfinite, {paper}), paper->extent(), image);
  const auto ifLight = conditionallyFilteredMaxThreshold(washed, controlled(plain, 1, 0, 1.03), dimness, 0.2);
  const auto unlessDark =
      conditionallyFilteredMaxThreshold(ifLight, clearerDarkPage(plain), lightShare(page, image), 0.25);
  constexpr double kSpots = 0.00002;  // smaller values come from reflections, not from writing
  const auto chosen = conditionallyFilteredMaxThreshold(unlessDark, ifLight, lightWriting(small, image), kSpots);

  const auto neutral =
      chosen->imageByApplyingFilter("VLDesaturateShadows", {{"inputThreshold", 0.1}, {"inputIntensity", 0.55}});
  return lumaSharpened(neutral, std::max(1.0, std::floor(0.004 * M_SQRT2 * small->extent().width)))
      ->imageByApplyingFilter("VLContrastEnhancer", {{"inputIntensity", 0.08}})
      ->imageByCroppingToRect(all);
}

// Enhances an opaque version of the page, in which transparent parts are filled with nearby colours. The result gets
// the alpha of the source again.
Ref<VLImage> enhancedDocument(const Ref<VLImage>& source, float amount) {
  if (!hasFiniteArea(source) || !(amount >= 0.0001)) return source;
  // The page is read several times, and a warp before it would be computed for each.
  const auto image = source->_imageByRenderingToIntermediate();
  if (image->isOpaque()) return enhancedPage(image, amount);
  const LXRect all = image->extent();
  const auto around = fitted(spread(fitted(image, smallCopyOf(image))), all);
  const auto page = kernelImage(VL::_DEfilled, LXRectInfinite, {image, around})->imageByCroppingToRect(all);
  return enhancedPage(page, amount, image)
      ->imageByApplyingFilter("VLSourceInCompositing", {{kVLInputBackgroundImageKey, image}});
}

class VLDocumentEnhancer final : public VLFilter {
  VL_FILTER(VLDocumentEnhancer, VLFilter, "13", "10.15", {ColorEffect, NonSquarePixels, StillImage, BuiltIn},
            "Makes the paper of a photographed page white and even, and its writing clear.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputAmount, .type = Scalar, .def = 1, .min = 0, .max = 10, .sliderMin = 0, .sliderMax = 2,
           .about = "The higher, the more of the page counts as paper.");

  Ref<VLImage> output() override { return enhancedDocument(inputImage, inputAmount->floatValue()); }
};

class VLPaperWash final : public VLFilter {
  VL_FILTER(VLPaperWash, VLFilter, .categories = {ColorEffect, NonSquarePixels, StillImage, BuiltIn, TavrinPrivate},
            .about = "Makes the paper of a photographed page white, and its colours paler or gray.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputSaturation, .type = Scalar, .def = 1, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1);
  VL_INPUT(BWNumber, inputGreyscale, .type = Boolean, .def = false, .min = false, .max = true);

  Ref<VLImage> output() override {
    Ref<VLImage> page = enhancedDocument(inputImage, 1);
    if (const double s = within(inputSaturation->floatValue(), 0, 1); s < 1)
      page = controlled(page, s, std::min(0.1, 1 - s), (1 - s) * 0.35 + 1);
    return inputGreyscale->boolValue() ? controlled(page, 0, 0.025, 1.1) : page;
  }
};

}  // namespace
