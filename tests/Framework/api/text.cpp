// Text as images. Fonts differ between machines, so sizes are compared with one another only.
#include "Glyphon/Text.h"

#include <gtest/gtest.h>

#include "support/pixels.h"

namespace {

Ref<BWAttributedString> text(const char* words, double size = 20) {
  return make<BWAttributedString>(words,
                                  BWDictionary::of({{kGYFontAttributeName, GYFontCreateWithName("Sans", size)}}));
}
Ref<VLImage> image(const char* words, double scale, double margin, VLFormat format = kVLFormatRGBA8) {
  return VLImage::imageWithAttributedString(text(words), format,
                                            {{kVLImageTextScaleFactor, scale}, {kVLImageTextPadding, margin}});
}

TEST(Text, IsDrawnInsideItsMargin) {
  for (const VLFormat format : {kVLFormatRGBA8, kVLFormatLA8, kVLFormatRGBAh}) {
    const auto i = image("Velorin", 1, 5, format);
    ASSERT_TRUE(i) << format;
    const auto width = static_cast<size_t>(i->extent().width), height = static_cast<size_t>(i->extent().height);
    const Pixels p = Pixels(width, height, kVLFormatRGBAf).render(VLContext::context(), i);
    double inside = 0, outside = 0;
    for (size_t y = 0; y < height; ++y)
      for (size_t x = 0; x < width; ++x) {
        const bool margin = x < 4 || y < 4 || x + 4 >= width || y + 4 >= height;
        (margin ? outside : inside) += static_cast<double>(p.at<float>(x, y)[3]);
        EXPECT_EQ(p.at<float>(x, y)[0], 0);
      }
    EXPECT_GT(inside, 50);
    EXPECT_EQ(outside, 0);
  }
}

TEST(Text, HasTheSizeOfItsScaleAndMargin) {
  const double bare = image("Velorin", 1, 0)->extent().width;
  const struct {
    double scale, margin, width;
  } cases[] = {{1, 3, bare + 6}, {1, 0.2, bare + 2}, {1, 500, bare + 400}, {1, -4, bare}};
  for (const auto& c : cases) EXPECT_EQ(image("Velorin", c.scale, c.margin)->extent().width, c.width) << c.margin;
  EXPECT_NEAR(image("Velorin", 2, 0)->extent().width, 2 * bare, 2);
  EXPECT_GT(image("Velorin\nVelorin", 1, 0)->extent().height, 1.5 * image("Velorin", 1, 0)->extent().height);
  EXPECT_FALSE(image("Velorin", -1, 0));
  EXPECT_FALSE(image("Velorin", 1e6, 0));
  EXPECT_FALSE(VLImage::imageWithAttributedString(nullptr, kVLFormatRGBA8));
}

TEST(Text, IsKnownAgain) {
  EXPECT_EQ(image("a", 1, 1)->digest(), image("a", 1, 1)->digest());
  EXPECT_NE(image("a", 1, 1)->digest(), image("b", 1, 1)->digest());
  EXPECT_NE(image("a", 1, 1)->digest(), image("a", 1.001, 1)->digest());
  EXPECT_NE(image("a", 1, 1)->digest(), image("a", 1, 2)->digest());
  EXPECT_NE(image("a", 1, 1)->digest(), VLImage::imageWithAttributedString(text("a", 21), kVLFormatRGBA8)->digest());
}

}  // namespace
