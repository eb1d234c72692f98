// Converts pixels to another format, if a device can't read or write theirs.
#pragma once
#include "graph/nodes/processors/processor-node.h"

namespace VL {

class ConvertNode final : public ProcessorNode {
 public:
  static constexpr Type kType = Type::ConvertNode;
  // May return something other than a ConvertNode: the child itself for the identity, the node
  // under an inverse conversion, or a crop around the new node.
  static Ref<Node> append_to_tree(Ref<Node> child, ConvertType);
  static Ref<Node> append_to_tree_and_unref(Ref<Node> child, ConvertType c) {
    return append_to_tree(std::move(child), c);
  }
  ConvertNode(Ref<Node> child, ConvertType);

  ConvertType conversion() const { return conversion_; }

  Type type() const override { return kType; }
  // False over an image, true over any other node.
  bool is_flipped() const override { return !is_image_type(child(0)->type()); }
  void print_for_graph_core(FILE*, const NodeText&) const override;
  LXRect extent_unclamped() const override { return extentUnclamped_; }
  // Nothing needs dropping, as the callback holds just the conversion type.
  void release_resources() override {}
  void render(TileTask*, Context&, const std::vector<ProcessorInput>&, const Ref<Plexa>& surface, const Texture&,
              const LXRect&, int32_t roiTileIndex) override;

 private:
  const ConvertType conversion_;
  // Taken from the child at construction, so asking for it doesn't walk down the tree.
  const LXRect extentUnclamped_;
};

}  // namespace VL
