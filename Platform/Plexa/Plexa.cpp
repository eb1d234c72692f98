/*
 * Creates surfaces, checks their properties and gives access to their pixels, layout and values.
 * PlexaCreate() goes through PlexaCreateInPlaceOf(), which takes over the pages of a spent surface
 * or allocates new ones, unless the client brings memory or none is wanted. Writers then work
 * between PlexaLock() and PlexaUnlock(), and the seed tells others that pixels may have changed.
 * The functions that change the kept objects, release blocks and values hold one mutex, whereas
 * the lock count is updated without it.
 */
#include "Plexa/Plexa.h"

#include "Basework/Log.h"
#include "Plexa/Contents.h"
#include "Plexa/Keeping.h"
#include "Work/OutsideQueues.h"

BW_CLASS_IMPLEMENT(Plexa, BWObject)

Plexa::Plexa() : contents(std::make_unique<Contents>()) {}

// The blocks come last, because they announce that the surface has let go of its memory and kept
// objects. Pages that another surface has taken over live on, as this only drops one share of
// them.
Plexa::~Plexa() {
  contents->pages = {};
  contents->kept.clear();
  for (auto& block : contents->releaseBlocks) work::callOutsideQueues(std::move(block));
}

void PlexaKeep(const Ref<Plexa>& s, std::shared_ptr<const void> object) {
  if (!s) return;
  std::lock_guard guard(s->contents->lock);
  s->contents->kept.push_back(std::move(object));
}

// The reason why there can't be such a surface, or null if there can.
static const char* faultOf(const PlexaProperties& p) {
  if (!p.width || !p.height || !p.pixelFormat) return "it has no width, height or pixelFormat";
  if (!p.bytesPerRow) return "it has no bytesPerRow, which it needs beside its planes too";
  if (p.protectionOptions) return "no protection is supported";
  // These limits also keep the products below from overflowing: 32768 rows of 524288 bytes are
  // 2^34 bytes.
  if (p.width > kPlexaMaximumWidth || p.height > kPlexaMaximumHeight || p.bytesPerRow > kPlexaMaximumBytesPerRow)
    return "it is too large";
  if (std::string_view("&-/|").find(static_cast<char>(p.pixelFormat >> 24)) != std::string_view::npos)
    return "its format is compressed";
  // The last row may be shorter than bytesPerRow: 4 rows of 100 bytes need more than 300 bytes,
  // not 400.
  if (p.planes.empty() && p.allocSize <= (p.height - 1) * p.bytesPerRow) return "its rows don't fit into allocSize";
  for (const PlexaPlane& plane : p.planes) {
    // Subtracting avoids the sum of offset and size, which could wrap around and seem to fit.
    if (plane.offset > p.allocSize || plane.size > p.allocSize - plane.offset) return "a plane lies beyond allocSize";
    if (plane.width > p.width || plane.height > p.height || plane.bytesPerRow > kPlexaMaximumBytesPerRow)
      return "a plane is larger than the whole";
    if (plane.height && plane.size <= (plane.height - 1) * plane.bytesPerRow)
      return "a plane's rows don't fit into its size";
  }
  return nullptr;
}

uint64_t PlexaGetCapacity(const Ref<Plexa>& s) { return s ? s->contents->pages->capacity() : 0; }

Ref<Plexa> PlexaCreate(PlexaProperties p) { return PlexaCreateInPlaceOf(nullptr, std::move(p)); }

Ref<Plexa> PlexaCreateInPlaceOf(const Ref<Plexa>& spent, PlexaProperties p) {
  // Comes before faultOf(), which compares the rows and planes with this size.
  if (!p.allocSize) p.allocSize = p.height * p.bytesPerRow;
  if (const char* fault = faultOf(p)) {
    BWLog("plexa", "surface").log(BWLog::Default, "There can't be such a surface: %s.", fault);
    return nullptr;
  }
  auto surface = make<Plexa>();
  auto& c = *surface->contents;
  // Capacity counts whole pages: if they have 4096 bytes, a spent surface of 5000 bytes can serve
  // one of 8000. Both surfaces then share the pages, and the old pixels aren't cleared.
  if (!p.clientAddress && !p.withoutMemory)
    c.pages = PlexaGetCapacity(spent) >= p.allocSize ? spent->contents->pages
                                                     : std::make_shared<PlexaPurgeablePages>(p.allocSize);
  c.base = p.clientAddress ? static_cast<char*>(p.clientAddress) : c.pages->base();
  if (!c.base && !p.withoutMemory) return nullptr;
  static std::atomic<uint32_t> lastID = 0;
  c.id = ++lastID;
  c.whole = {.width = p.width,
             .height = p.height,
             .bytesPerRow = p.bytesPerRow,
             .size = p.allocSize,
             .bytesPerElement = p.bytesPerElement,
             .elementWidth = p.elementWidth};
  // Moved last, since the lines above still read p.
  c.properties = std::move(p);
  return surface;
}

void PlexaAddReleaseBlock(const Ref<Plexa>& s, std::function<void()> block) {
  if (!s) return;
  std::lock_guard guard(s->contents->lock);
  s->contents->releaseBlocks.push_back(std::move(block));
}

PlexaStatus PlexaLock(const Ref<Plexa>& s, uint32_t options, uint32_t* seed) {
  if (!s) return kPlexaBadArgument;
  PlexaWaitForDevices(s, options);
  s->contents->locks++;
  if (seed) *seed = PlexaGetSeed(s);
  return kPlexaSuccess;
}

PlexaStatus PlexaUnlock(const Ref<Plexa>& s, uint32_t options, uint32_t* seed) {
  if (!s) return kPlexaBadArgument;
  uint32_t locks = s->contents->locks;
  // A failed exchange reloads `locks`, so the check for 0 runs again. With a separate check and
  // decrement, two threads releasing the last lock at once could take the count below 0.
  do {
    if (!locks) return kPlexaError;
  } while (!s->contents->locks.compare_exchange_weak(locks, locks - 1));
  // Comes before the seed is read, so that a writer receives a seed that includes its own change.
  if (!(options & kPlexaLockReadOnly)) s->contents->ofMemory().seed++;
  if (seed) *seed = PlexaGetSeed(s);
  return kPlexaSuccess;
}

void* PlexaGetBaseAddress(const Ref<Plexa>& s) { return s->contents->base; }

void* PlexaGetBaseAddressOfPlane(const Ref<Plexa>& s, size_t plane) {
  const PlexaPlane& p = PlexaGetPlane(s, plane);
  // A plane that doesn't exist has size 0, and so gives null.
  return p.size ? s->contents->base + p.offset : nullptr;
}

uint32_t PlexaGetID(const Ref<Plexa>& s) { return s->contents->id; }
uint32_t PlexaGetSeed(const Ref<Plexa>& s) { return s->contents->ofMemory().seed; }
uint32_t PlexaGetPixelFormat(const Ref<Plexa>& s) { return s->contents->properties.pixelFormat; }
uint64_t PlexaGetAllocSize(const Ref<Plexa>& s) { return s->contents->whole.size; }
uint64_t PlexaGetWidth(const Ref<Plexa>& s) { return s->contents->whole.width; }
uint64_t PlexaGetHeight(const Ref<Plexa>& s) { return s->contents->whole.height; }
uint64_t PlexaGetBytesPerRow(const Ref<Plexa>& s) { return s->contents->whole.bytesPerRow; }
uint32_t PlexaGetBytesPerElement(const Ref<Plexa>& s) { return s->contents->whole.bytesPerElement; }
size_t PlexaGetPlaneCount(const Ref<Plexa>& s) { return s->contents->properties.planes.size(); }

const PlexaPlane& PlexaGetPlane(const Ref<Plexa>& s, size_t plane) {
  static const PlexaPlane none;
  const auto& planes = s->contents->properties.planes;
  if (planes.empty() && plane == 0) return s->contents->whole;
  return plane < planes.size() ? planes[plane] : none;
}

PlexaStatus PlexaSetPurgeable(const Ref<Plexa>& s, uint32_t request, PlexaPurgeable* previous) {
  if (!s) return kPlexaBadArgument;
  const PlexaPurgeable was = s->contents->pages->exchange(request);
  // The old pixels no longer count, even if the memory still holds them.
  if (request & kPlexaForNewPixels) s->contents->ofMemory().seed++;
  if (previous) *previous = was;
  return kPlexaSuccess;
}

void PlexaSetValue(const Ref<Plexa>& s, std::string_view key, Any value) {
  if (!s) return;
  std::lock_guard guard(s->contents->lock);
  s->contents->values->set(key, std::move(value));
}

Ref<BWObject> PlexaCopyValue(const Ref<Plexa>& s, std::string_view key) {
  std::lock_guard guard(s->contents->lock);
  return (*s->contents->values)[key];
}
