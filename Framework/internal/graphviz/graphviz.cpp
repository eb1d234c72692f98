/*
 * Plain functions over graphs, boxes and renderers, so that callers can do with the forward
 * declarations of these classes. A box is created, filled in through the setters and then handed
 * to the graph, which takes ownership; edges are made from the references that come back. A
 * renderer gets its title and path first, then the graphs, and is flushed last. VLPWDumpToFile()
 * goes through that whole order in one call.
 */
#include "graphviz/graphviz.h"

#include "Glyphon/Page.h"
#include "core/log.h"
#include "graphviz/dot.h"
#include "graphviz/node.h"
#include "graphviz/pdf.h"
#include "graphviz/png.h"

std::unique_ptr<PWGraph> VLPWGraphCreate() { return std::make_unique<PWGraph>(); }
const PWNode& VLPWGraphAddNode(PWGraph& graph, std::unique_ptr<VLPWNode> node) {
  return graph.addNode(std::move(node));
}
void VLPWGraphAddEdge(PWGraph& graph, const PWNode& from, const PWNode& to) { graph.addEdge(from, to); }
void VLPWGraphRender(PWGraph& graph, VLPWRenderer& renderer) { graph.render(renderer); }

std::unique_ptr<VLPWNode> VLPWNodeCreate() { return std::make_unique<VLPWNode>(); }
std::unique_ptr<VLPWNode> VLPWNodeCreateForNode(const LXRect& extent) { return std::make_unique<VLPWNode>(extent); }
void VLPWNodeSetShape(VLPWNode& node, VLPWShape shape) { node.shape = shape; }
void VLPWNodeSetColor(VLPWNode& node, VLPWColor color) { node.color = color; }
void VLPWNodeSetTitle(VLPWNode& node, std::string title) { node.title = std::move(title); }
void VLPWNodeSetLabel(VLPWNode& node, std::string label) { node.label = std::move(label); }
void VLPWNodeAddImage(VLPWNode& node, Ref<LXImage> image) { node.addImage(std::move(image)); }
void VLPWNodeAddRoi(VLPWNode& node, const LXRect& roi) { node.addRoi(roi); }

// The PDF and PNG renderers are made only if this returns true. VLPWDumpToFile() makes the DOT
// renderer without asking.
static bool canDraw() {
  const bool can = GYPagesCanBeDrawn();
  if (!can) vl_logger_general().log(BWLog::Default, "Plotwork is not available.");
  return can;
}

std::unique_ptr<PDFRenderer> VLPWRendererCreatePDFRenderer() {
  return canDraw() ? std::make_unique<PDFRenderer>() : nullptr;
}
std::unique_ptr<PNGRenderer> VLPWRendererCreatePNGRenderer() {
  return canDraw() ? std::make_unique<PNGRenderer>() : nullptr;
}
void VLPWRendererSetOutputFileURL(VLPWRenderer& renderer, const std::string& path) { renderer.setFileURL(path); }
void VLPWRendererSetOutputFileTitle(VLPWRenderer& renderer, std::string title) {
  renderer.setFileTitle(std::move(title));
}
void VLPWRenddererFlushRender(VLPWRenderer& renderer) { renderer.flushRender(); }
Ref<BWData> VLPWRendererGetPDFData(const PDFRenderer& renderer) { return renderer.pdfdata(); }
Ref<LXImage> VLPWRendererGetLXImage(const PNGRenderer& renderer) { return renderer.lximage(); }

void VLPWDumpToFile(PWGraph& graph, VLPWOutputFormat format, const std::string& directory, const std::string& name) {
  std::unique_ptr<VLPWRenderer> renderer;
  switch (format) {
    case VLPWOutputFormat::PDF: renderer = VLPWRendererCreatePDFRenderer(); break;
    case VLPWOutputFormat::PNG: renderer = VLPWRendererCreatePNGRenderer(); break;
    case VLPWOutputFormat::DOT: renderer = std::make_unique<DOTRenderer>(); break;
  }
  // Nil means that pages can't be drawn. canDraw() has logged that already, so the dump ends
  // without an error.
  if (!renderer) return;
  VLPWRendererSetOutputFileTitle(*renderer, "VL Render Graph");
  // The path has no extension yet, because setFileURL() appends the renderer's own: "/tmp" and "a"
  // become "/tmp/a.pdf" for a PDF.
  VLPWRendererSetOutputFileURL(*renderer, directory + "/" + name);
  VLPWGraphRender(graph, *renderer);
  // The PDF and PNG renderers write their file in this step, so without it the drawn pages would
  // be lost with the renderer.
  VLPWRenddererFlushRender(*renderer);
}
