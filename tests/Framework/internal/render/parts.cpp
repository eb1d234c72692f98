/*
 * Checks how parts_by_content divides a stack of layers into rectangles, and what the shortcuts of
 * each part are worth. The first test only counts parts, for pictures side by side and for
 * pictures that overlap. The others build stacks of small layers with withLayer, then sum up how
 * many nodes the parts visit, or compare the digests of graphs prepared with and without
 * shortcuts.
 */
#include "render/tiles/parts.h"

#include <gtest/gtest.h>

#include "image/fill-image.h"
#include "image/geometric-images.h"
#include "image/kernel-images.h"
#include "image/pixel-images.h"
#include "render/prepare.h"
#include "software/sw-context.h"
#include "support/dice.h"
#include "support/graphs.h"
#include "test-render/kernels.vlkl.h"

namespace VL {
namespace {

constexpr LXRect kAll{0, 0, 3000, 2250};

size_t parts_of(const LXRectArray& pictures) {
  Ref<Image> all = make<CropImage>(make<FillImage>(1, 1, 1, 1), kAll);
  for (size_t i = 0; i < pictures.size(); i++) {
    const Ref<Image> picture = make<TestSource>("picture" + std::to_string(i), pictures[i]);
    all = make<ColorKernelImage>(_test_mean, ObjectArray{picture, all}, kAll, nullptr);
  }
  return parts_by_content(*all, kAll).size();
}

// Each part of a document would need programs of its own, and show nearly as many layers as the whole.
TEST(Parts, AreMadeForSheetsButNotForDocuments) {
  LXRectArray sheet, document;
  for (int i = 0; i < 40; i++) {
    // Eight columns and five rows with gaps of 10 between the pictures. The last one ends at 2950
    // by 2240, just inside kAll.
    sheet.push_back({i % 8 * 370.0, i / 8 * 450.0, 360, 440});
    // Each picture is at least 900 by 700 but starts only 37 by 23 from the one before, so nearly
    // every place is covered by many of them.
    document.push_back({i * 37 % 1500 * 1.0, i * 23 % 1100 * 1.0, 900.0 + i % 5 * 300, 700.0 + i % 5 * 200});
  }
  EXPECT_GE(parts_of(sheet), 8u);
  EXPECT_EQ(parts_of(document), 1u);
}

constexpr double kSide = 16;  // of a layer

Ref<Image> over(const Ref<Image>& layer, const Ref<Image>& sheet) {
  return make<ColorKernelImage>(_test_over, ObjectArray{layer, sheet}, LXRectUnion(layer->extent(), sheet->extent()),
                                nullptr);
}
Ref<Image> layerAt(int i, double x, double y) {
  return make<TestSource>("layer" + std::to_string(i), LXRect{x, y, kSide, kSide});
}
// A mask hides a part of every other layer.
Ref<Image> withLayer(int i, double x, double y, const Ref<Image>& sheet) {
  const Ref<Image> layer = layerAt(i, x, y);
  if (i % 2) return over(layer, sheet);
  // The mask starts 4 to the right and 2 above, at half the height, so it covers 12 by 6 of the
  // layer's 16 by 16. Its own extent isn't part of the result's.
  const Ref<Image> mask = make<TestSource>("mask" + std::to_string(i), LXRect{x + 4, y - 2, kSide, kSide / 2});
  return make<ColorKernelImage>(_test_masked, ObjectArray{layer, sheet, mask},
                                LXRectUnion(layer->extent(), sheet->extent()), nullptr);
}

// Twice as many layers take twice the work, as long as each part only visits its own.
TEST(Parts, VisitOnlyTheirOwnLayers) {
  for (const int columns : {40, 80}) {
    const LXRect all{0, 0, columns * kSide, columns * kSide};
    Ref<Image> sheet = make<CropImage>(make<FillImage>(1, 1, 1, 1), all);
    const int layers = columns * columns;
    // The layers form a grid without overlaps. With 40 columns, layer 41 lies at (16, 16).
    for (int i = 0; i < layers; i++) sheet = withLayer(i, i % columns * kSide, i / columns * kSide, sheet);
    const std::vector<Part> parts = parts_by_content(*sheet, all);
    EXPECT_GE(parts.size(), 4u);
    size_t visited = 0;
    for (const Part& part : parts) {
      std::vector<Shortcuts::Taken> taken;
      visited += part.shortcuts.union_roi(*sheet, part.rect, taken).size();
    }
    // The same factor has to hold for 1600 and for 6400 layers, that is 8000 and 32000 visits. If
    // each part walked the whole stack, even four parts with 1600 visits each would use up most of
    // the smaller bound.
    EXPECT_LT(visited, 5u * layers) << parts.size();
  }
}

// Also with other steps between the layers, and with other readers.
TEST(Parts, LookTheSameWithShortcuts) {
  const LXRect all{0, 0, 1024, 1024};
  Dice dice(7);
  for (int round = 0; round < 4; round++) {
    Ref<Image> sheet =
        round % 2 ? Ref<Image>(make<CropImage>(make<FillImage>(1, 1, 1, 1), all)) : layerAt(-1, 500, 500);
    for (int i = 0; i < 1200; i++) {
      sheet = withLayer(i, dice.between(0, 1000), dice.between(0, 1000), sheet);
      // One other step follows every 150 layers, which makes eight in a round, the last one on top
      // of everything.
      if (i % 150 != 149) continue;
      switch (dice.between(0, 4)) {
        case 0: sheet = make<GammaImage>(sheet, 2.0); break;
        case 1: sheet = make<AffineImage>(sheet, Affine(1, 0, 0, 1, 3, -2)); break;
        case 2: sheet = make<CropImage>(sheet, LXRect{20, 10, 900, 950}); break;
        // The sheet is read twice here, once at half size and once as it is, so the layers below
        // have two readers.
        case 3: sheet = over(make<AffineImage>(sheet, Affine(0.5, 0, 0, 0.5, 200, 100)), sheet); break;
        default:
          sheet = make<ColorKernelImage>(_test_mean, ObjectArray{layerAt(i + 10000, 300, 300), sheet}, all, nullptr);
      }
    }
    const auto graph = [&](const LXRect& rect, const Shortcuts* shortcuts) {
      const OutputRequest request{.name = "part", .rect = rect, .shortcuts = shortcuts};
      return prepare_initial_graph(*make<SWContext>(ContextOptions()), sheet, request).node->digest();
    };
    for (const LXRect quarter : {LXRect{0, 0, 512, 512}, {512, 0, 512, 512}, {0, 512, 512, 512}, {512, 512, 512, 512}})
      for (const Part& part : parts_by_content(*sheet, quarter))
        for (const int beyond : {0, -50, 20}) {  // later steps may request more or less than the part
          // A negative inset grows the rectangle: 20 adds 20 on each side, and -50 takes 50 away.
          const LXRect rect = LXRectInset(part.rect, -beyond, -beyond);
          EXPECT_EQ(graph(rect, &part.shortcuts), graph(rect, nullptr)) << round;
        }
  }
}

}  // namespace
}  // namespace VL
