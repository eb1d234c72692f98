// How the regions of programs are cut to fit the memory.
#include <gtest/gtest.h>

#include "image/kernel-images.h"
#include "image/marker-images.h"
#include "render/program-regions.h"
#include "support/graphs.h"
#include "support/renderings.h"
#include "test-render/kernels.vlkl.h"

namespace VL {
namespace {

TEST(ProgramRegions, AreCutForIntermediatesAlone) {
  constexpr int kWidth = 640, kHeight = 480;
  constexpr LXRect kExtent{0, 0, kWidth, kHeight};
  constexpr uint64_t kIntermediate = kWidth * kHeight * 8;  // of half floats
  const auto picture = [] {
    return imageOf(CreateSurface(kWidth, kHeight, 0, PixelFormatType_from_format(kVLFormatRGBA8), true),
                   kVLFormatRGBA8);
  };
  const auto with = [&](const Ref<Image>& a, const Ref<Image>& b) {
    return make<ColorKernelImage>(_test_mean, ObjectArray{a, b}, kExtent, nullptr);
  };
  const Ref<Image> image = with(picture(), make<NoopImage>(with(picture(), picture()), Trilean::Unknown, false));
  const auto pieces = [&](uint64_t budget) {
    const auto context = make<GraphContext>();
    context->kind = Type::QuarnContext;
    context->load = budget;
    context->destination.format = kVLFormatRGBA8;
    NodeToNodeMap map;
    const Ref<Node> graph = render_graph(image, kExtent, *context)->program_graph(*context, map, true);
    auto* root = object_cast<ProgramNode>(graph.get());
    root->add_roi(budget, context->max_texture_size(), kExtent, {});
    record_program_regions(*context, *root);
    return root->rois()[0].tiles;
  };
  EXPECT_EQ(pieces(kIntermediate), 1);
  EXPECT_EQ(pieces(kIntermediate - 1), 2);
}

}  // namespace
}  // namespace VL
