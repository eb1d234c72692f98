// Sums over boxes of pixels, compared with plain loops in doubles.
#include <algorithm>

#include "filters/filter-kit.h"
#include "support/pictures.h"

namespace VL {
namespace {

// Half floats hold all of these values exactly.
vec4 noiseAt(int x, int y) {
  // Each value is a multiple of 1/256 below 1. At (1, 1) with k = 0 it is (37 + 91 + 1) % 256 /
  // 256 = 129/256. Alpha loses at most half, so no pixel of the noise is transparent.
  const auto value = [&](int k) { return float((x * (37 + k) + y * (91 - k) + x * y % 13) % 256) / 256; };
  return {value(0), value(4), value(10), 1 - value(16) / 2};
}
Ref<VLImage> moved(const Ref<VLImage>& image, double x, double y) {
  return image->imageByApplyingTransform({1, 0, 0, 1, x, y});
}
Ref<VLImage> grays(int width, int height, const std::function<float(int x, int y)>& f) {
  return picture(width, height, [=](int x, int y) { return vec4{f(x, y), f(x, y), f(x, y), 1}; });
}

// Pixels that the box covers in part count with that part.
vec4 sumOf(const LXRect& box) {
  // int() rounds towards 0, so the box must not begin below 0: a box from -0.5 would lose its part
  // of pixel -1. blurredAt() cuts its box to the image first, which starts at 0.
  double sum[4] = {};
  for (int y = int(box.y); y < LXRectGetMaxY(box); y++)
    for (int x = int(box.x); x < LXRectGetMaxX(box); x++) {
      // A box from 2.5 to 5 takes half of pixel 2, and all of pixels 3 and 4.
      const LXRect part = LXRectIntersection(box, LXRectMake(x, y, 1, 1));
      const vec4 c = noiseAt(x, y) * float(part.width * part.height);
      sum[0] += c.x, sum[1] += c.y, sum[2] += c.z, sum[3] += c.w;
    }
  return {float(sum[0]), float(sum[1]), float(sum[2]), float(sum[3])};
}
vec4 blurredAt(int x, int y, double radius, const LXRect& all) {
  const LXRect box = LXRectInset(LXRectMake(x, y, 1, 1), -radius, -radius);
  // Divides by the area of the whole box, so that whatever lies outside the image counts as
  // transparent. With a radius of 1, the box of pixel (0, 0) holds 4 pixels, but their sum is
  // divided by 9.
  return sumOf(LXRectIntersection(box, all)) / float(box.width * box.height);
}

TEST(IntegralImage, SumsFromTheLowerLeftCornerInAnyTile) {
  const auto cut = picture(60, 70, noiseAt)->imageByCroppingToRect({5, 3, 31, 50});
  const auto table = moved(cut, -20, 7)->imageByApplyingFilter("VLIntegralImage");
  ASSERT_EQ(table->extent(), LXRectMake(-15, 10, 31, 50));
  // The crop starts at (5, 3) and moves by (-20, 7), so the table's pixel (-15, 10) is the sum of
  // a single pixel, and each sum includes its own row and column. The second rectangle is a tile
  // away from the corner, yet its sums must begin there too.
  for (const LXRect& r : {table->extent(), LXRect{3, 41, 9, 4}})
    expectPicture(table, r, [](int x, int y) { return sumOf(LXRectMake(5, 3, x + 16, y - 9)); });
  // An infinite image has no corner at which the sums could begin.
  EXPECT_FALSE(VLImage::redImage()->imageByApplyingFilter("VLIntegralImage"));
}

TEST(VariableBoxBlur, IsTheAverageOfEachPixelsBox) {
  // The table of sums has blocks of 64 pixels. The image is slightly wider than two blocks, and exactly as high as one.
  // The map of radii is smaller than the image, and half transparent.
  constexpr LXRect kAll{0, 0, 131, 64};
  // The map ends at x = 99, and its last column counts for the rest of the image. Values go up to
  // 15/8, so a scale of 7 gives radii up to 13.125.
  const auto luma = [](int x, int y) { return float((std::min(x, 99) + 3 * y) % 16) / 8; };
  const auto radii = grays(100, 64, luma)->imageByApplyingFilter("VLOpacity", {{"inputOpacity", 0.5}});
  for (const double scale : {0.5, 7.0}) {
    const auto blurred = moved(picture(131, 64, noiseAt), -30, 11)
                             ->imageByApplyingFilter("VLVariableBoxBlur", {{"inputRadiusImage", moved(radii, -30, 11)},
                                                                           {"inputScale", scale}});
    ASSERT_EQ(blurred->extent(), LXRectOffset(kAll, -30, 11));
    const auto overClear =
        moved(blurred, 30, -11)
            ->imageByCompositingOverImage(moved(picture(140, 70, [](int, int) { return vec4{}; }), -3, -3));
    for (const LXRect& r : {LXRectInset(kAll, -3, -3), LXRect{70, 30, 5, 4}})
      expectPicture(overClear, r, [&](int x, int y) {
        if (x < 0 || y < 0 || x >= 131 || y >= 64) return vec4{};
        // A radius below 0.5 counts as 0.5, which is a box of 2 by 2 pixels. The map's opacity
        // must not make the radii smaller, so it doesn't occur here.
        return blurredAt(x, y, std::max(0.5, scale * luma(x, y)), kAll);
      });
  }
  const auto image = testPicture();
  // The scale alone decides this: the map would allow a radius of 0.49 * 1.875 = 0.92, but the
  // image itself comes back.
  EXPECT_EQ(image->imageByApplyingFilter("VLVariableBoxBlur", {{"inputRadiusImage", radii}, {"inputScale", 0.49}}),
            image);
}

TEST(VariableBoxBlur, StripsOfTallImagesFitTogether) {
  constexpr LXRect kAll{0, 0, 70, 1100};
  const auto blurred = picture(70, 1100, noiseAt)
                           ->imageByApplyingFilter("VLVariableBoxBlur",
                                                   {{"inputRadiusImage", VLImage::whiteImage()}, {"inputScale", 1.75}});
  // These boxes are 4.5 wide: three whole pixels, and three quarters of one more on each side.
  expectPicture(blurred, kAll, [&](int x, int y) { return blurredAt(x, y, 1.75, kAll); });
}

TEST(VariableBoxBlur, InfiniteBoxesMakeTheImageTransparent) {
  const auto blurred = picture(20, 9, noiseAt)
                           ->imageByApplyingFilter("VLVariableBoxBlur", {{"inputRadiusImage", VLImage::whiteImage()},
                                                                         {"inputScale", HUGE_VAL}});
  constexpr LXRect kAll{0, 0, 20, 9};
  // The loops need a finite radius. With 1e9 the area is about 4e18, which leaves nothing of a sum
  // over 180 pixels.
  expectPicture(blurred, kAll, [&](int x, int y) { return blurredAt(x, y, 1e9, kAll); });
}

TEST(VariableBoxBlur, WorksInEachFormat) {
  constexpr LXRect kAll{0, 0, 20, 9};
  const auto blurred = picture(20, 9, noiseAt)
                           ->imageByApplyingFilter("VLVariableBoxBlur", {{"inputRadiusImage", VLImage::whiteImage()}});
  for (const auto& [format, step] : {std::pair(VL::kVLFormatBGRA8, 1.f / 255), std::pair(VL::kVLFormatRGBAf, 1e-5f)}) {
    const Differences d = differences(
        rendered(Renderer::GPU, blurred, kAll, format), [&](int x, int y) { return blurredAt(x, y, 1, kAll); }, step);
    EXPECT_EQ(d.count, 0) << d.first;
  }
}

TEST(VariableBoxBlur, KeepsSmallBoxesAmongMillionsOfPixels) {
  // The box of one pixel covers the whole image, so the table must as well.
  constexpr LXRect kAll{0, 0, 2000, 1000};
  // Clamping repeats the three pixels without end, so column 1951 has a radius of 3000 in all
  // rows, and every other column has 1.
  const auto radii =
      moved(grays(3, 1, [](int x, int) { return x == 1 ? 3000.f : 1; }), 1950, 0)->imageByClampingToExtent();
  const auto blurred =
      picture(2000, 1000, noiseAt)->imageByApplyingFilter("VLVariableBoxBlur", {{"inputRadiusImage", radii}});
  const Picture p = rendered(Renderer::GPU, blurred, {1900, 940, 100, 60});
  // Column 1951 is compared with itself, because the loops would visit two million pixels for each
  // of its rows. One of its pixels is checked below.
  const Differences d =
      differences(p, [&](int x, int y) { return x == 1951 ? p.at(x, y) : blurredAt(x, y, 1, kAll); }, 1e-3f);
  EXPECT_EQ(d.count, 0) << d.first;
  // The noise has a mean of about 255/512 = 0.498, and the box is 2 * 3000 + 1 wide, so the result
  // is near 0.0277.
  EXPECT_NEAR(p.at(1951, 950).x, 0.498 * 2000 * 1000 / (6001.0 * 6001), 1e-4);
}

// Otherwise a render would need all of a large image for each of its tiles.
TEST(VariableBoxBlur, ReadsNoFurtherThanItsLargestBox) {
  constexpr LXRect kAll{0, 0, 1000, 800}, kPiece{400, 300, 20, 10};
  const auto image = VLImage::redImage()->imageByCroppingToRect(kAll);
  uint8_t* byte = nullptr;
  const auto bytes =
      VLImage::imageWithBitmapData(BWData::withLength(1, &byte), 1, {1, 1}, kVLFormatR8, Ref<LXColorSpace>());
  const auto floats = grays(1, 1, [](int, int) { return 1000.f; });
  // A map of bytes can't exceed 1, so the scale limits the radius, and the filter reads 2 pixels
  // more. With 500, that is x from 0 to 922 and the full height. A map of floats has no such
  // limit, so the whole image is needed.
  const struct {
    Ref<VLImage> radii;
    double scale;
    LXRect read;
  } kCases[] = {{bytes, 5, LXRectInset(kPiece, -7, -7)},
                {bytes, 500, LXRectIntersection(LXRectInset(kPiece, -502, -502), kAll)},
                {floats, 5, kAll}};
  for (const auto& c : kCases) {
    const auto blurred =
        image->imageByApplyingFilter("VLVariableBoxBlur", {{"inputRadiusImage", c.radii}, {"inputScale", c.scale}});
    EXPECT_EQ(blurred->regionOfInterestForImage(image, kPiece), c.read) << c.scale;
  }
}

}  // namespace
}  // namespace VL
