/*
 * Gives intermediates their memory and keeps the textures of sources for later lookups. A request
 * first has its format replaced by one that the device can store, then gets a surface from the
 * shared cache or a plain texture. Surfaces can be found again by content, whereas plain textures
 * wait in an idle list after their last reader and are reused only for their size and descriptor.
 * Source textures are in a separate list, ordered by last use.
 */
#include "render/textures/device-texture-manager.h"

#include <algorithm>

#include "core/log.h"
#include "core/settings.h"
#include "device/context.h"
#include "graph/nodes/sources/tileable.h"

namespace VL {

static ISize size_of(const LXRect& region) {
  const IRect rect = IRectFromLXRect(region);
  return {rect.width, rect.height};
}

// Creating and finding both convert the descriptor this way first. If only one did, the cache
// would be asked for a different format than the one it had stored.
IntermediateDescriptor DeviceTextureManager::as_stored(IntermediateDescriptor d) const {
  d.format = stored_format(d);
  return d;
}

// These intermediates need real surface memory whatever the settings say: a processor accesses the
// pixels directly, or the format has two planes.
static bool needs_memory(const IntermediateDescriptor& d) {
  return d.readByProcessor || d.writtenByProcessor || format_is_ycc_biplanar(d.format);
}

bool DeviceTextureManager::gets_surface(const IntermediateDescriptor& d) const {
  return needs_memory(d) || VL_PLEXA_INTERMEDIATES();
}

// The placeholder flag is part of what the cache compares, so it is derived here for lookups and
// creation alike.
SurfaceContent DeviceTextureManager::content(const Request& request) const {
  SurfaceContent content = content_of(request, owner_);
  content.properties.withoutMemory = keeps_textures() && !needs_memory(request.descriptor);
  return content;
}

// The surface may be larger than the region; the texture is not, so that its edges are those of the region.
Intermediate DeviceTextureManager::in_surface(SurfaceUse surface, const Request& request, bool needsRendering) {
  // A cache miss or a failed allocation arrives as an empty use and leaves as null, which spares
  // the callers a check.
  if (!surface) return nullptr;
  const Intermediate made = over(surface.surface(), request.descriptor, size_of(request.region));
  if (!made) {
    // The cache already lists this surface under the requested content, but nobody will render it
    // now. Without this, a later lookup could take its pixels for finished ones. A surface that
    // already held valid pixels keeps its entry.
    if (needsRendering) ForgetSurfaceContent(surface.surface());
    return nullptr;
  }
  made->surface = std::move(surface);
  made->stored = request.descriptor;
  made->roi = request.region;
  made->needsRendering = needsRendering;
  return made;
}

// Idle plain textures and source textures share these two counters, so the logged totals cover
// both kinds of lookup.
void DeviceTextureManager::count_lookup(bool found, size_t among) {
  ++(found ? hits_ : misses_);
  if (VL_LOG_TEXTURE_CACHE())
    x_log("TextureCache %s: context:%u count:%lu hits:%zu misses:%zu\n\n", found ? "Matched" : "Missed", owner_.index(),
          among, hits_, misses_);
}

// Before a new texture is made, idle ones of other sizes are freed, so that keeping them never raises the peak.
Intermediate DeviceTextureManager::in_plain_texture(const Request& request) {
  const ISize size = size_of(request.region);
  const DestinationDescriptor& stored = request.descriptor;
  // Only the size of the old region counts, not its position: a texture left by a 256 by 256
  // region at the origin serves another of that size anywhere. The descriptor must be equal as
  // well.
  const auto fitting = std::ranges::find_if(idle_, [&](const Intermediate& i) {
    const ISize has = size_of(i->roi);
    return i->stored == stored && has.width == size.width && has.height == size.height;
  });
  count_lookup(fitting != idle_.end(), idle_.size());
  Intermediate made;
  if (fitting != idle_.end()) {
    made = std::move(*fitting);
    idle_.erase(fitting);
  } else {
    idle_.clear();
    made = plain(request.descriptor, size);
  }
  if (!made) return nullptr;
  made->stored = stored;
  made->roi = request.region;
  made->needsRendering = true;  // a reused intermediate may still say false
  return made;
}

Intermediate DeviceTextureManager::create_intermediate(const Request& asked) {
  const IntermediateDescriptor stored = as_stored(asked.descriptor);
  const Request request{stored, asked.digest, asked.region, asked.step};
  const SurfaceContent content = this->content(request);
  // An empty region or a format of zero has nothing to allocate, so it ends here before either
  // kind of memory is requested.
  if (!content.rect.width || !content.rect.height || !content.format) return nullptr;
  if (!gets_surface(request.descriptor)) return in_plain_texture(request);
  bool needsRendering = true;
  // The cache clears the flag if the surface already holds this content. With a step of 64, a 100
  // by 30 region is rounded up to a surface of 128 by 64, while its texture remains 100 by 30.
  SurfaceUse surface =
      GetSurfaceFromCache(content, {request.step, request.step}, request.descriptor.volatility, needsRendering);
  return in_surface(std::move(surface), request, needsRendering);
}

// Whether an intermediate may be a part of a larger one that an earlier render left, for example if an image is now
// rendered in pieces. The larger one stays in memory meanwhile, for which there is no room if the application has set a
// limit. Processors get surfaces of their own.
bool DeviceTextureManager::may_be_part(const IntermediateDescriptor& d) const {
  return !owner_.memoryLimitMB && !d.readByProcessor && !d.writtenByProcessor;
}

Intermediate DeviceTextureManager::find_intermediate(const Request& asked) {
  const IntermediateDescriptor stored = as_stored(asked.descriptor);
  const Request request{stored, asked.digest, asked.region, asked.step};
  // Plain textures are never found by content, because the idle list records no digest. Empty and
  // infinite regions have no finite surface to look for.
  if (LXRectIsEmpty(request.region) || LXRectIsInfinite(request.region) || !gets_surface(request.descriptor))
    return nullptr;
  const SurfaceContent content = this->content(request);
  SurfaceUse kept = GetValidSurfaceFromCache(content, request.descriptor.volatility);
  // An exact match is preferred, and a part of a larger surface is tried only after that fails.
  if (!kept && may_be_part(stored)) kept = part_of_kept(content);
  return in_surface(std::move(kept), request, false);
}

SurfaceUse DeviceTextureManager::part_of_kept(const SurfaceContent& content) { return kept_part(content); }

// Surfaces go back to the cache's care, marked as still in use by the device. Plain textures go to
// the front of the idle list, which keeps it ordered from newest to oldest for purging.
void DeviceTextureManager::retire(const Intermediate& i) {
  if (i->surface)
    MarkSurfaceInFlight(i->surface.surface());
  else
    idle_.push_front(i);
}

// Counts idle plain textures only. For example, rows of 2048 bytes and a height of 256 add 524288
// bytes.
uint64_t DeviceTextureManager::wiredBytes() const {
  uint64_t bytes = 0;
  for (const Intermediate& i : idle_) {
    const ISize size = size_of(i->roi);
    bytes += format_bytes_per_row(i->stored.format, size.width) * size.height;
  }
  return bytes;
}

// The argument is a number of textures, not of bytes, and the ones idle longest go first.
void DeviceTextureManager::purge_intermediates(uint64_t keep) {
  while (idle_.size() > keep) idle_.pop_back();
}

DeviceTextureManager::Source DeviceTextureManager::lookup_texture(const SourceKey& key) {
  const auto found = std::ranges::find(sources_, key, &std::pair<SourceKey, Source>::first);
  count_lookup(found != sources_.end(), sources_.size());
  if (found == sources_.end()) return nullptr;
  // Moves the entry to the front without copying it. Splicing leaves the iterator valid, so it can
  // still be read afterwards.
  sources_.splice(sources_.begin(), sources_, found);
  return found->second;
}

// Removing an earlier entry first keeps each key unique, so a lookup can't return an outdated
// texture.
void DeviceTextureManager::append_to_lru(const SourceKey& key, Source source) {
  remove_lru(key);
  sources_.emplace_front(key, std::move(source));
}

void DeviceTextureManager::remove_lru(const SourceKey& key) {
  sources_.remove_if([&](const auto& entry) { return entry.first == key; });
}

void DeviceTextureManager::remove_all() { sources_.clear(); }

}  // namespace VL
