#include "gpu/quarn-texture-manager.h"

#include "core/settings.h"
#include "gpu/quarn-context.h"

namespace VL {

namespace {
constexpr uint32_t kUsage = QRNTextureUsageShaderRead | QRNTextureUsageShaderWrite | QRNTextureUsageRenderTarget;

struct QuarnIntermediate final : intermediate_t {
  Ref<QRNTexture> planes[2], decoding;
};
}  // namespace

// The surface may be larger than the region; the texture is not, so that its edges are those of the region.
Intermediate QuarnTextureManager::over(SurfaceUse surface, const Request& request, bool needsRendering) const {
  const auto made = std::make_shared<QuarnIntermediate>();
  const IRect rect = IRectFromLXRect(request.region);
  const PixelFormat f = request.descriptor.format;
  const bool two = format_is_ycc_biplanar(f);
  for (uint64_t plane = 0; plane < (two ? 2 : 1); ++plane) {
    const uint64_t halfWidth = plane && !format_is_ycc_444(f), halfHeight = plane && format_is_ycc_420(f);
    const uint32_t format = VLQuarnFormatForFormat(two ? context_.supported_plane_format(f, plane) : f,
                                                   !two && request.descriptor.srgb & kSRGBTexture);
    made->planes[plane] = VLQuarnTextureCreateFromPaddedPlexa(
        (rect.width + halfWidth) >> halfWidth, (rect.height + halfHeight) >> halfHeight, context_.label(),
        context_.device(), surface.surface(), plane, format, kUsage);
    if (!made->planes[plane]) return nullptr;
  }
  made->texture = texture_of(made->planes[0], made->planes[1]);
  made->surface = std::move(surface);
  made->roi = request.region;
  made->needsRendering = needsRendering;
  return made;
}

// In memory of its own, so nothing of it is kept.
Intermediate QuarnTextureManager::plain(const Request& request) const {
  const auto made = std::make_shared<QuarnIntermediate>();
  const IRect rect = IRectFromLXRect(request.region);
  const uint32_t format = VLQuarnFormatForFormat(request.descriptor.format, request.descriptor.srgb & kSRGBTexture);
  made->planes[0] = VLQuarnTextureCreate(context_.label(), context_.device(), format, rect.width, rect.height, kUsage);
  made->texture = texture_of(made->planes[0]);
  made->roi = request.region;
  return made->planes[0] ? made : nullptr;
}

Intermediate QuarnTextureManager::create_intermediate(const Request& request) {
  const SurfaceContent content = content_of(request, context_);
  if (!content.rect.width || !content.rect.height || !content.format) return nullptr;
  const IntermediateDescriptor& d = request.descriptor;
  const bool needsSurface = d.readByProcessor || d.writtenByProcessor || format_is_ycc_biplanar(d.format);
  if (!needsSurface && !VL_PLEXA_INTERMEDIATES()) return plain(request);
  bool needsRendering = true;
  SurfaceUse surface = GetSurfaceFromCache(content, {request.step, request.step}, d.volatility, needsRendering);
  return surface ? over(std::move(surface), request, needsRendering) : nullptr;
}

Intermediate QuarnTextureManager::find_intermediate(const Request& request) {
  if (LXRectIsEmpty(request.region) || LXRectIsInfinite(request.region)) return nullptr;
  SurfaceUse surface = GetValidSurfaceFromCache(content_of(request, context_), request.descriptor.volatility);
  return surface ? over(std::move(surface), request, false) : nullptr;
}

// What is in a client's command buffer runs when the client likes, after work that is encoded later too.
void QuarnTextureManager::retire(const intermediate_t& i) {
  if (i.surface && !context_.has_client_command_buffer()) MarkSurfaceInFlight(i.surface.surface());
}

Texture QuarnTextureManager::decoding_texture(intermediate_t& i) {
  auto& made = static_cast<QuarnIntermediate&>(i);
  const PixelFormat format = VLFormatFromVLQuarnTextureFormat(made.planes[0]->pixelFormat());
  if (!made.decoding)
    made.decoding = made.planes[0]->newTextureViewWithPixelFormat(VLQuarnFormatForFormat(format, true));
  return texture_of(made.decoding);
}

}  // namespace VL
