#include "graph/programs/output-descriptor.h"

#include "core/settings.h"
#include "device/context.h"
#include "format/pass-format.h"
#include "graph/nodes/processors/processor-node.h"
#include "graph/nodes/swizzle-node.h"

namespace VL {

// 8-bit colours are stored with the sRGB curve: by an sRGB texture if the context has them, otherwise by the program.
static uint8_t srgb_mode(PixelFormat f, const Context& context) {
  if (VL_NO_CM() || !context.workingColorSpace() || format_bits_per_component(f) > 8) return kSRGBLinear;
  const bool texture =
      VL_INTERMEDIATE_SRGB_TEXTURES() && context.supports_sRGB_texture_for_format(f, Context::kSRGBReadWrite);
  return texture ? kSRGBTexture : kSRGBEncode;
}

// For a surface that a processor reads or writes. A format below 1 is the working format; -1 allows sRGB as the flag
// does.
static void describe_for_processor(IntermediateDescriptor& d, const Context& context, const ProcessorNode& node,
                                   PixelFormat format, bool allowsSRGB) {
  d.format = format < 1 ? context.workingFormat : format;
  d.srgb = format < 0 || allowsSRGB ? srgb_mode(d.format, context) : static_cast<uint8_t>(kSRGBLinear);
  // The library's own processors leave the curve to sRGB textures.
  if (node.processor().readsSources && d.srgb == kSRGBEncode) d.srgb = kSRGBLinear;
  d.compressedAllowed = node.processor().allowsCompressed;
  d.flipped = VL_FLIP_IMAGE_PROCESSOR() && node.is_flipped();
}

// Whether the values are copied from an 8-bit source without a curve. They fit into 8 bits only if none is applied.
static bool copies_plain_bytes(const Node& root) {
  if (root.output_depth() != -1) return false;
  Node* node = const_cast<Node*>(&root);
  while (node && !node->texture_bindable()) node = node->child_count() == 1 ? node->child(0) : nullptr;
  return node && !node->texture_bindable()->srgb;
}

static uint8_t srgb_mode(const Node& root, PixelFormat f, const Context& context) {
  return copies_plain_bytes(root) ? static_cast<uint8_t>(kSRGBLinear) : srgb_mode(f, context);
}

// How intermediates store the sRGB curve. If an 8-bit format that a kernel asked for can only be encoded by the
// program, a reader that interpolates would take the encoded values for linear ones. So they are stored without the
// curve, unless the backend decodes before it interpolates.
static uint8_t kept_srgb_mode(const Node& root, PixelFormat f, const Context& context) {
  const uint8_t mode = srgb_mode(root, f, context);
  return mode == kSRGBEncode && !context.traits().decodesBeforeMixing ? static_cast<uint8_t>(kSRGBLinear) : mode;
}

static PixelFormat intermediate_format(const Node& root, const Context& context) {
  if (const PixelFormat own = root.output_format(); own != kVLFormatNil) return own;
  const int32_t channels = root.output_is_r() ? 1 : root.output_is_rg() ? 2 : 4;
  PixelFormat samples = root.format_without_loss(context.workingFormat);
  if (!format_is_deep(samples) && root.output_depth() == 1) samples = kVLFormatRGBAh;
  const PixelFormat shallow = format_with_channels(kVLFormatBGRA8, channels);
  if (!format_is_full_float(samples) && root.output_depth() == -1 &&
      context.supports_sRGB_texture_for_format(shallow, Context::kSRGBReadWrite))
    samples = shallow;
  // If only the program could encode 8 bits, readers would interpolate encoded values. Half floats need no curve.
  if (srgb_mode(root, samples, context) == kSRGBEncode) samples = kVLFormatRGBAh;
  const bool fewChannels = context.traits().rendersFewDeepChannels || !format_is_deep(samples);
  return format_with_channels(samples, fewChannels ? channels : 4);
}

void describe_output(ProgramNode& program, Context& context, bool output) {
  constexpr int32_t kDefaultVolatility = 1;
  IntermediateDescriptor& d = program.descriptor;
  ProcessorNode* processor = ProcessorNode::from(program.root());
  if (processor)
    for (int32_t i = 0; i < program.child_count(); ++i) {
      auto* input = object_cast<ProgramNode>(program.child(i));
      if (!input) continue;
      const Processor& p = processor->processor();
      const auto n = static_cast<size_t>(i);
      // If this processor takes any format, the input keeps the one that another processor needs.
      const bool settled = input->descriptor.readByProcessor || input->descriptor.writtenByProcessor;
      if (!(settled && p.readsSources && p.inputAllowsSRGB(n)))
        describe_for_processor(input->descriptor, context, *processor, p.inputFormat(n), p.inputAllowsSRGB(n));
      input->descriptor.readByProcessor = true;
    }
  if (output) {
    static_cast<DestinationDescriptor&>(d) = context.destination_descriptor();
    d.volatility = kDefaultVolatility;
    return;
  }
  d.volatility = context.cacheVolatility();
  if (processor) {
    describe_for_processor(d, context, *processor, processor->output_format(), processor->processor().outputAllowsSRGB);
    d.writtenByProcessor = true;
  } else {
    d.format = intermediate_format(*program.root(), context);
    d.srgb = kept_srgb_mode(*program.root(), d.format, context);
  }
}

// Whether a kernel declared an output format of few channels. Then it has no transparent pixels to keep.
static bool chose_its_channels(const Node& node) {
  const auto* swizzle = object_cast<SwizzleNode>(&node);
  return swizzle && swizzle->used_for_output_format();
}

static bool loses_its_border(const ProgramNode& program) {
  const IntermediateDescriptor& d = program.descriptor;
  if (format_has_alpha(d.format) || d.readByProcessor || d.writtenByProcessor) return false;
  return !chose_its_channels(*program.root()) && !LXRectIsEmpty(program.roi()) &&
         !LXRectContainsRect(program.extent(), program.roi());
}

bool widen_for_clear_borders(ProgramNode& root, const Context& context) {
  bool any = false;
  GraphObject::traverse_unique(static_cast<Node*>(&root), [&](Node* node, int32_t) {
    auto* program = object_cast<ProgramNode>(node);
    if (!program || program == &root || !loses_its_border(*program)) return;
    IntermediateDescriptor& d = program->descriptor;
    d.format = format_with_channels(d.format, 4);
    d.srgb = kept_srgb_mode(*program->root(), d.format, context);
    any = true;
  });
  return any;
}

}  // namespace VL
