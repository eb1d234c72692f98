// Decides in which pieces a program of a tile is computed, and records on its inputs the regions that these read.
#pragma once
#include <algorithm>

#include "render/tiles/memory-load.h"
#include "render/tiles/program-regions.h"

namespace VL {

// The largest values among the readers of a region.
struct LinkMaxima {
  uint64_t path = 0, load = 0;
  uint32_t distance = 0;
  explicit LinkMaxima(const SerialRectArray::roiData& entry) {
    for (const parentROI& link : entry.parents) {
      path = std::max(path, link.pathLoad);
      load = std::max(load, link.maxLoad);
      distance = std::max(distance, link.distance);
    }
  }
};

class RegionRecorder {
 public:
  RegionRecorder(Context& c, ProgramNode& root) : context_(c), load_(c, root), budget_(c.bytesLimit()) {}

  void record(ProgramNode&, bool mergeable);
  // `join_repeated` may raise the budget. Loads within it count as the usual budget at most, so that the tile isn't
  // cut.
  ProgramLoad finished() const {
    const uint64_t usual = context_.bytesLimit();
    return {result_.bytes <= budget_ ? std::min(result_.bytes, usual) : result_.bytes, result_.path};
  }

 private:
  bool record_union(ProgramNode&);
  void ask_inputs(ProgramNode&, int32_t region, const LXRect& piece, const parentROI&, bool fullExtents);

  // In region-joining.cpp: when all requested regions of a program are computed at once.
  void join_repeated(ProgramNode&);
  void join_small(ProgramNode&);

  // In region-pieces.cpp: into how many pieces a region is cut. `above`: the bytes that its readers up to the root keep
  // meanwhile.
  struct Pieces {
    uint64_t load;     // bytes that the largest piece needs
    bool fullExtents;  // inputs that are kept between renders are read whole
  };
  Pieces split(ProgramNode&, int32_t region, uint64_t above);
  bool fit(ProgramNode&, int32_t region, uint64_t above, bool fullExtents, uint64_t& load);
  void split_for_inputs(ProgramNode&, int32_t region, uint64_t above);
  bool allows_full_extents(const ProgramNode&, uint64_t above) const;
  bool may_split(const ProgramNode&, int32_t region) const;

  Context& context_;
  const MemoryLoad load_;
  uint64_t budget_;
  ProgramLoad result_;
};

}  // namespace VL
