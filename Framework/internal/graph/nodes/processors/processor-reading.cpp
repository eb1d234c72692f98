#include "graph/nodes/processors/processor-reading.h"

#include "Quarn/KernelBank.h"
#include "core/hash.h"
#include "core/settings.h"
#include "graph/append.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/clamp-node.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/noop-node.h"
#include "graph/nodes/premultiply-node.h"
#include "graph/nodes/processors/processor-node.h"
#include "graph/nodes/sources/leaf-node.h"
#include "graph/nodes/srgb-node.h"
#include "graph/nodes/swizzle-node.h"

namespace VL {

const ProcessorReading& ProcessorReading::of_node() const { return first ? first->reading.of_node() : *this; }

LXRect ProcessorReading::region_of_node(const LXRect& region) const {
  if (LXRectIsEmpty(region)) return region;
  if (LXRectIsInfinite(window)) return first ? first->region_of(0, region) : region;
  const LXRect seen = clamped_region(region, window);
  return first ? first->region_of(0, seen) : placement.inverse().applyToRect(seen);
}

void ProcessorReading::add_to_hash(XXHashHelper& hash) const {
  hash.add(placement);
  hash.add(window);
  for (const bool flag : {clamped, srgb, opaque, gray, srgbUnderAlpha}) hash.add(uint32_t{flag});
  if (!first) return;
  first->add_to_hash(hash);
  first->reading.add_to_hash(hash);
}

bool is_deep_rgba(PixelFormat f) { return f == kVLFormatRGBA16 || f == kVLFormatRGBAh || f == kVLFormatRGBAf; }
bool has_one_channel(PixelFormat f) {
  return f == kVLFormatR8 || f == kVLFormatR16 || f == kVLFormatRh || f == kVLFormatRf;
}

Node* end_of_srgb_under_alpha(const Node& node, Curve wanted) {
  const auto* multiplied = object_cast<PremultiplyNode>(&node);
  const auto* curve =
      multiplied && multiplied->alpha() == Alpha::Premultiply ? object_cast<SRGBNode>(node.child(0)) : nullptr;
  auto* divided = curve && curve->curve() == wanted ? object_cast<PremultiplyNode>(curve->child(0)) : nullptr;
  return divided && divided->alpha() == Alpha::Unpremultiply ? divided : nullptr;
}

namespace {

// Walks down from an input, as long as a reading can express what the nodes do.
class Descent {
 public:
  ProcessorReading reading;

  // Returns the first node that a reading can't express.
  Node* from(Node* node) {
    for (; !is_image_type(node->type()); shared_ |= node->isMultiUse(), node = node->child(0))
      if (Node* end = end_of_srgb_under_alpha(*node, Curve::Decode); end && !decodes() && !reading.opaque)
        reading.srgbUnderAlpha = true, node = end;
      else if (!passes(*node))
        break;
    return node;
  }

  // Whether the processor can read the source directly. Sources have their first row at the least y; the processor must
  // find it where it expects its own first row.
  bool arrives(const LeafNode& leaf, PixelFormat wanted) {
    const PixelFormat f = reading.stored = leaf.texture().format;
    const bool bytes = f == kVLFormatRGBA8 || f == kVLFormatBGRA8;
    if (leaf.texture().srgb && decodes()) return false;
    reading.srgb |= leaf.texture().srgb;
    // Only 8-bit textures decode sRGB themselves.
    if (!bytes && reading.opaque && std::exchange(reading.srgb, false)) reading.srgbUnderAlpha = true;
    const bool readable = reading.gray ? has_one_channel(f) : bytes || (!reading.srgb && is_deep_rgba(f));
    const bool fits = wanted == kVLFormatNil || (wanted == f && (bytes || !decodes())) ||
                      (wanted == kVLFormatBGRA8 && (bytes || f == kVLFormatR8));
    const Affine& m = reading.placement;
    return readable && fits && leaf.type() != Type::TextureNode && m.a == 1 &&
           m.d == (VL_FLIP_IMAGE_PROCESSOR() ? -1 : 1) &&
           ends_at(leaf.extent_unclamped(), leaf.modes().edge == EdgeMode::Clamp);
  }

  // Whether the reader can run another processor in its own pass. A shared one stores its result for all readers. Long
  // chains are rendered in several passes, because each query for regions goes through the whole chain.
  bool takes_in(const ProcessorNode& node, const Processor& reader) {
    const Processor& p = node.processor();
    if (!reader.bankKernel || !p.bankKernel || shared_ || node.isMultiUse() || !p.argumentsDigest ||
        !reader.argumentsDigest || decodes() || reading.opaque || reading.placement != Affine() ||
        !ends_at(node.extent(), false) || !has_room_for_another(p))
      return false;
    if (const auto kernel = p.bankKernel(); !kernel || !kernel->canComeFirst() || !reader.bankKernel()) return false;
    reading.first = std::make_shared<Processor>(p);
    return true;
  }

 private:
  static bool has_room_for_another(const Processor& last) {
    int taken = 1;
    for (const Processor* p = &last; p->reading.first; p = p->reading.first.get()) ++taken;
    constexpr int kMost = 16;
    return taken < kMost;
  }

  bool decodes() const { return reading.srgb || reading.srgbUnderAlpha; }

  // Adds what the node does to the reading. Returns false, and changes nothing, if a reading can't express it.
  bool passes(const Node& node) {
    if (const auto* affine = object_cast<AffineNode>(&node)) {
      if (!is_exact_affine(affine)) return false;
      reading.placement = affine->transform() * reading.placement;
      return true;
    }
    if (const auto* crop = object_cast<CropNode>(&node)) return ends_at(crop->rect(), false);
    if (const auto* clamp = object_cast<ClampNode>(&node)) return ends_at(clamp->rect(), true);
    if (const auto* swizzle = object_cast<SwizzleNode>(&node)) {
      const SwizzleType t = swizzle->swizzletype();
      if (reading.gray || (t != kSwizzle_rgb1 && t != kSwizzle_rrr1)) return false;
      reading.gray = t == kSwizzle_rrr1;
      reading.opaque = true;
      return true;
    }
    if (const auto* curve = object_cast<SRGBNode>(&node)) {
      if (curve->curve() != Curve::Decode || decodes()) return false;
      reading.srgb = true;
      return true;
    }
    if (const auto* noop = object_cast<NoopNode>(&node)) {
      if (noop->reason() != NoopReason::MultiUse) return false;
      shared_ = true;
      return true;
    }
    return node.type() == Type::SampleModeNode;
  }

  // Adds an edge to the reading. All sides must have the same kind of edge, and nothing may change the transparent
  // surroundings.
  bool ends_at(const LXRect& own, bool clamps) {
    const LXRect rect = reading.placement.applyToRect(own);
    if (LXRectContainsRect(rect, reading.window)) return true;
    const bool first = LXRectIsInfinite(reading.window);
    if (LXRectIntegral(rect) != rect || (clamps ? !first : reading.clamped || reading.opaque)) return false;
    reading.window = first ? rect : LXRectIntersection(reading.window, rect);
    reading.clamped = clamps;
    return !LXRectIsEmpty(reading.window);
  }

  bool shared_ = false;
};

// Returns the edge of a node that is rendered to an intermediate first.
ProcessorReading edges_of(Ref<Node>& node) {
  const bool clamped = LXRectIsInfinite(node->extent());
  const LXRect extent = clamped ? node->extent_unclamped() : node->extent();
  if (LXRectIsEmpty(extent) || LXRectIsInfinite(extent)) return {};
  if (node->type() == Type::CropNode && ProcessorNode::from(node->child(0)) && LXRectIntegral(extent) == extent)
    node = adopt_child(*node);
  const double margin = ProcessorNode::from(node.get()) ? 0 : 1;  // resampled images show a little beyond their extent
  return {.window = LXRectIntegral(LXRectInset(extent, -margin, -margin)), .clamped = clamped};
}

}  // namespace

ProcessorReading processor_reading(Ref<Node>& input, const Processor& p, const LXRect& extent) {
  if (!p.readsSources) return {};
  Descent descent;
  Node* node = descent.from(input.get());
  if (is_image_type(node->type()) && descent.arrives(static_cast<LeafNode&>(*node), p.inputFormat(0)) &&
      (p.suppliesEdges || LXRectContainsRect(descent.reading.window, p.region_of(0, extent)))) {
    input = Ref<Node>(node);
    return descent.reading;
  }
  if (const auto* before = object_cast<ProcessorNode>(node); before && descent.takes_in(*before, p)) {
    input = Ref<Node>(before->child(0));
    return descent.reading;
  }
  return p.suppliesEdges ? edges_of(input) : ProcessorReading();
}

}  // namespace VL
