// Rearranges, forces or packs channels with one of the built-in swizzle kernels.
#pragma once
#include "core/modes.h"
#include "graph/nodes/value-node.h"

namespace VL {

const char* SwizzlerName(SwizzleType);
// The mask that swizzles a colour in the kernel language, such as ".bgra"; null for swizzles that need a kernel.
const char* SwizzlerMask(SwizzleType);
// Whether channels are only moved, repeated, set to 0 or 1, or joined from two bytes to a 16-bit value.
constexpr bool swizzle_is_simple(SwizzleType t) { return t >= 1 && t <= kSwizzle_rgba_to_llaa; }
// Whether the result is opaque: yes, no, or as the input is (Unknown).
Trilean swizzle_alpha_one(SwizzleType);

// OutputFormat: it brings a kernel's result down to the one or two channels of the kernel's output format.
enum class SwizzleUse : uint8_t { Colors, OutputFormat };

class SwizzleNode final : public ValueNode<Type::SwizzleNode, SwizzleType> {
 public:
  static Ref<Node> append_to_tree(Ref<Node> child, SwizzleType, bool allow_reorder, SwizzleUse = SwizzleUse::Colors);
  SwizzleNode(Ref<Node> child, SwizzleType t, SwizzleUse use = SwizzleUse::Colors)
      : ValueNode(std::move(child), t), use_(use) {}

  SwizzleType swizzletype() const { return value_; }
  bool used_for_output_format() const { return use_ == SwizzleUse::OutputFormat; }
  // Whether the node is a swizzle that can change places with a transfer curve.
  static bool only_moves_colors(const Node* node) {
    const auto* swizzle = object_cast<SwizzleNode>(node);
    const SwizzleType t = swizzle ? swizzle->swizzletype() : kSwizzle_identity;
    return t == kSwizzle_bgra || t == kSwizzle_rgb1 || t == kSwizzle_bgr1;
  }
  bool isSimple() const { return swizzle_is_simple(value_); }

  std::string short_name() const override { return SwizzlerName(value_); }
  bool is_rgb_invariant(int32_t channels) const override;
  bool keeps_values() const override { return isSimple(); }
  bool alpha_one() const override;
  bool output_is_rg() const override;
  bool output_is_r() const override;
  bool output_is_luma() const override;
  PixelFormat output_format() const override;
  int32_t code_complexity() const override { return 0; }
  Ref<Node> convert_to_kernel_node(Context&) override;
  void add_to_kernel_hash(XXHashHelper&) const override;

 private:
  const SwizzleUse use_;
};

}  // namespace VL
