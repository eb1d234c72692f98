// The regions that a node's parents request: merged, matched, split, aligned and removed.
#include <gtest/gtest.h>

#include "graph/nodes/clamp-node.h"
#include "graph/nodes/curve-node.h"
#include "graph/nodes/noop-node.h"
#include "support/graphs.h"

namespace VL {
namespace {

constexpr LXRect kExtent{0, 0, 100, 50};
// The size limit for the cases that aren't about size.
constexpr uint64_t kLargest = 4096;

// The format matters only to the rows with a budget; the others leave it nil.
Ref<Node> leaf(const LXRect& extent = kExtent, PixelFormat f = kVLFormatNil) {
  return make<TestSource::Leaf>(*make<TestSource>("source", extent, SourceTraits{.format = f}));
}

// Writes every region as its rectangle and the number of its parents, in the order of the list, so
// "x2" tells that two requests were merged.
std::string regions(const Node& n) {
  std::string text;
  for (const auto& entry : n.rois())
    text += printed([&](FILE* f) { fprintf(f, entry.rect); }) + "x" + std::to_string(entry.parents.size()) + " ";
  return text;
}

TEST(Regions, MergeWhenOneRectangleCostsLittleMore) {
  const Ref<Node> parent = leaf(), other = leaf();
  // The parents named below refer to region 0 of these nodes, so it has to exist first.
  parent->add_roi(0, kLargest, kExtent, {});
  other->add_roi(0, kLargest, kExtent, {});
  const parentROI a{.node = parent.get(), .roiIndex = 0, .tileIndex = 0, .childIndex = 0, .regionIndex = 0};
  const parentROI b{.node = other.get(), .roiIndex = 0, .tileIndex = 0, .childIndex = 0, .regionIndex = 0};
  // The same tile of the same parent, but read as its second input.
  parentROI elsewhere = a;
  elsewhere.childIndex = 1;
  // Neighbours merge for one parent even when the union, 20 by 10, saves nothing; two parents need
  // a large overlap, as 1010 pixels instead of 2000. A limit of 100 forbids the union because it
  // is 101 wide. In the budget rows the larger rectangle has 1000 pixels, or 4000 bytes in RGBA8,
  // which lies between the budgets of 1000 and 10000.
  const struct {
    const char* what;
    PixelFormat format;
    uint64_t budget, largest;
    LXRect first;
    parentROI by;
    LXRect second;
    parentROI and_by;
    const char* regions;
  } rows[] = {
      {"neighbours of one parent", kVLFormatNil, 0, kLargest, {0, 0, 10, 10}, a, {10, 0, 10, 10}, a, "[0 0 20 10]x2 "},
      {"of two", kVLFormatNil, 0, kLargest, {0, 0, 10, 10}, a, {10, 0, 10, 10}, b, "[0 0 10 10]x1 [10 0 10 10]x1 "},
      {"nearly the same", kVLFormatNil, 0, kLargest, {0, 0, 100, 10}, a, {1, 0, 100, 10}, b, "[0 0 101 10]x2 "},
      {"too large together",
       kVLFormatNil,
       0,
       100,
       {0, 0, 100, 10},
       a,
       {1, 0, 100, 10},
       b,
       "[0 0 100 10]x1 [1 0 100 10]x1 "},
      {"inside, without a budget",
       kVLFormatRGBA8,
       0,
       kLargest,
       {0, 0, 100, 10},
       a,
       {5, 0, 10, 10},
       b,
       "[0 0 100 10]x1 [5 0 10 10]x1 "},
      {"inside, within the budget",
       kVLFormatRGBA8,
       10000,
       kLargest,
       {0, 0, 100, 10},
       a,
       {5, 0, 10, 10},
       b,
       "[0 0 100 10]x2 "},
      {"inside, beyond the budget",
       kVLFormatRGBA8,
       1000,
       kLargest,
       {0, 0, 100, 10},
       a,
       {5, 0, 10, 10},
       b,
       "[0 0 100 10]x1 [5 0 10 10]x1 "},
      {"inside, for another place of the same tile",
       kVLFormatRGBA8,
       1000,
       kLargest,
       {5, 0, 10, 10},
       a,
       {0, 0, 100, 10},
       elsewhere,
       "[0 0 100 10]x2 "},
      {"nothing, twice", kVLFormatNil, 0, kLargest, LXRectNull, a, LXRectNull, b, "[null]x2 "},
  };
  for (const auto& row : rows) {
    // A new node for every row, so that no region is left over from the row before.
    const Ref<Node> node = leaf(kExtent, row.format);
    node->add_roi(row.budget, row.largest, row.first, row.by);
    node->add_roi(row.budget, row.largest, row.second, row.and_by);
    EXPECT_EQ(regions(*node), row.regions) << row.what;
  }
}

TEST(Regions, TheSmallestThatHoldsARectangleMatches) {
  const Ref<Node> node = leaf();
  // Appending directly bypasses the merging of add_roi, so all three overlapping regions stay.
  node->rois().append({0, 0, 100, 50}, {});
  node->rois().append({0, 0, 50, 50}, {});
  node->rois().append({10, 0, 50, 50}, {});
  // All three regions hold this rectangle. The last two are equally large, and the earlier one
  // wins.
  EXPECT_EQ(node->find_matching_roi({20, 20, 5, 5}), LXRect(0, 0, 50, 50));
  EXPECT_EQ(node->find_matching_roi({55, 20, 20, 5}), LXRect(0, 0, 100, 50));
  // It reaches to 110, beyond every region, so there is no match even though most of it is
  // covered.
  EXPECT_EQ(node->find_matching_roi({90, 20, 20, 5}), LXRectNull);
}

TEST(Regions, SplitIntoTilesAndServeThemOneByOne) {
  const auto tiles = [](const LXRect& r, int32_t n) {
    LXRectArray out;
    SerialRectArray::recurseSubdivide(r, n, out);
    return out;
  };
  // The longer side is halved and the cut is rounded down, here from 50 to 48, so the second tile
  // gets the rest.
  EXPECT_EQ(tiles({0, 0, 100, 60}, 2), (LXRectArray{{0, 0, 48, 60}, {48, 0, 52, 60}}));
  EXPECT_EQ(tiles({0, 0, 64, 64}, 4),
            (LXRectArray{{0, 32, 32, 32}, {32, 32, 32, 32}, {0, 0, 32, 32}, {32, 0, 32, 32}}));
  // Here the cut at 3.5 is rounded down to 0. The first tile is empty and the second is
  // everything, so there are still as many tiles as asked for.
  EXPECT_EQ(tiles({0, 0, 7, 3}, 2), (LXRectArray{{0, 0, 0, 3}, {0, 0, 7, 3}}));

  const Ref<Node> parent = leaf();
  parent->rois().append(kExtent, {});
  parent->rois()[0].tiles = 2;
  const parentROI tile{.node = parent.get(), .roiIndex = 0, .tileIndex = 1, .childIndex = 0, .regionIndex = 3};
  EXPECT_EQ(tile.roi(), LXRect(48, 0, 52, 50));
  SerialRectArray list;
  // The same parent twice is kept as two entries, which the counts below rely on.
  list.append(kExtent, {tile, tile});
  parentROI anyRegion = tile;
  // In a search, -1 stands for any region index.
  anyRegion.regionIndex = -1;
  EXPECT_EQ(list.findParentROI(anyRegion), std::set<int32_t>{0});
  list.removeTile(0, anyRegion);  // removes only equal regions, so nothing here
  EXPECT_EQ(list[0].parents.size(), 2u);
  // Removes one of the two equal entries and remembers it as retired, from where restore can bring
  // it back.
  list.removeTile(0, tile);
  EXPECT_EQ(list[0].parents.size(), 1u);
  EXPECT_EQ(list.findRetiredParentROI(anyRegion), std::set<int32_t>{0});
  list.restore(0, tile);
  EXPECT_EQ(list[0].parents.size(), 2u);
}

// Adds nothing but an alignment: what is requested of it must consist of whole blocks.
struct Blocks final : NodeWithChild {
  Blocks(Ref<Node> child, ISize block) : NodeWithChild(std::move(child)), block_(block) {}
  ISize roiAlignment() const override { return block_; }
  void add_args_to_hash(XXHashHelper&, uint64_t) const override {}
  const ISize block_;
};

TEST(Regions, OfAChildAreWholePixelsInsideIt) {
  const auto through = [](Ref<Node> child, const LXRect& r) {
    return make<GammaNode>(std::move(child), 3.0)->region_of_child(r, 0);
  };
  const Ref<Node> plane = leaf(LXRectInfinite);
  // 3 to 7 is widened to whole blocks of 2, giving 2 to 8.
  EXPECT_EQ(through(make<Blocks>(plane, ISize{2, 2}), {3, 3, 4, 4}), LXRect(2, 2, 6, 6));
  EXPECT_EQ(through(make<Blocks>(plane, ISize{16, 16}), {-5, -5, 10, 10}), LXRect(-16, -16, 32, 32));
  // Across, -10 to 190 is cut to the extent plus one pixel on each side. Down, the excess of
  // 0.0005 counts as rounding error; taken seriously, it would cost an eleventh row.
  EXPECT_EQ(through(leaf(), {-10, 10.0005, 200, 10}), LXRect(-1, 10, 102, 10));
  EXPECT_EQ(through(leaf(), {200, 0, 5, 5}), LXRectNull);
  // The request lies left of the clamp's rectangle, whose edge is repeated there. So the edge
  // column 20 is still needed, with one pixel beside it.
  EXPECT_EQ(through(make<ClampNode>(leaf(), LXRect{20, 0, 10, 10}), {0, 0, 10, 10}), LXRect(19, 0, 2, 10));
  EXPECT_EQ(through(plane, LXRectInfinite), LXRectInfinite);
  const auto noop = [](NoopReason reason, const LXRect& r) {
    return make<NoopNode>(leaf(), reason)->region_of_child(r, 0);
  };
  // A full intermediate ignores the request and takes the whole extent with one pixel around it.
  EXPECT_EQ(noop(NoopReason::FullIntermediate, {10, 10, 5, 5}), LXRect(-1, -1, 102, 52));
  EXPECT_EQ(noop(NoopReason::Intermediate, {0, 0, 10.0004, 10}), LXRect(0, 0, 10, 10));
  // Half a pixel is no rounding error, so 0.5 to 10.5 is widened to 0 to 11.
  EXPECT_EQ(noop(NoopReason::Intermediate, {0.5, 0, 10, 10}), LXRect(0, 0, 11, 10));
}

TEST(Affine, Helpers) {
  // This turn sends (x, y) to (-y, x).
  EXPECT_EQ(Affine(0, 1, -1, 0, 0, 0).applyToRect({0, 0, 10, 10}), LXRect(-10, 0, 10, 10));
  EXPECT_EQ(Affine(2, 0, 0, 4, 2, 8).inverse(), Affine(0.5, 0, 0, 0.25, -1, -2));
  // The determinant is 1 * 4 - 2 * 2 = 0. There is no inverse, and the result is all zeros rather
  // than infinities.
  EXPECT_EQ(Affine(1, 2, 2, 4, 0, 0).inverse(), Affine(0, 0, 0, 0, 0, 0));
  EXPECT_TRUE(Affine(0, -1, 1, 0, 3, 4).isOrientationWithIntegralTranslation());
  // An offset this close to a whole number still counts as one.
  EXPECT_TRUE(Affine(1, 0, 0, 1, 2.00000000001, 0).isOrientationWithIntegralTranslation());
  EXPECT_FALSE(Affine(1, 0, 0, 1, 0.5, 0).isOrientationWithIntegralTranslation());
  EXPECT_FALSE(Affine(2, 0, 0, 1, 0, 0).isOrientationWithIntegralTranslation());
}

}  // namespace
}  // namespace VL
