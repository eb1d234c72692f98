/*
 * Draws render graphs with Graphviz under a box of text, either into files or into PDF and PNG
 * data in memory. The describe functions each make a piece of that text, and
 * graphviz_representation joins it with the nodes to a graph that is then dumped or rendered. What
 * concerns a finished render goes through for_each_tile, which makes one graph for each tile's
 * program. As a PDF, the file of a task is the same document as its preview, written to disk. The
 * figures are read from the task as they stand, so its work should be complete before.
 */
#include "render/printing/graph-pictures.h"

#include "core/private-file.h"
#include "core/settings.h"
#include "device/surface-cache.h"
#include "graphviz/pdf.h"
#include "graphviz/png.h"
#include "graphviz/representation.h"
#include "render/render-task.h"

namespace VL {

std::string describe_frame(const Context& context, uint64_t frame) {
  // The colon comes only with a client name: without one, the text reads "context 3 frame 7".
  return bwFormat("%s context %d%s%s frame %lu", context.name(), context.index(),
                  context.clientName().empty() ? "" : ":", context.clientName(), frame);
}

std::string describe_destination(const std::string& label) {
  // Brings its own line end, so that callers can join it without asking whether there is a label.
  return label.empty() ? "" : bwFormat("destination=%s\n", label);
}

std::string describe_device(const Context& context) {
  // A volatility of -1 stands for no caching here. The shift turns bytes into whole megabytes,
  // rounded down: 1,572,864 bytes print as 1MB.
  return bwFormat("deviceName=%s\ncacheIntermediates=%s\nintermediatesLimit=%ldMB\n", context.deviceName(),
                  context.cacheVolatility() == -1 ? "false" : "true", context.max_render_load_bytes() >> 20);
}

std::string describe_working_format(const Context& context) {
  return bwFormat("workingFormat=%s%s\n", name_for_format(context.workingFormat),
                  context.lossyIntermediates() ? "(lossyAllowed)" : "");
}

std::string describe_output(PixelFormat format, const LXRect& r) {
  // Callers put this last, so whoever adds more, as summary_of does, must begin with a line end.
  return bwFormat("format=%s\nroi=[%g %g %g %g]", name_for_format(format), r.x, r.y, r.width, r.height);
}

namespace {

VLPWOutputFormat format_for_graphviz() {
  // The setting must not be null here, because a string_view can't be made from null. Any value
  // but "png" and "dot" gives a PDF.
  const std::string_view format = VL_PRINT_TREE_graphviz();
  return format == "png" ? VLPWOutputFormat::PNG : format == "dot" ? VLPWOutputFormat::DOT : VLPWOutputFormat::PDF;
}

// The text on top of a tile's program graph. The figures are those of the whole render.
std::string summary_of(const RenderTask& task, const RenderTask::Totals& t, const TileTask& tile) {
  const Context& context = *task.context;
  std::string text = bwFormat("program graph\n%s %p %ldx%ld\n(%s tile %lu)\n", task.label, task.destinationPointer,
                              task.destWidth, task.destHeight, describe_frame(context, task.frameNumber), tile.number) +
                     describe_destination(task.destinationLabel) + describe_device(context) +
                     describe_working_format(context) + describe_output(task.format, tile.rect);
  // Starts with a line end because describe_output leaves its line open.
  text += bwFormat("\npassCount=%ld\npixelsProcessed=%ld\npixelsOverdrawn=%ld\npeakNonVolatile=%ldMB", t.passes,
                   t.pixelsProcessed, t.pixelsOverdrawn, GetSurfaceCachePeakNonVolatileSize() >> 20);
  // The totals are in seconds: a compile time of 0.25 prints as 250.000ms.
  text += bwFormat("\ncompletionTime=%.3fs\ncompileTime=%.3fms\ncompileWaitTime=%.3fms", task.completionTime(),
                   t.compile * 1e3, t.compileWait * 1e3);
  // Without a measured time there is no rate, and the division below would be by zero. 8,000,000
  // pixels in 0.004 s give 2000 MP/s.
  if (t.execution != 0)
    text += bwFormat("\nkernelExecutionTime=%.3fms\nrate=%.3fMP/s", t.execution * 1e3,
                     static_cast<double>(t.pixelsProcessed) / 1e6 / t.execution);
  return text;
}

void for_each_tile(const RenderTask& task, const std::function<void(const TileTask&, PWGraph&)>& use) {
  // Taken once before the loop, so that all tiles show the same totals.
  const RenderTask::Totals totals = task.totalsSoFar();
  for (const Ref<TileTask>& tile : task.tiles()) {
    // The options below only point to this map, so it must live until `use` has returned.
    const Node::StatsMap stats = tile->stats();
    // The graph is a temporary: `use` has to draw it at once and must not keep the reference.
    use(*tile, *graphviz_representation(tile->program.get(), summary_of(task, totals, *tile), nullptr,
                                        {.stats = &stats, .afterRender = true}));
  }
}

// Each document has a renderer of its own, so any thread may make one.
Ref<BWData> document(const std::string& title, const std::function<void(PDFRenderer&)>& addPages) {
  const auto renderer = VLPWRendererCreatePDFRenderer();
  if (!renderer) return nullptr;
  VLPWRendererSetOutputFileTitle(*renderer, title);
  addPages(*renderer);
  // All pages must be added before the flush, and the data is fetched after it.
  VLPWRenddererFlushRender(*renderer);
  return VLPWRendererGetPDFData(*renderer);
}

}  // namespace

void dump_for_graphviz(const GraphObject* root, const std::string& label, const std::string& name,
                       const RegionMap* regions) {
  if (const auto graph = graphviz_representation(root, label, nullptr, {.regions = regions}))
    VLPWDumpToFile(*graph, format_for_graphviz(), VL_TEMP_DIR(), name);
}

std::vector<std::string> dump_for_graphviz(const RenderTask& task, const std::string& name) {
  // A PDF holds all tiles as pages, so one name is enough. The other formats get a file for each
  // tile.
  if (format_for_graphviz() == VLPWOutputFormat::PDF) {
    writePrivately(glimpseDataForRenderInfo(task)->text(), bwFormat("%s/%s.pdf", VL_TEMP_DIR(), name));
    return {name};
  }
  std::vector<std::string> names;
  for_each_tile(task, [&](const TileTask& tile, PWGraph& graph) {
    // For tile 2 of "a" this is "a_2". The extension is left to whoever prints the name.
    names.push_back(bwFormat("%s_%lu", name, tile.number));
    VLPWDumpToFile(graph, format_for_graphviz(), VL_TEMP_DIR(), names.back());
  });
  return names;
}

Ref<BWData> glimpseDataForGraph(const GraphObject* root, const std::string& label, Ref<LXImage> result) {
  return document(label, [&](PDFRenderer& renderer) {
    if (const auto graph = graphviz_representation(root, label, result)) VLPWGraphRender(*graph, renderer);
  });
}

Ref<LXImage> glimpseImageForGraph(const GraphObject* root, const std::string& label) {
  const auto renderer = VLPWRendererCreatePNGRenderer();
  // A null root is turned away here because the graph made from it is dereferenced below.
  if (!renderer || !root) return nullptr;
  VLPWGraphRender(*graphviz_representation(root, label), *renderer);
  return VLPWRendererGetLXImage(*renderer);
}

Ref<BWData> glimpseDataForRenderTask(const RenderTask& task) {
  if (!task.node) return nullptr;
  const std::string frame = describe_frame(*task.context, task.frameNumber);
  const std::string label = bwFormat("optimized graph\n%s\n(%s)\n", task.label, frame) +
                            describe_destination(task.destinationLabel) + describe_output(task.format, task.rect);
  return document(bwFormat("VLRenderTask <%s>", frame), [&](PDFRenderer& renderer) {
    VLPWGraphRender(*graphviz_representation(task.node.get(), label, nullptr, {.afterRender = true}), renderer);
  });
}

Ref<BWData> glimpseDataForRenderInfo(const RenderTask& task) {
  // Without tiles the document would have no pages.
  if (task.tiles().empty()) return nullptr;
  const RenderTask::Totals totals = task.totalsSoFar();
  const std::string title = bwFormat("VLRenderInfo <%s>\npassCount=%ld\npixelsProcessed=%ld\ncompletionTime=%.3fs",
                                     describe_frame(*task.context, task.frameNumber), totals.passes,
                                     totals.pixelsProcessed, task.completionTime());
  return document(title, [&](PDFRenderer& renderer) {
    for_each_tile(task, [&](const TileTask&, PWGraph& graph) { VLPWGraphRender(graph, renderer); });
  });
}

}  // namespace VL
