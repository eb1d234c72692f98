/*
 * Writes the graphs of a render to the log at three stages: as images, as optimized nodes and as
 * programs for a tile. Each entry point checks the settings first and then hands a callback to
 * print(), which puts one header line before the graph. Regions are noted on images and nodes just
 * for the printout and removed afterwards. For programs, is_timed() decides which of two functions
 * prints, so a tile doesn't appear twice.
 */
#include "render/graph-print.h"

#include <algorithm>
#include <cmath>

#include "color/color-space.h"
#include "core/print.h"
#include "core/settings.h"
#include "graph/programs/program-node.h"
#include "render/context.h"
#include "render/render-destination.h"
#include "render/surface-cache.h"
#include "render/tile-task.h"

namespace VL {

// Bits of the VL_PRINT_TREE setting, which can be combined: 5 asks for the initial and the program
// graph.
enum PrintTree : int32_t { kInitialGraph = 1, kOptimizedGraph = 2, kProgramGraph = 4 };

bool print_tree_asks_for(const Context& context) {
  // Frame 0 stands for no limit, so every frame of a matching context is printed.
  const auto frame = static_cast<uint64_t>(VL_PRINT_TREE_frame());
  return VL_PRINT_TREE_context(static_cast<int32_t>(context.index()), context.clientName.c_str()) &&
         (!frame || frame == context.frameNumber);
}

static bool print_tree_enabled(PrintTree graph, const Context& context) {
  return (VL_PRINT_TREE() & graph) && print_tree_asks_for(context);
}

static void print(const Context& context, const OutputRequest& request, const std::string& name, PrintTree which,
                  const LXRect& rect, const std::function<void(FILE*)>& graph, const std::string& timings = "") {
  const char* kind = which == kInitialGraph     ? "initial graph"
                     : which == kOptimizedGraph ? "optimized graph"
                                                : "program graph";
  // The other two graphs belong to the whole request, so a tile number would mean nothing there.
  const std::string tile = which == kProgramGraph ? bwFormat(" tile %lu", context.tileCounter) : "";
  stream_to_file(VL_LOG_FILE(), [&](FILE* f) {
    // A request may come without a destination, so whatever is read from it is guarded.
    const RenderDestination* destination = request.destination;
    if (destination && !destination->label.empty()) fprintf(f, "[%s] ", destination->label);
    fprintf(f, "%s %s%s ", kind, context.renderMode == Context::RenderMode::PrepareOnly ? "prepare " : "", name);
    if (destination && destination->pointer()) fprintf(f, "%p ", destination->pointer());
    if (destination) fprintf(f, "%ldx%ld ", destination->width(), destination->height());
    const char* priority = context.priority() < 0 ? "lowp " : context.priority() > 0 ? "highp " : "";
    // With index 2, client name "app" and frame 7, this part reads "context 2:app frame 7".
    fprintf(f, "(%s%s context %d%s%s frame %lu%s) ", priority, context.name(), context.index(),
            context.clientName.empty() ? "" : ":", context.clientName, context.frameNumber, tile);
    if (which == kProgramGraph && context.queue_address()) fprintf(f, "commandQueue=%p ", context.queue_address());
    // The request's own format wins. The destination's is used if the request names none.
    fprintf(f, "format=%s ", name_for_format(request.format || !destination ? request.format : destination->format));
    if (which == kInitialGraph && context.workingColorSpace()) {
      fprintf(f, "workingspace=");
      fprintf_cs(f, context.workingColorSpace(), true);
      fprintf(f, " ");
    }
    fprintf(f, "roi=");
    fprintf(f, rect);
    fprintf(f, "%s = \n", timings);
    graph(f);
    fprintf(f, "\n");
  });
}

void print_initial_graph(const Context& context, const Image* root, const RegionMap& regions,
                         const OutputRequest& request) {
  if (!print_tree_enabled(kInitialGraph, context)) return;
  const auto annotate = [&](bool on) {
    GraphObject::traverse_unique(root, [&](const Image* image, int32_t) {
      // Regions are found by digest, so images of equal digest show the same one. An image without
      // an entry shows the null rectangle.
      const auto found = regions.find(image->digest());
      image->roi = on && found != regions.end() ? found->second : LXRectNull;
    });
  };
  annotate(true);
  print(context, request, request.name, kInitialGraph, request.rect, [&](FILE* f) { Image::print_graph(root, f); });
  // The regions were written into the caller's images, which outlive the printout.
  annotate(false);
}

// Notes on each node what is needed of it, parents before their children.
static void gather_rois(const Context& context, Node* root, const LXRect& rect) {
  std::vector<Node*> nodes;
  GraphObject::traverse_unique(root, [&](Node* node, int32_t) {
    node->clear_rois();
    nodes.push_back(node);
  });
  root->add_roi(0, context.max_texture_size(), rect, {});
  // The traversal reaches children first. Reversed, a node's turn comes when all of its readers
  // have added their regions, so a node with two readers passes on both.
  std::ranges::reverse(nodes);
  // Children of which nothing is needed get no region.
  for (Node* node : nodes)
    for (int32_t r = 0; r < node->rois_count(); ++r)
      for (int32_t i = 0; i < node->child_count(); ++i)
        if (const LXRect region = node->region_of_child(node->roi(r), i); !LXRectIsEmpty(region))
          node->child(i)->add_roi(0, context.max_texture_size(), region, {node, r, 0, i});
}

void print_optimized_graph(Context& context, Node* root, const OutputRequest& request, const char* suffix) {
  if (!print_tree_enabled(kOptimizedGraph, context)) return;
  gather_rois(context, root, request.rect);
  print(context, request, std::string(request.name) + suffix, kOptimizedGraph, request.rect,
        [&](FILE* f) { Node::print_graph(root, f); });
  // These nodes go on to be rendered and may stay in the cache, so the regions made for printing
  // must not remain on them.
  GraphObject::traverse_unique(root, [](Node* node, int32_t) { node->clear_rois(); });
}

static bool is_timed(const Context& context) {
  // A render that only prepares is printed by print_program_graph(), even if timings are asked
  // for.
  return VL_PRINT_TREE_dump_timing() && context.renderMode != Context::RenderMode::PrepareOnly;
}

void print_program_graph(const Context& context, const ProgramNode* root, const OutputRequest& request,
                         const LXRect& tile) {
  if (!print_tree_enabled(kProgramGraph, context) || is_timed(context)) return;
  print(context, request, request.name, kProgramGraph, tile, [&](FILE* f) { Node::print_graph(root, f); });
}

void print_timed_program_graph(Context& context, const TileTask& tile, const OutputRequest& request) {
  if (!is_timed(context) || !print_tree_asks_for(context)) return;
  context.waitForCompletion();  // not for the tile: a client's command buffer runs when the render has returned
  // Bytes are shifted to units of 2^20, so 157286400 shows as 150MB. Seconds become milliseconds,
  // so an execution time of 0.0126 shows as 13ms.
  const std::string timings =
      bwFormat(" peakNonVolatile=%ldMB executionTime=%dms compileTime=%.1fms compileWait=%.1fms",
               GetSurfaceCachePeakNonVolatileSize() >> 20, std::lround(1000 * tile.executionTime()),
               1000 * tile.compileTime(), 1000 * tile.compileWaitTime());
  print(
      context, request, request.name, kProgramGraph, tile.rect,
      [&](FILE* f) { Node::print_graph(tile.program.get(), f, tile.stats()); }, timings);
}

}  // namespace VL
