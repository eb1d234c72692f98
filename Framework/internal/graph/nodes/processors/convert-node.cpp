/*
 * Builds and runs format conversions as processor nodes. Appending drops a conversion that does
 * nothing or undoes the one below, and crops the result of a finite image. The node describes
 * itself to the base class as a processor whose callback converts from surface to surface.
 * Rendering usually goes through that callback, but an image from the 2-D graphics layer without a
 * surface is converted directly from its bitmap.
 */
#include "graph/nodes/processors/convert-node.h"

#include <algorithm>

#include "core/geometry.h"
#include "core/print.h"
#include "core/timer.h"
#include "device/context.h"
#include "device/convert-buffer.h"
#include "device/surface-cache.h"
#include "graph/append.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/sources/lx-node.h"
#include "graph/nodes/sources/source-failure.h"

namespace VL {

// Lossless pairs: the second conversion undoes the first.
static constexpr std::pair<ConvertType, ConvertType> kInverses[] = {
    {kConvert_rh_to_rgbah, kConvert_rgbah_to_rh},
    {kConvert_rf_to_rgbaf, kConvert_rgbaf_to_rf},
    {kConvert_rgbah_to_rgba16, kConvert_rgba16_to_rgbah},
    {kConvert_rgba16_to_rgbah, kConvert_rgbah_to_rgba16},
    {kConvert_rgf_to_rgh, kConvert_rgh_to_rgf},
    {kConvert_rgh_to_rgf, kConvert_rgf_to_rgh},
    {kConvert_rg8_to_rgh, kConvert_rgh_to_rg8},
    {kConvert_rg8_to_rgf, kConvert_rgf_to_rg8},
    {kConvert_rf_to_rh, kConvert_rh_to_rf},
    {kConvert_rh_to_rf, kConvert_rf_to_rh},
    {kConvert_r8_to_rh, kConvert_rh_to_r8},
    {kConvert_r8_to_rf, kConvert_rf_to_r8},
};

// With kConvert_rh_to_rgbah below and kConvert_rgbah_to_rh asked for, both vanish and the original
// child is returned. The opposite order isn't in the table, because going to one channel first
// loses the others.
Ref<Node> ConvertNode::append_to_tree(Ref<Node> child, ConvertType c) {
  if (c == kConvert_identity) return child;
  if (const auto* below = object_cast<ConvertNode>(child.get());
      below && std::ranges::count(kInverses, std::pair(below->conversion_, c)))
    return adopt_child(*below);
  // Both extents must be read before the child is moved into the new node.
  const bool endless = LXRectIsInfinite(child->extent());
  const LXRect extent = child->extent_unclamped();
  Ref<Node> node = make<ConvertNode>(std::move(child), c);
  return endless ? node : CropNode::append_to_tree(std::move(node), extent, true);
}

static Processor converter(const Node& child, ConvertType c) {
  Processor p;
  p.name = name_for_conversion(c);
  p.argumentsDigest = c;
  // An image child declares no input format and isn't synchronized, as render may convert it from
  // memory instead of a surface.
  if (!is_image_type(child.type())) p.inputFormats = {input_format_for_conversion(c)};
  p.outputFormat = output_format_for_conversion(c);
  p.alphaOne = conversion_is_alpha_one(c);
  p.synchronizeInputs = !is_image_type(child.type());
  if (const auto* below = ProcessorNode::from(&child)) p.allowsPartialOutputRegion = below->allows_partial_output();
  // Captures the conversion by value, because the callback runs long after this function has
  // returned.
  p.callback = [c](const ProcessorCall& call) {
    const ProcessorPixels& from = call.inputs[0];
    const IRect in = IRectFromLXRect(from.region), out = IRectFromLXRect(call.output.region);
    // The input must cover the whole output region; otherwise the callback returns without writing
    // to the output.
    if (!from.surface || !LXRectContainsRect(LXRectFromIRect(in), LXRectFromIRect(out))) return;
    // The offset of the output within the input: an input at (10, 20) and an output at (14, 26)
    // give (4, 6). An infinite input has no usable origin, so 0 stands in.
    const int64_t x = in == IRectInfinite ? 0 : in.x, y = in == IRectInfinite ? 0 : in.y;
    convert_buffer(call.context, from.surface, out.x - x, out.y - y, nullptr, call.output.surface, c);
  };
  return p;
}

// The child is copied into the list, not moved, so the other initializers can still use it.
ConvertNode::ConvertNode(Ref<Node> child, ConvertType c)
    : ProcessorNode({child}, converter(*child, c), child->extent(), kVLFormatNil),
      conversion_(c),
      extentUnclamped_(child->extent_unclamped()) {}

// An image of the 2-D graphics layer that has its bytes in memory, or doesn't fit a surface, is converted from those
// bytes.
void ConvertNode::render(TileTask* task, Context& context, const std::vector<ProcessorInput>& inputs,
                         const Ref<Plexa>& surface, const Texture& texture, const LXRect& rect, int32_t roiTileIndex) {
  auto* picture = object_cast<LXNode>(child(0));
  // The base class handles everything that already has a surface, and any child that isn't an
  // LXNode.
  if (!picture || inputs.empty() || inputs[0].surface)
    return ProcessorNode::render(task, context, inputs, surface, texture, rect, roiTileIndex);
  const LXRect read = inputs[0].rect;
  Tileable::Stats stats;
  const bool delivers = static_cast<bool>(LXImageGetImageProvider(picture->image()));
  // An image with a provider is first asked for a surface. `use` lives until the base class has
  // rendered, so the surface stays in use for that time.
  if (const SurfaceUse use = delivers ? picture->surfaceForROI(context, read, stats) : SurfaceUse())
    return ProcessorNode::render(task, context, {{.surface = use.surface(), .rect = read}}, surface, texture, rect,
                                 roiTileIndex);
  const VerboseSignpostTimer timer(vl_signpost_log_render(), context.index(), index(), "convert_processor", 0);
  // Only the part that is both readable and wanted is fetched. If that yields no image, nothing is
  // drawn.
  const Ref<LXImage> image = picture->lxImageForROI(LXRectIntersection(read, rect));
  if (!image) return;
  const auto bitmap = bitmap_from_client(image);
  if (!bitmap->pixels) throw SourceFailure("an LXImage has no data");
  // The bitmap is the source here, so the source surface is null.
  convert_buffer(context, nullptr, 0, 0, bitmap.get(), surface, conversion_);
}

void ConvertNode::print_for_graph_core(FILE* f, const NodeText&) const {
  fprintf(f, "%s", name_for_conversion(conversion_));
}

}  // namespace VL
