/*
 * Keeps the intermediates of running renders in a map by program and region, and builds their keys
 * for the surface cache. A second, counted set marks those that a pass is about to read, which
 * releaseDeepIntermediate must pass over when it looks for memory to free. One lock guards both.
 * It is not recursive, so a method that holds it must not call another one that takes it.
 */
#include "render/textures/texture-manager.h"

#include "Basework/Process/LeakedSingleton.h"
#include "device/context.h"
#include "format/pixel-format-type.h"
#include "graph/node.h"
#include "surface/surface.h"

namespace VL {

const Ref<Plexa>& empty_surface() {
  return bwLeakedSingleton([] { return CreateSurface(1, 1, 0, PixelFormatType_from_format(kVLFormatBGRA8), false); });
}

// The key of an intermediate in the surface cache. Pixels that are stored in another way are another content.
SurfaceContent TextureManager::content_of(const Request& request, const Context& context) {
  const IntermediateDescriptor& d = request.descriptor;
  return {.format = PixelFormatType_from_format(d.format),
          .rect = IRectFromLXRect(request.region),
          .identifier = bwFormat("%llX(%04X)%s%s%s", request.digest, d.format, d.srgb ? " srgb" : "",
                                 d.flipped ? " flipped" : "", request.step == 1 ? " exact" : ""),
          .contextIndex = context.index(),
          .contextLimit = context.memoryLimitMB << 20,
          .holder = d.holder,
          .properties = {.allocateFromSuperbuffer = context.surfacePoolId}};
}

void TextureManager::add_intermediate_for_node(const roiKey& key, Intermediate i) {
  std::lock_guard guard(lock_);
  // If the key is taken, the first intermediate stays and the new one is dropped.
  if (i && key.node) intermediates_.try_emplace(key, std::move(i));
}

Intermediate TextureManager::get_intermediate_for_node(const roiKey& key) const {
  std::lock_guard guard(lock_);
  const auto found = intermediates_.find(key);
  return found == intermediates_.end() ? nullptr : found->second;
}

Intermediate TextureManager::release_intermediate_for_node(const roiKey& key) {
  std::lock_guard guard(lock_);
  auto node = intermediates_.extract(key);
  return node ? std::move(node.mapped()) : nullptr;
}

void TextureManager::release_all_intermediates() {
  // Declared before the guard, so it is destroyed after the lock is released, and other threads
  // need not wait while the intermediates are freed.
  decltype(intermediates_) released;
  std::lock_guard guard(lock_);
  released.swap(intermediates_);
  pending_.clear();
}

void TextureManager::add_to_pending(const roiKey& key) {
  std::lock_guard guard(lock_);
  pending_.insert(key);
}

void TextureManager::remove_from_pending(const roiKey& key) {
  std::lock_guard guard(lock_);
  // Several passes may have added the same key. Erasing the iterator removes one entry, while
  // erasing by key would remove them all.
  if (const auto found = pending_.find(key); found != pending_.end()) pending_.erase(found);
}

uint64_t TextureManager::releaseDeepIntermediate() {
  Intermediate released;
  std::lock_guard guard(lock_);
  for (auto i = intermediates_.begin(); i != intermediates_.end(); ++i) {
    const auto& [key, intermediate] = *i;
    const std::vector<uint64_t>& loads = key.node->rois()[key.roi].childLoads;
    // This is also true if there are no loads at all, so such a program counts as cheap.
    const bool cheap = std::all_of(loads.begin(), loads.end(), [](uint64_t load) { return load == 0; });
    if (!cheap || !intermediate->surface || pending_.contains(key)) continue;
    const uint64_t bytes = PlexaGetAllocSize(intermediate->surface.surface());
    released = std::move(i->second);
    intermediates_.erase(i);
    return bytes;
  }
  return 0;
}

}  // namespace VL
