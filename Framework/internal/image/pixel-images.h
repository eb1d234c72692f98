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
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  LeastAlpha least_alpha_by(const LXRect&) const override;
  bool is_empty_if_regions_of_children_are_empty() const override { return value_.is_alpha_preserving(); }
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;
};

// Raises unpremultiplied colours to a power.
class GammaImage final : public ValueImage<Type::GammaImage, double> {
 public:
  GammaImage(Ref<Image> child, double gamma);

  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;
};

class PremultiplyImage final : public SameColorsImage<Type::PremultiplyImage, Alpha> {
 public:
  PremultiplyImage(Ref<Image> child, Alpha);
  Alpha alpha() const { return value_; }

  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;
};

class SRGBImage final : public ValueImage<Type::SRGBImage, Curve> {
 public:
  SRGBImage(Ref<Image> child, Curve);

  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;
};

// The 10-bit wide-gamut formats apply the sRGB curve themselves when they are read and written. If the image's colour
// space has another curve, this undoes it: with `Curve::Encode` after reading, with `Curve::Decode` before writing.
// Images in other formats are returned as they are.
Ref<Image> with_codes_for(const Ref<LXColorSpace>&, Ref<Image>, Curve, PixelFormat);
// The format in which to read pixels of the 10-bit wide-gamut formats. Without alpha, the stored values can be read as
// they are, so that the colour space decodes them before neighbours are interpolated.
PixelFormat format_for_codes_of(const Ref<LXColorSpace>&, PixelFormat);

class SwizzleImage final : public ValueImage<Type::SwizzleImage, SwizzleType> {
 public:
  SwizzleImage(Ref<Image> child, SwizzleType);
  bool isSimple() const;

  bool alpha_one() const override;
  LXColorSpace* colorspace() const override { return childSpace_; }
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  LeastAlpha least_alpha_by(const LXRect& r) const override { return Image::least_alpha_by(r); }
  bool is_empty_if_regions_of_children_are_empty() const override { return alpha_one(); }
  Ref<Node> append_node(Ref<Node>, Context&, const RegionMap&, int32_t) const override;
};

}  // namespace VL
