// Lightens or darkens each region of an image, depending on its brightness.
#include <cmath>
#include <cstring>

#include "filters/color/enhance/amounts.h"
#include "filters/color/enhance/light-map.h"
#include "filters/color/enhance/smart-tone.vlkl.h"
#include "filters/filter-kit.h"

Ref<VLImage> _lightMapImageFromData(const Ref<BWData>& data, int width, int height) {
  // A single 0 replaces both sizes. At two bytes a pixel, 8192 bytes hold 4096 pixels, which makes
  // the map 64 by 64.
  if (!width || !height) width = height = truncated(std::sqrt(double(data->length() / 2)));
  // The copying below relies on this check to stay within the data. 100 bytes without sizes give a
  // side of 7, which would need 98 bytes, so the result is nil; so it is for empty data. The
  // product is computed in 64 bits because it can exceed an int.
  if (width <= 0 || height <= 0 || data->length() != 2 * uint64_t(width) * uint64_t(height)) return nullptr;
  // The digest lets caches recognise the map, and images that were made with it. It needs at least 16 bytes.
  const Ref<BWData> digest = data->length() >= 16 ? data : nullptr;
  // The lambda captures the reference by value, so the bytes stay alive for as long as the image
  // may ask for them.
  return VLImage::withImageProvider(
      [=](void* memory, size_t rowBytes, size_t x, size_t y, size_t w, size_t h) {
        // Goes row by row, since rowBytes can be more than 2 * w. In a map 64 pixels wide, the
        // pixel at x = 3, y = 2 starts at byte 2 * (2 * 64 + 3) = 262.
        for (size_t r = 0; r < h; ++r)
          std::memcpy(static_cast<uint8_t*>(memory) + r * rowBytes, data->bytes() + 2 * ((y + r) * size_t(width) + x),
                      2 * w);
      },
      size_t(width), size_t(height), kVLFormatRG8, nullptr,
      {{kVLImageProviderName, "VLLocalLight"}, {kVLImageProviderContentDigest, digest}});
}

Ref<VLImage> _scaledLightMapImage(const Ref<VLImage>& map, const Ref<VLImage>& guide) {
  if (!map || !guide) return nullptr;
  // Returning the map itself matters to VLLocalLightFilter, which compares the two references to
  // see whether anything was enlarged.
  if (LXRectEqualToRect(map->extent(), guide->extent())) return map;
  // A single pixel has no regions that could follow edges, so it simply fills the guide's extent,
  // which may be infinite.
  if (LXRectEqualToRect(map->extent(), {0, 0, 1, 1}))
    return map->imageByClampingToExtent()->imageByCroppingToRect(guide->extent());
  return guide->imageByApplyingFilter("VLEdgePreserveUpsampleRGFilter",
                                      {{"inputSmallImage", map}, {"inputSpatialSigma", 5.0}, {"inputLumaSigma", 0.15}});
}

namespace {

Ref<VLImage> storedMap(const Ref<BWData>& data, const Ref<BWNumber>& width, const Ref<BWNumber>& height) {
  return _lightMapImageFromData(data, truncated(width->doubleValue()), truncated(height->doubleValue()));
}

class VLLocalLightMapPrepare final : public VLFilter {
  VL_FILTER(VLLocalLightMapPrepare, VLFilter, .categories = {ColorAdjustment, StillImage, TavrinPrivate},
            .about = "Makes an image of a stored light map.")
  VL_INPUT(BWData, inputLightMap, .about = "The \"lightMap\" of a picture's local light statistics.");
  VL_INPUT(BWNumber, inputLightMapWidth, .type = Distance, .def = 0, .min = 0, .about = "0 for a square map.");
  VL_INPUT(BWNumber, inputLightMapHeight, .type = Distance, .def = 0, .min = 0, .about = "0 for a square map.");
  VL_INPUT(VLImage, inputGuideImage, .about = "When set, the map gets its size and follows its edges.");

  Ref<VLImage> output() override {
    const auto map = storedMap(inputLightMap, inputLightMapWidth, inputLightMapHeight);
    // Data that doesn't match its sizes gives nil, with or without a guide.
    return inputGuideImage ? _scaledLightMapImage(map, inputGuideImage) : map;
  }
};

class VLLocalLightFilter final : public VLFilter {
  VL_FILTER(VLLocalLightFilter, VLFilter, .categories = {ColorAdjustment, StillImage, TavrinPrivate},
            .about = "Lightens the dark regions of a picture and deepens the bright ones, as its light map tells them.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputGuideImage, .about = "The picture whose edges the map follows, if not the input image.");
  VL_INPUT(BWData, inputLightMap, .about = "The \"lightMap\" of the picture's local light statistics.");
  VL_INPUT(VLImage, inputLightMapImage, .about = "The map as an image, in place of its data.");
  VL_INPUT(BWNumber, inputLightMapWidth, .type = Distance, .def = 0, .min = 0, .about = "0 for a square map.");
  VL_INPUT(BWNumber, inputLightMapHeight, .type = Distance, .def = 0, .min = 0, .about = "0 for a square map.");
  VL_INPUT(BWNumber, inputLocalLight, .type = Scalar, .def = 0, .min = -1, .max = 2, .sliderMin = -1, .sliderMax = 1,
           .identity = 0);
  VL_INPUT(BWNumber, inputSmartShadows, .type = Scalar, .def = 0, .min = -2, .max = 2, .sliderMin = -2, .sliderMax = 2,
           .identity = 0, .about = "Lightens the dark regions only.");

  Ref<VLImage> output() override {
    const double light = inputLocalLight->doubleValue(), shadows = inputSmartShadows->doubleValue();
    // NaN counts as 0 here, because acts() is false for it. Returning now also avoids building a
    // map that no kernel would read.
    if (!inputImage || noneActs({light, shadows})) return inputImage;
    // A map image takes precedence, and the data and its sizes are then ignored.
    const Ref<VLImage> map =
        inputLightMapImage ? inputLightMapImage : storedMap(inputLightMap, inputLightMapWidth, inputLightMapHeight);
    Ref<VLImage> scaled = _scaledLightMapImage(map, inputGuideImage ? inputGuideImage : inputImage);
    // Without a usable map the picture passes through unchanged instead of becoming nil.
    if (!scaled) return inputImage;
    // Enlarging the map costs far more than using it, and doesn't depend on the sliders.
    if (scaled != map && !LXRectIsInfinite(scaled->extent())) scaled = scaled->imageByInsertingIntermediate(true);

    Ref<VLImage> image = inputImage;
    if (acts(light)) image = onStraightColor(image, VL::_polyKernel, {scaled, light});
    // Builds on the result of the first kernel but reads the same map, so what counts as a dark
    // region doesn't depend on how much inputLocalLight has already changed it.
    if (acts(shadows)) image = onStraightColor(image, VL::_shadowKernel, {scaled, shadows});
    return image;
  }
};

}  // namespace
