/*
 * Draws small images into bitmap contexts and compares the pixels with values worked out by hand.
 * Most images are built from literal samples, drawn into a context of 32-bit float RGBA and read
 * back from its memory; contexts in other layouts are read by drawing their own image into such a
 * float context. The helpers count on rows without padding, so a float's index is four times the
 * pixel index plus the channel. Colors come back premultiplied, so a fully transparent pixel reads
 * as red 0.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "Lattix/BitmapContext.h"

namespace {

// Component and pixel sizes are in bits. Rows are packed: 3 pixels of 128 bits take 48 bytes.
LXImageDescription bitmap(size_t width, size_t height, size_t component, size_t pixel, LXBitmapInfo info,
                          Ref<LXColorSpace> space = LXColorSpaceCreateDeviceRGB()) {
  return {width, height, component, pixel, width * pixel / 8, std::move(space), info};
}

template <class T>
Ref<LXImage> imageOf(LXImageDescription d, const std::vector<T>& samples) {
  return LXImageCreate(d, LXDataProviderCreateWithData(BWData::withBytes(samples.data(), samples.size() * sizeof(T))));
}

// Returns the premultiplied floats of a context, row by row from the top.
std::vector<float> valuesOf(const Ref<LXContext>& context) {
  // The cast holds only for four 32-bit floats per pixel in packed rows, as floatContext sets them
  // up. With a smaller pixel the range would run past the end of the context's data.
  const auto* v = reinterpret_cast<const float*>(context->data());
  return {v, v + context->width() * context->height() * 4};
}
Ref<LXContext> floatContext(size_t width, size_t height) {
  return LXBitmapContextCreate(nullptr, bitmap(width, height, 32, 128, 0x2101));
}

constexpr float kColor[4] = {0.4f, 0.2f, 0.1f, 0.8f};

}  // namespace

// The origin is at the bottom left, so in a context of 3 by 2 the rectangle at (2, 1) is the top
// right pixel, floats 8 to 11 of the result. Float 12 begins the lower row and has to stay 0.
TEST(Drawing, ReadsAndWritesEveryLayout) {
  const auto gray = LXColorSpaceCreateDeviceGray();
  // The tolerance leaves room for half a step of the layout, 1/510 with 8 bits. The 10-bit layout
  // with alpha needs 0.15 because alpha has just two bits: 0.8 * 3 = 2.4 is stored as 2 and comes
  // back as 0.667.
  const struct {
    size_t component, pixel;
    LXBitmapInfo info;
    bool alpha;
    float tolerance;
    Ref<LXColorSpace> space = LXColorSpaceCreateDeviceRGB();
  } cases[] = {
      {8, 24, 0, false, 0.003f},
      {8, 32, 1, true, 0.003f},
      {8, 32, 2, true, 0.003f},
      {8, 32, 5, false, 0.003f},
      {8, 32, 0x2001, true, 0.003f},
      {8, 32, 0x2002, true, 0.003f},
      {8, 32, 0x2006, false, 0.003f},
      {10, 32, 0x32002, true, 0.15f},
      {10, 32, 0x32006, false, 0.001f},
      {16, 48, 0x1000, false, 1e-5f},
      {16, 64, 1, true, 1e-5f},
      {16, 64, 0x1002, true, 1e-5f},
      {16, 64, 0x1101, true, 1e-3f},
      {32, 128, 0x2102, true, 1e-6f},
      {32, 128, 0x101, true, 1e-6f},
      {8, 8, 0, false, 0.003f, gray},
      {16, 32, 0x1101, true, 1e-3f, gray},
  };
  const auto source = imageOf<float>(bitmap(1, 1, 32, 128, 0x2101), {kColor[0], kColor[1], kColor[2], kColor[3]});
  for (auto& c : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << c.pixel << " " << c.info);
    const auto context = LXBitmapContextCreate(nullptr, bitmap(3, 2, c.component, c.pixel, c.info, c.space));
    ASSERT_TRUE(context);
    EXPECT_TRUE(LXContextDrawImage(context, {2, 1, 1, 1}, source));
    const auto back = floatContext(3, 2);
    EXPECT_TRUE(LXContextDrawImage(back, {0, 0, 3, 2}, LXBitmapContextCreateImage(context)));
    const auto values = valuesOf(back);
    EXPECT_NEAR(values[11], c.alpha ? 0.8f : 1, c.tolerance) << "the top right pixel";
    if (c.space != gray)
      for (int i = 0; i < 3; i++) EXPECT_NEAR(values[8 + i], kColor[i], c.tolerance) << i;
    EXPECT_EQ(values[12], 0);
  }
  EXPECT_FALSE(LXBitmapContextCreate(nullptr, bitmap(1, 1, 8, 32, 3))) << "alpha must be premultiplied";
  // Four 8-bit components would fit the 32 bits, so it is the color space that is refused.
  EXPECT_FALSE(LXBitmapContextCreate(nullptr, bitmap(1, 1, 8, 32, 0, LXColorSpaceCreateDeviceCMYK())));
}

TEST(Drawing, CompositesImagesOverExistingPixels) {
  const auto context = floatContext(1, 1);
  const auto draw = [&](const std::vector<float>& v, LXBitmapInfo info) {
    return LXContextDrawImage(context, {0, 0, 1, 1}, imageOf(bitmap(1, 1, 32, 128, info), v));
  };
  // The 9 in the alpha position is ignored and the pixel is opaque. Over it, alpha 0.25 leaves red
  // 1 * 0.75 and blue 0.5 * 0.75 = 0.375 and adds green 1 * 0.25. These numbers are exact in
  // binary, so no tolerance is needed.
  EXPECT_TRUE(draw({1, 0, 0.5f, 9}, 0x2105));
  EXPECT_TRUE(draw({0, 1, 0, 0.25f}, 0x2103));
  EXPECT_EQ(valuesOf(context), (std::vector{0.75f, 0.25f, 0.375f, 1.0f}));
}

TEST(Drawing, ScalesUpAndDown) {
  const std::vector<uint8_t> steps{0, 51, 102, 255};
  const auto image = imageOf(bitmap(4, 1, 8, 8, 0, LXColorSpaceCreateDeviceGray()), steps);
  // Shrinking averages by covered area: at width 3 a pixel covers 4/3 source pixels, so the first
  // is (0 + 0.2 / 3) / (4/3) = 0.05. Enlarging interpolates between pixel centers and holds the
  // edge values: at width 8, pixel 3 lies at 3.5 / 2 - 0.5 = 1.25 in the source, which gives 0.2 +
  // 0.25 * 0.2 = 0.25.
  const struct {
    size_t width;
    LXRect rect;
    std::vector<float> reds;
  } cases[] = {
      {4, {0, 0, 4, 1}, {0, 0.2f, 0.4f, 1}},
      {2, {0, 0, 2, 1}, {0.1f, 0.7f}},
      {1, {0, 0, 1, 1}, {0.4f}},
      {3, {0, 0, 3, 1}, {0.05f, 0.3f, 0.85f}},
      {8, {0, 0, 8, 1}, {0, 0.05f, 0.15f, 0.25f, 0.35f, 0.55f, 0.85f, 1}},
      {4, {-2, 0, 4, 1}, {0.4f, 1, 0, 0}},
      {4, {3, -5, 4, 9}, {0, 0, 0, 0}},
      {4, {0.5, 0, 4, 1}, {0, 0.1f, 0.3f, 0.7f}},
      {4, {9, 0, 4, 1}, {0, 0, 0, 0}},
  };
  for (auto& c : cases) {
    const auto context = floatContext(c.width, 1);
    // Drawing entirely outside the context, as at x = 9, still succeeds and changes nothing.
    EXPECT_TRUE(LXContextDrawImage(context, c.rect, image));
    const auto values = valuesOf(context);
    for (size_t i = 0; i < c.width; i++) EXPECT_NEAR(values[i * 4], c.reds[i], 1e-5) << c.width << " at " << i;
  }
}

TEST(Drawing, DimsWhiteOnlyInImagesWithHeadroom) {
  const auto pq = LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ);
  const auto white = imageOf<float>(bitmap(1, 1, 32, 128, 0x2101, pq), {0.5807f, 0.5807f, 0.5807f, 1});
  // Both images hold the same samples, so the difference between 0.9 and 1 comes from the headroom
  // alone.
  for (const auto& [image, shown] : {std::pair{white, 0.9f}, {LXImageCreateCopyWithHeadroom(white, 1), 1.0f}}) {
    const auto context = floatContext(1, 1);
    EXPECT_TRUE(LXContextDrawImage(context, {0, 0, 1, 1}, image));
    EXPECT_NEAR(valuesOf(context)[0], shown, 5e-3);
  }
}

TEST(Drawing, AppliesDecodeArraysPalettesAndMasks) {
  const auto reds = [](const Ref<LXImage>& image) {
    const auto context = floatContext(image->width(), 1);
    EXPECT_TRUE(LXContextDrawImage(context, {0, 0, static_cast<double>(image->width()), 1}, image));
    const auto values = valuesOf(context);
    std::vector<float> r;
    // Rounding to two decimals lets the results be compared exactly with literals.
    for (size_t i = 0; i < values.size(); i += 4) r.push_back(std::round(values[i] * 100) / 100);
    return r;
  };
  const std::vector<uint8_t> samples{0, 51, 255};
  auto gray = bitmap(3, 1, 8, 8, 0, LXColorSpaceCreateDeviceGray());
  const auto plain = imageOf(gray, samples);
  gray.decode = {1, 0};
  EXPECT_EQ(reds(imageOf(gray, samples)), (std::vector{1.0f, 0.8f, 0.0f}));
  auto translucent = bitmap(3, 1, 8, 16, kLXImageAlphaPremultipliedLast, LXColorSpaceCreateDeviceGray());
  translucent.decode = gray.decode;
  // Decoding applies to the color without its alpha. The second pixel is 0.2 / 0.4 = 0.5, inverted
  // 0.5, and premultiplied again 0.2; inverting the stored 0.2 directly would give 0.8.
  EXPECT_EQ(reds(imageOf<uint8_t>(translucent, {0, 0, 51, 102, 51, 255})), (std::vector{0.0f, 0.2f, 0.8f}));
  // The mask's gray acts as alpha: 1 * 0, 0.8 * 0.2 and 0 * 1.
  EXPECT_EQ(reds(LXImageCreateWithMask(imageOf(gray, samples), plain)), (std::vector{0.0f, 0.16f, 0.0f}));
  const double limits[] = {0.9, 1};
  // Limits are in the range 0 to 1, and a color inside them turns transparent, here the 255.
  EXPECT_EQ(reds(LXImageCreateWithMaskingColors(plain, limits)), (std::vector{0.0f, 0.2f, 0.0f}));

  const uint8_t table[] = {255, 0, 0, 0, 255, 0};
  const auto indexed = LXColorSpaceCreateIndexed(LXColorSpaceCreateDeviceRGB(), 1, table);
  // Index 9 lies beyond the last entry, 1. Its red must be 0, which both black and the green last
  // entry would satisfy.
  EXPECT_EQ(reds(imageOf<uint8_t>(bitmap(3, 1, 8, 8, 0, indexed), {0, 1, 9})), (std::vector{1.0f, 0.0f, 0.0f}));

  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceLinearGray);
  // 55 / 255 is 0.22 in linear light and about 0.5 once encoded for the RGB context.
  EXPECT_EQ(reds(imageOf<uint8_t>(bitmap(1, 1, 8, 8, 0, linear), {55})), std::vector{0.5f});

  const auto inks = LXColorSpaceCreateDeviceCMYK();
  // Red is (1 - cyan) * (1 - black), so magenta and yellow leave it alone. In the 16-bit case
  // below, 13107 / 65535 = 0.2 for both inks gives 0.8 * 0.8 = 0.64.
  EXPECT_EQ(reds(imageOf<uint8_t>(bitmap(3, 1, 8, 32, 0, inks), {0, 255, 9, 0, 51, 0, 0, 0, 0, 0, 0, 255})),
            (std::vector{1.0f, 0.8f, 0.0f}));
  EXPECT_EQ(reds(imageOf<uint16_t>(bitmap(1, 1, 16, 64, 0x1000, inks), {13107, 0, 0, 13107})), std::vector{0.64f});
  // White, black and a strong red, whose a* is 80.
  const auto lab = LXColorSpaceCreateLab({{0.9642, 1, 0.8249}, {}, {-100, 100, -100, 100}});
  // Samples from 0 to 1 are spread over the ranges of the space: 0.5 is a neutral 0, and 0.9 is
  // -100 + 0.9 * 200 = 80.
  const auto inLab = reds(imageOf<float>(bitmap(3, 1, 32, 96, 0x2100, lab), {1, .5f, .5f, 0, .5f, .5f, .5f, .9f, .8f}));
  EXPECT_NEAR(inLab[0], 1, 0.011);
  EXPECT_EQ(inLab[1], 0);
  EXPECT_GT(inLab[2], 0.9);
  // A light blue with the white point D65. With D50 the same numbers would give 0.62.
  const auto underD65 = LXColorSpaceCreateLab({{0.95047, 1, 1.08883}, {}, {-100, 100, -100, 100}});
  EXPECT_NEAR(reds(imageOf<float>(bitmap(1, 1, 32, 96, 0x2100, underD65), {.7f, .55f, .3f}))[0], 0.57, 0.011);
  EXPECT_FALSE(LXContextDrawImage(floatContext(1, 1), {0, 0, 1, 1}, nullptr));
}
