// Returns the pixels of a source as one surface, even if it delivers them in tiles.
#pragma once
#include "device/surface-cache.h"
#include "graph/nodes/sources/tileable.h"

namespace VL {

class Context;
class LeafNode;

// Readers of neighbouring regions share the tiles, so that each tile is requested once. Empty if no surface can be
// made.
SurfaceUse surface_of_source(Context&, LeafNode&, const LXRect& region, Tileable::Stats&);

}  // namespace VL
