// Surfaces that renders use again and again: tiles and converted pixels of sources, colour tables, intermediates. One
// cache serves the whole process. It keeps the most recently used ones, and lets the system take the memory of those
// that nobody uses.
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

// One use of a surface, given back at the end. A surface that isn't the cache's is merely held.
class SurfaceUse {
 public:
  SurfaceUse() = default;
  explicit SurfaceUse(Ref<Plexa> s) : surface_(std::move(s)) {}  // takes over a use that was taken for the holder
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

// What is kept in a surface. Content belongs to an image or to a context, or to neither.
struct SurfaceContent {
  uint32_t format = 0;  // the surface's code
  IRect rect;
  std::string identifier;
  uint32_t contextIndex = 0;
  uint64_t contextLimit = 0;  // bytes that all surfaces of the context may take, the unused ones too; 0 is none
  ImageIndex imageIndex = 0;
  ImageIndex holder = 0;  // the image that asked for it last, of those that find the same content
  plexa_properties_t properties;

  uint64_t digest() const;  // of what it is found by
};

// How long content stays once nobody uses it: from 0 to 7 the system may take its memory, that of the lower first.
enum SurfaceVolatility : int32_t {
  kSurfaceVolatilityInFlight = -1,  // gone at once
  kSurfaceVolatilityKept = 7,       // before all others
  kSurfaceVolatilityResident = 8,   // never taken by the system
};

// A surface for the content: the one that holds it, or another with room for it. `needsFill` tells whether the caller
// must make the pixels. New surfaces are rounded up to the steps, so that more can use them later. Only surfaces in
// `preferred` are given new content, where one of them will do.
SurfaceUse GetSurfaceFromCache(const SurfaceContent&, ISize steps, int32_t volatility, bool& needsFill,
                               const std::vector<Ref<Plexa>>* preferred = nullptr);
// Fills a surface of exactly the content's size on the queue, unless the pixels are there, and waits for it. The block
// returns false when it can't; the content is then forgotten, and all who wait for it get nothing.
using SurfaceFillBlock = std::function<bool(const Ref<Plexa>&)>;
SurfaceUse GetSurfaceFromCacheAndFill(const SurfaceContent&, const Queue& fillQueue, SurfaceFillBlock);
// Only a surface that holds the content.
SurfaceUse GetValidSurfaceFromCache(const SurfaceContent&, int32_t volatility);
// One that was filled with the content or with more around it, and which rectangle that is. Waits for its pixels.
SurfaceUse GetFilledSurfaceAround(const SurfaceContent&, IRect& held);
SurfaceUse RetainSurfaceFromCache(const Ref<Plexa>&);  // another use
void ReturnSurfaceToCache(Ref<Plexa>);                 // what SurfaceUse does

// All that reads or writes the surface is with the device. If its content is not to be kept and nobody else found it,
// the same context may have it for other content now, since the device works in order.
void MarkSurfaceInFlight(const Ref<Plexa>&);
// While its pixels are only promised nobody finds them, and they are forgotten when the last use ends.
void SetSurfaceContentPromised(const Ref<Plexa>&, bool);
// Its pixels are not what they should be: nobody finds them again.
void ForgetSurfaceContent(const Ref<Plexa>&);
void PurgeCacheEntriesForImage(ImageIndex);
void PurgeCacheEntriesForContext(uint32_t contextIndex);  // their memory goes too, and that of emptied ones
// What nobody has asked for since the last call makes way for new content, unless it is to be kept.
void ForgetIdleEntriesForContext(uint32_t contextIndex);
void RegularizePriorityForContextEntries(
    uint32_t contextIndex);  // content kept before others for one frame no longer is

// Tells a texture manager, on its queue, of each surface that the cache lets go. One block for a queue.
void AddReleaseSurfaceBlock(const Queue&, std::function<void(const Ref<Plexa>&)>);
void RemoveReleaseSurfaceBlock(const Queue&);

// Statistics. "Non-volatile" memory is what the system can't take.
float GetSurfaceCacheFillTime();  // seconds
uint64_t GetSurfaceCacheNonVolatileSize();
uint64_t GetSurfaceCachePeakNonVolatileSize();
uint64_t GetSurfaceCacheNonVolatileSizeForContext(uint32_t contextIndex);
Ref<BWArray> CopyPeakNonVolatileList();  // the surfaces at that peak, while VL_TRACE_PEAK_SURFACE_CACHE is on
uint64_t GetSurfaceCacheCountAllocated();
void ResetCacheStatistics();

}  // namespace VL
