/*
 * Turns a caller's image and destination into an `OutputRequest` and hands it to `render_request`.
 * One entry point returns the task with its error; the other draws to the context's own
 * destination and can only log a failure.
 */
#include "render/render.h"

#include "core/log.h"
#include "device/context.h"
#include "render/render-destination.h"
#include "render/render-request.h"

namespace VL {

Ref<RenderTask> image_render(const char* name, const Ref<Context>& context, const Ref<Image>& image,
                             const RenderDestination* destination, const PixelMemory& memory,
                             const std::function<bool()>& set_destination) {
  OutputRequest request{.name = name, .rect = renderRectangle(*image), .destination = destination, .memory = memory};
  return render_request(context, image, request, set_destination);
}

void image_render_to_display(const Ref<Context>& context, const Ref<Image>& image, const LXRect& rect,
                             PixelFormat format) {
  // The destination is set before its format is asked for below, and set again whenever the
  // request calls the function. A drawable with a format of its own overrides the caller's
  // `format`.
  if (!context || !image || !context->set_user_destination()) return;
  const PixelFormat drawable = context->user_destination_format();
  OutputRequest request{.name = "render_to_display", .rect = rect, .format = drawable ? drawable : format};
  const Ref<RenderTask> task = render_request(context, image, request, [&] { return context->set_user_destination(); });
  if (!task->error().empty()) vl_logger_render().log(BWLog::Error, "%{public}s", task->error());
}

}  // namespace VL
