// A process-wide LRU cache of surfaces: tiles and converted pixels of sources, colour tables, intermediates. The system
// may reclaim the memory of those that are not in use.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "Basework/Array.h"
#include "Plexa/Plexa.h"
#include "core/geometry.h"
#include "core/queue.h"
#include "device/render-types.h"
#include "surface/surface.h"

namespace VL {

// A handle for one use of a surface, which ends with the handle. Surfaces outside the cache are merely referenced.
class SurfaceUse {
 public:
  SurfaceUse() = default;
  explicit SurfaceUse(Ref<Plexa> s) : surface_(std::move(s)) {}  // for a use that was counted already
  SurfaceUse(SurfaceUse&&) = default;
  SurfaceUse& operator=(SurfaceUse&& o) noexcept {
    std::swap(surface_, o.surface_);
    return *this;
  }
  ~SurfaceUse();

  const Ref<Plexa>& surface() const { return surface_; }
  explicit operator bool() const { return static_cast<bool>(surface_); }

 private:
  Ref<Plexa> surface_;
};

// Describes the pixels of a surface; the cache finds them by it. Content belongs to an image, to a context, or to
// neither.
struct SurfaceContent {
  uint32_t format = 0;  // four-character code
  IRect rect;
  std::string identifier;
  uint32_t contextIndex = 0;
  uint64_t contextLimit = 0;  // limit in bytes for all surfaces of the context, used or not; 0: none
  ImageIndex imageIndex = 0;
  ImageIndex holder = 0;  // the last image that asked for it, where several share the content
  plexa_properties_t properties;

  uint64_t digest() const;  // hash of the members by which the cache finds it
};

// How long content stays while nobody uses it. The system may reclaim surfaces of 0 to 7, in any order.
enum SurfaceVolatility : int32_t {
  kSurfaceVolatilityInFlight = -1,  // emptied at once
  kSurfaceVolatilityKept = 7,       // evicted after all others, until the frame ends
  kSurfaceVolatilityResident = 8,   // never reclaimed by the system
};

// Returns the surface that holds the content, or one with room for it. In the latter case `needsFill` is true, and the
// caller must render the pixels. The size of new surfaces is rounded up to multiples of `steps`, so that other content
// fits in later. New content goes to one of the surfaces in `preferred`, if any of them will do.
SurfaceUse GetSurfaceFromCache(const SurfaceContent&, ISize steps, int32_t volatility, bool& needsFill,
                               const std::vector<Ref<Plexa>>* preferred = nullptr);
using SurfaceFillBlock = std::function<bool(const Ref<Plexa>&)>;
// Returns a surface of exactly the content's size. Unless it holds the pixels already, the block fills it on the queue,
// and the call waits for that. If the block returns false, the content is forgotten, and all threads that wait for it
// get an empty SurfaceUse.
SurfaceUse GetSurfaceFromCacheAndFill(const SurfaceContent&, const Queue& fillQueue, SurfaceFillBlock);
// Returns a surface only if it already holds the content.
SurfaceUse GetValidSurfaceFromCache(const SurfaceContent&, int32_t volatility);
// Returns a surface that was filled with the content or with a larger rectangle around it, which goes to `held`. Waits
// until the pixels are there.
SurfaceUse GetFilledSurfaceAround(const SurfaceContent&, IRect& held);
SurfaceUse RetainSurfaceFromCache(const Ref<Plexa>&);  // counts another use
void ReturnSurfaceToCache(Ref<Plexa>);                 // ends a use; SurfaceUse calls it

// Call this when all work that reads or writes the surface is queued on the device. Since the device works in order,
// the context may use the surface for other content at once, unless its content is to be kept or was found by others.
void MarkSurfaceInFlight(const Ref<Plexa>&);
// Marks pixels that are yet to be written, and perhaps never will be. Nobody finds them, and they are dropped after the
// last use.
void SetSurfaceContentPromised(const Ref<Plexa>&, bool);
// Call this if rendering the pixels failed or they must not be reused: nobody finds them again.
void ForgetSurfaceContent(const Ref<Plexa>&);
void PurgeCacheEntriesForImage(ImageIndex);
// Forgets the context's content. Frees its unused surfaces, and all empty ones.
void PurgeCacheEntriesForContext(uint32_t contextIndex);
// Drops the context's content that nobody has asked for since the last call, unless it is to be kept.
void ForgetIdleEntriesForContext(uint32_t contextIndex);
// At the end of a frame: content that was kept for it may be evicted like any other.
void RegularizePriorityForContextEntries(uint32_t contextIndex);

// Registers a block that is called on `queue` with each surface that the cache frees, so that a texture manager can
// drop its textures of it. There is one block for each queue.
void AddReleaseSurfaceBlock(const Queue&, std::function<void(const Ref<Plexa>&)>);
void RemoveReleaseSurfaceBlock(const Queue&);

// Statistics. "Non-volatile" memory is what the system can't reclaim.
float GetSurfaceCacheFillTime();  // seconds
uint64_t GetSurfaceCacheNonVolatileSize();
uint64_t GetSurfaceCachePeakNonVolatileSize();
uint64_t GetSurfaceCacheNonVolatileSizeForContext(uint32_t contextIndex);
// The surfaces when memory was at its peak, if VL_TRACE_PEAK_SURFACE_CACHE is set.
Ref<BWArray> CopyPeakNonVolatileList();
uint64_t GetSurfaceCacheCountAllocated();
void ResetCacheStatistics();

}  // namespace VL
