// Recipes: when two are equal, how they are printed, and which region a render requests of each image.
#include <gtest/gtest.h>

#include <cmath>

#include "Basework/Dictionary.h"
#include "graph/nodes/node-kernels.vlkl.h"
#include "image/fill-image.h"
#include "image/geometric-images.h"
#include "image/kernel-images.h"
#include "image/marker-images.h"
#include "image/pixel-images.h"
#include "image/processor-image.h"
#include "image/switch-image.h"
#include "kernel/swizzles.vlkl.h"
#include "support/graphs.h"

namespace VL {
namespace {

using In = Ref<Image>;
constexpr LXRect kExtent{0, 0, 100, 50};

// The name stands for the contents: sources of the same name have equal digests, those of
// different names don't.
In source(const char* name = "source") { return make<TestSource>(name, kExtent); }
// Returns an image whose kernel reads both images, `a` and `b`.
In pair(In a, In b) {
  // The extent covers both inputs, so that neither is cut off by the other's.
  return make<ColorKernelImage>(_vl_combine_rg, ObjectArray{a, b}, LXRectUnion(a->extent(), b->extent()), nullptr);
}

TEST(Recipe, EqualPixelsHaveEqualDigests) {
  // Builds new objects on each call, so equal digests can't come from comparing an image with
  // itself.
  const auto chain = [](const char* name, double edge) -> In {
    return make<GammaImage>(make<CropImage>(source(name), LXRect{0, 0, edge, 10}), 2.0);
  };
  EXPECT_EQ(chain("a", 10)->digest(), chain("a", 10)->digest());
  // nextafter gives the very next double above 10, so the digest has to take in the edge to its
  // last bit.
  EXPECT_NE(chain("a", 10)->digest(), chain("a", std::nextafter(10.0, 11.0))->digest());
  EXPECT_NE(chain("a", 10)->digest(), chain("b", 10)->digest());
  // The recipe digest covers the steps but not which source they start from, so "a" and "b" agree
  // here although their digests differ.
  EXPECT_EQ(chain("a", 10)->recipe_digest(), chain("b", 10)->recipe_digest());
  EXPECT_EQ(make<FillImage>(0, 0, 0, 0)->digest(), make<FillImage>()->digest());
  EXPECT_NE(make<FillImage>(1, 0, 0, 1)->digest(), make<FillImage>(1, 0, 0, 0.5)->digest());
  // Properties don't change the digest, because they don't change the pixels.
  const In s = source();
  EXPECT_EQ(make<SetPropsImage>(s, nullptr)->digest(), make<SetPropsImage>(s, make<BWDictionary>())->digest());
}

TEST(Recipe, EqualImagesShareOneNode) {
  const auto context = make<GraphContext>();
  // Two separate chains with equal digests, which the render has to merge by digest, not by
  // address.
  const In left = make<GammaImage>(source(), 2.0), right = make<GammaImage>(source(), 2.0);
  const Ref<Node> node = render_graph(pair(left, right), kExtent, *context);
  EXPECT_EQ(node->child(0), node->child(1));
  EXPECT_TRUE(node->child(0)->isMultiUse());
  const Node::UseCountMap uses = Node::BuildMapToUseCount(node.get());
  // Both uses come from the same parent, once as child 0 and once as child 1, and each one counts.
  EXPECT_EQ(uses.at(node->child(0)).count, 2u);
}

TEST(Recipe, PrintsAsATree) {
  const In shared = make<GammaImage>(source(), 2.0);
  // `shared` occurs twice, at different depths. It is printed in full the first time, with a
  // number, and only as that number below the premultiply.
  const In root = pair(shared, pair(make<PremultiplyImage>(shared, Alpha::Premultiply), make<FillImage>()));
  const std::string text = printed([&](FILE* f) { Image::print_graph(root.get(), f); });
  // Keeps the description in each line, and the numbers of shared images.
  std::string lines;
  // Each step starts one past a line break, so the walk relies on the last line ending with one
  // too.
  for (size_t at = 0; at < text.size(); at = text.find('\n', at) + 1) {
    const std::string line = text.substr(at, text.find('\n', at) - at);
    const size_t words = line.find(" extent"), number = line.rfind(" <");
    // Cuts out what lies between the description and the number: "gamma 2 extent=... <0>" becomes
    // "gamma 2 <0>". A line that is only a reference has no " extent", so the first substr already
    // keeps it whole, and adding the number again would double it.
    lines += line.substr(0, words) + (words != line.npos && number != line.npos ? line.substr(number) : "") + "\n";
  }
  EXPECT_EQ(lines,
            "  colorkernel _vl_combine_rg(s0,s1)\n"
            "  ├─gamma 2 <0>\n"
            "  │   source\n"
            "  ╰─colorkernel _vl_combine_rg(s0,s1)\n"
            "    ├─premultiply\n"
            "    │   <0>\n"
            "    ╰─fill clear\n");
  EXPECT_EQ(printed([](FILE* f) { Image::print_graph(nullptr, f); }), "  NULL\n");
  EXPECT_NE(text.find("source extent=[0 0 100 50]"), text.npos);
  EXPECT_NE(text.find("fill clear extent=[null][0 0 1 1] recipe="), text.npos);
}

// `asked` is the region that a request for the recipe's result needs of its source.
TEST(Recipe, AsksItsSourcesForWhatItReads) {
  using Recipe = In (*)(In);
  const struct {
    const char* what;
    // The diagonal transform maps (x, y) to (x - y, x + y), so x = (x' + y') / 2 and y = (y' - x')
    // / 2. The request covers x' 0 to 20 and y' 40 to 60, which gives x 20 to 40 and y 10 to 30.
    // One more pixel on each side makes {19, 9, 22, 22}.
    Recipe recipe;
    // Edges snap if they are nearly whole: 9.9995 and 9.9995 + 5.001 = 15.0005 count as 10 and 15,
    // not 9 and 16. Linear samples add a pixel on each side, so 10 to 15 becomes 9 to 16. Left of
    // a clamp all pixels repeat its first column, x 20 to 21. A whole intermediate ignores the
    // request and asks for the extent with a border of one pixel.
    LXRect request, asked;
  } rows[] = {
      {"the pixels themselves", [](In s) -> In { return make<GammaImage>(s, 2.0); }, {10, 10, 5, 5}, {10, 10, 5, 5}},
      {"one pixel beyond the edge at most",
       [](In s) -> In { return make<GammaImage>(s, 2.0); },
       {-50, -50, 500, 500},
       {-1, -1, 102, 52}},
      {"edges close to whole ones don't widen",
       [](In s) -> In { return make<GammaImage>(s, 2.0); },
       {9.9995, 10, 5.001, 5},
       {10, 10, 5, 5}},
      {"a quarter turn",
       [](In s) -> In { return make<AffineImage>(s, Affine(0, 1, -1, 0, 0, 0)); },
       {-20, 10, 5, 5},
       {10, 15, 5, 5}},
      {"a diagonal one: the box, and the neighbours that are mixed in",
       [](In s) -> In { return make<AffineImage>(s, Affine(1, 1, -1, 1, 0, 0)); },
       {0, 40, 20, 20},
       {19, 9, 22, 22}},
      {"a crop", [](In s) -> In { return make<CropImage>(s, LXRect{5, 5, 20, 20}); }, {0, 0, 10, 10}, {5, 5, 5, 5}},
      {"a clamp",
       [](In s) -> In { return make<ClampImage>(s, LXRect{20, 0, 10, 10}); },
       {0, 0, 10, 10},
       {19, 0, 2, 10}},
      {"through a clamp",
       [](In s) -> In { return make<GammaImage>(make<ClampImage>(s, LXRect{20, 0, 10, 10}), 2.0); },
       {0, 0, 10, 10},
       {20, 0, 1, 10}},
      {"linear samples",
       [](In s) -> In { return make<SampleModeImage>(s, SampleMode::Linear); },
       {10, 10, 5, 5},
       {9, 9, 7, 7}},
      {"a whole intermediate",
       [](In s) -> In { return make<NoopImage>(s, Trilean::Unknown, true); },
       {10, 10, 5, 5},
       {-1, -1, 102, 52}},
      {"nothing", [](In s) -> In { return make<CropImage>(s, LXRect{5, 5, 20, 20}); }, {50, 0, 10, 10}, LXRectNull},
  };
  for (const auto& row : rows) {
    const In s = source();
    // The recipe's image is gone after this statement. That is fine, because the map finds regions
    // by digest and `s` is still held.
    const RegionMap regions = Image::BuildMapToUnionRoi(row.recipe(s).get(), row.request);
    EXPECT_EQ(s->union_roi(regions), row.asked) << row.what;
  }
}

TEST(Recipe, RequestsOfAllParentsAreUnited) {
  const In s = source();
  const In root = pair(make<CropImage>(s, LXRect{0, 0, 10, 10}), make<CropImage>(s, LXRect{30, 20, 10, 10}));
  // The union is one box, from 0 to 40 and from 0 to 30, and includes the gap between the two
  // crops.
  EXPECT_EQ(Image::BuildMapToUnionRoi(root.get(), kExtent).at(s->digest()), LXRect(0, 0, 40, 30));
  EXPECT_EQ(Image::BuildMapToUseCount(root.get(), *make<GraphContext>()).at(s->digest()), 2);
}

// Rendering a part of a sheet with thousands of images must only visit those that the part shows.
TEST(Recipe, LayersOutsideThePartAreNotVisited) {
  constexpr int kLayers = 50, kSteps = 4;  // below each layer
  In sheet = make<CropImage>(make<FillImage>(1, 1, 1, 1), LXRect{0, 0, 10 * kLayers, 10});
  // Counts the images that got a region, which are those visited. It captures `sheet` by
  // reference, so each call sees the sheet as it is at that time.
  const auto regions = [&](const LXRect& r) { return Image::BuildMapToUnionRoi(sheet.get(), r).size(); };
  // Measured before any layer is added, so that the sums below don't depend on how many images the
  // background takes.
  const size_t ground = regions({0, 0, 10, 10});
  for (int i = 0; i < kLayers; ++i) {
    In layer = make<TestSource>("layer" + std::to_string(i), LXRect{10.0 * i, 0, 10, 10});
    // Adds kSteps - 1 = 3 gammas to the source, for kSteps images in a layer. Their values 2, 3
    // and 4 differ, so no two steps share a digest.
    for (int step = 1; step < kSteps; ++step) layer = make<GammaImage>(layer, 1.0 + step);
    // Each layer goes on top of the sheet so far, so a request has to pass all the pairs to reach
    // the background.
    sheet = pair(layer, sheet);
  }
  // x 203 to 207 lies well inside layer 20, which spans 200 to 210, so even a border of one pixel
  // touches no neighbour. All 50 pairs are visited, but only the 4 images of that one layer.
  EXPECT_EQ(regions({203, 0, 4, 4}), ground + kLayers + kSteps);
  EXPECT_EQ(regions(sheet->extent()), ground + kLayers + kLayers * kSteps);
}

TEST(Recipe, SwitchesFollowTheOptions) {
  const auto context = make<GraphContext>();
  const In a = make<GammaImage>(source("a"), 3.0), b = make<GammaImage>(source("b"), 5.0);
  // The function returns the index of the input to show. An index outside the list, here -1
  // without options or 2 with two inputs, yields a clear fill.
  const In choice = make<SwitchImage>(std::vector<In>{a, b},
                                      [](const BWDictionary* o) { return o ? (*o)["branch"]->intValue() : -1; });
  const char* const graphs[] = {"premul(gamma 3(unpremul(a)))", "premul(gamma 5(unpremul(b)))", "fill clear"};
  // Renders the same `choice` each time, so the selection has to be made anew for every frame. The
  // options are set before the frame begins.
  const auto nextFrame = [&](Ref<BWDictionary> options) {
    context->options = std::move(options);
    context->beginFrame(kExtent);
    return in_words(render_graph(choice, kExtent, *context).get());
  };
  for (int branch = 0; branch < 3; ++branch) EXPECT_EQ(nextFrame({{"branch", branch}}), graphs[branch]);
  EXPECT_EQ(nextFrame(nullptr), "fill clear");

  // Only switches of the same name are known to choose alike.
  const auto digest = [&](const char* name) {
    return make<SwitchImage>(std::vector<In>{a, b}, [](const BWDictionary*) { return 0; }, name)->digest();
  };
  EXPECT_EQ(digest("bank"), digest("bank"));
  EXPECT_NE(digest("bank"), digest("other"));
  EXPECT_NE(digest(""), digest(""));
}

TEST(Recipe, DescribesItsPixels) {
  const In opaque = make<TestSource>("opaque", kExtent, SourceTraits{.opaque = true, .headroom = 2});
  const auto crop = [&](const LXRect& r) { return make<CropImage>(opaque, r); };
  EXPECT_TRUE(crop({0, 0, 10, 10})->alpha_one());
  // A crop stays opaque only if its edges are whole, as a half-covered pixel would be partly
  // clear, and if it lies within the source: x 50 to 150 goes beyond 100.
  EXPECT_FALSE(crop({0.5, 0, 10, 10})->alpha_one());
  EXPECT_FALSE(crop({50, 0, 100, 10})->alpha_one());
  EXPECT_TRUE(make<AffineImage>(opaque, Affine(1, 0, 0, 1, 3, 0))->alpha_one());
  // Moving by half a pixel mixes the edge pixels with the clear ones outside, which a move by 3
  // whole pixels doesn't.
  EXPECT_FALSE(make<AffineImage>(opaque, Affine(1, 0, 0, 1, 0.5, 0))->alpha_one());
  EXPECT_FALSE(make<AffineImage>(opaque, Affine(1, 1, -1, 1, 0, 0))->alpha_one());
  // Each transform encloses the extent below it, so two rotations by 45° need more room than one by 90°.
  const auto turned = [](In image, double by) {
    return make<AffineImage>(std::move(image), LXAffineTransformMakeRotation(by));
  };
  const double eighth = std::atan(1.0);
  // The first turn spans about -35.4 to 70.7 by 0 to 106.1. Turning that box again gives x from
  // (-35.4 - 106.1) * 0.707 = -100 to 50, and y from -25 to 125. A single turn by 90° would need
  // only 50 x 100.
  EXPECT_EQ(pixels_around(turned(turned(opaque, eighth), eighth)->extent()), (LXRect{-100, -25, 150, 150}));
  EXPECT_TRUE(make<SwizzleImage>(source(), kSwizzle_rgb1)->alpha_one());
  // Red takes the place of alpha here, so an opaque input proves nothing.
  EXPECT_FALSE(make<SwizzleImage>(opaque, kSwizzle_rrrr)->alpha_one());

  // The brightest value goes through the same curve as the pixels: 2 ^ 2.2 = 4.595. Likewise, sRGB
  // encodes 2 as 1.055 * 2 ^ (1 / 2.4) - 0.055 = 1.353.
  EXPECT_NEAR(make<GammaImage>(opaque, 2.2)->headroom(), 4.595, 1e-3);
  EXPECT_NEAR(make<SRGBImage>(opaque, Curve::Encode)->headroom(), 1.353, 1e-3);
  EXPECT_NEAR(make<SRGBImage>(opaque, Curve::Decode)->headroom(), 4.954, 1e-3);
  EXPECT_EQ(make<ColorMatrixImage>(opaque, ColorMatrix())->headroom(), 2);
  // 0 means unknown, and a curve can't make it known.
  EXPECT_EQ(make<GammaImage>(source(), 2.2)->headroom(), 0);
  EXPECT_EQ(make<ClampToAlphaImage>(opaque)->headroom(), 1);
  // After a kernel or a processor, the headroom is unknown, unless it is declared. Swizzles, crops and transforms keep
  // it.
  const In plain = make<TestSource>("plain", kExtent, SourceTraits{.headroom = 1});
  const auto made = [](In of, float headroom) {
    return make<ColorKernelImage>(_vl_full_alpha_at_most, ObjectArray{std::move(of)}, kExtent, nullptr,
                                  KnownPixels{.headroom = headroom});
  };
  const auto processed = [](In a, In b) {
    return make<ProcessorImage>(std::vector{std::move(a), std::move(b)}, kExtent, Processor());
  };
  const std::pair<In, float> bright[] = {{made(opaque, 0), 0},
                                         {made(opaque, 1), 1},
                                         {made(plain, 0), 0},
                                         {pair(opaque, opaque), 0},
                                         {processed(opaque, opaque), 0},
                                         {make<SwizzleImage>(opaque, kSwizzle_rgb1), 2},
                                         {turned(make<CropImage>(opaque, LXRect{1, 1, 9, 9}), 1), 2}};
  for (const auto& row : bright) EXPECT_EQ(row.first->headroom(), row.second) << &row - bright;

  ColorMatrix fog;
  fog.bias[3] = 0.5;
  // The bias gives even clear pixels an alpha of 0.5, so the result has no edge any more.
  EXPECT_EQ(make<ColorMatrixImage>(opaque, fog)->extent(), LXRectInfinite);
  EXPECT_EQ(make<GammaImage>(nullptr, 2.0)->extent(), LXRectNull);
}

}  // namespace
}  // namespace VL
