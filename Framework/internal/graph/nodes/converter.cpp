/*
 * Turns the steps of a colour conversion into nodes on top of a given tree. AppendConverterArray
 * hands the steps in order to an Appender, whose top_ is the tree so far and is replaced by the
 * result of each append. Curves and table transforms work on unpremultiplied colours, so each of
 * these steps is enclosed in a pair of alpha conversions, while a matrix is appended directly. For
 * a curve shared by the channels, dedicated nodes and formulas are tried before tables and special
 * kernels.
 */
#include "graph/nodes/converter.h"

#include <cstring>

#include "color/color-management.vlkl.h"
#include "core/host.h"
#include "core/log.h"
#include "graph/nodes/clamp-node.h"
#include "graph/nodes/color-matrix-node.h"
#include "graph/nodes/curve-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/premultiply-node.h"
#include "graph/nodes/sources/table-node.h"
#include "graph/nodes/srgb-node.h"

namespace VL {
namespace {

using Curves = std::array<Ref<LXColorTRC>, 3>;
using Channels = std::array<std::span<const float>, 3>;

// Brings the parametric types into the one form of TransferCurve. Types 1 and 2 have no start of
// their own: it is where a·x + b reaches 0, so a = 0.5 and b = -0.1 start at 0.2, and below that
// the result is flat, 0 or k.c. Types without such a formula give an empty optional, which callers
// use to choose another way.
std::optional<TransferCurve> parametric(const LXColorTRCFunction& k) {
  const double start = k.b == 0 ? 0 : -k.b / k.a;
  switch (k.type) {
    case kLXColorTRCPower: return TransferCurve{k.g, 1, 0, 1, 0, 0, 0};
    case kLXColorTRCType1: return TransferCurve{k.g, k.a, k.b, 0, start, 0, 0};
    case kLXColorTRCType2: return TransferCurve{k.g, k.a, k.b, 0, start, k.c, k.c};
    case kLXColorTRCType3: return TransferCurve{k.g, k.a, k.b, k.c, k.d, 0, 0};
    case kLXColorTRCType4: return TransferCurve{k.g, k.a, k.b, k.c, k.d, k.e, k.f};
    default: return {};
  }
}

class Appender {
 public:
  Appender(Context& context, Ref<Node> node, ImageIndex index, bool allow)
      : context_(context), top_(std::move(node)), index_(index), allow_(allow) {}

  void curves(const Curves& c, bool clamps) {
    convert(Alpha::Unpremultiply);
    if (c[0] == c[1] && c[0] == c[2])
      transfer(c[0]);
    else
      transfer_each(c);
    if (clamps && c[0]->properties() & kLXColorFunctionClampsOutput) clamp();
    convert(Alpha::Premultiply);
  }

  void matrix(const LXColorMatrix& matrix) {
    const auto& rows = matrix.rows();
    // If only the first row has weights, its result goes to all three channels; otherwise green
    // and blue would become 0.
    const bool oneOutput = rows[1] == std::array<double, 4>{} && rows[2] == rows[1];
    ColorMatrix m;
    for (size_t i = 0; i < 3; i++) {
      const auto& row = rows[oneOutput ? 0 : i];
      // Copies only the colour weights. The alpha column stays 0 and the alpha row stays (0, 0, 0,
      // 1), so alpha passes unchanged; the fourth number of a source row is its bias.
      std::copy_n(row.begin(), 3, m.rows[i].begin());
      m.bias[i] = row[3];
    }
    top_ = ColorMatrixNode::append_to_tree(std::move(top_), m, allow_);
  }

  // Returns whether colours must be clamped after the last step.
  bool transform(const LXColorNxMTransformFunction& t) {
    const float* p = static_cast<const float*>(t.data);
    convert(Alpha::Unpremultiply);
    switch (t.format) {
      case kLXColorNxMHLGLuminance: kernel(_hlg_lumscale, {vector(p + 2, 4), vector(p, 2)}); break;
      case kLXColorNxMPQToneMapping: {
        const float levels[] = {p[5], p[6], p[12], p[13]}, luminance[] = {p[8], p[7]};
        kernel(_pq_tonemapping, {vector(p, 2), vector(p + 2, 3), vector(levels, 4), vector(luminance, 2),
                                 vector(p + 9, 2), vector(p + 14, 4)});
        break;
      }
      case kLXColorNxMLuminanceGain: {
        uint64_t count;
        // The count is a 64-bit integer in the place of floats 7 and 8. At byte 28 it isn't
        // aligned for a direct read, hence the copy. The gains follow from float 9 on.
        std::memcpy(&count, p + 7, sizeof count);
        const std::span<const float> gains(p + 9, static_cast<size_t>(count));
        kernel(_flexLumaScaling, {vector(p, 2), vector(p + 2, 4), vector(p + 6, 1),
                                  curveTable("flexlut", {gains, gains, gains}, count), ends(count)});
        break;
      }
      case kLXColorNxMGrid: grid(t, _cmcubeopaque); break;
      case kLXColorNxMTetrahedra: grid(t, _cmtetrahedra); break;
      // The tree then gets only the two alpha conversions, and the steps after this one are still
      // added.
      default: vl_logger_render().log(BWLog::Error, "Could not support LXColorNxMTransform format %d.", t.format);
    }
    convert(Alpha::Premultiply);
    return t.format == kLXColorNxMPQToneMapping;
  }

  // Clamping must see unpremultiplied colours: 1.5 at alpha 0.5 is stored as 0.75 and would pass a
  // clamp to 1 unnoticed.
  void clampColors() {
    convert(Alpha::Unpremultiply);
    clamp();
    convert(Alpha::Premultiply);
  }
  // Gives the tree away, so it must be the last call.
  Ref<Node> take() { return std::move(top_); }

 private:
  void clamp() { top_ = ClampToZeroToOneNode::append_to_tree(std::move(top_), allow_); }
  void convert(Alpha a) { top_ = PremultiplyNode::append_to_tree(std::move(top_), a, allow_); }

  // Goes from the most specific node to the most general. Each branch returns once it has added
  // its step, so only an unknown type reaches the log, and then the tree stays as it was.
  void transfer(const Ref<LXColorTRC>& curve) {
    const LXColorTRCFunction k = curve->function();
    const LXColorGammaID id = LXColorTRCGetGammaID(k);
    if (id != kLXColorGammaOther) {
      top_ = SRGBNode::append_to_tree(std::move(top_), id == kLXColorGammaSRGB ? Curve::Decode : Curve::Encode, allow_);
      return;
    }
    if (k.type == kLXColorTRCPower) {
      top_ = GammaNode::append_to_tree(std::move(top_), k.g, allow_);
      return;
    }
    // Pure powers were handled above, so here this serves types 1 to 4.
    if (const auto formula = parametric(k)) {
      top_ = CurveNode::append_to_tree(std::move(top_), *formula, allow_);
      return;
    }
    switch (k.type) {
      case kLXColorTRCSampled: return tables({k.samples, k.samples, k.samples});
      case kLXColorTRCPQ: return kernel(_pq_eotf, {vector(&k.f, 1)});
      case kLXColorTRCPQInverse: return kernel(_pq_inv_eotf, {vector(&k.f, 1)});
      case kLXColorTRCHLGInverse:
        if (k.e != 0) clamp();
        return kernel(_hlg_inv_oetf, {vector(&k.d, 1)});
      case kLXColorTRCHLG: return kernel(_hlg_oetf, {vector(&k.e, 1)});
    }
    vl_logger_render().log(BWLog::Error, "Could not support LXColorTRCType type: %d", k.type);
  }

  // For profiles with a different curve for each channel, such as those of measured displays. Each curve is a formula
  // or a table; the step of the other kind leaves its channel unchanged.
  void transfer_each(const Curves& curves) {
    // With c = 1 the part below d = 0 is x as well, so negative values are kept too.
    constexpr TransferCurve kUnchanged{.c = 1};
    std::array<TransferCurve, 3> formulas;
    Channels samples;
    for (size_t i = 0; i < 3; i++) {
      formulas[i] = parametric(curves[i]->function()).value_or(kUnchanged);
      samples[i] = curves[i]->function().samples;
    }
    // Turns the curves around: one parameter of all three becomes one vector, as the kernel
    // computes the channels together. Gammas of 2.2, 2.1 and 2 become g = (2.2, 2.1, 2).
    const auto each = [&](double TransferCurve::* p) {
      const double values[] = {formulas[0].*p, formulas[1].*p, formulas[2].*p};
      return make<Vector>(values, 3);
    };
    using T = TransferCurve;
    // If all channels are tables, the formulas are all identities and the kernel would do nothing.
    if (!std::ranges::all_of(formulas, &T::is_identity))
      kernel(_cmcurves, {each(&T::g), each(&T::a), each(&T::b), each(&T::c), each(&T::d), each(&T::e), each(&T::f)});
    tables(samples);
  }

  // The channels share one table as long as the longest of them. Without any samples no step is
  // added.
  void tables(const Channels& samples) {
    const size_t count = std::max({samples[0].size(), samples[1].size(), samples[2].size()});
    if (count) kernel(_cmlut, {curveTable("cmlut", samples, count), ends(count)});
  }

  // The grid has the same number of points on each axis, at least 2 because of the division by
  // points - 1. Its n slices of n by n entries lie below each other in a table n wide and n² high.
  // For n = 17 outside desktop applications dims is 16, 1/16, 1/17 and 1/289, the last two being
  // the size of one entry in sampler coordinates.
  void grid(const LXColorNxMTransformFunction& t, const ColorKernel& reads) {
    const size_t n = t.gridPoints;
    const std::span<const float> samples(static_cast<const float*>(t.data), n * n * n * 4);
    const uint64_t hash = calc_hash(samples.data(), samples.size_bytes());
    const float points = static_cast<float>(n), unit = texelUnit(n);
    const float dims[] = {points - 1, 1 / (points - 1), unit, host().desktop ? 1 : unit / points};
    kernel(reads, {make_table_node(context_, index_, bwFormat("cm%zux%zulut %016llX", t.inputs, t.outputs, hash), hash,
                                   {n, n * n}, samples, t.format == kLXColorNxMTetrahedra),
                   vector(dims, 4)});
  }

  // A channel without entries gets a straight line.
  Ref<Object> curveTable(const char* name, const Channels& channels, size_t count) {
    // Four floats for each entry; the fill value 1 remains as alpha. With a count of 5, an empty
    // channel gets 0, 0.25, 0.5, 0.75 and 1.
    std::vector<float> samples(count * 4, 1);
    for (size_t c = 0; c < 3; c++)
      for (size_t i = 0; i < count; i++)
        samples[4 * i + c] =
            i < channels[c].size() ? channels[c][i] : static_cast<float>(i) / static_cast<float>(count - 1);
    const uint64_t hash = calc_hash(samples.data(), samples.size() * sizeof(float));
    return make_table_node(context_, index_, bwFormat("%s %016llX", name, hash), hash, {count, 1}, samples);
  }

  // Samplers count in pixels for desktop applications, and from 0 to 1 for others.
  static float texelUnit(size_t count) { return host().desktop ? 1 : 1 / static_cast<float>(count); }
  // The scale and offset that map 0 and 1 to the centres of a table's first and last entry.
  static Ref<Object> ends(size_t count) {
    // For 256 entries on the desktop that is 255 and 0.5, so 1 maps to 255.5; for others it is
    // 255/256 and 0.5/256.
    const float unit = texelUnit(count), dim[] = {static_cast<float>(count - 1) * unit, 0.5f * unit};
    return vector(dim, 2);
  }

  // Reads no more than count numbers, so a pointer to a single field will do for a count of 1.
  static Ref<Object> vector(const float* v, size_t count) {
    const double values[4] = {v[0], count > 1 ? v[1] : 0, count > 2 ? v[2] : 0, count > 3 ? v[3] : 0};
    return make<Vector>(values, count);
  }

  // Adds a kernel whose first argument is the tree so far. If an argument is null the step is left
  // out and the tree stays as it was.
  void kernel(const ColorKernel& k, std::initializer_list<Ref<Object>> arguments) {
    for (auto& argument : arguments)
      if (!argument) return;  // a table for which there was no memory
    ObjectArray all{top_};
    all.insert(all.end(), arguments);
    // Both must be read before top_ is cleared. From then on the argument list holds the chain's
    // reference to the tree.
    const LXRect extent = top_->extent();
    const bool alphaOne = top_->alpha_one();
    top_ = nullptr;
    top_ = ColorKernelNode::append_to_tree(k, std::move(all), extent, nullptr, allow_, {alphaOne});
  }

  Context& context_;
  Ref<Node> top_;
  const ImageIndex index_;
  const bool allow_;
};

}  // namespace

// A step is a matrix, a transform or curves, tested in that order. Without steps the node comes
// back unchanged.
Ref<Node> AppendConverterArray(Context& context, Ref<Node> node, ImageIndex index, const ConverterArray& steps,
                               ConverterDirection direction, bool allow) {
  Appender chain(context, std::move(node), index, allow);
  bool clampAtEnd = false;
  for (const LXColorConversionStep& step : steps) {
    if (step.matrix)
      chain.matrix(*step.matrix);
    else if (step.transform)
      clampAtEnd |= chain.transform(step.transform->function());
    else
      chain.curves(step.curves, direction == ConverterDirection::ToHDR);
  }
  // The clamp that tone mapping asks for waits until here, because later steps, such as a matrix,
  // can lead out of the range again.
  if (clampAtEnd) chain.clampColors();
  return chain.take();
}

}  // namespace VL
