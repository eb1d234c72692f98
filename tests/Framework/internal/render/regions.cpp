// How the regions of programs are cut to fit the memory.
#include <gtest/gtest.h>

#include "image/kernel-images.h"
#include "image/marker-images.h"
#include "render/tiles/program-regions.h"
#include "support/graphs.h"
#include "support/renderings.h"
#include "test-render/kernels.vlkl.h"
#include "values/vector.h"

namespace VL {
namespace {

// Prepares the context, lowers the image to programs and records their regions for a request of
// rect. The budget goes both into the context and into add_roi, and the regions have to be
// requested from the root before they are recorded. Callers read the result from rois() of the
// nodes. The context is changed on the way, so each measurement takes a new one.
Ref<ProgramNode> recorded(const Ref<Image>& image, const LXRect& rect, GraphContext& context, uint64_t budget) {
  context.kind = Type::QuarnContext;
  context.load = budget;
  context.destination.format = kVLFormatRGBA8;
  NodeToNodeMap map;
  const Ref<Node> graph = render_graph(image, rect, context)->program_graph(context, map, true);
  const Ref<ProgramNode> root(object_cast<ProgramNode>(graph.get()));
  root->add_roi(budget, context.max_texture_size(), rect, {});
  record_program_regions(context, *root);
  return root;
}

TEST(ProgramRegions, AreCutForIntermediatesAlone) {
  constexpr int kWidth = 640, kHeight = 480;
  constexpr LXRect kExtent{0, 0, kWidth, kHeight};
  // 640 * 480 * 8 = 2457600 bytes.
  constexpr uint64_t kIntermediate = kWidth * kHeight * 8;  // of half floats
  const auto with = [&](const Ref<Image>& a, const Ref<Image>& b) {
    return make<ColorKernelImage>(_test_mean, ObjectArray{a, b}, kExtent, nullptr);
  };
  // Three blank sources and two means, with a NoopImage between the means. Only the inner mean
  // should count as an intermediate, neither the sources nor the final result.
  const Ref<Image> image = with(
      blankPicture(kWidth, kHeight),
      make<NoopImage>(with(blankPicture(kWidth, kHeight), blankPicture(kWidth, kHeight)), Trilean::Unknown, false));
  const auto pieces = [&](uint64_t budget) {
    const auto context = make<GraphContext>();
    return recorded(image, kExtent, *context, budget)->rois()[0].tiles;
  };
  // The budget fits the one intermediate exactly, so nothing is cut. A single byte less forces two
  // tiles. If the sources or the result were counted as well, the first check would fail.
  EXPECT_EQ(pieces(kIntermediate), 1);
  EXPECT_EQ(pieces(kIntermediate - 1), 2);
}

// All of a video frame is in memory already, but a part of it would be a copy.
TEST(ProgramRegions, AreNotCutForVideos) {
  constexpr int kWidth = 640, kHeight = 480;
  constexpr LXRect kExtent{0, 0, kWidth, kHeight};
  constexpr uint64_t kIntermediate = kWidth * kHeight * 8;  // of half floats
  const PixelFormat format = kVLFormatYCC420v10;
  const Ref<Image> film = imageOf(CreateSurface(kWidth, kHeight, 0, PixelFormatType_from_format(format), true), format);
  // The film is read twice by the inner mean, whose result is the intermediate. The second input
  // of the outer mean is a single pixel, so it hardly adds to the memory.
  const Ref<Image> edited = make<ColorKernelImage>(_test_mean, ObjectArray{film, film}, kExtent, nullptr),
                   image = make<ColorKernelImage>(
                       _test_mean, ObjectArray{make<NoopImage>(edited, Trilean::Unknown, false), blankPicture(1, 1)},
                       kExtent, nullptr);
  const auto context = make<GraphContext>();
  // This leaves one byte beside the intermediate. Were the film counted too, the programs would
  // have to be cut.
  const auto root = recorded(image, kExtent, *context, kIntermediate + 1);
  GraphObject::traverse_unique(static_cast<Node*>(root.get()), [&](Node* node, int32_t) {
    if (object_cast<ProgramNode>(node)) EXPECT_EQ(node->rois()[0].tiles, 1);
  });
}

// A page, and a blurred map of its light. Each tile of the page reads the map around its own position.
TEST(ProgramRegions, AreOneForASmallMapOfALargeImage) {
  // The map is 2048 / 32 = 64 pixels wide.
  constexpr double kSide = 2048, kSmaller = 32, kReach = 20, kMap = kSide / kSmaller;
  const auto made = [](const Ref<Image>& from, double side, double scale, double reach) -> Ref<Image> {
    // Turns a requested region into the one read from the input: scaled first, then grown by reach
    // in the pixels of the input.
    const auto read = [=](int32_t, const LXRect& r) {
      return LXRectInset({r.x * scale, r.y * scale, r.width * scale, r.height * scale}, -reach, -reach);
    };
    const Ref<Image> image =
        make<GeneralKernelImage>(_test_spread, ObjectArray{from, make<Vector>(1)}, LXRect{0, 0, side, side}, read);
    return make<NoopImage>(image, Trilean::Unknown, false);
  };
  // The page is reduced to a small map, which is blurred with a reach of 20 and spread over the
  // page again. For a tile of 256 by 256 at (512, 512), the light reads 8 by 8 of the map at (16,
  // 16), and the blur below it 48 by 48 at (-4, -4). The regions of neighbouring tiles thus
  // overlap almost entirely in the map, and one region for all of them is cheaper.
  const Ref<Image> page = made(blankPicture(kSide, kSide), kSide, 1, 0),
                   map = made(made(page, kMap, kSmaller, 0), kMap, 1, kReach),
                   light = make<GeneralKernelImage>(_test_spread, ObjectArray{map, make<Vector>(1)}, page->extent(),
                                                    [](int32_t, const LXRect& r) {
                                                      return LXRect{r.x / kSmaller, r.y / kSmaller, r.width / kSmaller,
                                                                    r.height / kSmaller};
                                                    }),
                   lit = make<ColorKernelImage>(_test_mean, ObjectArray{page, light}, page->extent(), nullptr);
  const auto context = make<GraphContext>();
  // 2 MiB, while the page takes 32 MiB at 8 bytes a pixel, so the result has to be cut into many
  // tiles.
  const auto root = recorded(lit, page->extent(), *context, 2 << 20);
  EXPECT_GT(root->rois()[0].tiles, 8);
  int maps = 0;
  GraphObject::traverse_unique(static_cast<Node*>(root.get()), [&](Node* node, int32_t) {
    // Only the two maps are 64 wide; the page, the light and the result are 2048.
    if (!object_cast<ProgramNode>(node) || node->extent().width != kMap) return;
    maps++;
    EXPECT_EQ(node->rois_count(), 1);
  });
  // Without this count, the check above could pass because no node matched.
  EXPECT_EQ(maps, 2);
}

// Both ends of a strip that is longer than any texture, and is made of a small image.
TEST(ProgramRegions, AreNeverJoinedBeyondTheLargestTexture) {
  constexpr double kPiece = 100;
  const auto context = make<GraphContext>();
  // Longer than the largest texture by two pieces. If that were 16384, the strip would be 16584
  // long and its last piece would start at 16484.
  const double length = static_cast<double>(context->max_texture_size()) + 2 * kPiece;
  const auto made = [](const Ref<Image>& from, double width, const LXRect& read) -> Ref<Image> {
    // The start of the read region is also passed as an argument, which sets the two readers of
    // the strip apart. They have the same input and extent otherwise. The region is fixed,
    // whatever part of the result is asked for.
    return make<GeneralKernelImage>(_test_spread, ObjectArray{from, make<Vector>(read.x)}, LXRect{0, 0, width, 1},
                                    [read](int32_t, const LXRect&) { return read; });
  };
  const auto kept = [](const Ref<Image>& image) { return make<NoopImage>(image, Trilean::Unknown, false); };
  const LXRect all{0, 0, kPiece, 1};
  const Ref<Image> strip = kept(made(kept(made(blankPicture(kPiece, 1), kPiece, all)), length, all)),
                   ends = make<ColorKernelImage>(
                       _test_mean,
                       ObjectArray{made(strip, kPiece, all), made(strip, kPiece, {length - kPiece, 0, kPiece, 1})}, all,
                       nullptr);
  // The budget of 64 MiB is generous for strips one pixel high, so what keeps the regions apart is
  // the texture size.
  const auto root = recorded(ends, all, *context, 64 << 20);
  int strips = 0;
  GraphObject::traverse_unique(static_cast<Node*>(root.get()), [&](Node* node, int32_t) {
    if (!object_cast<ProgramNode>(node) || node->extent().width != length) return;
    strips++;
    // One region for each end. A joined one would span the whole length, which no texture can
    // hold.
    EXPECT_EQ(node->rois_count(), 2);
  });
  EXPECT_EQ(strips, 1);
}

// Each tile of the last filter reads a larger region of each filter below.
TEST(ProgramRegions, OfManyWideFiltersAreHardlyRenderedTwice) {
  // Regions grow by 20 on each side with each filter. Eleven filters below the last one, a tile is
  // read with 220 more pixels on each side, as far as the image reaches.
  constexpr double kSide = 512, kReach = 20;
  constexpr int kFilters = 12;
  constexpr uint64_t kIntermediate = kSide * kSide * 8;  // of half floats
  Ref<Image> image = blankPicture(kSide, kSide);
  for (int i = 0; i < kFilters; ++i)
    image = make<GeneralKernelImage>(_test_spread, ObjectArray{image, make<Vector>(kReach)}, image->extent(),
                                     [](int32_t, const LXRect& r) { return LXRectInset(r, -kReach, -kReach); });
  // Returns how often an average pixel of a filter is rendered. 1 means that the regions of all
  // twelve filters cover the image once without overlaps.
  const auto timesMade = [&](uint64_t deviceMemory) {
    const auto context = make<GraphContext>();
    context->memory = deviceMemory;
    double pixels = 0;
    const auto root = recorded(image, image->extent(), *context, kIntermediate / 2);
    GraphObject::traverse_unique(static_cast<Node*>(root.get()), [&](Node* node, int32_t) {
      if (object_cast<ProgramNode>(node))
        for (const auto& region : node->rois()) pixels += region.rect.width * region.rect.height;
    });
    return pixels / (kFilters * kSide * kSide);
  };
  // Both runs have the same budget of half an intermediate and differ only in the memory of the
  // device. With room for a hundred intermediates, tiles can share what is rendered; with room for
  // one, they repeat the overlaps.
  EXPECT_LT(timesMade(100 * kIntermediate), 1.2);
  EXPECT_GT(timesMade(kIntermediate), 1.5);  // too little memory to keep any intermediate
}

// A file is written band by band. Each band needs the page and a measurement of the whole page, which reads the page
// tile by tile.
TEST(ProgramRegions, OfAMeasuredPageArentMergedIntoTheWholePage) {
  constexpr double kSide = 1024, kSmaller = 4;
  const LXRect all{0, 0, kSide, kSide}, small{0, 0, kSide / kSmaller, kSide / kSmaller}, band{0, 360, kSide, 300};
  const auto made = [](const Ref<Image>& from, const LXRect& extent,
                       const std::function<LXRect(int32_t, const LXRect&)>& read) -> Ref<Image> {
    const Ref<Image> image = make<GeneralKernelImage>(_test_spread, ObjectArray{from, make<Vector>(1)}, extent, read);
    return make<NoopImage>(image, Trilean::Unknown, false);
  };
  const auto scaled = [](double by) {
    return [by](int32_t, const LXRect& r) { return LXRect{r.x * by, r.y * by, r.width * by, r.height * by}; };
  };
  // The band needs a single pixel made from the measure, the measure reads all 256 by 256 of the
  // copy, and the copy reads all 1024 by 1024 of the page. So the page has two readers: one wants
  // 300 rows, the other everything.
  const Ref<Image> page = made(blankPicture(kSide, kSide), all, scaled(1)), copy = made(page, small, scaled(kSmaller)),
                   measure = made(copy, {0, 0, 1, 1}, [small](int32_t, const LXRect&) { return small; }),
                   result = make<ColorKernelImage>(
                       _test_mean,
                       ObjectArray{page, made(measure, all, [](int32_t, const LXRect&) { return LXRect{0, 0, 1, 1}; })},
                       all, nullptr);
  const auto context = make<GraphContext>();
  // A third of the whole page, about 2.8 million bytes. The band alone takes 1024 * 300 * 8 =
  // 2457600 and fits.
  const auto root = recorded(result, band, *context, static_cast<uint64_t>(kSide * kSide * 8) / 3);
  int pages = 0;
  GraphObject::traverse_unique(static_cast<Node*>(root.get()), [&](Node* node, int32_t) {
    if (!object_cast<ProgramNode>(node)) return;
    // Adds 1 for each region as large as the whole page. Merging the band with the tiles of the
    // measurement could create such a region.
    for (const auto& region : node->rois()) pages += region.rect.width * region.rect.height >= kSide * kSide;
  });
  EXPECT_EQ(pages, 0);
}

// Sharpening combines an image with its blurred copy, which needs smaller tiles of the image.
TEST(ProgramRegions, OfAnImageAndItsBlurAreRenderedOnce) {
  constexpr double kSide = 1024, kReach = 6;
  const LXRect all{0, 0, kSide, kSide};
  const auto spread = [&](const Ref<Image>& from) -> Ref<Image> {
    const Ref<Image> image =
        make<GeneralKernelImage>(_test_spread, ObjectArray{from, make<Vector>(kReach)}, all,
                                 [](int32_t, const LXRect& r) { return LXRectInset(r, -kReach, -kReach); });
    return make<NoopImage>(image, Trilean::Unknown, false);
  };
  // The two blurs ask for 12 more pixels of plain on each side than the final mean does, so the
  // same tile leads to two different regions of plain.
  const Ref<Image> plain = spread(blankPicture(kSide, kSide)), blurred = spread(spread(plain)),
                   sharp = make<ColorKernelImage>(_test_mean, ObjectArray{plain, blurred}, all, nullptr);
  for (const uint64_t part : {4, 7, 8}) {
    const auto context = make<GraphContext>();
    context->memory = 1 << 20;  // too little memory for a whole intermediate
    // Budgets of 4194304, 2396745 and 2097152 bytes, each less than the 8388608 of a whole
    // intermediate at 8 bytes a pixel.
    const auto root = recorded(sharp, all, *context, static_cast<uint64_t>(kSide * kSide * 16) / part);
    GraphObject::traverse_unique(static_cast<Node*>(root.get()), [&](Node* node, int32_t) {
      if (!object_cast<ProgramNode>(node)) return;
      double pixels = 0;
      for (const auto& region : node->rois()) pixels += region.rect.width * region.rect.height;
      // The bound holds for each program by itself. A quarter more than the image leaves room for
      // overlaps at the borders of tiles, but rendering plain separately for both readers would
      // come to about twice the image.
      EXPECT_LT(pixels, 1.25 * kSide * kSide) << part;
    });
  }
}

}  // namespace
}  // namespace VL
