// Runs a processor on its rendered inputs.
#include "Plexa/DeviceWork.h"
#include "core/timer.h"
#include "device/context.h"
#include "device/surface-cache.h"
#include "graph/nodes/processors/processor-node.h"
#include "graph/nodes/sources/leaf-node.h"
#include "graph/nodes/sources/source-failure.h"
#include "render/textures/source-surface.h"
#include "render/tiles/tile-task.h"

namespace VL {

// Returns the source that is read directly, below markers such as NoopNode.
static LeafNode* leaf_below(Node* node) {
  while (node && node->type() == Type::NoopNode) node = node->child(0);
  // Gives null for a null node and for one whose type is no image type, so the result must be
  // tested before use.
  return node && is_image_type(node->type()) ? static_cast<LeafNode*>(node) : nullptr;
}

void ProcessorNode::render(TileTask* task, Context& context, const std::vector<ProcessorInput>& inputs,
                           const Ref<Plexa>& surface, const Texture& texture, const LXRect& rect,
                           int32_t roiTileIndex) {
  const VerboseSignpostTimer timer(vl_signpost_log_render(), context.index(), index(), "processor_render", 0,
                                   "%{public}s", processor_.name);
  const auto count = static_cast<size_t>(child_count());
  // Holds the inputs' surfaces in use until the callback has returned. An entry stays empty for an
  // input that has no surface.
  std::vector<SurfaceUse> uses(count);
  ProcessorCall call{
      std::vector<ProcessorPixels>(count), {surface, texture, digest(), rect}, roiTileIndex, context, task};
  {
    const VerboseSignpostTimer prepare(vl_signpost_log_render(), context.index(), index(), "processor_prepinputs", 0);
    // The callback gets one entry per child even when fewer inputs are passed; the entries beyond
    // them keep their default values.
    for (size_t i = 0; i < count && i < inputs.size(); ++i) {
      Node* input = children_[i].get();
      ProcessorPixels& pixels = call.inputs[i];
      pixels.region = inputs[i].rect;
      pixels.digest = input->digest();
      if (inputs[i].surface) {
        uses[i] = RetainSurfaceFromCache(inputs[i].surface);
        pixels.texture = inputs[i].texture;
      } else if (LeafNode* leaf = LXRectIsEmpty(pixels.region) ? nullptr : leaf_below(input)) {
        // Reached only for a source with a region that isn't empty. An empty region leaves the
        // input without pixels, which is no failure.
        Tileable::Stats stats;
        uses[i] = surface_of_source(context, *leaf, pixels.region, stats);
        pixels.texture = leaf->client_texture();
        // A source may give a texture in place of a surface. Having neither ends the render before
        // the callback runs.
        if (!uses[i] && !pixels.texture)
          throw SourceFailure(bwFormat("there are no pixels from %s:%d", leaf->short_name(), leaf->index()));
      }
      pixels.surface = uses[i].surface();
      // Only the first input gets a reading, a part and a placed region. The others keep the
      // region as it was asked.
      if (i > 0) continue;
      pixels.reading = processor_.reading;
      // The tile index picks one of the parts that follow from the output rectangle. An index past
      // the last part throws.
      if (processor_.joinsParts) pixels.part = processor_.parts_of(0, rect).at(static_cast<size_t>(roiTileIndex));
      // This comes last because surface_of_source above takes the region before the placement is
      // applied.
      pixels.region = pixels.reading.of_node().placement.applyToRect(pixels.region);
    }
  }
  // Without inputs the wait is made whatever synchronizeInputs says, and then concerns the output
  // surface alone.
  if (processor_.synchronizeInputs || !count) {
    const VerboseSignpostTimer wait(vl_signpost_log_render(), context.index(), index(), "processor_syncinputs", 0);
    for (const ProcessorPixels& input : call.inputs) PlexaWaitForDevices(input.surface, kPlexaLockReadOnly);
    PlexaWaitForDevices(surface, 0);  // earlier passes may still read its old content
  }
  if (task && task->directProcessor == this) call.output.writing = task->directWriting;
  if (processor_.callback) processor_.callback(call);
}

}  // namespace VL
