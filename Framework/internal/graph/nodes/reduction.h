// How transforms make a picture smaller: by exact halvings, each an intermediate of its own, until no more than a
// reduction to between 0.44 and 0.87 is left. For that, one place between the pixels has the mean of all that it
// covers.
#pragma once
#include "core/geometry.h"
#include "graph/node.h"
#include "graph/nodes/sources/halvings.h"

namespace VL {

bool reduces(const Affine&);
Halvings halvings_before(const Affine&);  // of both sides

// The picture after those, from the first pixel on of the rectangle in which it lies. The transform is then what is
// left of it for the smaller picture, and the edge is that one's.
Ref<Node> halved(Ref<Node>, const LXRect& picture, Affine& transform, LXRect& edge);

}  // namespace VL
