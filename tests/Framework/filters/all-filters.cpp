// What holds for every filter of the library, without naming any.
#include <cstdio>

#include "Velorin/VLContext.h"
#include "Velorin/filter/filter-registry.h"
#include "filters/filter-kit.h"
#include "support/in-parallel.h"
#include "support/pictures.h"
#include "test-filters/kernels.vlkl.h"

namespace VL {
namespace {

constexpr int kWidth = 200, kHeight = 140;

Ref<VLImage> spread(const Ref<VLImage>& image) {
  return kernelImage(_test_spread, LXRectInset(image->extent(), -3, -3), grownBy(3), {image});
}

// In steps that half floats hold, wherever a render puts such in between.
vec4 coarse(vec4 c) {
  const auto step = [](float v) { return std::round(v * 256) / 256; };
  return {step(c.x), step(c.y), step(c.z), step(c.w)};
}

// With its defaults, and pictures for all its images.
Ref<VLFilter> filterWithPictures(const char* name, const std::function<Ref<VLImage>(int number)>& pictureFor) {
  const auto filter = VLFilter::filterWithName(name);
  const auto attributes = filter->attributes();
  int number = 0;
  for (const auto& key : filter->inputKeys())
    if ((*as<BWDictionary>((*attributes)[key]))[kVLAttributeClass]->description() == "VLImage")
      filter->setValue(pictureFor(number++), key);
  return filter;
}

// Made by a program, so that it is no larger than the filter asks for.
Ref<VLImage> computedPicture(int number) {
  return spread(picture(kWidth, kHeight, [=](int x, int y) { return coarse(testColor(x + 7 * number, y)); }));
}

// A formula that divides by nearly nothing, or one with a threshold, may differ in single pixels. A fault shows along
// an edge at least.
constexpr int kSinglePixels = 30;

// A filter says which part of its images a part of its output needs. Where it says too little, a picture that is
// rendered in pieces differs from the whole.
TEST(AllFilters, PiecesFitTogether) {
  std::atomic<int> count = 0;
  forEachInParallel(builtinFilterNames(), [&](const char* name) {
    const auto image = filterWithPictures(name, computedPicture)->outputImage();
    if (!image) return;
    count++;
    for (const Renderer renderer : kRenderers) {
      const Picture whole = rendered(renderer, image, {0, 0, kWidth, kHeight});
      // A place between two pixels may round the other way, and so may the half float that is read there.
      constexpr float kStep = 1e-3f;
      int wrong = 0;
      for (const LXPoint p : {LXPoint{0, 0}, {100, 0}, {0, 70}, {100, 70}})
        wrong += differences(rendered(renderer, image, {p.x, p.y, 100, 70}), whole, kStep).count;
      EXPECT_LT(wrong, kSinglePixels) << name << " " << nameOf(renderer);
    }
  });
  EXPECT_GT(count, 5);
}

// The defaults of many filters change nothing. This moves each number that has a slider a part of the way to its
// farther end. False when there is none.
bool moveSliders(VLFilter& filter) {
  const auto attributes = filter.attributes();
  bool moved = false;
  for (const auto& key : filter.inputKeys()) {
    const auto input = as<BWDictionary>((*attributes)[key]);
    const auto low = (*input)[kVLAttributeSliderMin], high = (*input)[kVLAttributeSliderMax];
    if (!as<BWNumber>(low) || !as<BWNumber>(high)) continue;
    const double now = filter.valueForKey(key)->doubleValue();
    const double end = (high->doubleValue() - now > now - low->doubleValue() ? high : low)->doubleValue();
    filter.setValue(now + 0.13 * (end - now), key);
    moved = true;
  }
  return moved;
}

TEST(AllFilters, GiveTheSamePixelsOnBothRenderers) {
  constexpr LXRect kRect{-10, -10, kWidth + 20, kHeight + 20};
  const auto compare = [&](VLFilter& filter) {
    const auto image = filter.outputImage();
    if (!image) return 0;
    const Differences d =
        differences(rendered(Renderer::GPU, image, kRect), rendered(Renderer::Software, image, kRect));
    // Of a picture that has only a few pixels, every one counts.
    const LXRect shown = LXRectIntersection(image->extent(), kRect);
    EXPECT_LE(d.count, std::min(kSinglePixels, int(shown.width * shown.height / 1000)))
        << filter.description() << "\non the GPU " << d.first;
    return 1;
  };
  std::atomic<int> count = 0;
  forEachInParallel(builtinFilterNames(), [&](const char* name) {
    const auto filter = filterWithPictures(name, computedPicture);
    count += compare(*filter);
    if (moveSliders(*filter)) count += compare(*filter);
  });
  EXPECT_GT(count, 100);
}

TEST(AllFilters, HaveNoOutputWithoutTheirImages) {
  for (const char* name : builtinFilterNames()) {
    const auto filter = VLFilter::filterWithName(name);
    if (filter) EXPECT_NO_THROW(filter->outputImage()) << name;
  }
}

// Something with a top and a left, edges, soft shades and every hue: a ball before a striped wall.
vec4 sceneAt(int px, int py) {
  const float x = (float(px) - 150) / 90, y = (float(py) - 150) / 90, r = x * x + y * y;
  if (r < 1) {
    const float light = std::max(0.15f, 0.6f * std::sqrt(1 - r) + 0.5f * y - 0.3f * x), hue = std::atan2(y, x);
    const auto shade = [&](float at) { return std::min(light * (0.55f + 0.45f * std::cos(hue - at)), 1.0f); };
    return {shade(0), shade(2.1f), shade(4.2f), 1};
  }
  if (px > 300 && (px + py) / 12 % 2) return {0.1f, 0.1f, 0.15f, 1};
  const float shade = 0.25f + 0.002f * float(py);
  return py < 40 ? vec4{0.35f, 0.22f, 0.1f, 1} : vec4{shade * 0.7f, shade * 0.85f, shade, 1};
}

vec4 shadesAt(int x, int y) {
  const float s = float(x) / 400, t = float(y) / 300;
  return {s, t, 1 - s, 1};
}

// All filters at a glance, in filters.png. It is made on request, as it is for the eye alone:
//   test-filters --gtest_also_run_disabled_tests --gtest_filter='*ContactSheet'
TEST(AllFilters, DISABLED_ContactSheet) {
  constexpr int kColumns = 10;
  constexpr double kAcross = 210, kDown = 160;
  const LXRect frame{0, 0, 400, 300};
  const auto gray = VLImage::imageWithColor(VLColor::colorWithRed(0.5, 0.5, 0.5));
  auto sheet = gray;
  int count = 0;
  for (const char* name : builtinFilterNames()) {
    auto image = filterWithPictures(name, [](int number) {
                   return picture(400, 300, number ? shadesAt : sceneAt);
                 })->outputImage();
    if (!image) continue;
    if (image->extent().width == 1) image = image->imageByClampingToExtent();  // so that it is seen
    const int column = count % kColumns, row = count / kColumns;
    if (column == 0) std::printf("\nrow %d:", row + 1);
    std::printf(" %s", name);
    sheet = image->imageByCompositingOverImage(gray)
                ->imageByCroppingToRect(frame)
                ->imageByApplyingTransform({0.5, 0, 0, 0.5, column * kAcross + 5, (row + 1) * -kDown + 5})
                ->imageByCompositingOverImage(sheet);
    count++;
  }
  const double height = std::ceil(double(count) / kColumns) * kDown;
  const char* path = "filters.png";
  EXPECT_TRUE(VLContext::context()->writePNGRepresentationOfImage(
      sheet->imageByCroppingToRect({0, -height, kColumns * kAcross, height}), BWURL::fileURLWithPath(path),
      ::kVLFormatRGBX8, LXColorSpaceCreateWithName(kLXColorSpaceSRGB)));
  std::printf("\n%s\n", path);
}

}  // namespace
}  // namespace VL
