#include "render/tiles/program-regions.h"

#include "core/stack.h"
#include "device/context.h"
#include "render/tiles/region-recorder.h"

namespace VL {

// Finds the programs that may compute the union of several requested regions at once. If a program is shared, only
// those on all paths to it may. Otherwise the shared one would be asked for more than its readers need.
static void find_mergeable(Node& node, Node* parent, std::vector<Node*>& path, Node::UseCountMap& uses) {
  if (parent) path.push_back(parent);
  useCountDepth& use = uses[&node];
  if (use.ancestors.empty())
    for (int32_t i = 0; i < node.child_count(); ++i)
      with_stack_room([&] { find_mergeable(*node.child(i), &node, path, uses); });
  if (!parent) return;
  if (node.child_count() && use.count >= 2) {
    uint32_t most = 0;
    for (Node* ancestor : path) most = std::max(most, ++use.ancestors[ancestor]);
    if (most == use.count) {  // the last path to the node
      for (const auto& [ancestor, ways] : use.ancestors)
        if (ways < use.count) uses[ancestor].merge = 0;
      use.ancestors.clear();
      use.merge = 0;
    }
  }
  path.pop_back();
}

void RegionRecorder::ask_inputs(ProgramNode& program, int32_t region, const LXRect& piece, const parentROI& link,
                                bool fullExtents) {
  for (int32_t i = 0; i < program.child_count(); ++i) {
    Node* input = program.child(i);
    const bool full = load_.reads_whole(*input, fullExtents);
    parentROI asked = link;
    asked.childIndex = i;
    asked.regionIndex = 0;
    const LXRectArray regions =
        program.compute_regions_of_child(piece, i, load_.maxSize, {.record = true, .wholeExtent = full});
    for (const LXRect& r : regions) {
      if (context_.abortflag()) throw RecordingAborted();
      input->add_roi(budget_, context_.max_texture_size(), r, asked);
      asked.regionIndex++;
    }
  }
}

// Requests the inputs once for all regions together, if that fits the budget. Not for a processor that reads an input
// in several parts: it runs for each part, and those for the union are others.
bool RegionRecorder::record_union(ProgramNode& program) {
  const LXRect all = program.roi();
  for (int32_t i = 0; i < program.child_count(); ++i)
    if (program.compute_regions_of_child(all, i, load_.maxSize).size() > 1) return false;
  uint64_t above = 0;
  for (const auto& entry : program.rois()) above = std::max(above, LinkMaxima(entry).path);
  const uint64_t load = load_.of_program(program, all, all, true);
  if (load == kImpossibleLoad || above + load >= budget_) return false;
  for (int32_t j = 0; j < program.rois_count(); ++j) {
    const LinkMaxima links(program.rois()[j]);
    program.rois()[j].load = above + load;
    program.rois().updateParents(j, above + load);
    const uint64_t path = load_.of_path(program, j) + links.path;
    result_.path = std::max(result_.path, path);
    ask_inputs(program, j, all,
               {.node = &program,
                .roiIndex = j,
                .tileIndex = 0,
                .pathLoad = path,
                .maxLoad = std::max(above + load, links.load),
                .distance = links.distance + 1},
               true);
  }
  return true;
}

void RegionRecorder::record(ProgramNode& program, bool mergeable) {
  join_repeated(program);
  if (mergeable && program.rois_count() > 1 && record_union(program)) return;
  if (program.rois_count() > 1) join_small(program);
  for (int32_t j = 0; j < program.rois_count(); ++j) {
    const LinkMaxima links(program.rois()[j]);
    const auto [load, fullExtents] = split(program, j, links.path);
    result_.bytes = std::max(result_.bytes, load);
    program.rois()[j].load = load;
    program.rois().updateParents(j, load);
    const uint64_t path = load_.of_path(program, j) + links.path;
    result_.path = std::max(result_.path, path);
    const LXRectArray pieces = program.rois().tiles(j);
    for (size_t p = 0; p < pieces.size(); ++p)
      ask_inputs(program, j, pieces[p],
                 {.node = &program,
                  .roiIndex = j,
                  .tileIndex = static_cast<int32_t>(p),
                  .pathLoad = path,
                  .maxLoad = std::max(load, links.load),
                  .distance = program.rois().maxParentDistance() + 1},
                 fullExtents);
  }
}

// Parents come first, so that a program knows all requests before it requests its own inputs.
ProgramLoad record_program_regions(Context& context, ProgramNode& root) {
  Node::UseCountMap uses = Node::BuildMapToUseCount(&root);
  std::vector<Node*> path, order;
  find_mergeable(root, nullptr, path, uses);
  GraphObject::traverse_unique(static_cast<Node*>(&root), [&](Node* node, int32_t) { order.push_back(node); });
  RegionRecorder recorder(context, root);
  for (auto node = order.rbegin(); node != order.rend(); ++node)
    if (auto* program = object_cast<ProgramNode>(*node); program && program->rois_count())
      recorder.record(*program, uses[program].merge != 0);
  return recorder.finished();
}

}  // namespace VL
