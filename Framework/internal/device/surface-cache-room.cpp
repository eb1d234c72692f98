// Which surfaces of the cache take new content, and which go. Unused surfaces are kept in the order of their last use,
// and new content takes the memory of an old one of its size. Content that was asked for again stays longer.
//
//   without                          measured cost
//   LostContent, or a learned reach  four frames in turn: CPU time of 15 ms for 3 (1080p), 64 ms for 14 (12 megapixels)
//   takeMemory()                     up to 25 % more memory
//   the trim of isSpare              10 to 20 % more memory in two of four heavy recipes
#include <algorithm>
#include <cassert>
#include <functional>
#include <map>

#include "Work/Events.h"
#include "Work/Limits.h"
#include "Work/OutOfMemory.h"
#include "core/settings.h"
#include "device/surface-cache-entry.h"

namespace VL {
namespace {

using EntryRef = Ref<SurfaceCacheEntry>;

// Limits for the number of surfaces. They are high, since memory is what counts: a sheet of photos has several small
// surfaces for each photo, and each costs little more than a memory mapping and a step in searches.
constexpr size_t kRoomCount = 4096;  // below this number of surfaces, new content gets a new one
// From this number on, content of images is overwritten although it is still valid.
constexpr size_t kImageCount = 6144;
constexpr size_t kLargestCount = 8192;  // above this number, any unused surface may be removed

// An intermediate's lifetime, in bytes rendered since its last use: four times the last reuse distance, and at least
// three times its size. So a video's intermediates are reused after a frame or two, while their memory is still in the
// CPU's caches. What lies before the filter whose slider moves is found again each time, and stays.
constexpr uint64_t kFew = 3, kSmall = 64 << 10;
uint64_t reachOf(const SurfaceCacheEntry& e) {
  constexpr uint64_t kPatience = 4, kLeast = 4 << 20;
  return std::max({kLeast, kFew * e.memorySize, kPatience * e.reach});
}

using ReleaseBlock = std::function<void(const Ref<Plexa>&)>;
std::map<Queue, ReleaseBlock>& releaseBlocks() {
  static auto* const blocks = new std::map<Queue, ReleaseBlock>;
  return *blocks;
}

// Also called on the cache's own queue, when an allocation for an entry fails.
void relievePressure() {
  SurfaceCache& cache = SurfaceCache::shared();
  const auto sweep = [&] {
    const bool any = cache.removeUnused([](auto&) { return true; });
    cache.updatePeaks();
    if (any) cache.log("MemoryPreasure");
  };
  cache.queue->isCurrent() ? sweep() : cache.queue->sync(sweep);
}

// Limit for unused surfaces. The system reclaims volatile pages only when the whole machine runs short of memory, and
// it never reclaims their addresses. So without a set capacity, unused surfaces may only take a small part of the
// process's memory.
uint64_t mostUnusedBytes() { return VL_SURFACE_CACHE_CAPACITY() != UINT64_MAX ? UINT64_MAX : work::idleMemory(); }

using Test = std::function<bool(const SurfaceCacheEntry&)>;

uint64_t unusedBytes(const SurfaceCache& cache, const Test& test) {
  uint64_t bytes = 0;
  for (auto& e : cache.entries) bytes += !e->useCount && test(*e) ? e->memorySize : 0;
  return bytes;
}

Test isWorth(const SurfaceCache& cache, SurfaceCache::Worth worth) {
  return [&cache, worth](const SurfaceCacheEntry& e) { return cache.worthOf(e) == worth; };
}

// A quarter is left for content that is never found again, whose memory would otherwise be allocated anew each time.
uint64_t mostFoundBytes() { return std::min<uint64_t>(VL_SURFACE_CACHE_CAPACITY(), mostUnusedBytes()) / 4 * 3; }
uint64_t foundBytes(const SurfaceCache& cache) {
  return unusedBytes(cache, isWorth(cache, SurfaceCache::Worth::Found));
}

constexpr auto kWorths = {SurfaceCache::Worth::None, SurfaceCache::Worth::NeverFound, SurfaceCache::Worth::Found,
                          SurfaceCache::Worth::Prior};

// Removes the least recently used entries that pass the test, until at most `most` bytes of them are left. `bytes` is
// the size of all entries that pass.
void trim(SurfaceCache& cache, uint64_t bytes, uint64_t most, const Test& test) {
  const auto goes = [&](const SurfaceCacheEntry& e) {
    if (bytes <= most || !test(e)) return false;
    bytes -= e.memorySize;
    return true;
  };
  if (bytes > most) cache.removeUnused(std::ref(goes));  // std::ref, since there may be no memory for a copy
}

void trimUnused(SurfaceCache& cache) {
  constexpr uint64_t kSpare = 64 << 20;  // bytes of spare surfaces that are always allowed, for new content
  constexpr uint64_t kStep = 16;         // the next search waits until the cache has grown by 1/16 of `least`
  const uint64_t least = std::min({kSpare, mostFoundBytes(), mostUnusedBytes()});
  const uint64_t news = cache.clock + cache.sums().unusedBytes;
  if (cache.sums().unusedBytes <= least || news < cache.nextTrim) return;
  // All tiles of a large image become unused at the same time, and are reused one by one. So a surface is spare only
  // after a long time, measured in rendered bytes.
  const uint64_t round = work::idleMemory();
  const Test isSpare = [&cache, round](const SurfaceCacheEntry& e) {
    return cache.worthOf(e) == SurfaceCache::Worth::None && cache.clock - e.usedAt > std::max(round, 2 * reachOf(e));
  };
  trim(cache, unusedBytes(cache, isSpare), kSpare, isSpare);
  for (const auto worth : kWorths) trim(cache, cache.sums().unusedBytes, mostUnusedBytes(), isWorth(cache, worth));
  cache.nextTrim = cache.clock + cache.sums().unusedBytes + least / kStep;
}

uint64_t bytesOfContext(const SurfaceCache& cache, uint32_t index) {
  uint64_t bytes = 0;
  for (auto& e : cache.entries) bytes += e->content.contextIndex == index ? e->memorySize : 0;
  return bytes;
}

// Enforces the application's limit at once, since the system would reclaim the memory too late.
void trimContext(SurfaceCache& cache, const SurfaceContent& content) {
  if (!content.contextLimit) return;
  for (const auto worth : kWorths)
    trim(cache, bytesOfContext(cache, content.contextIndex), content.contextLimit, [&](const SurfaceCacheEntry& e) {
      return e.content.contextIndex == content.contextIndex && cache.worthOf(e) == worth;
    });
}

bool hasRoomFor(const SurfaceCache& cache, const SurfaceContent& content, uint64_t bytes) {
  return bytes + cache.sums().bytes < VL_SURFACE_CACHE_CAPACITY() && cache.entries.size() < kRoomCount &&
         bytes + cache.sums().unusedBytes <= mostUnusedBytes() &&
         (!content.contextLimit || bytes + bytesOfContext(cache, content.contextIndex) <= content.contextLimit);
}

bool canHold(const SurfaceCacheEntry& e, const SurfaceContent& content, ISize most) {
  return e.surface && e.size.width >= content.rect.width && e.size.width <= most.width &&
         e.size.height >= content.rect.height && e.size.height <= most.height && e.content.format == content.format &&
         e.content.properties == content.properties;
}

// The work of one context runs in order, so a surface whose last read is queued already may be overwritten by later
// work.
bool canFollow(const SurfaceCacheEntry& e, const SurfaceContent& content) {
  return VL_USE_INFLIGHT_INTERMEDIATES() && e.inFlight && e.volatility == kSurfaceVolatilityInFlight &&
         e.content.contextIndex == content.contextIndex;
}

struct Choice {
  SurfaceCacheEntry* entry = nullptr;
  bool inUse = false;  // a surface would fit, but is in use
};

// An entry with room for the content, but no larger than `most`; none when a new surface is the better choice.
Choice choose(SurfaceCache& cache, const SurfaceContent& content, ISize most, bool hasRoom,
              const std::vector<Ref<Plexa>>* preferred) {
  SurfaceCacheEntry *inFlight = nullptr, *free = nullptr, *neverFound = nullptr, *ofNoImage = nullptr,
                    *ofAnImage = nullptr;
  ImageIndex liveImage = 0;
  bool inUse = false;
  for (auto& e : cache.entries) {
    if (!canHold(*e, content, most)) continue;
    if (e->useCount > 0) {
      if (inFlight) continue;
      if (canFollow(*e, content))
        inFlight = e.get();
      else
        inUse = true;
      continue;
    }
    if (preferred && std::find(preferred->begin(), preferred->end(), e->surface) == preferred->end()) continue;
    const SurfaceContent& c = e->content;
    const SurfaceCache::Worth worth = cache.worthOf(*e);
    // Once one image's live content was found, other images' entries can't be chosen. So isLive(), which is a system
    // call, isn't needed for them.
    const bool isFree = worth == SurfaceCache::Worth::None || (c.imageIndex && !liveImage && !e->isLive());
    if (!isFree) {
      if (!liveImage) liveImage = c.imageIndex;
    } else if (!(liveImage && c.imageIndex && !c.identifier.empty())) {
      free = e.get();  // most recently used, so perhaps still in the CPU's caches
    }
    if (e->volatility >= kSurfaceVolatilityKept) continue;
    if (!neverFound && worth == SurfaceCache::Worth::NeverFound) neverFound = e.get();
    SurfaceCacheEntry*& fallback = preferred || !c.imageIndex ? ofNoImage : ofAnImage;
    if (!fallback) fallback = e.get();
  }
  SurfaceCacheEntry* entry = inFlight ? inFlight : free;
  if (!entry && !hasRoom) entry = neverFound;
  if (!entry && !hasRoom) entry = ofNoImage;
  if (!entry && !hasRoom && content.imageIndex && cache.entries.size() >= kImageCount) entry = ofAnImage;
  return {entry, inUse};
}

}  // namespace

SurfaceCache::SurfaceCache() : queue(work::Queue::create("VL::SurfaceCacheQueue")) {
  work::onMemoryPressure(relievePressure);
}

SurfaceCache& SurfaceCache::shared() {
  static auto* const cache = new SurfaceCache;
  return *cache;
}

SurfaceCache::Worth SurfaceCache::worthOf(const SurfaceCacheEntry& e) const {
  if (e.content.identifier.empty()) return Worth::None;
  if (e.isPrior()) return Worth::Prior;
  if (e.content.imageIndex || e.content.holder) return Worth::Found;
  if (clock - e.usedAt > reachOf(e)) return Worth::None;
  return e.reach ? Worth::Found : Worth::NeverFound;
}

// Also tells the texture managers, which drop their textures of the surface.
void SurfaceCache::remove(Ref<SurfaceCacheEntry> entry) {
  const Ref<Plexa> surface = entry->surface;
  if (!entry->content.identifier.empty()) lost.add(entry->key, entry->usedAt);
  takeOut(entry);
  for (auto& [queue, block] : releaseBlocks()) queue->async([block = block, surface] { block(surface); });
}

bool SurfaceCache::removeUnused(const std::function<bool(const SurfaceCacheEntry&)>& test) {
  const size_t before = entries.size();
  for (auto i = entries.begin(); i != entries.end();) {
    const EntryRef entry = *i++;
    if (!entry->useCount && test(*entry)) remove(entry);
  }
  return entries.size() != before;
}

// Frees unused surfaces until the cache is within its limits: those of the least worth first, and of these the least
// recently used.
void SurfaceCache::evict() {
  trimUnused(*this);
  const uint64_t capacity = VL_SURFACE_CACHE_CAPACITY();
  uint64_t bytes = sums_.bytes;
  size_t count = entries.size();
  std::vector<SurfaceCacheEntry*> candidates;
  if (bytes <= capacity && count <= kRoomCount) return;
  if (!work::tryAllocating([&] { candidates.reserve(count); })) return;  // the next call tries again
  for (const Worth worth : kWorths)
    for (auto& e : entries) {
      if (bytes <= capacity && count <= kRoomCount) break;
      if (e->useCount > 0 || worthOf(*e) != worth) continue;
      candidates.push_back(e.get());
      bytes -= e->memorySize;
      count--;
    }

  ImageIndex image = 0;  // the first image found with live content; after it, entries of images stay
  for (SurfaceCacheEntry* e : candidates) {
    if (entries.size() > kLargestCount || !e->content.imageIndex) {
      remove(e);
    } else if (!image) {
      if (!e->content.identifier.empty() && !e->isLive())
        remove(e);
      else
        image = e->content.imageIndex;
    }
  }
}

// Returns the reuse distance of content that was evicted too early, so that it stays longer this time. If more content
// is used in a cycle than fits, an LRU cache would always evict what is needed next. Then this returns 0 for new
// entries, and the old ones stay.
uint64_t SurfaceCache::reachOfLost(uint64_t key, uint64_t bytes) {
  const uint64_t usedAt = lost.take(key);
  if (!usedAt) return 0;
  const auto isOlder = [&](const EntryRef& e) {
    return !e->useCount && e->usedAt < usedAt && worthOf(*e) == Worth::Found;
  };
  const bool stays = bytes + foundBytes(*this) <= mostFoundBytes() || std::ranges::any_of(entries, isOlder);
  return stays ? std::max<uint64_t>(clock - usedAt, 1) : 0;
}

// Takes the memory of an unused entry of any shape, worth at most `most`, and removes the entry. Best fit: the smallest
// that is large enough, but not much more than twice the size.
Ref<Plexa> SurfaceCache::takeMemory(uint64_t bytes, Worth most) {
  EntryRef best;
  uint64_t least = 2 * bytes + kSmall;
  for (auto& e : entries) {
    const uint64_t capacity = PlexaGetCapacity(e->surface);
    if (e->useCount || capacity < bytes || capacity > least || e->content.imageIndex || worthOf(*e) > most) continue;
    best = e;  // of several, the most recently used: perhaps still in the CPU's caches
    least = capacity;
  }
  const Ref<Plexa> surface = best ? best->surface : nullptr;
  if (best) remove(best);
  return surface;
}

SurfaceCacheEntry* SurfaceCache::addNew(const SurfaceContent& content, ISize size, uint64_t key,
                                        const Ref<Plexa>& spent) {
  const EntryRef made = make<SurfaceCacheEntry>(content, size, spent);
  if (!made->surface) return nullptr;
  if (spent) {
    SurfaceSetNonVolatileForNewPixels(made->surface);
    statistics.recycledMisses++;
  } else {
    statistics.countAllocated++;
    statistics.bytesAllocated += made->memorySize;
  }
  made->key = key;
  return add(made) ? made.get() : nullptr;
}

void SurfaceCache::replaceContent(SurfaceCacheEntry& entry, const SurfaceContent& content, uint64_t key) {
  statistics.recycledMisses++;
  if (!entry.content.identifier.empty() && !entry.useCount) lost.add(entry.key, entry.usedAt);
  rename(entry, content, key);
  entry.fillQueue = nullptr;
  entry.fillFailed = entry.idle = entry.inFlight = entry.shared = entry.promised = entry.abandoned = false;
  SurfaceSetNonVolatileForNewPixels(entry.surface);
  moveToEnd(&entry);
}

SurfaceCacheEntry* SurfaceCache::provide(const SurfaceContent& content, ISize size, int32_t volatility,
                                         const std::vector<Ref<Plexa>>* preferred) {
  statistics.missed++;
  const uint64_t bytes = CreateSurfaceMemorySize(size.width, size.height, 0, content.format);
  const bool hasRoom = hasRoomFor(*this, content, bytes);
  const uint64_t key = content.digest(), reach = reachOfLost(key, bytes);
  clock += bytes;
  Choice choice;
  if (preferred) choice = choose(*this, content, size, false, preferred);
  if (!choice.entry) choice = choose(*this, content, size, hasRoom, nullptr);
  statistics.inUseMisses += choice.inUse;

  SurfaceCacheEntry* entry = choice.entry;
  Ref<Plexa> spent;
  if (!entry || (!entry->useCount && worthOf(*entry) > Worth::NeverFound))
    spent = takeMemory(bytes, hasRoom ? Worth::None : Worth::NeverFound);
  const bool isNew = !entry || spent;
  if (isNew)
    entry = addNew(content, size, key, spent);
  else
    replaceContent(*entry, content, key);
  if (!entry) {
    logAllocationFailure(content, size);
    return nullptr;
  }
  entry->volatility = volatility;
  entry->usedAt = clock;
  entry->reach = reach;
  entry->useCount++;
  recount(*entry);
  if (isNew) {
    trimContext(*this, content);
    evict();
  }
  return entry;
}

void AddReleaseSurfaceBlock(const Queue& queue, ReleaseBlock block) {
  SurfaceCache::shared().queue->sync([&] {
    const bool added = releaseBlocks().emplace(queue, std::move(block)).second;
    assert(added);
    (void)added;
  });
}

void RemoveReleaseSurfaceBlock(const Queue& queue) {
  SurfaceCache::shared().queue->sync([&] { releaseBlocks().erase(queue); });
}

}  // namespace VL
