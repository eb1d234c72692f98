#include "image/raster-image.h"

#include "Basework/Dictionary.h"
#include "color/ycc-matrix.h"
#include "core/hash.h"
#include "core/settings.h"
#include "device/context.h"
#include "format/pixel-format-type.h"
#include "format/swizzle.h"
#include "graph/nodes/clamp-node.h"
#include "graph/nodes/color-matrix-node.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/fill-node.h"
#include "graph/nodes/noop-node.h"
#include "graph/nodes/premultiply-node.h"
#include "graph/nodes/processors/convert-node.h"
#include "graph/nodes/sample-mode-node.h"
#include "graph/nodes/swizzle-node.h"
#include "image/image-to-node-map.h"

namespace VL {

RasterImage::RasterImage(ImageLeafContentDigest digest, ISize size, PixelFormat format, const SourceModes& modes,
                         float headroom, Ref<BWDictionary> properties)
    : contentDigest_(digest), size_(size), format_(format), modes_(modes), properties_(std::move(properties)) {
  headroom_ = headroom;
  if (modes.edge == EdgeMode::Clamp) picture_ = extent_unclamped();
  cpuRenderable_ = true;
  sourceCount_ = 1;
}
RasterImage::~RasterImage() = default;

LXRect RasterImage::extent_unclamped() const {
  return {0, 0, static_cast<double>(size_.width), static_cast<double>(size_.height)};
}

float RasterImage::headroom_or_default(float headroom, PixelFormat f) {
  return format_is_extended(f) || format_is_float(f) ? headroom : 1;
}

void RasterImage::add_args_to_hash(XXHashHelper& hash) const {
  hash.add(size_);
  hash.add(format_);
  hash.add(yccMatrix_);
  hash.add(modes_.alpha);
  hash.add(modes_.edge);
  hash.add(uint32_t{modes_.nearest});
  hash.add(headroom_);
}

void RasterImage::add_delivery_to_hash(XXHashHelper& hash) const { hash.add(uint32_t{modes_.cache}); }

void RasterImage::add_identity_to_hash(XXHashHelper& hash) const {
  hash.add(contentDigest_ ? contentDigest_ : index());
}

bool RasterImage::must_crop(const Context& context, const RegionMap& regions, bool transparentOutside,
                            EdgeMode& edge) const {
  edge = EdgeMode::Clamp;
  const bool clears =
      modes_.alpha == AlphaMode::PremultipliedClearEdges || modes_.alpha == AlphaMode::UnpremultipliedClearEdges;
  if (modes_.edge == EdgeMode::Clamp || clears) return false;
  if (LXRectContainsRect(extent(), union_roi(regions))) return false;
  // A transparent texture border can replace the crop, but only if interpolation makes the edge fade towards it.
  if (!transparentOutside || modes_.nearest || !context.supports_edge_mode(EdgeMode::Black)) return true;
  edge = EdgeMode::Black;
  return false;
}

// Codes of 10 and 12 bits are stored in the high bits of 16. A context that reads them as 16-bit values gets slightly
// too small ones. This returns the factor that corrects them.
static double code_scale(PixelFormat f, const Context& context) {
  const unsigned depth = ycc_depth_of(f);
  const bool ownBits = !format_is_ycc_biplanar(f) || format_is_packed(f) || (depth != 10 && depth != 12) ||
                       context.format_is_directly_supported_for_input(format_of_plane(f, 0));
  return ownBits ? 1 : 65535.0 / (65536 - (1 << (16 - depth)));
}

// Y'CbCr codes in the channels r, g, b become R'G'B'.
static Ref<Node> append_rgb(Ref<Node> node, PixelFormat f, int32_t standard, double scale) {
  YCCMatrix ycc;
  if (!get_ycc_to_rgb_matrix(standard, format_is_ycc_full_range(f), ycc_depth_of(f), ycc)) return node;
  ColorMatrix offset, matrix;
  for (size_t i = 0; i < 3; i++) {
    offset.bias[i] = ycc.offset[i] / scale;
    for (size_t j = 0; j < 3; j++) matrix.rows[i][j] = ycc.rows[i][j] * scale;
  }
  node = ColorMatrixNode::append_to_tree(std::move(node), offset, true);
  return ColorMatrixNode::append_to_tree(std::move(node), matrix, true);
}

// Whether a program unpacks the pixel from a packed word. The bytes of such words can't be interpolated.
static bool unpacks_words(SwizzleType t) {
  return (t >= kSwizzle_swizzle_rgba8_to_rgb10 && t <= kSwizzle_swizzle_rgba8_to_rgb10_wide) ||
         t == kSwizzle_swizzle_rgba8_to_rgb10widelinear;
}

// In 4:2:2 formats two neighbours share their chroma. In a texture of odd width the last pixel has only half a pair,
// and would get the colour of the one before. So such images are converted as a whole.
static input_swizzle_info swizzler_for(const Context& context, PixelFormat f, uint64_t width) {
  const bool endsWithHalf = width % 2 && format_is_ycc_422(f) && !format_is_ycc_biplanar(f);
  if (!endsWithHalf) return context.swizzler_for_input(f);
  return format_swizzle_for_input(
      f, [&](PixelFormat other) { return other != f && context.format_is_directly_supported_for_input(other); });
}

Ref<Node> RasterImage::read_with(Context& context, const RegionMap& regions, PixelFormat f,
                                 const MakeLeaf& leaf) const {
  const input_swizzle_info swizzle = swizzler_for(context, f, size_.width);
  const PixelFormat held = swizzle.conversion ? input_format_for_conversion(swizzle.conversion) : swizzle.format;
  if (!held || !PixelFormatType_approx_from_format(held)) {
    context.refuse(bwFormat("Render failed because a pixel format %s is not supported.", name_for_format(f)));
    return make<FillNode>();
  }

  SourceModes modes = modes_;
  // A border of zeroes makes the edge fade correctly only if zero means transparent and colours are premultiplied.
  const bool fadesToClear = format_has_alpha(format_) && !modes_.is_straight() && !yccMatrix_ &&
                            (swizzle.kind == kSwizzle_identity || swizzle_is_simple(swizzle.kind));
  bool crop = must_crop(context, regions, fadesToClear, modes.edge);
  modes.nearest |= unpacks_words(swizzle.kind) || !context.supports_sample_mode(SampleMode::Linear, swizzle.format);
  modes.decodes = VL_INPUT_SRGB_TEXTURES() == 2 && context.supports_sRGB_texture_for_format(held, Context::kSRGBRead);
  modes.decodesUnderAlpha = modes.decodes && modes_.alpha == AlphaMode::Premultiplied &&
                            context.supports_sRGB_texture_for_format(held, Context::kSRGBReadUnderAlpha);
  Ref<Node> node = leaf(held, modes);
  node = ConvertNode::append_to_tree(std::move(node), swizzle.conversion);
  // The conversion makes an intermediate, which must be sampled like the source.
  if (modes_.nearest && swizzle.conversion) node = SampleModeNode::append_to_tree(std::move(node), SampleMode::Nearest);
  node = SwizzleNode::append_to_tree(std::move(node), swizzle.kind, true);
  if (modes.nearest && !modes_.nearest) {
    // An intermediate can be sampled between its pixels.
    node = SampleModeNode::append_to_tree(std::move(node), SampleMode::Linear);
    node = NoopNode::append_to_tree_and_unref(std::move(node), NoopReason::SampleMode);
  }
  if (modes_.is_straight()) node = PremultiplyNode::append_to_tree(std::move(node), Alpha::Premultiply, true);
  if (modes_.alpha == AlphaMode::Ignored && format_has_alpha(format_)) {
    node = SwizzleNode::append_to_tree(std::move(node), kSwizzle_rgb1, true);
    crop = modes_.edge == EdgeMode::Black;
  }
  if (yccMatrix_) node = append_rgb(std::move(node), f, yccMatrix_, held == f ? code_scale(f, context) : 1);
  if (modes_.edge == EdgeMode::Clamp) return ClampNode::append_to_tree(std::move(node), extent_unclamped());
  return crop ? CropNode::append_to_tree(std::move(node), extent(), true) : node;
}

}  // namespace VL
