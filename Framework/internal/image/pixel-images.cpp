/*
 * Changes each pixel by a matrix, a curve, a change of premultiplication or a swizzle.
 * Constructors carry the known brightness through the same rule as the pixels, so that images
 * above can rely on it, and append_node later builds the nodes. Curves apply to unpremultiplied
 * colours and are therefore wrapped in a pair of premultiply nodes. with_codes_for and
 * format_for_codes_of belong together: the first assumes that pixels were read in the format that
 * the second returns.
 */
#include "image/pixel-images.h"

#include <algorithm>
#include <cmath>

#include "color/color-conversion.h"
#include "color/matrix.h"
#include "core/print.h"
#include "graph/nodes/color-matrix-node.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/curve-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/premultiply-node.h"
#include "graph/nodes/srgb-node.h"
#include "graph/nodes/swizzle-node.h"
#include "image/marker-images.h"

namespace VL {

// Appends nodes that need unpremultiplied colours.
template <class Append>
static Ref<Node> unpremultiplied(Ref<Node> child, bool allow, Append append) {
  // A curve isn't linear, so it must not see colours scaled by alpha. With gamma 2, a
  // premultiplied 0.25 at alpha 0.5 is the colour 0.5, which becomes 0.25 and is stored as 0.125;
  // applied directly, the power would give 0.0625.
  Ref<Node> colours = PremultiplyNode::append_to_tree(std::move(child), Alpha::Unpremultiply, allow);
  return PremultiplyNode::append_to_tree(append(std::move(colours)), Alpha::Premultiply, allow);
}

// The greatest value that the matrix makes of a gray, or of black.
static float brightest_of(const ColorMatrix& m, float gray) {
  double most = 0;
  for (size_t i = 0; i < 3; ++i) {
    const ColorMatrix::Row& row = m.rows[i];
    // Alpha counts as 1, so row[3] is added in full. The inner maximum covers black, which an
    // inverting matrix makes brightest: with -1 for red and 1 for alpha, gray 1 gives 0 but black
    // gives 1.
    most = std::max(most, std::max((row[0] + row[1] + row[2]) * gray, 0.0) + row[3] + m.bias[i]);
  }
  return static_cast<float>(most);
}

ColorMatrixImage::ColorMatrixImage(Ref<Image> child, const ColorMatrix& m) : ValueImage(std::move(child), m, false) {
  // Must come before the headroom is computed, which reads the new value when a space is set.
  brightLight_.most = brightest_of(m, brightLight_.most);
  // For HDR content the peak is tracked, so that brightening undoes earlier dimming.
  const float most = brightLight_.space ? brightLight_.most : brightest_of(m, headroom_);
  // Below 1 the headroom is unknown and becomes 0; otherwise it never drops below 1. Take a
  // headroom and a tracked peak of 4, scaled by 0.125 and then by 8: the peak goes to 0.5 and back
  // to 4, and so the headroom goes to 1 and back to 4. Untracked, it would go from 1 to 8.
  headroom_ = headroom_ < 1 ? 0 : std::max(most, 1.0f);
}

LXRect ColorMatrixImage::extent_unclamped() const {
  return value_.shows_around(ImageWithChild::extent()) ? LXRectInfinite : ImageWithChild::extent_unclamped();
}

Image::LeastAlpha ColorMatrixImage::least_alpha_by(const LXRect& rect) const {
  const auto& [r, g, b, a] = value_.rows[3];
  // When alpha depends on nothing but the child's alpha, the least alpha is the child's in the
  // same rectangle times `a`. Colour terms or a bias rule out this shortcut.
  const bool fades = !r && !g && !b && !value_.bias[3];
  return fades ? LeastAlpha{0, static_cast<float>(a), child_.get(), rect} : Image::least_alpha_by(rect);
}

void ColorMatrixImage::print_for_graph_core(FILE* f, const NodeText& how) const {
  fprintf(f, "color_matrix");
  const auto row = [&](const char* name, const ColorMatrix::Row& r) {
    fprintf(f, "%c%s=(%g %g %g %g)", how.compact ? ' ' : '\n', name, r[0], r[1], r[2], r[3]);
  };
  static constexpr const char* names[] = {"r", "g", "b", "a"};
  for (size_t i = 0; i < 4; ++i) row(names[i], value_.rows[i]);
  if (value_.is_biased()) row("bias", value_.bias);
}

Ref<Node> ColorMatrixImage::append_node(Ref<Node> child, Context&, const RegionMap&, int32_t) const {
  return ColorMatrixNode::append_to_tree(std::move(child), value_, render_graph_allow_reorder());
}

GammaImage::GammaImage(Ref<Image> child, double gamma) : ValueImage(std::move(child), gamma, false) {
  map_light([=](double v) { return static_cast<float>(std::pow(v, gamma)); });
}
void GammaImage::print_for_graph_core(FILE* f, const NodeText&) const { fprintf(f, "gamma %g", value_); }

Ref<Node> GammaImage::append_node(Ref<Node> child, Context&, const RegionMap&, int32_t) const {
  const bool allow = render_graph_allow_reorder();
  return unpremultiplied(std::move(child), allow, [&](Ref<Node> colours) {
    return GammaNode::append_to_tree(std::move(colours), value_, allow);
  });
}

PremultiplyImage::PremultiplyImage(Ref<Image> child, Alpha a) : SameColorsImage(std::move(child), a, false) {}
void PremultiplyImage::print_for_graph_core(FILE* f, const NodeText&) const {
  fprintf(f, "%spremultiply", value_ == Alpha::Unpremultiply ? "un" : "");
}
Ref<Node> PremultiplyImage::append_node(Ref<Node> child, Context&, const RegionMap&, int32_t) const {
  return PremultiplyNode::append_to_tree(std::move(child), value_, render_graph_allow_reorder());
}

// Applies the sRGB curve. White stays exactly 1.
static float on_curve(float v, Curve curve) {
  // The formulas below work in rounded floats and might miss 1 slightly.
  if (v == 1) return 1;
  switch (curve) {
    case Curve::None: return v;
    // Small and negative values take the linear part, so pow never gets a negative base.
    case Curve::Encode: return v < 0.0031308f ? 12.92f * v : 1.055f * std::pow(v, 0.41666667f) - 0.055f;
    case Curve::Decode: return v < 0.04045f ? v / 12.92f : std::pow(0.9478672743f * v + 0.0521327f, 2.4f);
  }
  return 0;
}

SRGBImage::SRGBImage(Ref<Image> child, Curve c) : ValueImage(std::move(child), c, false) {
  map_light([=](float v) { return on_curve(v, c); });
}
void SRGBImage::print_for_graph_core(FILE* f, const NodeText&) const {
  fprintf(f, "%s", SRGBNode::name_for_curve(value_));
}

Ref<Node> SRGBImage::append_node(Ref<Node> child, Context&, const RegionMap&, int32_t) const {
  const bool allow = render_graph_allow_reorder();
  return unpremultiplied(std::move(child), allow, [&](Ref<Node> colours) {
    return SRGBNode::append_to_tree(std::move(colours), value_, allow);
  });
}

Ref<Image> with_codes_for(const Ref<LXColorSpace>& space, Ref<Image> image, Curve curve, PixelFormat f) {
  if (!space || (f != kVLFormatRGB10WideGamut && f != kVLFormatARGB10WideGamut)) return image;
  double gamma = 0;
  CMatrix matrix;
  // If the gamma can't be determined, the space counts as one with encoded values.
  const bool is_light = get_colorspace_gamma_and_matrix(space.get(), gamma, matrix) && gamma == kCurveLinear;
  const bool is_read = curve == Curve::Encode;
  // Here the pixels were read through format_for_codes_of and are still stored codes. A linear
  // space needs them decoded; for another space they are already its values.
  if (f == kVLFormatRGB10WideGamut && is_read)
    return is_light ? make<SRGBImage>(std::move(image), Curve::Decode) : image;
  // Formats with alpha can't be read without their curve. The intermediate holds decoded pixels, so that interpolation
  // doesn't mix encoded ones.
  if (is_read) image = make<NoopImage>(std::move(image), Trilean::Unknown, false);
  // A linear space matches what the format itself decodes and encodes. For others the opposite
  // curve cancels the format's own: encoding after a read brings the codes back, and decoding
  // before a write lets the format restore them.
  return is_light ? image : make<SRGBImage>(std::move(image), curve);
}

// The test for a space must agree with the one in with_codes_for: without a space nothing there
// would decode the codes, so the format keeps its own curve.
PixelFormat format_for_codes_of(const Ref<LXColorSpace>& space, PixelFormat f) {
  return space && f == kVLFormatRGB10WideGamut ? kVLFormatRGB10WideLinear : f;
}

SwizzleImage::SwizzleImage(Ref<Image> child, SwizzleType t) : ValueImage(std::move(child), t, true) {}

// The swizzle decides if it sets alpha itself; only when it leaves the question open does the
// child's alpha count.
bool SwizzleImage::alpha_one() const {
  const Trilean own = swizzle_alpha_one(value_);
  return own == Trilean::Unknown ? childAlphaOne_ : own == Trilean::Yes;
}
bool SwizzleImage::isSimple() const { return swizzle_is_simple(value_); }

void SwizzleImage::print_for_graph_core(FILE* f, const NodeText&) const { fprintf(f, "%s", SwizzlerName(value_)); }
Ref<Node> SwizzleImage::append_node(Ref<Node> child, Context&, const RegionMap& regions, int32_t) const {
  // The swizzle may make transparent pixels visible, everywhere within the extent and nowhere else.
  const LXRect asked = union_roi(regions), shown = LXRectIntegral(extent());
  // Only the requested part counts: a clamp above requests just the pixels that it repeats.
  const LXRect over = LXRectIsInfinite(shown) ? shown : LXRectIntersection(asked, extent());
  Ref<Node> node =
      SwizzleNode::append_to_tree(reaching_over(std::move(child), over), value_, render_graph_allow_reorder());
  // The swizzle to rgb1 makes pixels outside the extent opaque too. For an extent from 0 to 100
  // and a request from -10 to 110, the crop removes a border 10 wide. Requests within the extent
  // need no crop.
  const bool spills = value_ == kSwizzle_rgb1 && !LXRectContainsRect(shown, asked);
  return spills ? CropNode::append_to_tree(std::move(node), shown, true) : node;
}

}  // namespace VL
