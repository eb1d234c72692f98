// The surface cache's inside: its entries and what it counts. Everything here is touched on the cache's queue only.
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

// A format's four characters, or its number in that form.
std::string codeText(uint32_t code, const char* number);

class SurfaceCacheEntry;
using SurfaceCacheEntries = std::list<Ref<SurfaceCacheEntry>>;

// What one entry adds to the cache's sums, or all of them.
struct SurfaceCacheSums {
  uint64_t bytes = 0, unusedBytes = 0;
  uint64_t volatileBytes = 0;  // that the system may take
  uint64_t kept = 0;           // entries without a use that stay before others
};

class SurfaceCacheEntry final : public Object, InstanceCounted<Type::SurfaceCacheEntry> {
 public:
  static constexpr Type kType = Type::SurfaceCacheEntry;
  // Without a surface when there is no memory for it. That of a spent surface will do.
  SurfaceCacheEntry(const SurfaceContent&, ISize, const Ref<Plexa>& spent = nullptr);

  Type type() const override { return kType; }
  void print(FILE*, int indent) const override;
  std::string line() const;

  bool holds(const SurfaceContent& c) const { return content.rect == c.rect && holdsPartOf(c); }
  bool holdsPartOf(const SurfaceContent&) const;  // whatever the rectangle
  bool isLive() const { return !content.identifier.empty() && !SurfaceIsVolatileEmpty(surface); }
  bool isPrior() const { return useCount > 0 || (volatility >= kSurfaceVolatilityKept && isLive()); }
  void empty();  // gives the pixels up

  const Ref<Plexa> surface;
  const ISize size;  // may exceed the content's
  const uint64_t memorySize;
  SurfaceContent content;  // without an identifier nobody finds it
  int64_t useCount = 0;
  uint64_t usedAt = 0;  // on the cache's clock
  uint64_t reach = 0;   // how long after a use it was asked for again; 0 when it never was
  int32_t volatility = 1;
  Queue fillQueue;  // where the pixels were last made
  bool fillFailed = false;
  bool inFlight = false, promised = false;
  bool idle = false;       // nobody has asked for it since ForgetIdleEntriesForContext
  bool abandoned = false;  // by its context: it goes with its last use
  bool shared = false;     // somebody found the content while another used it

  // The cache's own notes.
  SurfaceCacheEntries::iterator place;
  uint64_t key = 0;      // of the content, as it was when it came
  ImageIndex image = 0;  // that it is listed for
  SurfaceCacheSums counted;
};

class SurfaceCache {
 public:
  static SurfaceCache& shared();
  const Queue queue;

  // The bytes of all content so far. As a clock it stands still while nothing new is rendered.
  uint64_t clock = 0;
  uint64_t nextTrim = 0;  // for which all entries are walked
  LostContent lost;

  // The least recently used first.
  SurfaceCacheEntries entries;
  const SurfaceCacheSums& sums() const { return sums_; }
  void recount(SurfaceCacheEntry&, bool isThere = true);  // after a change of its uses, its volatility or its image
  SurfaceCacheEntry* find(const SurfaceContent&);
  SurfaceCacheEntry* findAround(const SurfaceContent&);  // holds all of its rectangle
  SurfaceCacheEntry* find(const Ref<Plexa>&);
  // Changes all that is the image's own or held for it. Answers whether there was any.
  bool changeAllOf(ImageIndex, void (*)(SurfaceCacheEntry&));
  void moveToEnd(const SurfaceCacheEntry*);

  // How much an entry without a use is worth keeping.
  enum class Worth { None, NeverFound, Found, Prior };
  Worth worthOf(const SurfaceCacheEntry&) const;

  // An entry that holds nothing yet but has the content's name and one use; nil without the memory for it.
  SurfaceCacheEntry* provide(const SurfaceContent&, ISize, int32_t volatility,
                             const std::vector<Ref<Plexa>>* preferred);
  void evict();  // back to the cache's limits
  void remove(Ref<SurfaceCacheEntry>);
  // All that nobody uses and that the test picks, the least recently used first. Answers whether there were any.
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
  bool add(const Ref<SurfaceCacheEntry>&);  // false without the memory for it
  void takeOut(const Ref<SurfaceCacheEntry>&);
  // With a surface of its own, in the memory of a spent one if there is any; nil without memory.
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
  std::set<std::pair<ImageIndex, SurfaceCacheEntry*>> byImage_;  // each entry once, that of no image under 0
};

}  // namespace VL
