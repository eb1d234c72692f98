// Decides when all requested regions of a program are computed at once.
#include <algorithm>
#include <map>
#include <set>

#include "core/settings.h"
#include "device/context.h"
#include "render/tiles/region-recorder.h"

namespace VL {

// The most pixels that a single reader requests. Those in several of its regions count several times.
static uint64_t asked_by_one_reader(const SerialRectArray& regions) {
  std::map<const Node*, uint64_t> asked;
  for (const auto& entry : regions) {
    std::set<const Node*> readers;
    for (const parentROI& link : entry.parents) readers.insert(link.node);
    for (const Node* reader : readers) asked[reader] += area(entry.rect);
  }
  uint64_t most = 0;
  for (const auto& [reader, pixels] : asked) most = std::max(most, pixels);
  return most;
}

// Filters read beyond the edges of a piece, and the filters below them do so again. With many wide filters, most of an
// image would be computed several times. So it is computed once, and kept until all have read it. A second reader that
// needs a part again, such as a band of a page that was measured before, is no reason yet. Without this, five wide
// filters on 24 megapixels take 9 s instead of 2.
void RegionRecorder::join_repeated(ProgramNode& program) {
  constexpr double kWorthKeeping = 1.25, kWorthSharing = 1.5;
  constexpr uint64_t kAliveAtOnce = 2;  // two such images are in memory while one is computed from the other
  constexpr uint64_t kPartToKeep = 8;   // they may take 1/8 of the device's memory
  if (context_.memoryLimitMB || context_.intermediateMemoryTargetMB || VL_RENDER_MB_LIMIT()) return;
  const LXRect all = program.roi();
  if (program.rois_count() < 2 || exceeds(all, load_.maxSize)) return;
  uint64_t made = 0;
  for (const auto& entry : program.rois()) {
    if (LXRectIsEmpty(entry.rect)) return;
    made += area(entry.rect);
  }
  const uint64_t bytes = area(all) * bytes_per_pixel(program, load_.standard);
  const auto isMadeAgain = [&](uint64_t pixels, double least) {
    return static_cast<double>(pixels) >= least * static_cast<double>(area(all));
  };
  if (!(isMadeAgain(made, kWorthSharing) || isMadeAgain(asked_by_one_reader(program.rois()), kWorthKeeping)) ||
      kAliveAtOnce * bytes > context_.max_device_memory() / kPartToKeep)
    return;
  program.rois().join();
  budget_ = std::max(budget_, LinkMaxima(program.rois()[0]).path + bytes + context_.bytesLimit());
}

// A small image that is computed from a large one, such as a map of a page's brightness, is read piece by piece. Each
// piece may need the whole large image, so the small one is computed once for all pieces.
void RegionRecorder::join_small(ProgramNode& program) {
  constexpr uint64_t kSmallPart = 32;  // a small image takes at most 1/32 of the budget
  SerialRectArray& asked = program.rois();
  const LXRect all = asked.unionRect();
  if (std::max(all.width, all.height) > static_cast<double>(load_.maxSize)) return;
  if (area(all) * bytes_per_pixel(program, load_.standard) > context_.bytesLimit() / kSmallPart) return;
  uint64_t together = 0;
  for (const auto& entry : asked) together += load_.read_by(program, entry.rect, false);
  const uint64_t whole = load_.read_by(program, all, false);
  if (whole == kImpossibleLoad || together <= whole + whole / 2) return;
  asked.join();
}

}  // namespace VL
