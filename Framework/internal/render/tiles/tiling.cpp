/*
 * Cuts the requested rectangle into tiles whose memory load is acceptable, then renders them one
 * after another. Planning builds a program graph for a rectangle, records the regions that its
 * nodes read, and either keeps the rectangle as a tile or tries its halves. Rendering starts only
 * when planning is over, and builds the graph again for each tile unless the rectangle stayed
 * whole. The regions are stored on the nodes themselves, so whoever records them for a trial must
 * record those of the real tile afterwards. An error on the render task ends both phases.
 */
#include "render/tiles/tiling.h"

#include <bit>
#include <cmath>

#include "core/timer.h"
#include "device/context.h"
#include "device/main-program.h"
#include "graph/nodes/processors/processor-node.h"
#include "graph/nodes/sources/source-failure.h"
#include "graph/programs/output-descriptor.h"
#include "graph/tile-policy.h"
#include "render/printing/graph-print.h"
#include "render/textures/own-sources.h"
#include "render/textures/shared-results.h"
#include "render/textures/texture-manager.h"
#include "render/tiles/memory-load.h"
#include "render/tiles/program-regions.h"
#include "render/tiles/tile-renderer.h"

namespace VL {

namespace {

// Used once per request: `cut` fills tiles_, then `render` works through them. The references must
// outlive the object.
class Tiling {
 public:
  Tiling(Context& c, const GraphWithDepth& g, const OutputRequest& o, RenderTask& t)
      : context_(c), graph_(g), request_(o), task_(t) {}
  void cut(const LXRect&);
  void render();
  bool readsOverwrittenPixels() const { return readsOverwrittenPixels_; }

 private:
  Ref<ProgramNode> program_graph();
  Ref<ProgramNode> program_graph_if_renderable(const LXRect& tile, std::string& refusal);
  bool fits(ProgramNode&, const LXRect& tile, uint64_t load);
  bool halves_need_less(ProgramNode&, const LXRect& tile, uint64_t load);
  uint64_t record_regions(ProgramNode&, const LXRect& tile);
  ProgramLoad record_regions(ProgramNode&, const LXRect& tile, int doublings);
  void create_programs(ProgramNode&);
  static void finish_programs(ProgramNode&);
  void render(Ref<ProgramNode>, const LXRect& tile);

  Context& context_;
  const GraphWithDepth& graph_;
  const OutputRequest& request_;
  RenderTask& task_;
  LXRectArray tiles_;
  Ref<ProgramNode> onlyProgram_;  // with its regions, if there is only one tile
  // Told of each tile's program while cutting, so that rendering knows which results later tiles
  // read again.
  SharedResults shared_;
  bool readsOverwrittenPixels_ = false;
};

// Starts from clean nodes, both in the program graph and in the graph below the root program,
// since regions of an earlier recording would otherwise be added to. Each doubling shifts the
// root's piece count: 1 piece becomes 2 with one, 4 with two. If widen_for_clear_borders returns
// true, what was recorded no longer holds and everything is recorded again.
ProgramLoad Tiling::record_regions(ProgramNode& root, const LXRect& tile, int doublings) {
  GraphObject::traverse_unique(static_cast<Node*>(&root), [](Node* node, int32_t) { node->clear_rois(); });
  GraphObject::traverse_unique(root.root(), [](Node* node, int32_t) { node->clear_rois(); });
  root.add_roi(context_.bytesLimit(), context_.max_texture_size(), tile, {});
  root.rois()[0].tiles <<= doublings;
  const ProgramLoad load = record_program_regions(context_, root);
  return widen_for_clear_borders(root, context_) ? record_regions(root, tile, doublings) : load;
}

// Returns the bytes that the tile needs, and leaves on the nodes the regions that belong to this
// figure. The root may then be computed in several pieces, which lowers the load without cutting
// the tile.
uint64_t Tiling::record_regions(ProgramNode& root, const LXRect& tile) {
  const SignpostTimer timer(vl_signpost_log_render(), context_.index(), 0, "gather_rois_for_program_graph", 36);
  using namespace tile_policy;
  const uint64_t budget = context_.bytesLimit();
  const ProgramLoad load = record_regions(root, tile, 0);
  const auto pieces = [&] { return root.rois()[0].tiles; };
  if (context_.memoryLimitMB) {
    const MemoryLoad estimate(context_, root);
    for (;;) {
      const uint64_t peak = estimate.peak(root);
      if (peak <= budget || pieces() >= kMostPieces) return peak;
      // bit_width turns the current count into the next number of doublings: 1 piece gives 1 and
      // so 2 pieces, 2 gives 2 and so 4, if recording itself starts from one piece. At kMostPieces
      // the loop gives up, and the peak it returns may still exceed the budget.
      record_regions(root, tile, std::bit_width(static_cast<uint32_t>(pieces())));
    }
  }
  // Without a cache of intermediates, two halves may keep less in memory than the whole.
  if (load.path && pieces() <= 1 && std::min(tile.width, tile.height) > kSmallestSide && budget < kSmallBudget &&
      context_.cacheVolatility() == -1) {
    const ProgramLoad halves = record_regions(root, tile, 1);
    // The trial has replaced the regions. If two pieces don't shorten the path load, those of the
    // whole are recorded again.
    return halves.path < load.path ? halves.bytes : record_regions(root, tile, 0).bytes;
  }
  return load.bytes;
}

// Whether cutting the tile saves memory. A small copy of a huge image may be a small tile, and yet read too much.
bool Tiling::halves_need_less(ProgramNode& program, const LXRect& tile, uint64_t load) {
  constexpr double kWorthCutting = 0.75;
  uint64_t most = 0;
  if (std::min(tile.width, tile.height) <= tile_policy::kSmallestSide) return false;
  for (const LXRect& half : tile_policy::halves(tile)) most = std::max(most, record_regions(program, half));
  // The halves have overwritten the regions of the whole tile, with which the caller goes on. As
  // for the result: with a load of 800 MB the larger half must need less than 600 MB.
  record_regions(program, tile);
  return static_cast<double>(most) < kWorthCutting * static_cast<double>(load);
}

// Whether the tile may be rendered. It may exceed the budget if cutting it gains little, and the device has the memory.
// That holds for small tiles, and for those that exceed it by no more than any tile needs, however small, such as an
// image that is read as a whole.
bool Tiling::fits(ProgramNode& program, const LXRect& tile, uint64_t load) {
  // The checks go from cheap to costly, because the last ones record the regions again. A limit
  // set by the application is strict, so nothing above the budget passes then.
  const uint64_t budget = context_.bytesLimit();
  if (load <= budget) return true;
  if (context_.memoryLimitMB) return false;
  const PixelFormat format = request_.swizzle.format ? request_.swizzle.format : context_.workingFormat;
  // The shift turns megabytes into bytes. Without a limit in megabytes, half of the device's
  // memory counts.
  const uint64_t generous = std::max(VL_RENDER_MB_LIMIT() << 20, context_.max_device_memory() / 2);
  if (load > generous) return false;
  // The size of the tile's output in bytes: 1024 x 1024 pixels of 4 bytes with an xmul of 1 take 4
  // MB. The halves are only tried if the load is also above kMostOverBudget budgets.
  if (area(tile) * request_.swizzle.xmul * static_cast<uint64_t>(format_bytes_per_pixel(format)) <=
      tile_policy::kSmallTile)
    return load <= tile_policy::kMostOverBudget * budget || !halves_need_less(program, tile, load);
  constexpr double kSide = tile_policy::kSmallestSide;
  // A sample of the smallest size that begins at the middle of the tile. It may reach beyond the
  // edge, hence the intersection below: 64 pixels from the middle of a tile 100 wide are cut to
  // 50.
  const LXRect least{std::floor(LXRectGetMidX(tile)), std::floor(LXRectGetMidY(tile)), std::min(kSide, tile.width),
                     std::min(kSide, tile.height)};
  const uint64_t fixed = record_regions(program, LXRectIntersection(least, tile));
  record_regions(program, tile);
  // With a budget of 100 MB and 60 MB for the sample, a load of 150 MB passes and one of 170 MB
  // doesn't.
  return load <= budget + fixed;
}

void Tiling::create_programs(ProgramNode& root) {
  const SignpostTimer timer(vl_signpost_log_render(), context_.index(), 0, "create_program_and_arguments", 37);
  GraphObject::traverse_unique(static_cast<Node*>(&root), [&](Node* node, int32_t) {
    auto* program = object_cast<ProgramNode>(node);
    if (!program) return;
    program->release_program_and_arguments();
    if (!ProcessorNode::from(program->root())) program->create_program_and_arguments(context_, "main");
  });
  if (context_.renderMode != Context::RenderMode::PrepareOnly) return;
  // A second walk, because mainProgram() waits for the compiler: by now the programs of all nodes
  // have been requested.
  GraphObject::traverse_unique(static_cast<Node*>(&root), [&](Node* node, int32_t) {
    const auto* program = object_cast<ProgramNode>(node);
    if (MainProgram* code = program ? program->mainProgram().program : nullptr)
      task_.prepared.push_back({Ref<MainProgram>(code), context_.first_run(*program, program == &root)});
  });
}

// Waits until all programs are compiled. Passes that were left out, after an abort or because their results were
// cached, haven't waited for theirs. Compiling reads the nodes, which change with the next tile and lose their
// resources after the last.
void Tiling::finish_programs(ProgramNode& root) {
  GraphObject::traverse_unique(static_cast<Node*>(&root), [](Node* node, int32_t) {
    // The result is dropped; the call is made for its waiting.
    if (const auto* program = object_cast<ProgramNode>(node)) program->mainProgram();
  });
}

Ref<ProgramNode> Tiling::program_graph() {
  const SignpostTimer timer(vl_signpost_log_render(), context_.index(), 0, "make_program_graph", 35);
  // The map starts empty for each graph, so no node of an earlier tile's graph is found in it.
  NodeToNodeMap map;
  return Ref<ProgramNode>(object_cast<ProgramNode>(graph_.node->program_graph(context_, map, true).get()));
}

// Returns null and sets `refusal` if the tile must be cut. Otherwise the program carries the
// regions of exactly this tile. The size is checked first, as that needs no graph.
Ref<ProgramNode> Tiling::program_graph_if_renderable(const LXRect& tile, std::string& refusal) {
  const SignpostTimer timer(vl_signpost_log_render(), context_.index(), 0, "make_program_graph_if_renderable", 2);
  // A tile 5000 wide with an xmul of 4 needs a destination 20000 wide.
  const double width = tile.width * static_cast<double>(request_.swizzle.xmul);
  if (std::max(width, tile.height) > static_cast<double>(context_.max_output_image_size())) {
    refusal = bwFormat("destination %dx%d too big", static_cast<int64_t>(width), static_cast<int64_t>(tile.height));
    return nullptr;
  }
  Ref<ProgramNode> program = program_graph();
  if (!program) {
    refusal = "it has no program";
    return nullptr;
  }
  const uint64_t load = record_regions(*program, tile);
  if (!fits(*program, tile, load)) {
    // The impossible load is a marker and no amount, so it gets its own text. The added 1 rounds
    // up: 300.5 MB are reported as 301.
    refusal = load == kImpossibleLoad ? "it reads more of a picture at once than textures hold: crop that first"
                                      : bwFormat("it needs %llu MB of memory at once", (load >> 20) + 1);
    return nullptr;
  }
  return program;
}

void Tiling::render(Ref<ProgramNode> program, const LXRect& tile) {
  const SignpostTimer timer(vl_signpost_log_render(), context_.index(), 0, "render_tile", 3);
  context_.currentTileRect = tile;
  context_.tileCounter++;
  // Null for a tile that was cut out of a larger one, whose graph wasn't kept. `cut` has already
  // found that it can be built and that its load is acceptable.
  if (!program) {
    program = program_graph();
    record_regions(*program, tile);
  }
  create_programs(*program);
  print_program_graph(context_, program.get(), request_, tile);
  Ref<TileTask> rendered;
  try {
    rendered = render_tile(context_, program, tile, shared_);
  } catch (const SourceFailure& failure) {
    // render_tile has called after_render and abandoned its intermediates before it threw again.
    // The tile isn't added to the task, so its pixels count as missing.
    return task_.raise(bwFormat("Render failed because %s.", failure.what()));
  }
  context_.after_render();
  // Must come before the next tile and before the graph is released, since compiling still reads
  // the nodes.
  finish_programs(*program);
  task_.addTileTask(rendered);
  print_timed_program_graph(task_, *rendered, request_);
  if (const std::string error = rendered->taskError(); !error.empty()) task_.raise(error);
}

void Tiling::cut(const LXRect& tile) {
  // Ends the recursion for the remaining halves once one of them has failed or the check below has
  // succeeded.
  if (!task_.error().empty() || readsOverwrittenPixels_) return;
  if (context_.abortflag()) return task_.raise(kRenderAborted);
  context_.currentTileRect = tile;
  std::string refusal;
  if (Ref<ProgramNode> program = program_graph_if_renderable(tile, refusal)) {
    // Checked for the first accepted tile only. The last argument tells whether the rectangle had
    // to be cut.
    if (tiles_.empty())
      readsOverwrittenPixels_ = reads_overwritten_pixels(context_, *program, request_.memory, tile != task_.rect);
    tiles_.push_back(tile);
    if (tile == task_.rect)
      onlyProgram_ = std::move(program);
    else
      shared_.expect(*program);
    return;
  }
  // The longer side decides, so a narrow strip is still halved. Below this size the refusal
  // becomes the error of the whole render.
  if (std::max(tile.width, tile.height) < tile_policy::kSmallestSide) {
    task_.isIndivisible = true;
    return task_.raise(bwFormat("Failed to render part of the image because %s", refusal));
  }
  for (const LXRect& half : tile_policy::halves(tile)) cut(half);
}

void Tiling::render() {
  for (const LXRect& tile : tiles_) {
    if (!task_.error().empty()) return;
    if (context_.abortflag()) return task_.raise(kRenderAborted);
    // Holds a program only if the rectangle stayed whole, and then there is just this one tile.
    // Otherwise it is null each time, and the graph is built anew.
    render(std::move(onlyProgram_), tile);
  }
}

void log_missing_pixels(const RenderTask& task) {
  const uint64_t all = area(task.rect);
  uint64_t done = 0;
  // Tiles that were never reached aren't in the list, so they count as missing too. If one of two
  // halves of a 1000 x 1000 image failed, 500000 of 1000000 pixels are logged.
  for (const auto& tile : task.tiles())
    if (tile->taskError().empty()) done += area(tile->rect);
  if (!done)
    vl_logger_render().log(BWLog::Error, "Failed to render %llu pixels", all);
  else if (done < all)
    vl_logger_render().log(BWLog::Error, "Failed to render %llu of %llu pixels", all - done, all);
}

}  // namespace

// Problems found before or during the render come back as a task with an error. Null is returned
// only if the graph reads pixels that the render would overwrite; nothing has been rendered by
// then.
Ref<RenderTask> tile_node_graph(const Ref<Context>& context, const GraphWithDepth& graph,
                                const OutputRequest& request) {
  if (!context) return RenderTask::failed("Invalid context");
  if (!graph.node) return RenderTask::failed("Invalid graph");
  if (context->deviceRemoved) return RenderTask::failed("The context's device was removed");
  if (context->abortflag()) return RenderTask::failed(kRenderAborted);
  const LXRect shown = pixels_around(graph.node->extent());
  const LXRect rect = LXRectIntersection(shown, request.rect);
  if (LXRectIsEmpty(rect)) return RenderTask::failed("No need to render");
  if (LXRectIsInfinite(rect)) return RenderTask::failed("Cannot render to infinite output region.");

  const auto task = make<RenderTask>(request.name, context, graph.node, rect, request.format, request.destination);
  Tiling tiling(*context, graph, request, *task);
  try {
    tiling.cut(rect);
    if (tiling.readsOverwrittenPixels()) return nullptr;
    tiling.render();
  } catch (const RecordingAborted&) {
    // Both phases record regions, so either may end here. Tiles that were added before stay on the
    // task.
    task->raise(kRenderAborted);
  }
  context->texture_manager().purge_intermediates(0);
  if (!task->error().empty() && !task->isIndivisible && !context->abortflag()) log_missing_pixels(*task);
  if (!request.isPart) dump_program_graph_post(*task);
  return task;
}

}  // namespace VL
