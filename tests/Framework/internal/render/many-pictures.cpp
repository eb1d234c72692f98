/*
 * Counts the distinct programs that a stack of many layered images compiles to, with and without
 * edit_pictures_apart. The builders make recipes by laying each new picture over everything before
 * it. program_graph lowers a recipe to program nodes, after splitting off the edits if asked to,
 * and programs collects their function names in a set. The tests then compare the sizes of such
 * sets or, for rotating images, the sets themselves.
 */
#include "render/tiles/many-pictures.h"

#include <gtest/gtest.h>

#include "graph/programs/program-node.h"
#include "image/fill-image.h"
#include "image/geometric-images.h"
#include "image/kernel-images.h"
#include "image/pixel-images.h"
#include "render/tiles/program-regions.h"
#include "support/graphs.h"
#include "support/renderings.h"
#include "test-render/kernels.vlkl.h"

namespace VL {
namespace {

constexpr LXRect kAll{0, 0, 16, 16};

// Returns many images over one another, whose edits follow a pattern that never repeats.
Ref<Image> sheet(int pictures, bool alike, double side = 16) {
  Ref<Image> all = make<TestSource>("ground", kAll);
  for (int i = 0; i < pictures; i++) {
    Ref<Image> picture = make<TestSource>("picture" + std::to_string(i), LXRect{0, 0, side, side});
    // Squares modulo 7 and 11 pick the edits. Unless all are alike, picture 2 gets only the gamma
    // (4 > 2, but 4 is not above 4), picture 3 only the decode (9 % 7 = 2, 9 % 11 = 9), and
    // picture 19 is the first with both.
    if (alike || i * i % 7 > 2) picture = make<GammaImage>(picture, 2.0);
    if (alike || i * i % 11 > 4) picture = make<SRGBImage>(picture, Curve::Decode);
    all = make<ColorKernelImage>(_test_mean, ObjectArray{picture, all}, kAll, nullptr);
  }
  return all;
}

// Returns rotated images on a plain background. Some are darker.
Ref<Image> album(int pictures) {
  ColorMatrix darker;
  darker.rows[0][0] = 0.5;
  Ref<Image> all = make<FillImage>(0, 0, 1, 1);
  for (int i = 0; i < pictures; i++) {
    Ref<Image> picture = make<TestSource>("picture" + std::to_string(i), kAll);
    if (i * i % 83 > 40) picture = make<ColorMatrixImage>(picture, darker);
    // 0.96² + 0.28² = 1, so this turns the picture without scaling it.
    picture = make<AffineImage>(picture, Affine{0.96, 0.28, -0.28, 0.96, 3, 0.5});
    all = make<ColorKernelImage>(_test_mean, ObjectArray{picture, all}, kAll, nullptr);
  }
  return all;
}

// Returns images that are each rotated by another angle and moved, with a shadow beside them.
Ref<Image> wall(int pictures) {
  ColorMatrix black;
  for (size_t i = 0; i < 3; ++i) black.rows[i][i] = 0;
  Ref<Image> all = make<CropImage>(make<FillImage>(1, 1, 1, 1), kAll);
  for (int i = 0; i < pictures; i++) {
    const Ref<Image> source = make<TestSource>("picture" + std::to_string(i), LXRect{0, 0, 9, 6});
    // i % 13 is taken first, so the angles run from -0.6 to 0.6 radians in steps of 0.1, and
    // picture 6 isn't turned at all.
    const Ref<Image> picture = make<AffineImage>(source, LXAffineTransformMakeRotation(i % 13 / 10.0 - 0.6));
    const auto lay = [&](const Ref<Image>& layer, double beside) {
      // The shadow is moved by (1, -1) from its picture. For i = 7 the picture goes to (4, 9) and
      // its shadow to (5, 8).
      const Affine place(1, 0, 0, 1, i % 5 * 3 - 2 + beside, i % 4 * 3 - beside);
      all = make<ColorKernelImage>(_test_mean, ObjectArray{make<AffineImage>(layer, place), all}, kAll, nullptr);
    };
    lay(make<ColorMatrixImage>(picture, black), 1);
    lay(picture, 0);
  }
  return all;
}

// Returns images that rotate from frame to frame.
Ref<Image> stickers(int frame) {
  Ref<Image> all = blankPicture(kAll.width, kAll.height);
  for (int i = 0; i < 6; i++) {
    const Ref<Image> source = blankPicture(5, 5);
    // The added 0.01 keeps the first sticker from an angle of zero in frame 0.
    const auto turn = LXAffineTransformMakeRotation(0.3 * i + 0.1 * frame + 0.01);
    all = make<ColorKernelImage>(
        _test_mean,
        ObjectArray{make<AffineImage>(source, Affine(turn.a, turn.b, turn.c, turn.d, 7.5 + 0.3 * i, 8.2)), all}, kAll,
        nullptr);
  }
  return all;
}

Ref<ProgramNode> program_graph(const Ref<Image>& recipe, bool apart, GraphContext& context) {
  context.textureUnits = 9;
  const Ref<Node> graph = render_graph(recipe, kAll, context);
  // The split changes the graph in place, so it has to come before the programs are made from it.
  if (apart) edit_pictures_apart(graph.get());
  NodeToNodeMap map;
  const Ref<Node> root = graph->program_graph(context, map, true);
  return Ref<ProgramNode>(object_cast<ProgramNode>(root.get()));
}

std::set<std::string> programs(const Ref<ProgramNode>& root) {
  std::set<std::string> names;
  GraphObject::traverse_unique(static_cast<Node*>(root.get()), [&](Node* node, int32_t) {
    if (const auto* program = object_cast<ProgramNode>(node)) names.insert(program->make_function_name());
  });
  return names;
}

size_t kinds_of_programs(const Ref<Image>& recipe, bool apart) {
  const auto context = make<GraphContext>();
  return programs(program_graph(recipe, apart, *context)).size();
}

TEST(ManyImages, ShareProgramsWhateverTheirEdits) {
  // The high counts without the split show that the recipes really differ from picture to picture.
  // Otherwise the low counts with it would prove nothing.
  EXPECT_GT(kinds_of_programs(sheet(160, false), false), 15u);
  EXPECT_LE(kinds_of_programs(sheet(160, false), true), 5u);  // three edits, eight images each, and the rest
  EXPECT_GT(kinds_of_programs(album(160), false), 15u);
  EXPECT_LE(kinds_of_programs(album(160), true), 5u);
  EXPECT_LE(kinds_of_programs(wall(160), true), 5u);
  // No intermediates are added if they save no program, or cost more than one.
  for (const Ref<Image>& recipe : {sheet(160, true), sheet(160, false, 1000)})
    EXPECT_EQ(kinds_of_programs(recipe, true), kinds_of_programs(recipe, false));
}

TEST(ManyImages, NeedNoOtherProgramsWhileTheyRotate) {
  const auto atFrame = [](int frame) {
    const auto context = make<GraphContext>();
    const Ref<ProgramNode> root = program_graph(stickers(frame), true, *context);
    root->add_roi(context->bytesLimit(), context->max_texture_size(), kAll, {});
    record_program_regions(*context, *root);  // a crop that cuts nothing there is left out
    return programs(root);
  };
  // The names are compared, not just their number, so a frame that swaps one program for another
  // fails too.
  const auto first = atFrame(0);
  for (int frame = 1; frame < 20; frame++) EXPECT_EQ(atFrame(frame), first) << frame;
}

}  // namespace
}  // namespace VL
