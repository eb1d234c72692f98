#pragma once
#include "Velorin/VLContext.h"
#include "Velorin/VLRenderDestination.h"
#include "device/context.h"
#include "render/render-task.h"

// Renders a picture that lies as its destination stores it: in the client's context, or in another one where that can't
// or would take longer. Nil from inside a render of the same context. `shown`: what is stored of it, in the
// destination's rows. `waits`: until the device has the work.
Ref<VL::RenderTask> renderInBestContext(VLContext&, const VLImage&, const VLRenderDestination&, const LXRect& shown,
                                        VL::Context::RenderMode, bool waits);
