/*
 * Checks that prune_crops drops a crop only if no requested pixel changes and nobody else reads
 * it. Each case stacks film, decoding, crop, encoding and perhaps an affine node, prunes for the
 * asked rectangle, and then compares pointers to see whether the encoding node reads the crop or
 * the layer below it.
 */
#include "render/crop-pruning.h"

#include <gtest/gtest.h>

#include "graph/nodes/affine-node.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/srgb-node.h"
#include "support/graphs.h"

namespace VL {
namespace {

constexpr LXRect kFrame{0, 0, 16, 12};

// A layer is larger than the frame, to which a crop cuts it.
TEST(CropPruning, RemovesOnlyCropsThatCutNoRequestedPixels) {
  // `turned` maps y to 12 - y, so the frame lands on itself. A request for rows 0 to 8 then needs
  // rows 4 to 12 of the crop's input, and a crop to rows 0 to 8 would cut the last four.
  const Affine turned(1, 0, 0, -1, 0, 12), zoomed(1.5, 0, 0, 1.5, 0, 0);
  const struct {
    const char* name;
    LXRect crop, asked;
    const Affine* above = nullptr;
    bool isShared = false, stays = true;
  } cases[] = {
      {"the frame", kFrame, kFrame, nullptr, false, false},
      {"a part of it", kFrame, {3, 2, 5, 4}, nullptr, false, false},
      {"the frame, top row first", kFrame, kFrame, &turned, false, false},
      {"more than the frame", kFrame, {0, 0, 17, 12}},
      {"what lies elsewhere after a turn", {0, 0, 16, 8}, {0, 0, 16, 8}, &turned},
      {"pixels that the crop fades", {0.5, 0, 16, 12}, kFrame},
      {"places between its pixels", kFrame, kFrame, &zoomed},
      {"a crop that others read, too", kFrame, kFrame, nullptr, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const auto film = make<TestSource>("film", LXRect{-5, 0, 40, 12});
    const Ref<Node> layer = make<SRGBNode>(make<TestSource::Leaf>(*film), Curve::Decode);
    const Ref<Node> crop = make<CropNode>(layer, c.crop);
    if (c.isShared) crop->setMultiUse();
    Ref<Node> root = make<SRGBNode>(crop, Curve::Encode);
    if (c.above) root = make<AffineNode>(root, *c.above);
    root = prune_crops(root, c.asked);
    const Node* below = c.above ? root->child(0)->child(0) : root->child(0);
    EXPECT_EQ(below, c.stays ? crop.get() : layer.get());
  }
  // Nested crops must both go in one call, even with a crop as the root, which makes the layer
  // itself the new root.
  const Ref<Node> layer = make<SRGBNode>(make<TestSource::Leaf>(*make<TestSource>("film", kFrame)), Curve::Decode);
  EXPECT_EQ(prune_crops(make<CropNode>(make<CropNode>(layer, kFrame), kFrame), kFrame), layer);
}

}  // namespace
}  // namespace VL
