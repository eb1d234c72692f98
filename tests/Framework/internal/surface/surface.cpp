/*
 * Checks how surfaces are created, measured, wrapped around existing memory and marked as
 * volatile. The first test walks the list of pixel formats and compares each allocated surface
 * with what the format functions predict. The others cover refused sizes and codes, the limits on
 * wrapped memory, and the loss of pixels, where each call depends on the state the one before it
 * left.
 */
#include "surface/surface.h"

#include <gtest/gtest.h>

#include "Basework/Basework.h"
#include "Plexa/Layout.h"
#include "color/color-tags.h"
#include "core/settings.h"
#include "format/pixel-format-type.h"
#include "support/log-capture.h"
#include "surface/planes.h"

using namespace VL;

TEST(Surface, EveryFormatWithATypeIsAllocatedInItsOwnSize) {
  for (const auto format : {
// Expands the list to its identifiers, so a format added to the list is tested without a change
// here.
#define VL_FORMAT(code, identifier, ...) kVLFormat##identifier,
           VL_PIXEL_FORMATS(VL_FORMAT)
#undef VL_FORMAT
       }) {
    const uint32_t code = PixelFormatType_from_format(format);
    // A format without a Plexa type has the code 0 and cannot be allocated.
    if (!code) continue;
    const auto surface = CreateSurface(60, 4, 1, code, false);
    ASSERT_TRUE(surface) << name_for_format(format);
    EXPECT_EQ(format_is_ycc_biplanar(format), is_biplanar(code)) << name_for_format(format);
    // Alignment 1 adds no padding, so a row is exactly width times bits. Packed and biplanar
    // formats don't follow this simple product.
    if (!is_biplanar(code) && !format_is_packed(format))
      EXPECT_EQ(PlexaGetBytesPerRow(surface) * 8, 60u * format_bits_per_pixel(format)) << name_for_format(format);
    EXPECT_EQ(SurfaceGetMemorySize(surface), CreateSurfaceMemorySize(60, 4, 1, code)) << name_for_format(format);
    EXPECT_EQ(SurfaceGetYCCMatrix(surface), format_get_default_ycc_color_matrix(format)) << name_for_format(format);
  }
}

TEST(Surface, CompressedAndImpossibleFormats) {
  // A compressed code falls back to its plain format, while '&BGR' below has none and is refused.
  EXPECT_EQ(PlexaGetPixelFormat(CreateSurface(4, 4, 0, '&8v0', true)), static_cast<uint32_t>('420v'));
  for (const uint32_t code : {0, 'LA88', '&BGR'}) EXPECT_FALSE(CreateSurface(4, 4, 0, code, true));
  EXPECT_FALSE(CreateSurface(0, 4, 0, 'BGRA', true));
  EXPECT_FALSE(CreateSurface(4, UINT64_MAX, 0, 'BGRA', true));
  EXPECT_EQ(CreateSurfaceMemorySize(4, 4, 0, 'rg3f'), 0u);
  // Four pixels take 16 bytes, aligned to 48. That is a multiple of 16 but not of 32.
  const auto surface = CreateSurface(4, 4, 48, 'BGRA', false);
  EXPECT_TRUE(SurfaceIsRowBytesAligned(surface, 16));
  EXPECT_FALSE(SurfaceIsRowBytesAligned(surface, 32));
  EXPECT_EQ(PlexaCopyValue(surface, kPlexaName)->description(), "Velorin");
}

TEST(Surface, WrapsMemoryWithRowsLongEnough) {
  std::vector<uint8_t> memory(100, 1);
  EXPECT_FALSE(CreateSurfaceWrapped(5, 5, 'BGRA', 19, memory.data()));
  EXPECT_FALSE(CreateSurfaceWrapped(5, 5, '420v', 20, memory.data()));
  // The height times 20 still fits in 64 bits, so a check of that product for overflow wouldn't
  // catch this.
  EXPECT_FALSE(CreateSurfaceWrapped(5, UINT64_MAX / 20, 'BGRA', 20, memory.data()));
  // Starts after the refusals above, so that their messages don't count.
  const LogCapture log;
  EXPECT_FALSE(CreateSurfaceWrapped(5, 1, 'BGRA', 2 * kPlexaMaximumBytesPerRow, memory.data()));
  EXPECT_EQ(log.text(), "");  // no error, because parts of very wide images can be read without a surface
  const auto surface = CreateSurfaceWrapped(5, 5, 'BGRA', 20, memory.data());
  EXPECT_EQ(PlexaGetAllocSize(surface), 100u);
  // The zeros show up in the vector, which proves that the surface writes to the caller's memory.
  // That memory has to outlive the surface.
  ClearSurface(surface);
  EXPECT_EQ(memory, std::vector<uint8_t>(100, 0));
}

TEST(Surface, KnowsWhetherItsPixelsWereReclaimed) {
  const auto surface = CreateSurface(16, 16, 0, 'BGRA', true);
  EXPECT_FALSE(SurfaceIsVolatile(surface));
  SurfaceSetVolatile(surface, 12);
  EXPECT_TRUE(SurfaceIsVolatileNonEmpty(surface));
  EXPECT_TRUE(SurfaceSetNonVolatile(surface));
  SurfaceSetVolatileEmpty(surface);
  EXPECT_TRUE(SurfaceIsVolatileEmpty(surface));
  // False tells the caller that the pixels are gone and must be drawn again.
  EXPECT_FALSE(SurfaceSetNonVolatile(surface));
  EXPECT_FALSE(SurfaceSetNonVolatile(nullptr));
  // With this setting, making a surface volatile destroys its content at once. The next call
  // reports the loss, and 0xBF is found in place of pixels.
  const SettingOverride trash("VL_TRASH_SURFACES_ON_SETVOLATILE", "1");
  SurfaceSetVolatile(surface, 0);
  EXPECT_FALSE(SurfaceSetNonVolatile(surface));
  EXPECT_EQ(*static_cast<uint8_t*>(PlexaGetBaseAddress(surface)), 0xBF);
}
