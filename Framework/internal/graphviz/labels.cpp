/*
 * Builds the text of a box by printing to a stream that ends up as a string. Both label functions
 * start with the object's own description and then append its properties. A property writes its
 * line break before its text, not after it, so one that has nothing to say leaves no empty line.
 * Facts that the object can't supply, such as requested regions and timings, come in through
 * NodeFacts, and a null pointer there leaves out the lines that depend on it.
 */
#include "graphviz/labels.h"

#include "Basework/Dictionary.h"
#include "core/print.h"
#include "core/settings.h"
#include "device/surface-cache.h"
#include "graph/programs/program-node.h"
#include "image/image.h"

namespace VL {

namespace {

// The unclamped extent follows on the same line, but only if clamping made a difference.
void print_extents(FILE* f, const auto& object) {
  fprintf(f, "\nextent=");
  fprintf(f, object.extent());
  if (!LXRectEqualToRect(object.extent(), object.extent_unclamped())) fprintf(f, object.extent_unclamped());
}

// The separator is printed before each entry: the heading before the first, a comma before odd
// indices, and a comma with a line break before the other even ones. Five regions thus take three
// lines.
void print_regions(FILE* f, const SerialRectArray& rois) {
  constexpr int32_t kPerLine = 2;
  double pixels = 0;
  for (int32_t i = 0; i < rois.count(); ++i) {
    fprintf(f, "%s", i == 0 ? "\nrois=" : i % kPerLine ? ", " : ",\n      ");
    fprintf(f, rois[i].rect);
    if (rois[i].tiles >= 2) fprintf(f, "/%d", rois[i].tiles);
    pixels += rois[i].rect.width * rois[i].rect.height;
  }
  // Overlapping regions count more than once in this sum. With an infinite union it would mean
  // nothing, so it is left out.
  if (pixels > 0 && !LXRectIsInfinite(rois.unionRect())) fprintf(f, "\npixels=%.0f", pixels);
}

// The node's share of the surface memory at the cache's peak. Intermediates are found by their program's digest, the
// surfaces of a source by its image.
void print_peak_contribution(FILE* f, const Node& node) {
  // The bracket ends the prefix, so that the digest 12 doesn't match an id that starts with
  // "123(".
  const std::string name = bwFormat("%llX(", node.digest());
  double bytes = 0;
  int64_t count = 0;
  const Ref<BWArray> surfaces = CopyPeakNonVolatileList();
  for (const Ref<BWObject>& entry : *surfaces) {
    const Ref<BWDictionary> surface = as<BWDictionary>(entry);
    const Ref<BWObject> image = (*surface)["imgIndex"];
    // A surface with an image index is compared by that index alone. The id is read only for the
    // others, which must have one.
    if (image ? image->doubleValue() != node.imageIndex() : !(*surface)["id"]->description().starts_with(name))
      continue;
    bytes += (*surface)["size"]->doubleValue();
    ++count;
  }
  if (count) fprintf(f, "\npeakContribution=%.1fMB", bytes / (1 << 20));
  if (count > 1) fprintf(f, "\npeakContributionCount=%ld", count);
}

// The first match wins, so a luma output is never listed as r-only as well. A depth other than
// zero continues whatever line was printed last.
void print_channels(FILE* f, const Node& node) {
  const char* luma = node.type() == Type::ProgramNode ? "luma-only opaque" : "luma opaque";
  const char* channels = node.output_is_luma() ? luma
                         : node.output_is_r()  ? "r-only opaque"
                         : node.output_is_rg() ? "rg-only opaque"
                         : node.alpha_one()    ? "opaque"
                                               : nullptr;
  if (channels) fprintf(f, "\n%s", channels);
  if (node.output_depth()) fprintf(f, " %s", node.output_depth() < 0 ? "shallow" : "deep");
}

void print_costs(FILE* f, const Node& node, const Node::StatsMap& all) {
  const auto found = all.find(node.index());
  // A node without an entry gets default statistics, so the checks below need no special case for
  // it.
  const Node::NodeStats s = found == all.end() ? Node::NodeStats() : found->second;
  if (s.fill != 0) fprintf(f, "\nfillTime=%.1fms", s.fill * 1e3);
  if (s.fillPixels) fprintf(f, "\nfillPixels=%llu", s.fillPixels);
  const auto* program = object_cast<ProgramNode>(&node);
  if (!program) return;
  // The statistics are in seconds: 0.0021 is printed as 2.100ms.
  if (s.compile != 0 || s.compileWait != 0)
    fprintf(f, "\ncompileTime=%.3fms (waited=%0.3fms%s)", s.compile * 1e3, s.compileWait * 1e3,
            program->created_here() ? " cacheMiss" : "");
  if (s.time != 0)
    fprintf(f, "\nrenderTime=%.3fms", s.time * 1e3);
  else if (!s.valid && std::ranges::any_of(all, [](const auto& other) { return other.second.time != 0; }))
    fprintf(f, "\nrenderTime=cacheHit");  // other nodes have timings, but this one never ran
  if (s.cycles) fprintf(f, "\ncycles=%llu", s.cycles);
}

}  // namespace

std::string label_for_graphviz(const Image& image, const NodeText& how, const NodeFacts& facts) {
  // Without regions the rectangle is null, and the label ends after the extents.
  const LXRect roi = facts.regions ? image.union_roi(*facts.regions) : LXRectNull;
  return stream_to_string([&](FILE* f) {
           image.print_for_graph_core(f, how);
           print_extents(f, image);
           if (LXRectIsNull(roi)) return;
           fprintf(f, "\nroi=");
           fprintf(f, roi);
         })
      ->str();
}

std::string label_for_graphviz(const Node& node, const NodeText& how, const NodeFacts& facts) {
  const auto* program = object_cast<ProgramNode>(&node);
  return stream_to_string([&](FILE* f) {
           program ? program->print_for_graphviz(f, how) : node.print_for_graph_core(f, how);
           if (program || !facts.afterRender) print_regions(f, node.rois());
           if (facts.stats && VL_TRACE_PEAK_SURFACE_CACHE()) print_peak_contribution(f, node);
           print_extents(f, node);
           print_channels(f, node);
           // Padded to 16 digits, unlike the prefix that print_peak_contribution() compares with
           // surface ids.
           if (node.digest()) fprintf(f, "\ndigest=%016llX", node.digest());
           if (facts.stats) print_costs(f, node, *facts.stats);
         })
      ->str();
}

}  // namespace VL
