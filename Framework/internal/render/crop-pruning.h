#pragma once
#include "graph/node.h"

namespace VL {

// Removes crops that cut nothing off the requested region. Otherwise a layer would need another program once it is
// dragged over the frame's edge. Returns the new root.
Ref<Node> prune_crops(Ref<Node> root, const LXRect& asked);

}  // namespace VL
