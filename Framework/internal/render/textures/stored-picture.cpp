/*
 * Renders a graph into a new surface and returns a node that reads it back. The context's
 * destination is changed for this and not restored, but its blending setting is. A failure is
 * reported by the task, and then there is no node.
 */
#include "render/textures/stored-picture.h"

#include "format/pixel-format-type.h"
#include "graph/nodes/sample-mode-node.h"
#include "graph/nodes/sources/surface-node.h"
#include "render/tiles/tiling.h"
#include "surface/surface.h"

namespace VL {

StoredPicture store_picture(const Ref<Context>& context, const GraphWithDepth& graph, OutputRequest request,
                            TextureDescriptor texture) {
  if (!context->format_is_directly_supported_for_input(texture.format)) texture = {kVLFormatRGBAf};
  const IRect all = IRectFromLXRect(LXRectIntersection(pixels_around(graph.node->extent()), request.rect));
  // The surface starts at the origin, not at the rectangle's corner, so that pixels keep their
  // coordinates: a rectangle at x = 100 that is 50 wide needs a width of 150.
  const uint64_t width = static_cast<uint64_t>(all.x) + all.width, height = static_cast<uint64_t>(all.y) + all.height;
  const Ref<Plexa> surface =
      CreateSurface(width, height, context->surface_rowbytes_alignment_for_output(texture.format),
                    PixelFormatType_from_format(texture.format), false);
  if (!surface) return {RenderTask::failed("Could not allocate memory.")};
  const bool blends = context->defaultBlendingEnabled();
  context->setDefaultBlendingEnabled(false);
  const LXSize size{static_cast<double>(width), static_cast<double>(height)};
  request.memory = {};
  const Ref<RenderTask> task = context->set_surface_destination(surface.get(), size, texture)
                                   ? tile_node_graph(context, graph, request)
                                   : RenderTask::failed("%s: the context can't render to a surface", request.name);
  // Restored before the error is checked, so that a failed render leaves it unchanged too.
  context->setDefaultBlendingEnabled(blends);
  if (!task->error().empty()) return {task};
  const auto leaf = make<SurfaceNode>(0, surface, 0, texture.format, SourceModes{});
  leaf->texture_bindable()->srgb = texture.srgb;
  return {task, make<SampleModeNode>(leaf, SampleMode::Point)};
}

}  // namespace VL
