/*
 * Lays out the nodes and edges of a graph and hands them to a renderer. render() ranks, orders and
 * places the nodes, stores their origins, sets the canvas and only then draws. Sizes, links and
 * origins are all matched by a node's index, which is its position in nodes_.
 */
#include "Plotwork/Graph.h"

#include <cmath>

#include "Plotwork/Layout.h"

PWNode& PWGraph::addNode(std::unique_ptr<PWNode> node) {
  node->index_ = static_cast<uint32_t>(nodes_.size());
  return *nodes_.emplace_back(std::move(node));
}

bool PWGraph::render(PWRenderer& renderer) {
  plotwork::Placement placed;
  if (renderer.needsLayout) {
    std::vector<LXSize> sizes;
    for (const auto& node : nodes_) {
      node->updateSize();
      sizes.push_back(node->size);
    }
    std::vector<plotwork::Link> links;
    for (const PWEdge& edge : edges_) links.push_back({edge.from->index_, edge.to->index_});

    const auto ranked = plotwork::rankNodes(nodes_.size(), links);
    // A cycle ends here, before the renderer is called or an origin changes.
    if (!ranked) return false;
    placed = plotwork::place(*ranked, plotwork::orderRanks(*ranked), sizes, links, renderer.separation);
    for (const auto& node : nodes_) node->origin = placed.origins[node->index_];
  }
  // Without a layout, this gives each edge the empty path that draw() looks up.
  placed.paths.resize(edges_.size());
  // Rounds up, so 100.2 becomes 101, and caps the side, since converting a larger double would be
  // undefined.
  const auto whole = [](double side) { return static_cast<uint32_t>(std::fmin(std::ceil(side), UINT32_MAX)); };
  if (!renderer.setCanvas(whole(placed.canvas.width), whole(placed.canvas.height))) return false;
  draw(renderer, placed.paths);
  return true;
}

void PWGraph::draw(PWRenderer& renderer, const std::vector<std::vector<LXPoint>>& paths) const {
  const auto drawEdges = [&] {
    for (size_t i = 0; i < edges_.size(); ++i) renderer.drawEdge(edges_[i], paths[i]);
  };
  if (renderer.drawEdgesFirst) drawEdges();
  for (const auto& node : nodes_) renderer.drawNode(*node);
  if (!renderer.drawEdgesFirst) drawEdges();
}
