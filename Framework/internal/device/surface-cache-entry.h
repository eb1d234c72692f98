// Internals of the surface cache. Everything here is used on the cache's queue only.
#pragma once
#include <atomic>
#include <list>
#include <set>
#include <unordered_map>
#include <utility>

#include "core/object.h"
#include "device/lost-content.h"
#include "device/surface-cache.h"

namespace VL {

// The four characters of a format code. For small codes the number itself, printed by the format string `number`.
std::string codeText(uint32_t code, const char* number);

class SurfaceCacheEntry;
using SurfaceCacheEntries = std::list<Ref<SurfaceCacheEntry>>;

// Totals of the whole cache, or what one entry adds to them.
struct SurfaceCacheSums {
  uint64_t bytes = 0, unusedBytes = 0;
  uint64_t volatileBytes = 0;  // bytes that the system may reclaim
  uint64_t kept = 0;           // unused entries with a volatility of kSurfaceVolatilityKept or more
};

class SurfaceCacheEntry final : public Object, InstanceCounted<Type::SurfaceCacheEntry> {
 public:
  static constexpr Type kType = Type::SurfaceCacheEntry;
  // `surface` is nil if there is no memory for it. It takes over the memory of `spent`, if that is given.
  SurfaceCacheEntry(const SurfaceContent&, ISize, const Ref<Plexa>& spent = nullptr);

  Type type() const override { return kType; }
  void print(FILE*, int indent) const override;
  std::string line() const;

  bool holds(const SurfaceContent& c) const { return content.rect == c.rect && holdsPartOf(c); }
  bool holdsPartOf(const SurfaceContent&) const;  // compares everything but the rectangle
  bool isLive() const { return !content.identifier.empty() && !SurfaceIsVolatileEmpty(surface); }
  bool isPrior() const { return useCount > 0 || (volatility >= kSurfaceVolatilityKept && isLive()); }
  void empty();  // drops the pixels

  const Ref<Plexa> surface;
  const ISize size;  // may exceed the size of the content
  const uint64_t memorySize;
  SurfaceContent content;  // without an identifier nobody finds it
  int64_t useCount = 0;
  uint64_t usedAt = 0;  // on the cache's clock
  uint64_t reach = 0;   // reuse distance: bytes rendered between two uses; 0 if it was never reused
  int32_t volatility = 1;
  Queue fillQueue;  // where the pixels were last made
  bool fillFailed = false;
  bool inFlight = false, promised = false;
  bool idle = false;       // nobody has asked for it since ForgetIdleEntriesForContext
  bool abandoned = false;  // its context is gone: remove it after the last use
  bool shared = false;     // somebody found the content while another used it

  // Written by SurfaceCache, to find the entry in its lists.
  SurfaceCacheEntries::iterator place;
  uint64_t key = 0;      // digest of the content when the entry got it
  ImageIndex image = 0;  // the image under which byImage_ lists the entry
  SurfaceCacheSums counted;
};

class SurfaceCache {
 public:
  static SurfaceCache& shared();
  const Queue queue;

  // A clock that counts the bytes of all new content. It stands still while nothing new is rendered.
  uint64_t clock = 0;
  uint64_t nextTrim = 0;  // all entries are searched for spare ones when `clock` plus the unused bytes reach this
  LostContent lost;

  // Least recently used first.
  SurfaceCacheEntries entries;
  const SurfaceCacheSums& sums() const { return sums_; }
  void recount(SurfaceCacheEntry&, bool isThere = true);  // call this after a change of uses, volatility or image
  SurfaceCacheEntry* find(const SurfaceContent&);
  SurfaceCacheEntry* findAround(const SurfaceContent&);  // an entry with a rectangle around that of the content
  SurfaceCacheEntry* find(const Ref<Plexa>&);
  // Changes all entries that belong to the image or are held for it. Returns whether there were any.
  bool changeAllOf(ImageIndex, void (*)(SurfaceCacheEntry&));
  void moveToEnd(const SurfaceCacheEntry*);

  // How much an unused entry is worth keeping.
  enum class Worth { None, NeverFound, Found, Prior };
  Worth worthOf(const SurfaceCacheEntry&) const;

  // Returns an entry for new content, with one use; the caller must fill its pixels. Nil if there is no memory for it.
  SurfaceCacheEntry* provide(const SurfaceContent&, ISize, int32_t volatility,
                             const std::vector<Ref<Plexa>>* preferred);
  void evict();  // frees unused entries until the cache is within its limits
  void remove(Ref<SurfaceCacheEntry>);
  // Removes all unused entries that pass the test, the least recently used first. Returns whether there were any.
  bool removeUnused(const std::function<bool(const SurfaceCacheEntry&)>& test);

  struct Statistics {
    uint64_t countAllocated = 0, bytesAllocated = 0, bytesFilled = 0;
    uint64_t peakCount = 0, peakBytes = 0, peakNonVolatile = 0;
    uint64_t requests = 0, missed = 0, purgedHits = 0, recycledMisses = 0, inUseMisses = 0;
  } statistics;
  std::atomic<uint64_t> fillNanoseconds{0};
  Ref<BWArray> peakList;

  void updatePeaks();
  void log(const char* reason);  // as VL_LOG_SURFACE_CACHE asks
  void logAllocationFailure(const SurfaceContent&, ISize);

 private:
  SurfaceCache();
  bool add(const Ref<SurfaceCacheEntry>&);  // false if there is no memory to list it
  void takeOut(const Ref<SurfaceCacheEntry>&);
  // Adds an entry with a new surface, which takes over the memory of `spent` if that is given. Nil without memory.
  SurfaceCacheEntry* addNew(const SurfaceContent&, ISize, uint64_t key, const Ref<Plexa>& spent);
  void replaceContent(SurfaceCacheEntry&, const SurfaceContent&, uint64_t key);
  void rename(SurfaceCacheEntry&, const SurfaceContent&, uint64_t key);
  void forgetKey(const SurfaceCacheEntry&);
  Ref<Plexa> takeMemory(uint64_t bytes, Worth most);
  uint64_t reachOfLost(uint64_t key, uint64_t bytes);
  std::string summary() const;

  SurfaceCacheSums sums_;
  std::unordered_map<uint64_t, SurfaceCacheEntry*> byContent_;
  std::unordered_map<const void*, SurfaceCacheEntry*> bySurface_;
  std::set<std::pair<ImageIndex, SurfaceCacheEntry*>> byImage_;  // each entry once; 0 if it has no image
};

}  // namespace VL
