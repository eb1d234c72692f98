/*
 * Adds swizzles to the graph, merges a new one with the swizzle below it where a single node or
 * none will do, and picks the kernel for what remains. Questions about alpha and output format are
 * answered from the swizzle's number, and passed on to the child where the swizzle leaves them
 * open.
 */
#include "graph/nodes/swizzle-node.h"

#include <algorithm>

#include "core/hash.h"
#include "graph/append.h"
#include "graph/nodes/kernel-node.h"

namespace VL {

static bool one_of(SwizzleType t, std::initializer_list<SwizzleType> types) {
  return std::find(types.begin(), types.end(), t) != types.end();
}

Ref<Node> SwizzleNode::append_to_tree(Ref<Node> child, SwizzleType t, bool allow_reorder, SwizzleUse use) {
  if (t == kSwizzle_identity) return child;
  // Forcing alpha turns a clear pixel (0, 0, 0, 0) into opaque black (0, 0, 0, 1), so such a
  // swizzle stays above a child that repeats clear pixels. This is read before the child is moved
  // away below.
  const bool sink = allow_reorder && !(swizzle_alpha_one(t) == Trilean::Yes && repeats_clear_pixels(*child));
  return append_below_warps(std::move(child), sink, [&](Ref<Node> target) -> Ref<Node> {
    if (const auto* below = object_cast<SwizzleNode>(target.get())) {
      const SwizzleType s = below->value_;
      if (t == kSwizzle_bgra && s == kSwizzle_bgra) return adopt_child(*below);
      if (t == kSwizzle_rgb1 && one_of(s, {kSwizzle_rgb1, kSwizzle_bgr1})) return target;
      // (r, g, b, a) becomes (b, g, r, a) and then (b, g, r, 1), which one swizzle does at once.
      if (t == kSwizzle_rgb1 && s == kSwizzle_bgra) return make<SwizzleNode>(adopt_child(*below), kSwizzle_bgr1);
    }
    return make<SwizzleNode>(std::move(target), t, use);
  });
}

bool SwizzleNode::is_rgb_invariant(int32_t channels) const {
  // Bit 1 of `channels` asks for this group, bit 2 for the next; 3 accepts either and 0 neither.
  const bool moves = one_of(value_, {kSwizzle_bgra, kSwizzle_gbra, kSwizzle_rgb1, kSwizzle_bgr1, kSwizzle_rrr1});
  const bool drops = one_of(value_, {kSwizzle_r001, kSwizzle_rg01});
  return ((channels & 1) && moves) || ((channels & 2) && drops);
}

bool SwizzleNode::alpha_one() const {
  const Trilean own = swizzle_alpha_one(value_);
  return own == Trilean::Unknown ? child_->alpha_one() : own == Trilean::Yes;
}
bool SwizzleNode::output_is_rg() const {
  return one_of(value_,
                {kSwizzle_ra01, kSwizzle_rg01, kSwizzle_rgba_to_rrgg1, kSwizzle_to_r16_as_rg8, kSwizzle_to_l16_as_rg8});
}
bool SwizzleNode::output_is_r() const {
  return one_of(value_, {kSwizzle_r001, kSwizzle_a001, kSwizzle_rg_to_rr1, kSwizzle_la_to_rr1});
}
bool SwizzleNode::output_is_luma() const { return one_of(value_, {kSwizzle_rrr1, kSwizzle_aaa1}); }

PixelFormat SwizzleNode::output_format() const {
  const PixelFormat f = child_->output_format();
  if (f == kVLFormatNil) return kVLFormatNil;
  // Keeps the child's precision and lowers only the number of channels. Other swizzles report no
  // format, even if the child's is known.
  const bool full = format_is_full_float(f);
  if (output_is_rg()) return full ? kVLFormatRGf : format_is_float(f) ? kVLFormatRGh : kVLFormatRG8;
  if (output_is_r()) return full ? kVLFormatRf : format_is_float(f) ? kVLFormatRh : kVLFormatR8;
  return kVLFormatNil;
}

void SwizzleNode::add_to_kernel_hash(XXHashHelper& hash) const { hash.addstr(SwizzlerName(value_)); }

Ref<Node> SwizzleNode::convert_to_kernel_node(Context&) {
  const auto* kernel = object_cast<ColorKernel>(Kernel::builtin(value_));
  if (!kernel) return nullptr;
  // The weights of the pixels that share a chroma sample.
  if (one_of(value_, {kSwizzle_writeSIMD_420, kSwizzle_writeTG_420}))
    return color_kernel(*kernel, *this, {make<Vector>(0.25f, 0.25f, 0.25f, 0.25f)});
  // The weights add up to one, so chroma is an average: of four pixels in 4:2:0, of two in 4:2:2.
  if (one_of(value_, {kSwizzle_writeSIMD_422, kSwizzle_writeTG_422}))
    return color_kernel(*kernel, *this, {make<Vector>(0.5f, 0.5f, 0.f, 0.f)});
  return color_kernel(*kernel, *this);
}

}  // namespace VL
