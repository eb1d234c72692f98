/*
 * Makes the textures that hold intermediate results, either over the planes of a surface or in
 * storage of their own, and hands out their addresses as a Texture. Those addresses carry no
 * reference, so a QuarnIntermediate owns its planes and has to outlive every use of them. A
 * retired intermediate goes to the base class first, and the cache is trimmed after that.
 */
#include "gpu/quarn-texture-manager.h"

#include "core/settings.h"
#include "gpu/quarn-context.h"
#include "gpu/quarn-formats.h"

namespace VL {

namespace {
constexpr uint32_t kUsage = QRNTextureUsageShaderRead | QRNTextureUsageShaderWrite | QRNTextureUsageRenderTarget;

struct QuarnIntermediate final : intermediate_t {
  Ref<QRNTexture> planes[2], decoding;
};
}  // namespace

QuarnTextureManager::QuarnTextureManager(const QuarnContext& c) : DeviceTextureManager(c), context_(c) {}

Intermediate QuarnTextureManager::over(const Ref<Plexa>& surface, const IntermediateDescriptor& d, ISize size) {
  const auto made = std::make_shared<QuarnIntermediate>();
  const PixelFormat f = d.format;
  const bool two = format_is_ycc_biplanar(f);
  for (uint64_t plane = 0; plane < (two ? 2 : 1); ++plane) {
    // Sizes of the second plane round up, so an odd edge keeps its last sample: width 5 gives (5 +
    // 1) >> 1 = 3 there, and (5 + 0) >> 0 = 5 in plane 0. 4:2:2 halves only the width, 4:4:4
    // neither side.
    const uint64_t halfWidth = plane && !format_is_ycc_444(f), halfHeight = plane && format_is_ycc_420(f);
    const uint32_t format =
        VLQuarnFormatForFormat(two ? context_.supported_plane_format(f, plane) : f, !two && d.srgb & kSRGBTexture);
    made->planes[plane] = VLQuarnTextureCreateFromPaddedPlexa(
        (size.width + halfWidth) >> halfWidth, (size.height + halfHeight) >> halfHeight, context_.label(),
        context_.device(), surface, plane, format, kUsage);
    if (!made->planes[plane]) return nullptr;
  }
  made->texture = texture_of(made->planes[0], made->planes[1]);
  return made;
}

Intermediate QuarnTextureManager::plain(const IntermediateDescriptor& d, ISize size) {
  const auto made = std::make_shared<QuarnIntermediate>();
  const uint32_t format = VLQuarnFormatForFormat(d.format, d.srgb & kSRGBTexture);
  made->planes[0] = VLQuarnTextureCreate(context_.label(), context_.device(), format, size.width, size.height, kUsage);
  made->texture = texture_of(made->planes[0]);
  return made->planes[0] ? made : nullptr;
}

// Intermediates in an application's command buffer can't be reused: the application may commit it after later work.
void QuarnTextureManager::retire(const Intermediate& i) {
  if (context_.has_client_command_buffer()) return;
  DeviceTextureManager::retire(i);
  purge_intermediates(VL_RECYCLE_QUARN_TEXTURES() ? VL_INTERMEDIATE_CACHE_SIZE() : 0);
}

Texture QuarnTextureManager::decoding_texture(intermediate_t& i) {
  // The cast relies on over and plain, which create nothing but QuarnIntermediate. The view is
  // made on the first request and kept beside the planes, so its address stays valid as long as
  // the intermediate does.
  auto& made = static_cast<QuarnIntermediate&>(i);
  const PixelFormat format = VLFormatFromVLQuarnTextureFormat(made.planes[0]->pixelFormat());
  if (!made.decoding)
    made.decoding = made.planes[0]->newTextureViewWithPixelFormat(VLQuarnFormatForFormat(format, true));
  return texture_of(made.decoding);
}

}  // namespace VL
