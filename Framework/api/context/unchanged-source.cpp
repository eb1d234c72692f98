// Images that need no render, because their simplified graph only crops a source.
#include "Velorin/context/requested-picture.h"
#include "core/log.h"
#include "core/timer.h"
#include "device/context.h"
#include "format/platform-format.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/sources/lx-node.h"
#include "graph/nodes/sources/surface-node.h"
#include "graph/nodes/swizzle-node.h"
#include "render/prepare.h"
#include "surface/planes.h"
#include "values/bitmap.h"

namespace {

using namespace VL;

// A rectangle of a source's pixels, with rows counted from the top.
struct Cut {
  const Node* source;
  LXRect rect;
  bool madeOpaque = false;
};

bool movesWholePixels(const Affine& m) {
  const auto whole = [](double v) { return std::fabs(v - std::round(v)) <= 1e-10; };
  return m.a == 1 && m.b == 0 && m.c == 0 && m.d == 1 && whole(m.tx) && whole(m.ty);
}

// Swizzles that only bring a source's red, green and blue into order, or ignore its alpha.
bool keepsColors(SwizzleType t) {
  constexpr uint32_t kKinds = 0xfc2b;
  return t < 32 && (kKinds >> t & 1);
}

// Goes down to the first node that does more than crop, move by whole pixels and reorder channels.
Cut cutBelow(const Node* root, const LXRect& rect) {
  for (Cut cut{root, rect};; cut.source = cut.source->child(0)) {
    const Type type = cut.source->type();
    if (const auto* affine = object_cast<AffineNode>(cut.source); affine && movesWholePixels(affine->transform()))
      cut.rect = LXRectOffset(cut.rect, -std::round(affine->transform().tx), -std::round(affine->transform().ty));
    else if (const auto* swizzle = object_cast<SwizzleNode>(cut.source); swizzle && keepsColors(swizzle->swizzletype()))
      cut.madeOpaque |= swizzle_alpha_one(swizzle->swizzletype()) == Trilean::Yes;
    else if (type != Type::ClampToAlphaNode && type != Type::ClampToZeroToOneNode && type != Type::SampleModeNode)
      return cut;
  }
}

bool canStandFor(PixelFormat source, const Cut& cut, PixelFormat asked) {
  const bool sameColors =
      (format_is_rgb(source) && format_is_rgb(asked)) || (format_is_luminance(source) && format_is_luminance(asked));
  return sameColors && (!format_has_alpha(source) || (format_has_alpha(asked) && !cut.madeOpaque)) &&
         format_bits_per_component(source) == format_bits_per_component(asked) &&
         format_is_float(source) == format_is_float(asked);
}

const Image& sourceOf(const Image* image) {
  while (image->child_count()) image = image->child(0);
  return *image;
}

Ref<LXImage> imageOfSurface(const SurfaceNode& node, PixelFormat format) {
  const Ref<Plexa>& surface = node.surface();
  const AlphaMode alpha = node.modes().alpha;
  const bool straight = alpha == AlphaMode::Unpremultiplied || alpha == AlphaMode::UnpremultipliedClearEdges;
  if (node.alpha_one()) format = format_with_x_for_format(format);
  if (format_LXBitmapInfo(format, true) == invalid_LXBitmapInfo) return nullptr;

  Ref<LXImage> copy;  // a copy, because the next video frame may be written into the same surface
  const PlexaStatus status =
      SurfaceApplyPlaneReadOnlyBlock(surface, [&](uint8_t* base, size_t, uint64_t w, uint64_t h, uint64_t rowBytes) {
        const auto bitmap = make<Bitmap>(base, w, h, rowBytes, format, nullptr);
        bitmap->premultiplied = !straight;
        copy = bitmap->create_LXImage();
      });
  if (status != kPlexaSuccess) vl_logger_render().log(BWLog::Error, "Could not access surface.");
  return copy;
}

Ref<LXImage> imageOf(const Cut& cut, const RequestedPicture& p) {
  // The format that the application gave for the pixels, which can differ from that of their surface.
  const PixelFormat format = sourceOf(p.mirrored->_internalRepresentation()).output_format();
  if (!canStandFor(format, cut, p.format)) return nullptr;
  // If the texture decodes sRGB, the source's pixels aren't those of the image.
  if (const auto* node = object_cast<LXNode>(cut.source);
      node && !node->texture().srgb && LXRectContainsRect(node->extent_unclamped(), cut.rect) &&
      node->modes().is_straight() == (alpha_mode_from_LXImage(node->image()) == AlphaMode::Unpremultiplied))
    return LXImageCreateWithImageInRect(node->image(), cut.rect);
  if (const auto* node = object_cast<SurfaceNode>(cut.source);
      node && !node->texture().srgb && node->extent_unclamped() == cut.rect)
    return imageOfSurface(*node, format);
  return nullptr;
}

}  // namespace

Ref<LXImage> unchangedSource(const RequestedPicture& p) {
  const Ref<Image> image(p.mirrored->_internalRepresentation());
  if (!image->source_passthrough() || sourceOf(image.get()).type() == Type::ProviderImage ||
      p.context->_isInsideOwnRender() || LXRectIntegral(p.rect) != p.rect ||
      !LXRectContainsRect(p.mirrored->extent(), p.rect))
    return nullptr;
  Ref<LXImage> result;
  p.context->_renderInTurn([&](const Ref<Context>& context) {
    constexpr const char* kName = "create_lximage_check";
    context->beginFrame(p.rect);
    const SignpostTimer timer(vl_signpost_log_render(), context->index(), 0, kName, 0);
    const OutputRequest request{.name = kName,
                                .rect = {0, 0, p.rect.width, p.rect.height},
                                .colorSpace = p.space,
                                .format = p.format,
                                .transform = Affine(1, 0, 0, 1, -p.rect.x, -p.rect.y)};
    const Ref<Node> root = prepare_initial_graph(*context, image, request).node;
    if (!root) return;
    result = imageOf(cutBelow(root.get(), request.rect), p);
    traverse_releasing_resources(root.get());
  });
  const auto space = p.taggedSpace();
  return LXColorSpaceEqualToColorSpace(result->colorSpace(), space) ? result
                                                                    : LXImageCreateCopyWithColorSpace(result, space);
}
