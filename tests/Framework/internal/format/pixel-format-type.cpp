/*
 * Checks the mapping between the library's pixel formats and the four-character types of surfaces,
 * in both directions. The table gives each format its exact type, the nearest type and what the
 * exact type converts back to. It also tells whether a surface of that type can be read or
 * rendered to.
 */
#include "format/pixel-format-type.h"

#include <gtest/gtest.h>

using namespace VL;

TEST(PixelFormatType, ConvertsThereAndBack) {
  const struct {
    PixelFormat format;
    // An exact type of 0 means that there is none, though a nearest one may exist: XRGB8 has no
    // exact type, but its nearest is 32, the type of ARGB8.
    PixelFormatType exact, nearest;
    PixelFormat back;
    bool source, destination;
  } cases[] = {
      {kVLFormatYCC420f, pixelFormatType("420f"), pixelFormatType("420f"), kVLFormatYCC420f, true, true},
      {kVLFormatARGB8, 32, 32, kVLFormatARGB8, true, true},
      {kVLFormatXRGB8, 0, 32, kVLFormatNil, false, false},
      {kVLFormatRGB10, 0, pixelFormatType("l10r"), kVLFormatNil, false, false},
      {kVLFormatARGB16, pixelFormatType("c64r"), pixelFormatType("c64r"), kVLFormatNil, false, false},
      {kVLFormatRGB10WideLinear, pixelFormatType("vl30"), pixelFormatType("vl30"), kVLFormatRGB10WideLinear, false,
       false},
      {kVLFormatI16, pixelFormatType("vlI6"), pixelFormatType("vlI6"), kVLFormatI16, true, false},
      {kVLFormatRG10p, pixelFormatType("2c10"), pixelFormatType("2c10"), kVLFormatRG10p, true, false},
      {kVLFormatRGBh, pixelFormatType("vl3h"), pixelFormatType("vl3h"), kVLFormatRGBh, true, false},
      {kVLFormatNil, 0, 0, kVLFormatNil, false, false},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(name_for_format(c.format));
    EXPECT_EQ(PixelFormatType_from_format(c.format), c.exact);
    EXPECT_EQ(PixelFormatType_approx_from_format(c.format), c.nearest);
    // The way back may fail even if an exact type exists, as with ARGB16, which returns Nil.
    // Formats without an exact type pass 0 here and get Nil too.
    EXPECT_EQ(format_from_PixelFormatType(c.exact), c.back);
    EXPECT_EQ(PixelFormatType_is_source_supported(c.exact), c.source);
    EXPECT_EQ(plexa_destination_format_supported_p(c.exact), c.destination);
  }
  EXPECT_EQ(format_from_PixelFormatType(pixelFormatType("hdis")), kVLFormatLh);
  EXPECT_TRUE(plexa_destination_format_supported_p(pixelFormatType("grb4")));
  // A type that isn't known gives Nil as well.
  EXPECT_EQ(format_from_PixelFormatType(pixelFormatType("jpeg")), kVLFormatNil);
}
