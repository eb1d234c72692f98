/*
 * Builds the masks of the two-image repair by chaining kernels and filters on images. The radial
 * functions generate masks of infinite extent from a center, while most pixelwise ones go through
 * applied, which crops to the inputs and hands on a missing image as null. The averaging functions
 * feed chromaExclusion, which compares the colors inside and outside a mask. Morphology and blurs
 * at the end clean, grow and soften masks, and need an image that isn't null.
 */
#include "redeye/masks/mask-graph.h"

#include <cmath>

#include "filters/filter-kit.h"
#include "redeye/masks/mask-graph.vlkl.h"

namespace VL::RedEye {
namespace {

// Applies a kernel to the union of its images' extents. It is cropped to that, as most of these kernels turn
// transparent pixels into visible ones.
ImageRef applied(const ColorKernel& kernel, std::initializer_list<ImageRef> images,
                 std::initializer_list<float> numbers = {}) {
  // The null rect leaves a union unchanged; starting from a zero rect would pull the origin into
  // the extent.
  LXRect extent = LXRectNull;
  Arguments arguments;
  for (const ImageRef& image : images) {
    // One missing image makes the result null, so calls can be nested and the outcome tested once.
    if (!image) return nullptr;
    extent = LXRectUnion(extent, image->extent());
    arguments.push_back(image);
  }
  // Kernels receive their images first and then the numbers, in the order of the lists.
  arguments.insert(arguments.end(), numbers.begin(), numbers.end());
  return kernelImage(kernel, LXRectInfinite, arguments)->imageByCroppingToRect(extent);
}

// The center is a point or an image, and the caller must choose a kernel that takes that kind. The
// result isn't cropped.
ImageRef puncture(const ColorKernel& kernel, const Any& center, const LXRect& rect, float radius, float falloff,
                  bool circular) {
  if (!center) return nullptr;
  // For a rect of 40 × 20, the kernel gets 1/1600 and 1/400, or 1/400 twice if circular. These are
  // whole sides, not half ones, while the radius is halved.
  const double shorter = std::min(rect.width, rect.height);
  const double w = circular ? shorter : rect.width, h = circular ? shorter : rect.height;
  return kernelImage(kernel, LXRectInfinite, {center, radius / 2, falloff, vec(reciprocal(w * w), reciprocal(h * h))});
}

// The second filter undoes the change of size that the first made to larger shapes; details that
// the first wiped out don't return. Cropping keeps the extent of the input.
ImageRef thereAndBack(const ImageRef& image, const char* first, const char* second, float radius) {
  return withRadius(withRadius(image, first, radius), second, radius)->imageByCroppingToRect(image->extent());
}

}  // namespace

// The center is an image here, which takes other kernels than the vector of RRradialMask. A
// falloff of 1 or more selects the hard variant.
ImageRef RRradialCentroidMask(const ImageRef& center, const LXRect& rect, float radius, float falloff, bool circular) {
  return puncture(falloff >= 1 ? _drr_puncturec2_hard : _drr_puncturec2, center, rect, radius, falloff, circular);
}

// Without a center this uses the middle of the rect, rounded to whole numbers, rather than
// returning null: a middle of 22.5 becomes 23.
ImageRef RRradialMask(const Ref<VLVector>& center, const LXRect& rect, float radius, float falloff, bool circular) {
  return puncture(
      falloff >= 1 ? _drr_puncture2_hard : _drr_puncture2,
      center ? vec(center->X(), center->Y()) : vec(std::round(LXRectGetMidX(rect)), std::round(LXRectGetMidY(rect))),
      rect, radius, falloff, circular);
}

// The squares and the reciprocal are worked out once here instead of at each pixel.
ImageRef RRradialCenterMask(const ImageRef& center, float size, float radius, float hardness) {
  if (!center) return nullptr;
  return kernelImage(_drr_rcsoft, LXRectInfinite, {center, radius * radius, hardness, reciprocal(size * size)});
}

// The axis gives just a direction, and its length is divided out: (3, 4) becomes (0.6, 0.8), with
// (-0.8, 0.6) across it. Both extents are relative to the rect's diagonal, so for 30 × 40 an
// `along` of 0.5 means 25.
ImageRef RRradialEllipticalMask(const LXRect& rect, const Ref<VLVector>& axis, const Any& center, float along,
                                float across, float hardness, float plateau) {
  const double length = std::hypot(axis->X(), axis->Y());
  // Written as a negation so that NaN also ends here. An axis without direction gives an empty
  // image, whereas a center of the wrong kind gives null.
  if (!(length >= 1e-6)) return VLImage::emptyImage();
  const Ref<VLVector> point = as<VLVector>(center);
  if (!point && !as<VLImage>(center)) return nullptr;
  const double x = axis->X() / length, y = axis->Y() / length, diagonal = std::hypot(rect.width, rect.height);
  return kernelImage(point ? _drr_mmv : _drr_mmi, LXRectInfinite,
                     {point ? Any(vec(point->X(), point->Y())) : center, vec(x, y), vec(-y, x), 0.5, hardness,
                      reciprocal(diagonal * across), reciprocal(diagonal * along), plateau});
}

ImageRef RRmaximumRh(const ImageRef& a, const ImageRef& b) { return applied(_drr_maximumRh, {a, b}); }
ImageRef RRminimumRh(const ImageRef& a, const ImageRef& b) { return applied(_drr_minimumRh, {a, b}); }
ImageRef RRmaxIfGreaterThanZeroRh(const ImageRef& a, const ImageRef& b) { return applied(_drr_maxmask, {a, b}); }
// Sends its result through orEmpty, unlike its neighbors, which return null for a missing input.
ImageRef RRmultiplyRh(const ImageRef& a, const ImageRef& b) { return orEmpty(applied(_drr_multiply, {a, b})); }
ImageRef RRmaxRhScalar(const ImageRef& image, float value) { return applied(_drr_maxScalarRh, {image}, {value}); }
ImageRef RRsmoothstep(const ImageRef& image, float cutoff) { return applied(_drr_smoothstepRh, {image}, {cutoff}); }
ImageRef RRbinarize(const ImageRef& image) { return applied(_drr_binarize, {image}); }
ImageRef RRbinarizeInverse(const ImageRef& image) { return applied(_drr_binarize_inv, {image}); }
ImageRef RRconditionalZero(const ImageRef& image, const ImageRef& mask, float threshold) {
  return applied(_drr_conditionalZeroRh, {image, mask}, {threshold});
}
ImageRef RRclip(const ImageRef& image, float threshold) { return applied(_drr_pclip, {image}, {threshold}); }

ImageRef RRcombineRGBA(const ImageRef& r, const ImageRef& g, const ImageRef& b, const ImageRef& a) {
  return applied(_drr_combine_rgba, {r, g, b, a});
}
ImageRef RRextractR8(const ImageRef& image) { return applied(_drr_r, {image}); }
ImageRef RRextractG8(const ImageRef& image) { return applied(_drr_g, {image}); }
ImageRef RRextractB8(const ImageRef& image) { return applied(_drr_b, {image}); }
ImageRef RRextractA8(const ImageRef& image) { return applied(_drr_a, {image}); }
ImageRef refilterChannel(const ImageRef& image) { return applied(_drr_refilter_chan, {image}); }

// The kernel takes the tuning before the cutoff, the reverse of the parameters here. Both are
// floats, so the compiler wouldn't notice a swap.
ImageRef RRspecularMask(const ImageRef& primary, const ImageRef& secondary, float cutoff, float tuning) {
  return applied(_drr_detect_specs, {primary, secondary}, {tuning, cutoff});
}
ImageRef RRspecularResponse(const ImageRef& image) { return applied(_drr_specular, {image}); }
ImageRef RRrawRedWhiteResponseSmallMedium(const ImageRef& image, float whiteness, float spectrum) {
  return applied(_drr_rawred_sm, {image}, {whiteness, spectrum});
}
ImageRef RRrawRedWhiteResponseLarge(const ImageRef& image, float whiteness, float spectrum) {
  return applied(_drr_rawred_large, {image}, {whiteness, spectrum});
}

// Bypasses applied, and so tests for null itself and leaves the result uncropped. chromaExclusion
// relies on that when its rect reaches beyond the image.
ImageRef RRbinarizeAlpha(const ImageRef& image, const ImageRef& mask, float clip) {
  return image && mask ? kernelImage(_drr_binarize_alpha, LXRectInfinite, {image, mask, clip}) : nullptr;
}
ImageRef RRbinarizeAlphaInverse(const ImageRef& image, const ImageRef& mask, float clip) {
  return image && mask ? kernelImage(_drr_binarize_alpha_inv, LXRectInfinite, {image, mask, clip}) : nullptr;
}

// Clamping spreads the average over the whole plane, so that a kernel can read it at any pixel.
ImageRef averageOver(const ImageRef& image, const LXRect& rect) {
  return image->imageByApplyingFilter("VLAreaAverage", {{kVLInputExtentKey, rect}})->imageByClampingToExtent();
}

// Transparent pixels dilute the average, and dividing by its alpha reverses that. If a quarter of
// the pixels are kept, opaque and with a red of 0.8, the average has red 0.2 and alpha 0.25, and
// 0.2 / 0.25 is 0.8 again.
ImageRef averageOfKeptPixels(const ImageRef& image, const LXRect& rect) {
  return averageOver(image, rect)->imageByUnpremultiplyingAlpha()->imageBySettingAlphaOneInExtent(LXRectInfinite);
}

ImageRef chromaExclusion(const ImageRef& image, const ImageRef& mask, const LXRect& rect, float tolerance, float clip,
                         float scleraRedness, float scleraBrightness) {
  // Clamping repeats the border pixels outward, so that parts of the rect beyond the image don't
  // count as transparent.
  const ImageRef colors = image->imageByClampingToExtent(), where = mask->imageByClampingToExtent();
  // The inverse selection comes first and the masked one second; the kernel gets the tolerance
  // squared.
  return applied(_drr_chromaexc,
                 {averageOfKeptPixels(RRbinarizeAlphaInverse(colors, where, clip), rect),
                  averageOfKeptPixels(RRbinarizeAlpha(colors, where, clip), rect)},
                 {tolerance * tolerance, scleraRedness, scleraBrightness});
}

ImageRef withRadius(const ImageRef& image, const char* filter, float radius) {
  return image->imageByApplyingFilter(filter, {{kVLInputRadiusKey, radius}});
}

// Maximum first fills dark gaps that are small for the radius; the minimum then brings the outer
// edges back.
ImageRef RRcloseByDilation(const ImageRef& image, float radius) {
  return thereAndBack(image, "VLMorphologyMaximum", "VLMorphologyMinimum", radius);
}
// Minimum first removes bright specks that are small for the radius; the maximum then restores
// what is left.
ImageRef RRcloseByErosion(const ImageRef& image, float radius) {
  return thereAndBack(image, "VLMorphologyMinimum", "VLMorphologyMaximum", radius);
}

ImageRef feather(const ImageRef& mask, const LXRect& rect, float size, float feathering, float dilation) {
  // A size of 200 with a feathering of 0.25 gives 5; a size of 50 would give 1 and is raised to 3.
  const auto radius = float(std::max(3.0, std::round(size * (feathering * 0.1))));
  // Grows the mask before the blurs eat into its edge. With a dilation of 1 it grows by 2 ×
  // radius, as far as both blurs reach together.
  ImageRef soft = withRadius(mask->imageByCroppingToRect(rect), "VLMorphologyMaximum", 2 * radius * dilation);
  // Cropping before each pass makes everything outside the rect transparent, so the mask also
  // fades toward the rect's border.
  for (int pass = 0; pass < 2; pass++) soft = withRadius(soft->imageByCroppingToRect(rect), "VLBoxBlur", radius);
  return soft->imageByCroppingToRect(rect);
}

ImageRef refilter(const ImageRef& image, const ImageRef& guide, float sigmaSpace, float sigmaRange) {
  // A sigma of zero or less turns the filter off.
  if (sigmaSpace <= 0 || sigmaRange <= 0) return image;
  return image
      ->imageByApplyingFilter(
          "VLCheapBilateral",
          {{"inputSource", guide}, {"inputSigmaSpace", sigmaSpace}, {"inputSigmaRange", sigmaRange}})
      ->imageByCroppingToRect(image->extent());
}

}  // namespace VL::RedEye
