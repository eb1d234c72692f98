/*
 * Describes cache entries as text, matches and empties them, and keeps and logs the cache's
 * statistics. Matching and emptying both depend on the content's identifier: an entry without one
 * matches no request. The totals come from the sums that recount() maintains, so updatePeaks() and
 * the logs are right only after recount() has taken in the latest change.
 */
#include "device/surface-cache-entry.h"

#include <algorithm>

#include "Basework/Dictionary.h"
#include "core/log.h"
#include "core/print.h"
#include "core/settings.h"

namespace VL {
namespace {

// Rounds to the nearest unit, and moves to a larger unit only above 2048 of the smaller one. For
// example, 2048 gives 2048B, 2049 gives 2KB, and 3000000 gives (3000000 + 524288) / 1048576 = 3MB.
std::string amount(uint64_t bytes) {
  constexpr struct {
    uint64_t limit, unit;
    const char* name;
  } units[] = {{2048, 1, "B"}, {2097152, 1024, "KB"}, {2147483648, 1048576, "MB"}, {UINT64_MAX, 1073741824, "GB"}};
  for (auto& u : units)
    if (bytes <= u.limit) return bwFormat("%llu%s", (bytes + u.unit / 2) / u.unit, u.name);
  return {};
}

}  // namespace

std::string codeText(uint32_t code, const char* number) {
  if (code < 41) return bwFormat(number, code);
  // The highest byte comes first: 0x42475241 gives BGRA. The array has no terminating zero, so its
  // length is passed below.
  const char text[] = {static_cast<char>(code >> 24), static_cast<char>(code >> 16), static_cast<char>(code >> 8),
                       static_cast<char>(code)};
  return {text, 4};
}

// Members are initialised in the order of their declaration, so `surface` must stay declared
// before `memorySize`, which reads it.
SurfaceCacheEntry::SurfaceCacheEntry(const SurfaceContent& c, ISize s, const Ref<Plexa>& spent)
    : surface(CreateCachedSurface(s.width, s.height, 0, c.format, false, c.properties, spent)),
      size(s),
      memorySize(SurfaceGetMemorySize(surface)),
      content(c) {}

// An empty identifier must not match, or a request without one could find an emptied entry. The
// holder isn't compared, so content held for one image can be found for another.
bool SurfaceCacheEntry::holdsPartOf(const SurfaceContent& c) const {
  return surface && !promised && !content.identifier.empty() && content.contextIndex == c.contextIndex &&
         content.imageIndex == c.imageIndex && content.format == c.format && content.properties == c.properties &&
         content.identifier == c.identifier;
}

// Format and properties stay, since new content is still matched to the surface by them. The key
// stays too, so byContent_ may still lead here, but holds() then refuses the entry.
void SurfaceCacheEntry::empty() {
  SurfaceSetVolatileEmpty(surface);
  content.identifier.clear();
  content.imageIndex = 0;
}

std::string SurfaceCacheEntry::line() const {
  const IRect& r = content.rect;
  std::string text =
      bwFormat("surface=%p(%04u) fmt=%s width=%-4zu height=%-4zu", static_cast<const void*>(surface.get()),
               PlexaGetID(surface), codeText(content.format, "%-4d"), size.width, size.height);
  text += bwFormat(" x=%-4d y=%-4d w=%-4zu h=%-4zu ctx=%-4u img=%-4u vol=%-2d size=%s", r.x, r.y, r.width, r.height,
                   content.contextIndex, content.imageIndex, volatility, amount(memorySize));
  text += content.identifier.empty() ? std::string(" id=nil") : bwFormat(" id='%s'", content.identifier);
  if (!isLive()) text += " empty";
  if (useCount) text += bwFormat(" use=%lld", useCount);
  if (content.properties.allocateFromSuperbuffer)
    text += bwFormat(" pool=%llu", content.properties.allocateFromSuperbuffer);
  return text + "\n";
}

void SurfaceCacheEntry::print(FILE* stream, int) const { fprintf(stream, "SurfaceCacheEntry %s", line()); }

void SurfaceCache::updatePeaks() {
  statistics.peakCount = std::max<uint64_t>(statistics.peakCount, entries.size());
  statistics.peakBytes = std::max(statistics.peakBytes, sums_.bytes);
  const uint64_t nonVolatile = sums_.bytes - sums_.volatileBytes;
  if (nonVolatile <= statistics.peakNonVolatile) return;
  statistics.peakNonVolatile = nonVolatile;
  if (!VL_TRACE_PEAK_SURFACE_CACHE()) return;
  peakList = make<BWArray>();
  for (auto& e : entries) {
    // Skips the entries that recount() counts as volatile, so the listed sizes add up to the new
    // peak. With 8 MB in use, 4 MB resident and 2 MB volatile, the list holds 12 MB.
    if (!e->useCount && e->volatility != kSurfaceVolatilityResident) continue;
    const SurfaceContent& c = e->content;
    Ref<BWDictionary> d = {{"id", c.identifier}, {"x", c.rect.x},      {"y", c.rect.y},
                           {"w", c.rect.width},  {"h", c.rect.height}, {"size", e->memorySize}};
    if (c.contextIndex) d->set("ctxIndex", c.contextIndex);
    if (c.imageIndex) d->set("imgIndex", c.imageIndex);
    peakList->push_back(d);
  }
}

std::string SurfaceCache::summary() const {
  const Statistics& s = statistics;
  const uint64_t total = sums_.bytes, volatileBytes = sums_.volatileBytes, capacity = VL_SURFACE_CACHE_CAPACITY();
  std::string text = bwFormat("  count: %zu\n  size: %s\n  non-volatile: %s\n  volatile: %s\n", entries.size(),
                              amount(total), amount(total - volatileBytes), amount(volatileBytes));
  if (capacity != UINT64_MAX) text += bwFormat("  capacity: %s\n", amount(capacity));
  // Without requests, the shares below would divide by zero.
  if (!s.requests) return text;
  text += bwFormat(
      "  cumulativeStats:\n    allocCount=%llu peakCount=%llu peakSize=%s peakNVSize=%s totalAlloced=%s totalFilled=%s "
      "timeFilling=%.3gms\n",
      s.countAllocated, s.peakCount, amount(s.peakBytes), amount(s.peakNonVolatile), amount(s.bytesAllocated),
      amount(s.bytesFilled), fillNanoseconds * 1e-6);
  const auto share = [&](uint64_t n) { return bwFormat("%llu (%llu%%)", n, n * 100 / s.requests); };
  // Recycled misses are counted in `missed` too: 30 missed with 12 recycled leave 18, which is 9%
  // of 200 requests.
  const uint64_t misses = s.missed - s.recycledMisses;
  return text + bwFormat("    hits=%s  purgedHits=%s  recycledMisses=%s  misses=%s  inusemisses=%s\n",
                         share(s.requests - misses - s.purgedHits), share(s.purgedHits), share(s.recycledMisses),
                         share(misses), share(s.inUseMisses));
}

void SurfaceCache::log(const char* reason) {
  const int32_t level = VL_LOG_SURFACE_CACHE();
  if (!level || entries.empty()) return;
  vl_logger_cache().log(BWLog::Default, "SurfaceCache: %s\n%s", reason, summary());
  // From level 2 on, each entry gets its own line, the least recently used first.
  if (level < 2) return;
  std::string lines;
  for (auto& e : entries) lines += "  " + e->line();
  vl_logger_cache().log(BWLog::Default, "%{public}s", lines);
}

// Logs whatever VL_LOG_SURFACE_CACHE says. The surface that failed is not in these totals, as its
// entry was never listed.
void SurfaceCache::logAllocationFailure(const SurfaceContent& c, ISize size) {
  const uint64_t total = sums_.bytes;
  vl_logger_render().log(BWLog::Fault, "Failed to allocate Plexa (%zux%zu format:%s)", size.width, size.height,
                         codeText(c.format, "%u"));
  vl_logger_render().log(BWLog::Fault,
                         "Cache Stats: count=%zu size=%s non-volatile=%s peakCount=%llu peakSize=%s peakNVSize=%s",
                         entries.size(), amount(total), amount(total - sums_.volatileBytes), statistics.peakCount,
                         amount(statistics.peakBytes), amount(statistics.peakNonVolatile));
}

}  // namespace VL
