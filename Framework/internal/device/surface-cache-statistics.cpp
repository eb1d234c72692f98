/*
 * Reads and resets the statistics of the shared surface cache. Apart from the fill time, values
 * are read in a block that runs synchronously on the cache's queue, so a result made of several
 * fields, such as the difference of two sums, belongs to one state of the cache.
 */
#include "device/surface-cache-entry.h"

namespace VL {

float GetSurfaceCacheFillTime() { return static_cast<float>(SurfaceCache::shared().fillNanoseconds * 1e-9); }

uint64_t GetSurfaceCacheNonVolatileSize() {
  SurfaceCache& cache = SurfaceCache::shared();
  return cache.queue->sync([&] { return cache.sums().bytes - cache.sums().volatileBytes; });
}

uint64_t GetSurfaceCachePeakNonVolatileSize() {
  SurfaceCache& cache = SurfaceCache::shared();
  return cache.queue->sync([&] { return cache.statistics.peakNonVolatile; });
}

uint64_t GetSurfaceCacheNonVolatileSizeForContext(uint32_t contextIndex) {
  SurfaceCache& cache = SurfaceCache::shared();
  return cache.queue->sync([&] {
    uint64_t bytes = 0;
    // Context 0 means no context, so it gives 0 rather than a sum over the entries without one.
    // Entries that nobody uses are left out.
    for (auto& e : cache.entries)
      if (contextIndex && e->content.contextIndex == contextIndex && e->useCount > 0) bytes += e->memorySize;
    return bytes;
  });
}

Ref<BWArray> CopyPeakNonVolatileList() {
  SurfaceCache& cache = SurfaceCache::shared();
  return cache.queue->sync([&] { return cache.peakList ? as<BWArray>(cache.peakList->copy()) : make<BWArray>(); });
}

uint64_t GetSurfaceCacheCountAllocated() {
  SurfaceCache& cache = SurfaceCache::shared();
  return cache.queue->sync([&] { return cache.statistics.countAllocated; });
}

void ResetCacheStatistics() {
  SurfaceCache& cache = SurfaceCache::shared();
  cache.queue->sync([&] {
    SurfaceCache::Statistics& s = cache.statistics;
    // The counts of requests and purged hits and the fill time aren't among these and run on.
    s.countAllocated = s.bytesAllocated = s.bytesFilled = s.peakCount = s.peakBytes = s.peakNonVolatile = 0;
    cache.peakList = nullptr;
    cache.log("ResetCacheStatistics");
  });
}

}  // namespace VL
