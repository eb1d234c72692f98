/*
 * Checks the images at the bottom of a recipe: surfaces, pictures in memory and tiled providers.
 * Two tests render them with a context whose unsupported formats force extra nodes above the leaf,
 * and compare the chain of nodes or the surface that the leaf ends up with. The other two ask the
 * images directly for their digest, headroom, colour space and description. The helpers create new
 * pixels on each call, so images are equal only where a test passes the same content digest or the
 * same picture.
 */
#include "image/source-images.h"

#include <gtest/gtest.h>

#include "format/pixel-format-type.h"
#include "graph/nodes/sources/lx-node.h"
#include "graph/nodes/sources/surface-node.h"
#include "support/graphs.h"
#include "support/log-capture.h"
#include "surface/surface.h"

namespace VL {
namespace {

Ref<Image> surfaceImage(PixelFormat f, SourceModes modes = {}, ImageLeafContentDigest digest = 0, int32_t matrix = 0) {
  // The surface's own type only approximates `f`, so the image is given the exact format as well.
  const Ref<Plexa> s = CreateSurface(20, 10, 0, PixelFormatType_approx_from_format(f), false);
  return make<SurfaceImage>(s, digest, f, 0, matrix, nullptr, modes);
}

// Four components to a pixel and 4 pixels to a row make 16 * bits / 8 = bits * 2 bytes, and two
// rows take bits * 4: 32 bytes for 8 bits.
Ref<LXImage> lxImage(size_t bits, LXBitmapInfo info) {
  return LXImageCreate({.width = 4,
                        .height = 2,
                        .bitsPerComponent = bits,
                        .bitsPerPixel = 4 * bits,
                        .bytesPerRow = bits * 2,
                        .colorSpace = LXColorSpaceCreateWithName(kLXColorSpaceSRGB),
                        .bitmapInfo = info},
                       LXDataProviderCreateWithData(BWData::withBytes(std::string(bits * 4, 'x').data(), bits * 4)));
}

// The graph's kinds from the top down to the leaf.
std::string kinds(const Node* node) {
  std::string text;
  // Follows the first child only, which is enough for the chains without branches that a single
  // source yields.
  for (; node; node = node->child(0)) text += (text.empty() ? "" : " ") + std::string(name_for_type(node->type()));
  return text;
}

}  // namespace

TEST(SourceImages, BecomeNodesThatTheContextReads) {
  // The surface is 20 x 10, so `beyond` starts 5 pixels to the left of it and shows what happens
  // at the edge.
  const LXRect inside{2, 2, 5, 5}, beyond{-5, 0, 15, 5};
  const SourceModes clamped{.edge = EdgeMode::Clamp}, straight{.alpha = AlphaMode::Unpremultiplied},
      ignored{.alpha = AlphaMode::Ignored}, clear{.alpha = AlphaMode::PremultipliedClearEdges};
  const struct {
    PixelFormat format;
    SourceModes modes;
    LXRect rect;
    std::set<PixelFormat> unsupported;
    // RGBA8 lets the leaf return clear pixels beyond its edge by itself. RGB8 has no alpha to do
    // that, so a crop is put above, unless the mode asks for clamping. Ignored alpha gets its crop
    // even for a request that lies inside.
    const char* kinds;
    EdgeMode edge = EdgeMode::Clamp;
  } cases[] = {
      {kVLFormatRGBA8, {}, inside, {}, "SurfaceNode"},
      {kVLFormatRGBA8, {}, beyond, {}, "SurfaceNode", EdgeMode::Black},
      {kVLFormatRGB8, {}, beyond, {}, "CropNode SurfaceNode"},
      {kVLFormatRGB8, clamped, beyond, {}, "SurfaceNode"},
      {kVLFormatRGBA8, clear, beyond, {}, "SurfaceNode"},
      {kVLFormatRGBA8, {}, inside, {kVLFormatRGBA8}, "SwizzleNode SurfaceNode"},
      {kVLFormatRGB8, {}, inside, {kVLFormatRGB8}, "ConvertNode SurfaceNode"},
      {kVLFormatRGBA8, straight, inside, {}, "PremultiplyNode SurfaceNode"},
      {kVLFormatRGBA8, ignored, inside, {}, "CropNode SwizzleNode SurfaceNode"},
      {kVLFormatYCC420f, {}, inside, {}, "ColorMatrixNode SurfaceNode"},
  };
  for (auto& c : cases) {
    const Ref<GraphContext> context = make<GraphContext>();
    context->unsupported = c.unsupported;
    const Ref<Node> node = render_graph(surfaceImage(c.format, c.modes), c.rect, *context);
    EXPECT_EQ(kinds(node.get()), c.kinds) << name_for_format(c.format) << " " << c.rect.x;
    // The cast below needs the bottom of the chain to be a leaf node, which the comparison of
    // kinds has just checked.
    const Node* leaf = node.get();
    while (leaf->child(0)) leaf = leaf->child(0);
    EXPECT_EQ(static_cast<const LeafNode*>(leaf)->modes().edge, c.edge) << name_for_format(c.format) << " " << c.rect.x;
  }

  const Ref<GraphContext> context = make<GraphContext>();
  // Unlike RGB8 and RGBA8 above, this format has no replacement: the render logs the reason and
  // returns a fill.
  context->unsupported = {kVLFormatYCC420f};
  LogCapture log;
  EXPECT_EQ(kinds(render_graph(surfaceImage(kVLFormatYCC420f), inside, *context).get()), "FillNode");
  EXPECT_TRUE(log.has("Render failed because a pixel format YCC420f is not supported."));
}

TEST(SourceImages, AreEqualIfTheyHaveTheSameContentDigest) {
  // Without a content digest, each surface counts as different, even if it was made in the same
  // way.
  EXPECT_NE(surfaceImage(kVLFormatRGBA8)->digest(), surfaceImage(kVLFormatRGBA8)->digest());
  EXPECT_EQ(surfaceImage(kVLFormatRGBA8)->recipe_digest(), surfaceImage(kVLFormatRGBA8)->recipe_digest());
  EXPECT_EQ(surfaceImage(kVLFormatRGBA8, {}, 7)->digest(), surfaceImage(kVLFormatRGBA8, {}, 7)->digest());
  // The matrix decides which colours come out of the same bytes, so it has to be part of the
  // digest.
  EXPECT_NE(surfaceImage(kVLFormatYCC420f, {}, 7, 601)->digest(), surfaceImage(kVLFormatYCC420f, {}, 7, 709)->digest());
  const Ref<LXImage> picture = lxImage(8, 1);
  const auto leaf = [&](const Ref<LXImage>& i) {
    return make<LXImageLeaf>(i, 0.f, 0, nullptr, SourceModes())->digest();
  };
  EXPECT_EQ(leaf(picture), leaf(picture));
  // The bytes are the same, but a picture is known by its identity and not by its contents.
  EXPECT_NE(leaf(picture), leaf(lxImage(8, 1)));
}

TEST(SourceImages, KnowTheirAlphaHeadroomAndSpace) {
  const Ref<LXImageLeaf> straight =
      make<LXImageLeaf>(lxImage(8, 3), 0.f, 0, nullptr, SourceModes{.alpha = AlphaMode::UnpremultipliedClearEdges});
  EXPECT_EQ(straight->headroom(), 1);
  EXPECT_FALSE(straight->colorspace());  // the conversion above it has the colour space
  EXPECT_NE(
      printed([&](FILE* f) { straight->print_for_graph_core(f, {}); }).find("RGBA8 4x2 alpha_unpremul-clear-edges"),
      std::string::npos);
  // Nothing is declared and 16-bit components may go above 1, so the headroom is 0, for unknown.
  EXPECT_EQ(make<LXImageLeaf>(lxImage(16, 0x1101), 0.f, 0, nullptr, SourceModes())->headroom(), 0);
  EXPECT_EQ(make<LXImageLeaf>(lxImage(8, 1), 2.5f, 0, nullptr, SourceModes())->headroom(), 2.5f);
  EXPECT_EQ(surfaceImage(kVLFormatRGBA8)->headroom(), 1);
  EXPECT_EQ(surfaceImage(kVLFormatRGBAh)->headroom(), 0);

  // Declares a headroom of 4 for each format. RGBA8 still reports 1, as its bytes can't hold more,
  // while halves keep the 4.
  const auto provider = [](PixelFormat f, int32_t matrix) {
    const Provider source{.name = "name",
                          .size = {100, 60},
                          .grid = Tileable::TileRectGridMakeEqualSizedTilesWithImageSize(32, 32, 100, 60),
                          .format = f};
    return make<ProviderImage>(source, 0, 4.f, matrix, nullptr, SourceModes());
  };
  EXPECT_EQ(provider(kVLFormatRGBA8, 0)->headroom(), 1);
  EXPECT_EQ(provider(kVLFormatRGBAh, 0)->headroom(), 4);
  const Ref<Image> video = provider(kVLFormatYCC420f, 709);
  // The index is given to the image when it is made, so the expected text has to ask for it.
  EXPECT_EQ(printed([&](FILE* f) { video->print_for_graph_core(f); }),
            "provider " + std::to_string(video->index()) + ":name YCC420f-709 tile 32");
}

TEST(SourceImages, GiveACachedGraphTheirOwnPixels) {
  const Ref<GraphContext> context = make<GraphContext>();
  context->unsupported = {kVLFormatRGBA8};  // so that the leaf lies under a swizzle
  const Ref<Image> first = surfaceImage(kVLFormatRGBA8), second = surfaceImage(kVLFormatRGBA8);
  ImageToNodeMap nodes;
  const Ref<Node> node = render_graph(first, {0, 0, 5, 5}, *context, &nodes);
  // Files the finished graph under 99, the key by which the next call replaces the first image by
  // the second.
  nodes.add_ImageDigestForRG_to_node(99, node);
  Image::restore_borrowed({{99, second.get()}}, nodes);
  // The leaf has to point to the second surface itself; an equal one would not do.
  EXPECT_EQ(object_cast<SurfaceNode>(node->child(0))->surface(), object_cast<SurfaceImage>(second.get())->surface());
}

}  // namespace VL
