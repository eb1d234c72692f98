/*
 * Renders large measurements by themselves and puts their results into the graph for as long as
 * the object lives. make replaces each one for its readers and records the places, and the
 * destructor puts the measurements back, so the object must outlive the render that uses the
 * results. The first failure stops the search.
 */
#include "render/tiles/measurements.h"

#include <map>

#include "graph/nodes/processors/processor-node.h"
#include "graph/nodes/sample-mode-node.h"
#include "render/tiles/memory-load.h"

namespace VL {

static bool keeps_too_much(const Context& context, const ProcessorNode& node) {
  if (!node.processor().joinsParts) return false;
  constexpr uint64_t kUsualBytes = 8, kPart = 4;  // bytes of a pixel; 1/kPart of the device's memory may be used
  // Any memory limit is enough. Without one, a device with 8 GiB may keep 2 GiB: 16384 x 16384
  // pixels of 8 bytes just fit, and one more column does not.
  return context.memoryLimitMB ||
         area(node.roi_of_child(node.extent(), 0)) * kUsualBytes > context.max_device_memory() / kPart;
}

void Measurements::make(const Ref<Context>& context, Node* root, const OutputRequest& request) {
  std::map<const Node*, Ref<Node>> results;
  GraphObject::traverse_unique(root, [&](Node* reader, int32_t) {
    for (int32_t i = 0; i < reader->child_count() && !failed(); ++i) {
      auto* measurement = ProcessorNode::from(reader->child(i));
      if (!measurement || !keeps_too_much(*context, *measurement)) continue;
      Ref<Node>& result = results[measurement];
      if (!result) result = result_of(context, *measurement, request);
      if (!result) return;
      places_.push_back({reader, i, Ref<Node>(measurement)});
      reader->set_child(result, i);
    }
  });
}

Measurements::~Measurements() {
  for (const Place& place : places_) place.reader->set_child(place.measurement, place.input);
}

Ref<Node> Measurements::result_of(const Ref<Context>& context, ProcessorNode& node, OutputRequest request) {
  const GraphWithDepth graph{make<SampleModeNode>(Ref<Node>(&node), SampleMode::Point), 1};
  request.rect = node.extent();
  request.format = node.output_format();
  request.swizzle = {.format = request.format};
  request.isPart = true;
  StoredPicture made;
  // Only a task that reports itself indivisible is tried again, with parts of half the side. Any
  // other outcome, errors included, ends the loop.
  for (double side = Processor::kLargestPart; side >= Processor::kSmallestPart; side /= 2) {
    node.set_part_side(side);
    made = store_picture(context, graph, request, {request.format});
    if (!made.task->isIndivisible) break;
  }
  tasks_.push_back(made.task);
  // The result stands for the same content, so it takes the digest of the node that it replaces.
  if (made.node) made.node->set_digest(node.digest());
  return made.node;
}

}  // namespace VL
