// The labels of images and render nodes: what each does, then its properties, one on each line.
#pragma once
#include "graph/node.h"
#include "image/image.h"

namespace VL {

// What a drawing shows besides the objects' own properties.
struct NodeFacts {
  // The regions that the render requests of the images.
  const RegionMap* regions = nullptr;
  // Timings of the tile, after it was rendered.
  const Node::StatsMap* stats = nullptr;
  // After a render, only programs show their regions: those of other nodes may belong to other tiles or renders.
  bool afterRender = false;
};

std::string label_for_graphviz(const Image&, const NodeText&, const NodeFacts&);
std::string label_for_graphviz(const Node&, const NodeText&, const NodeFacts&);

}  // namespace VL
