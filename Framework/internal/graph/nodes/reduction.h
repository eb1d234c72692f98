// How transforms downscale: by exact halvings as in a mipmap, each an intermediate of its own, until a factor between
// 0.44 and 0.87 is left. For that, one bilinear sample averages all pixels that it has to cover.
#pragma once
#include "core/geometry.h"
#include "graph/node.h"

namespace VL {

bool reduces(const Affine&);
int32_t halvings_before(const Affine&);  // how often both sides are halved first

// Appends the halvings. They pair pixels from `origin` on, so that a crop or another layer doesn't change which ones
// are averaged. `transform` becomes the rest of the transform, and `edge` that of the smaller image.
Ref<Node> halved(Ref<Node>, LXPoint origin, Affine& transform, LXRect& edge);

}  // namespace VL
