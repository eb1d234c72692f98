/*
 * Checks bitmaps over three kinds of memory: part of a surface, memory of their own, and memory of
 * the caller. The cases compare the size, the first pixel's address and the length with values
 * computed by hand. The last test sends pixels through an image and back, which also covers rows
 * with padding and formats that have no image.
 */
#include "values/bitmap.h"

#include <gtest/gtest.h>

#include "Basework/Data.h"
#include "Lattix/Image.h"
#include "Plexa/Plexa.h"
#include "format/pixel-format-type.h"

using namespace VL;

namespace {

Ref<Plexa> surface(uint64_t width, uint64_t height) {
  PlexaProperties p;
  p.width = width;
  p.height = height;
  // Rows have no padding, so the tests can compute an offset as y * 4 * width + 4 * x.
  p.bytesPerRow = 4 * width;
  p.bytesPerElement = 4;
  p.pixelFormat = pixelFormatType("RGBA");
  return PlexaCreate(p);
}

}  // namespace

TEST(Bitmap, WrapsThePartOfASurfaceInsideARectangle) {
  const Ref<Plexa> s = surface(100, 80);
  const auto* base = static_cast<uint8_t*>(PlexaGetBaseAddress(s));
  // The rectangle is cut to the surface. From (90, 70) only 10 by 10 pixels remain, starting at 70
  // * 400 + 90 * 4. Rectangles that begin at the right edge or end left of 0 give an empty bitmap
  // without pixels.
  const struct {
    IRect rect;
    uint64_t width, height, offset;
  } cases[] = {
      {{-10, -10, 50, 50}, 40, 40, 0}, {{90, 70, 50, 50}, 10, 10, 70 * 400 + 360},
      {IRectInfinite, 100, 80, 0},     {IRectNull, 0, 0, 0},
      {{100, 0, 5, 5}, 0, 0, 0},       {{-9, 0, 5, 5}, 0, 0, 0},
  };
  for (auto& c : cases) {
    const Ref<Bitmap> b = make<Bitmap>(s, c.rect, kVLFormatRGBA8);
    EXPECT_EQ(b->width, c.width) << c.rect.x;
    EXPECT_EQ(b->height, c.height) << c.rect.x;
    EXPECT_EQ(b->pixels, c.width ? base + c.offset : nullptr) << c.rect.x;
  }
}

TEST(Bitmap, HasMemoryOfItsOwn) {
  const Ref<Bitmap> b = make<Bitmap>(3, 5, kVLFormatRGBAh, true, nullptr, 100);
  // Five rows of 100 bytes need 500, rounded up to 4096. Byte 499, the last one needed, must be
  // cleared.
  EXPECT_EQ(b->length(), 4096u) << "a whole page";
  EXPECT_TRUE(b->isHalfFloat);
  EXPECT_EQ(b->bytesPerPixel, 8);
  EXPECT_EQ(static_cast<uint8_t*>(b->pixels)[499], 0);
  // 2^40 rows of 2^42 bytes overflow 64 bits. The bitmap is still made, but has no pixels.
  EXPECT_EQ(make<Bitmap>(1ull << 40, 1ull << 40, kVLFormatRGBA8, true, nullptr, 1ull << 42)->pixels, nullptr);
  uint8_t pixel[4];
  // The last row counts with its pixels alone, so a single pixel needs 4 bytes in spite of the row
  // length of 400.
  EXPECT_EQ(make<Bitmap>(pixel, 1, 1, 400, kVLFormatRGBA8, nullptr)->length(), 4u);
}

TEST(Bitmap, ConvertsToAnImageAndBack) {
  uint8_t pixels[] = {1, 2, 3, 4, 5, 6, 7, 8, 0, 0, 0, 0, 9, 10, 11, 12, 13, 14, 15, 16};  // the last row ends early
  const Ref<Bitmap> b = make<Bitmap>(pixels, 2, 2, 12, kVLFormatBGRA8, LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  const Ref<LXImage> image = b->create_LXImage();
  ASSERT_TRUE(image);
  const Ref<Bitmap> back = make<Bitmap>(image);
  EXPECT_EQ(back->format, kVLFormatBGRA8);
  EXPECT_EQ(back->colorSpace, b->colorSpace);
  ASSERT_TRUE(back->pixels);
  // The new bitmap may choose another row length, so the last byte is found through its own
  // rowBytes.
  EXPECT_EQ(static_cast<uint8_t*>(back->pixels)[back->rowBytes + 7], 16);
  EXPECT_FALSE(make<Bitmap>(pixels, 2, 2, 12, kVLFormatYCC420f, nullptr)->create_LXImage());
  EXPECT_FALSE(make<Bitmap>(Ref<LXImage>())->pixels);

  const Ref<Bitmap> gray = make<Bitmap>(2, 2, kVLFormatL8, true, nullptr, 4);
  EXPECT_TRUE(gray->create_LXImage());
}
