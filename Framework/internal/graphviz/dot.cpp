/*
 * Builds the text of a graph in one stream and writes it to the file at the end. setCanvas() must
 * come first, as it empties the stream and opens the graph; nodes and edges then add lines, and
 * flushRender() closes the graph. Nodes are named by their addresses, which is how edges refer to
 * them, so they must stay in place until all is drawn.
 */
#include "graphviz/dot.h"

#include <algorithm>
#include <cctype>

#include "Basework/Format.h"
#include "Basework/Formats/XML.h"
#include "core/private-file.h"
#include "graphviz/node.h"

static const char* stringForGraphvizColor(VLPWColor color) {
  // Indexed by the value of the enum, so both must keep the same order.
  static constexpr const char* kColors[] = {
      "#CCCCCCFF", "#999999FF", "#D3D3D3FF", "#FFCCCCFF", "#FF9999FF", "#CCFFCCFF", "#DDFFDDFF", "#FFFFAAFF",
      "#FFFFCCFF", "#CCCCFFFF", "#DDDDFFFF", "#FFAAFFFF", "#FFDDFFFF", "#CCFFFFFF", "#DDFFFFFF", "#FF88CCFF"};
  return kColors[static_cast<size_t>(color)];
}
// Octagons and rounded boxes become plain rectangles too.
static const char* stringForGraphvizShape(VLPWShape shape) { return shape == VLPWShape::Hexagon ? "hexagon" : "rect"; }

static std::string nameOf(const PWNode* node) { return bwFormat("n%p", static_cast<const void*>(node)); }

// Escapes text for Graphviz. Lines that XML can't contain are reduced to printable ASCII. "]" is escaped at the start,
// where Graphviz fails on it.
static std::string escaped(std::string line) {
  std::string xml, out;
  if (!bwAppendXMLText(xml, line)) {
    std::ranges::replace_if(line, [](unsigned char c) { return c < ' ' || c > '~'; }, '?');
    return escaped(std::move(line));
  }
  for (const char c : xml) out += c == '\\' ? "\\\\" : c == ']' && out.empty() ? "&#93;" : std::string(1, c);
  return out;
}

static std::string row(const char* alignment, const std::string& text) {
  std::string lines;
  for (size_t at = 0, end = 0; end != text.npos; at = end + 1) {
    // For the last line `end` is npos, which substr() cuts to the rest of the text and which ends
    // the loop. "a\nb" gives "a<br/>b".
    end = text.find('\n', at);
    lines += (at ? "<br/>" : "") + escaped(text.substr(at, end - at));
  }
  if (lines.empty()) lines = " ";  // Graphviz rejects a font without text
  return bwFormat("<tr><td valign='middle'%s><font face='Monospace'>%s</font></td></tr>", alignment, lines);
}

bool DOTRenderer::setCanvas(uint32_t, uint32_t) {
  stream_.str("");
  std::string name = title_;
  std::ranges::replace_if(name, [](unsigned char c) { return std::isspace(c); }, '_');
  stream_ << "digraph " << name << " {\nrankdir=BT;\n";
  return !file_.empty();
}

void DOTRenderer::drawNode(const PWNode& box) {
  const auto& node = static_cast<const VLPWNode&>(box);
  stream_ << nameOf(&node)
          << bwFormat(" [style=filled, shape=%s, color=black, fillcolor=\"%s\"", stringForGraphvizShape(node.shape),
                      stringForGraphvizColor(node.color))
          << R"(label=<<table border="0" cellborder="0" cellspacing="0">)"
          << (node.title.empty() ? "" : row("", "[" + node.title + "]")) << row(" balign='left'", node.label)
          << "</table>>];\n";
}

void DOTRenderer::drawEdge(const PWEdge& edge, std::span<const LXPoint>) {
  stream_ << nameOf(edge.from) << " -> " << nameOf(edge.to) << ";\n";
}

void DOTRenderer::flushRender() {
  if (file_.empty() || stream_.view().empty()) return;
  stream_ << "}\n";
  // Moving the string out leaves the stream empty, so a second flush returns early instead of
  // writing again.
  VL::writePrivately(std::move(stream_).str(), file_);
}
