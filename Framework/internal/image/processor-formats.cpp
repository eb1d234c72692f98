/*
 * Bridges the formats that processors read and write and those that the context supports.
 * append_input_format prepares a processor's input: Y'CbCr formats first get their codes computed,
 * then are split into planes or subsampled, while other formats go through a single conversion.
 * append_output_format does the reverse for results, with the same search through a table but with
 * the two sides of each conversion swapped. Both return the node they were given when nothing has
 * to change.
 */
#include "image/processor-formats.h"

#include <span>

#include "color/ycc-matrix.h"
#include "core/log.h"
#include "core/settings.h"
#include "device/context.h"
#include "format/swizzle.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/clamp-node.h"
#include "graph/nodes/color-matrix-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/noop-node.h"
#include "graph/nodes/processors/convert-node.h"
#include "graph/nodes/processors/processor-node.h"
#include "graph/nodes/srgb-node.h"
#include "graph/nodes/swizzle-node.h"
#include "surface/planes.h"

namespace VL {

namespace {

// From a format that contexts write to one that a processor reads, and from one that it writes to one that contexts
// read. The first conversion that the context supports is taken.
constexpr ConvertType kForInputs[] = {kConvert_rf_to_r8,    kConvert_rh_to_r8,        kConvert_rgf_to_rg8,
                                      kConvert_rgh_to_rg8,  kConvert_rgbah_to_rgba16, kConvert_rf_to_rh,
                                      kConvert_rgbah_to_rh, kConvert_rgf_to_rgh,      kConvert_rh_to_rf,
                                      kConvert_rgbaf_to_rf, kConvert_rgh_to_rgf,      kConvert_rgbah_to_rgbaf};
// The order is a preference: an rh output tries rf before the four-channel rgbah, and an rf output
// tries rh before rgbaf.
constexpr ConvertType kForOutputs[] = {kConvert_r8_to_rh,    kConvert_r8_to_rf,        kConvert_rg8_to_rgh,
                                       kConvert_rg8_to_rgf,  kConvert_rgba16_to_rgbah, kConvert_rh_to_rf,
                                       kConvert_rh_to_rgbah, kConvert_rgh_to_rgf,      kConvert_rf_to_rh,
                                       kConvert_rf_to_rgbaf, kConvert_rgf_to_rgh,      kConvert_rgbaf_to_rgbah};

// `own` tells the side of a conversion that is the format, `other` the one that the context has to support. Formats
// without a conversion stay as they are.
template <class Takes>
Ref<Node> converted(Ref<Node> node, PixelFormat f, std::span<const ConvertType> conversions,
                    PixelFormat own(ConvertType), PixelFormat other(ConvertType), Takes takes, const char* message) {
  // No format was asked for, or the context handles it directly.
  if (f == kVLFormatNil || takes(f)) return node;
  bool known = false;
  for (const ConvertType c : conversions) {
    if (own(c) != f) continue;
    if (takes(other(c))) return ConvertNode::append_to_tree(std::move(node), c);
    // Remembers that a conversion exists which this context can't use. Only that case is logged;
    // in both cases the node is returned unconverted.
    known = true;
  }
  if (known) vl_logger_render().log(BWLog::Error, message, name_for_format(f));
  return node;
}

// Converts to Y'CbCr codes in the channels r, g, b.
Ref<Node> append_ycc(Ref<Node> node, PixelFormat f) {
  // The order matters. With alpha at 1, clamping to alpha limits colours to 1, and the curve can
  // be applied without unpremultiplying. The matrix comes last, as it works on encoded values.
  node = SwizzleNode::append_to_tree(std::move(node), kSwizzle_rgb1, true);
  node = ClampToAlphaNode::append_to_tree(std::move(node), true);
  node = SRGBNode::append_to_tree(std::move(node), Curve::Encode, true);
  YCCMatrix ycc;
  if (!get_rgb_to_ycc_matrix(format_get_default_ycc_color_matrix(f), format_is_ycc_full_range(f), ycc_depth_of(f), ycc))
    return node;
  ColorMatrix m;
  for (size_t i = 0; i < 3; ++i) {
    for (size_t j = 0; j < 3; ++j) m.rows[i][j] = ycc.rows[i][j];
    m.bias[i] = ycc.offset[i];
  }
  return ColorMatrixNode::append_to_tree(std::move(node), m, true);
}

// Subsamples chroma to 4:2:0, one sample for each four pixels.
Ref<Node> append_420(Ref<Node> node, Context& context) {
  if (VL_ENABLE_WRITE_420() && (context.supported_compute_features() & kComputeSIMDGroups))
    return SwizzleNode::append_to_tree(std::move(node), kSwizzle_writeSIMD_420, false);
  // The four samples below all read this node, so its pixels are stored once instead of being
  // computed for each.
  node = NoopNode::append_to_tree_and_unref(std::move(node), NoopReason::IntermediateUncached);
  // Rounds outwards, so that an odd size keeps its last column or row: a width of 5 gives 2.5 and
  // then 3.
  const LXRect half = LXRectIntegral(Affine(0.5, 0, 0, 0.5, 0, 0).applyToRect(node->extent()));
  ObjectArray samples;
  // A pixel of the result centred at c reads the source at 2c + (x, y). For the first pixel, c is
  // 0.5 and the positions are 0.5 and 1.5 on each axis, the centres of a block of two by two
  // source pixels, so no interpolation blurs them. The kernel receives the samples in this order,
  // x changing fastest.
  for (const double y : {-0.5, 0.5})
    for (const double x : {-0.5, 0.5})
      samples.push_back(AffineNode::append_to_tree(node, Affine(2, 0, 0, 2, x, y).inverse()));
  if (samples.size() > 1) node->setMultiUse();
  // The samples are already scaled to the size of the result, so the region callback passes
  // requests on unchanged.
  return ColorKernelNode::append_to_tree(
      *Kernel::builtin(kSwizzle_combine_420), std::move(samples), half, [](int32_t, const LXRect& r) { return r; },
      false);
}

Processor splitter(PixelFormat codes, PixelFormat planes) {
  Processor p;
  p.name = "ycc_planes";
  // Tells splitters for different plane formats apart, as they share one name.
  p.argumentsDigest = static_cast<ProcessorArgumentsDigest>(planes);
  p.inputFormats = {codes};
  p.outputFormat = planes;
  p.synchronizeInputs = true;
  p.callback = [](const ProcessorCall& call) {
    const LXRect &from = call.inputs[0].region, &to = call.output.region;
    // Surfaces have their top row first.
    const auto left = static_cast<int64_t>(from.x - to.x);
    // Regions have y pointing up, so rows are counted from the greatest y. For an input from 0 to
    // 100 and an output from 10 to 50, `top` is -50: the input's first row lies 50 rows above the
    // output's first.
    const auto top = static_cast<int64_t>(LXRectGetMaxY(to) - LXRectGetMaxY(from));
    CopyYCC444ToPlanes(call.inputs[0].surface, call.output.surface, left, top);
  };
  return p;
}

// Splits pixels of Y', Cb and Cr into two planes, for contexts whose programs can't write both.
class PlanesNode final : public ProcessorNode {
 public:
  PlanesNode(Ref<Node> pixels, PixelFormat codes, PixelFormat planes)
      : ProcessorNode({std::move(pixels)}, splitter(codes, planes), LXRectInfinite, kVLFormatNil) {}
  void release_resources() override {}  // it holds no resources of the application
};

}  // namespace

Ref<Node> append_input_format(Ref<Node> node, PixelFormat f, Context& context) {
  if (format_is_ycc_or_ycca(f)) node = append_ycc(std::move(node), f);
  constexpr uint32_t kBothPlanes = kComputeScatter | kComputeWriteYCC;
  // Writing both planes from one program takes both features, so a context with just one of them
  // doesn't qualify.
  const bool written = (context.supported_compute_features() & kBothPlanes) == kBothPlanes && !format_is_packed(f);
  // Returns before append_420: the splitter takes codes at full resolution, with chroma for each
  // pixel.
  if (format_is_ycc_biplanar(f) && !written) return make<PlanesNode>(std::move(node), side_by_side(context, f), f);
  if (format_is_ycc_420(f))
    node = append_420(std::move(node), context);
  else
    node = converted(
        std::move(node), f, kForInputs, output_format_for_conversion, input_format_for_conversion,
        [&](PixelFormat c) { return context.format_is_directly_supported_for_output(c, DestinationType::Surface); },
        "Could not convert from a format supported by the context to the processors input format (%{public}s).");
  // A node that already has a single channel, for instance after a conversion, needs no swizzle.
  if (format_is_r(f) && !format_is_r(node->output_format()))
    return SwizzleNode::append_to_tree(std::move(node), kSwizzle_r001, true);
  if (format_is_rg(f) && !format_is_rg(node->output_format()))
    return SwizzleNode::append_to_tree(std::move(node), kSwizzle_rg01, true);
  return node;
}

// Here the processor's format is the side that a conversion reads, and the context must be able to
// read the side that it writes.
Ref<Node> append_output_format(Ref<Node> node, PixelFormat f, Context& context) {
  return converted(
      std::move(node), f, kForOutputs, input_format_for_conversion, output_format_for_conversion,
      [&](PixelFormat c) { return context.format_is_directly_supported_for_input(c); },
      "Could not convert from processors output format (%{public}s) to a format supported by the context.");
}

}  // namespace VL
