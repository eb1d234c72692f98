// Images that change each pixel by a fixed rule.
#pragma once
#include "core/modes.h"
#include "graph/nodes/color-matrix.h"
#include "image/value-image.h"

namespace VL {

class ColorMatrixImage final : public ValueImage<Type::ColorMatrixImage, ColorMatrix> {
 public:
  ColorMatrixImage(Ref<Image> child, const ColorMatrix&);
  static bool is_identity(const ColorMatrix& m) { return m.is_identity(); }

  LXRect extent() const override { return value_.is_alpha_biased() ? LXRectInfinite : ImageWithChild::extent(); }
  LXRect extent_unclamped() const override;
  bool alpha_one() const override { return value_.is_alpha_one() || (value_.is_alpha_preserving() && childAlphaOne_); }
  void print_for_graph_core(FILE*) const override;
  void print_for_graphviz(FILE*, const NodeText&) const override;

 protected:
  LeastAlpha least_alpha_by(const LXRect&) const override;
  bool is_empty_if_regions_of_children_are_empty() const override { return value_.is_alpha_preserving(); }
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;
};

// A power of the colours, whatever the alpha.
class GammaImage final : public ValueImage<Type::GammaImage, double> {
 public:
  GammaImage(Ref<Image> child, double gamma);

  void print_for_graph_core(FILE*) const override;

 protected:
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;
};

class PremultiplyImage final : public SameColorsImage<Type::PremultiplyImage, Alpha> {
 public:
  PremultiplyImage(Ref<Image> child, Alpha);
  Alpha alpha() const { return value_; }

  void print_for_graph_core(FILE*) const override;

 protected:
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;
};

class SRGBImage final : public ValueImage<Type::SRGBImage, Curve> {
 public:
  SRGBImage(Ref<Image> child, Curve);

  void print_for_graph_core(FILE*) const override;

 protected:
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;
};

// Formats of wide gamut are read as light and written from it, by the curve of sRGB. Where a space has a curve of its
// own, this makes codes again of what was read, and of codes that are to be written the light that leads to them.
Ref<Image> with_codes_for(const Ref<LXColorSpace>&, Ref<Image>, Curve, PixelFormat);
// Their curve is undone only after neighbours are mixed. Without alpha, this format reads the codes as they are, and
// the space makes light of them before.
PixelFormat format_for_codes_of(const Ref<LXColorSpace>&, PixelFormat);

class SwizzleImage final : public ValueImage<Type::SwizzleImage, SwizzleType> {
 public:
  SwizzleImage(Ref<Image> child, SwizzleType);
  bool isSimple() const;

  bool alpha_one() const override;
  LXColorSpace* colorspace() const override { return childSpace_; }
  void print_for_graph_core(FILE*) const override;

 protected:
  LeastAlpha least_alpha_by(const LXRect& r) const override { return Image::least_alpha_by(r); }
  bool is_empty_if_regions_of_children_are_empty() const override { return alpha_one(); }
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;
};

}  // namespace VL
