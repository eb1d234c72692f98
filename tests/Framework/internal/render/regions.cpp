// How the regions of programs are cut to fit the memory.
#include <gtest/gtest.h>

#include "image/kernel-images.h"
#include "image/marker-images.h"
#include "render/program-regions.h"
#include "support/graphs.h"
#include "support/renderings.h"
#include "test-render/kernels.vlkl.h"
#include "values/vector.h"

namespace VL {
namespace {

constexpr int kWidth = 640, kHeight = 480;
constexpr LXRect kExtent{0, 0, kWidth, kHeight};
constexpr uint64_t kIntermediate = kWidth * kHeight * 8;  // of half floats

Ref<Image> picture() {
  return imageOf(CreateSurface(kWidth, kHeight, 0, PixelFormatType_from_format(kVLFormatRGBA8), true), kVLFormatRGBA8);
}

Ref<ProgramNode> programsWithRegions(const Ref<Image>& image, uint64_t budget, uint64_t deviceMemory) {
  const auto context = make<GraphContext>();
  context->kind = Type::QuarnContext;
  context->load = budget;
  context->memory = deviceMemory;
  context->destination.format = kVLFormatRGBA8;
  NodeToNodeMap map;
  const Ref<Node> graph = render_graph(image, kExtent, *context)->program_graph(*context, map, true);
  Ref<ProgramNode> root(object_cast<ProgramNode>(graph.get()));
  root->add_roi(budget, context->max_texture_size(), kExtent, {});
  record_program_regions(*context, *root);
  return root;
}

TEST(ProgramRegions, AreCutForIntermediatesAlone) {
  const auto with = [&](const Ref<Image>& a, const Ref<Image>& b) {
    return make<ColorKernelImage>(_test_mean, ObjectArray{a, b}, kExtent, nullptr);
  };
  const Ref<Image> image = with(picture(), make<NoopImage>(with(picture(), picture()), Trilean::Unknown, false));
  const auto pieces = [&](uint64_t budget) { return programsWithRegions(image, budget, budget)->rois()[0].tiles; };
  EXPECT_EQ(pieces(kIntermediate), 1);
  EXPECT_EQ(pieces(kIntermediate - 1), 2);
}

// Each piece of the last picture reads a little more of each one below.
TEST(ProgramRegions, OfManyWideFiltersAreHardlyMadeTwice) {
  constexpr float kReach = 20;
  constexpr int kFilters = 12;
  Ref<Image> image = picture();
  for (int i = 0; i < kFilters; ++i)
    image =
        make<GeneralKernelImage>(_test_spread, ObjectArray{image, make<Vector>(kReach)}, std::vector{kExtent}, kExtent,
                                 [](int32_t, const LXRect& r) { return LXRectInset(r, -kReach, -kReach); });
  const auto timesMade = [&](uint64_t deviceMemory) {
    double pixels = 0;
    const auto root = programsWithRegions(image, kIntermediate / 2, deviceMemory);
    GraphObject::traverse_unique(static_cast<Node*>(root.get()), [&](Node* node, int32_t) {
      if (object_cast<ProgramNode>(node))
        for (const auto& region : node->rois()) pixels += region.rect.width * region.rect.height;
    });
    return pixels / (kFilters * kWidth * kHeight);
  };
  EXPECT_LT(timesMade(100 * kIntermediate), 1.2);
  EXPECT_GT(timesMade(kIntermediate), 1.5);  // which can't keep any of them
}

}  // namespace
}  // namespace VL
