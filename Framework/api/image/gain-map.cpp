#include "Velorin/image/gain-map.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "Pixway/Half.h"
#include "Velorin/VLColorKernel.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLImageRepresentation.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "Velorin/VLVector.h"
#include "Velorin/image/measured-headroom.h"
#include "api/image/gain-map.vlkl.h"

namespace {

constexpr float kOffset = 0.00001f;
constexpr float kSmallestHalf = 0x1p-24f, kLargestHalf = 65504;

Ref<VLImage> atOrigin(const Ref<VLImage>& image) {
  const LXRect extent = image->extent();
  return image->imageByApplyingTransform(LXAffineTransformMakeTranslation(-extent.x, -extent.y), false);
}

// Scales an image down, but never up. The image is clamped, so that its edges stay opaque.
Ref<VLImage> downScale(const Ref<VLImage>& image, double sx, double sy) {
  if (sx >= 1 && sy >= 1) return image;
  const LXAffineTransform scale = LXAffineTransformMakeScale(std::min(sx, 1.0), std::min(sy, 1.0));
  return image->imageByClampingToExtent()
      ->imageByApplyingTransform(scale, true)
      ->imageByCroppingToRect(image->imageByApplyingTransform(scale)->extent());
}

Ref<VLImage> noLargerThan(const Ref<VLImage>& image, const LXRect& other) {
  return downScale(image, other.width / image->extent().width, other.height / image->extent().height);
}

// Removes specks with a median filter. The image is clamped, because with transparent surroundings the corners would
// have a median of 0.
Ref<VLImage> withoutSpecks(const Ref<VLImage>& image) {
  return image->imageByClampingToExtent()
      ->imageByApplyingFilter("VLMedianFilter")
      ->imageByCroppingToRect(image->extent());
}

// Returns red and green of the pixel that a reduction filter computes. Nothing if the render fails.
std::optional<std::array<float, 2>> measured(VLContext& context, const Ref<VLImage>& image, const char* filter) {
  const auto pixel =
      image->imageByApplyingFilter(filter, {{kVLInputExtentKey, VLVector::vectorWithLXRect(image->extent())}});
  alignas(16) uint16_t halves[8] = {};
  const auto destination = VLRenderDestination::withBitmapData(halves, 1, 1, sizeof halves, kVLFormatRGh);
  if (!context.startTaskToRender(pixel, {0, 0, 1, 1}, destination, {})->waitUntilCompleted()) return {};
  std::array<float, 2> values;
  PixwayFloatsFromHalves(halves, values.data(), values.size());
  // Limits values to those with a finite logarithm.
  for (float& v : values) v = std::fmin(std::fmax(v, kSmallestHalf), kLargestHalf);
  return values;
}

Ref<VLImage> applied(const VL::ColorKernel& kernel, const LXRect& extent, const VLKernel::Arguments& arguments,
                     const Ref<BWDictionary>& options = nullptr) {
  return VLColorKernel::kernelWithInternalRepresentation(&kernel)->applyWithExtent(extent, nullptr, arguments, options);
}

}  // namespace

Ref<BWDictionary> gainMapOptions(VLContext& context, Ref<VLImage> standard, Ref<VLImage> bright,
                                 const Ref<LXColorSpace>& space, bool asRGB) {
  if (LXRectIsEmpty(bright->extent()) || LXRectIsInfinite(bright->extent())) return nullptr;
  float headroom = bright->contentHeadroom();
  auto linear = LXColorSpaceCreateExtendedLinearized(space);
  if (!linear) linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
  // Converts the image to what the file will show: HDR values that its colour space can't hold are tone mapped.
  standard =
      standard->imageByColorMatchingWorkingSpaceToColorSpace(space)->imageByColorMatchingColorSpaceToWorkingSpace(
          space);
  standard = atOrigin(standard->imageByColorMatchingWorkingSpaceToColorSpace(linear)->_imageByClampingAlpha());
  bright = noLargerThan(atOrigin(bright->imageByColorMatchingWorkingSpaceToColorSpace(linear)), standard->extent());
  const LXRect extent = bright->extent();
  standard = noLargerThan(standard, extent);

  if (headroom == 0) headroom = measuredHeadroom(context, bright);
  if (!(headroom > 1)) return nullptr;

  const auto gains = [&](const VL::ColorKernel& kernel, VL::PixelFormat format) {
    return applied(kernel, extent, {bright, standard, kOffset, kOffset}, {{kVLKernelOutputFormat, format}});
  };
  const auto gain = gains(VL::_flexMapLinGain, VL::kVLFormatRh);
  // Dark pixels have extreme gains, which average out at an eighth of the size. Lamps and stars, which need their full
  // gain, are measured below.
  const auto reduced = [](const Ref<VLImage>& map) { return downScale(withoutSpecks(map), 0.125, 0.125); };
  auto range = measured(context, reduced(gain), "VLAreaMinMaxRed");
  if (asRGB) {  // single channels may differ even where both images are equally bright
    const auto ends = reduced(gains(VL::_flexMapGainEnds, VL::kVLFormatRGBAh));
    const auto least = measured(context, ends, "VLAreaMinimum"), greatest = measured(context, ends, "VLAreaMaximum");
    if (!least || !greatest) return nullptr;
    range = {(*least)[0], (*greatest)[1]};
  }
  const auto lights =
      applied(VL::_flexMapLightGain, extent, {gain, bright}, {{kVLKernelOutputFormat, VL::kVLFormatRh}});
  const auto most = measured(context, lights, "VLAreaMaximum");
  if (!range || !most) return nullptr;
  float logMin = std::log2((*range)[0]);
  const float logMax = std::log2(std::max((*range)[1], std::min((*most)[0], headroom)));
  if (logMin > -0.01f && logMin <= 0) logMin = 0;

  const auto map =
      asRGB ? applied(VL::_flexMapImageRGB, extent, {gains(VL::_flexMapLinGainRGB, VL::kVLFormatRGBAh), logMin, logMax})
            : applied(VL::_flexMapImage, extent, {gain, logMin, logMax});
  if (!map) return nullptr;
  return {{kVLImageRepresentationISOGainMapAlternateHeadroom, std::log2(double{headroom})},
          {kVLImageRepresentationISOGainMapBaseHeadroom, 0.0},
          {kVLImageRepresentationISOGainMapMin, logMin},
          {kVLImageRepresentationISOGainMapMax, logMax},
          {kVLImageRepresentationISOGainMapOffset, kOffset},
          {kVLImageRepresentationHDRGainMapAsRGB, asRGB},
          {kVLImageRepresentationISOGainMapImage, map}};
}
