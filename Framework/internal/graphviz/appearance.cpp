/*
 * Chooses how an image or render node looks in a drawn graph and, on request, finds the picture to
 * show in it. One switch over the object's type gives shape and colour together, and the two
 * public getters each return one half. For pictures, content_of() finds the source's image or
 * builds one from its surface or texture, and read_as() then corrects how the alpha channel is
 * described.
 */
#include "graphviz/appearance.h"

#include "Lattix/ColorSpace.h"
#include "core/settings.h"
#include "gpu/quarn-utilities.h"
#include "graph/nodes/sources/lx-node.h"
#include "graph/nodes/sources/surface-node.h"
#include "graph/nodes/swizzle-node.h"
#include "graph/programs/program-node.h"
#include "image/geometric-images.h"
#include "image/kernel-images.h"
#include "image/pixel-images.h"
#include "image/source-images.h"
#include "image/texture-image.h"
#include "surface/surface-image.h"

namespace VL {

namespace {

struct Look {
  VLPWShape shape;
  VLPWColor color;
};

// Sources are rectangles, objects that run code are octagons, and markers are hexagons. Red ones change colours, green
// ones move pixels, and blue ones may do both.
Look look_of(const GraphObject& object) {
  using enum VLPWShape;
  using enum VLPWColor;
  // Pale red stands for kernels whose result does not depend on position, and full red for the
  // others.
  const auto by_position = [](bool invariant) { return Look{Octagon, invariant ? PaleRed : Red}; };
  // A simple swizzle looks like the other colour operations, any other like a marker.
  const auto swizzle = [](bool simple) { return simple ? Look{Rounded, PaleRed} : Look{Hexagon, PaleGray}; };
  // The static casts below rely on the type tag alone, so a tag must be returned only by the class
  // that its case casts to.
  switch (object.type()) {
    case Type::LXImage:
    case Type::LXNode:
    case Type::ProviderImage:
    case Type::ProviderNode:
    case Type::SurfaceImage:
    case Type::SurfaceNode: return {VLPWShape::Rectangle, PaleMagenta};
    case Type::TextureImage:
    case Type::TextureNode: return {VLPWShape::Rectangle, Magenta};

    case Type::FillImage:
    case Type::FillNode: return {Octagon, PaleRed};
    case Type::ColorKernelImage:
      return by_position(static_cast<const KernelImage&>(object).kernel().position_invariant());
    case Type::ColorKernelNode:
      return by_position(static_cast<const KernelNode&>(object).kernel().position_invariant());
    case Type::WarpKernelImage:
    case Type::WarpKernelNode: return {Octagon, Green};
    case Type::GeneralKernelImage:
    case Type::GeneralKernelNode: return {Octagon, Blue};
    case Type::ProcessorImage:
    case Type::ProcessorNode:
    case Type::ConvertNode: return {Octagon, DarkGray};
    // The root of the program decides: gray if it is a processor, pale yellow for all others.
    case Type::ProgramNode:
      return {Octagon,
              static_cast<const ProgramNode&>(object).root()->type() == Type::ProcessorNode ? Gray : PaleYellow};

    case Type::AffineImage:
      // Affine images whose quality is left to the context are paler than those that set their
      // own.
      return {Rounded,
              static_cast<const AffineImage&>(object).quality() == AffineImage::Quality::Context ? PaleGreen : Green};
    case Type::AffineNode:
    case Type::ClampImage:
    case Type::ClampNode: return {Rounded, Green};
    case Type::CropImage:
    case Type::CropNode: return {Rounded, Red};
    case Type::ClampToAlphaImage:
    case Type::ClampToAlphaNode:
    case Type::ClampToZeroToOneNode:
    case Type::ColorMatchImage:
    case Type::ColorMatrixImage:
    case Type::ColorMatrixNode:
    case Type::CurveNode:
    case Type::GammaImage:
    case Type::GammaNode:
    case Type::PremultiplyImage:
    case Type::PremultiplyNode:
    case Type::SRGBImage:
    case Type::SRGBNode:
    case Type::TagColorSpaceImage: return {Rounded, PaleRed};
    case Type::SwizzleImage: return swizzle(static_cast<const SwizzleImage&>(object).isSimple());
    case Type::SwizzleNode: return swizzle(static_cast<const SwizzleNode&>(object).isSimple());

    case Type::SampleModeImage:
    case Type::SampleModeNode: return {Hexagon, PaleGray};
    case Type::NoopImage:
    case Type::NoopNode: return {Hexagon, Gray};
    // A type without a case of its own ends up here, so a new one is drawn as a plain gray box
    // until it is added above.
    default: return {Rounded, Gray};
  }
}

// Surfaces and textures don't say how their alpha is stored, so it is set here.
Ref<LXImage> read_as(const Ref<LXImage>& image, const SourceModes& modes) {
  const bool straight =
                 modes.alpha == AlphaMode::Unpremultiplied || modes.alpha == AlphaMode::UnpremultipliedClearEdges,
             opaque = modes.alpha == AlphaMode::Opaque || modes.alpha == AlphaMode::Ignored;
  const bool first = image->alphaInfo() == kLXImageAlphaPremultipliedFirst,
             last = image->alphaInfo() == kLXImageAlphaPremultipliedLast;
  // Only images marked as premultiplied are relabelled. Those in other layouts, and modes that are
  // neither straight nor opaque, return the image as it is.
  if (!(straight || opaque) || !(first || last)) return image;
  LXImageDescription d = image->details();
  // Clears only the alpha bits, so that the other flags in the bitmap info survive. The pixels are
  // not converted: the new image reads the same data provider under another description.
  d.bitmapInfo &= ~kLXBitmapAlphaInfoMask;
  // Keeps the alpha channel's place: premultiplied last becomes "none, skip last" for opaque modes
  // and plain "last" for straight ones.
  d.bitmapInfo |= opaque  ? first ? kLXImageAlphaNoneSkipFirst : kLXImageAlphaNoneSkipLast
                  : first ? kLXImageAlphaFirst
                          : kLXImageAlphaLast;
  return LXImageCreate(d, image->dataProvider());
}

Ref<LXImage> image_of(const Ref<Plexa>& surface) { return surface ? SurfaceCreateLXImage(surface, nullptr) : nullptr; }

Ref<LXImage> image_of(const ClientTexture& client) {
  // A surface is preferred, as it needs no copy into a buffer made here.
  if (client.surface) return image_of(client.surface);
  const auto texture = as<QRNTexture>(client.object);
  const uint32_t info = format_LXBitmapInfo(client.format, true);
  // Null if the client's object is no Quarn texture, or if its format can't be described as a
  // bitmap.
  if (!texture || info == invalid_LXBitmapInfo) return nullptr;
  // The row size follows from format and width, without padding. The same value sizes the buffer,
  // is the stride of the copy and describes the image, so the three must change together. The
  // image is labelled sRGB for every format.
  const LXImageDescription d{.width = texture->width(),
                             .height = texture->height(),
                             .bitsPerComponent = static_cast<size_t>(format_bits_per_component(client.format)),
                             .bitsPerPixel = static_cast<size_t>(format_bits_per_pixel(client.format)),
                             .bytesPerRow = format_bytes_per_row(client.format, texture->width()),
                             .colorSpace = LXColorSpaceCreateWithName(kLXColorSpaceSRGB),
                             .bitmapInfo = info};
  uint8_t* bytes = nullptr;
  // Hands out a pointer into the data's own storage, which the copy below fills before the image
  // is made.
  const auto data = BWData::withLength(d.bytesPerRow * d.height, &bytes);
  if (!data) return nullptr;
  VLQuarnTextureGetBytes(texture, bytes, d.bytesPerRow);
  return LXImageCreate(d, LXDataProviderCreateWithData(data));
}

// Null for objects that are not sources. Images from Lattix are returned as they are, while
// surfaces and textures pass through read_as() with the modes of their object.
Ref<LXImage> content_of(const GraphObject& object) {
  if (const auto* image = object_cast<LXImageLeaf>(&object)) return image->image();
  if (const auto* node = object_cast<LXNode>(&object)) return node->image();
  if (const auto* image = object_cast<SurfaceImage>(&object))
    return read_as(image_of(image->surface()), image->modes());
  if (const auto* node = object_cast<SurfaceNode>(&object)) return read_as(image_of(node->surface()), node->modes());
  if (const auto* image = object_cast<TextureImage>(&object))
    return read_as(image_of(image->texture()), image->modes());
  if (const auto* node = object_cast<TextureNode>(&object)) return read_as(image_of(node->source()), node->modes());
  return nullptr;
}

}  // namespace

VLPWShape shape_for_graphviz(const GraphObject& object) { return look_of(object).shape; }
VLPWColor color_for_graphviz(const GraphObject& object) { return look_of(object).color; }

void graphviz_add_images(const GraphObject& object, VLPWNode& node) {
  // The content is looked up only when the setting is on, so that drawing a graph doesn't copy
  // textures otherwise. For objects that are not sources the image passed on is null.
  if (VL_PRINT_TREE_dump_inputs()) VLPWNodeAddImage(node, content_of(object));
}

}  // namespace VL
