// One colour everywhere; without a colour, the empty image.
#pragma once
#include "image/image.h"
#include "values/color.h"

class LXColor;

namespace VL {

class FillImage final : public Image, InstanceCounted<Type::FillImage> {
 public:
  static constexpr Type kType = Type::FillImage;
  FillImage();
  explicit FillImage(const Ref<LXColor>&);
  FillImage(float r, float g, float b, float a);  // empty when all are 0

  // Null for the empty image, so test it before use.
  const Color* color() const { return color_.get(); }

  Type type() const override { return kType; }
  int32_t child_count() const override { return 0; }
  Image* child(int32_t) const override { return nullptr; }
  // The null rectangle makes the empty image cover nothing, while transparent black as a colour
  // object would still cover everything.
  LXRect extent() const override { return color_ ? LXRectInfinite : LXRectNull; }
  LXRect extent_unclamped() const override { return {0, 0, 1, 1}; }  // like a pixel with clamp-to-edge
  bool alpha_one() const override { return color_ && color_->a == 1; }
  // No space of its own: the colour is only resolved against the working space at rendering.
  LXColorSpace* colorspace() const override { return nullptr; }
  void add_args_to_hash(XXHashHelper&) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;

 protected:
  Ref<Node> render_graph_core(Context&, const ImageToNodeMap&, const RegionMap&, int32_t) const override;
  // The region is irrelevant because all pixels are alike.
  LeastAlpha least_alpha_by(const LXRect&) const override { return {color_ ? color_->a : 0}; }

 private:
  // The public constructors end here, and it accepts null.
  explicit FillImage(Ref<Color>);

  const Ref<Color> color_;
};

}  // namespace VL
