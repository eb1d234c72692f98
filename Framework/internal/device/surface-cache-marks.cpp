// Marks and forgets surfaces in the cache: single ones, or all of an image or context.
#include "device/surface-cache-entry.h"

namespace VL {
namespace {

// Queues a change of the surface's entry.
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

// Content that other images could find as well only loses its holder, and stays as long as it is asked for. For
// example, a text that is drawn anew for each frame has the same content each time.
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

// Empty surfaces go as well: they wait for new content, which may never come now.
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
    // Emptied by the last call, and not reused since.
    cache.removeUnused([&](auto& e) { return isIdle(e) && !e.isLive(); });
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
