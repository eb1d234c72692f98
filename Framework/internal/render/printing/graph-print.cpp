/*
 * Decides which graphs of a render are printed, and writes each to the log under a heading, as
 * text or as the name of a drawing. The settings are checked first, so that a render which isn't
 * asked for costs little. An Occasion then builds the heading, the title and the file name from
 * the context and the request. A program graph takes one of three ways: at once, after its tile
 * with timings, or after all tiles as drawings. is_timed and is_drawn_afterwards choose between
 * them and can't both be true, since one needs the graphviz setting to be absent and the other
 * needs it present.
 */
#include "render/printing/graph-print.h"

#include <unistd.h>

#include <algorithm>
#include <cmath>

#include "color/color-space.h"
#include "core/print.h"
#include "core/settings.h"
#include "device/context.h"
#include "device/surface-cache.h"
#include "graph/programs/program-node.h"
#include "render/printing/graph-pictures.h"
#include "render/render-destination.h"
#include "render/render-task.h"

namespace VL {

// Bits of VL_PRINT_TREE, which can be added up: 5 asks for the initial and the program graphs.
enum PrintTree : int32_t { kInitialGraph = 1, kOptimizedGraph = 2, kProgramGraph = 4 };

bool print_tree_asks_for(const Context& context) {
  // Frame 0 means that no frame was chosen, and then every frame passes.
  const auto frame = static_cast<uint64_t>(VL_PRINT_TREE_frame());
  return VL_PRINT_TREE_context(static_cast<int32_t>(context.index()), context.clientName().c_str()) &&
         (!frame || frame == context.frameNumber);
}

static bool print_tree_enabled(PrintTree graph, const Context& context) {
  return (VL_PRINT_TREE() & graph) && print_tree_asks_for(context);
}

// The label is the application's, and must not lead out of the folder.
static std::string file_name(const Context& context, const std::string& destinationLabel, const std::string& graph) {
  constexpr size_t kLongestLabel = 160;
  // Without a destination label the client's name stands in. The cut leaves room in the file name
  // for the numbers and the graph's name.
  std::string label = (destinationLabel.empty() ? context.clientName() : destinationLabel).substr(0, kLongestLabel);
  // The character must be unsigned: as negative values, the bytes of UTF-8 letters would count as
  // control characters and be replaced. "a/b" becomes "a_b".
  std::ranges::replace_if(label, [](unsigned char c) { return c == '/' || c < ' ' || c == 0x7F; }, '_');
  // Process 812, label "main", context 3 and frame 7 give "812_main_3_7_initial_graph". An empty
  // label also drops its underscore.
  return bwFormat("%d%s%s_%d_%lu_%s", getpid(), label.empty() ? "" : "_", label, context.index(), context.frameNumber,
                  graph);
}

static void print_file_name(FILE* f, const std::string& name) {
  fprintf(f, "  %s/%s.%s\n", VL_TEMP_DIR(), name, VL_PRINT_TREE_graphviz());
}

namespace {

// Prints one of a request's graphs under a heading.
struct Occasion {
  // Both are references, so an Occasion must not outlive the call that it is made in.
  const Context& context;
  const OutputRequest& request;
  PrintTree which;
  LXRect rect;
  // Reads `request`, and so must stay declared after it: members are initialized in the order of
  // their declaration.
  std::string name = request.name;
  std::string timings = "";

  void show(const GraphObject* root, const std::function<void(FILE*)>& asText,
            const RegionMap* regions = nullptr) const {
    if (!VL_PRINT_TREE_graphviz()) return print(asText);
    // A frame can have several tiles, whose files would overwrite each other without the number.
    const std::string tile = which == kProgramGraph ? bwFormat("_%lu", context.tileCounter) : "";
    const std::string file = file_name(context, destination_label(), bwFormat("%s_graph%s", kind(), tile));
    // The log names the file before it is drawn, and does so even if no graph can be made of the
    // root.
    print([&](FILE* f) { print_file_name(f, file); });
    dump_for_graphviz(root, title(), file, regions);
  }

 private:
  const char* kind() const {
    return which == kInitialGraph ? "initial" : which == kOptimizedGraph ? "optimized" : "program";
  }
  bool prepares() const { return context.renderMode == Context::RenderMode::PrepareOnly; }
  std::string destination_label() const { return request.destination ? request.destination->label : ""; }
  const void* pixels() const { return request.destination ? request.destination->pointer() : nullptr; }
  PixelFormat format() const {
    // The request's own format goes first, then the destination's. With neither, the result is
    // nil.
    return request.format || !request.destination ? request.format : request.destination->format;
  }
  std::string frame() const {
    const char* priority = context.priority() < 0 ? "lowp " : context.priority() > 0 ? "highp " : "";
    return bwFormat("(%s%s%s)", priority, describe_frame(context, context.frameNumber),
                    which == kProgramGraph ? bwFormat(" tile %lu", context.tileCounter) : "");
  }

  std::string title() const {
    return bwFormat("%s graph %s\n%s%s\n%s\n", kind(), prepares() ? "prepare" : "", name,
                    pixels() ? bwFormat(" %p", pixels()) : "", frame()) +
           describe_destination(destination_label()) + (which == kProgramGraph ? describe_device(context) : "") +
           describe_working_format(context) + describe_output(format(), rect);
  }

  void print(const std::function<void(FILE*)>& body) const {
    stream_to_file(VL_LOG_FILE(), [&](FILE* f) {
      if (!destination_label().empty()) fprintf(f, "[%s] ", destination_label());
      fprintf(f, "%s graph %s%s ", kind(), prepares() ? "prepare " : "", name);
      if (pixels()) fprintf(f, "%p ", pixels());
      if (request.destination) fprintf(f, "%ldx%ld ", request.destination->width(), request.destination->height());
      fprintf(f, "%s ", frame());
      if (which == kProgramGraph && context.queue_address()) fprintf(f, "commandQueue=%p ", context.queue_address());
      fprintf(f, "format=%s ", name_for_format(format()));
      // Left out for drawings, where the body is only a file name.
      if (which == kInitialGraph && context.workingColorSpace() && !VL_PRINT_TREE_graphviz()) {
        fprintf(f, "workingspace=");
        fprintf_cs(f, context.workingColorSpace().get(), true);
        fprintf(f, " ");
      }
      fprintf(f, "roi=");
      // This overload prints a rectangle; it takes no format string.
      fprintf(f, rect);
      // The timings bring their own leading space, so an empty string leaves no gap.
      fprintf(f, "%s = \n", timings);
      body(f);
      fprintf(f, "\n");
    });
  }
};

}  // namespace

void print_initial_graph(const Context& context, const Image* root, const RegionMap& regions,
                         const OutputRequest& request) {
  if (!print_tree_enabled(kInitialGraph, context)) return;
  Occasion{context, request, kInitialGraph, request.rect}.show(
      root, [&](FILE* f) { Image::print_graph(root, f, regions); }, &regions);
}

// Records the region of interest on each node, parents before children.
static void gather_rois(const Context& context, Node* root, const LXRect& rect) {
  std::vector<Node*> nodes;
  // The nodes are collected with children before parents, each once even if several parents share
  // it. Old regions must go first, because add_roi adds to what is there.
  GraphObject::traverse_unique(root, [&](Node* node, int32_t) {
    node->clear_rois();
    nodes.push_back(node);
  });
  // The root has no parent to derive a region from, so it starts with the request's.
  root->add_roi(0, context.max_texture_size(), rect, {});
  // Now a node's turn comes after that of all its parents, when its list of regions is complete.
  // In the other order, children would miss regions that reach their parents later.
  std::ranges::reverse(nodes);
  // Each region of a node asks for one of each child: 2 regions and 3 children add up to 6, less
  // the empty ones.
  for (Node* node : nodes)
    for (int32_t r = 0; r < node->rois_count(); ++r)
      for (int32_t i = 0; i < node->child_count(); ++i)
        if (const LXRect region = node->region_of_child(node->roi(r), i); !LXRectIsEmpty(region))
          node->child(i)->add_roi(0, context.max_texture_size(), region, {node, r, 0, i});
}

void print_optimized_graph(Context& context, Node* root, const OutputRequest& request, const char* suffix) {
  if (!print_tree_enabled(kOptimizedGraph, context)) return;
  gather_rois(context, root, request.rect);
  Occasion{context, request, kOptimizedGraph, request.rect, std::string(request.name) + suffix}.show(
      root, [&](FILE* f) { Node::print_graph(root, f); });
  // The regions were gathered only for this print, and are taken off the nodes again.
  GraphObject::traverse_unique(root, [](Node* node, int32_t) { node->clear_rois(); });
}

static bool is_timed(const Context& context) {
  return VL_PRINT_TREE_dump_timing() && !VL_PRINT_TREE_graphviz() &&
         context.renderMode != Context::RenderMode::PrepareOnly;
}

static bool is_drawn_afterwards() {
  return VL_PRINT_TREE_graphviz() &&
         (VL_PRINT_TREE_dump_timing() || VL_PRINT_TREE_dump_intermediates() || VL_PRINT_TREE_dump_outputs());
}

void print_program_graph(const Context& context, const ProgramNode* root, const OutputRequest& request,
                         const LXRect& tile) {
  // In the last two cases another function prints this graph later, and it would appear twice.
  if (!print_tree_enabled(kProgramGraph, context) || is_timed(context) || is_drawn_afterwards()) return;
  Occasion{context, request, kProgramGraph, tile}.show(root, [&](FILE* f) { Node::print_graph(root, f); });
}

void print_timed_program_graph(const RenderTask& task, const TileTask& tile, const OutputRequest& request) {
  Context& context = *task.context;
  if (!is_timed(context) || !print_tree_asks_for(context)) return;
  // Waits for the context's work, not for the tile: that may be in an application's command buffer, which only runs
  // after the render has returned.
  context.waitForCompletion();
  Occasion occasion{context, request, kProgramGraph, tile.rect};
  occasion.timings =
      bwFormat(" frameTime=%dms peakNonVolatile=%ldMB executionTime=%dms compileTime=%.1fms compileWait=%.1fms",
               std::lround(1000 * task.completionTime()), GetSurfaceCachePeakNonVolatileSize() >> 20,
               std::lround(1000 * tile.executionTime()), 1000 * tile.compileTime(), 1000 * tile.compileWaitTime());
  if (tile.executionCycles()) occasion.timings += bwFormat(" kernelCycles=%d", tile.executionCycles());
  occasion.show(tile.program.get(), [&](FILE* f) { Node::print_graph(tile.program.get(), f, tile.stats()); });
}

// Runs on the render's own thread, because the next render may use the same nodes.
void dump_program_graph_post(const RenderTask& task) {
  Context& context = *task.context;
  if (!print_tree_enabled(kProgramGraph, context) || !is_drawn_afterwards() || task.tiles().empty()) return;
  // The drawings show times and totals, which are only complete once the context's work is done.
  context.waitForCompletion();
  const auto files = dump_for_graphviz(task, file_name(context, task.destinationLabel, "program_graph"));
  stream_to_file(VL_LOG_FILE(), [&](FILE* f) {
    if (!task.destinationLabel.empty()) fprintf(f, "[%s] ", task.destinationLabel);
    // Written by hand because an Occasion needs an OutputRequest, and only the task is at hand
    // here.
    fprintf(f, "program graph file %s (%s) format=%s roi=", task.label, describe_frame(context, task.frameNumber),
            name_for_format(task.format));
    fprintf(f, task.rect);
    fprintf(f, " = \n");
    // One line for a PDF, otherwise one for each tile. The names come without extension, which
    // print_file_name adds.
    for (const std::string& file : files) print_file_name(f, file);
    fprintf(f, "\n");
  });
}

}  // namespace VL
