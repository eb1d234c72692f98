#pragma once
#include "render/prepare.h"
#include "render/render-task.h"

namespace VL {

// Renders one request: prepares its render graph, renders that, and releases its resources. `set_destination` sets the
// destination on the context, and may be called several times.
Ref<RenderTask> render_request(const Ref<Context>&, const Ref<Image>&, const OutputRequest&,
                               const std::function<bool()>& set_destination);

}  // namespace VL
