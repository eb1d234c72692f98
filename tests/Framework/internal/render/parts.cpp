#include "render/parts.h"

#include <gtest/gtest.h>

#include "image/fill-image.h"
#include "image/geometric-images.h"
#include "image/kernel-images.h"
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
TEST(Parts, AreMadeOfSheetsAndNotOfDocuments) {
  LXRectArray sheet, document;
  for (int i = 0; i < 40; i++) {
    sheet.push_back({i % 8 * 370.0, i / 8 * 450.0, 360, 440});
    document.push_back({i * 37 % 1500 * 1.0, i * 23 % 1100 * 1.0, 900.0 + i % 5 * 300, 700.0 + i % 5 * 200});
  }
  EXPECT_GE(parts_of(sheet), 8u);
  EXPECT_EQ(parts_of(document), 1u);
}

}  // namespace
}  // namespace VL
