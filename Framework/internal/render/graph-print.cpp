#include "render/graph-print.h"

#include "core/print.h"
#include "core/settings.h"
#include "graph/programs/program-node.h"
#include "render/context.h"
#include "render/render-destination.h"

namespace VL {

enum PrintTree : int32_t { kInitialGraph = 1, kOptimizedGraph = 2, kProgramGraph = 4 };

static bool print_tree_enabled(PrintTree graph, const Context& context) {
  const auto frame = static_cast<uint64_t>(VL_PRINT_TREE_frame());
  return (VL_PRINT_TREE() & graph) &&
         VL_PRINT_TREE_context(static_cast<int32_t>(context.index()), context.clientName.c_str()) &&
         (!frame || frame == context.frameNumber);
}

static void print(const Context& context, const OutputRequest& request, const std::string& name, const char* kind,
                  const std::string& tile, const LXRect& rect, const std::function<void(FILE*)>& graph) {
  stream_to_file(VL_LOG_FILE(), [&](FILE* f) {
    const RenderDestination* destination = request.destination;
    if (destination && !destination->label.empty()) fprintf(f, "[%s] ", destination->label);
    fprintf(f, "%s %s%s ", kind, context.renderMode == Context::RenderMode::PrepareOnly ? "prepare " : "", name);
    if (destination && destination->pointer()) fprintf(f, "%p ", destination->pointer());
    if (destination) fprintf(f, "%ldx%ld ", destination->width(), destination->height());
    const char* priority = context.priority() < 0 ? "lowp " : context.priority() > 0 ? "highp " : "";
    fprintf(f, "(%s%s context %d%s%s frame %lu%s) ", priority, context.name(), context.index(),
            context.clientName.empty() ? "" : ":", context.clientName, context.frameNumber, tile);
    fprintf(f,
            "format=%s roi=", name_for_format(request.format || !destination ? request.format : destination->format));
    fprintf(f, rect);
    fprintf(f, " = \n");
    graph(f);
    fprintf(f, "\n");
  });
}

void print_initial_graph(const Context& context, const Image* root, const RegionMap& regions,
                         const OutputRequest& request) {
  if (!print_tree_enabled(kInitialGraph, context)) return;
  const auto annotate = [&](bool on) {
    GraphObject::traverse_unique(root, [&](const Image* image, int32_t) {
      const auto found = regions.find(image->digest());
      image->roi = on && found != regions.end() ? found->second : LXRectNull;
    });
  };
  annotate(true);
  print(context, request, request.name, "initial graph", "", request.rect,
        [&](FILE* f) { Image::print_graph(root, f); });
  annotate(false);
}

void print_optimized_graph(Context& context, Node* root, const OutputRequest& request, const char* suffix) {
  if (!print_tree_enabled(kOptimizedGraph, context)) return;
  print(context, request, std::string(request.name) + suffix, "optimized graph", "", request.rect,
        [&](FILE* f) { Node::print_graph(root, f); });
}

void print_program_graph(const Context& context, const ProgramNode* root, const OutputRequest& request,
                         const LXRect& tile) {
  if (!print_tree_enabled(kProgramGraph, context)) return;
  print(context, request, request.name, "program graph", bwFormat(" tile %lu", context.tileCounter), tile,
        [&](FILE* f) { Node::print_graph(root, f); });
}

}  // namespace VL
