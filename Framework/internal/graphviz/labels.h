// The words in the boxes of images and render nodes: what each does, then what is known of it, a fact on each line.
#pragma once
#include "graph/node.h"
#include "image/image.h"

namespace VL {

// What a picture says of images and render nodes beyond themselves.
struct NodeFacts {
  // What the render asks of the images.
  const RegionMap* regions = nullptr;
  // Of the tile, once it is rendered.
  const Node::StatsMap* stats = nullptr;
  // Only programs keep their regions: other nodes serve every tile, and later renders too.
  bool afterRender = false;
};

std::string label_for_graphviz(const Image&, const NodeText&, const NodeFacts&);
std::string label_for_graphviz(const Node&, const NodeText&, const NodeFacts&);

}  // namespace VL
