/*
 * Checks the functions that describe a pixel format: its name, sizes, planes, colour matrix and
 * bitmap flags, and what it may be used for. Most tests walk a table of formats with expected
 * answers. allFormats finds all valid formats by trying every code in a range, and count applies a
 * predicate to them, so a format added or moved between groups shows up in a total. The last tests
 * cover conversions and the replacement of old format numbers.
 */
#include "format/pixel-format.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/log-capture.h"

using namespace VL;

namespace {

std::vector<PixelFormat> allFormats() {
  std::vector<PixelFormat> all;
  // A format is valid if it has components, so Nil and unknown codes are left out. The range
  // starts below zero to include negative codes.
  for (int32_t code = -2; code < 0x10000; code++)
    if (const auto f = static_cast<PixelFormat>(code); format_component_count(f)) all.push_back(f);
  return all;
}

// Each true result adds 1. The predicates only see valid formats here, so their answers for other
// codes need checks of their own.
int count(bool (*test)(PixelFormat)) {
  int n = 0;
  for (PixelFormat f : allFormats()) n += test(f);
  return n;
}

}  // namespace

TEST(PixelFormat, NamesAndSizes) {
  const struct {
    PixelFormat format;
    const char* name;
    int components, bits, bytes;
    // The bytes of a row are not always width times bytes per pixel. R10p packs three pixels into
    // 4 bytes, so 100 pixels need 34 groups or 136 bytes. YCC420f takes 1.5 bytes per pixel, and
    // 151.5 is rounded up to 152.
    size_t width, rowBytes;
  } cases[] = {
      {kVLFormatNil, "Nil", 0, 0, 0, 9, 0},
      {PixelFormat{0x100}, "unknown-format", 0, 0, 0, 9, 0},
      {PixelFormat{0x1101}, "unknown-format", 0, 0, 0, 9, 0},
      {kVLFormatAllowSRGB, "unknown-format", 0, 0, 0, 9, 0},
      {kVLFormatLA8, "LA8", 2, 8, 2, 10, 20},
      {kVLFormatA2RGB10, "A2RGB10", 3, 10, 4, 10, 40},
      {kVLFormatR10p, "R10p", 1, 10, 2, 100, 136},
      {kVLFormatRG10p, "RG10p", 2, 10, 3, 101, 272},
      {kVLFormatYCC422f10Packed, "YCC422f10Packed", 3, 10, 3, 100, 275},
      {kVLFormatYCC420f, "YCC420f", 3, 8, 2, 101, 152},
      {kVLFormatRGB10WideGamut, "RGB10-WideGamut", 3, 10, 4, 3, 12},
  };
  for (auto& c : cases) {
    EXPECT_STREQ(name_for_format(c.format), c.name);
    EXPECT_EQ(format_component_count(c.format), c.components) << c.name;
    EXPECT_EQ(format_bits_per_component(c.format), c.bits) << c.name;
    EXPECT_EQ(format_bytes_per_pixel(c.format), c.bytes) << c.name;
    EXPECT_EQ(format_bytes_per_row(c.format, c.width), c.rowBytes) << c.name;
  }
  EXPECT_EQ(allFormats().size(), 98u);
}

TEST(PixelFormat, ABufferEndsWithItsLastPixel) {
  // The last row counts only up to its last pixel: two full rows of 64 bytes plus 10 pixels of 4
  // bytes make 168, not 192. Without any rows or any width, the size is 0.
  EXPECT_EQ(buffer_size_for_format(kVLFormatRGBA8, 10, 3, 64), 168u);
  EXPECT_EQ(buffer_size_for_format(kVLFormatRGBA8, 10, 0, 64), 0u);
  EXPECT_EQ(buffer_size_for_format(kVLFormatRGBA8, 0, 3, 64), 0u);
  // A packed row of 100 pixels fills all 136 bytes, so here the size is simply two rows.
  EXPECT_EQ(buffer_size_for_format(kVLFormatR10p, 100, 2, 136), 272u);
  EXPECT_EQ(buffer_size_for_format(kVLFormatRG10p, 101, 2, 272), 544u);
}

TEST(PixelFormat, GroupsHoldTheRightNumberOfFormats) {
  // These totals depend on the whole set of formats, so a new format with alpha changes this one
  // and perhaps others.
  EXPECT_EQ(count(format_has_alpha), 27);
  EXPECT_EQ(count(format_only_alpha), 4);
  EXPECT_EQ(count(format_has_x), 10);
  EXPECT_EQ(count(format_has_unpremul_alpha), 3);
  EXPECT_EQ(count(format_is_ycc), 37);
  EXPECT_EQ(count(format_is_ycc_full_range), 20);
  EXPECT_EQ(count(format_is_extended), 26);
  EXPECT_FALSE(format_is_deep(kVLFormatNil));
  // A code that is no format must not count as deep, just like Nil.
  EXPECT_FALSE(format_is_deep(PixelFormat{0x7ff}));
}

TEST(PixelFormat, PlanesAndTwins) {
  const struct {
    // plane0 holds luma and plane1 the two chroma channels. old1 is the answer of the older
    // function, which gives RG16 for chroma of 10 or 12 bits unless it is packed.
    PixelFormat format, plane0, plane1, old1;
  } planes[] = {
      {kVLFormatYCC420v, kVLFormatR8, kVLFormatRG8, kVLFormatRG8},
      {kVLFormatYCC420f10, kVLFormatR10, kVLFormatRG10, kVLFormatRG16},
      {kVLFormatYCC444v10Packed, kVLFormatR10p, kVLFormatRG10p, kVLFormatRG10p},
      {kVLFormatYCC422v12, kVLFormatR12, kVLFormatRG12, kVLFormatRG16},
      {kVLFormatYCC422v16, kVLFormatR16, kVLFormatRG16, kVLFormatRG16},
      {kVLFormatYCC420fh, kVLFormatRh, kVLFormatRGh, kVLFormatRGh},
      {kVLFormatCbYCrY8, kVLFormatNil, kVLFormatNil, kVLFormatNil},
  };
  for (auto& c : planes) {
    EXPECT_EQ(format_of_plane(c.format, 0), c.plane0) << name_for_format(c.format);
    EXPECT_EQ(format_of_plane(c.format, 1), c.plane1) << name_for_format(c.format);
    EXPECT_EQ(format_of_plane_old(c.format, 1), c.old1) << name_for_format(c.format);
    // No format in the table has a third plane. CbYCrY8 stores everything together and has no
    // planes at all.
    EXPECT_EQ(format_of_plane(c.format, 2), kVLFormatNil);
  }
  // The twin keeps the layout but ignores the alpha channel. Formats without such a twin, such as
  // ARGB16 and LA8, return themselves.
  const PixelFormat twins[][2] = {
      {kVLFormatRGBA8, kVLFormatRGBX8},     {kVLFormatARGB8, kVLFormatXRGB8},   {kVLFormatBGRA8, kVLFormatBGRX8},
      {kVLFormatABGR8, kVLFormatXBGR8},     {kVLFormatA2RGB10, kVLFormatRGB10}, {kVLFormatRGBA16, kVLFormatRGBX16},
      {kVLFormatRGBAh, kVLFormatRGBXh},     {kVLFormatRGBAf, kVLFormatRGBXf},   {kVLFormatARGB16, kVLFormatARGB16},
      {kVLFormatA2BGR10, kVLFormatA2BGR10}, {kVLFormatRGBA14, kVLFormatRGBA14}, {kVLFormatLA8, kVLFormatLA8},
  };
  for (auto& [format, twin] : twins) EXPECT_EQ(format_with_x_for_format(format), twin) << name_for_format(format);
}

TEST(PixelFormat, LumaAndChroma) {
  // The number names the default matrix, 601 or 709. It is 0 for a format that isn't YCC, such as
  // RGBA8.
  const std::pair<PixelFormat, int> matrices[] = {
      {kVLFormatYCC420fh, 601}, {kVLFormatYCC422fh, 709}, {kVLFormatYCC444v10Packed, 709}, {kVLFormatYCC420f12, 601},
      {kVLFormatCbYCrY8f, 601}, {kVLFormatYCbYCr8, 601},  {kVLFormatAYCbCr8, 601},         {kVLFormatRGBA8, 0},
  };
  for (const auto& [format, matrix] : matrices)
    EXPECT_EQ(format_get_default_ycc_color_matrix(format), matrix) << name_for_format(format);
}

TEST(PixelFormat, UsesAndAlignment) {
  EXPECT_FALSE(format_is_supported_source_bitmap(kVLFormatNil));
  EXPECT_FALSE(format_is_supported_source_bitmap(kVLFormatRGBA14));
  EXPECT_TRUE(format_is_supported_source_bitmap(kVLFormatR10p));
  // Being a valid source bitmap isn't enough for a provider: R10p passes the check above but fails
  // this one.
  EXPECT_FALSE(format_is_supported_source_provider(kVLFormatR10p));
  EXPECT_TRUE(format_is_supported_render_to_bitmap(kVLFormatAYCbCr8));
  EXPECT_FALSE(format_is_supported_render_to_bitmap(kVLFormatYCbYCr8));
  EXPECT_FALSE(format_is_supported_render_to_bitmap(kVLFormatIh));
  const struct {
    PixelFormat format;
    // The multiple isn't always the pixel size. RGBf has pixels of 12 bytes but needs 16, RGBA16
    // has 8 but needs only 4, and even Nil gets 4.
    size_t multiple;
  } cases[] = {{kVLFormatYCC420fh, 8}, {kVLFormatLAf, 8},    {kVLFormatRGBf, 16}, {kVLFormatRGBXf, 16},
               {kVLFormatRf, 4},       {kVLFormatRGBA16, 4}, {kVLFormatNil, 4}};
  for (auto& c : cases)
    EXPECT_EQ(format_destination_rowbytes_requirement(c.format), c.multiple) << name_for_format(c.format);
}

TEST(PixelFormat, BitmapInfo) {
  const struct {
    PixelFormat format;
    // With alpha, the straight value is the premultiplied one plus 2, as in 0x2002 and 0x2004 for
    // BGRA8. Without alpha both are equal, and formats that can't be described return the invalid
    // value for both.
    uint32_t premultiplied, straight;
  } cases[] = {
      {kVLFormatRGB8, 0, 0},
      {kVLFormatLA8, 1, 3},
      {kVLFormatBGRA8, 0x2002, 0x2004},
      {kVLFormatABGR8, 0x2001, 0x2003},
      {kVLFormatBGRX8, 0x2006, 0x2006},
      {kVLFormatL12, 0x1000, 0x1000},
      {kVLFormatARGB16, 0x1002, 0x1004},
      {kVLFormatRGB10, 0x32006, 0x32006},
      {kVLFormatA2RGB10, 0x32002, 0x32004},
      {kVLFormatRGBXh, 0x1105, 0x1105},
      {kVLFormatARGBf, 0x2102, 0x2104},
      {kVLFormatYCC420f, invalid_LXBitmapInfo, invalid_LXBitmapInfo},
      {kVLFormatRGBA14, invalid_LXBitmapInfo, invalid_LXBitmapInfo},
      {kVLFormatR8, invalid_LXBitmapInfo, invalid_LXBitmapInfo},
      {kVLFormatA2BGR10, invalid_LXBitmapInfo, invalid_LXBitmapInfo},
  };
  for (auto& c : cases) {
    EXPECT_EQ(format_LXBitmapInfo(c.format, true), c.premultiplied) << name_for_format(c.format);
    EXPECT_EQ(format_LXBitmapInfo(c.format, false), c.straight) << name_for_format(c.format);
  }
}

TEST(PixelFormat, Conversions) {
  EXPECT_STREQ(name_for_conversion(kConvert_422v10p_to_YCC1vh), "convert_422v10p_to_YCC1vh");
  EXPECT_EQ(input_format_for_conversion(kConvert_422v10p_to_YCC1vh), kVLFormatYCC422v10Packed);
  // 55 is not a conversion. It gets a placeholder name and the format Nil.
  EXPECT_STREQ(name_for_conversion(static_cast<ConvertType>(55)), "unknown-conversion");
  EXPECT_EQ(output_format_for_conversion(static_cast<ConvertType>(55)), kVLFormatNil);
}

TEST(PixelFormat, OldNumbersAreConverted) {
  // The capture must exist before the first conversion, because the messages are logged during the
  // calls.
  LogCapture log;
  // Each pair holds the number passed in and the one expected. 48, 1 and 63 are replaced, while
  // current formats, 0, -1 and numbers without a successor come back as they are.
  const int32_t cases[][2] = {{48, kVLFormatYCC420f},
                              {1, kVLFormatCbYCrY8},
                              {63, kVLFormatRGB10WideGamut},
                              {28, 28},
                              {64, 64},
                              {kVLFormatRGBA8, kVLFormatRGBA8},
                              {-1, -1},
                              {0, 0}};
  for (auto& [old, now] : cases) EXPECT_EQ(format_modernize(old, "caller"), now) << old;
  // Comparing the whole log also shows that the five numbers left alone log nothing. Each message
  // starts with the name that the caller passed.
  EXPECT_EQ(log.text(),
            "api: caller an old value for kPixelFormat420f was used.\n"
            "api: caller an old value for kPixelFormatCbYCrY8 was used.\n"
            "api: caller an old value for kPixelFormatRGB10WideGamut was used.\n");
}
