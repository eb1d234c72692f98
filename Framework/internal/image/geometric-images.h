// Images that change where pixels are, or which of them exist, and compute no colours.
#pragma once
#include <algorithm>

#include "core/geometry.h"
#include "image/value-image.h"

namespace VL {

// Resampling transforms in a chain are multiplied at rendering: two scalings by 0.5 become one by
// 0.25, read from the image below both. Extents are computed once, at construction.
class AffineImage final : public ImageWithChild, InstanceCounted<Type::AffineImage> {
 public:
  static constexpr Type kType = Type::AffineImage;
  // How the image is downsampled. `Context` uses the context's setting; `Pixels` reads single positions without
  // averaging.
  enum class Quality : char { Context = 0, High = 'y', Low = 'n', Pixels = 'p' };
  AffineImage(Ref<Image> child, const Affine&, Quality = Quality::Context);
  static Ref<Image> append_and_unref(Ref<Image> image, const Affine& m, Quality q = Quality::Context) {
    return make<AffineImage>(std::move(image), m, q);
  }
  Quality quality() const { return quality_; }
  // The context decides only for `Context`; `Low` and `Pixels` give false.
  bool is_high_quality(const Context&) const;
  const Affine& transform() const { return transform_; }

  Type type() const override { return kType; }
  // Exact for whole-pixel moves, otherwise wider. At scale 0.5, output 0 to 10 grows to -1.31 to
  // 11.31 and maps back to -2.62 to 22.62, before the child's edge limits it.
  LXRect roi_of_child(const LXRect&, int32_t) const override;
  LXRect extent() const override { return extent_; }
  LXRect extent_unclamped() const override;
  // A finite opaque image stays opaque only if its sides still fall on whole pixels; otherwise its
  // rim is partly covered.
  bool alpha_one() const override;
  bool is_warp() const override { return true; }
  PixelFormat output_format() const override;
  LXColorSpace* colorspace() const override { return childSpace_; }
  void add_args_to_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  Ref<Node> render_graph_core(Context&, const ImageToNodeMap&, const RegionMap&, int32_t useCount) const override;
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;
  LeastAlpha least_alpha_by(const LXRect& r) const override {
    return {0, 1, child_.get(), transform_.inverse().applyToRect(r)};
  }

 private:
  static const AffineImage* as_resampling(const Image&);
  bool keeps_pixels() const { return transform_.isOrientationWithIntegralTranslation(); }
  // The node must belong to the given image, which lies further down than the child when
  // transforms were joined.
  Ref<Node> transformed(Ref<Node>, const Image&, const Affine&, Context&, const RegionMap&) const;

  // Declared first because the fields below are initialised from it. It can differ from the
  // argument: a shift by 3.0000001 is stored as 3.
  const Affine transform_;
  const bool resamples_;  // whether this transform or one below it resamples
  const LXRect childEdge_, extent_;
  const Quality quality_;
};

class CropImage final : public SameColorsImage<Type::CropImage, LXRect> {
 public:
  CropImage(Ref<Image> child, const LXRect&);

  LXRect roi_of_child(const LXRect& r, int32_t) const override { return LXRectIntersection(r, value_); }
  LXRect extent() const override;
  LXRect extent_unclamped() const override { return extent(); }
  // Needs an opaque child that fills the rectangle, and sides on whole pixels.
  bool alpha_one() const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  LeastAlpha least_alpha_by(const LXRect& r) const override {
    return reaches_over(value_, r) ? SameColorsImage::least_alpha_by(r) : LeastAlpha();
  }
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;
};

// Clamp-to-edge: repeats the edge pixels of the rectangle to infinity.
class ClampImage final : public SameColorsImage<Type::ClampImage, LXRect> {
 public:
  ClampImage(Ref<Image> child, const LXRect& rect) : ClampImage(std::move(child), rect, rect) {}
  ClampImage(Ref<Image> child, const LXRect& rect, const LXRect& picture);

  // Intersecting, as a crop does, would be wrong here: a region outside the rectangle still needs
  // the edge pixels repeated there.
  LXRect roi_of_child(const LXRect&, int32_t) const override;
  LXRect extent() const override { return LXRectInfinite; }
  LXRect extent_unclamped() const override { return value_; }
  bool alpha_one() const override { return inside() && childAlphaOne_; }
  bool is_warp() const override { return true; }
  PixelFormat output_format() const override { return inside() ? childFormat_ : kVLFormatNil; }
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  // Pixels outside the rectangle are copies of those in it, so its least alpha holds for any
  // region.
  LeastAlpha least_alpha_by(const LXRect&) const override { return SameColorsImage::least_alpha_by(value_); }
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;

 private:
  // If the rectangle reached beyond the child, transparent pixels would be repeated, and neither
  // opacity nor the child's format could be kept.
  bool inside() const { return LXRectContainsRect(ImageWithChild::extent(), value_); }
};

// Clamps colours to the range of premultiplied pixels, 0 to alpha.
class ClampToAlphaImage final : public ImageWithChild, InstanceCounted<Type::ClampToAlphaImage> {
 public:
  static constexpr Type kType = Type::ClampToAlphaImage;
  explicit ClampToAlphaImage(Ref<Image> child) : ImageWithChild(std::move(child)) {
    // Alpha is at most 1, so colours limited to it are too: a bound of 2.5 drops to 1, and 0.8
    // stays.
    brightLight_.most = std::min(brightLight_.most, 1.0f);
    headroom_ = 1;
    make_digests();
  }

  Type type() const override { return kType; }
  PixelFormat output_format() const override { return childFormat_; }
  LXColorSpace* colorspace() const override { return childSpace_; }
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;
};

}  // namespace VL
