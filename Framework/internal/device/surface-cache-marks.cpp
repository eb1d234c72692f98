// What is said of surfaces in the cache, and of all that an image or a context has there.
#include "device/surface-cache-entry.h"

namespace VL {
namespace {

// Does something to the surface's entry, soon.
template <class Change>
void change(const char* reason, const Ref<Plexa>& surface, Change change) {
  SurfaceCache& cache = SurfaceCache::shared();
  cache.queue->soon([&cache, reason, surface, change] {
    SurfaceCacheEntry* entry = cache.find(surface);
    if (!entry) return;
    change(*entry);
    cache.recount(*entry);
    cache.updatePeaks();
    cache.log(reason);
  });
}

void forget(SurfaceCacheEntry& e) {
  if (e.useCount > 0)
    e.volatility = kSurfaceVolatilityInFlight;
  else
    e.empty();
}

}  // namespace

void MarkSurfaceInFlight(const Ref<Plexa>& surface) {
  change("MarkSurfaceInFlight", surface, [](SurfaceCacheEntry& e) { e.inFlight = !e.shared; });
}

void SetSurfaceContentPromised(const Ref<Plexa>& surface, bool promised) {
  change("SetSurfaceContentPromised", surface, [promised](SurfaceCacheEntry& e) { e.promised = promised; });
}

void ForgetSurfaceContent(const Ref<Plexa>& surface) {
  change("ForgetSurfaceContent", surface, [](SurfaceCacheEntry& e) {
    e.content.identifier.clear();
    forget(e);
  });
}

// What others would find too stays as long as it is asked for: a text that is drawn anew for each frame is the same
// one, and a clock's never comes back.
void PurgeCacheEntriesForImage(ImageIndex i) {
  if (!i) return;
  SurfaceCache& cache = SurfaceCache::shared();
  cache.queue->soon([&cache, i] {
    const bool any = cache.changeAllOf(
        i, [](SurfaceCacheEntry& e) { e.content.imageIndex ? forget(e) : void(e.content.holder = 0); });
    if (!any) return;
    cache.updatePeaks();
    cache.log("PurgeCacheEntriesForImage");
  });
}

// Surfaces that were emptied wait for other content; nobody may come for them now.
void PurgeCacheEntriesForContext(uint32_t c) {
  if (!c) return;
  SurfaceCache& cache = SurfaceCache::shared();
  cache.queue->soon([&cache, c] {
    cache.removeUnused([c](auto& e) { return e.content.contextIndex == c || e.content.identifier.empty(); });
    for (auto& e : cache.entries)
      if (e->content.contextIndex == c) {
        forget(*e);
        e->abandoned = true;
        cache.recount(*e);
      }
    cache.updatePeaks();
    cache.log("PurgeCacheEntriesForContext");
  });
}

void ForgetIdleEntriesForContext(uint32_t c) {
  if (!c) return;
  SurfaceCache& cache = SurfaceCache::shared();
  cache.queue->soon([&cache, c] {
    const auto isIdle = [c](const SurfaceCacheEntry& e) {
      return e.content.contextIndex == c && e.idle && !e.isPrior();
    };
    cache.removeUnused([&](auto& e) { return isIdle(e) && !e.isLive(); });  // no new content was of its size
    for (auto& e : cache.entries) {
      if (isIdle(*e)) e->empty();
      if (e->content.contextIndex == c) e->idle = true;
    }
    cache.updatePeaks();
    cache.log("ForgetIdleEntriesForContext");
  });
}

void RegularizePriorityForContextEntries(uint32_t c) {
  SurfaceCache& cache = SurfaceCache::shared();
  cache.queue->soon([&cache, c] {
    for (auto& e : cache.entries) {
      if (e->content.contextIndex != c || e->volatility < kSurfaceVolatilityKept) continue;
      e->volatility = kSurfaceVolatilityKept - 1;
      cache.recount(*e);
    }
    cache.updatePeaks();
    cache.log("RegularizePriorityForContextEntries");
  });
}

}  // namespace VL
