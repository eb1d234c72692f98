// Covers a request with tiles whose intermediates fit the memory, and renders them one after the other.
#pragma once
#include "render/prepare.h"
#include "render/render-task.h"

namespace VL {

// Returns null, with nothing rendered, if the image would read pixels of the destination that it has replaced before.
Ref<RenderTask> tile_node_graph(const Ref<Context>&, const GraphWithDepth&, const OutputRequest&);

}  // namespace VL
