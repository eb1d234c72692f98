// Drawings of graphs: boxes with text, thumbnails and a badge, as PDF, PNG or DOT files. Use a graph and a renderer on
// one thread at a time.
#pragma once
#include <memory>
#include <string>

#include "Basework/Data.h"
#include "Lattix/Image.h"
#include "Plotwork/Graph.h"

class PDFRenderer;
class PNGRenderer;
class VLPWNode;
class VLPWRenderer;

enum class VLPWOutputFormat { PDF, PNG, DOT };

enum class VLPWShape { Rectangle, Octagon, Rounded, Hexagon };
// Most colours have a paler variant.
enum class VLPWColor {
  Gray,
  DarkGray,
  PaleGray,
  Red,
  PaleRed,
  Green,
  PaleGreen,
  Yellow,
  PaleYellow,
  Blue,
  PaleBlue,
  Magenta,
  PaleMagenta,
  Cyan,
  PaleCyan,
  Pink,
};

std::unique_ptr<PWGraph> VLPWGraphCreate();
const PWNode& VLPWGraphAddNode(PWGraph&, std::unique_ptr<VLPWNode>);
void VLPWGraphAddEdge(PWGraph&, const PWNode& from, const PWNode& to);
void VLPWGraphRender(PWGraph&, VLPWRenderer&);  // renders the graph as the next page

std::unique_ptr<VLPWNode> VLPWNodeCreate();
std::unique_ptr<VLPWNode> VLPWNodeCreateForNode(const LXRect& extent);
void VLPWNodeSetShape(VLPWNode&, VLPWShape);
void VLPWNodeSetColor(VLPWNode&, VLPWColor);
void VLPWNodeSetTitle(VLPWNode&, std::string);
void VLPWNodeSetLabel(VLPWNode&, std::string);
void VLPWNodeAddImage(VLPWNode&, Ref<LXImage>);  // nil is ignored; large images are scaled down
void VLPWNodeAddRoi(VLPWNode&, const LXRect&);   // draws a region in the node's sketch of its extent

// Nil without the module that draws. That is logged once.
std::unique_ptr<PDFRenderer> VLPWRendererCreatePDFRenderer();
std::unique_ptr<PNGRenderer> VLPWRendererCreatePNGRenderer();
// The renderer adds its extension. Without a path the output stays in memory.
void VLPWRendererSetOutputFileURL(VLPWRenderer&, const std::string& path);
void VLPWRendererSetOutputFileTitle(VLPWRenderer&, std::string);
void VLPWRenddererFlushRender(VLPWRenderer&);
Ref<BWData> VLPWRendererGetPDFData(const PDFRenderer&);  // call this after flushing
Ref<LXImage> VLPWRendererGetLXImage(const PNGRenderer&);

// Writes "<directory>/<name>.<pdf, png or dot>", if that is possible.
void VLPWDumpToFile(PWGraph&, VLPWOutputFormat, const std::string& directory, const std::string& name);
