// The coordinates of a part of a program, from one warp to the next. Where a picture lies far off they count from a
// pixel near those that are read.
#pragma once
#include "graph/node.h"

namespace VL {

class ProgramNode;

struct Coordinates {
  LXRect region = LXRectNull;  // where the part is read, as the nodes have it
  LXPoint origin;              // whole; what kernels are told counts from here

  Coordinates() = default;
  // Of the part that begins with the node at the path.
  Coordinates(const ProgramNode&, const LXRect& region, const Node&, const NodePath&);

  Affine to_nodes() const { return {1, 0, 0, 1, origin.x, origin.y}; }
  Affine from_nodes() const { return {1, 0, 0, 1, -origin.x, -origin.y}; }
  // Of what a warp moves, whose node is at the path.
  Coordinates below(const ProgramNode&, const Node& warp, const NodePath&) const;
  // A node that moves or cuts places, as kernels see it; `below` is for what a transform moves.
  Ref<Node> seen(Node&, const Coordinates& below) const;
};

}  // namespace VL
