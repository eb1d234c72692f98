// The cache's lookup tables and running totals. They exist because there may be thousands of small surfaces, each of
// which is asked for in every frame.
#include "Work/OutOfMemory.h"
#include "core/hash.h"
#include "device/surface-cache-entry.h"

namespace VL {

// Covers the fields that holds() compares. A field that it ignores, such as the holder, must stay
// out, or matching content would get another key and not be found.
uint64_t SurfaceContent::digest() const {
  XXHashHelper hash;
  hash.add<uint32_t>(format);
  hash.add<uint32_t>(contextIndex);
  hash.add<uint32_t>(imageIndex);
  hash.add<int32_t>(rect.x);
  hash.add<int32_t>(rect.y);
  hash.add<uint64_t>(rect.width);
  hash.add<uint64_t>(rect.height);
  hash.add<uint64_t>(properties.protectionOptions);
  hash.add<uint64_t>(properties.allocateFromSuperbuffer);
  hash.add<uint64_t>(properties.withoutMemory);
  hash.addstr(identifier);
  return hash.digest();
}

// Adds the difference to what the entry counted last, so a repeated call changes nothing. A
// decrease wraps around in unsigned arithmetic and still comes out right: the first use of a
// 4096-byte entry takes 4096 off unusedBytes.
void SurfaceCache::recount(SurfaceCacheEntry& e, bool isThere) {
  const uint64_t bytes = isThere ? e.memorySize : 0, unused = e.useCount ? 0 : bytes;
  const SurfaceCacheSums now{.bytes = bytes,
                             .unusedBytes = unused,
                             .volatileBytes = e.volatility == kSurfaceVolatilityResident ? 0 : unused,
                             .kept = unused && e.volatility >= kSurfaceVolatilityKept};
  for (const auto sum : {&SurfaceCacheSums::bytes, &SurfaceCacheSums::unusedBytes, &SurfaceCacheSums::volatileBytes,
                         &SurfaceCacheSums::kept})
    sums_.*sum += now.*sum - e.counted.*sum;
  e.counted = now;

  const ImageIndex image = e.content.imageIndex ? e.content.imageIndex : e.content.holder;
  // An entry being taken out keeps its place in byImage_, where takeOut() then looks it up by
  // `image`.
  if (!isThere || image == e.image) return;
  auto listed = byImage_.extract({e.image, &e});  // moving a set's node allocates nothing
  listed.value().first = e.image = image;
  byImage_.insert(std::move(listed));
}

void SurfaceCache::forgetKey(const SurfaceCacheEntry& e) {
  const auto found = byContent_.find(e.key);
  // Another entry with the same key may have replaced this one in the table, and must stay there.
  if (found != byContent_.end() && found->second == &e) byContent_.erase(found);
}

bool SurfaceCache::add(const Ref<SurfaceCacheEntry>& entry) {
  SurfaceCacheEntries one;
  const bool added = work::tryAllocating([&] {
    one.push_back(entry);
    bySurface_[entry->surface.get()] = entry.get();
    byImage_.emplace(0, entry.get());  // allocates first, which may evict other entries, and then finds the position
    byContent_[entry->key] = entry.get();
  });
  // byContent_ is filled last, so a failure leaves nothing in it to undo.
  if (!added) {
    bySurface_.erase(entry->surface.get());
    byImage_.erase({0, entry.get()});
    return false;
  }
  entry->place = one.begin();
  // Splicing allocates nothing and keeps the iterator in `place` valid.
  entries.splice(entries.end(), one);
  recount(*entry);
  return true;
}

void SurfaceCache::takeOut(const Ref<SurfaceCacheEntry>& entry) {
  recount(*entry, false);
  forgetKey(*entry);
  bySurface_.erase(entry->surface.get());
  byImage_.erase({entry->image, entry.get()});
  entries.erase(entry->place);
}

void SurfaceCache::rename(SurfaceCacheEntry& entry, const SurfaceContent& content, uint64_t key) {
  byContent_[key] = &entry;
  // For an unchanged key, forgetKey() would erase what was just written.
  if (key != entry.key) forgetKey(entry);
  entry.key = key;
  entry.content = content;
}

SurfaceCacheEntry* SurfaceCache::find(const SurfaceContent& content) {
  const auto found = byContent_.find(content.digest());
  // Different content may share a digest, and an emptied entry keeps its key, so the content
  // itself is compared.
  return found != byContent_.end() && found->second->holds(content) ? found->second : nullptr;
}

SurfaceCacheEntry* SurfaceCache::findAround(const SurfaceContent& content) {
  const LXRect wanted = LXRectFromIRect(content.rect);
  // The digest includes the rectangle, so byContent_ can't help here and the entries are searched
  // in turn.
  for (auto& e : entries)
    if (LXRectContainsRect(LXRectFromIRect(e->content.rect), wanted) && e->holdsPartOf(content)) return e.get();
  return nullptr;
}

SurfaceCacheEntry* SurfaceCache::find(const Ref<Plexa>& surface) {
  const auto found = bySurface_.find(surface.get());
  return found == bySurface_.end() ? nullptr : found->second;
}

bool SurfaceCache::changeAllOf(ImageIndex image, void (*change)(SurfaceCacheEntry&)) {
  bool any = false;
  // The null pointer sorts first, so this starts at the image's first entry. If the set lists
  // images 5, 7, 7 and 9, a call for 7 changes the middle two.
  for (auto next = byImage_.lower_bound({image, nullptr}); next != byImage_.end() && next->first == image; any = true) {
    SurfaceCacheEntry& e = *next++->second;  // the change may take the entry off the list
    change(e);
    recount(e);
  }
  return any;
}

void SurfaceCache::moveToEnd(const SurfaceCacheEntry* entry) { entries.splice(entries.end(), entries, entry->place); }

}  // namespace VL
