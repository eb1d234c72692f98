// Which surfaces of the cache take new content, and which go.
#include <algorithm>
#include <cassert>
#include <functional>
#include <map>

#include "Work/Events.h"
#include "Work/Limits.h"
#include "Work/Shortage.h"
#include "core/settings.h"
#include "device/surface-cache-entry.h"

namespace VL {
namespace {

using EntryRef = Ref<SurfaceCacheEntry>;

constexpr size_t kRoomCount = 256;      // up to this many, new surfaces are made rather than old ones given new content
constexpr size_t kImageCount = 513;     // from here on, images lose content that they still have
constexpr size_t kLargestCount = 1024;  // and from here on, whatever may go does

using ReleaseBlock = std::function<void(const Ref<Plexa>&)>;
std::map<Queue, ReleaseBlock>& releaseBlocks() {
  static auto* const blocks = new std::map<Queue, ReleaseBlock>;
  return *blocks;
}

// Also called from inside the cache, when it is refused the memory for an entry.
void relievePressure() {
  SurfaceCache& cache = SurfaceCache::shared();
  const auto sweep = [&] {
    const bool any = cache.removeUnused([](auto&) { return true; });
    cache.updateVolatility();
    if (any) cache.log("MemoryPreasure");
  };
  cache.queue->isCurrent() ? sweep() : cache.queue->sync(sweep);
}

// The system takes volatile pages only when the whole machine runs short, and never their addresses. So unless the
// cache is given a capacity, what lies unused in it stays a small part of what the process may have.
uint64_t mostUnusedBytes() {
  constexpr uint64_t kMost = 1 << 30;
  return VL_SURFACE_CACHE_CAPACITY() != UINT64_MAX ? UINT64_MAX : std::min(work::usableMemory() / 8, kMost);
}

uint64_t unusedBytes(const SurfaceCache& cache) {
  uint64_t bytes = 0;
  for (auto& e : cache.entries) bytes += e->useCount ? 0 : e->memorySize;
  return bytes;
}

void trimUnused(SurfaceCache& cache) {
  const uint64_t most = mostUnusedBytes();
  uint64_t bytes = unusedBytes(cache);
  for (const bool prior : {false, true}) {
    const auto goes = [&](const SurfaceCacheEntry& e) {
      if (bytes <= most || e.isPrior() != prior) return false;
      bytes -= e.memorySize;
      return true;
    };
    if (bytes > most) cache.removeUnused(std::ref(goes));  // there may be no memory for a copy
  }
}

// An entry that may take the content, of a size between the two; none when a new surface is the better choice.
SurfaceCacheEntry* choose(SurfaceCache& cache, const SurfaceContent& content, ISize least, ISize most, bool room,
                          bool& inUse, const std::vector<Ref<Plexa>>* preferred) {
  SurfaceCacheEntry *inFlight = nullptr, *free = nullptr, *ofNoImage = nullptr, *ofAnImage = nullptr;
  ImageIndex liveImage = 0;
  inUse = false;
  for (auto& e : cache.entries) {
    const SurfaceContent& c = e->content;
    if (!e->surface || e->size.width < least.width || e->size.width > most.width || e->size.height < least.height ||
        e->size.height > most.height || c.format != content.format || !(c.properties == content.properties))
      continue;
    if (e->useCount > 0) {
      // The work of one context runs in order, so what only waits for the last reader's end can be written after it.
      if (VL_USE_INFLIGHT_INTERMEDIATES() && !inFlight && e->inFlight && e->volatility == kSurfaceVolatilityInFlight &&
          c.contextIndex == content.contextIndex)
        inFlight = e.get();
      else if (!inFlight)
        inUse = true;
      continue;
    }
    if (preferred && std::find(preferred->begin(), preferred->end(), e->surface) == preferred->end()) continue;
    if (e->isLive()) {
      if (!liveImage) liveImage = c.imageIndex;
    } else if (!free && !(liveImage && c.imageIndex && !c.identifier.empty())) {
      free = e.get();
    }
    if (e->volatility >= kSurfaceVolatilityKept) continue;
    SurfaceCacheEntry*& fallback = preferred || !c.imageIndex ? ofNoImage : ofAnImage;
    if (!fallback) fallback = e.get();
  }
  if (inFlight) return inFlight;
  if (room || free) return free;
  if (ofNoImage) return ofNoImage;
  return content.imageIndex && cache.entries.size() >= kImageCount ? ofAnImage : nullptr;
}

}  // namespace

SurfaceCache::SurfaceCache() : queue(work::Queue::create("VL::SurfaceCacheQueue")) {
  work::onMemoryPressure(relievePressure);
}

SurfaceCache& SurfaceCache::shared() {
  static auto* const cache = new SurfaceCache;
  return *cache;
}

// Texture managers let go of what they made over the surface.
void SurfaceCache::remove(const SurfaceCacheEntry* entry) {
  const auto at = std::find_if(entries.begin(), entries.end(), [&](auto& e) { return e.get() == entry; });
  if (at == entries.end()) return;
  const Ref<Plexa> surface = entry->surface;
  entries.erase(at);
  if (!surface) return;
  for (auto& [queue, block] : releaseBlocks()) queue->async([block = block, surface] { block(surface); });
}

bool SurfaceCache::removeUnused(const std::function<bool(const SurfaceCacheEntry&)>& test) {
  const size_t before = entries.size();
  for (auto i = entries.begin(); i != entries.end();) {
    const EntryRef entry = *i++;
    if (!entry->useCount && test(*entry)) remove(entry.get());
  }
  return entries.size() != before;
}

// Brings the cache back to its limits: what nobody uses goes, the oldest first, and content to be kept before others
// last.
void SurfaceCache::evict() {
  trimUnused(*this);
  const uint64_t capacity = VL_SURFACE_CACHE_CAPACITY();
  uint64_t bytes = totalBytes();
  size_t count = entries.size();
  std::vector<SurfaceCacheEntry*> candidates;
  if (bytes <= capacity && count <= kRoomCount) return;
  if (!work::hadMemoryFor([&] { candidates.reserve(count); })) return;  // until the next time
  for (const bool prior : {false, true})
    for (auto& e : entries) {
      if (bytes <= capacity && count <= kRoomCount) break;
      if (e->isPrior() != prior || e->useCount > 0) continue;
      candidates.push_back(e.get());
      bytes -= e->memorySize;
      count--;
    }

  ImageIndex image = 0;  // one image with live content is enough to stop at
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

SurfaceCacheEntry* SurfaceCache::find(const SurfaceContent& content) {
  for (auto& e : entries)
    if (e->holds(content)) return e.get();
  return nullptr;
}
SurfaceCacheEntry* SurfaceCache::find(const Ref<Plexa>& surface) {
  for (auto& e : entries)
    if (surface && e->surface == surface) return e.get();
  return nullptr;
}

void SurfaceCache::moveToEnd(const SurfaceCacheEntry* entry) {
  const auto at = std::find_if(entries.begin(), entries.end(), [&](auto& e) { return e.get() == entry; });
  entries.splice(entries.end(), entries, at);
}

SurfaceCacheEntry* SurfaceCache::provide(const SurfaceContent& content, ISize size, int32_t volatility,
                                         const std::vector<Ref<Plexa>>* preferred) {
  statistics.missed++;
  const ISize least{content.rect.width, content.rect.height};
  const uint64_t bytes = CreateSurfaceMemorySize(size.width, size.height, 0, content.format);
  const bool room = bytes + totalBytes() < VL_SURFACE_CACHE_CAPACITY() && entries.size() < kRoomCount &&
                    bytes + unusedBytes(*this) <= mostUnusedBytes();
  bool inUse = false;
  SurfaceCacheEntry* entry = preferred ? choose(*this, content, least, size, false, inUse, preferred) : nullptr;
  if (!entry) entry = choose(*this, content, least, size, room, inUse, nullptr);
  statistics.inUseMisses += inUse;

  if (!entry) {
    const EntryRef made = make<SurfaceCacheEntry>(content, size);
    if (!made->surface) {
      logAllocationFailure(content, size);
      return nullptr;
    }
    statistics.countAllocated++;
    statistics.bytesAllocated += made->memorySize;
    made->volatility = volatility;
    made->useCount = 1;
    entries.push_back(made);
    evict();
    return made.get();
  }
  statistics.recycledMisses++;
  entry->content = content;
  entry->volatility = volatility;
  entry->fillQueue = nullptr;
  entry->fillFailed = entry->idle = entry->inFlight = entry->shared = entry->promised = entry->abandoned = false;
  if (++entry->useCount == 1) SurfaceSetVolatileEmpty(entry->surface);
  SurfaceSetNonVolatile(entry->surface);
  moveToEnd(entry);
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
