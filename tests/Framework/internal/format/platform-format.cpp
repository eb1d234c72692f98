/*
 * Checks how the pixel format and alpha mode of a surface, an image and an image provider follow
 * from their descriptions. The surface test changes one object and asks again. The image and
 * provider tests each walk a table, build an object from the row and compare the answers with the
 * row's last two fields. Pixel contents play no part, so images get just the bytes of one pixel
 * and providers give no blocks.
 */
#include "format/platform-format.h"

#include <gtest/gtest.h>

#include "format/pixel-format-type.h"

using namespace VL;

TEST(PlatformFormat, ASurfaceCanSayThatItsAlphaIsOne) {
  PlexaProperties p;
  p.width = p.height = 4;
  // Four elements of 4 bytes fill a row of 16 without padding.
  p.bytesPerRow = 16;
  p.bytesPerElement = 4;
  p.pixelFormat = pixelFormatType("BGRA");
  const Ref<Plexa> surface = PlexaCreate(p);
  EXPECT_EQ(format_from_Plexa(surface), kVLFormatBGRA8);
  // The value is set on the surface that was just read as BGRA8, so the format can't be remembered
  // from the first call. One function now answers BGRX8, while the one that ignores values still
  // answers BGRA8.
  PlexaSetValue(surface, kPlexaAlphaIsOpaque, true);
  EXPECT_EQ(format_from_Plexa(surface), kVLFormatBGRX8);
  EXPECT_EQ(format_from_Plexa_ignore_values(surface), kVLFormatBGRA8);
  EXPECT_EQ(format_from_Plexa(nullptr), kVLFormatNil);
}

namespace {

// Makes a one-pixel image, so that a row is as long as the pixel: 64 bits give 8 bytes. The 16
// characters of data suffice for the largest case, 128 bits; a wider pixel needs a longer string.
Ref<LXImage> image(size_t bitsPerComponent, size_t bitsPerPixel, LXBitmapInfo info, bool gray = false) {
  const size_t row = bitsPerPixel / 8;
  return LXImageCreate({.width = 1,
                        .height = 1,
                        .bitsPerComponent = bitsPerComponent,
                        .bitsPerPixel = bitsPerPixel,
                        .bytesPerRow = row,
                        .colorSpace = gray ? LXColorSpaceCreateDeviceGray() : LXColorSpaceCreateDeviceRGB(),
                        .bitmapInfo = info},
                       LXDataProviderCreateWithData(BWData::withBytes("0123456789abcdef", row)));
}

}  // namespace

TEST(PlatformFormat, AnImageSaysItsFormatInItsBitmapInfo) {
  // Format and alpha mode are found separately: 0x4002 has no format but is still premultiplied.
  // Rows that differ in one digit show what it changes: 0x2002 and 0x2004 share a format but not
  // an alpha mode, while 0x32006 and 0x32002 differ in both.
  const struct {
    size_t bitsPerComponent, bitsPerPixel;
    LXBitmapInfo info;
    bool gray;
    PixelFormat format;
    AlphaMode alpha;
  } cases[] = {
      {8, 32, 0x2002, false, kVLFormatBGRA8, AlphaMode::Premultiplied},
      {8, 32, 0x2004, false, kVLFormatBGRA8, AlphaMode::Unpremultiplied},
      {8, 32, 0x4002, false, kVLFormatNil, AlphaMode::Premultiplied},
      {8, 32, 5, false, kVLFormatRGBX8, AlphaMode::Ignored},
      {8, 24, 0, false, kVLFormatRGB8, AlphaMode::Opaque},
      {8, 8, 0, true, kVLFormatL8, AlphaMode::Opaque},
      {16, 16, 0x1000, true, kVLFormatL16, AlphaMode::Opaque},
      {16, 64, 0x1002, false, kVLFormatARGB16, AlphaMode::Premultiplied},
      {16, 64, 0x1104, false, kVLFormatNil, AlphaMode::Unpremultiplied},
      {16, 64, 0x1103, false, kVLFormatRGBAh, AlphaMode::Unpremultiplied},
      {32, 128, 0x2105, false, kVLFormatRGBXf, AlphaMode::Ignored},
      {10, 32, 0x32006, false, kVLFormatRGB10, AlphaMode::Ignored},
      {10, 32, 0x32002, false, kVLFormatA2RGB10, AlphaMode::Premultiplied},
  };
  for (auto& c : cases) {
    const Ref<LXImage> i = image(c.bitsPerComponent, c.bitsPerPixel, c.info, c.gray);
    ASSERT_TRUE(i) << std::hex << c.info;
    // Names are compared rather than values so that a failure shows which formats were meant.
    EXPECT_STREQ(name_for_format(format_from_LXImage(i)), name_for_format(c.format)) << std::hex << c.info;
    EXPECT_EQ(alpha_mode_from_LXImage(i), c.alpha) << std::hex << c.info;
  }
  EXPECT_EQ(format_from_LXImage(nullptr), kVLFormatNil);
  // A null image counts as premultiplied, not as opaque, although it has no format.
  EXPECT_EQ(alpha_mode_from_LXImage(nullptr), AlphaMode::Premultiplied);
}

TEST(PlatformFormat, AProviderHasOneFormatForItsComponentsAndAlpha) {
  // The alpha string is the key of an option that is set to true; null means that no options are
  // passed. Without a key the alpha mode is Opaque, except for Packed10, where it is Ignored.
  const struct {
    LXImageComponentType type;
    const char* alpha;
    bool gray;
    PixelFormat format;
    AlphaMode mode;
  } cases[] = {
      {LXImageComponentType::Integer8, kLXImageProviderAlphaIsPremultiplied, false, kVLFormatRGBA8,
       AlphaMode::Premultiplied},
      {LXImageComponentType::Integer8, kLXImageProviderAlphaIsOne, false, kVLFormatRGBX8, AlphaMode::Opaque},
      {LXImageComponentType::Integer8, nullptr, true, kVLFormatL8, AlphaMode::Opaque},
      {LXImageComponentType::Integer16, nullptr, false, kVLFormatRGB16, AlphaMode::Opaque},
      {LXImageComponentType::Float16, kLXImageProviderAlphaIsNotPremultiplied, false, kVLFormatRGBAh,
       AlphaMode::Unpremultiplied},
      {LXImageComponentType::Float32, nullptr, true, kVLFormatLf, AlphaMode::Opaque},
      {LXImageComponentType::Packed10, nullptr, false, kVLFormatRGB10, AlphaMode::Ignored},
      {LXImageComponentType::Packed10, kLXImageProviderAlphaIsNotPremultiplied, false, kVLFormatA2RGB10,
       AlphaMode::Unpremultiplied},
  };
  for (auto& c : cases) {
    const Ref<LXImageProvider> p =
        LXImageProviderCreate({4, 4}, c.type, c.gray ? LXColorSpaceCreateDeviceGray() : LXColorSpaceCreateDeviceRGB(),
                              {.copyImageBlockSet = [](auto&&...) { return nullptr; }},
                              c.alpha ? Ref<BWDictionary>{{c.alpha, true}} : Ref<BWDictionary>());
    ASSERT_TRUE(p);
    EXPECT_STREQ(name_for_format(format_from_LXImageProvider(p)), name_for_format(c.format));
    EXPECT_EQ(alpha_mode_from_LXImageProvider(p), c.mode) << name_for_format(c.format);
    // An image made from the provider has to report the provider's format, so the two ways of
    // asking can't drift apart.
    EXPECT_EQ(format_from_LXImage(LXImageCreateWithImageProvider(p)), c.format);
  }
}
