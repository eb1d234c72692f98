// What those find who read a picture between its pixels, as transforms and warps do.
#pragma once
#include "graph/node.h"

namespace VL {

// A node that several parents share is read from its stored pixels. For a parent that resamples, this returns the node
// beneath, as otherwise the other parents would decide how its pixels are mixed.
Ref<Node> as_if_alone(Ref<Node>);

// The node for readers that need not meet whole pixels. Beyond the edge its outermost pixels go on, so that nothing
// that lies there has an influence; those that have faded at the edge do so as whole ones.
Ref<Node> within_edge(Ref<Node>, const LXRect& edge);
// What must be there of the picture for those who read that region of it so: with the pixels that go on.
LXRect region_within_edge(const LXRect& read, const LXRect& edge);

// For readers between pixels of what can't be computed there: its pixels, which are mixed, or the nearest of them.
Ref<Node> readable_between_pixels(Ref<Node>);

}  // namespace VL
