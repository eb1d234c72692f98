// Images that change each pixel by a fixed rule.
#pragma once
#include "graph/color-matrix.h"
#include "image/image.h"

namespace VL {

class ColorMatrixImage final : public ImageWithChild, InstanceCounted<Type::ColorMatrixImage> {
 public:
  static constexpr Type kType = Type::ColorMatrixImage;
  ColorMatrixImage(Ref<Image> child, const ColorMatrix&);
  static bool is_identity(const ColorMatrix& m) { return m.is_identity(); }

  Type type() const override { return kType; }
  LXRect extent() const override { return matrix_.is_alpha_biased() ? LXRectInfinite : child_->extent(); }
  bool alpha_one() const override {
    return matrix_.is_alpha_one() || (matrix_.is_alpha_preserving() && child_->alpha_one());
  }
  float headroom() const override;
  void add_args_to_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*) const override;

 protected:
  bool is_empty_if_regions_of_children_are_empty() const override { return matrix_.is_alpha_preserving(); }
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;

 private:
  const ColorMatrix matrix_;
};

// A power of the colours, whatever the alpha.
class GammaImage final : public ImageWithChild, InstanceCounted<Type::GammaImage> {
 public:
  static constexpr Type kType = Type::GammaImage;
  GammaImage(Ref<Image> child, double gamma);

  Type type() const override { return kType; }
  float headroom() const override;
  void add_args_to_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*) const override;

 protected:
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;

 private:
  const double gamma_;
};

class PremultiplyImage final : public ImageWithChild, InstanceCounted<Type::PremultiplyImage> {
 public:
  static constexpr Type kType = Type::PremultiplyImage;
  PremultiplyImage(Ref<Image> child, int32_t direction);  // 1 premultiplies, -1 unpremultiplies

  Type type() const override { return kType; }
  float headroom() const override { return child_->headroom(); }
  LXColorSpace* colorspace() const override { return child_->colorspace(); }
  void add_args_to_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*) const override;

 protected:
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;

 private:
  const int32_t direction_;
};

class SRGBImage final : public ImageWithChild, InstanceCounted<Type::SRGBImage> {
 public:
  static constexpr Type kType = Type::SRGBImage;
  SRGBImage(Ref<Image> child, int32_t direction);  // 1 encodes linear values, -1 decodes, 0 neither

  Type type() const override { return kType; }
  float headroom() const override;
  void add_args_to_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*) const override;

 protected:
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;

 private:
  const int32_t direction_;
};

class SwizzleImage final : public ImageWithChild, InstanceCounted<Type::SwizzleImage> {
 public:
  static constexpr Type kType = Type::SwizzleImage;
  SwizzleImage(Ref<Image> child, SwizzleType);

  Type type() const override { return kType; }
  bool alpha_one() const override;
  LXColorSpace* colorspace() const override { return child_->colorspace(); }
  void add_args_to_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*) const override;

 protected:
  bool is_empty_if_regions_of_children_are_empty() const override { return alpha_one(); }
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;

 private:
  const SwizzleType swizzle_;
};

}  // namespace VL
