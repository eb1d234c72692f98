#include "render/program-regions.h"

#include <algorithm>
#include <map>
#include <set>

#include "core/settings.h"
#include "core/stack.h"
#include "device/context.h"
#include "graph/nodes/processors/processor-node.h"
#include "graph/tile-policy.h"
#include "render/memory-load.h"

namespace VL {

namespace {

// Programs that lie on every way to a shared one may be asked for several regions at once and compute their union; the
// others must not, or the shared one would be asked for more than both need.
void find_mergeable(Node& node, Node* parent, std::vector<Node*>& path, Node::UseCountMap& uses) {
  if (parent) path.push_back(parent);
  useCountDepth& use = uses[&node];
  if (use.ancestors.empty())
    for (int32_t i = 0; i < node.child_count(); ++i)
      with_stack_room([&] { find_mergeable(*node.child(i), &node, path, uses); });
  if (!parent) return;
  if (node.child_count() && use.count >= 2) {
    uint32_t most = 0;
    for (Node* ancestor : path) most = std::max(most, ++use.ancestors[ancestor]);
    if (most == use.count) {  // the last way to the node
      for (const auto& [ancestor, ways] : use.ancestors)
        if (ways < use.count) uses[ancestor].merge = 0;
      use.ancestors.clear();
      use.merge = 0;
    }
  }
  path.pop_back();
}

struct LinkMaxima {
  uint64_t path = 0, load = 0;
  uint32_t distance = 0, turn = 0;
  explicit LinkMaxima(const SerialRectArray::roiData& entry) {
    for (const parentROI& link : entry.parents) {
      path = std::max(path, link.pathLoad);
      load = std::max(load, link.maxLoad);
      distance = std::max(distance, link.distance);
      turn = std::max(turn, link.turn);
    }
  }
};

class RegionRecorder {
 public:
  RegionRecorder(Context& c, ProgramNode& root) : context_(c), load_(c, root), budget_(c.bytesLimit()) {}

  void record(ProgramNode&, bool mergeable);
  // What is worth more than the usual budget counts as all of that.
  ProgramLoad finished() const {
    const uint64_t usual = context_.bytesLimit();
    return {result_.bytes <= budget_ ? std::min(result_.bytes, usual) : result_.bytes, result_.path};
  }

 private:
  void join_regions(ProgramNode&);
  bool record_union(ProgramNode&);
  void join_small(ProgramNode&);
  uint64_t split(ProgramNode&, int32_t region, uint64_t above, bool& fullExtents);
  bool fit(ProgramNode&, int32_t region, uint64_t above, bool fullExtents, uint64_t& load);
  void split_for_inputs(ProgramNode&, int32_t region, uint64_t above);
  bool allows_full_extents(const ProgramNode&, uint64_t above) const;
  bool are_worth_more_whole(ProgramNode&, int32_t region) const;
  bool may_split(const ProgramNode&, int32_t region) const;
  void ask_inputs(ProgramNode&, int32_t region, const LXRect& piece, const parentROI&, bool fullExtents);

  Context& context_;
  const MemoryLoad load_;
  uint64_t budget_;
  ProgramLoad result_;
};

bool RegionRecorder::may_split(const ProgramNode& program, int32_t region) const {
  int32_t pieces = 0;
  for (const auto& entry : program.rois()) pieces += entry.tiles;
  const LXRect r = program.roi(region);
  return pieces < tile_policy::kMostPieces && std::max(r.width, r.height) <= static_cast<double>(load_.maxSize);
}

// Cuts the region until a piece with its inputs fits the budget.
bool RegionRecorder::fit(ProgramNode& program, int32_t region, uint64_t above, bool fullExtents, uint64_t& load) {
  program.rois()[region].tiles = std::max(program.rois()[region].tiles, 1);
  for (;;) {
    load = load_.of_region(program, region, fullExtents);
    if (load != kImpossibleLoad) load += above;
    if (load <= budget_) return true;
    if (!may_split(program, region)) return false;
    program.rois()[region].tiles *= 2;
  }
}

// Inputs that are kept whole between renders are read whole, as long as the tile covers the render and they fit.
bool RegionRecorder::allows_full_extents(const ProgramNode& program, uint64_t above) const {
  const IRect all = IRectFromLXRect(context_.renderRect), tile = IRectFromLXRect(context_.currentTileRect);
  if (all.width != tile.width || all.height != tile.height) return false;
  bool any = false;
  for (int32_t i = 0; i < program.child_count(); ++i) {
    Node* input = program.child(i);
    if (!prefers_full_extent(input)) continue;
    any = true;
    auto* below = object_cast<ProgramNode>(input);
    if (!below) continue;
    const LXRect extent = below->extent_unclamped();
    const auto fits = [&](int32_t pieces) {
      LXRectArray tiles;
      SerialRectArray::recurseSubdivide(extent, pieces, tiles);
      return std::all_of(tiles.begin(), tiles.end(), [&](const LXRect& t) {
        const uint64_t load = load_.of_program(*below, t, extent, false);
        return load != kImpossibleLoad && load + above <= budget_;
      });
    };
    int32_t pieces = 1;
    while (pieces <= tile_policy::kMostPieces && !fits(pieces)) pieces *= 2;
    if (pieces > tile_policy::kMostPieces) return false;
  }
  return any;
}

// Cuts further while an input would need more than what is left for it.
void RegionRecorder::split_for_inputs(ProgramNode& program, int32_t region, uint64_t above) {
  const uint64_t own = is_root(program) ? 0 : area(program.roi(region)) * bytes_per_pixel(program, load_.standard);
  while (may_split(program, region)) {
    const uint64_t used = load_.of_path(program, region) + above;
    const uint64_t left = budget_ > used ? budget_ - used : 0;
    uint64_t largest = 0;
    for (const LXRect& tile : program.rois().tiles(region))
      for (int32_t i = 0; i < program.child_count(); ++i) {
        auto* input = object_cast<ProgramNode>(program.child(i));
        if (!input) continue;
        RegionUnion read;
        for (const LXRect& r : program.compute_regions_of_child(tile, i, load_.maxSize)) read.insert(r);
        for (const LXRect& r : read)
          if (load_.of_program(*input, r, r, false) > left)
            largest = std::max(largest, area(r) * bytes_per_pixel(*input, load_.standard));
      }
    if (largest <= own) return;
    program.rois()[region].tiles *= 2;
  }
}

uint64_t RegionRecorder::split(ProgramNode& program, int32_t region, uint64_t above, bool& fullExtents) {
  uint64_t load = 0;
  fullExtents = allows_full_extents(program, above);
  if (!VL_ENABLE_SUBDIVIDE_ROI() || ProcessorNode::from(program.root()) || !context_.traits().splitsRegions) {
    load = load_.of_program(program, program.roi(region), program.roi(region), false);
    return load == kImpossibleLoad ? load : load + above;
  }
  const int32_t asked = program.rois()[region].tiles;  // the tiling may have cut the root already
  if (fullExtents && fit(program, region, above, true, load)) return load;
  program.rois()[region].tiles = asked;
  fullExtents = false;
  fit(program, region, above, false, load);
  split_for_inputs(program, region, above);
  // Pieces gain nothing where each reads as much as the whole, as from a processor that makes all of its image or none.
  const LXRect all = program.roi(region);
  int32_t& pieces = program.rois()[region].tiles;
  if (pieces > asked && load_.of_region(program, region, false) == load_.of_program(program, all, all, false)) {
    pieces = asked;
  } else if (pieces > asked && are_worth_more_whole(program, region)) {
    pieces = asked;
    load = above + load_.of_program(program, all, all, false);
    budget_ = std::max(budget_, load + context_.bytesLimit());  // also for those that make what it reads
  }
  return load;
}

// Several pieces are under way at once. Where they read much of the same, as a warp that turns a picture does, they
// take more memory than the whole, and far more time.
bool RegionRecorder::are_worth_more_whole(ProgramNode& program, int32_t region) const {
  if (context_.memoryLimitMB || VL_RENDER_MB_LIMIT()) return false;
  const LXRect all = program.roi(region);
  const uint64_t whole = load_.read_by(program, all, false);
  if (whole == kImpossibleLoad || load_.of_program(program, all, all, false) > context_.max_device_memory() / 4)
    return false;
  uint64_t together = 0;
  for (const LXRect& piece : program.rois().tiles(region)) together += load_.read_by(program, piece, false);
  return together > whole + whole / 2;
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
      if (regions.size() > 1) asked.turn = static_cast<uint32_t>(asked.regionIndex) + 1;
      input->add_roi(budget_, context_.max_texture_size(), r, asked);
      asked.regionIndex++;
    }
  }
}

// The most pixels that one program asks for, those in several of its regions each time.
uint64_t asked_by_one_reader(const SerialRectArray& regions) {
  std::map<const Node*, uint64_t> asked;
  for (const auto& entry : regions) {
    std::set<const Node*> readers;
    for (const parentROI& link : entry.parents) readers.insert(link.node);
    for (const Node* reader : readers) asked[reader] += area(entry.rect);
  }
  uint64_t most = 0;
  for (const auto& [reader, pixels] : asked) most = std::max(most, pixels);
  return most;
}

// Pieces of what stands above read beyond their edges, and those that make what they read do so again. Below many wide
// filters, most of a picture would be made several times. So it is made once there, and stays until all have read it.
// That a second reader wants a part once more, such as a band of a page that was measured before, is no reason yet.
void RegionRecorder::join_regions(ProgramNode& program) {
  constexpr double kWorthKeeping = 1.25, kWorthSharing = 1.5;
  constexpr uint64_t kAliveAtOnce = 2;  // while one such picture is made of another
  constexpr uint64_t kPartToKeep = 8;   // of the device's memory
  if (context_.memoryLimitMB || context_.intermediateMemoryTargetMB || VL_RENDER_MB_LIMIT()) return;
  const LXRect all = program.roi();
  if (program.rois_count() < 2 || exceeds(all, load_.maxSize)) return;
  uint64_t made = 0;
  for (const auto& entry : program.rois()) {
    if (LXRectIsEmpty(entry.rect)) return;
    made += area(entry.rect);
  }
  const uint64_t bytes = area(all) * bytes_per_pixel(program, load_.standard);
  const auto isMadeAgain = [&](uint64_t pixels, double least) {
    return static_cast<double>(pixels) >= least * static_cast<double>(area(all));
  };
  if (!(isMadeAgain(made, kWorthSharing) || isMadeAgain(asked_by_one_reader(program.rois()), kWorthKeeping)) ||
      kAliveAtOnce * bytes > context_.max_device_memory() / kPartToKeep)
    return;
  program.rois().join();
  budget_ = std::max(budget_, LinkMaxima(program.rois()[0]).path + bytes + context_.bytesLimit());
}

// One reading of the inputs for all regions together, where that fits the budget. A processor that reads an input in
// several parts runs for each part of what it makes, which the parts for all of it are not.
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
                .distance = links.distance + 1,
                .turn = links.turn},
               true);
  }
  return true;
}

// A small picture that was made of a large one, such as a map of a page's light, is read piece by piece. Each piece may
// need the large one from edge to edge, so it is made once for all of them.
void RegionRecorder::join_small(ProgramNode& program) {
  constexpr uint64_t kSmallPart = 32;  // of the budget
  SerialRectArray& asked = program.rois();
  const LXRect all = asked.unionRect();
  if (std::max(all.width, all.height) > static_cast<double>(load_.maxSize)) return;
  if (area(all) * bytes_per_pixel(program, load_.standard) > context_.bytesLimit() / kSmallPart) return;
  uint64_t together = 0;
  for (const auto& entry : asked) together += load_.read_by(program, entry.rect, false);
  const uint64_t whole = load_.read_by(program, all, false);
  if (whole == kImpossibleLoad || together <= whole + whole / 2) return;
  asked.join();
}

void RegionRecorder::record(ProgramNode& program, bool mergeable) {
  join_regions(program);
  if (mergeable && program.rois_count() > 1 && record_union(program)) return;
  if (program.rois_count() > 1) join_small(program);
  for (int32_t j = 0; j < program.rois_count(); ++j) {
    const LinkMaxima links(program.rois()[j]);
    bool fullExtents = false;
    const uint64_t load = split(program, j, links.path, fullExtents);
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
                  .distance = program.rois().maxParentDistance() + 1,
                  .turn = links.turn},
                 fullExtents);
  }
}

}  // namespace

// Parents first, so that a program knows all that is asked of it before it asks its own inputs.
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
