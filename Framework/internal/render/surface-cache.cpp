/*
 * Lends out surfaces by the content they hold, so that equal requests share pixels and misses can
 * reuse memory. The entries form one list, least recently used first, which is walked and changed
 * only on the cache's queue. A request finds an entry or provides one, counts a use and wraps the
 * surface in a `SurfaceUse`, whose destructor gives that use back. The last return decides whether
 * the pixels stay as volatile memory, are emptied or go with their entry, and then brings the
 * cache back to its limits. Filling runs on the caller's queue, outside the cache's.
 */
#include "render/surface-cache.h"

#include <algorithm>
#include <cassert>
#include <chrono>
#include <map>

#include "Plexa/Layout.h"
#include "Work/Events.h"
#include "Work/Limits.h"
#include "Work/Shortage.h"
#include "core/held-turns.h"
#include "core/log.h"
#include "core/settings.h"
#include "core/signpost.h"
#include "render/surface-cache-entry.h"

namespace VL {
namespace {

using EntryRef = Ref<SurfaceCacheEntry>;

constexpr size_t kRoomCount = 256;      // up to this many, new surfaces are made rather than old ones given new content
constexpr size_t kImageCount = 513;     // from here on, images lose content that they still have
constexpr size_t kLargestCount = 1024;  // and from here on, whatever may go does

using ReleaseBlock = std::function<void(const Ref<Plexa>&)>;
// Allocated once and never destroyed, so work that is still queued while the process exits finds
// it intact. It is touched on the cache's queue only.
std::map<Queue, ReleaseBlock>& releaseBlocks() {
  static auto* const blocks = new std::map<Queue, ReleaseBlock>;
  return *blocks;
}

// Takes the entry out; texture managers let go of what they made over the surface.
void remove(SurfaceCache& cache, std::list<EntryRef>::iterator at) {
  // Erasing may destroy the entry, so the surface is copied out first. Each block gets its own
  // reference and runs later on its own queue, when the entry is gone.
  const Ref<Plexa> surface = (*at)->surface;
  cache.entries.erase(at);
  if (!surface) return;
  for (auto& [queue, block] : releaseBlocks()) queue->async([block = block, surface] { block(surface); });
}
// For callers that hold a pointer rather than a list position; does nothing if the entry has
// already left the list.
void remove(SurfaceCache& cache, const SurfaceCacheEntry* entry) {
  const auto at = std::find_if(cache.entries.begin(), cache.entries.end(), [&](auto& e) { return e.get() == entry; });
  if (at != cache.entries.end()) remove(cache, at);
}

// Takes out the entries that nobody uses and that the test picks, the least recently used first.
template <class Test>
bool removeUnused(SurfaceCache& cache, Test test) {
  const size_t before = cache.entries.size();
  for (auto i = cache.entries.begin(); i != cache.entries.end();) {
    // The iterator moves on before the removal, because erasing a list element invalidates only
    // the iterators to that element.
    const auto at = i++;
    if (!(*at)->useCount && test(**at)) remove(cache, at);
  }
  return cache.entries.size() != before;
}

// Also called from inside the cache, when it is refused the memory for an entry.
void relievePressure() {
  SurfaceCache& cache = SurfaceCache::shared();
  const auto sweep = [&] {
    const bool any = removeUnused(cache, [](auto&) { return true; });
    cache.updateVolatility();
    if (any) cache.log("MemoryPreasure");
  };
  // Waiting for the queue from a block that runs on it would never end, so there the sweep runs
  // directly.
  cache.queue->isCurrent() ? sweep() : cache.queue->sync(sweep);
}

// The system takes volatile pages only when the whole machine runs short, and never their addresses. So unless the
// cache is given a capacity, what lies unused in it stays a small part of what the process may have.
uint64_t mostUnusedBytes() {
  constexpr uint64_t kMost = 1 << 30;
  // An eighth of the usable memory, at most 1 GiB: 4 GiB give 512 MiB, 16 GiB give 1 GiB. A
  // capacity other than UINT64_MAX lifts this limit, and the capacity governs alone.
  return VL_SURFACE_CACHE_CAPACITY() != UINT64_MAX ? UINT64_MAX : std::min(work::usableMemory() / 8, kMost);
}

uint64_t unusedBytes(const SurfaceCache& cache) {
  uint64_t bytes = 0;
  for (auto& e : cache.entries) bytes += e->useCount ? 0 : e->memorySize;
  return bytes;
}

// Ordinary entries go in the first pass, prior ones only if that wasn't enough. The test lowers
// `bytes` as it picks, so removal stops as soon as the limit is met: with a limit of 512 MiB and
// 600 MiB unused in entries of 60, two go and 480 remain.
void trimUnused(SurfaceCache& cache) {
  const uint64_t most = mostUnusedBytes();
  uint64_t bytes = unusedBytes(cache);
  for (const bool prior : {false, true})
    if (bytes > most)
      removeUnused(cache, [&](const SurfaceCacheEntry& e) {
        if (bytes <= most || e.isPrior() != prior) return false;
        bytes -= e.memorySize;
        return true;
      });
}

// Brings the cache back to its limits: what nobody uses goes, the oldest first, and content to be kept before others
// last.
void evict(SurfaceCache& cache) {
  trimUnused(cache);
  const uint64_t capacity = VL_SURFACE_CACHE_CAPACITY();
  uint64_t bytes = cache.totalBytes();
  size_t count = cache.entries.size();
  std::vector<SurfaceCacheEntry*> candidates;
  if (bytes <= capacity && count <= kRoomCount) return;
  // Room for every entry is reserved up front, so that the walk below never allocates. An
  // allocation that is refused may sweep this same list.
  if (!work::hadMemoryFor([&] { candidates.reserve(count); })) return;  // until the next time
  for (const bool prior : {false, true})
    for (auto& e : cache.entries) {
      if (bytes <= capacity && count <= kRoomCount) break;
      if (e->isPrior() != prior || e->useCount > 0) continue;
      // Sizes and counts are lowered as if the entry were gone, so just enough candidates are
      // gathered: 258 entries within the capacity give at most two. Nothing is removed until the
      // walk is over.
      candidates.push_back(e.get());
      bytes -= e->memorySize;
      count--;
    }

  ImageIndex image = 0;  // one image with live content is enough to stop at
  for (SurfaceCacheEntry* e : candidates) {
    // Entries of no image go unconditionally. Those of an image go only until the first one that
    // is live or has no identifier; after that the rest of the images' entries stay, even over the
    // limits, unless the list is longer than `kLargestCount`.
    if (cache.entries.size() > kLargestCount || !e->content.imageIndex) {
      remove(cache, e);
    } else if (!image) {
      if (!e->content.identifier.empty() && !e->isLive())
        remove(cache, e);
      else
        image = e->content.imageIndex;
    }
  }
}

SurfaceCacheEntry* find(SurfaceCache& cache, const SurfaceContent& content) {
  for (auto& e : cache.entries)
    if (e->holds(content)) return e.get();
  return nullptr;
}
SurfaceCacheEntry* find(SurfaceCache& cache, const Ref<Plexa>& surface) {
  for (auto& e : cache.entries)
    if (surface && e->surface == surface) return e.get();
  return nullptr;
}

// An entry that may take the content, of a size between the two; none when a new surface is the better choice.
SurfaceCacheEntry* choose(SurfaceCache& cache, const SurfaceContent& content, ISize least, ISize most, bool room,
                          bool& inUse, const std::vector<Ref<Plexa>>* preferred) {
  // The list is walked oldest first and each pointer keeps its first match, so each stands for the
  // least recently used of its kind. They are tried at the end in order of preference. Size,
  // format and properties must fit for all of them.
  SurfaceCacheEntry *inFlight = nullptr, *free = nullptr, *ofNoImage = nullptr, *ofAnImage = nullptr;
  ImageIndex liveImage = 0;
  inUse = false;
  for (auto& e : cache.entries) {
    const SurfaceContent& c = e->content;
    if (!e->surface || e->size.width < least.width || e->size.width > most.width || e->size.height < least.height ||
        e->size.height > most.height || c.format != content.format || !(c.properties == content.properties))
      continue;
    // An entry in use is taken only if it merely waits for the device, and only by the same
    // context. Other fitting ones set `inUse`, which feeds the statistics.
    if (e->useCount > 0) {
      // The work of one context runs in order, so what only waits for the last reader's end can be written after it.
      if (VL_USE_INFLIGHT_INTERMEDIATES() && !inFlight && e->inFlight && e->volatility == kSurfaceVolatilityInFlight &&
          c.contextIndex == content.contextIndex)
        inFlight = e.get();
      else if (!inFlight)
        inUse = true;
      continue;
    }
    // Only unused entries are held to the preferred surfaces; one in flight has already been
    // considered above.
    if (preferred && std::find(preferred->begin(), preferred->end(), e->surface) == preferred->end()) continue;
    if (e->isLive()) {
      // Once live content of an image has been met, named content of images that is no longer live
      // doesn't count as free. Entries without an image or an identifier still do.
      if (!liveImage) liveImage = c.imageIndex;
    } else if (!free && !(liveImage && c.imageIndex && !c.identifier.empty())) {
      free = e.get();
    }
    // Kept content is never overwritten while it is live. Below that level live content is a
    // fallback, and with preferred surfaces it doesn't matter whether it belongs to an image.
    if (e->volatility >= kSurfaceVolatilityKept) continue;
    SurfaceCacheEntry*& fallback = preferred || !c.imageIndex ? ofNoImage : ofAnImage;
    if (!fallback) fallback = e.get();
  }
  if (inFlight) return inFlight;
  // With room to spare, finding nothing free gives null, and the caller makes a new surface
  // instead of destroying live content.
  if (room || free) return free;
  if (ofNoImage) return ofNoImage;
  // One image's live content gives way only to another image's, and only in a list of at least
  // `kImageCount` entries.
  return content.imageIndex && cache.entries.size() >= kImageCount ? ofAnImage : nullptr;
}

// The end of the list is the most recently used side. Splicing relinks the element, so pointers
// and iterators to it stay valid; the entry must be in the list.
void moveToEnd(SurfaceCache& cache, const SurfaceCacheEntry* entry) {
  const auto at = std::find_if(cache.entries.begin(), cache.entries.end(), [&](auto& e) { return e.get() == entry; });
  cache.entries.splice(cache.entries.end(), cache.entries, at);
}

// After a miss: an entry that holds nothing yet but has the content's name and one use.
SurfaceCacheEntry* provide(SurfaceCache& cache, const SurfaceContent& content, ISize size, int32_t volatility,
                           const std::vector<Ref<Plexa>>* preferred) {
  cache.statistics.missed++;
  const ISize least{content.rect.width, content.rect.height};
  const uint64_t bytes = CreateSurfaceMemorySize(size.width, size.height, 0, content.format);
  // A new surface must fit three limits at once: total bytes, number of entries, and the bytes
  // that may lie unused.
  const bool room = bytes + cache.totalBytes() < VL_SURFACE_CACHE_CAPACITY() && cache.entries.size() < kRoomCount &&
                    bytes + unusedBytes(cache) <= mostUnusedBytes();
  bool inUse = false;
  // The preferred surfaces are tried first, as if there were no room, so that one of them is
  // reused even at the cost of live content. Only if none fits does the general choice follow.
  SurfaceCacheEntry* entry = preferred ? choose(cache, content, least, size, false, inUse, preferred) : nullptr;
  if (!entry) entry = choose(cache, content, least, size, room, inUse, nullptr);
  cache.statistics.inUseMisses += inUse;

  if (!entry) {
    const EntryRef made = make<SurfaceCacheEntry>(content, size);
    if (!made->surface) {
      cache.logAllocationFailure(content, size);
      return nullptr;
    }
    cache.statistics.countAllocated++;
    cache.statistics.bytesAllocated += made->memorySize;
    made->volatility = volatility;
    // The use is counted before `evict` runs. Eviction passes over entries in use, so the new one
    // survives and the returned pointer stays valid.
    made->useCount = 1;
    cache.entries.push_back(made);
    evict(cache);
    return made.get();
  }
  cache.statistics.recycledMisses++;
  entry->content = content;
  entry->volatility = volatility;
  entry->fillQueue = nullptr;
  // Flags of the former content must not carry over; a leftover `abandoned`, for instance, would
  // remove the entry at its next last return.
  entry->fillFailed = entry->idle = entry->inFlight = entry->shared = entry->promised = entry->abandoned = false;
  // Old pixels are dropped only if nobody used the entry. One taken in flight had a use already,
  // and the device may still be reading it.
  if (++entry->useCount == 1) SurfaceSetVolatileEmpty(entry->surface);
  SurfaceSetNonVolatile(entry->surface);
  moveToEnd(cache, entry);
  return entry;
}

// Another use of an entry that holds what is asked for; false when the system has taken the pixels.
bool use(SurfaceCache& cache, SurfaceCacheEntry* entry) {
  // `shared` tells whether somebody had the entry before this use. If so, its surface is already
  // non-volatile and needn't be asked; otherwise the answer to making it so tells whether the
  // pixels survived. The use is counted either way, so after false the caller owns an entry to be
  // filled.
  entry->shared = entry->useCount++ > 0;
  entry->inFlight = entry->idle = false;
  moveToEnd(cache, entry);
  return entry->shared || SurfaceSetNonVolatile(entry->surface);
}

// Content that is asked for again at a level below the kept ones is kept for the rest of the frame.
int32_t raised(int32_t volatility) {
  // Negative levels have a meaning of their own and pass through unchanged, as do levels that are
  // already kept.
  return volatility >= 0 && volatility < kSurfaceVolatilityKept ? volatility + 1 : volatility;
}

// The content as the cache keeps it; without a format when there is nothing to ask for.
SurfaceContent checked(SurfaceContent c, const char* function) {
  if (c.contextIndex && c.imageIndex) {
    vl_logger_cache().log(BWLog::Default,
                          "%{public}s  was passed contextIndex=%d and imageIndex=%d.  Ignoring imageIndex.\n", function,
                          c.contextIndex, c.imageIndex);
    // Content belongs to a context or to an image, never to both, and the context wins.
    c.imageIndex = 0;
  }
  if (c.identifier.empty() || !c.rect.width || !c.rect.height) c.format = 0;
  return c;
}

uint64_t signpostOf(const SurfaceContent& c) {
  return VL_VERBOSE_SIGNPOSTS() ? signpostID(c.contextIndex, c.imageIndex) : 0;
}

void fill(SurfaceCache& cache, const EntryRef& entry, const Queue& queue, SurfaceFillBlock block) {
  // Set while still on the cache's queue, so whoever finds the entry next knows where to wait for
  // its pixels.
  entry->fillQueue = queue;
  entry->fillFailed = false;
  cache.statistics.bytesFilled += entry->memorySize;
  // The block holds a reference to the entry, which may leave the list before the filling is done.
  auto filling = [&cache, entry, block = std::move(block), waiter = HeldTurn::innermost()] {
    const HeldTurn turns(waiter);
    const Signpost signpost(vl_signpost_log_cache(), signpostOf(entry->content), "CacheEntryFillAsync");
    const auto start = std::chrono::steady_clock::now();
    // Stays false if memory runs out inside the block, which then counts as a failed fill.
    bool filled = false;
    work::hadMemoryFor([&] { filled = block(entry->surface); });
    cache.fillNanoseconds += (std::chrono::steady_clock::now() - start) / std::chrono::nanoseconds(1);
    if (filled) return;
    // Entries change on the cache's queue only, so the fill queue waits for it here. The cache's
    // queue must therefore never wait for a fill queue.
    cache.queue->sync([&] {
      entry->empty();
      entry->fillFailed = true;
    });
  };
  work::insistOn([&] { queue->async(std::move(filling)); });
}

}  // namespace

SurfaceCache::SurfaceCache() : queue(work::Queue::create("VL::SurfaceCacheQueue")) {
  work::onMemoryPressure(relievePressure);
}

SurfaceCache& SurfaceCache::shared() {
  static auto* const cache = new SurfaceCache;
  return *cache;
}

SurfaceUse::~SurfaceUse() {
  // A use that is empty or was moved from has nothing to give back, so each use is returned once.
  if (surface_) ReturnSurfaceToCache(std::move(surface_));
}

// Returns a surface with one use, or nothing for unusable content or a failed allocation. After
// `needsFill` the caller must write the pixels, as the entry can already be found under its name.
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
    SurfaceCacheEntry* entry = find(cache, content);
    if (entry) {
      entry->volatility = raised(volatility);
      entry->fillQueue = nullptr;
      // A hit can still need filling: the entry kept its name, but the system took its pixels
      // while they were volatile.
      needsFill = !use(cache, entry);
      cache.statistics.purgedHits += needsFill;
    } else {
      // Rounds up to a multiple of the step, which must not be zero: 130 with a step of 64 becomes
      // 193 / 64 * 64 = 192. Nearby sizes can then reuse each other's surfaces.
      const auto up = [](uint64_t size, uint64_t step) { return (size + step - 1) / step * step; };
      entry = provide(cache, content, {up(r.width, steps.width), up(r.height, steps.height)}, volatility, preferred);
      needsFill = entry;
    }
    cache.updateVolatility();
    cache.log("GetSurfaceFromCache");
    // The use was counted above; `SurfaceUse` only takes charge of returning it.
    return entry ? SurfaceUse(entry->surface) : SurfaceUse();
  });
}

SurfaceUse GetSurfaceFromCacheAndFill(const SurfaceContent& wanted, const Queue& fillQueue, SurfaceFillBlock block) {
  SurfaceContent content = checked(wanted, __func__);
  if (!content.format || !fillQueue || !block) return {};
  // The wait further down would be for the very queue that is running this call, and would never
  // end.
  if (fillQueue->isCurrent()) {
    vl_logger_render().log(BWLog::Error, "An image can't be rendered from inside its own provider.");
    return {};
  }
  content.properties = {};
  if (const uint32_t plain = equivalent_uncompressed_format(content.format); plain != content.format) {
    vl_logger_cache().log(BWLog::Default,
                          "%{public}s  was passed compressed format '%{public}.4s'.  Ignoring compression.\n", __func__,
                          codeText(content.format, "%u"));
    content.format = plain;
  }
  SurfaceCache& cache = SurfaceCache::shared();
  const EntryRef entry = cache.queue->sync([&]() -> EntryRef {
    cache.statistics.requests++;
    EntryRef found = find(cache, content);
    bool filled = false;
    if (found) {
      found->volatility = 1;
      // If somebody else has the entry, this is true even while its filling is under way. No
      // second fill is started, and the wait below covers both callers.
      filled = use(cache, found.get());
      cache.statistics.purgedHits += !filled;
    } else {
      found = provide(cache, content, {content.rect.width, content.rect.height}, 1, nullptr);
    }
    if (found && !filled) fill(cache, found, fillQueue, std::move(block));
    cache.updateVolatility();
    return found;
  });
  if (!entry) return {};
  // Taken charge of before the waiting, so that the use goes back to the cache even when the
  // filling fails.
  SurfaceUse surface(entry->surface);
  // Whoever finds the entry while it is being filled waits too. Nothing else is held up.
  const Queue filling = cache.queue->sync([&] { return entry->fillQueue; });
  // An empty block comes after the fill that was queued earlier, so its end means that the fill
  // has ended. The wait is off the cache's queue, which a failing fill needs.
  if (filling) filling->sync([] {});
  const bool failed = cache.queue->sync([&] {
    cache.log("GetSurfaceFromCacheAndFill");
    return entry->fillFailed;
  });
  return failed ? SurfaceUse() : std::move(surface);
}

// Gives only pixels that exist already: a miss makes no entry and counts as no request.
SurfaceUse GetValidSurfaceFromCache(const SurfaceContent& wanted, int32_t volatility) {
  const SurfaceContent content = checked(wanted, __func__);
  if (!content.format) return {};
  SurfaceCache& cache = SurfaceCache::shared();
  return cache.queue->sync([&]() -> SurfaceUse {
    SurfaceCacheEntry* entry = find(cache, content);
    if (!entry || !entry->isLive()) return {};
    // Pixels of an unused entry must be secured before they are promised to anyone. If the system
    // has taken them, the entry is emptied so that it isn't offered again. The result of `use`
    // below can then be ignored.
    if (!entry->useCount && !SurfaceSetNonVolatile(entry->surface)) {
      entry->empty();
      return {};
    }
    cache.statistics.requests++;
    entry->volatility = raised(volatility);
    use(cache, entry);
    cache.updateVolatility();
    cache.log("GetValidSurfaceFromCache");
    return SurfaceUse(entry->surface);
  });
}

// The count goes up on the queue, ahead of the return that the new `SurfaceUse` will queue later.
// For a surface that the cache doesn't know, both steps leave the entries alone.
SurfaceUse RetainSurfaceFromCache(const Ref<Plexa>& surface) {
  SurfaceCache& cache = SurfaceCache::shared();
  cache.queue->soon([&cache, surface] {
    if (SurfaceCacheEntry* entry = find(cache, surface)) entry->useCount++;
    cache.updateVolatility();
    cache.log("RetainSurfaceFromCache");
  });
  return SurfaceUse(surface);
}

// Does nothing for surfaces that have left the cache or never were in it. Only the last return
// changes what becomes of the pixels.
void ReturnSurfaceToCache(Ref<Plexa> surface) {
  SurfaceCache& cache = SurfaceCache::shared();
  cache.queue->soon([&cache, surface = std::move(surface)] {
    SurfaceCacheEntry* entry = find(cache, surface);
    if (!entry) return;
    assert(entry->useCount > 0);
    if (--entry->useCount == 0) {
      // Unused content of a context at the kept level whose pixels are still there. While such an
      // entry exists, content of a lower level is emptied on return and doesn't compete with it
      // for memory.
      const auto keptBeforeIt = [&](const EntryRef& e) {
        return e->volatility >= kSurfaceVolatilityKept && !e->useCount && e->content.contextIndex &&
               !e->content.identifier.empty() && SurfaceIsVolatileNonEmpty(e->surface);
      };
      // The order matters: entries that must leave the list come first, then those whose pixels
      // are of no further use. Only what passes all the tests becomes volatile at its level, and
      // resident content isn't made volatile at all.
      if (entry->content.properties.allocateFromSuperbuffer || entry->abandoned)
        remove(cache, entry);
      else if (entry->volatility == kSurfaceVolatilityInFlight || entry->promised)
        entry->empty();
      else if (entry->volatility < kSurfaceVolatilityKept &&
               std::any_of(cache.entries.begin(), cache.entries.end(), keptBeforeIt))
        entry->empty();
      else if (entry->volatility != kSurfaceVolatilityResident)
        SurfaceSetVolatile(entry->surface, entry->volatility);
      // An entry has just become unused, so the limits are checked again. `entry` may be gone from
      // here on.
      evict(cache);
    }
    cache.updateVolatility();
    cache.log("ReturnSurfaceToCache");
  });
}

namespace {

// Does something to each entry that the test picks, soon.
template <class Test, class Change>
void change(const char* reason, Test test, Change change) {
  SurfaceCache& cache = SurfaceCache::shared();
  // The test and the change are copied, as the caller's are gone when this runs. `reason` is kept
  // as a bare pointer and must outlive the call, as string literals do.
  cache.queue->soon([&cache, reason, test, change] {
    bool any = false;
    for (auto& e : cache.entries)
      if (test(*e)) {
        change(*e);
        any = true;
      }
    if (!any) return;
    cache.updateVolatility();
    cache.log(reason);
  });
}

// Pixels in use stay for their readers; the in-flight level makes the last return empty them.
// Unused ones are emptied at once.
void forget(SurfaceCacheEntry& e) {
  if (e.useCount > 0)
    e.volatility = kSurfaceVolatilityInFlight;
  else
    e.empty();
}

}  // namespace

// A surface that was shared isn't marked, because another user may still want the content after
// the device's last read.
void MarkSurfaceInFlight(const Ref<Plexa>& surface) {
  change(
      "MarkSurfaceInFlight", [surface](auto& e) { return e.surface == surface; },
      [](SurfaceCacheEntry& e) { e.inFlight = !e.shared; });
}

void SetSurfaceContentPromised(const Ref<Plexa>& surface, bool promised) {
  change(
      "SetSurfaceContentPromised", [surface](auto& e) { return e.surface == surface; },
      [promised](SurfaceCacheEntry& e) { e.promised = promised; });
}

void ForgetSurfaceContent(const Ref<Plexa>& surface) {
  change(
      "ForgetSurfaceContent", [surface](auto& e) { return surface && e.surface == surface; },
      [](SurfaceCacheEntry& e) {
        // Without an identifier no request can match the entry, since `checked` turns away empty
        // ones. Current users keep their surface.
        e.content.identifier.clear();
        forget(e);
      });
}

// Index 0 stands for no image and selects nothing.
void PurgeCacheEntriesForImage(ImageIndex i) {
  change("PurgeCacheEntriesForImage", [i](auto& e) { return i && e.content.imageIndex == i; }, forget);
}

// Surfaces that were emptied wait for other content; nobody may come for them now.
void PurgeCacheEntriesForContext(uint32_t c) {
  if (!c) return;
  SurfaceCache& cache = SurfaceCache::shared();
  cache.queue->soon([&cache, c] {
    // Unused entries go first, so those of this context that the loop below still meets are in
    // use. They are marked as abandoned, and their last return removes them.
    removeUnused(cache, [c](auto& e) { return e.content.contextIndex == c || e.content.identifier.empty(); });
    for (auto& e : cache.entries)
      if (e->content.contextIndex == c) {
        forget(*e);
        e->abandoned = true;
      }
    cache.updateVolatility();
    cache.log("PurgeCacheEntriesForContext");
  });
}

// Works in two steps over repeated calls. Each call marks the context's entries as idle, and any
// use clears the mark; an entry that still has it at the next call wasn't asked for in between and
// loses its content. Prior entries are marked but spared.
void ForgetIdleEntriesForContext(uint32_t c) {
  if (!c) return;
  SurfaceCache& cache = SurfaceCache::shared();
  cache.queue->soon([&cache, c] {
    const auto isIdle = [c](const SurfaceCacheEntry& e) {
      return e.content.contextIndex == c && e.idle && !e.isPrior();
    };
    removeUnused(cache, [&](auto& e) { return isIdle(e) && !e.isLive(); });  // no new content was of its size
    for (auto& e : cache.entries) {
      // The old mark is tested before the new one is set; the other way round, everything would be
      // emptied at the first call.
      if (isIdle(*e)) e->empty();
      if (e->content.contextIndex == c) e->idle = true;
    }
    cache.updateVolatility();
    cache.log("ForgetIdleEntriesForContext");
  });
}

// Kept content drops to one level below, where it may serve as a fallback for new content and be
// emptied on return like the rest.
void RegularizePriorityForContextEntries(uint32_t c) {
  change(
      "RegularizePriorityForContextEntries",
      [c](auto& e) { return e.content.contextIndex == c && e.volatility >= kSurfaceVolatilityKept; },
      [](SurfaceCacheEntry& e) { e.volatility = kSurfaceVolatilityKept - 1; });
}

// A queue can have one block only. The wait ensures that removals after this call reach the block.
void AddReleaseSurfaceBlock(const Queue& queue, ReleaseBlock block) {
  SurfaceCache::shared().queue->sync([&] {
    const bool added = releaseBlocks().emplace(queue, std::move(block)).second;
    assert(added);
    (void)added;
  });
}

// Once this returns, no further calls are queued for the block, but those queued before may still
// run.
void RemoveReleaseSurfaceBlock(const Queue& queue) {
  SurfaceCache::shared().queue->sync([&] { releaseBlocks().erase(queue); });
}

// Total seconds of all fills, failed ones included. It is read without going through the cache's
// queue.
float GetSurfaceCacheFillTime() { return static_cast<float>(SurfaceCache::shared().fillNanoseconds * 1e-9); }

uint64_t GetSurfaceCacheNonVolatileSize() {
  SurfaceCache& cache = SurfaceCache::shared();
  return cache.queue->sync([&] { return cache.totalBytes() - cache.volatileBytes; });
}

uint64_t GetSurfaceCachePeakNonVolatileSize() {
  SurfaceCache& cache = SurfaceCache::shared();
  return cache.queue->sync([&] { return cache.statistics.peakNonVolatile; });
}

// Counts only what the context has in use; context 0 has no entries of its own and gives 0.
uint64_t GetSurfaceCacheNonVolatileSizeForContext(uint32_t contextIndex) {
  SurfaceCache& cache = SurfaceCache::shared();
  return cache.queue->sync([&] {
    uint64_t bytes = 0;
    for (auto& e : cache.entries)
      if (contextIndex && e->content.contextIndex == contextIndex && e->useCount > 0) bytes += e->memorySize;
    return bytes;
  });
}

Ref<BWArray> CopyPeakNonVolatileList() {
  SurfaceCache& cache = SurfaceCache::shared();
  // Callers get a copy, so the cache's own list isn't shared with other threads; without a peak so
  // far it is an empty array.
  return cache.queue->sync([&] { return cache.peakList ? as<BWArray>(cache.peakList->copy()) : make<BWArray>(); });
}

uint64_t GetSurfaceCacheCountAllocated() {
  SurfaceCache& cache = SurfaceCache::shared();
  return cache.queue->sync([&] { return cache.statistics.countAllocated; });
}

// Restarts the allocation, fill and peak figures. Requests, hits, misses and the fill time go on
// counting.
void ResetCacheStatistics() {
  SurfaceCache& cache = SurfaceCache::shared();
  cache.queue->sync([&] {
    SurfaceCache::Statistics& s = cache.statistics;
    s.countAllocated = s.bytesAllocated = s.bytesFilled = s.peakCount = s.peakBytes = s.peakNonVolatile = 0;
    cache.peakList = nullptr;
    cache.log("ResetCacheStatistics");
  });
}

}  // namespace VL
