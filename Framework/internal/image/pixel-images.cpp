#include "image/pixel-images.h"

#include <algorithm>
#include <cmath>

#include "core/hash.h"
#include "core/print.h"
#include "graph/color-matrix-node.h"
#include "graph/curve-node.h"
#include "graph/premultiply-node.h"
#include "graph/srgb-node.h"
#include "graph/swizzle-node.h"

namespace VL {

// Does its work between unpremultiplying and premultiplying.
template <class Append>
static Ref<Node> unpremultiplied(Ref<Node> child, bool allow, Append append) {
  Ref<Node> colours = PremultiplyNode::append_to_tree(std::move(child), -1, allow);
  return PremultiplyNode::append_to_tree(append(std::move(colours)), 1, allow);
}

ColorMatrixImage::ColorMatrixImage(Ref<Image> child, const ColorMatrix& m)
    : ImageWithChild(std::move(child)), matrix_(m) {
  sourcePassthrough_ = false;
  make_digests();
}

float ColorMatrixImage::headroom() const {
  const float h = child_->headroom();
  if (h < 1) return 0;
  double brightest = 1;
  for (size_t i = 0; i < 3; ++i) {
    const ColorMatrix::Row& row = matrix_.rows[i];
    const double black = row[3] + matrix_.bias[i];
    brightest = std::fmax(brightest, std::fmax(black, (row[0] + row[1] + row[2]) * h + black));
  }
  return static_cast<float>(brightest);
}

void ColorMatrixImage::add_args_to_hash(XXHashHelper& hash) const { hash.add(matrix_); }

void ColorMatrixImage::print_for_graph_core(FILE* f) const {
  fprintf(f, "color_matrix");
  const auto row = [&](const char* name, const ColorMatrix::Row& r) {
    fprintf(f, " %s=(%g %g %g %g)", name, r[0], r[1], r[2], r[3]);
  };
  static constexpr const char* names[] = {"r", "g", "b", "a"};
  for (size_t i = 0; i < 4; ++i) row(names[i], matrix_.rows[i]);
  if (matrix_.is_biased()) row("bias", matrix_.bias);
}

Ref<Node> ColorMatrixImage::append_node(Ref<Node> child, Context&, const RegionMap&, int32_t) const {
  return ColorMatrixNode::append_to_tree(std::move(child), matrix_, render_graph_allow_reorder());
}

GammaImage::GammaImage(Ref<Image> child, double gamma) : ImageWithChild(std::move(child)), gamma_(gamma) {
  sourcePassthrough_ = false;
  make_digests();
}

float GammaImage::headroom() const {
  const float h = child_->headroom();
  return h < 1 ? 0 : static_cast<float>(std::pow(static_cast<double>(h), gamma_));
}
void GammaImage::add_args_to_hash(XXHashHelper& hash) const { hash.add(gamma_); }
void GammaImage::print_for_graph_core(FILE* f) const { fprintf(f, "gamma %g", gamma_); }

Ref<Node> GammaImage::append_node(Ref<Node> child, Context&, const RegionMap&, int32_t) const {
  const bool allow = render_graph_allow_reorder();
  return unpremultiplied(std::move(child), allow, [&](Ref<Node> colours) {
    return GammaNode::append_to_tree(std::move(colours), gamma_, allow);
  });
}

PremultiplyImage::PremultiplyImage(Ref<Image> child, int32_t direction)
    : ImageWithChild(std::move(child)), direction_(direction) {
  sourcePassthrough_ = false;
  make_digests();
}
void PremultiplyImage::add_args_to_hash(XXHashHelper& hash) const { hash.add(direction_); }
void PremultiplyImage::print_for_graph_core(FILE* f) const {
  fprintf(f, "%spremultiply", direction_ == -1 ? "un" : "");
}
Ref<Node> PremultiplyImage::append_node(Ref<Node> child, Context&, const RegionMap&, int32_t) const {
  return PremultiplyNode::append_to_tree(std::move(child), direction_, render_graph_allow_reorder());
}

SRGBImage::SRGBImage(Ref<Image> child, int32_t direction) : ImageWithChild(std::move(child)), direction_(direction) {
  sourcePassthrough_ = false;
  make_digests();
}

float SRGBImage::headroom() const {
  const float h = child_->headroom();
  if (h < 1) return 0;
  // Above 1 both curves are in their power segments.
  switch (direction_) {
    case 0: return h;
    case 1: return 1.055f * std::pow(h, 0.41666667f) - 0.055f;
    case -1: return std::pow(0.9478672743f * h + 0.0521327f, 2.4f);
    default: return 0;
  }
}
void SRGBImage::add_args_to_hash(XXHashHelper& hash) const { hash.add(direction_); }
void SRGBImage::print_for_graph_core(FILE* f) const { fprintf(f, "%s", SRGBNode::name_for_direction(direction_)); }

Ref<Node> SRGBImage::append_node(Ref<Node> child, Context&, const RegionMap&, int32_t) const {
  const bool allow = render_graph_allow_reorder();
  return unpremultiplied(std::move(child), allow, [&](Ref<Node> colours) {
    return SRGBNode::append_to_tree(std::move(colours), direction_, allow);
  });
}

SwizzleImage::SwizzleImage(Ref<Image> child, SwizzleType t) : ImageWithChild(std::move(child)), swizzle_(t) {
  make_digests();
}

bool SwizzleImage::alpha_one() const {
  const Trilean own = swizzle_alpha_one(swizzle_);
  return own == Trilean::Unknown ? child_->alpha_one() : own == Trilean::Yes;
}
void SwizzleImage::add_args_to_hash(XXHashHelper& hash) const { hash.add(swizzle_); }
void SwizzleImage::print_for_graph_core(FILE* f) const { fprintf(f, "%s", SwizzlerName(swizzle_)); }
Ref<Node> SwizzleImage::append_node(Ref<Node> child, Context&, const RegionMap&, int32_t) const {
  return SwizzleNode::append_to_tree(std::move(child), swizzle_, render_graph_allow_reorder(), false);
}

}  // namespace VL
