// Estimates the peak memory of a render, by going through its regions in the order in which they are rendered.
#include <map>

#include "core/stack.h"
#include "graph/nodes/processors/processor-node.h"
#include "graph/nodes/sources/surface-node.h"
#include "render/tiles/memory-load.h"

namespace VL {

namespace {

class LiveRegions {
 public:
  LiveRegions(const Context& context, uint64_t standard) : context_(context), standard_(standard) {}
  uint64_t peak = 0;

  void render(const roiKey& key) {
    if (live_.contains(key)) return;
    for (int32_t tile = 0; tile < std::as_const(*key.node).rois()[key.roi].tiles; ++tile)
      for (const std::vector<roiKey>& pass : inputs_of_passes(key, tile)) run(key, pass);
  }

 private:
  // The inputs of each pass, as in the renderer: a processor runs once for each region of an input.
  static std::vector<std::vector<roiKey>> inputs_of_passes(const roiKey& key, int32_t tile) {
    const auto* program = object_cast<ProgramNode>(key.node);
    const bool isProcessor = program && ProcessorNode::from(program->root());
    std::vector<std::vector<roiKey>> passes(1);
    for (int32_t i = 0; i < key.node->child_count(); ++i) {
      Node* input = key.node->child(i);
      std::as_const(*input).rois().findParentROI({key.node, key.roi, tile, i}, [&](const parentROI& link, int32_t r) {
        const auto pass = static_cast<size_t>(isProcessor ? std::max(link.regionIndex, 0) : 0);
        if (passes.size() <= pass) passes.resize(pass + 1);
        passes[pass].push_back({input, r});
      });
    }
    return passes;
  }

  void run(const roiKey& key, const std::vector<roiKey>& inputs) {
    for (const roiKey& input : inputs) with_stack_room([&] { render(input); });
    if (live_.try_emplace(key, std::as_const(*key.node).rois()[key.roi].parents.size()).second) bytes_ += size(key);
    peak = std::max(peak, bytes_);
    for (const roiKey& input : inputs) {
      const auto found = live_.find(input);
      if (found == live_.end() || --found->second) continue;
      bytes_ -= size(input);
      live_.erase(found);
    }
  }

  // The application's own memory exists anyway.
  uint64_t size(const roiKey& key) const {
    const auto* surface = object_cast<SurfaceNode>(key.node);
    if (key.node->type() == Type::TextureNode || (surface && surface->is_read_in_place(context_))) return 0;
    return area(key.node->roi(key.roi)) * bytes_per_pixel(*key.node, standard_);
  }
  const Context& context_;
  const uint64_t standard_;
  uint64_t bytes_ = 0;
  std::map<roiKey, size_t> live_;  // regions in memory, with the number of readers still to come
};

}  // namespace

uint64_t MemoryLoad::peak(ProgramNode& root) const {
  LiveRegions live(context_, standard);
  live.render({&root, 0});
  return live.peak;
}

}  // namespace VL
