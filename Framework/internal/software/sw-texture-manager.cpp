#include "software/sw-texture-manager.h"

#include "format/pixel-format-type.h"
#include "render/context.h"

namespace VL {

Intermediate SWTextureManager::create_intermediate(const Request& request) {
  const IRect rect = IRectFromLXRect(request.region);
  const uint32_t code = PixelFormatType_from_format(request.descriptor.format);
  if (!rect.width || !rect.height || !code) return nullptr;
  auto made = std::make_shared<intermediate_t>();
  made->roi = request.region;
  made->surface = GetSurfaceFromCache({.format = code,
                                       .rect = rect,
                                       .identifier = bwFormat("%llX(%04X)", request.digest, request.descriptor.format),
                                       .contextIndex = context_.index(),
                                       .properties = {.allocateFromSuperbuffer = context_.surfacePoolId}},
                                      {request.step, request.step}, context_.cacheVolatility(), made->needsRendering);
  return made->surface ? made : nullptr;
}

}  // namespace VL
