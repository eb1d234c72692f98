#include "image/processor-formats.h"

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

// A format that the context may not support, one that it can take instead, and the conversion between them.
struct Choice {
  PixelFormat format, instead;
  ConvertType conversion;
};
constexpr Choice kInputs[] = {
    {kVLFormatR8, kVLFormatRf, kConvert_rf_to_r8},
    {kVLFormatR8, kVLFormatRh, kConvert_rh_to_r8},
    {kVLFormatRG8, kVLFormatRGf, kConvert_rgf_to_rg8},
    {kVLFormatRG8, kVLFormatRGh, kConvert_rgh_to_rg8},
    {kVLFormatRGBA16, kVLFormatRGBAh, kConvert_rgbah_to_rgba16},
    {kVLFormatRh, kVLFormatRf, kConvert_rf_to_rh},
    {kVLFormatRh, kVLFormatRGBAh, kConvert_rgbah_to_rh},
    {kVLFormatRGh, kVLFormatRGf, kConvert_rgf_to_rgh},
    {kVLFormatRf, kVLFormatRh, kConvert_rh_to_rf},
    {kVLFormatRf, kVLFormatRGBAf, kConvert_rgbaf_to_rf},
    {kVLFormatRGf, kVLFormatRGh, kConvert_rgh_to_rgf},
    {kVLFormatRGBAf, kVLFormatRGBAh, kConvert_rgbah_to_rgbaf},
};
constexpr Choice kOutputs[] = {
    {kVLFormatR8, kVLFormatRh, kConvert_r8_to_rh},
    {kVLFormatR8, kVLFormatRf, kConvert_r8_to_rf},
    {kVLFormatRG8, kVLFormatRGh, kConvert_rg8_to_rgh},
    {kVLFormatRG8, kVLFormatRGf, kConvert_rg8_to_rgf},
    {kVLFormatRGBA16, kVLFormatRGBAh, kConvert_rgba16_to_rgbah},
    {kVLFormatRh, kVLFormatRf, kConvert_rh_to_rf},
    {kVLFormatRh, kVLFormatRGBAh, kConvert_rh_to_rgbah},
    {kVLFormatRGh, kVLFormatRGf, kConvert_rgh_to_rgf},
    {kVLFormatRf, kVLFormatRh, kConvert_rf_to_rh},
    {kVLFormatRf, kVLFormatRGBAf, kConvert_rf_to_rgbaf},
    {kVLFormatRGf, kVLFormatRGh, kConvert_rgf_to_rgh},
    {kVLFormatRGBAf, kVLFormatRGBAh, kConvert_rgbaf_to_rgbah},
};

// Converts to the first format that the context supports. Formats without an entry stay as they are.
template <size_t N, class Takes>
Ref<Node> converted(Ref<Node> node, PixelFormat f, const Choice (&choices)[N], Takes takes, const char* message) {
  if (f == kVLFormatNil || takes(f)) return node;
  bool known = false;
  for (const Choice& c : choices) {
    if (c.format != f) continue;
    if (takes(c.instead)) return ConvertNode::append_to_tree(std::move(node), c.conversion);
    known = true;
  }
  if (known) vl_logger_render().log(BWLog::Error, message, name_for_format(f));
  return node;
}

// Converts to Y'CbCr codes in the channels r, g, b.
Ref<Node> append_ycc(Ref<Node> node, PixelFormat f) {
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
  node = NoopNode::append_to_tree_and_unref(std::move(node), NoopReason::IntermediateUncached);
  const LXRect half = LXRectIntegral(Affine(0.5, 0, 0, 0.5, 0, 0).applyToRect(node->extent()));
  ObjectArray samples;
  for (const double y : {-0.5, 0.5})
    for (const double x : {-0.5, 0.5})
      samples.push_back(AffineNode::append_to_tree(node, Affine(2, 0, 0, 2, x, y).inverse()));
  if (samples.size() > 1) node->setMultiUse();
  return ColorKernelNode::append_to_tree(
      *Kernel::builtin(kSwizzle_combine_420), std::move(samples), half, [](int32_t, const LXRect& r) { return r; },
      false);
}

Processor splitter(PixelFormat codes, PixelFormat planes) {
  Processor p;
  p.name = "ycc_planes";
  p.argumentsDigest = static_cast<ProcessorArgumentsDigest>(planes);
  p.inputFormats = {codes};
  p.outputFormat = planes;
  p.synchronizeInputs = true;
  p.callback = [](const ProcessorCall& call) {
    const LXRect &from = call.inputs[0].region, &to = call.output.region;
    // Surfaces have their top row first.
    const auto left = static_cast<int64_t>(from.x - to.x);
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
  const bool written = (context.supported_compute_features() & kBothPlanes) == kBothPlanes && !format_is_packed(f);
  if (format_is_ycc_biplanar(f) && !written) return make<PlanesNode>(std::move(node), side_by_side(context, f), f);
  if (format_is_ycc_420(f))
    node = append_420(std::move(node), context);
  else
    node = converted(
        std::move(node), f, kInputs,
        [&](PixelFormat c) { return context.format_is_directly_supported_for_output(c, DestinationType::Surface); },
        "Could not convert from a format supported by the context to the processors input format (%{public}s).");
  if (format_is_r(f) && !format_is_r(node->output_format()))
    return SwizzleNode::append_to_tree(std::move(node), kSwizzle_r001, true);
  if (format_is_rg(f) && !format_is_rg(node->output_format()))
    return SwizzleNode::append_to_tree(std::move(node), kSwizzle_rg01, true);
  return node;
}

Ref<Node> append_output_format(Ref<Node> node, PixelFormat f, Context& context) {
  return converted(
      std::move(node), f, kOutputs, [&](PixelFormat c) { return context.format_is_directly_supported_for_input(c); },
      "Could not convert from processors output format (%{public}s) to a format supported by the context.");
}

}  // namespace VL
