/*
 * Writes a render graph as text, for reading by people. `print` leads to `print_graph`, which
 * hands `print_tree` a callback that looks up a node's statistics and calls `print_for_graph`.
 * That one joins the operation, requested regions, extent and timings, and subclasses change only
 * the operation's part by overriding `print_for_graph_core`.
 */
#include "core/print.h"
#include "core/settings.h"
#include "graph/node.h"
#include "graph/print-tree.h"

namespace VL {

std::string Node::short_name() const { return name_for_type(type()); }
void Node::print_for_graph_short(FILE* f) const { fprintf(f, "%s", short_name()); }
void Node::print_for_graph_core(FILE* f, const NodeText&) const { fprintf(f, "%s", short_name()); }

void print_rois(FILE* f, const SerialRectArray& rois) {
  // The prefix goes out with the first entry only, so no requests print nothing, and two, the
  // second with 4 tiles, print ` rois=A,B/4`.
  const char* gap = " rois=";
  for (const SerialRectArray::roiData& entry : rois) {
    fprintf(f, "%s", gap);
    fprintf(f, entry.rect);
    if (entry.tiles >= 2) fprintf(f, "/%d", entry.tiles);
    gap = ",";
  }
}

static void print_extent(FILE* f, const Node& node) {
  fprintf(f, " extent=");
  fprintf(f, node.extent());
  if (!LXRectEqualToRect(node.extent(), node.extent_unclamped())) fprintf(f, node.extent_unclamped());
  // The first match wins, so a luma node isn't also reported as r-only.
  if (node.output_is_luma())
    fprintf(f, " luma opaque");
  else if (node.output_is_r())
    fprintf(f, " r-only opaque");
  else if (node.output_is_rg())
    fprintf(f, " rg-only opaque");
  else if (node.alpha_one())
    fprintf(f, " opaque");
}

static void print_stats(FILE* f, const Node::NodeStats& s) {
  if (!s.valid) return;
  if (s.fill != 0) fprintf(f, " fill=%.1fms", s.fill * 1e3);
  // A megapixel is 2^20 here: 3145728 pixels print as 3.00MP.
  if (s.fillPixels) fprintf(f, " area=%.2fMP", static_cast<double>(s.fillPixels) / (1 << 20));
  if (s.cycles) fprintf(f, " cycles=%llu", s.cycles);
  if (s.time != 0) fprintf(f, " time=%.1fms", s.time * 1e3);
}

void Node::print_for_graph(FILE* f, const NodeStats& stats) const {
  if (VL_GRAPHVIZ_INTERNAL() || VL_PRINT_TREE_dump_intermediates() || VL_PRINT_TREE_dump_outputs())
    fprintf(f, "{%d} ", index());
  print_for_graph_core(f);
  print_rois(f, rois_);
  if (type() != Type::NoopNode) print_extent(f, *this);
  print_stats(f, stats);
}

void Node::print_graph(const Node* root, FILE* f, const StatsMap& stats) {
  print_tree(root, f, [&](const Node* node) {
    const auto found = stats.find(node->index());
    // Default statistics have `valid` false, so a node without an entry prints no timings.
    node->print_for_graph(f, found == stats.end() ? NodeStats() : found->second);
  });
}

void Node::print(FILE* f, int) const { print_graph(this, f); }

}  // namespace VL
