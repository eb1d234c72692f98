// The three steps of a layout: ranking, ordering and placing nodes. None is recursive, so deep graphs are no problem.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "Lattix/Geometry.h"

namespace plotwork {

struct Link {
  uint32_t from, to;
};

// Adjacency lists: for each place, the places at the other end of its links. One vector holds all lists.
class Neighbors {
 public:
  Neighbors() = default;
  Neighbors(size_t places, std::span<const Link>, uint32_t Link::* own, uint32_t Link::* other);
  std::span<const uint32_t> operator[](uint32_t p) const {
    return {all_.data() + first_[p], all_.data() + first_[p + 1]};
  }

 private:
  std::vector<uint32_t> first_, all_;
};

// A graph whose links only join neighbouring ranks. Its places are the nodes, followed by the bends of the edges: one
// in each rank that an edge passes.
struct Ranked {
  size_t nodes = 0;
  std::vector<uint32_t> rank;       // rank of each place; 0 is the top
  std::vector<uint32_t> firstBend;  // index of each edge's first bend; its other bends follow, going up
  Neighbors above, below;

  bool isBend(uint32_t place) const { return place >= nodes; }
};

// Ranks each node as high as its edges allow. Returns nullopt if they form a cycle.
std::optional<Ranked> rankNodes(size_t nodes, std::span<const Link> edges);

// The places of each rank from left to right, in an order with few crossings between the ranks, and none in a tree.
using Rows = std::vector<std::vector<uint32_t>>;
Rows orderRanks(const Ranked&);

struct Placement {
  LXSize canvas;
  std::vector<LXPoint> origins;             // bottom left corner of each node
  std::vector<std::vector<LXPoint>> paths;  // path of each edge
};
Placement place(const Ranked&, const Rows&, std::span<const LXSize> nodes, std::span<const Link> edges,
                LXSize separation);

}  // namespace plotwork
