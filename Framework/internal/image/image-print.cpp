/*
 * Prints a recipe as an indented log of images: `print_tree` walks it and hands each image to
 * `print_for_graph`, which writes the operation and then the facts that are kept for images of all
 * types.
 */
#include "core/print.h"
#include "core/settings.h"
#include "graph/print-tree.h"
#include "image/image.h"

namespace VL {

void Image::print_for_graph_core(FILE* f, const NodeText&) const { fprintf(f, "%s", name_for_type(type())); }

void Image::print_for_graph(FILE* f, const RegionMap& regions) const {
  if (VL_GRAPHVIZ_INTERNAL() || VL_PRINT_TREE_dump_inputs()) fprintf(f, "{%d} ", index_);
  print_for_graph_core(f);
  if (const LXRect roi = union_roi(regions); !LXRectIsNull(roi)) {
    fprintf(f, " roi=");
    fprintf(f, roi);
  }
  if (headroom() > 1) fprintf(f, " headroom=%.3f", headroom());
  if (alpha_one()) fprintf(f, " opaque");
  fprintf(f, " extent=");
  fprintf(f, extent());
  // Without a label, and only if the two differ, as after a clamp that made the extent infinite.
  if (!LXRectEqualToRect(extent(), extent_unclamped())) fprintf(f, extent_unclamped());
  // The low 32 bits only, so different recipes may print alike.
  if (recipeDigest_) fprintf(f, " recipe=%08X", static_cast<uint32_t>(recipeDigest_));
}

void Image::print_graph(const Image* root, FILE* f, const RegionMap& regions) {
  print_tree(root, f, [&](const Image* image) { image->print_for_graph(f, regions); });
}

void Image::print(FILE* f, int) const { print_graph(this, f); }

}  // namespace VL
