// Images that apply a kernel to images and values.
#pragma once
#include <array>

#include "graph/nodes/kernel-node.h"
#include "image/image.h"
#include "kernel/kernel.h"

namespace VL {

// What the creator of a kernel image knows of its pixels.
struct KnownPixels {
  PixelFormat format = kVLFormatNil;  // the format that the pixels must have; nil: that of the render
  bool alphaOne = false;
  float headroom = 0;    // 0 when unknown
  float leastAlpha = 0;  // anywhere within the extent
};

// A kernel with its arguments in the order of its parameters. Image arguments are the children; the region callback
// counts only them.
class KernelImage : public Image {
 public:
  const Kernel& kernel() const { return *kernel_; }
  int32_t child_count() const override { return static_cast<int32_t>(inputs_.size()); }
  Image* child(int32_t i) const override;
  // False for an image that the kernel reads as a plain texture.
  bool child_type_is_image(int32_t i) const;

  LXRect roi_of_child(const LXRect&, int32_t i) const override;
  bool reads_between_pixels(int32_t i) const override { return argument_type_of(i) == kArgument_sampler; }
  LXRect extent() const override { return drawn_; }
  LXRect extent_unclamped() const override { return drawn_; }
  PixelFormat output_format() const override { return format_; }
  LXColorSpace* colorspace() const override { return space_; }
  void add_args_to_hash(XXHashHelper&) const override;
  void add_delivery_to_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  KernelImage(const Kernel&, ObjectArray, const LXRect& extent, RoiCallback, const KnownPixels&);
  void end_colors_at(float headroom);  // limits the known brightness; ignored if the headroom is less than 1
  KernelArgumentType argument_type_of(int32_t input) const {
    return kernel_->argument_type(static_cast<int32_t>(inputs_[static_cast<size_t>(input)]));
  }
  bool like_first_child() const { return kernel_->preserves_colorspace() && child(0); }
  // The arguments of the node: for images their nodes, for colours their values in the working space.
  ObjectArray node_arguments(Context&, const ImageToNodeMap&, const RegionMap&) const;

  const Ref<const Kernel> kernel_;
  const ObjectArray arguments_;
  const std::vector<size_t> inputs_;  // arguments that are images
  const LXRect drawn_;                // the kernel's extent
  const RoiCallback roi_;
  const bool alphaOne_;
  const PixelFormat format_;
  LXColorSpace* const space_;
};

// Makes a kernel's node conform to its declared format and extent. Formats of one or two channels are opaque
// everywhere, and an application's kernel may return visible pixels outside its extent. Such nodes are cropped, unless
// only pixels within the extent are requested.
Ref<Node> as_promised(Ref<Node>, const Kernel&, PixelFormat, const LXRect& extent, const LXRect& asked);
// Whether the kernel runs only in GPU contexts and this is another one, which then refuses the render.
bool kernel_needs_other_context(const Kernel&, Context&);

class ColorKernelImage final : public KernelImage, InstanceCounted<Type::ColorKernelImage> {
 public:
  static constexpr Type kType = Type::ColorKernelImage;
  ColorKernelImage(const Kernel&, ObjectArray, const LXRect& extent, RoiCallback, const KnownPixels& = {});

  Type type() const override { return kType; }
  LXRect extent_unclamped() const override { return extentUnclamped_; }
  bool alpha_one() const override { return isOpaque_; }
  // Whether this composites a layer over a background, and the rectangle shows only the background, unchanged.
  bool shows_background_alone(const LXRect&) const;
  const Image* background() const { return child(1); }

 protected:
  Ref<Node> render_graph_core(Context&, const ImageToNodeMap&, const RegionMap&, int32_t useCount) const override;
  LeastAlpha least_alpha_by(const LXRect&) const override;

 private:
  // Stored, as children may be shared on every level: computed on demand, it would take exponential time.
  const LXRect extentUnclamped_;
  const float leastAlpha_;
  const bool isOpaque_;
};

class GeneralKernelImage final : public KernelImage, InstanceCounted<Type::GeneralKernelImage> {
 public:
  static constexpr Type kType = Type::GeneralKernelImage;
  GeneralKernelImage(const Kernel&, ObjectArray, const LXRect& extent, RoiCallback, const KnownPixels& = {},
                     const GeneralKernelNode::Groups& = {});

  Type type() const override { return kType; }
  bool alpha_one() const override { return alphaOne_; }
  void add_args_to_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  Ref<Node> render_graph_core(Context&, const ImageToNodeMap&, const RegionMap&, int32_t useCount) const override;
  bool restore_resources(Node&) const override;

 private:
  const GeneralKernelNode::Groups groups_;
};

// A warp kernel returns the position at which its child is sampled. Its arguments are values only.
class WarpKernelImage final : public ImageWithChild, InstanceCounted<Type::WarpKernelImage> {
 public:
  static constexpr Type kType = Type::WarpKernelImage;
  WarpKernelImage(Ref<Image> child, const Kernel&, ObjectArray, const LXRect& extent, RoiCallback);

  Type type() const override { return kType; }
  LXRect roi_of_child(const LXRect& r, int32_t i) const override { return roi_ && (i == 0 || i == 1) ? roi_(0, r) : r; }
  bool reads_between_pixels(int32_t) const override { return true; }
  LXRect extent() const override { return drawn_; }
  LXRect extent_unclamped() const override { return drawn_; }
  bool alpha_one() const override { return LXRectIsInfinite(ImageWithChild::extent()) && childAlphaOne_; }
  bool is_warp() const override { return true; }
  PixelFormat output_format() const override {
    return LXRectIsInfinite(ImageWithChild::extent()) ? childFormat_ : kVLFormatNil;
  }
  LXColorSpace* colorspace() const override { return childSpace_; }
  void add_args_to_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t useCount) const override;
  LeastAlpha least_alpha_by(const LXRect& r) const override { return Image::least_alpha_by(r); }
  bool restore_resources(Node&) const override;

 private:
  const Ref<const Kernel> kernel_;
  const ObjectArray arguments_;
  const LXRect drawn_;
  const RoiCallback roi_;
};

// Limits alpha to 1 and keeps the colours. The alpha of a sum of images can be larger.
Ref<Image> with_full_alpha_at_most(Ref<Image>);

}  // namespace VL
