// How recipes become render graphs: which nodes are merged, cancelled out, moved down or removed.
#include <gtest/gtest.h>

#include "graph/nodes/kernel-node.h"
#include "image/fill-image.h"
#include "image/geometric-images.h"
#include "image/kernel-images.h"
#include "image/marker-images.h"
#include "image/pixel-images.h"
#include "support/graphs.h"
#include "test-graph/kernels.vlkl.h"

namespace VL {
namespace {

using In = Ref<Image>;
// Shows up in the expected texts as [0 0 100 50], wherever a crop, clamp or edge of the source is
// left over.
constexpr LXRect kExtent{0, 0, 100, 50};
constexpr LXRect kRequest{-200, -200, 600, 600};  // sees every edge

// Low quality is the default because it keeps a transform in one piece; only reduced asks for
// more.
In affine(In i, const Affine& m, AffineImage::Quality q = AffineImage::Quality::Low) {
  return make<AffineImage>(i, m, q);
}
In scaled(In i, double x, double y) { return affine(i, {x, 0, 0, y, 0, 0}); }
// Whole steps mix no pixels, so 5 and -5 cancel out completely, and other nodes can sink below
// such a transform.
In moved(In i, double x, double y) { return affine(i, {1, 0, 0, 1, x, y}); }
// Sends (x, y) to (-y, x), so the picture lies at x from -50 to 0. A crop to [-20 10 5 5] above it
// therefore becomes [10 15 5 5] below it.
In turned(In i) { return affine(i, {0, 1, -1, 0, 0, 0}); }
In skewed(In i) { return affine(i, {1, 0, 0.5, 1, 0, 0}); }
// High quality splits off a halving when the reduction is strong. For 0.25, an intermediate of 50
// by 25 is made first and a factor of 0.5 remains; for 0.9 nothing is split. Each direction is
// judged by itself.
In reduced(In i, double x, double y) { return affine(i, {x, 0, 0, y, 0, 0}, AffineImage::Quality::High); }
// Nested crops become their intersection: 0 to 40 and 20 to 60 leave 20 to 40. If nothing is left,
// the whole branch turns into a clear fill.
In crop(In i, const LXRect& r) { return make<CropImage>(i, r); }
// Unlike a crop, a clamp repeats its edge, so two clamps that don't meet still show something.
// With 0 to 40 inside and 60 to 65 outside, the last column, 39, remains, one pixel wide.
In clamp(In i, const LXRect& r) { return make<ClampImage>(i, r); }
// Scales red and leaves the other channels as they are, so products are easy to read: 2 and 3 give
// 6, while 2 and 0.5 cancel. A bias of alpha makes pixels beside the picture visible, which
// changes whether the crop below may go.
In matrix(In i, double red, double alphaBias = 0) {
  ColorMatrix m;
  m.rows[0][0] = red;
  m.bias[3] = alphaBias;
  return make<ColorMatrixImage>(i, m);
}
// Scales only alpha. Together with brightened it forms the pair of matrices that must stay two
// nodes.
In faded(In i, double alpha) {
  ColorMatrix m;
  m.rows[3][3] = alpha;
  return make<ColorMatrixImage>(i, m);
}
In brightened(In i, double red) {
  ColorMatrix m;
  m.bias[0] = red;
  return make<ColorMatrixImage>(i, m);
}
// Powers apply to unpremultiplied colour, so a lone one is printed between unpremul and premul.
// Two in a row multiply, and these conversions go away with them when the product is 1.
In gamma(In i, double g) { return make<GammaImage>(i, g); }
In premul(In i, Alpha a) { return make<PremultiplyImage>(i, a); }
// Limits colour to alpha. For premultiplied colour that is the same as limiting the
// unpremultiplied one to 1, which is why the conversions around it can be replaced by
// clamp_to_zero_one.
In toAlpha(In i) { return make<ClampToAlphaImage>(i); }
In srgb(In i, Curve c) { return make<SRGBImage>(i, c); }
// A swizzle that forces alpha to 1 would make the area around the picture opaque too, so its graph
// gets a crop to the extent.
In swizzle(In i, SwizzleType t) { return make<SwizzleImage>(i, t); }
// Nearest may sink below a shift by whole pixels but stays above turns and scales. Linear needs
// stored pixels to read from, so it makes an intermediate.
In sampled(In i, SampleMode m) { return make<SampleModeImage>(i, m); }
// A null extent means that of the input. Any other one is a decision of the caller, which keeps
// the kernel above the transform and adds a crop.
In tint(In i, LXRect extent = LXRectNull) {
  if (LXRectIsNull(extent)) extent = i->extent();
  return make<ColorKernelImage>(test_tint, ObjectArray{i, make<Vector>(1.f, 1.f, 1.f, 1.f)}, extent, nullptr);
}
// The result of this kernel depends on where a pixel is, so unlike tint it must not change places
// with a transform.
In rows(In i) { return make<ColorKernelImage>(test_rows, ObjectArray{i}, i->extent(), nullptr); }
// The union keeps all of both inputs, also when they were moved or one of them is an endless fill.
In mix(In a, In b) {
  return make<ColorKernelImage>(test_mix, ObjectArray{a, b}, LXRectUnion(a->extent(), b->extent()), nullptr);
}
// Reads up to two rows above and below but no further columns, which the graph prints as height=2.
In wave(In i) {
  return make<WarpKernelImage>(i, test_wave, ObjectArray{make<Vector>(2.f)}, i->extent(),
                               [](int32_t, const LXRect& r) { return LXRectInset(r, 0, -2); });
}

// One rule: a recipe that is applied to a given source, and the graph that must come out of it.
struct Row {
  const char* what;
  In (*recipe)(In source);
  const char* graph;
};
// A graph is written from the output inwards, so the node nearest to the source is applied first.
// Where the picture is interpolated, "edge" and "clampRect" stand between the transform and its
// source; a crop or clamp above may make the edge unnecessary. Rows that begin with "but",
// "unless", "nor" or "and" continue the row before them, so keep their order when adding new ones.
const Row kRows[] = {
    {"no transform", [](In s) { return moved(s, 0, 0); }, "source"},
    {"there and back", [](In s) { return moved(moved(s, 5, 0), -5, 0); }, "source"},
    {"transforms merge", [](In s) { return moved(scaled(s, 2, 2), 3, 0); },
     "affine [2 0 0 2 3 0](edge [0 0 100 50](clampRect [0 0 100 50](source)))"},
    {"a strong reduction halves first", [](In s) { return reduced(s, 0.25, 0.25); },
     "affine [0.5 0 0 0.5 0 0](edge [0 0 50 25](noop_affine(affine [0.5 0 0 0.5 0 0](clampRect [0 0 100 "
     "50](source)))))"},
    {"in one direction only", [](In s) { return reduced(s, 0.25, 1); },
     "affine [0.5 0 0 1 0 0](edge [0 0 50 50](noop_affine(affine [0.5 0 0 1 0 0](clampRect [0 0 100 50](source)))))"},
    {"a weak one doesn't", [](In s) { return reduced(s, 0.9, 0.9); },
     "affine [0.9 0 0 0.9 0 0](edge [0 0 100 50](clampRect [0 0 100 50](source)))"},
    {"a singular one can't", [](In s) { return reduced(s, 0, 1); }, "fill clear"},

    {"crops intersect", [](In s) { return crop(crop(s, {0, 0, 40, 40}), {20, 20, 40, 40}); },
     "crop [20 20 20 20](source)"},
    {"a crop beside the image", [](In s) { return crop(s, {200, 0, 10, 10}); }, "fill clear"},
    {"a crop inside a clamp", [](In s) { return crop(clamp(s, {0, 0, 40, 40}), {10, 10, 5, 5}); },
     "crop [10 10 5 5](source)"},
    {"a crop of a quarter turn", [](In s) { return crop(turned(s), {-20, 10, 5, 5}); },
     "affine [0 1 -1 0 0 0](crop [10 15 5 5](source))"},
    {"a crop of a larger one", [](In s) { return crop(scaled(s, 2, 2), {10, 10, 5, 5}); },
     "crop [10 10 5 5](affine [2 0 0 2 0 0](clampRect [0 0 100 50](source)))"},
    {"a crop of a stretched one", [](In s) { return crop(scaled(s, 2.5, 0.4), {10, 10, 5, 5}); },
     "crop [10 10 5 5](affine [2.5 0 0 0.4 0 0](clampRect [0 0 100 50](source)))"},

    {"a clamp of a clamp", [](In s) { return clamp(clamp(s, {0, 0, 40, 40}), {20, 20, 40, 40}); },
     "clampRect [20 20 20 20](source)"},
    {"clamps apart keep the edge pixel", [](In s) { return clamp(clamp(s, {0, 0, 40, 40}), {60, 10, 5, 5}); },
     "clampRect [39 10 1 5](source)"},
    {"a clamp of a larger one", [](In s) { return clamp(scaled(s, 2, 2), {0, 0, 20, 10}); },
     "clampRect [0 0 20 10](affine [2 0 0 2 0 0](clampRect [0 0 100 50](source)))"},
    {"a clamp between the pixels of a larger one", [](In s) { return clamp(scaled(s, 2, 2), {1, 0, 20, 10}); },
     "clampRect [1 0 20 10](affine [2 0 0 2 0 0](clampRect [0 0 100 50](source)))"},
    {"a clamp of a slanted one", [](In s) { return clamp(skewed(s), {0, 0, 20, 10}); },
     "clampRect [0 0 20 10](affine [1 0 0.5 1 0 0](edge [0 0 100 50](clampRect [0 0 100 50](source))))"},
    {"a clamp inside a crop", [](In s) { return clamp(crop(s, {0, 0, 40, 40}), {5, 5, 10, 10}); },
     "clampRect [5 5 10 10](source)"},

    {"matrices multiply", [](In s) { return matrix(matrix(s, 2), 3); }, "color_matrix_diag [6, 1, 1](source)"},
    {"and cancel", [](In s) { return matrix(matrix(s, 2), 0.5); }, "source"},
    {"unless that would divide by alpha, where light may cover nothing",
     [](In s) { return brightened(faded(s, 0.5), 0.1); },
     "color_matrix_3x4 r=[1 0 0] g=[0 1 0] b=[0 0 1] bias=[0.1 0 0](color_matrix_diag4 [1, 1, 1, 0.5](source))"},
    {"a matrix sinks", [](In s) { return matrix(turned(s), 2); },
     "affine [0 1 -1 0 0 0](color_matrix_diag [2, 1, 1](source))"},
    {"but not below what mixes pixels", [](In s) { return matrix(scaled(s, 2, 2), 2); },
     "color_matrix_diag [2, 1, 1](affine [2 0 0 2 0 0](edge [0 0 100 50](clampRect [0 0 100 50](source))))"},
    {"unless it shows what is beside the image", [](In s) { return matrix(wave(s), 1, 0.5); },
     "color_matrix r=[1 0 0 0] g=[0 1 0 0] b=[0 0 1 0] a=[0 0 0 1] bias=[0 0 0 0.5](warpkernel "
     "test_wave(height=2)(crop [0 0 100 50](clampRect [0 0 100 50](source))))"},

    {"powers multiply", [](In s) { return gamma(gamma(s, 2), 3); }, "premul(gamma 6(unpremul(source)))"},
    {"and cancel", [](In s) { return gamma(gamma(s, 2), 0.5); }, "source"},
    {"the curve of sRGB and back", [](In s) { return srgb(srgb(s, Curve::Encode), Curve::Decode); }, "source"},
    {"it sinks", [](In s) { return srgb(turned(s), Curve::Encode); },
     "affine [0 1 -1 0 0 0](premul(linear_to_srgb(unpremul(source))))"},
    {"clamped while premultiplied",
     [](In s) { return premul(toAlpha(premul(s, Alpha::Premultiply)), Alpha::Unpremultiply); },
     "clamp_to_zero_one(source)"},

    {"swizzles cancel", [](In s) { return swizzle(swizzle(s, kSwizzle_bgra), kSwizzle_bgra); }, "source"},
    {"and merge", [](In s) { return swizzle(swizzle(s, kSwizzle_bgra), kSwizzle_rgb1); },
     "crop [0 0 100 50](swizzle_bgr1(source))"},
    {"nothing to force", [](In s) { return swizzle(swizzle(s, kSwizzle_bgr1), kSwizzle_rgb1); },
     "crop [0 0 100 50](swizzle_bgr1(source))"},
    {"opaque needs no premultiplying", [](In s) { return premul(swizzle(s, kSwizzle_rgb1), Alpha::Unpremultiply); },
     "crop [0 0 100 50](swizzle_rgb1(source))"},

    {"nearest goes below whole steps", [](In s) { return sampled(moved(s, 5, 3), SampleMode::Nearest); },
     "affine [1 0 0 1 5 3](samplemode nearest(source))"},
    {"but not below turns, which exchange neighbours", [](In s) { return sampled(turned(s), SampleMode::Nearest); },
     "samplemode nearest(affine [0 1 -1 0 0 0](source))"},
    {"nor below others", [](In s) { return sampled(scaled(s, 1.5, 1.5), SampleMode::Nearest); },
     "samplemode nearest(affine [1.5 0 0 1.5 0 0](edge [0 0 100 50](clampRect [0 0 100 50](source))))"},
    {"linear makes an intermediate", [](In s) { return sampled(s, SampleMode::Linear); },
     "noop_samplemode(samplemode linear(source))"},

    {"a colour kernel sinks below transforms of whole pixels", [](In s) { return tint(turned(s)); },
     "affine [0 1 -1 0 0 0](colorkernel test_tint(s,c=[1 1 1 1])(source))"},
    {"not when the place matters", [](In s) { return rows(scaled(s, 2, 2)); },
     "colorkernel test_rows(s)(affine [2 0 0 2 0 0](edge [0 0 100 50](clampRect [0 0 100 50](source))))"},
    {"not when it is given another extent", [](In s) { return tint(scaled(s, 2, 2), {0, 0, 30, 30}); },
     "crop [0 0 30 30](colorkernel test_tint(s,c=[1 1 1 1])(affine [2 0 0 2 0 0](edge [0 0 100 50](clampRect [0 0 100 "
     "50](source)))))"},
    {"inputs that moved alike", [](In s) { return mix(moved(s, 5, 0), moved(s, 5, 0)); },
     "affine [1 0 0 1 5 0](colorkernel test_mix(a,b)(source, source))"},
    {"inputs that turned", [](In s) { return mix(turned(s), make<FillImage>(1, 0, 0, 1)); },
     "affine [0 1 -1 0 0 0](colorkernel test_mix(a,b)(source, fill [1 0 0 1 nil]))"},
    {"what another reads too stays as it is", [](In s) { return mix(turned(s), matrix(turned(s), 2)); },
     "colorkernel test_mix(a,b)(affine [0 1 -1 0 0 0](source), "
     "color_matrix_diag [2, 1, 1](affine [0 1 -1 0 0 0](source)))"},
    {"nor does a merged transform change what the first one reads",
     [](In s) {
       // This image has two readers: the mix itself and the transform that scales it by 3.
       const In first = scaled(wave(s), 2, 2);
       // Merging 2 and 3 has to give a new transform of 6. If the existing node were changed
       // instead, the first input of the mix would grow to 6 as well, so the expected text
       // contains both factors.
       return mix(first, matrix(scaled(first, 3, 3), 2));
     },
     "colorkernel test_mix(a,b)(affine [2 0 0 2 0 0](edge [0 0 100 50](clampRect [0 0 100 50](warpkernel "
     "test_wave(height=2)(crop [0 0 100 50](clampRect [0 0 100 50](source)))))), color_matrix_diag [2, 1, 1](affine [6 "
     "0 0 6 0 0](edge [0 0 100 50](clampRect [0 0 100 50](warpkernel test_wave(height=2)(crop [0 0 100 50](clampRect "
     "[0 0 100 50](source))))))))"},
    {"nothing to reduce", [](In) { return reduced(make<FillImage>(0, 0, 0, 0), 0.1, 0.1); }, "fill clear"},
};

// Compares texts rather than nodes, so a difference shows the whole graph, together with the name
// of the rule.
TEST(Rewrites, FollowTheirRules) {
  const auto context = make<GraphContext>();
  for (const Row& row : kRows) {
    // The recipe gets the image as an argument, so one that uses it twice reads the same object
    // twice, as the rows with two inputs need.
    const In source = make<TestSource>("source", kExtent);
    EXPECT_EQ(in_words(render_graph(row.recipe(source), kRequest, *context).get()), row.graph) << row.what;
  }
}

}  // namespace
}  // namespace VL
