// What holds for every filter of the library, without naming any.
#include "Velorin/private/filter-registry.h"
#include "filters/filter-kit.h"
#include "support/pictures.h"
#include "test-filters/kernels.vlkl.h"

namespace VL {
namespace {

constexpr int kWidth = 200, kHeight = 140;

Ref<VLImage> spread(const Ref<VLImage>& image) {
  return kernelImage(_test_spread, LXRectInset(image->extent(), -3, -3), grownBy(3), {image});
}

// With its defaults, and pictures for all its images.
Ref<VLFilter> filterWithPictures(const char* name) {
  const auto filter = VLFilter::filterWithName(name);
  if (!filter) return nullptr;
  const auto attributes = filter->attributes();
  int number = 0;
  for (const auto& key : filter->inputKeys())
    if ((*as<BWDictionary>((*attributes)[key]))[kVLAttributeClass]->description() == "VLImage") {
      const int shift = 7 * number++;
      filter->setValue(spread(picture(kWidth, kHeight, [=](int x, int y) { return testColor(x + shift, y); })), key);
    }
  return number ? filter : nullptr;
}

// A filter says which part of its images a part of its output needs. Where it says too little, a picture that is
// rendered in pieces differs from the whole.
TEST(AllFilters, PiecesFitTogether) {
  int count = 0;
  for (const char* name : builtinFilterNames()) {
    const auto filter = filterWithPictures(name);
    const auto image = filter->outputImage();
    if (!image) continue;
    count++;
    const Picture whole = rendered(image, {0, 0, kWidth, kHeight});
    int wrong = 0;
    for (int y = 0; y < kHeight; y += 70)
      for (int x = 0; x < kWidth; x += 100) {
        const LXRect r{double(x), double(y), 100, double(std::min(70, kHeight - y))};
        const Picture piece = rendered(image, r);
        for (int j = y; j < y + int(r.height); j++)
          for (int i = x; i < x + 100; i++) {
            const vec4 a = whole.at(i, j), b = piece.at(i, j), d = a - b;
            if (std::max({std::fabs(d.x), std::fabs(d.y), std::fabs(d.z), std::fabs(d.w)}) > 1e-3f) wrong++;
          }
      }
    // A formula that divides by nearly nothing may differ in single pixels; a missing region shows along an edge.
    EXPECT_LT(wrong, 30) << name;
  }
  EXPECT_GT(count, 5);
}

TEST(AllFilters, HaveNoOutputWithoutTheirImages) {
  for (const char* name : builtinFilterNames()) {
    const auto filter = VLFilter::filterWithName(name);
    if (filter) EXPECT_NO_THROW(filter->outputImage()) << name;
  }
}

}  // namespace
}  // namespace VL
