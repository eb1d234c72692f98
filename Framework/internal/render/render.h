// The entry points of a render. Each prepares the render graph, cuts the rectangle into tiles that fit the memory,
// renders them, and releases the graph's resources. Failures are tasks with an error, never null.
#pragma once
#include "core/object.h"
#include "device/render-types.h"
#include "format/pixel-format.h"
#include "surface/pixel-memory.h"

class Plexa;

namespace VL {

class Bitmap;
class Context;
class Image;
class RenderDestination;
class RenderTask;

// Renders the whole image into the destination that the function sets on the context, perhaps several times. The memory
// is the destination's, if it is known.
Ref<RenderTask> image_render(const char* name, const Ref<Context>&, const Ref<Image>&, const RenderDestination*,
                             const PixelMemory&, const std::function<bool()>& set_destination);
// Renders into the context's own drawable.
void image_render_to_display(const Ref<Context>&, const Ref<Image>&, const LXRect&, PixelFormat);
Ref<RenderTask> image_render_to_surface(const Ref<Context>&, const Ref<Image>&, const LXRect&, const Ref<Plexa>&,
                                        const RenderDestination*);
// The bitmap's first pixel is the rectangle's origin. What the image doesn't cover becomes zero.
Ref<RenderTask> image_render_to_bitmap(const Ref<Context>&, const Ref<Image>&, const LXRect&, const Ref<Bitmap>&,
                                       const RenderDestination*);

// Writes zeroes where the bitmap, which shows the rectangle, has pixels that are not wholly covered.
void clear_around(const Bitmap&, const LXRect& rect, const LXRect& covered);

}  // namespace VL
