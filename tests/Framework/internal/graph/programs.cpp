// How a render graph is cut into programs, and how a program is made.
#include <gtest/gtest.h>

#include "core/settings.h"
#include "graph/nodes/affine-node.h"
#include "graph/programs/program-node.h"
#include "image/geometric-images.h"
#include "image/kernel-images.h"
#include "image/marker-images.h"
#include "image/pixel-images.h"
#include "image/processor-image.h"
#include "support/graphs.h"
#include "test-graph/kernels.vlkl.h"

namespace VL {
namespace {

using In = Ref<Image>;
// Serves both as the extent of the sources and as the region that program_graph renders.
constexpr LXRect kExtent{0, 0, 100, 50};

In source(const char* name = "source") { return make<TestSource>(name, kExtent); }
In affine(In i, const Affine& m) { return make<AffineImage>(i, m, AffineImage::Quality::Low); }
In gamma(In i, double g) { return make<GammaImage>(i, g); }
// The callback asks for one more pixel on every side of the wanted region, which is what the
// region tests below count on.
In blur(In i) {
  return make<GeneralKernelImage>(test_blur, ObjectArray{i}, i->extent(),
                                  [](int32_t, const LXRect& r) { return LXRectInset(r, -1, -1); });
}
In rows(In i) { return make<ColorKernelImage>(test_rows, ObjectArray{i}, i->extent(), nullptr); }
In mix(In a, In b) { return make<ColorKernelImage>(test_mix, ObjectArray{a, b}, kExtent, nullptr); }
// Puts a marker between two steps so that the step below has to end in an intermediate. The
// trilean says whether that intermediate is to be cached, and StoreTheirResultsAsTheirReadersNeed
// reads it back as a volatility.
In stored(In i, Trilean cached = Trilean::Unknown) { return make<NoopImage>(i, cached, false); }
In processed(In i) {
  Processor p;
  p.name = "sort";
  p.argumentsDigest = 1;
  return make<ProcessorImage>(std::vector<In>{i}, kExtent, p);
}

// Works in two steps: the recipe becomes a render graph for the whole extent, then that graph is
// cut into programs. The map is new for every call, so sharing through it ends with the returned
// graph. The result has to stand without the context, because some callers pass a temporary one.
Ref<Node> program_graph(const In& recipe, Context& context, bool output = true) {
  NodeToNodeMap map;
  return render_graph(recipe, kExtent, context)->program_graph(context, map, output);
}

// Describes programs by what they compute, with their inputs below them, and why each input is a program of its own.
std::string in_programs(const Node* node) {
  // The recursion ends at a node that is no program, such as a source, which contributes just its
  // name.
  const auto* program = object_cast<ProgramNode>(node);
  if (!program) return node->short_name();
  // Cuts off the leading "vl_". A name of fewer than three characters would make substr throw.
  std::string text = program->make_function_name().substr(3);
  // Inputs follow their program depth first and without indentation, so an input of an input looks
  // like a sibling. In the last row of the table below, a and b belong to the first program, while
  // c and d belong to the test_mix that was cut off.
  for (const ProgramNode::Input& in : program->inputs())
    text += std::string("\n") + in.stopReason + ": " + in_programs(in.node.get());
  return text;
}

// Every row gives a recipe and the text that in_programs makes of it. A function name lists the
// merged nodes from the output inwards, so the part that works on the source comes last. A reason
// stands before the input that it cut off, not before the program that reads it.
TEST(Programs, EndWhereTheRulesSay) {
  // The recipes are lambdas without captures, which convert to plain function pointers, so images
  // are made only when the loop calls them.
  const struct {
    const char* what;
    In (*recipe)();
    const char* programs;
  } rows_[] = {
      {"all of a chain", [] { return gamma(affine(source(), {2, 0, 0, 2, 0, 0}), 3); },
       "premul_gamma_unpremul_affine_clampRect\nchild is a raster leaf: source"},
      {"a marked intermediate", [] { return rows(stored(rows(source()))); },
       "test_rows\nchild is a Noop intermediate: test_rows\nchild is a raster leaf: source"},
      {"two general kernels", [] { return blur(blur(source())); },
       "test_blur\nprogram can only contain one General Kernel node: test_blur\nchild is a raster leaf: source"},
      {"a scale that a sampler reads", [] { return blur(affine(source(), {1.5, 0, 0, 1.5, 0, 0})); },
       "test_blur\ndescendent of GeneralKernel is a resampling Affine: affine_edge_clampRect\nchild is a raster leaf: "
       "source"},
      {"a quarter turn that it reads", [] { return blur(affine(source(), {0, 1, -1, 0, 50, 0})); },
       "test_blur_affine\nchild is a raster leaf: source"},
      {"a colour that it reads", [] { return blur(rows(source())); },
       "test_blur\nthis program contains a GeneralKernel: test_rows\nchild is a raster leaf: source"},
      {"a general kernel below a warp", [] { return affine(blur(source()), {1.5, 0, 0, 1.5, 0, 0}); },
       "affine_clampRect\nchild is a GeneralKernel: test_blur\nchild is a raster leaf: source"},
      {"a processor", [] { return rows(processed(rows(source()))); },
       "test_rows\nchild is a Processor: ProcessorNode\nthis is a Processor: test_rows\nchild is a raster leaf: "
       "source"},
      {"more inputs than the device has",
       [] { return mix(mix(source("a"), source("b")), mix(source("c"), source("d"))); },
       "test_mix_test_mix\nchild is a raster leaf: a\nchild is a raster leaf: b\n"
       "beyond max_texture_units: test_mix\nchild is a raster leaf: c\nchild is a raster leaf: d"},
  };
  const auto context = make<GraphContext>();
  // Only the last row reaches this limit. Its first program reads a and b directly, and the second
  // mix takes the third unit as one finished picture. Merging that mix as well would need four
  // units.
  context->textureUnits = 3;
  for (const auto& row : rows_)
    EXPECT_EQ(in_programs(program_graph(row.recipe(), *context).get()), row.programs) << row.what;
}

// The limit is a complexity of 45. Each of these nodes counts as 1.
TEST(Programs, OfOpenCLEndWhereTheyGetTooComplex) {
  const auto context = make<GraphContext>();
  context->kind = Type::CLContext;
  In chain = source();
  // 60 nodes are more than the 45 that fit, so the chain has to be cut.
  for (int i = 0; i < 60; ++i) chain = rows(chain);
  // In the second recipe the mix itself counts too, so it leaves room for 44 nodes of the chain,
  // and the path to the cut is 45 long in both cases.
  for (const In& recipe : {chain, mix(chain, source("b"))}) {
    const Ref<Node> node = program_graph(recipe, *context);
    const auto* first = object_cast<ProgramNode>(node.get());
    // The second recipe also has source b as an input, so the number of children isn't fixed at
    // one. The cut chain is input 0 either way.
    ASSERT_GE(first->child_count(), 1);
    EXPECT_EQ(first->inputs()[0].path.size(), 45u);
    EXPECT_STREQ(first->inputs()[0].stopReason, "beyond VL_MAX_CL_COMPLEXITY");
  }
}

TEST(Programs, AreNoDeeperThanTheLimit) {
  In chain = source();
  // 200 nodes need two programs: the first takes 129 of them and the second the remaining 71, down
  // to the source. A change of the depth limit moves both numbers, but their sum stays 200.
  for (int i = 0; i < 200; ++i) chain = rows(chain);
  const Ref<Node> node = program_graph(chain, *make<GraphContext>());
  const auto* first = object_cast<ProgramNode>(node.get());
  ASSERT_EQ(first->child_count(), 1);
  EXPECT_EQ(first->inputs()[0].path.size(), 129u);
  EXPECT_STREQ(first->inputs()[0].stopReason, "beyond VL_MAX_PROGRAM_DEPTH");
  EXPECT_EQ(object_cast<ProgramNode>(first->child(0))->inputs()[0].path.size(), 71u);
}

TEST(Programs, AreMadeOnceForAllTheirReaders) {
  // One image object with two readers. Each blur cuts it off as a program of its own, so the graph
  // reaches it along more than one path.
  const In shared = rows(source());
  const Ref<Node> node = program_graph(mix(blur(shared), rows(blur(shared))), *make<GraphContext>());
  std::vector<const Node*> made;
  // Returning false keeps the traversal going. It comes to a shared node once for each path, which
  // is why the same pointer can be collected repeatedly.
  GraphObject::traverse_preorder_stoppable(node.get(), [&](Node* n, Node*, int32_t, int32_t) {
    if (const auto* p = object_cast<ProgramNode>(n); p && p->make_function_name() == "vl_test_rows") made.push_back(p);
    return false;
  });
  // With a single entry the loop below would compare the program with itself and prove nothing.
  ASSERT_GE(made.size(), 2u);
  for (const Node* p : made) EXPECT_EQ(p, made.front());
}

TEST(Programs, StoreTheirResultsAsTheirReadersNeed) {
  const auto context = make<GraphContext>();
  context->destination = {kVLFormatRGBA8, kSRGBEncode};
  // Returns a copy of the descriptor of the program directly below the output, so it outlives the
  // graph. The recipe needs a program in that place, as the cast gives null for a source.
  const auto descriptor = [&](const In& recipe) {
    const Ref<Node> node = program_graph(recipe, *context);
    return object_cast<ProgramNode>(object_cast<ProgramNode>(node.get())->child(0))->descriptor;
  };
  // The output takes the format of the destination, whereas the intermediates below get half
  // floats although the destination has 8 bits.
  EXPECT_EQ(object_cast<ProgramNode>(program_graph(rows(source()), *context).get())->descriptor.format, kVLFormatRGBA8);
  EXPECT_EQ(descriptor(rows(stored(rows(source())))).format, kVLFormatRGBAh);
  EXPECT_EQ(descriptor(rows(stored(rows(source())))).volatility, 1);
  EXPECT_EQ(descriptor(rows(stored(rows(source()), Trilean::Yes))).volatility, 7);
  EXPECT_EQ(descriptor(rows(stored(rows(source()), Trilean::No))).volatility, -1);
  EXPECT_TRUE(descriptor(rows(processed(rows(source())))).writtenByProcessor);
  // After this swizzle only red still varies, so one channel is enough to store.
  EXPECT_EQ(descriptor(rows(stored(make<SwizzleImage>(rows(source()), kSwizzle_r001)))).format, kVLFormatRh);
  // The lambda holds the context by reference, so the same recipe is now cut for GL, where the
  // intermediate keeps all four channels.
  context->kind = Type::GLContext;
  EXPECT_EQ(descriptor(rows(stored(make<SwizzleImage>(rows(source()), kSwizzle_r001)))).format, kVLFormatRGBAh);
}

TEST(Programs, RequestTheNeighboursThatTheyInterpolate) {
  const auto context = make<GraphContext>();
  // Asks the output program which part of its input 0 it reads to render r.
  const auto asked = [&](const In& recipe, const LXRect& r) {
    const Ref<Node> node = program_graph(recipe, *context);
    return object_cast<ProgramNode>(node.get())->compute_regions_of_child(r, 0, 4096);
  };
  const auto scaled = [](double s) { return affine(stored(rows(source())), {s, 0, 0, s, 0, 0}); };
  // At twice the size, 20 to 40 reads 10 to 20, and interpolation adds a pixel on each side: 9 to
  // 21, which is 12 wide.
  EXPECT_EQ(asked(scaled(2), {20, 20, 20, 20}), LXRectArray{LXRect(9, 9, 12, 12)});
  // Columns -20 to 0 lie beside the picture and read its clamped edge column, 0 to 1, which grows
  // to -1 to 2. Rows -20 to 10 read 0 to 5, which grows to -1 to 6.
  EXPECT_EQ(asked(scaled(2), {-20, -20, 20, 30}), LXRectArray{LXRect(-1, -1, 3, 7)});
  // A shift by whole pixels needs no interpolation, so the region only moves from 20 to 15.
  EXPECT_EQ(asked(affine(stored(rows(source())), {1, 0, 0, 1, 5, 0}), {20, 20, 20, 20}),
            LXRectArray{LXRect(15, 20, 20, 20)});
  // The callback of blur adds one pixel per side and sampling adds another, so 20 to 40 becomes 18
  // to 42.
  EXPECT_EQ(asked(blur(stored(rows(source()))), {20, 20, 20, 20}), LXRectArray{LXRect(18, 18, 24, 24)});
  const Ref<Node> node = program_graph(scaled(2), *context);
  // With wholeExtent the small request doesn't matter: the input's 100 by 50 pixels are asked for,
  // with one more around them.
  EXPECT_EQ(
      object_cast<ProgramNode>(node.get())->compute_regions_of_child({0, 0, 5, 5}, 0, 4096, {.wholeExtent = true}),
      LXRectArray{LXRect(-1, -1, 102, 52)});
}

TEST(Programs, KnowWhichRegionServesATile) {
  const auto context = make<GraphContext>();
  const Ref<Node> node = program_graph(rows(stored(rows(source()))), *context);
  auto* program = object_cast<ProgramNode>(node.get());
  program->clear_rois();
  program->add_roi(0, 4096, kExtent, {});
  // Has to be set before tiles(0) is read, as it decides how the region is divided.
  program->rois()[0].tiles = 2;
  const LXRectArray tiles = program->rois().tiles(0);
  for (int32_t t = 0; t < 2; ++t)
    program->child(0)->rois().append(tiles[static_cast<size_t>(t)],
                                     {{.node = program, .roiIndex = 0, .tileIndex = t, .childIndex = 0}});
  // Another reader asks for no more than the second tile.
  program->add_roi(0, 4096, tiles[1], {.node = program, .roiIndex = 7});
  // The child now has three regions: 0 and 1 for the two tiles and 2 for the other reader. With a
  // budget of 0 that reader's request stayed a region of its own, index 1 of the program.
  program->child(0)->rois().append(tiles[1], {{.node = program, .roiIndex = 1, .tileIndex = 0, .childIndex = 0}});
  // Both cover the same rectangle but are different places, so the lookups below must go by region
  // and tile index rather than by rectangle.
  const parentROI second{.node = program, .roiIndex = 0, .tileIndex = 1}, same{program, 1, 0};
  ASSERT_EQ(second.roi(), same.roi());
  EXPECT_EQ(program->roiKeys_of_child(second, 0), (std::vector<roiKey>{{program->child(0), 1}}));
  EXPECT_EQ(program->roiKeys_of_child(same, 0), (std::vector<roiKey>{{program->child(0), 2}}));
  EXPECT_EQ(program->regions_of_child(tiles[0], 0), LXRectArray{tiles[0]});
  // This rectangle lies inside the first tile but equals no region or tile, and that isn't enough
  // for a match.
  EXPECT_TRUE(program->regions_of_child({0, 0, 5, 5}, 0).empty());
  program->child(0)->rois().removeTile(1, {.node = program, .roiIndex = 0, .tileIndex = 1, .childIndex = 0});
  EXPECT_EQ(program->roiKeys_of_child(second, 0).size(), 1u);  // the region was rendered already, but is still known
}

// Stands in for a real program: it has no source text, takes the given number of float arguments
// and counts asynchronous compilations instead of doing them.
class TestProgram final : public MainProgram {
 public:
  explicit TestProgram(const std::string& name, int32_t arguments)
      : MainProgram(name, "", {std::vector<KernelArgumentType>(static_cast<size_t>(arguments), kArgument_float), {}}) {}
  void compile(NodeIndex) override {}
  void compileAsync(NodeIndex) override { compiles++; }
  int compiles = 0;
};

TEST(Programs, CanBeReusedForRearrangedImages) {
  const auto context = make<GraphContext>();
  const auto digest = [&](const In& recipe) {
    return object_cast<ProgramNode>(program_graph(recipe, *context).get())->compute_kernel_digest(*context);
  };
  const In a = source("a"), b = source("b");
  const auto row = [](const In& first, const In& second, const In& third) {
    // The three offsets differ, so even the same picture is read at three places and can't be read
    // once for all.
    const auto at = [](const In& i, double x) { return affine(i, {1.5, 0, 0, 1.5, x, 0}); };
    return mix(at(first, 1), mix(at(second, 20), at(third, 50)));
  };
  EXPECT_EQ(digest(row(a, a, b)), digest(row(a, b, a)));
  // How many different pictures there are doesn't matter either, as long as the number of reads
  // stays the same.
  EXPECT_EQ(digest(row(a, a, a)), digest(row(a, b, source("c"))));
  EXPECT_NE(digest(mix(gamma(a, 3), a)), digest(mix(gamma(a, 3), b))) << "the first reads its picture once";
}

TEST(Programs, AreMadeAndKeptByTheContext) {
  const auto context = make<GraphContext>();
  int made = 0;
  // The context calls this only when it has no fitting program yet, so the counter shows what was
  // shared.
  context->makeProgram = [&](const ProgramRequest& r, ObjectArray& a) -> Ref<MainProgram> {
    made++;
    EXPECT_TRUE(r.affine);
    EXPECT_EQ(r.attributes & 1, 0u);
    return make<TestProgram>(r.name, static_cast<int32_t>(a.size()));
  };
  const auto recipe = [](double g) { return affine(gamma(source(), g), {1, 0, 0, -1, 0, 4}); };
  for (const char* mode : {"0", "1", "2"}) {
    const SettingOverride setting("VL_ASYNC_KERNEL_COMPILE", mode);
    // Programs kept from the previous mode would otherwise be found again, and neither the counter
    // nor the compilations would say anything about this mode.
    context->clearMainProgramCache();
    made = 0;
    const Ref<Node> first = program_graph(recipe(3), *context), same = program_graph(recipe(5), *context),
                    other = program_graph(recipe(2), *context);
    const auto create = [&](const Ref<Node>& n) {
      auto* p = object_cast<ProgramNode>(n.get());
      p->create_program_and_arguments(*context, "short");
      // The cast holds because the hook above makes nothing but TestProgram objects.
      return static_cast<TestProgram*>(p->mainProgram().program);
    };
    // The order matters: the first graph has to create the program so that the second one finds
    // it, which created_here tells apart below.
    const TestProgram* program = create(first);
    EXPECT_EQ(program->name(), "short");
    // One compilation is expected in mode 2 and none in the others, where compileAsync isn't
    // called.
    EXPECT_EQ(program->compiles, mode[0] == '2');
    // Graphs that only differ in their arguments' values share a program.
    EXPECT_EQ(create(same), program);
    EXPECT_NE(create(other), program);
    // Three graphs, but the powers 3 and 5 share a program, while 2 gets one of its own.
    EXPECT_EQ(made, 2);
    EXPECT_TRUE(object_cast<ProgramNode>(first.get())->created_here());
    EXPECT_FALSE(object_cast<ProgramNode>(same.get())->created_here());
  }
}

}  // namespace
}  // namespace VL
