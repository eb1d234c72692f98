// Estimates the memory for the intermediates of a program graph before anything is allocated.
#pragma once
#include "graph/programs/program-node.h"

namespace VL {

inline constexpr uint64_t kImpossibleLoad = INT64_MAX;  // no texture is that large

uint64_t area(const LXRect&);
bool exceeds(const LXRect&, uint64_t side);
// The bytes of a stored pixel. Textures of applications count as the standard.
uint64_t bytes_per_pixel(const Node&, uint64_t standard);
bool prefers_full_extent(const Node*);  // is best rendered as a whole, whatever region is requested
bool is_root(const ProgramNode&);       // writes the destination

class MemoryLoad {
 public:
  MemoryLoad(const Context&, ProgramNode& root);

  // Whether a piece reads all of an input, which costs less than a part of it.
  bool reads_whole(const Node& input, bool fullExtents) const;
  // The bytes that a program reads to compute a piece. of_program() adds the region to which the piece belongs.
  uint64_t read_by(ProgramNode&, const LXRect& piece, bool fullExtents) const;
  uint64_t of_program(ProgramNode&, const LXRect& piece, const LXRect& region, bool fullExtents) const;
  // The largest result of of_program() for the tiles of a region.
  uint64_t of_region(ProgramNode&, int32_t region, bool fullExtents) const;
  // The bytes that stay in use while a region's tiles are computed one after the other.
  uint64_t of_path(const ProgramNode&, int32_t region) const;
  // The peak memory if the graph is rendered in order.
  uint64_t peak(ProgramNode& root) const;

  const uint64_t standard;  // bytes of a working-format pixel
  const uint64_t maxSize;   // the largest side of a texture

 private:
  bool counts_existing_memory() const;
  bool needs_no_memory(const Node&) const;
  bool needs_no_memory_as_a_whole(const Node&) const;

  const Context& context_;
  const ProgramNode* const direct_;  // the processor that writes the destination instead of the root, if there is one
};

// The regions that tiles read of one input. Regions are merged if the union wastes less than a tenth.
class RegionUnion {
 public:
  void insert(const LXRect&);
  auto begin() const { return rects_.begin(); }
  auto end() const { return rects_.end(); }

 private:
  LXRectArray rects_;
};

}  // namespace VL
