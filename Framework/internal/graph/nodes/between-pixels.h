// Prepares nodes for transforms and warps, which read them at fractional positions.
#pragma once
#include "graph/node.h"

namespace VL {

// A shared node is normally read from its stored pixels. For a parent that resamples, this returns the node beneath, so
// that the result doesn't depend on who else reads it.
Ref<Node> as_if_unshared(Ref<Node>);

// Returns a node that can be resampled. Beyond the last pixels with full coverage these are repeated, so that neither
// partly covered pixels nor anything outside the edge is mixed in.
Ref<Node> within_edge(Ref<Node>, const LXRect& edge);
// The region of interest for resampling `read` of a node that within_edge() returned, with the edge pixels that are
// repeated.
LXRect region_within_edge(const LXRect& read, const LXRect& edge);

// Makes any node readable at fractional positions: stores it, so that its pixels are interpolated, or returns the
// nearest pixel if its source is sampled without interpolation.
Ref<Node> readable_between_pixels(Ref<Node>);

}  // namespace VL
