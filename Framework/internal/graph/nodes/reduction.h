// How transforms make a picture smaller: by exact halvings, each an intermediate of its own, until no more than a
// reduction to between 0.44 and 0.87 is left. For that, one place between the pixels has the mean of all that it
// covers.
#pragma once
#include "core/geometry.h"
#include "graph/node.h"

namespace VL {

bool reduces(const Affine&);
int32_t halvings_before(const Affine&);  // of both sides

// The picture after those, in pairs of pixels about the origin, so that a crop or a sticker doesn't change the others.
// The transform is then what is left of it for the smaller picture, and the edge is that one's.
Ref<Node> halved(Ref<Node>, LXPoint origin, Affine& transform, LXRect& edge);

}  // namespace VL
