// The words in the boxes of images and render nodes: what each does, then what is known of it, a fact on each line.
#pragma once
#include "graph/node.h"

namespace VL {

class Image;

// What a picture says of render nodes beyond themselves.
struct NodeFacts {
  // Of the tile, once it is rendered.
  const Node::StatsMap* stats = nullptr;
  // Only programs keep their regions: other nodes serve every tile, and later renders too.
  bool afterRender = false;
};

std::string label_for_graphviz(const Image&, const NodeText&);
std::string label_for_graphviz(const Node&, const NodeText&, const NodeFacts&);

}  // namespace VL
