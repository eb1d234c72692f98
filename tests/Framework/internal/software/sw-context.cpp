// Renders graphs with the software renderer, and compares them with simple loops.
#include "software/sw-context.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>

#include "core/settings.h"
#include "device/main-program.h"
#include "format/pixel-format-type.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/color-matrix-node.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/noop-node.h"
#include "graph/nodes/sources/surface-node.h"
#include "graph/programs/program-node.h"
#include "support/software-program.h"
#include "surface/surface.h"
#include "test-software/forms.vlkl.h"

namespace VL {
namespace {

// What the render driver does for one tile: asks the inputs for their regions, renders them, then the program.
class TestContext final : public SWContext {
 public:
  using SWContext::SWContext;
  TestContext() : SWContext(ContextOptions()) {}

  // Returns an empty string on success, otherwise the reason. The graph is turned into programs
  // first; its root then gets the place as its only region, and regions left from before are
  // cleared.
  std::string render(Node& node, const LXRect& place, const BitmapSampler& to) {
    NodeToNodeMap map;
    const Ref<Node> graph = node.program_graph(*this, map, true);
    auto* program = object_cast<ProgramNode>(graph.get());
    program->clear_rois();
    program->add_roi(0, 32768, place, {});
    return render_program(*program, place, to);
  }
  void render_root_node(TileTask&, const parentROI&, Closure, Closure) override {}
  void render_intermediate_node(TileTask&, const parentROI&, intermediate_t&, bool, Closure) override {}
  // Ends the process, so a graph that needs a texture manager can't be rendered with this context.
  TextureManager& texture_manager() override { std::abort(); }

 protected:
  // Hands out what render_program() has stored. The key must have been rendered before; for an
  // unknown one the map returns an empty reference.
  Ref<Plexa> intermediate_surface(const roiKey& key) override { return surfaces_[key]; }

 private:
  // Works from the bottom up: inputs that are programs themselves are rendered into surfaces of
  // their own by a recursive call, then this program is rendered. Surfaces are kept by node and
  // region, so an input that is used twice is rendered once.
  std::string render_program(ProgramNode& program, const LXRect& place, const BitmapSampler& to) {
    for (int32_t i = 0; i < program.child_count(); i++) {
      Node& input = *program.child(i);
      const parentROI link{.node = &program, .roiIndex = 0, .tileIndex = 0, .childIndex = i};
      // The regions have to be added before roi(0) is asked below, since it gives the size of the
      // intermediate surface.
      for (const LXRect& r : program.compute_regions_of_child(place, i, 32768)) input.add_roi(0, 32768, r, link);
      auto* below = object_cast<ProgramNode>(&input);
      const roiKey key{&input, 0};
      // Other inputs, such as images, need no rendering of their own.
      if (!below || surfaces_[key]) continue;
      const LXRect region = input.roi(0);
      surfaces_[key] = CreateSurface(uint64_t(region.width), uint64_t(region.height), 0,
                                     PixelFormatType_from_format(below->descriptor.format), true);
      const std::string why = render_program(*below, region, *make<BitmapSampler>(surfaces_[key], 0));
      // The first failure ends the work and is passed up unchanged.
      if (!why.empty()) return why;
    }
    // Has to follow the loop: by now intermediate_surface() can return the surfaces of the inputs.
    program.create_program_and_arguments(*this, "test");
    return render_node({.node = &program, .roiIndex = 0, .tileIndex = 0}, place, to);
  }
  std::map<roiKey, Ref<Plexa>> surfaces_;
};

constexpr int kWidth = 90, kHeight = 70;
// The blue pattern changes by at least 3/64 from one pixel to the next in either direction, far
// more than the tolerances below, so a picture that is off by one pixel is noticed.
vec4 colorAt(int x, int y) {  // of the source; transparent outside
  if (x < 0 || y < 0 || x >= kWidth || y >= kHeight) return {};
  return {float(x) / 128, float(y) / 128, float((x * 7 + y * 3) % 64) / 64, 1};
}
Ref<Node> source() {
  // Counts up with each call, so two sources are two different images although they look the same.
  static ImageIndex image = 5000;
  const Ref<Plexa> s = CreateSurface(kWidth, kHeight, 0, PixelFormatType_from_format(kVLFormatRGBAf), true);
  const auto pixels = make<BitmapSampler>(s, 0);
  for (int y = 0; y < kHeight; y++)
    for (int x = 0; x < kWidth; x++) pixels->write({x, y}, colorAt(x, y));
  return make<SurfaceNode>(++image, s, 0, kVLFormatRGBAf, SourceModes());
}
constexpr LXRect kExtent{0, 0, kWidth, kHeight};

// A kernel that reads the image at three places: the pixel itself with weight 1/2, and one place
// on either side, delta away, with 1/4 each. The callback asks for 8 more pixels on each side than
// are drawn, which covers the largest delta used here, (3, 2).
Ref<Node> taps(Ref<Node> image, vec2 delta) {
  return make<GeneralKernelNode>(
      _test_taps, ObjectArray{image, make<Vector>(delta.x, delta.y)}, std::vector<LXRect>{image->extent()}, kExtent,
      [](int32_t, const LXRect& r) { return LXRectInset(r, -8, -8); }, KernelOutput{});
}
Ref<Node> mix(Ref<Node> a, Ref<Node> b) { return make<ColorKernelNode>(_test_average, ObjectArray{a, b}, kExtent); }

TEST(SWContext, RendersGraphs) {
  const ColorMatrix redder = [] {
    ColorMatrix m;
    m.rows[0] = {0.5, 0, 0, 0};
    return m;
  }();
  // Pairs a graph with a function that computes the same picture pixel by pixel. The graphs are
  // built by functions, so the nodes are created just before they are rendered.
  const struct {
    const char* what;
    std::function<Ref<Node>()> graph;
    std::function<vec4(int, int)> expected;  // inside the checked rectangle
    float tolerance = 2e-3f;
  } cases[] = {
      {"a colour step", [&] { return make<ColorMatrixNode>(source(), redder); },
       [](int x, int y) {
         vec4 c = colorAt(x, y);
         c.x *= 0.5f;
         return c;
       }},
      {"a quarter turn", [] { return AffineNode::append_to_tree(source(), {0, 1, -1, 0, kHeight, 0}); },
       [](int x, int y) { return colorAt(y, kHeight - 1 - x); }},
      {"a crop above a colour step below a move",
       [&] {
         return CropNode::append_to_tree(
             make<ColorMatrixNode>(AffineNode::append_to_tree(source(), {1, 0, 0, 1, 5, 3}), redder), {20, 20, 30, 30},
             true);
       },
       [](int x, int y) {
         // The crop covers 20 to 49 in both directions, and the move by (5, 3) means that pixel
         // (20, 20) shows the source at (15, 17). The checked rectangle reaches beyond the crop on
         // all four sides.
         vec4 c = x >= 20 && x < 50 && y >= 20 && y < 50 ? colorAt(x - 5, y - 3) : vec4{};
         c.x *= 0.5f;
         return c;
       }},
      {"one source read at two places",
       [] {
         // Both inputs share one node, so a single image has to be read with and without the
         // offset.
         const Ref<Node> s = source();
         return mix(AffineNode::append_to_tree(s, {1, 0, 0, 1, 10, 0}), s);
       },
       [](int x, int y) { return (colorAt(x - 10, y) + colorAt(x, y)) * 0.5f; }},
      {"a general kernel", [] { return taps(source(), {3, 2}); },
       [](int x, int y) { return colorAt(x, y) * 0.5f + (colorAt(x + 3, y + 2) + colorAt(x - 3, y - 2)) * 0.25f; }},
      {"a general kernel over a turned source",
       [] { return taps(AffineNode::append_to_tree(source(), {0, 1, -1, 0, kHeight, 0}), {3, 2}); },
       [](int x, int y) {
         // The matrix maps a source point (x, y) to (70 - y, x). Going back, pixel u, v shows
         // column v and row 69 - u of the source: (15, 12) comes from (12, 54).
         const auto turned = [](int u, int v) { return colorAt(v, kHeight - 1 - u); };
         return turned(x, y) * 0.5f + (turned(x + 3, y + 2) + turned(x - 3, y - 2)) * 0.25f;
       }},
      {"a general kernel over another program", [&] { return taps(make<ColorMatrixNode>(source(), redder), {1, 0}); },
       [](int x, int y) {
         vec4 c = colorAt(x, y) * 0.5f + (colorAt(x + 1, y) + colorAt(x - 1, y)) * 0.25f;
         // Red can be halved after the taps instead of before, since a weighted sum doesn't depend
         // on that order.
         c.x *= 0.5f;
         return c;
       }},
      // The stored image has the sRGB curve.
      {"a general kernel over a program with 8 bits",
       [&] {
         // The average of two equal sources is the source itself, and taps without a distance
         // change nothing. What remains is the rounding to 8 bits in the stored image, hence the
         // tolerance of about 2/255.
         return taps(make<ColorKernelNode>(_test_average, ObjectArray{source(), source()}, kExtent, nullptr,
                                           KernelOutput{.format = kVLFormatRGBA8}),
                     {0, 0});
       },
       colorAt, 8e-3f},
  };
  // Doesn't start at the origin, so confusing places in the graph with places in the target would
  // be noticed. Pixel (0, 0) of the target shows (15, 12).
  const LXRect place{15, 12, 40, 45};
  for (const auto& c : cases) {
    Pixels to(kVLFormatRGBAf, 40, 45);
    const Ref<Node> graph = c.graph();
    const auto context = make<TestContext>();
    ASSERT_EQ(context->render(*graph, place, to.sampler), "") << c.what;
    for (int y = 0; y < 45; y++)
      for (int x = 0; x < 40; x++) {
        const vec4 got = to.sampler.read(vec2{float(x) + 0.5f, float(y) + 0.5f}), want = c.expected(x + 15, y + 12);
        const vec4 d = got - want;
        // The length of the difference over the four channels together, not the largest single
        // one.
        ASSERT_LT(std::sqrt(dot(d, d)), c.tolerance)
            << c.what << " at " << x << " " << y << ": " << got.x << " " << got.y << " " << got.z << " " << got.w;
      }
  }
}

TEST(SWContext, SaysWhyNothingIsRendered) {
  // This kernel is made from source text alone and brings no compiled function for the processor.
  // The renderer has to name it in its message.
  const auto custom = make<ColorKernel>(KernelParts{
      .name = "client", .source = "vec4 client(vec4 s) { return s; }", .arguments = {{kArgument_sample}, {"s"}}});
  const Ref<Node> node = make<ColorKernelNode>(*custom, ObjectArray{source()}, kExtent);
  Pixels to(kVLFormatRGBA8, 10, 10);
  EXPECT_EQ(make<TestContext>()->render(*node, {0, 0, 10, 10}, to.sampler),
            "a kernel can't run on the processor: 'client'");
}

TEST(SWContext, KeepsItsDestinationUntilItIsUnset) {
  const auto context = make<TestContext>();
  const Ref<Plexa> surface = CreateSurface(8, 8, 0, PixelFormatType_from_format(kVLFormatRGBA8), true);
  EXPECT_TRUE(context->set_surface_destination(surface.get(), {8, 8}, {}));
  // The end of a render must not release the destination. Only unset_destination() does.
  context->after_render();
  ASSERT_TRUE(context->destination());
  EXPECT_EQ(context->destination()->width, 8u);
  context->unset_destination();
  EXPECT_FALSE(context->destination());
  // A bitmap without memory is refused.
  EXPECT_FALSE(context->set_bitmap_destination(nullptr, {}, {}, 1));
}

TEST(SWContext, Formats) {
  const auto context = make<TestContext>();
  // Asks about reading and writing separately, as the two lists differ: ARGB8 can be read but not
  // written, and A2RGB10 the other way round.
  const auto in = [&](PixelFormat f) { return context->format_is_directly_supported_for_input(f); };
  const auto out = [&](PixelFormat f) {
    return context->format_is_directly_supported_for_output(f, DestinationType::Bitmap);
  };
  EXPECT_TRUE(in(kVLFormatARGB8) && !out(kVLFormatARGB8));
  EXPECT_TRUE(!in(kVLFormatA2RGB10) && out(kVLFormatA2RGB10));
  EXPECT_TRUE(in(kVLFormatYCC420f) && in(kVLFormatRGBAh) && out(kVLFormatRGBAh));
  EXPECT_FALSE(in(kVLFormatCbYCrY8) || out(kVLFormatYCC420f) || in(kVLFormatARGBf));
  ContextOptions options;
  options.workingFormat = kVLFormatBGRA8;
  // A requested working format of 8 bits is replaced by half floats.
  EXPECT_EQ(make<TestContext>(options)->workingFormat, kVLFormatRGBAh);
}

}  // namespace
}  // namespace VL
