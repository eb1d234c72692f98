// The coordinates of a part of a program, from one warp to the next. Floats are too coarse far from the origin, so
// there coordinates count from a pixel near those that are read.
#pragma once
#include "graph/node.h"

namespace VL {

class ProgramNode;

struct Coordinates {
  LXRect region = LXRectNull;  // the region that is read, in the nodes' coordinates
  LXPoint origin;              // in whole pixels; kernels get positions relative to it

  Coordinates() = default;
  // The coordinates of the part of a program that begins with the node at the path.
  Coordinates(const ProgramNode&, const LXRect& region, const Node&, const NodePath&);

  Affine to_nodes() const { return {1, 0, 0, 1, origin.x, origin.y}; }
  Affine from_nodes() const { return {1, 0, 0, 1, -origin.x, -origin.y}; }
  // The coordinates of the part that a warp reads. The path is that of the warp's child.
  Coordinates below(const ProgramNode&, const Node& warp, const NodePath&) const;
  // Returns a transform, clamp or crop in these coordinates, and other nodes as they are. `below`: the coordinates
  // below a transform.
  Ref<Node> seen(Node&, const Coordinates& below) const;
};

}  // namespace VL
