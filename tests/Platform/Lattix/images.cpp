/*
 * Checks how images are described, cropped, copied and backed by data, by block providers or by
 * surfaces. Many tests share one small gray picture whose samples equal their byte offsets, so a
 * wrong row, column or stride shows up directly in the numbers. Pixels are read by copying the
 * bytes out of an image's data provider, without drawing. Rectangles for cropping count rows from
 * the top. Counters in the callbacks show that borrowed pointers and blocks are given back.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

#include "Basework/Basework.h"
#include "Lattix/Image.h"
#include "Plexa/Plexa.h"

namespace {

// 8-bit gray with four bytes of padding in each row. The pixel in row y and column x has the value 10 y + x.
LXImageDescription smallGray() {
  LXImageDescription d;
  d.width = 6, d.height = 5, d.bitsPerPixel = 8, d.bytesPerRow = 10;
  d.colorSpace = LXColorSpaceCreateDeviceGray();
  return d;
}

// The expression comes to i itself, so byte 23 is row 2, column 3. Padding gets values too, such
// as 16 to 19 after row 1, and would be noticed if it were read as pixels.
std::vector<uint8_t> smallPixels() {
  std::vector<uint8_t> pixels(50);
  for (int i = 0; i < 50; i++) pixels[i] = static_cast<uint8_t>(i / 10 * 10 + i % 10);
  return pixels;
}

// Takes one byte per pixel at the image's own stride, so for wider pixels it is meaningful just
// for the first column, where it gives the first byte. Without data the result is empty, which
// makes a comparison with expected values fail instead of crashing.
std::vector<int> rowsOf(const Ref<LXImage>& image) {
  const auto data = LXDataProviderCopyData(LXImageGetDataProvider(image));
  std::vector<int> values;
  for (size_t y = 0; data && y < image->height(); y++)
    for (size_t x = 0; x < image->width(); x++) values.push_back(data->bytes()[y * image->bytesPerRow() + x]);
  return values;
}

}  // namespace

TEST(Image, CropsTheBytesOfEveryKindOfProvider) {
  const auto pixels = smallPixels();
  int locks = 0;
  // The same bytes are offered in three ways: as data, as a pointer that is borrowed and returned,
  // and as reads at a position.
  const Ref<LXDataProvider> sources[] = {
      LXDataProviderCreateWithData(BWData::withBytes(pixels.data(), pixels.size())),
      LXDataProviderCreateDirect(50, {.getBytePointer = [&] { return locks++, pixels.data(); },
                                      .releaseBytePointer =
                                          [&](const void* p) {
                                            EXPECT_EQ(p, pixels.data());
                                            locks--;
                                          }}),
      LXDataProviderCreateDirect(50, {.getBytesAtPosition =
                                          [&](void* to, size_t at, size_t count) {
                                            // At most 7 bytes are given per call, fewer than a
                                            // row, so a reader has to go on from the returned
                                            // count until it has everything.
                                            count = std::min<size_t>(count, 7);
                                            memcpy(to, &pixels[at], count);
                                            return count;
                                          }}),
  };
  for (auto& source : sources) {
    const auto image = LXImageCreate(smallGray(), source);
    ASSERT_TRUE(image);
    // The rectangle grows to whole pixels and is then cut to the image: x from 1.5 to 4 becomes
    // columns 1 to 3, and y from 2 to 11 becomes rows 2 to 4.
    const auto part = LXImageCreateWithImageInRect(image, {1.5, 2, 2.5, 9});
    EXPECT_EQ(rowsOf(part), (std::vector{21, 22, 23, 31, 32, 33, 41, 42, 43}));
    // A second crop is relative to the first one: (1, 1) there is (2, 3) in the image, thus 32.
    EXPECT_EQ(rowsOf(LXImageCreateWithImageInRect(part, {1, 1, 1, 1})), std::vector{32});
    // Column 6 is just past the right edge, and an empty intersection gives no image.
    EXPECT_FALSE(LXImageCreateWithImageInRect(image, {6, 0, 3, 3}));
    EXPECT_NE(LXImageGetIdentifier(part), LXImageGetIdentifier(image));
  }
  // Each borrowed pointer must have been returned, also by the crops, or the count would stay
  // above 0.
  EXPECT_EQ(locks, 0);
}

TEST(Image, RefusesDescriptionsThatDontFitTheData) {
  // Four full rows of 10 bytes and the 6 pixels of the last row make 46.
  const auto data = LXDataProviderCreateWithData(BWData::withBytes(smallPixels().data(), 46));
  EXPECT_TRUE(LXImageCreate(smallGray(), data)) << "the last row may end with its last pixel";
  // Changes a single field of a description that was just accepted with the same data, so a
  // refusal can be put down to that field.
  const auto refused = [&](auto change) {
    LXImageDescription d = smallGray();
    change(d);
    return !LXImageCreate(d, data);
  };
  EXPECT_TRUE(refused([](auto& d) { d.height = 6; }));
  EXPECT_TRUE(refused([](auto& d) { d.width = 0; }));
  EXPECT_TRUE(refused([](auto& d) { d.bytesPerRow = 5; }));
  // Four times this stride wraps around to 0. A size check without care for overflow would compute
  // 0 + 6 bytes and find that they fit.
  EXPECT_TRUE(refused([](auto& d) { d.bytesPerRow = SIZE_MAX / 4 + 1; }));
  EXPECT_TRUE(refused([](auto& d) { d.colorSpace = LXColorSpaceCreateDeviceRGB(); }));
  EXPECT_TRUE(refused([](auto& d) { d.colorSpace = nullptr; }));
  EXPECT_TRUE(refused([](auto& d) { d.bitsPerComponent = 3; }));
  EXPECT_TRUE(refused([](auto& d) { d.bitmapInfo = kLXBitmapFloatComponents; }));
  // One number isn't enough, since decoding needs a lower and an upper bound for each component.
  EXPECT_TRUE(refused([](auto& d) { d.decode = {0}; }));
  EXPECT_FALSE(LXImageCreate(smallGray(), nullptr));
}

TEST(Image, CopiesKeepOtherProperties) {
  const auto pixels = smallPixels();
  const auto image = LXImageCreate(smallGray(), LXDataProviderCreateWithData(BWData::withBytes(pixels.data(), 50)));
  image->setProperty("source", "test");
  EXPECT_FALSE(LXImageGetHeadroomInfo(image));
  const auto bright = LXImageCreateCopyWithHeadroom(image, 2);
  const auto tagged = LXImageCreateCopyWithColorSpace(bright, LXColorSpaceCreateWithName(kLXColorSpaceLinearGray));
  EXPECT_EQ(LXImageGetHeadroomInfo(tagged), 2);
  EXPECT_EQ(LXImageGetColorSpace(tagged), LXColorSpaceCreateWithName(kLXColorSpaceLinearGray));
  EXPECT_EQ(tagged->property("source")->description(), "test");
  // Removing the property from the copy must not touch the original, so the two can't share one
  // table of properties.
  tagged->setProperty("source", nullptr);
  EXPECT_TRUE(image->property("source"));
  // The samples have one component and RGB needs three.
  EXPECT_FALSE(LXImageCreateCopyWithColorSpace(image, LXColorSpaceCreateDeviceRGB()));
  const auto masked = LXImageCreateWithMask(image, image);
  // The mask has to be cropped along with the image, or it would no longer line up with the
  // pixels.
  EXPECT_EQ(LXImageCreateWithImageInRect(masked, {0, 0, 2, 2})->mask()->width(), 2u);
}

TEST(ImageProvider, DescribesItsPixels) {
  const auto gray = LXColorSpaceCreateDeviceGray(), rgb = LXColorSpaceCreateDeviceRGB();
  using Type = LXImageComponentType;
  // Creating a provider and its image asks for no pixels here, so a callback that returns nothing
  // will do.
  const LXImageProviderCallbacks none{.copyImageBlockSet = [](auto&, auto&, auto&) { return nullptr; }};
  // The pixel size is in bytes and includes the place of an alpha that is always one: RGB with
  // 8-bit components then takes 4, not 3. Gray with alpha as 16-bit floats takes 2 * 2.
  const struct {
    Ref<LXColorSpace> space;
    Type type;
    const char* alpha;
    size_t pixelSize;
    LXBitmapInfo info;
  } cases[] = {
      {gray, Type::Integer8, "", 1, 0},
      {gray, Type::Float16, kLXImageProviderAlphaIsPremultiplied, 4, 0x1101},
      {rgb, Type::Integer16, "", 6, 0x1000},
      {rgb, Type::Integer8, kLXImageProviderAlphaIsOne, 4, 5},
      {rgb, Type::Float32, kLXImageProviderAlphaIsNotPremultiplied, 16, 0x2103},
      {rgb, Type::Packed10, kLXImageProviderAlphaIsOne, 4, 0x32006},
  };
  for (auto& c : cases) {
    const auto p = LXImageProviderCreate({8, 4}, c.type, c.space, none, {{c.alpha, true}});
    ASSERT_TRUE(p);
    EXPECT_EQ(p->pixelSize(), c.pixelSize);
    EXPECT_EQ(p->bitmapInfo(), c.info);
    EXPECT_TRUE(LXImageCreateWithImageProvider(p));
  }
  EXPECT_FALSE(LXImageProviderCreate({0, 4}, Type::Integer8, rgb, none, nullptr));
  EXPECT_FALSE(LXImageProviderCreate({4, NAN}, Type::Integer8, rgb, none, nullptr));
  EXPECT_FALSE(LXImageProviderCreate({4, 4}, Type::Integer8, LXColorSpaceCreateDeviceCMYK(), none, nullptr));
  EXPECT_FALSE(LXImageProviderCreate({4, 4}, Type::Integer8, rgb, {}, nullptr));
}

// The blocks begin outside the requested rectangle, like those of a decoder for tiled images.
TEST(ImageProvider, PutsBlocksTogether) {
  const auto pixels = smallPixels();
  int living = 0;
  // Cuts the picture into tiles of 4 by 2, clipped at the right and bottom edges, and returns
  // those that touch the wanted rectangle. The blocks point into the shared pixels with their
  // stride of 10, and each one lowers the count when it is released.
  const auto tiles = [&](LXImageProvider&, const LXRect& wanted, const Ref<BWDictionary>&) {
    std::vector<Ref<LXImageBlock>> blocks;
    for (double y = 0; y < 5; y += 2)
      for (double x = 0; x < 6; x += 4) {
        const LXRect tile = LXRectIntersection({x, y, 4, 2}, {0, 0, 6, 5});
        if (!LXRectIntersectsRect(tile, wanted)) continue;
        living++;
        blocks.push_back(make<LXImageBlock>(tile, &pixels[static_cast<size_t>(y * 10 + x)], 10, [&] { living--; }));
      }
    return make<LXImageBlockSet>(LXRect{0, 0, 6, 5}, std::move(blocks));
  };
  const auto provider = LXImageProviderCreate({6, 5}, LXImageComponentType::Integer8, LXColorSpaceCreateDeviceGray(),
                                              {.copyImageBlockSet = tiles}, nullptr);
  const auto image = LXImageCreateWithImageProvider(provider);
  EXPECT_EQ(rowsOf(image),
            rowsOf(LXImageCreate(smallGray(), LXDataProviderCreateWithData(BWData::withBytes(pixels.data(), 50)))));
  uint8_t some[5];
  // The provider's bytes are packed to 6 per row, unlike the tiles. Position 10 is therefore row
  // 1, column 4, and the five bytes run on into row 2.
  EXPECT_EQ(image->dataProvider()->callbacks().getBytesAtPosition(some, 10, 5), 5u);
  EXPECT_EQ(std::vector<int>(some, some + 5), (std::vector{14, 15, 20, 21, 22}));

  // The offsets add up: (1, 1) and (2, 0) make (3, 1), where the sample is 13.
  const auto part = LXImageCreateWithImageInRect(LXImageCreateWithImageInRect(image, {1, 1, 5, 4}), {2, 0, 2, 2});
  EXPECT_EQ(rowsOf(part), (std::vector{13, 14, 23, 24}));
  {
    // The set is given in the coordinates of the part, and its first block starts at the part's
    // first pixel, although the tile began at (0, 0) of the picture. The tiles stay alive as long
    // as the set does, hence the inner scope before the final count.
    const auto set = LXImageProviderCopyImageBlockSet(LXImageGetImageProvider(part), {0, 0, 2, 2});
    EXPECT_EQ(set->rect(), (LXRect{0, 0, 2, 2}));
    EXPECT_EQ(LXImageBlockSetGetImageBlock(set, 0)->data()[0], 13);
    EXPECT_GT(living, 0);
  }
  EXPECT_EQ(living, 0);
}

TEST(Image, ShowsASurface) {
  const auto surface = PlexaCreate(
      {.width = 3, .height = 2, .pixelFormat = 0x42475241 /* BGRA */, .bytesPerRow = 16, .bytesPerElement = 4});
  ASSERT_TRUE(surface);
  const auto p3 = LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3);
  PlexaSetValue(surface, kPlexaColorSpace, LXColorSpaceCopyPropertyList(p3));
  // With 16 bytes per row, byte 16 is the first byte of the second row, after 4 bytes of padding.
  // The crop at (0, 1) below must find it there.
  static_cast<uint8_t*>(PlexaGetBaseAddress(surface))[16] = 77;
  const auto image = LXImageCreateFromPlexa(surface);
  ASSERT_TRUE(image);
  EXPECT_EQ(image->bitmapInfo(), 0x2002u);
  EXPECT_EQ(LXImageGetColorSpace(image), p3);
  EXPECT_EQ(rowsOf(LXImageCreateWithImageInRect(image, {0, 1, 1, 1})), std::vector{77});
  PlexaSetValue(surface, kPlexaAlphaIsOpaque, true);
  // The surface is wrapped anew after the property has changed, and the new image has no alpha.
  EXPECT_EQ(LXImageCreateFromPlexa(surface)->bitmapInfo(), 0x2006u);
  EXPECT_FALSE(LXImageCreateFromPlexa(nullptr));
}
