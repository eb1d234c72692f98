#pragma once
#include "Velorin/VLContext.h"
#include "Velorin/VLRenderDestination.h"
#include "device/context.h"
#include "render/render-task.h"

// Renders an image, as storedIn() has prepared it, to its destination: in the given context, or in another one that is
// faster or the only one that can. Nil from inside a render of the same context. `shown` is the rectangle to store, in
// the destination's rows. With `waits`, returns only when the device has the work.
Ref<VL::RenderTask> renderInBestContext(VLContext&, const VLImage&, const VLRenderDestination&, const LXRect& shown,
                                        VL::Context::RenderMode, bool waits);
