#include "render/tiles/memory-load.h"

#include <algorithm>

#include "core/settings.h"
#include "device/context.h"
#include "graph/nodes/processors/processor-node.h"
#include "graph/nodes/sources/provider-node.h"
#include "graph/nodes/sources/surface-node.h"
#include "render/direct-output.h"

namespace VL {

uint64_t area(const LXRect& r) {
  constexpr double kMost = uint64_t{1} << 50;  // far beyond all memory, even where such loads are added up
  return LXRectIsEmpty(r) ? 0 : static_cast<uint64_t>(std::min(r.width * r.height, kMost));
}

uint64_t bytes_per_pixel(const Node& node, uint64_t standard) {
  PixelFormat format = kVLFormatNil;
  if (is_image_type(node.type()) && node.type() != Type::TextureNode)
    format = static_cast<const LeafNode&>(node).texture().format;
  else if (node.type() == Type::ProgramNode)
    format = node.output_format();
  return format ? static_cast<uint64_t>(format_bytes_per_pixel(format)) : standard;
}

bool prefers_full_extent(const Node* node) {
  if (node->type() == Type::SurfaceNode) return format_is_ycc(static_cast<const LeafNode*>(node)->texture().format);
  const auto* program = object_cast<ProgramNode>(node);
  return program && program->descriptor.volatility > IntermediateDescriptor().volatility;
}

bool is_root(const ProgramNode& program) {
  const auto& rois = program.rois();
  return rois.count() == 1 && !rois[0].parents.empty() && !rois[0].parents[0].node;
}

void RegionUnion::insert(const LXRect& r) {
  const auto size = [](const LXRect& x) { return x.width * x.height; };
  for (auto i = rects_.begin(); i != rects_.end(); ++i) {
    const LXRect both = LXRectUnion(*i, r);
    if (size(both) >= 1.1 * (size(*i) + size(r))) continue;
    rects_.erase(i);
    return insert(both);
  }
  rects_.push_back(r);
}

MemoryLoad::MemoryLoad(const Context& c, ProgramNode& root)
    : standard(static_cast<uint64_t>(format_bytes_per_pixel(c.workingFormat))),
      maxSize(std::min(c.max_input_image_size(), c.max_output_image_size())),
      context_(c),
      direct_(direct_output(c, root).program) {}

// Whether memory that exists anyway counts as well. It does on backends without
// `streamsWholePasses`, and if the application has set a limit.
bool MemoryLoad::counts_existing_memory() const {
  return !context_.traits().streamsWholePasses || context_.memoryLimitMB || VL_RENDER_MB_LIMIT();
}

// Whether the node needs no memory that smaller pieces would save: the destination, sources that are read in place, and
// a processor's result if that is written directly to the destination.
bool MemoryLoad::needs_no_memory(const Node& node) const {
  if (counts_existing_memory()) return false;
  if (const auto* surface = object_cast<SurfaceNode>(&node)) return surface->is_read_in_place(context_);
  if (const auto* provider = object_cast<ProviderNode>(&node)) return provider->is_whole(context_);
  const auto* program = object_cast<ProgramNode>(&node);
  if (!program || program != direct_) return program && is_root(*program);
  for (int32_t i = 0; i < program->child_count(); ++i)
    if (!needs_no_memory(*program->child(i))) return false;
  return true;
}

// Whether a source is read in place, but only as a whole. Smaller pieces would even take more memory, as each would
// copy its part.
bool MemoryLoad::needs_no_memory_as_a_whole(const Node& node) const {
  const auto* surface = object_cast<SurfaceNode>(&node);
  return surface && !counts_existing_memory() && !surface->is_read_in_place(context_) &&
         surface->is_read_whole_in_place(context_);
}

bool MemoryLoad::reads_whole(const Node& input, bool fullExtents) const {
  return (fullExtents && prefers_full_extent(&input)) || needs_no_memory_as_a_whole(input);
}

bool exceeds(const LXRect& r, uint64_t side) { return std::max(r.width, r.height) > static_cast<double>(side); }

uint64_t MemoryLoad::read_by(ProgramNode& program, const LXRect& piece, bool fullExtents) const {
  // The inputs of each pass. A node may be several inputs, and a processor has a pass for each region of an input.
  std::vector<std::map<Node*, RegionUnion>> passes(1);
  const bool isProcessor = ProcessorNode::from(program.root());
  for (int32_t i = 0; i < program.child_count(); ++i) {
    Node* input = program.child(i);
    const bool full = reads_whole(*input, fullExtents);
    const LXRectArray rects = program.compute_regions_of_child(piece, i, maxSize, {.wholeExtent = full});
    if (isProcessor) passes.resize(std::max(passes.size(), rects.size()));
    for (size_t j = 0; j < rects.size(); ++j) passes[isProcessor ? j : 0][input].insert(rects[j]);
  }
  uint64_t most = 0;
  for (const auto& pass : passes) {
    uint64_t load = 0;
    for (const auto& [input, rects] : pass)
      for (const LXRect& r : rects) {
        if (exceeds(r, maxSize)) return kImpossibleLoad;
        const bool isThere = needs_no_memory(*input) ||
                             (needs_no_memory_as_a_whole(*input) && LXRectContainsRect(r, input->extent_unclamped()));
        if (!isThere) load += area(r) * bytes_per_pixel(*input, standard);
      }
    most = std::max(most, load);
  }
  return most;
}

uint64_t MemoryLoad::of_program(ProgramNode& program, const LXRect& piece, const LXRect& region,
                                bool fullExtents) const {
  const uint64_t read = exceeds(region, maxSize) ? kImpossibleLoad : read_by(program, piece, fullExtents);
  if (read == kImpossibleLoad) return read;
  return needs_no_memory(program) ? read : area(region) * bytes_per_pixel(program, standard) + read;
}

uint64_t MemoryLoad::of_region(ProgramNode& program, int32_t region, bool fullExtents) const {
  uint64_t most = 0;
  for (const LXRect& tile : program.rois().tiles(region))
    most = std::max(most, of_program(program, tile, program.roi(region), fullExtents));
  return most;
}

uint64_t MemoryLoad::of_path(const ProgramNode& program, int32_t region) const {
  const auto& entry = program.rois()[region];
  return entry.tiles < 2 || is_root(program) ? 0 : area(entry.rect) * bytes_per_pixel(program, standard);
}

}  // namespace VL
