/*
 * Renders an image to the destination of a context by way of a node graph. The graph is prepared
 * first, then the measurements it needs are made, and only then is the destination set and the
 * graph tiled. If the tiling gives no task, the graph is rendered to a surface of its own and that
 * is copied, unless the request may be declined. Afterwards the destination is unset and the
 * graph's resources are released, also when the task has an error.
 */
#include "render/render-request.h"

#include <cmath>

#include "core/clock.h"
#include "core/log.h"
#include "device/context.h"
#include "render/tiles/measurements.h"
#include "render/tiles/tiling.h"

namespace VL {

// Renders to a surface of its own, and copies that to the destination.
static Ref<RenderTask> render_by_way(const Ref<Context>& context, const GraphWithDepth& graph, OutputRequest request,
                                     const std::function<bool()>& set_destination) {
  // Read before store_picture renders elsewhere; the destination has to be set again for the copy.
  const DestinationDescriptor to = context->destination_descriptor();
  const auto [task, picture] =
      store_picture(context, graph, request,
                    request.texture ? *request.texture : TextureDescriptor{to.format, to.srgb == kSRGBTexture});
  if (!picture) return task;
  // The request is a copy, so these changes don't reach the caller. The second pass covers just
  // what the first one rendered.
  request.rect = task->rect;
  request.memory = {};
  const Ref<RenderTask> last = set_destination() ? tile_node_graph(context, {picture, 1}, request)
                                                 : RenderTask::failed("%s: the destination is lost", request.name);
  task->add(*last);
  // The caller sees only the first task, so an error of the copy must be raised on it.
  if (!last->error().empty()) task->raise(last->error());
  return task;
}

static Ref<RenderTask> render_graph(const Ref<Context>& context, const GraphWithDepth& graph,
                                    const OutputRequest& request, const std::function<bool()>& set_destination) {
  if (!graph.node) return RenderTask::failed("%s: the image gives no graph to render", request.name);
  if (!context->refusal.empty()) return make<RenderTask>(context->refusal);
  Measurements measured;
  // Measurements come before set_destination, so a failed one returns its task with the
  // destination not yet set.
  measured.make(context, graph.node.get(), request);
  if (measured.failed()) return measured.tasks().back();
  if (!set_destination()) return RenderTask::failed("%s: the context can't render to this destination", request.name);
  Ref<RenderTask> task = tile_node_graph(context, graph, request);
  // A null task means that the tiling declined. With mayBeDeclined set, that null goes through to
  // the caller of render_request, who must test for it.
  if (!task && !request.mayBeDeclined) task = render_by_way(context, graph, request, set_destination);
  for (const Ref<RenderTask>& each : measured.tasks())
    if (task) task->add(*each);
  return task;
}

static void log_time(const Context& context, const OutputRequest& request, double seconds) {
  if (!VL_PRINT_TIME() || !VL_PRINT_TIME_context(static_cast<int32_t>(context.index()), context.clientName().c_str()))
    return;
  const char* priority = context.priority() < 0 ? "lowp " : context.priority() > 0 ? "highp " : "";
  const std::string format = request.format ? bwFormat(" %s", name_for_format(request.format)) : "";
  // Sizes are rounded up, so a width of 100.2 is printed as 101.
  vl_logger_render().log(BWLog::Default,
                         "VL_PRINT_TIME %{public}s (%{public}s%{public}s context %d%{public}s%{public}s frame %lu) "
                         "(%llux%llu%{public}s) = %.2fms%{public}s\n\n",
                         request.name, priority, context.name(), context.index(),
                         context.clientName().empty() ? "" : ":", context.clientName(), context.frameNumber,
                         static_cast<uint64_t>(std::ceil(request.rect.width)),
                         static_cast<uint64_t>(std::ceil(request.rect.height)), format, 1000 * seconds,
                         context.abortflag() ? " (aborted)" : "");
}

Ref<RenderTask> render_request(const Ref<Context>& context, const Ref<Image>& image, const OutputRequest& request,
                               const std::function<bool()>& set_destination) {
  const double start = now();
  context->isAwaited = request.isAwaited;
  const GraphWithDepth graph = prepare_initial_graph(*context, image, request);
  const Ref<RenderTask> task = render_graph(context, graph, request, set_destination);
  context->unset_destination();
  if (graph.node) traverse_releasing_resources(graph.node.get());
  // The time includes the preparation of the graph and the measurements. Failed renders aren't
  // logged, but aborted ones are, and are marked as such.
  if (task && (task->error().empty() || context->abortflag())) log_time(*context, request, now() - start);
  return task;
}

}  // namespace VL
