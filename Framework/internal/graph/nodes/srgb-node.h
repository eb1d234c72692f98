// Applies the sRGB transfer curve. If a texture does that instead, the render driver sets the node's curve to None.
#pragma once
#include "core/modes.h"
#include "graph/nodes/value-node.h"

namespace VL {

class LeafNode;

class SRGBNode final : public ValueNode<Type::SRGBNode, Curve> {
 public:
  static Ref<Node> append_to_tree(Ref<Node> child, Curve, bool allow_reorder);
  // The source whose texture can replace this node and the two below, which unpremultiply, decode and premultiply: it
  // decodes premultiplied colours before it interpolates. Usually null.
  static LeafNode* source_decoded_under_alpha(const Node&);
  SRGBNode(Ref<Node> child, Curve c) : ValueNode(std::move(child), c) {}

  Curve curve() const { return value_; }
  void set_curve(Curve c) { value_ = c; }

  std::string short_name() const override { return name_for_curve(value_); }
  bool is_identity() const override { return value_ == Curve::None; }
  LXRect seamless() const override;
  bool has_transparent_border() const override { return texture_decodes() && child_->has_transparent_border(); }
  // Whether the child can replace this node. Not if the texture decodes premultiplied colours: linear ones don't fit 8
  // bits, and processors don't read such textures.
  bool is_as_child() const;
  int32_t output_depth() const override { return is_as_child() ? child_->output_depth() : deep_if_child_is(); }
  int32_t code_complexity() const override { return 2; }
  Ref<Node> convert_to_kernel_node(Context&) override;
  void add_to_kernel_hash(XXHashHelper&) const override;

  static const char* name_for_curve(Curve);

 private:
  bool texture_decodes() const;
};

}  // namespace VL
