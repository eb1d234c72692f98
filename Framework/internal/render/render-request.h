#pragma once
#include "render/prepare.h"
#include "render/render-task.h"

namespace VL {

// One request, from its render graph to the release of what that has borrowed. The function sets the destination on the
// context, and may be called several times.
Ref<RenderTask> render_request(const Ref<Context>&, const Ref<Image>&, const OutputRequest&,
                               const std::function<bool()>& set_destination);

}  // namespace VL
