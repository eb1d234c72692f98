/*
 * Converts images between colour spaces, or tags them with one. A null source or destination in
 * ColorMatchImage stands for the working space, which is known only once there is a context, so
 * append_node() fills it in. Conversions go through linear sRGB: to_linear(), or compressed() when
 * tone-mapping, leads there, and from_linear() leads on to the destination. A space with a gamma
 * and a matrix needs only a few simple nodes, while others need converter steps, which StepCache
 * can keep for later images. The constructors also work out how bright the result can be.
 */
#include "image/color-match-image.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <unordered_map>

#include "color/color-space.h"
#include "core/hash.h"
#include "core/log.h"
#include "core/print.h"
#include "device/context.h"
#include "graph/nodes/color-matrix-node.h"
#include "graph/nodes/converter.h"
#include "graph/nodes/curve-node.h"
#include "graph/nodes/premultiply-node.h"
#include "graph/nodes/srgb-node.h"

namespace VL {

static Ref<LXColorSpace> linear_srgb(bool extended) {
  return LXColorSpaceCreateWithName(extended ? kLXColorSpaceExtendedLinearSRGB : kLXColorSpaceLinearSRGB);
}

// A request to tone-map is dropped unless the source is HDR, so fromSpace() with `toSDR` is a
// plain conversion for an SDR source. The test reads the member because `from` has been moved out
// by then. toSpace() has no source, but it doesn't ask for tone mapping either, so the test isn't
// reached.
ColorMatchImage::ColorMatchImage(Ref<Image> child, Ref<LXColorSpace> from, Ref<LXColorSpace> to, bool tone,
                                 float headroom, Ref<LXColorSpace> range)
    : ImageWithChild(std::move(child)),
      source(std::move(from)),
      destination(std::move(to)),
      toneMap(tone && LXColorSpaceIsHDR(source)),
      targetHeadroom(headroom),
      gamut(std::move(range)) {
  // The factories name one side and leave the other to the working space. A conversion therefore
  // either enters the working space or leaves it, and the flag flips.
  followsWorkingSpace_ = !child_->follows_working_space();
  // This comes before the new headroom is set, because it passes the old one to set_light_of().
  follow_light();
  headroom_ = toneMap ? targetHeadroom : headroom_in((source ? source : destination).get(), headroom_);
  // add_args_to_hash() includes brightest_, which follow_light() sets, so the digests come last.
  make_digests();
}

// An image that was converted to a space with enough range and back is as bright as before. That also holds if the
// values in between aren't light, such as L*a*b*.
void ColorMatchImage::follow_light() {
  const LXColorSpace* space = (source ? source : destination).get();
  // A space with neither HDR nor extended range can't hold brighter values, so what was known
  // about them is dropped.
  if (!ColorSpace_is_HDR(space) && !LXColorSpaceUsesExtendedRange(const_cast<LXColorSpace*>(space))) brightLight_ = {};
  if (source && !brightLight_.space) set_light_of(source.get(), headroom_);
  if (!toneMap) return;
  // Keeps the peak of the input for compressed(), and at least 1: a peak of 0.8 becomes 1, and one
  // of 4 stays. The result is limited to the target headroom, so the old light no longer applies
  // to it.
  brightest_ = std::max(brightLight_.most, 1.0f);
  brightLight_ = {};
}

Ref<ColorMatchImage> ColorMatchImage::toSpace(Ref<Image> child, Ref<LXColorSpace> output) {
  return Ref<ColorMatchImage>::adopt(
      new ColorMatchImage(std::move(child), nullptr, std::move(output), false, 0, nullptr));
}
Ref<ColorMatchImage> ColorMatchImage::fromSpace(Ref<Image> child, Ref<LXColorSpace> space, bool toSDR) {
  return fromSpaceToHeadroom(std::move(child), std::move(space), toSDR ? 1 : 0);
}
// A headroom of 0 turns tone mapping off, and 1 maps to SDR. The linear sRGB gamut passed here
// matters only for tone mapping.
Ref<ColorMatchImage> ColorMatchImage::fromSpaceToHeadroom(Ref<Image> child, Ref<LXColorSpace> space, float headroom) {
  return Ref<ColorMatchImage>::adopt(
      new ColorMatchImage(std::move(child), std::move(space), nullptr, headroom != 0, headroom, linear_srgb(false)));
}
// Like a headroom of 1 in fromSpaceToHeadroom(), but with the linear gamut of the output as the
// limit for colours instead of sRGB.
Ref<ColorMatchImage> ColorMatchImage::fromSpaceForOutput(Ref<Image> child, Ref<LXColorSpace> space,
                                                         const LXColorSpace& output) {
  return Ref<ColorMatchImage>::adopt(
      new ColorMatchImage(std::move(child), std::move(space), nullptr, true, 1, ColorSpaceLinearGamut(output)));
}

LXColorSpace* ColorMatchImage::colorspace() const {
  // The copies are named spaces, which live for ever.
  return toneMap ? ColorSpaceCreateSDRCopy(source).get() : source ? source.get() : destination.get();
}

void ColorMatchImage::add_args_to_hash(XXHashHelper& hash) const {
  hash.add(source.get());
  hash.add(destination.get());
  hash.add(static_cast<uint32_t>(toneMap));
  hash.add(targetHeadroom);
  hash.add(brightest_);
  // Only tone mapping reads the gamut. Leaving it out otherwise lets equal conversions have equal
  // digests, whatever gamut they were given.
  if (toneMap) hash.add(gamut.get());
}

void ColorMatchImage::print_for_graph_core(FILE* f, const NodeText& how) const {
  const auto space = [](const Ref<LXColorSpace>& s) { return s ? description_cs(s.get(), true) : "workingspace"; };
  fprintf(f, "colormatch%c%s", how.compact ? ' ' : '\n', space(source));
  if (!toneMap) return fprintf(f, "_to_%s", space(destination));
  fprintf(f, "_tonemapped");
  // A headroom of 1 gives "_to_sdr" and 4 gives "_to4.00". Below 1 nothing is added.
  if (targetHeadroom == 1) fprintf(f, "_to_sdr");
  if (targetHeadroom > 1) fprintf(f, "_to%.2f", targetHeadroom);
}

namespace {

// Caches the conversions between linear sRGB and spaces that are more than a matrix and a gamma. Those of a profile
// with tables take 300 KB, and photos of many people have many profiles, so there is a limit.
class StepCache {
 public:
  static constexpr size_t kMostSpaces = 32;
  // Returns the steps for `space`, and calls `make` without the lock if there are none yet. The
  // key is made from the space alone, so `make` must not depend on anything else that may change,
  // and each direction needs a cache of its own.
  template <class Make>
  std::shared_ptr<const ConverterArray> get(const LXColorSpace& space, Make make) {
    XXHashHelper hash;
    hash.add(&space);
    const uint64_t key = hash.digest();
    {
      std::lock_guard guard(lock_);
      if (const auto found = steps_.find(key); found != steps_.end()) return found->second;
    }
    // Tables take a while. Two threads may make the same steps; the first ones stay.
    const auto made = std::make_shared<const ConverterArray>(make());
    std::lock_guard guard(lock_);
    // Drops everything instead of choosing an entry: if 32 spaces are cached, storing another
    // leaves just that one. Shared pointers keep arrays alive that a caller is still using.
    if (steps_.size() >= kMostSpaces) steps_.clear();
    return steps_.emplace(key, made).first->second;
  }

 private:
  std::mutex lock_;
  std::unordered_map<uint64_t, std::shared_ptr<const ConverterArray>> steps_;
};

// Callers return the node unconverted if this is false, so an unsupported space leads to a log
// entry and unchanged colours, not to a failed render.
bool can_convert(const LXColorSpace& space, const char* which) {
  if (ColorSpace_is_RGB_or_Gray(&space)) return true;
  vl_logger_render().log(BWLog::Error, "Could not support %s colorspace: %{public}s", which,
                         description_cs(&space, false));
  return false;
}

// Appends the nodes that convert one image.
struct Matcher {
  Context& context;
  const ImageIndex image;
  // Whether nodes may be reordered. If not, the texture can't take over the sRGB decoding either.
  const bool allow;

  // A curve must see colours without their alpha. With gamma 2, a colour of 0.5 at alpha 0.5 is
  // stored as 0.25; squaring that gives 0.0625, but the right result is 0.25 times 0.5, or 0.125.
  // So the alpha is divided out before the curve and multiplied in again after it.
  Ref<Node> curve(Ref<Node> node, double gamma, Curve curve) const {
    // A linear space needs no nodes at all, not even those for the alpha.
    if (gamma == 0 || gamma == kCurveLinear) return node;
    node = PremultiplyNode::append_to_tree(std::move(node), Alpha::Unpremultiply, allow);
    // A plain power: gamma 2.2 decodes with the exponent 2.2 and encodes with 1 / 2.2, about 0.45.
    // The sRGB curve isn't a pure power, so it has its own node, which is left out if the texture
    // decodes.
    if (gamma != kCurveSRGB)
      node = CurveNode::append_to_tree(std::move(node), {curve == Curve::Decode ? gamma : 1 / gamma, 1, 0, 0, 0, 0, 0},
                                       allow);
    else if (curve != Curve::Decode || !decodes_in_texture(*node))
      node = SRGBNode::append_to_tree(std::move(node), curve, allow);
    return PremultiplyNode::append_to_tree(std::move(node), Alpha::Premultiply, allow);
  }

  // Lets the texture unit decode sRGB when it reads the source, if no node in between depends on that. Returns whether
  // it does.
  bool decodes_in_texture(Node& node) const {
    const int32_t use = VL_INPUT_SRGB_TEXTURES();
    if (use == 0 || use == 2 || !allow) return false;
    TextureDescriptor* texture = nullptr;
    // Follows a chain of nodes with one child each down to the first texture. A node with several
    // inputs ends the search, since the flag of one texture can't decode the others, and so does a
    // node whose result would change if its input were decoded earlier.
    GraphObject::traverse_preorder_stoppable(&node, [&](Node* n, Node*, int32_t, int32_t) {
      if (texture) return true;
      texture = n->texture_bindable();
      return texture || n->child_count() != 1 || !n->is_rgb_invariant(3);
    });
    if (!texture || !context.supports_sRGB_texture_for_format(texture->format, Context::kSRGBReadWrite)) return false;
    // This changes the texture itself, so ask only if the sRGB node is then left out. curve()
    // tests for decoding first, so encoding never gets here.
    texture->srgb = true;
    return true;
  }

  // Appends a matrix for row vectors. A matrix with a single column gives all channels the same value.
  Ref<Node> matrix(Ref<Node> node, const CMatrix& m) const {
    ColorMatrix rows;
    // Swaps rows and columns, as ColorMatrix has a row for each output channel. The single column
    // (0.2, 0.7, 0.1) gives 0.2 r + 0.7 g + 0.1 b in all three channels.
    for (uint32_t i = 0; i < 3; i++)
      for (uint32_t j = 0; j < 3; j++) rows.rows[i][j] = m(j, m.columnCount() == 1 ? 0 : i);
    return ColorMatrixNode::append_to_tree(std::move(node), rows, allow);
  }

  Ref<Node> append(Ref<Node> node, const ConverterArray& steps) const {
    return AppendConverterArray(context, std::move(node), image, steps, ConverterDirection::Normal, allow);
  }

  // Tone-maps, and limits colours to the gamut of `match`.
  Ref<Node> compressed(Ref<Node> node, const ColorMatchImage& match, float brightest) const {
    const float scale = context.HLGOpticalScale();
    // Only the first conversion gets the headroom and the peak, so the tone mapping happens there,
    // on the way to `end`. The second leads from `end` to extended linear sRGB, where
    // from_linear() goes on.
    const Ref<LXColorSpace> linear = linear_srgb(true), end = VL_EXTENDED_PCS() ? match.gamut : linear;
    node = append(std::move(node),
                  createConverterArray(match.source.get(), end.get(), scale, match.targetHeadroom, brightest));
    return append(std::move(node), createConverterArray(end.get(), linear.get(), scale, 0));
  }

  Ref<Node> to_linear(Ref<Node> node, const LXColorSpace& from) const {
    double gamma;
    CMatrix m;
    // The curve is decoded before the matrix is applied, because mixing channels is only right in
    // linear light. from_linear() goes the opposite way, with the matrix first and the curve last.
    if (get_colorspace_gamma_and_matrix(&from, gamma, m)) {
      node = curve(std::move(node), gamma, Curve::Decode);
      // A gray source has its value in the red channel. This column copies it to all three.
      if (m.columnCount() == 1) return matrix(std::move(node), CMatrix(3, 1, {1, 0, 0}));
      // A matrix this close to identity would change nothing visible, so its node is spared.
      return m.isNearIdentity(0.0001) ? node : matrix(std::move(node), m);
    }
    if (!can_convert(from, "source")) return node;
    const float scale = context.HLGOpticalScale();
    const auto make = [&] { return createConverterArray(&from, linear_srgb(true).get(), scale, 0); };
    // The cache is never destroyed, so it stays usable while the program exits. from_linear() has
    // another one, because the key doesn't tell the direction.
    static auto& cache = *new StepCache;
    // The steps of HDR spaces depend on the scale, which isn't part of the key. They are cached
    // only for a scale of 2 and made anew for others; otherwise a context with the scale 1 could
    // get steps made for 2.
    const bool keeps = scale == 2 || !ColorSpace_is_HDR(&from);
    return append(std::move(node), keeps ? *cache.get(from, make) : make());
  }

  Ref<Node> from_linear(Ref<Node> node, const LXColorSpace& to) const {
    double gamma;
    CMatrix m;
    if (get_colorspace_gamma_and_matrix(&to, gamma, m)) {
      // A single column has no inverse. It already holds the weights that turn linear colours into
      // gray, so it is used as it is.
      if (m.columnCount() == 1)
        node = matrix(std::move(node), m);
      else if (!m.isNearIdentity(0.0001))
        node = matrix(std::move(node), m.inverse());
      return curve(std::move(node), gamma, Curve::Encode);
    }
    if (!can_convert(to, "destination")) return node;
    const float scale = context.HLGOpticalScale();
    const auto make = [&] { return createConverterArray(linear_srgb(VL_EXTENDED_PCS()).get(), &to, scale, 0); };
    static auto& cache = *new StepCache;
    // The same rule for caching as in to_linear(). An HDR destination also changes the direction
    // that the converter is told.
    const bool bright = ColorSpace_is_HDR(&to), keeps = scale == 2 || !bright;
    return AppendConverterArray(context, std::move(node), image, keeps ? *cache.get(to, make) : make(),
                                bright ? ConverterDirection::ToHDR : ConverterDirection::Normal, allow);
  }
};

}  // namespace

Ref<Node> ColorMatchImage::append_node(Ref<Node> child, Context& context, const RegionMap&, int32_t) const {
  const Ref<LXColorSpace> working = context.workingColorSpace();
  const LXColorSpace *from = (source ? source : working).get(), *to = (destination ? destination : working).get();
  // Without a working space there is nothing to convert to or from, so the child passes unchanged.
  // Equal spaces need no nodes either, except for tone mapping, which changes the brightness even
  // within one space.
  if (!from || !to || (from == to && !toneMap)) return child;
  const Matcher match{context, index(), render_graph_allow_reorder()};
  Ref<Node> linear =
      toneMap ? match.compressed(std::move(child), *this, brightest_) : match.to_linear(std::move(child), *from);
  return match.from_linear(std::move(linear), *to);
}

TagColorSpaceImage::TagColorSpaceImage(Ref<Image> child, Ref<LXColorSpace> space)
    : ImageWithChild(std::move(child)), space_(std::move(space)) {
  // Values without a space, such as L*a*b*, keep the peak of their colours, for when they are converted back.
  if (space_) set_light_of(space_.get(), headroom_);
  // Replaces the child's headroom only after set_light_of() has used it. A null space leaves the
  // light as it was.
  headroom_ = headroom_in(space_.get(), headroom_);
  make_digests();
}

void TagColorSpaceImage::add_args_to_hash(XXHashHelper& hash) const { hash.add(space_.get()); }
void TagColorSpaceImage::print_for_graph_core(FILE* f, const NodeText& how) const {
  fprintf(f, "tagcolorspace%c%s", how.compact ? ' ' : '\n', description_cs(space_.get(), true));
}

}  // namespace VL
