// Covers a request with tiles whose intermediates fit the memory, and renders them one after the other.
#pragma once
#include "render/prepare.h"
#include "render/render-task.h"

namespace VL {

// None, with nothing rendered yet, where the picture would be read from pixels that it has replaced.
Ref<RenderTask> tile_node_graph(const Ref<Context>&, const GraphWithDepth&, const OutputRequest&);

}  // namespace VL
