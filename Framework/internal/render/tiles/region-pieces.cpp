// Into how many pieces a region is cut.
#include <algorithm>

#include "core/settings.h"
#include "device/context.h"
#include "graph/nodes/processors/processor-node.h"
#include "graph/tile-policy.h"
#include "render/tiles/region-recorder.h"

namespace VL {

bool RegionRecorder::may_split(const ProgramNode& program, int32_t region) const {
  int32_t pieces = 0;
  for (const auto& entry : program.rois()) pieces += entry.tiles;
  const LXRect r = program.roi(region);
  return pieces < tile_policy::kMostPieces && std::max(r.width, r.height) <= static_cast<double>(load_.maxSize);
}

// Cuts the region until a piece with its inputs fits the budget.
bool RegionRecorder::fit(ProgramNode& program, int32_t region, uint64_t above, bool fullExtents, uint64_t& load) {
  program.rois()[region].tiles = std::max(program.rois()[region].tiles, 1);
  for (;;) {
    load = load_.of_region(program, region, fullExtents);
    if (load != kImpossibleLoad) load += above;
    if (load <= budget_) return true;
    if (!may_split(program, region)) return false;
    program.rois()[region].tiles *= 2;
  }
}

// Whether inputs that are cached as a whole may also be computed as a whole. The tile must cover the render, and they
// must fit the budget.
bool RegionRecorder::allows_full_extents(const ProgramNode& program, uint64_t above) const {
  const IRect all = IRectFromLXRect(context_.renderRect), tile = IRectFromLXRect(context_.currentTileRect);
  if (all.width != tile.width || all.height != tile.height) return false;
  bool any = false;
  for (int32_t i = 0; i < program.child_count(); ++i) {
    Node* input = program.child(i);
    if (!prefers_full_extent(input)) continue;
    any = true;
    auto* below = object_cast<ProgramNode>(input);
    if (!below) continue;
    const LXRect extent = below->extent_unclamped();
    const auto fits = [&](int32_t pieces) {
      LXRectArray tiles;
      SerialRectArray::recurseSubdivide(extent, pieces, tiles);
      return std::all_of(tiles.begin(), tiles.end(), [&](const LXRect& t) {
        const uint64_t load = load_.of_program(*below, t, extent, false);
        return load != kImpossibleLoad && load + above <= budget_;
      });
    };
    int32_t pieces = 1;
    while (pieces <= tile_policy::kMostPieces && !fits(pieces)) pieces *= 2;
    if (pieces > tile_policy::kMostPieces) return false;
  }
  return any;
}

// Cuts a region further, while an input would need more memory than is left for it.
void RegionRecorder::split_for_inputs(ProgramNode& program, int32_t region, uint64_t above) {
  const uint64_t own = is_root(program) ? 0 : area(program.roi(region)) * bytes_per_pixel(program, load_.standard);
  while (may_split(program, region)) {
    const uint64_t used = load_.of_path(program, region) + above;
    const uint64_t left = budget_ > used ? budget_ - used : 0;
    uint64_t largest = 0;
    for (const LXRect& tile : program.rois().tiles(region))
      for (int32_t i = 0; i < program.child_count(); ++i) {
        auto* input = object_cast<ProgramNode>(program.child(i));
        if (!input) continue;
        RegionUnion read;
        for (const LXRect& r : program.compute_regions_of_child(tile, i, load_.maxSize)) read.insert(r);
        for (const LXRect& r : read)
          if (load_.of_program(*input, r, r, false) > left)
            largest = std::max(largest, area(r) * bytes_per_pixel(*input, load_.standard));
      }
    if (largest <= own) return;
    program.rois()[region].tiles *= 2;
  }
}

RegionRecorder::Pieces RegionRecorder::split(ProgramNode& program, int32_t region, uint64_t above) {
  uint64_t load = 0;
  const bool mayReadWhole = allows_full_extents(program, above);
  if (!VL_ENABLE_SUBDIVIDE_ROI() || ProcessorNode::from(program.root()) || !context_.traits().splitsRegions) {
    load = load_.of_program(program, program.roi(region), program.roi(region), false);
    return {load == kImpossibleLoad ? load : load + above, mayReadWhole};
  }
  const int32_t asked = program.rois()[region].tiles;  // the tiling may have cut the root already
  if (mayReadWhole && fit(program, region, above, true, load)) return {load, true};
  program.rois()[region].tiles = asked;
  fit(program, region, above, false, load);
  split_for_inputs(program, region, above);
  // Pieces gain nothing if each reads as much as the whole, for example from a processor that only renders its whole
  // image.
  const LXRect all = program.roi(region);
  int32_t& pieces = program.rois()[region].tiles;
  if (pieces > asked && load_.of_region(program, region, false) == load_.of_program(program, all, all, false))
    pieces = asked;
  return {load, false};
}

}  // namespace VL
