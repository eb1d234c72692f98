/*
 * Checks the nodes through which a render graph reads its sources, along with the tile grids and
 * samplers that go with them. Most test pixels hold their own position, so one pixel of a result
 * tells which place in the source it came from. Nodes over a surface, a provider and an image are
 * asked for regions with surfaceForROI, and the tests compare pixels and look at which rectangles
 * the provider had to fill. Further tests cover how add_roi records and joins regions, when a
 * digest changes and what follows a failure.
 */
#include <gtest/gtest.h>

#include "device/surface-cache.h"
#include "format/pixel-format-type.h"
#include "graph/nodes/sources/lx-node.h"
#include "graph/nodes/sources/provider-node.h"
#include "graph/nodes/sources/source-failure.h"
#include "graph/nodes/sources/surface-node.h"
#include "graph/programs/program-node.h"
#include "graph/programs/texture-sampler.h"
#include "support/graphs.h"
#include "support/log-capture.h"
#include "surface/planes.h"

namespace VL {
namespace {

Queue queue() { return work::Queue::create("fill"); }

// Each pixel holds its own position.
uint32_t pixelAt(uint64_t x, uint64_t y) { return static_cast<uint32_t>(x | y << 16); }
// Steps by the surface's own bytes per row, which may be more than the width needs. The position
// counts from the corner of the surface, not of the source it was copied from.
uint32_t pixel(const SurfaceUse& s, uint64_t x, uint64_t y) {
  const auto* base = static_cast<const uint8_t*>(PlexaGetBaseAddress(s.surface()));
  return reinterpret_cast<const uint32_t*>(base + y * PlexaGetBytesPerRow(s.surface()))[x];
}
Ref<Plexa> surface(uint64_t width, uint64_t height) {
  const Ref<Plexa> s = CreateSurface(width, height, 0, pixelFormatType("RGBA"), false);
  SurfaceApplyPlaneBlock(s, [](uint8_t* base, size_t, uint64_t w, uint64_t h, uint64_t rowBytes) {
    for (uint64_t y = 0; y < h; y++)
      for (uint64_t x = 0; x < w; x++) reinterpret_cast<uint32_t*>(base + y * rowBytes)[x] = pixelAt(x, y);
  });
  return s;
}

// Returns a provider of these pixels, which adds each requested rectangle to the list.
ProviderBlock provider(std::vector<IRect>* asked) {
  // The memory begins at the requested rectangle, so the address uses i and j alone while the
  // value adds x and y. The list is held by pointer and must outlive the block; null means that
  // nothing is recorded.
  return [asked](void* memory, uint64_t, uint64_t rowBytes, uint64_t x, uint64_t y, uint64_t width, uint64_t height) {
    if (asked) asked->push_back({static_cast<int32_t>(x), static_cast<int32_t>(y), width, height});
    for (uint64_t j = 0; j < height; j++)
      for (uint64_t i = 0; i < width; i++)
        reinterpret_cast<uint32_t*>(static_cast<uint8_t*>(memory) + j * rowBytes)[i] = pixelAt(x + i, y + j);
  };
}
Ref<ProviderNode> providerNode(ProviderBlock block, TileGrid grid, PixelFormat format = kVLFormatRGBA8,
                               const PixelMemory& memory = {}) {
  // Each node gets a new index, from 1001 on, so that no two of them pass for the same image.
  static ImageIndex image = 1000;
  // The size is fixed, so a grid passed in has to fit 100 by 60. An empty grid stands for an image
  // without tiles.
  const Provider provider{.write = std::move(block),
                          .size = {100, 60},
                          .grid = std::move(grid),
                          .format = format,
                          .memory = memory,
                          .fillQueue = queue()};
  return make<ProviderNode>(++image, 0, provider, ProviderNode::FormatConversion(format), SourceModes());
}

}  // namespace

TEST(TileGrid, CoversTheImage) {
  const TileGrid grid = Tileable::TileRectGridMakeEqualSizedTilesWithImageSize(1024, 1024, 2500, 1000);
  ASSERT_EQ(grid.columns(), 3u);
  ASSERT_EQ(grid.rows(), 1u);
  // The grid keeps the full tile size even where the tile passes the image's edge: this one ends
  // at 3072 although the image is 2500 wide. Cutting it off is left to the node, as tileRect shows
  // below.
  EXPECT_EQ(grid.tile(2, 0), (IRect{2048, 0, 1024, 1024}));
  EXPECT_FALSE(grid.findHasVaryingTileSizes());

  using Sizes = std::vector<uint64_t>;
  const auto varies = [](Sizes widths, Sizes heights) {
    return Tileable::TileRectGridMakeFromWidthAndHeightArrays(widths, heights).findHasVaryingTileSizes();
  };
  // Unequal sizes don't count as varying in every case: 512, 512, 300 and 100, 200, 200 do, but
  // 600, 512, 512 and a mere 100, 200 don't.
  EXPECT_TRUE(varies({512, 512, 300}, {256}));
  EXPECT_FALSE(varies({600, 512, 512}, {256}));
  EXPECT_FALSE(varies({512}, {100, 200}));
  EXPECT_TRUE(varies({512, 512}, {100, 200, 200}));

  const Ref<ProviderNode> node =
      providerNode(provider(nullptr), Tileable::TileRectGridMakeEqualSizedTilesWithImageSize(64, 64, 100, 60));
  // The second tile begins at 64, which leaves 100 - 64 = 36 columns, and its height is cut from
  // 64 to 60.
  EXPECT_EQ(node->tileRect(1, 0), (IRect{64, 0, 36, 60}));
  LogCapture log;
  // Tiles are counted from 0, so 2 is one past the last column. That gives a null rectangle and a
  // message instead of a failure.
  EXPECT_EQ(node->tileRect(2, 0), IRectNull);
  EXPECT_TRUE(log.has("Requested tile 2 0 but only have 2"));

  const TileGrid uneven = Tileable::TileRectGridMakeFromWidthAndHeightArrays({10, 20, 30}, {50, 10});
  // The result holds the first column and row, then how many of each. Columns begin at 0, 10 and
  // 30, rows at 0 and 50. From x = 10 to 30 is exactly column 1, as an edge that merely touches a
  // tile doesn't count, while y = 49 to 51 meets both rows.
  EXPECT_EQ(uneven.meeting({10, 49, 20, 2}), (IRect{1, 0, 1, 2}));
  EXPECT_EQ(uneven.meeting({9, 50, 22, 10}), (IRect{0, 1, 3, 1}));
  EXPECT_EQ(uneven.meeting({0, 0, 60, 60}), (IRect{0, 0, 3, 2}));
}

TEST(Leaf, RecordsRegionsInsideItsSource) {
  // With Black, what lies outside the source is cut away. With Clamp, a request beside the source
  // needs the nearest edge: from x = 1200 the last column, 999, is recorded. A request may also
  // grow to the whole source, but its share of the area doesn't decide that alone: 900 of 1000
  // grows, 4900 of 5000 stays, and 4998 of 5000 grows.
  const struct {
    EdgeMode edge;
    LXRect asked, recorded;
    double side = 1000;
  } cases[] = {
      {EdgeMode::Black, {0, 0, 900, 900}, {0, 0, 1000, 1000}},
      {EdgeMode::Black, {0, 0, 500, 500}, {0, 0, 500, 500}},
      {EdgeMode::Black, {-50, 900, 100, 300}, {0, 900, 50, 100}},
      {EdgeMode::Clamp, {-50, 10, 50, 20}, {0, 10, 1, 20}},
      {EdgeMode::Clamp, {1200, 990, 50, 20}, {999, 990, 1, 10}},
      {EdgeMode::Clamp, LXRectInfinite, {0, 0, 1000, 1000}},
      {EdgeMode::Black, {0, 0, 4900, 4900}, {0, 0, 4900, 4900}, 5000},
      {EdgeMode::Black, {1, 1, 4998, 4998}, {0, 0, 5000, 5000}, 5000},
  };
  for (auto& c : cases) {
    const Ref<Plexa> s = CreateSurface(c.side, c.side, 0, pixelFormatType("L008"), false);
    const Ref<SurfaceNode> node = make<SurfaceNode>(1, s, 0, kVLFormatL8, SourceModes{.edge = c.edge});
    node->add_roi(0, 16384, c.asked, {});
    EXPECT_EQ(node->roi(), c.recorded) << c.asked.x << " " << c.asked.y << " " << c.asked.width;
    // A later request is answered with the recorded region that contains it, or with a null
    // rectangle. The single clamped column at x = 0 doesn't contain x = 5, for instance.
    EXPECT_EQ(node->find_matching_roi({5, 15, 1, 1}),
              LXRectContainsRect(c.recorded, {5, 15, 1, 1}) ? c.recorded : LXRectNull);
  }
}

// Such as a large image that is measured in parts, or reduced by many programs.
TEST(Leaf, IsReadInRegionsThatItsReadersHaveMemoryFor) {
  constexpr int kSide = 100, kAcross = 6, kPartsInBudget = 4;
  // Comes to 160000 bytes, enough for 4 of the 36 parts that make up the source.
  constexpr uint64_t kBudget = kPartsInBudget * kSide * kSide * 4;  // of four bytes a pixel
  const Ref<Plexa> pixels = surface(kAcross * kSide, kAcross * kSide);
  const Ref<SurfaceNode> reader = make<SurfaceNode>(1, pixels, 0, kVLFormatRGBA8, SourceModes());
  // Records all 36 parts on a new node and returns the area of its largest region, measured in
  // parts. A result of 1 means that nothing was joined.
  const auto largest = [&](bool isInTurn) {
    const Ref<SurfaceNode> source = make<SurfaceNode>(2, pixels, 0, kVLFormatRGBA8, SourceModes());
    // Says who reads the region. The loop changes one of its indices: regionIndex if the parts are
    // read in turn, tileIndex if they are tiles of the same region.
    parentROI link{.node = reader.get(), .roiIndex = 0, .tileIndex = 0, .childIndex = 0, .regionIndex = 0};
    for (int i = 0; i < kAcross * kAcross; ++i) {
      (isInTurn ? link.regionIndex : link.tileIndex) = i;
      // Integer arithmetic on purpose: part 8 has column 2 and row 1, so it begins at (200, 100).
      const double x = i % kAcross * kSide, y = i / kAcross * kSide;
      source->add_roi(kBudget, 16384, {x, y, kSide, kSide}, link);
    }
    double most = 0;
    for (const auto& entry : source->rois()) most = std::max(most, entry.rect.width * entry.rect.height);
    return most / (kSide * kSide);
  };
  EXPECT_EQ(largest(true), 1);  // one reader reads the regions in turn
  // Tiles may be joined, but the largest region has to stay below 8 parts, twice the budget,
  // instead of growing to all 36.
  EXPECT_LT(largest(false), 2 * kPartsInBudget);
}

TEST(SurfaceNode, GivesItsSurfaceOrACopyOfThePart) {
  const Ref<GraphContext> context = make<GraphContext>();
  const Ref<Plexa> whole = surface(100, 60);
  const Ref<SurfaceNode> node = make<SurfaceNode>(1, whole, 0, kVLFormatRGBA8, SourceModes());
  Tileable::Stats stats;
  // For nearly the whole source a copy isn't worth making, so the surface itself comes back.
  EXPECT_EQ(node->surfaceForROI(*context, {1, 1, 98, 58}, stats).surface(), whole);
  const SurfaceUse part = node->surfaceForROI(*context, {40, 20, 30, 10}, stats);
  ASSERT_TRUE(part);
  EXPECT_EQ(PlexaGetWidth(part.surface()), 30u);
  // The copy begins at (40, 20), so its pixel (29, 9) is the source's (69, 29).
  EXPECT_EQ(pixel(part, 29, 9), pixelAt(69, 29));
  // Just 10 by 10 pixels of this region lie inside the source; the last of them is (99, 59).
  const SurfaceUse beyond = node->surfaceForROI(*context, {90, 50, 30, 30}, stats);
  EXPECT_EQ(pixel(beyond, 9, 9), pixelAt(99, 59));
  // An infinite region has no surface that could hold it, so the result is empty.
  EXPECT_FALSE(node->surfaceForROI(*context, LXRectInfinite, stats));

  const auto digest = [&] {
    XXHashHelper hash;
    node->add_args_to_hash(hash, 0);
    return hash.digest();
  };
  const uint64_t before = digest();
  // Nothing is written between these two calls. The lock alone has to change the digest, as the
  // node can't tell whether someone wrote.
  PlexaLock(whole, 0);
  PlexaUnlock(whole, 0);
  EXPECT_NE(digest(), before) << "the pixels may have changed";

  // The chroma plane of a part begins at half the distance.
  const Ref<Plexa> video = CreateSurface(16, 16, 0, pixelFormatType("420f"), false);
  // Each byte holds 16 times its row plus its place in the row, for each plane separately.
  SurfaceApplyPlaneBlock(video, [](uint8_t* base, size_t plane, uint64_t, uint64_t h, uint64_t rowBytes) {
    for (uint64_t i = 0; i < h * rowBytes; i++) base[i] = static_cast<uint8_t>(i / rowBytes * 16 + i % rowBytes);
  });
  const Ref<SurfaceNode> videoNode = make<SurfaceNode>(1, video, 0, kVLFormatYCC420f, SourceModes());
  const SurfaceUse corner = videoNode->surfaceForROI(*context, {8, 4, 4, 4}, stats);
  // The region begins at (8, 4). In the first plane that is row 4, byte 8, or 72. In the second it
  // is row 2 and the fourth pair of bytes, counted from 0, which is byte 8 again, or 40.
  EXPECT_EQ(*static_cast<uint8_t*>(PlexaGetBaseAddressOfPlane(corner.surface(), 0)), 4 * 16 + 8);
  EXPECT_EQ(*static_cast<uint8_t*>(PlexaGetBaseAddressOfPlane(corner.surface(), 1)), 2 * 16 + 8);
}

TEST(ProviderNode, AsksForWholeTiles) {
  const Ref<GraphContext> context = make<GraphContext>();
  std::vector<IRect> asked;
  Tileable::Stats stats;
  const Ref<ProviderNode> tiled =
      providerNode(provider(&asked), Tileable::TileRectGridMakeEqualSizedTilesWithImageSize(40, 40, 100, 60));
  // The region runs from x = 30 to 50 and needs ten columns of each of two tiles. The provider is
  // asked for both tiles in full, from left to right, and the part is put together from them.
  const SurfaceUse part = tiled->surfaceForROI(*context, {30, 10, 20, 20}, stats);
  EXPECT_EQ(asked, (std::vector<IRect>{{0, 0, 40, 40}, {40, 0, 40, 40}}));
  EXPECT_EQ(pixel(part, 0, 0), pixelAt(30, 10));
  EXPECT_EQ(pixel(part, 19, 19), pixelAt(49, 29));

  asked.clear();
  // Without a grid the image is one tile, so a small part already makes the provider fill all 100
  // by 60 pixels. The later requests in the same frame are answered from that.
  const Ref<ProviderNode> whole = providerNode(provider(&asked), {});
  EXPECT_EQ(pixel(whole->surfaceForROI(*context, {30, 10, 20, 20}, stats), 19, 19), pixelAt(49, 29));
  EXPECT_EQ(pixel(whole->surfaceForROI(*context, {0, 0, 100, 60}, stats), 99, 59), pixelAt(99, 59));
  EXPECT_EQ(pixel(whole->surfaceForROI(*context, {0, 0, 100, 60}, stats), 1, 0), pixelAt(1, 0));
  EXPECT_EQ(asked, (std::vector<IRect>{{0, 0, 100, 60}})) << "once for all parts";
  // Pixels from a provider are kept for one frame; with the next number it has to be asked again.
  context->frameNumber++;
  whole->surfaceForROI(*context, {0, 0, 100, 60}, stats);
  EXPECT_EQ(asked.size(), 2u) << "another frame may show other pixels";

  asked.clear();
  std::vector<uint32_t> memory(100 * 60);
  for (uint64_t i = 0; i < memory.size(); i++) memory[i] = pixelAt(i % 100, i / 100);
  // The node reads through this pointer, so the vector has to live as long as the node is used.
  // The provider is passed as well, but merely to show that it isn't called; 400 is the length of
  // a row of 100 pixels.
  const Ref<ProviderNode> inMemory =
      providerNode(provider(&asked), {}, kVLFormatRGBA8,
                   {reinterpret_cast<const uint8_t*>(memory.data()), 4 * memory.size(), 400, 4});
  EXPECT_EQ(pixel(inMemory->surfaceForROI(*context, {30, 10, 20, 20}, stats), 19, 19), pixelAt(49, 29));
  EXPECT_TRUE(asked.empty()) << "what lies in memory is read there";
}

TEST(ProviderNode, ThreeDeepChannelsBecomeFour) {
  // Writes three values a pixel and ignores the requested x and y. The second rectangle below
  // therefore gives the expected numbers just if the provider is asked for the whole image and the
  // part is cut out afterwards.
  const Ref<ProviderNode> node = providerNode(
      [](void* memory, uint64_t, uint64_t rowBytes, uint64_t, uint64_t, uint64_t width, uint64_t height) {
        for (uint64_t y = 0; y < height; y++)
          for (uint64_t i = 0; i < 3 * width; i++)
            reinterpret_cast<uint16_t*>(static_cast<uint8_t*>(memory) + y * rowBytes)[i] =
                static_cast<uint16_t>(100 * y + i);
      },
      {}, kVLFormatRGB16);
  const Ref<GraphContext> context = make<GraphContext>();
  Tileable::Stats stats;
  for (const LXRect& r : {LXRect{0, 0, 100, 60}, LXRect{10, 20, 30, 30}}) {
    const SurfaceUse s = node->surfaceForROI(*context, r, stats);
    const auto* p = reinterpret_cast<const uint16_t*>(static_cast<const uint8_t*>(PlexaGetBaseAddress(s.surface())) +
                                                      5 * PlexaGetBytesPerRow(s.surface()));
    // Looks at pixel (7, 5) of the result, which begins 28 values into its row now that each pixel
    // has four. For the rectangle at (10, 20) the source value is 100 * 25 + 3 * 17 = 2551,
    // followed by 2552, 2553 and a full alpha of 65535.
    const auto first = static_cast<uint16_t>(100 * (r.y + 5) + 3 * (r.x + 7));
    EXPECT_EQ(
        (std::vector<uint16_t>(p + 28, p + 32)),
        (std::vector<uint16_t>{first, static_cast<uint16_t>(first + 1), static_cast<uint16_t>(first + 2), 65535}));
  }
}

TEST(ProviderNode, AFailingProviderLeavesNothingBehind) {
  int calls = 0;
  // Writes a byte before it throws, so the first call leaves a partly filled surface behind it.
  // From the second call on it succeeds.
  const Ref<ProviderNode> node = providerNode(
      [&](void* memory, auto...) {
        *static_cast<uint8_t*>(memory) = 9;
        if (++calls == 1) throw BWException("Client", "no pixels today");
      },
      {});
  const Ref<GraphContext> context = make<GraphContext>();
  Tileable::Stats stats;
  // The provider's own exception reaches the caller as a SourceFailure.
  EXPECT_THROW(node->surfaceForROI(*context, {0, 0, 100, 60}, stats), SourceFailure);
  // The same node, context and frame have to work on a second try, so the failure may not be
  // remembered. The mask leaves the one byte that the block writes.
  EXPECT_EQ(pixel(node->surfaceForROI(*context, {0, 0, 100, 60}, stats), 0, 0) & 255, 9u);
}

TEST(LXNode, CopiesTheBlocksOfAnImage) {
  const auto blocks = [](LXImageProvider&, const LXRect& r, const Ref<BWDictionary>&) {
    // Two blocks, side by side.
    std::vector<Ref<LXImageBlock>> parts;
    // The blocks meet at x = 60. A requested region may miss one of them, and then that block is
    // left out.
    for (const double x : {0.0, 60.0}) {
      const LXRect part = LXRectIntersection(r, {x, 0, 60, 60});
      if (LXRectIsNull(part) || LXRectIsEmpty(part)) continue;
      // The block uses these pixels without a copy, so they are allocated here and deleted by the
      // callback passed to it.
      auto* pixels = new std::vector<uint32_t>;
      for (double j = 0; j < part.height; j++)
        for (double i = 0; i < part.width; i++) pixels->push_back(pixelAt(part.x + i, part.y + j));
      parts.push_back(
          make<LXImageBlock>(part, reinterpret_cast<uint8_t*>(pixels->data()), 4 * part.width, [=] { delete pixels; }));
    }
    return make<LXImageBlockSet>(r, parts);
  };
  const Ref<LXImage> image = LXImageCreateWithImageProvider(
      LXImageProviderCreate({100, 60}, LXImageComponentType::Integer8, LXColorSpaceCreateDeviceRGB(),
                            {.copyImageBlockSet = blocks}, {{kLXImageProviderAlphaIsPremultiplied, true}}));
  ASSERT_TRUE(image);
  const Ref<GraphContext> context = make<GraphContext>();
  Tileable::Stats stats;
  for (const bool cache : {false, true}) {
    const Ref<LXNode> node = make<LXNode>(3, image, 0, queue(), kVLFormatRGBA8, SourceModes{.cache = cache});
    // The region runs from x = 50 to 80 across the seam, so its first pixel comes from one block
    // and its last from the other.
    const SurfaceUse part = node->surfaceForROI(*context, {50, 10, 30, 20}, stats);
    ASSERT_TRUE(part);
    EXPECT_EQ(pixel(part, 0, 0), pixelAt(50, 10));
    EXPECT_EQ(pixel(part, 29, 19), pixelAt(79, 29));
    // The same surface is expected twice when the cache mode is off, and a different one when it
    // is on. The first is still held by part, so its address can't be used again for the second.
    EXPECT_EQ(node->surfaceForROI(*context, {50, 10, 30, 20}, stats).surface() == part.surface(), !cache);
  }
}

TEST(TextureSampler, HasTheModesOfItsNodeUnlessOthersAreGiven) {
  const Ref<SurfaceNode> node = make<SurfaceNode>(1, surface(8, 8), 0, kVLFormatRGBA8, SourceModes{.nearest = true});
  const Ref<TextureSampler> own = make<TextureSampler>(node, 0);
  // Nearest comes from the node's modes, and Black is what the node has when no edge mode was
  // given.
  EXPECT_EQ(own->sampleMode, SampleMode::Nearest);
  EXPECT_EQ(own->edgeMode, EdgeMode::Black);
  const Ref<TextureSampler> given =
      make<TextureSampler>(node, 0, Affine(2, 0, 0, 2, 0, 0), LXRect{0, 0, 8, 8}, SampleMode::Linear, EdgeMode::Clamp);
  // The node still says nearest, but a mode passed to the sampler goes before it.
  EXPECT_EQ(given->sampleMode, SampleMode::Linear);
  const Ref<GraphContext> context = make<GraphContext>();
  EXPECT_EQ(given->transform(*context, {0, 0, 8, 8}), Affine(2, 0, 0, 2, 0, 0));
  // A null region has nothing to sample, so the transform is all zeros instead of the given one.
  EXPECT_EQ(given->transform(*context, LXRectNull), Affine(0, 0, 0, 0, 0, 0));
  EXPECT_EQ(printed([&](FILE* f) { given->print(f, 0); }),
            "node" + std::to_string(node->index()) + " RGBA8 edge_clamp linear transform:[2 0 0 2 0 0]");

  const Ref<ProgramNode> program = make<ProgramNode>(*node, std::vector<ProgramNode::Input>{});
  // Programs may draw upside down, and the sampler has to undo that: y becomes 50 - y, with 50
  // taken from the height of the region passed in.
  program->descriptor.flipped = true;
  EXPECT_EQ(make<TextureSampler>(program, 0)->transform(*context, {0, 0, 100, 50}), Affine(1, 0, 0, -1, 0, 50));
}

}  // namespace VL
