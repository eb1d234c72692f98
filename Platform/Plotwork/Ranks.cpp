/*
 * Sorts the nodes of a directed graph into ranks and splits its long edges, so that each link
 * joins neighbouring ranks. rankNodes() gets the ranks from distancesToTop(), appends bends as
 * extra nodes, and builds both neighbour tables from the resulting links. A cycle gives nullopt.
 */
#include <algorithm>
#include <numeric>

#include "Plotwork/Layout.h"

namespace plotwork {

Neighbors::Neighbors(size_t places, std::span<const Link> links, uint32_t Link::* own, uint32_t Link::* other)
    : first_(places + 1), all_(links.size()) {
  // Counts go one place further on, so that the running sum turns them into starts. For 3 places
  // and links owned by 0, 2 and 0, first_ goes from 0 2 0 1 to 0 2 2 3: place 1 has an empty
  // range.
  for (const Link& link : links) ++first_[link.*own + 1];
  std::partial_sum(first_.begin(), first_.end(), first_.begin());
  std::vector<uint32_t> next = first_;
  for (const Link& link : links) all_[next[link.*own]++] = link.*other;
}

// The length of the longest path from each node to one without outgoing edges. Returns nullopt if there is a cycle.
static std::optional<std::vector<uint32_t>> distancesToTop(size_t nodes, std::span<const Link> edges) {
  const Neighbors inputs(nodes, edges, &Link::to, &Link::from);
  std::vector<uint32_t> distance(nodes), unrankedReaders(nodes), ranked;
  for (const Link& edge : edges) ++unrankedReaders[edge.from];
  for (uint32_t node = 0; node < nodes; ++node)
    if (!unrankedReaders[node]) ranked.push_back(node);
  for (size_t i = 0; i < ranked.size(); ++i)
    for (const uint32_t input : inputs[ranked[i]]) {
      distance[input] = std::max(distance[input], distance[ranked[i]] + 1);
      // A node is queued after its last reader, when its distance is final. Nodes on a cycle never
      // get here, which leaves `ranked` too short.
      if (--unrankedReaders[input] == 0) ranked.push_back(input);
    }
  if (ranked.size() < nodes) return std::nullopt;
  return distance;
}

std::optional<Ranked> rankNodes(size_t nodes, std::span<const Link> edges) {
  auto distances = distancesToTop(nodes, edges);
  if (!distances) return std::nullopt;
  Ranked graph;
  graph.nodes = nodes;
  graph.rank = std::move(*distances);
  std::vector<Link> links;
  for (const Link& edge : edges) {
    graph.firstBend.push_back(static_cast<uint32_t>(graph.rank.size()));
    uint32_t last = edge.from;
    // `from` ranks above `to`, so the subtraction can't wrap. An edge from rank 3 to rank 0 gets
    // bends at 2 and 1.
    for (uint32_t rank = graph.rank[edge.from] - 1; rank > graph.rank[edge.to]; --rank) {
      const auto bend = static_cast<uint32_t>(graph.rank.size());
      graph.rank.push_back(rank);
      links.push_back({last, bend});
      last = bend;
    }
    links.push_back({last, edge.to});
  }
  graph.above = Neighbors(graph.rank.size(), links, &Link::from, &Link::to);
  graph.below = Neighbors(graph.rank.size(), links, &Link::to, &Link::from);
  return graph;
}

}  // namespace plotwork
