#include "software/sw-texture-manager.h"

#include "device/context.h"

namespace VL {

Intermediate SWTextureManager::create_intermediate(const Request& request) {
  const SurfaceContent content = content_of(request, context_);
  if (!content.rect.width || !content.rect.height || !content.format) return nullptr;
  auto made = std::make_shared<intermediate_t>();
  made->roi = request.region;
  made->surface =
      GetSurfaceFromCache(content, {request.step, request.step}, context_.cacheVolatility(), made->needsRendering);
  return made->surface ? made : nullptr;
}

}  // namespace VL
