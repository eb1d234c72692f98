#pragma once
#include "graph/node.h"

namespace VL {

// What reaches out of a frame is cut to it, which changes no pixel that is asked for. Without those crops a layer needs
// no other program once it is dragged over the frame's edge. Returns the new root.
Ref<Node> prune_crops(Ref<Node> root, const LXRect& asked);

}  // namespace VL
