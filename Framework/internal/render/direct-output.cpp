/*
 * Decides whether a processor can write the destination in place of the program above it, and with
 * which options. The walk goes from the root's top node down to the processor and carries the
 * rectangle, the flip and the writing options along. The first node that can't be expressed in
 * these ends it with an empty result.
 */
#include "render/direct-output.h"

#include <cmath>

#include "device/context.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/color-matrix-node.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/processors/processor-node.h"
#include "graph/nodes/swizzle-node.h"

namespace VL {

// Whether the node keeps the first channel of an opaque gray image.
static bool keeps_gray(const Node& node) {
  if (const auto* matrix = object_cast<ColorMatrixNode>(&node)) {
    const ColorMatrix& m = matrix->matrix();
    // The weights must add up to 1: with 0.3, 0.6 and 0.1, a gray of 0.5 stays 0.5. A weight on
    // alpha would brighten or darken opaque pixels.
    return !m.is_biased() && m.is_alpha_preserving() &&
           std::fabs(m.rows[0][0] + m.rows[0][1] + m.rows[0][2] - 1) < 1e-6 && m.rows[0][3] == 0;
  }
  const auto* swizzle = object_cast<SwizzleNode>(&node);
  return swizzle && (swizzle->swizzletype() == kSwizzle_rgb1 || swizzle->swizzletype() == kSwizzle_swizzle_to_laaa);
}

DirectOutput direct_output(const Context& context, ProgramNode& root) {
  auto* below = root.child_count() == 1 ? object_cast<ProgramNode>(root.child(0)) : nullptr;
  const ProcessorNode* processor = below ? ProcessorNode::from(below->root()) : nullptr;
  if (!processor || !processor->processor().suppliesEdges) return {};
  LXRect rect = root.roi(0);
  if (rect != context.plain_destination() || root.descriptor.srgb & kSRGBEncode || root.rois()[0].tiles > 1) return {};

  const IntermediateDescriptor& to = root.descriptor;
  const bool bytes = to.format == kVLFormatRGBA8 || to.format == kVLFormatBGRA8;
  bool flipped = to.flipped;
  // The library's own processors treat all colours alike, so a gray source can be written as one channel.
  ProcessorWriting writing{.gray = has_one_channel(to.format) && processor->processor().reading.of_node().gray};
  for (const Node* node = root.root(); node != processor; node = node->child(0)) {
    if (const auto* affine = object_cast<AffineNode>(node); is_exact_affine(node) && affine->transform().a == 1) {
      rect = affine->roi_of_child(rect, 0);
      // Two flips cancel out. What remains must match the orientation of the processor's program
      // in the end.
      flipped ^= affine->transform().d < 0;
    } else if (node->type() == Type::ClampToAlphaNode && !writing.srgbUnderAlpha) {
      writing.clampsToAlpha = true;
    } else if (writing.gray && keeps_gray(*node)) {
      continue;
    } else if (const Node* end = end_of_srgb_under_alpha(*node, Curve::Encode)) {
      const bool encodes = writing.gray || (bytes ? !to.srgb && writing.clampsToAlpha : is_deep_rgba(to.format));
      // A second encoding is refused, as the flag can stand for just one.
      if (!encodes || std::exchange(writing.srgbUnderAlpha, true)) return {};
      node = end;
    } else if (const auto* crop = object_cast<CropNode>(node)) {
      // A crop can be left out only if it takes nothing from the rectangle, which is in the crop's
      // coordinates by now.
      if (!LXRectContainsRect(crop->rect(), rect)) return {};
    } else if (node->type() != Type::SampleModeNode) {
      return {};
    }
  }
  if (flipped != below->descriptor.flipped || below->rois_count() > 1) return {};
  // A region that is already recorded for the processor's program has to be the very one that is
  // written here.
  if (below->rois_count() && below->roi(0) != rect) return {};
  return {below, writing};
}

}  // namespace VL
