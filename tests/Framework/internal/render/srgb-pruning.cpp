/*
 * Checks when prune_input_srgb lets a texture decode sRGB itself instead of leaving that to nodes
 * of the graph. Each test builds a small graph over one SurfaceNode, prunes it from the root, and
 * then looks at the texture's srgb setting and at the nodes that remain. The first varies the
 * readers of the source, the second puts a rotation above a decode between changes of alpha.
 */
#include "render/srgb-pruning.h"

#include <gtest/gtest.h>

#include "format/pixel-format-type.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/premultiply-node.h"
#include "graph/nodes/processors/processor-node.h"
#include "graph/nodes/sources/surface-node.h"
#include "graph/nodes/srgb-node.h"
#include "graph/nodes/swizzle-node.h"
#include "support/graph-context.h"
#include "surface/surface.h"

namespace VL {
namespace {

// Claims support for all formats, so that the outcome depends on the graph alone.
struct DecodingContext final : GraphContext {
  bool supports_sRGB_texture_for_format(PixelFormat, uint8_t) const override { return true; }
};

TEST(SRGBPruning, LetsATextureDecodeOnlyForAllItsReaders) {
  // The setting belongs to the texture that all readers share, so one reader without a decode is
  // enough to rule it out. An empty string stands for a reader of the source itself.
  const struct {
    std::vector<std::string> readers;  // from the source up: s swizzles, d decodes
    bool decodes;
  } cases[] = {
      {{"d"}, true},       {{"sd"}, true},      {{"d", "sd"}, true},  {{"d", ""}, false},
      {{"sd", ""}, false}, {{"d", "s"}, false}, {{"sd", "s"}, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::PrintToString(c.readers));
    const auto surface = CreateSurface(4, 4, 0, PixelFormatType_from_format(kVLFormatBGRA8), false);
    const auto source = make<SurfaceNode>(1, surface, 0, kVLFormatBGRA8, SourceModes());
    std::vector<Ref<Node>> readers;
    for (const std::string& steps : c.readers) {
      Ref<Node> node = source;
      // The swizzle comes first, so "sd" decodes what was swizzled.
      if (steps.starts_with('s')) node = make<SwizzleNode>(node, kSwizzle_rgb1);
      if (steps.ends_with('d')) node = make<SRGBNode>(node, Curve::Decode);
      readers.push_back(node);
    }
    const auto root = make<ProcessorNode>(readers, Processor(), source->extent(), kVLFormatRGBAh);
    prune_input_srgb(*make<DecodingContext>(), root.get());
    EXPECT_EQ(source->texture().srgb, c.decodes);
    for (const Ref<Node>& reader : readers)
      if (const auto* curve = object_cast<SRGBNode>(reader.get())) EXPECT_EQ(curve->is_identity(), c.decodes);
  }
}

TEST(SRGBPruning, LetsTransformsInterpolateLinearLight) {
  for (const bool shared : {false, true}) {  // with a reader that wants the colours as they are stored
    SCOPED_TRACE(shared);
    const auto surface = CreateSurface(4, 4, 0, PixelFormatType_from_format(kVLFormatBGRA8), false);
    const auto source = make<SurfaceNode>(1, surface, 0, kVLFormatBGRA8, SourceModes{.decodesUnderAlpha = true});
    const auto straight = make<PremultiplyNode>(source, Alpha::Unpremultiply);
    const auto light = make<PremultiplyNode>(make<SRGBNode>(straight, Curve::Decode), Alpha::Premultiply);
    EXPECT_EQ(light->seamless(), LXRectInfinite);
    const auto turned = make<AffineNode>(light, Affine(0.6, 0.8, -0.8, 0.6, 0, 0));
    // The second reader decides the case: the source itself wants stored colours, while light
    // wants the same linear ones as the rotation.
    const Ref<Node> other = shared ? Ref<Node>(source) : Ref<Node>(light);
    const auto root =
        make<ProcessorNode>(std::vector<Ref<Node>>{turned, other}, Processor(), source->extent(), kVLFormatRGBAh);
    prune_input_srgb(*make<DecodingContext>(), root.get());
    EXPECT_EQ(source->texture().srgb, shared ? 0 : TextureDescriptor::kUnderAlpha);
    const Node* read = turned->child(0);
    // If shared, the texture can't decode, so the rotation reads light through a NoopNode.
    // Otherwise the chain of three nodes shrinks to one SRGBNode right above the source, and both
    // inputs of the root end up with it.
    EXPECT_EQ(read->type(), shared ? Type::NoopNode : Type::SRGBNode) << "An intermediate has the light that is mixed.";
    EXPECT_EQ(read->child(0), shared ? static_cast<Node*>(light.get()) : source.get());
    EXPECT_EQ(root->child(1), shared ? source.get() : read);
    if (!shared) EXPECT_EQ(read->output_depth(), 0) << "Light under alpha doesn't fit 8 bits.";
  }
}

}  // namespace
}  // namespace VL
