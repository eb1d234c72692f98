// Nodes that apply a kernel to a list of arguments. Some of the arguments are nodes, and those are the children.
#pragma once
#include <span>

#include "graph/node.h"
#include "kernel/kernel.h"
#include "values/vector.h"

namespace VL {

class KernelNode : public Node {
 public:
  static constexpr TypeRole kRole = TypeRole::KernelNode;
  const Kernel& kernel() const { return *kernel_; }
  const ObjectArray& arguments() const { return arguments_; }
  const Object* get_argument(int32_t i) const {  // null when there is none
    return i >= 0 && static_cast<size_t>(i) < arguments_.size() ? arguments_[static_cast<size_t>(i)].get() : nullptr;
  }
  // The argument that child i is, or -1.
  int32_t argument_of_child(int32_t i) const {
    return i >= 0 && i < child_count() ? inputs_[static_cast<size_t>(i)] : -1;
  }

  int32_t child_count() const override { return static_cast<int32_t>(inputs_.size()); }
  Node* child(int32_t i) const override;
  void set_child(Ref<Node>, int32_t i) override;
  bool child_type_is_image(int32_t i) const override;
  LXRect extent() const override { return extent_; }
  LXRect extent_unclamped() const override { return extent_; }
  bool may_be_extended_range() const override { return true; }
  bool clear_is_colorless() const override { return false; }
  int32_t code_complexity() const override;
  void add_args_to_hash(XXHashHelper&, uint64_t) const override;
  void add_to_kernel_hash(XXHashHelper&) const override;
  std::string description() const override;
  std::string short_name() const override { return kernel_->name(); }
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  KernelNode(const Kernel&, ObjectArray arguments, const LXRect& extent, RoiCallback);
  // The child's index among the image arguments, as callbacks count.
  int32_t image_index(int32_t child) const;
  LXRect roi_of_image_child(const LXRect&, int32_t i) const;  // the region that the callback returns
  void log_missing_callback() const;

  const Ref<const Kernel> kernel_;
  ObjectArray arguments_;
  std::vector<int32_t> inputs_;  // arguments that are children
  const LXRect extent_;
  RoiCallback roi_;
};

inline bool format_forces_alpha_one(PixelFormat f) { return f != kVLFormatNil && !format_has_alpha(f); }

struct KernelOutput {
  bool alphaOne = false;
  PixelFormat format = kVLFormatNil;
  bool composed = false;  // whether it is made of several layers, though a region may show only one
};

// The base of colour and general kernels: what is known of their output.
class ImageKernelNode : public KernelNode {
 public:
  bool alpha_one() const override { return alphaOne_; }
  bool output_is_rg() const override;
  bool output_is_r() const override;
  int32_t output_depth() const override;
  PixelFormat output_format() const override { return format_; }
  void add_args_to_hash(XXHashHelper&, uint64_t) const override;

 protected:
  ImageKernelNode(const Kernel&, ObjectArray, const LXRect& extent, RoiCallback, const KernelOutput&);
  // The first input if it tells the number of output channels: the kernel adds none, and the input has no transparent
  // surroundings. Otherwise null.
  const Node* channels_of() const;

  const PixelFormat format_;
  const bool alphaOne_;
};

// `extent_unclamped` of a colour kernel's image or node. Outside that area its pixels don't change any more, because
// all inputs have ended or repeat their edge.
template <class Picture>
LXRect clamped_part(const Picture& p) {
  const LXRect extent = p.extent();
  if (!LXRectIsInfinite(extent) || !p.kernel().position_invariant()) return extent;
  LXRect all = LXRectNull;
  for (int32_t i = 0; i < p.child_count(); ++i) {
    if (!p.child_type_is_image(i)) continue;
    const LXRect e = p.child(i)->extent();
    all = LXRectUnion(all, LXRectIsInfinite(e) ? p.child(i)->extent_unclamped() : LXRectInset(e, -1, -1));
  }
  return LXRectIsEmpty(all) || LXRectIsInfinite(all) ? extent : pixels_around(all);
}

class ColorKernelNode final : public ImageKernelNode, InstanceCounted<Type::ColorKernelNode> {
 public:
  static constexpr Type kType = Type::ColorKernelNode;
  static Ref<Node> append_to_tree(const Kernel&, ObjectArray, const LXRect& extent, RoiCallback, bool allow_reorder,
                                  KernelOutput = {});
  ColorKernelNode(const Kernel&, ObjectArray, const LXRect& extent, RoiCallback = nullptr, const KernelOutput& = {});

  Type type() const override { return kType; }
  LXRect roi_of_child(const LXRect&, int32_t i) const override;
  LXRect extent_unclamped() const override { return extentUnclamped_; }
  bool keeps_pixels(int32_t child) const override { return child_type_is_image(child); }
  bool keeps_values() const override;
  LXRect seamless() const override;
  bool alpha_one() const override;
  bool output_is_luma() const override;

 private:
  // Stored, as children may be shared on every level: computed on demand, it would take exponential time.
  const LXRect extentUnclamped_;
};

class WarpKernelNode final : public KernelNode, InstanceCounted<Type::WarpKernelNode> {
 public:
  static constexpr Type kType = Type::WarpKernelNode;
  WarpKernelNode(const Kernel& k, ObjectArray arguments, const LXRect& extent, RoiCallback roi)
      : KernelNode(k, std::move(arguments), extent, std::move(roi)) {}

  void set_roi_callback(RoiCallback c) { roi_ = std::move(c); }

  Type type() const override { return kType; }
  LXRect roi_of_child(const LXRect&, int32_t i) const override;
  void release_resources() override { roi_ = nullptr; }
  bool is_warp() const override { return true; }
  LXRect seamless() const override;
  bool clear_is_colorless() const override { return child(0) && child(0)->clear_is_colorless(); }
  bool may_be_extended_range() const override { return child(0) && child(0)->may_be_extended_range(); }
  bool alpha_one() const override { return endless_child() && endless_child()->alpha_one(); }
  bool output_is_rg() const override { return endless() && endless_child()->output_is_rg(); }
  bool output_is_r() const override { return endless() && endless_child()->output_is_r(); }
  bool output_is_luma() const override { return endless() && endless_child()->output_is_luma(); }
  int32_t output_depth() const override { return child(0) ? child(0)->output_depth() : 0; }

 private:
  // The input when it has no edge: the warp can't bring transparent pixels in.
  const Node* endless_child() const { return child(0) && LXRectIsInfinite(child(0)->extent()) ? child(0) : nullptr; }
  bool endless() const { return LXRectIsInfinite(extent_) && endless_child(); }
};

class GeneralKernelNode final : public ImageKernelNode, InstanceCounted<Type::GeneralKernelNode> {
 public:
  static constexpr Type kType = Type::GeneralKernelNode;
  struct Groups {  // the threadgroups of a compute kernel that chooses them itself; all 0 otherwise
    std::array<int32_t, 3> threadsPerGroup{}, threadgroupsPerGrid{};
    bool any() const { return all(threadsPerGroup) || all(threadgroupsPerGrid); }
    void print(FILE*) const;  // those that are chosen, each on a line
    static bool all(const std::array<int32_t, 3>& v) { return v[0] && v[1] && v[2]; }
  };
  // `imageExtents`: the extents that the image arguments have in the recipe.
  GeneralKernelNode(const Kernel&, ObjectArray, std::vector<LXRect> imageExtents, const LXRect& extent, RoiCallback,
                    const KernelOutput&);

  Groups groups;
  const std::vector<LXRect>& image_extents() const { return imageExtents_; }
  bool child_is_ArgumentTypeSampler(int32_t i) const;
  void set_roi_callback(RoiCallback c) { roi_ = std::move(c); }

  Type type() const override { return kType; }
  LXRect roi_of_child(const LXRect&, int32_t i) const override;
  void release_resources() override { roi_ = nullptr; }
  bool is_warp() const override { return kernel_->type() == Type::WarpKernel; }
  bool is_color_general() const override { return kernel_->num_sample_arguments() > 0; }
  bool alpha_one() const override;
  bool output_is_luma() const override;
  void add_args_to_hash(XXHashHelper&, uint64_t) const override;
  void add_to_kernel_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;

 private:
  const std::vector<LXRect> imageExtents_;
};

// Returns a node whose extent includes the rectangle. Layers outside the region of interest have no nodes, so a node
// can be smaller than its image.
Ref<Node> reaching_over(Ref<Node>, const LXRect&);

// The image of a blend (foreground or mask) that leaves the background unchanged where it is transparent; -1 if there
// is none.
int32_t image_over_background(const Kernel&);

// The arguments of a kernel's image or node: in brackets, or for a drawing each on a line, with the kernel's constants.
void print_kernel_arguments(FILE*, const Kernel&, std::span<const Ref<Object>>, const NodeText&,
                            bool namesInputs = true);

// A node's operation as a colour kernel over its child.
Ref<Node> color_kernel(const ColorKernel&, const NodeWithChild&, std::initializer_list<Ref<Vector>> values = {});

}  // namespace VL
