/*
 * Hands out surfaces by content and takes them back when their use ends. A request is checked,
 * then looked up on the cache's queue, where it either counts another use of a found entry or is
 * provided with a new one. The pixels are written by the caller or by a block on a fill queue.
 * Entries are looked up and counted on the cache's queue, but waiting for a fill happens outside
 * it, because a failed fill needs that queue to report. The destructor of SurfaceUse ends the use,
 * after which the entry is removed, emptied or made volatile.
 */
#include "device/surface-cache.h"

#include <algorithm>
#include <cassert>
#include <chrono>
#include <optional>

#include "Plexa/Layout.h"
#include "Work/OutOfMemory.h"
#include "core/held-turns.h"
#include "core/log.h"
#include "core/settings.h"
#include "core/signpost.h"
#include "device/surface-cache-entry.h"

namespace VL {
namespace {

using EntryRef = Ref<SurfaceCacheEntry>;

// Counts another use of an entry that holds the wanted content. False if the system has reclaimed its pixels.
bool use(SurfaceCache& cache, SurfaceCacheEntry* entry, const SurfaceContent& wanted) {
  // A request without a holder leaves the previous one in place.
  if (wanted.holder) entry->content.holder = wanted.holder;
  // Must precede the update of usedAt. The reach grows at once but shrinks by half at most: with
  // clock 50, last use at 40 and an old reach of 30 it becomes max(10, 15, 1) = 15.
  entry->reach = std::max({cache.clock - entry->usedAt, entry->reach / 2, uint64_t{1}});
  entry->usedAt = cache.clock;
  entry->shared = entry->useCount++ > 0;
  entry->inFlight = entry->idle = false;
  cache.recount(*entry);
  cache.moveToEnd(entry);
  // A use that starts from a count of 0 has to make the surface non-volatile first. If that
  // returns false the use is counted all the same, so the caller must get the pixels rendered
  // again or give the use back.
  return entry->shared || SurfaceSetNonVolatile(entry->surface);
}

// Volatility of content that is found again: one more, at most kSurfaceVolatilityKept, so that it stays longer.
int32_t raised(int32_t volatility) {
  // 3 becomes 4 and 7 stays 7. The special values -1 and 8 pass through unchanged.
  return volatility >= 0 && volatility < kSurfaceVolatilityKept ? volatility + 1 : volatility;
}

// Checks a request. The result has no format if nothing is asked for.
SurfaceContent checked(SurfaceContent c, const char* function) {
  if (c.contextIndex && c.imageIndex) {
    vl_logger_cache().log(BWLog::Default,
                          "%{public}s  was passed contextIndex=%d and imageIndex=%d.  Ignoring imageIndex.\n", function,
                          c.contextIndex, c.imageIndex);
    c.imageIndex = 0;
  }
  if (c.identifier.empty() || !c.rect.width || !c.rect.height) c.format = 0;
  return c;
}

uint64_t signpostOf(const SurfaceContent& c) {
  return VL_VERBOSE_SIGNPOSTS() ? signpostID(c.contextIndex, c.imageIndex) : 0;
}

SurfaceUse refusedFill() {
  vl_logger_render().log(BWLog::Error, "An image can't be rendered from inside its own provider.");
  return {};
}

// The queue's address serves as its number, so a fill and those who wait for it name the same
// turn.
uint64_t turnOf(const Queue& q) { return reinterpret_cast<uint64_t>(q.get()); }

// Called on the cache's queue. The fill queue is recorded before the block is queued, so whoever
// finds the entry next knows where to wait.
void fill(SurfaceCache& cache, const EntryRef& entry, const Queue& queue, SurfaceFillBlock block) {
  entry->fillQueue = queue;
  entry->fillFailed = false;
  cache.statistics.bytesFilled += entry->memorySize;
  // The innermost turn is read here, while the request is being made, not when the block runs. The
  // captured reference keeps the entry alive until then.
  auto filling = [&cache, entry, block = std::move(block), waiter = HeldTurn::innermost(), id = turnOf(queue)] {
    const HeldTurn turns(waiter), own(id);
    const Signpost signpost(vl_signpost_log_cache(), signpostOf(entry->content), "CacheEntryFillAsync");
    const auto start = std::chrono::steady_clock::now();
    // Stays false unless the block returns true, so a fill that is cut short counts as failed.
    bool filled = false;
    work::tryAllocating([&] { filled = block(entry->surface); });
    cache.fillNanoseconds += (std::chrono::steady_clock::now() - start) / std::chrono::nanoseconds(1);
    if (filled) return;
    // Done before the fill's own block ends, so a thread that waits on the fill queue sees the
    // failure afterwards. Emptying the entry keeps the bad pixels from being found again.
    cache.queue->sync([&] {
      entry->empty();
      entry->fillFailed = true;
    });
  };
  work::retryAllocating([&] { queue->async(std::move(filling)); });
}

// Returns the entry's surface, of which a use was counted already, and waits if it is still being filled. The cache
// isn't blocked meanwhile. `granted` is a queue for which the caller already holds a TurnWait.
SurfaceUse filledSurface(SurfaceCache& cache, const EntryRef& entry, const char* reason, const Queue& granted = {}) {
  // Taken first, so that the use already counted is given back on the early return and on failure
  // too.
  SurfaceUse surface(entry->surface);
  const Queue filling = cache.queue->sync([&] { return entry->fillQueue; });
  if (filling) {
    // Declared outside the condition so that the wait is still held during the sync below.
    std::optional<TurnWait> wait;
    if (filling != granted && !wait.emplace(turnOf(filling))) return refusedFill();
    // The empty block is queued behind the fill, so when it has run, the fill is over.
    filling->sync([] {});
  }
  const bool failed = cache.queue->sync([&] {
    cache.log(reason);
    return entry->fillFailed;
  });
  return failed ? SurfaceUse() : std::move(surface);
}

}  // namespace

SurfaceUse::~SurfaceUse() {
  // The cache ignores surfaces that it has no entry for, so a handle may hold one from elsewhere.
  if (surface_) ReturnSurfaceToCache(std::move(surface_));
}

SurfaceUse GetSurfaceFromCache(const SurfaceContent& wanted, ISize steps, int32_t volatility, bool& needsFill,
                               const std::vector<Ref<Plexa>>* preferred) {
  needsFill = false;
  const SurfaceContent content = checked(wanted, __func__);
  if (!content.format) return {};
  SurfaceCache& cache = SurfaceCache::shared();
  return cache.queue->sync([&]() -> SurfaceUse {
    const IRect& r = content.rect;
    const Signpost signpost(vl_signpost_log_cache(), signpostOf(content), __func__, "cid:%u iid:%u [%d %d %zu %zu]",
                            content.contextIndex, content.imageIndex, r.x, r.y, r.width, r.height);
    cache.statistics.requests++;
    SurfaceCacheEntry* entry = cache.find(content);
    if (entry) {
      entry->volatility = raised(volatility);
      // The caller renders these pixels itself, so there is no queue on which others could wait
      // for them.
      entry->fillQueue = nullptr;
      needsFill = !use(cache, entry, content);
      cache.statistics.purgedHits += needsFill;
    } else {
      // Rounds up to a multiple of the step, which must not be 0: 300 with step 256 gives 555 /
      // 256 * 256 = 512, while 256 stays 256.
      const auto up = [](uint64_t size, uint64_t step) { return (size + step - 1) / step * step; };
      entry = cache.provide(content, {up(r.width, steps.width), up(r.height, steps.height)}, volatility, preferred);
      // False if no entry could be provided; the result is then an empty SurfaceUse.
      needsFill = entry;
    }
    cache.updatePeaks();
    cache.log("GetSurfaceFromCache");
    return entry ? SurfaceUse(entry->surface) : SurfaceUse();
  });
}

SurfaceUse GetSurfaceFromCacheAndFill(const SurfaceContent& wanted, const Queue& fillQueue, SurfaceFillBlock block) {
  SurfaceContent content = checked(wanted, __func__);
  if (!content.format || !fillQueue || !block) return {};
  // Waiting for a queue from inside one of its own blocks would never end.
  if (fillQueue->isCurrent()) return refusedFill();
  // Get the permission to wait before the block is queued. The block runs with the turns that its callers hold, so none
  // of them may return before it ends.
  const TurnWait wait(turnOf(fillQueue));
  if (!wait) return refusedFill();
  content.properties = {};
  if (const uint32_t plain = equivalent_uncompressed_format(content.format); plain != content.format) {
    vl_logger_cache().log(BWLog::Default,
                          "%{public}s  was passed compressed format '%{public}.4s'.  Ignoring compression.\n", __func__,
                          codeText(content.format, "%u"));
    // Replaced before the lookup, so compressed and plain requests for the same content share an
    // entry.
    content.format = plain;
  }
  SurfaceCache& cache = SurfaceCache::shared();
  const EntryRef entry = cache.queue->sync([&]() -> EntryRef {
    cache.statistics.requests++;
    EntryRef found = cache.find(content);
    bool filled = false;
    if (found) {
      found->volatility = 1;
      filled = use(cache, found.get(), content);
      cache.statistics.purgedHits += !filled;
    } else {
      found = cache.provide(content, {content.rect.width, content.rect.height}, 1, nullptr);
    }
    // Queued in the same block as the lookup. Otherwise another request could find the entry in
    // between and take its unwritten pixels for finished ones. A purged entry is filled again like
    // a new one.
    if (found && !filled) fill(cache, found, fillQueue, std::move(block));
    cache.updatePeaks();
    return found;
  });
  // The turn is already held for this queue only. An entry that is being filled on another queue
  // needs a wait of its own.
  return entry ? filledSurface(cache, entry, "GetSurfaceFromCacheAndFill", fillQueue) : SurfaceUse();
}

SurfaceUse GetFilledSurfaceAround(const SurfaceContent& wanted, IRect& held) {
  const SurfaceContent content = checked(wanted, __func__);
  if (!content.format) return {};
  SurfaceCache& cache = SurfaceCache::shared();
  const EntryRef entry = cache.queue->sync([&]() -> EntryRef {
    SurfaceCacheEntry* found = cache.findAround(content);
    if (!found) return nullptr;
    // Tested before the use is counted, so an entry whose pixels are gone can be emptied without a
    // use to undo.
    if (!found->useCount && !SurfaceSetNonVolatile(found->surface)) {
      found->empty();
      return nullptr;
    }
    cache.statistics.requests++;
    use(cache, found, content);
    held = found->content.rect;
    cache.updatePeaks();
    return found;
  });
  return entry ? filledSurface(cache, entry, __func__) : SurfaceUse();
}

SurfaceUse GetValidSurfaceFromCache(const SurfaceContent& wanted, int32_t volatility) {
  const SurfaceContent content = checked(wanted, __func__);
  if (!content.format) return {};
  SurfaceCache& cache = SurfaceCache::shared();
  return cache.queue->sync([&]() -> SurfaceUse {
    SurfaceCacheEntry* entry = cache.find(content);
    if (!entry || !entry->isLive()) return {};
    // As above, reclaimed pixels are noticed before anything is counted, and the caller gets
    // nothing instead of a surface to fill.
    if (!entry->useCount && !SurfaceSetNonVolatile(entry->surface)) {
      entry->empty();
      return {};
    }
    cache.statistics.requests++;
    entry->volatility = raised(volatility);
    use(cache, entry, content);
    cache.updatePeaks();
    cache.log("GetValidSurfaceFromCache");
    return SurfaceUse(entry->surface);
  });
}

SurfaceUse RetainSurfaceFromCache(const Ref<Plexa>& surface) {
  SurfaceCache& cache = SurfaceCache::shared();
  // The count rises later, on the queue. This relies on the queue's order: the block must run
  // before the one that the returned handle queues when it ends.
  cache.queue->soon([&cache, surface] {
    if (SurfaceCacheEntry* entry = cache.find(surface)) {
      entry->useCount++;
      cache.recount(*entry);
    }
    cache.updatePeaks();
    cache.log("RetainSurfaceFromCache");
  });
  return SurfaceUse(surface);
}

void ReturnSurfaceToCache(Ref<Plexa> surface) {
  SurfaceCache& cache = SurfaceCache::shared();
  cache.queue->soon([&cache, surface = std::move(surface)] {
    SurfaceCacheEntry* entry = cache.find(surface);
    if (!entry) return;
    assert(entry->useCount > 0);
    entry->usedAt = cache.clock;
    // Read before this entry is recounted, so its own return has no influence. If nothing is kept,
    // the scan of all entries below is spared.
    const bool anyKept = cache.sums().kept;
    --entry->useCount;
    cache.recount(*entry);
    if (!entry->useCount) {
      // Matches unused content of a context that is to be kept and that the system could still
      // reclaim.
      const auto keptBeforeIt = [&](const EntryRef& e) {
        return e->volatility >= kSurfaceVolatilityKept && !e->useCount && e->content.contextIndex &&
               !e->content.identifier.empty() && SurfaceIsVolatileNonEmpty(e->surface);
      };
      // The order of the cases matters. While unused kept content exists, an entry of volatility 3
      // is emptied at once: the system reclaims volatile surfaces in any order and might take the
      // kept one first. An entry of 7 turns volatile instead, and one of 8 is left as it is.
      if (entry->content.properties.allocateFromSuperbuffer || entry->abandoned)
        cache.remove(entry);
      else if (entry->volatility == kSurfaceVolatilityInFlight || entry->promised)
        entry->empty();
      else if (entry->volatility < kSurfaceVolatilityKept && anyKept &&
               std::any_of(cache.entries.begin(), cache.entries.end(), keptBeforeIt))
        entry->empty();
      else if (entry->volatility != kSurfaceVolatilityResident)
        SurfaceSetVolatile(entry->surface, entry->volatility);
      cache.evict();
    }
    cache.updatePeaks();
    cache.log("ReturnSurfaceToCache");
  });
}

}  // namespace VL
