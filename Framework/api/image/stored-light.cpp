/*
 * Splits a picture into its light and the rest, and joins them again. encodeLight() stores the one
 * part and returns the other for the caller to store; withStoredLight() adds the light to the
 * decoded rest. Both must use the same keys and the same linear space.
 */
#include "Velorin/image/stored-light.h"

#include <algorithm>
#include <span>

#include "Basework/Coder.h"
#include "Velorin/image/own-kernels.h"
#include "Velorin/image/stored-pixels.h"
#include "api/image/image-kernels.vlkl.h"

static constexpr PixelKeys kStoredLight{"VLLXImageLightData", "VLLXImageLightFormat"};

// It is kept as it is, also by contexts without colour management.
static Ref<LXColorSpace> linear() { return LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB); }

static Ref<VLImage> partOf(const Ref<VLImage>& image, const VL::ColorKernel& kernel) {
  return applied(kernel, image->extent(), {image->_internalRepresentation()}, image->contentHeadroom());
}

Ref<VLImage> encodeLight(BWCoder& coder, const Ref<VLImage>& image, const LXRect& all) {
  const StoredPixels light = renderedPixels(partOf(image, VL::_glowAlone), all, linear());
  if (!light.data) return nullptr;
  const std::span<const uint8_t> bytes = *light.data;
  // Nothing is written then, so hasStoredLight() is false later and withStoredLight() returns the
  // picture unchanged.
  if (std::ranges::all_of(bytes, [](uint8_t byte) { return byte == 0; })) return image;
  encodePixels(coder, kStoredLight, light);
  return partOf(image, VL::_withoutGlow);
}

bool hasStoredLight(const BWCoder& coder) { return coder.containsValueForKey(kStoredLight.data); }

Ref<VLImage> withStoredLight(BWCoder& coder, const Ref<VLImage>& image, const LXImageDescription& d,
                             const Ref<BWDictionary>& options) {
  if (!image || !hasStoredLight(coder)) return image;
  const auto light = decodedPixels(coder, kStoredLight, d, options, linear());
  // Light that is there but can't be decoded fails the whole picture, instead of giving one
  // without its light.
  if (!light) return nullptr;
  return applied(VL::_withGlow, image->extent(), {image->_internalRepresentation(), light->_internalRepresentation()},
                 image->contentHeadroom());
}
