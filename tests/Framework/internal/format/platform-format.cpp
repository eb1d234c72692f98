#include "format/platform-format.h"

#include <gtest/gtest.h>

#include "format/pixel-format-type.h"

using namespace VL;

TEST(PlatformFormat, ASurfaceCanSayThatItsAlphaIsOne) {
  PlexaProperties p;
  p.width = p.height = 4;
  p.bytesPerRow = 16;
  p.bytesPerElement = 4;
  p.pixelFormat = pixelFormatType("BGRA");
  const Ref<Plexa> surface = PlexaCreate(p);
  EXPECT_EQ(format_from_Plexa(surface), kVLFormatBGRA8);
  PlexaSetValue(surface, kPlexaAlphaIsOpaque, true);
  EXPECT_EQ(format_from_Plexa(surface), kVLFormatBGRX8);
  EXPECT_EQ(format_from_Plexa_ignore_values(surface), kVLFormatBGRA8);
  EXPECT_EQ(format_from_Plexa(nullptr), kVLFormatNil);
}
