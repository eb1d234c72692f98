// One of several images: a render's options decide which.
#pragma once
#include <functional>

#include "image/image.h"

namespace VL {

class SwitchImage final : public ImageWithChildren, InstanceCounted<Type::SwitchImage> {
 public:
  static constexpr Type kType = Type::SwitchImage;
  // Returns a child's index. Any other value selects the empty image.
  using Chooser = std::function<int32_t(const BWDictionary* options)>;
  // Choosers of the same name return the same index. Nothing is known of unnamed ones. Their last child is transparent
  // and stands for indices outside the list.
  SwitchImage(std::vector<Ref<Image>> children, Chooser, const char* name = "");

  int32_t choice(Context&) const;  // the chooser is called once for each frame of the context

  Type type() const override { return kType; }
  LXRect extent() const override { return extent_; }
  LXRect extent_unclamped() const override { return extentUnclamped_; }
  bool alpha_one() const override { return allOpaque_; }
  LXColorSpace* colorspace() const override { return space_; }
  void add_args_to_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  void add_identity_to_hash(XXHashHelper&) const override;
  Ref<Node> render_graph_core(Context&, const ImageToNodeMap&, const RegionMap&, int32_t) const override;

 private:
  const Chooser chooser_;
  const std::string name_;
  LXRect extent_ = LXRectNull, extentUnclamped_ = LXRectNull;
  bool allOpaque_ = true;
  LXColorSpace* const space_;
};

}  // namespace VL
