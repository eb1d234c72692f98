/*
 * Checks how a pixel format code and a size turn into the planes, strides and total size of a
 * surface. Each computed layout is also used to create a surface, and the planes are read back
 * from there, so calculation and creation must agree. Further checks cover codes without a layout,
 * impossible sizes, and compressed codes that stand for an uncompressed layout.
 */
#include "Plexa/Layout.h"

#include <gtest/gtest.h>

#include "support/log-capture.h"

TEST(PlexaLayout, PlacesRowsAndPlanes) {
  struct Plane {
    uint64_t width, height, bytesPerRow, offset;
    uint32_t bytesPerElement, elementWidth;
  };
  // Alignment 0 gives rows of 32 bytes here. Halved chroma sizes round up, so 3 becomes 2, and a
  // plane starts where the one before it ends: 3 * 32 = 96. The last number is the total size
  // divided by the height, rounded down: 160 / 3 = 53. With 'p420', three pixels share 4 bytes, so
  // 7 need 9.33, aligned to 12.
  const struct {
    uint32_t code;
    uint64_t width, height, alignment;
    std::vector<Plane> planes;
    uint64_t allocSize, bytesPerRow;
  } cases[] = {
      {'420v', 3, 3, 0, {{3, 3, 32, 0, 1, 1}, {2, 2, 32, 96, 2, 1}}, 160, 53},
      {'422f', 3, 3, 4, {{3, 3, 4, 0, 1, 1}, {2, 3, 4, 12, 2, 1}}, 24, 8},
      {'x444', 5, 2, 16, {{5, 2, 16, 0, 2, 1}, {5, 2, 32, 32, 4, 1}}, 96, 48},
      {'p420', 7, 4, 4, {{7, 4, 12, 0, 4, 3}, {4, 2, 12, 48, 8, 3}}, 72, 18},
      // The layouts that ffmpeg uses.
      {'420v', 5, 3, 5, {{5, 3, 5, 0, 1, 1}, {3, 2, 6, 15, 2, 1}}, 27, 9},
      {'x420', 5, 3, 10, {{5, 3, 10, 0, 2, 1}, {3, 2, 12, 30, 4, 1}}, 54, 18},
      {'444v', 5, 3, 5, {{5, 3, 5, 0, 1, 1}, {5, 3, 10, 15, 2, 1}}, 45, 15},
      {'rg3h', 3, 2, 8, {{3, 2, 8, 0, 2, 1}, {3, 2, 8, 16, 2, 1}, {3, 2, 8, 32, 2, 1}}, 48, 24},
      {'2vuy', 5, 2, 0, {{5, 2, 32, 0, 4, 2}}, 64, 32},
      {'RGhA', 5, 2, 64, {{5, 2, 64, 0, 8, 1}}, 128, 64},
      {24, 5, 2, 1, {{5, 2, 15, 0, 3, 1}}, 30, 15},
      {32, 5, 2, 1, {{5, 2, 20, 0, 4, 1}}, 40, 20},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(c.code);
    const auto layout = PlexaLayout(c.width, c.height, c.alignment, c.code);
    ASSERT_TRUE(layout);
    EXPECT_EQ(layout->allocSize, c.allocSize);
    EXPECT_EQ(layout->bytesPerRow, c.bytesPerRow);
    const auto surface = PlexaCreate(*layout);
    ASSERT_TRUE(surface);
    // A surface with a single plane may report a count of 0, yet plane 0 can still be read.
    EXPECT_EQ(std::max<size_t>(PlexaGetPlaneCount(surface), 1), c.planes.size());
    for (size_t i = 0; i < c.planes.size(); i++) {
      const PlexaPlane& got = PlexaGetPlane(surface, i);
      const Plane& p = c.planes[i];
      EXPECT_EQ(got.width, p.width);
      EXPECT_EQ(got.height, p.height);
      EXPECT_EQ(got.bytesPerRow, p.bytesPerRow);
      EXPECT_EQ(got.offset, p.offset);
      EXPECT_EQ(got.size, p.bytesPerRow * p.height);
      EXPECT_EQ(got.bytesPerElement, p.bytesPerElement);
      EXPECT_EQ(got.elementWidth, p.elementWidth);
    }
  }
  for (const uint32_t code : {0, 'LA88', 'none', '&BGA', '&8f0'}) EXPECT_FALSE(PlexaLayout(4, 4, 0, code)) << code;
  // Capturing starts after the loop above, so the name found in the log comes from this call.
  const LogCapture log;
  EXPECT_FALSE(PlexaLayout(4, 4, 0, 'I420'));
  EXPECT_TRUE(log.has("'I420'")) << log.text();
  EXPECT_FALSE(PlexaLayout(0, 4, 0, 'BGRA'));
  // The stride times this height doesn't fit in 64 bits.
  EXPECT_FALSE(PlexaLayout(4, UINT64_MAX, 0, 'BGRA'));
}

TEST(PlexaLayout, CompressedCodesNameALayout) {
  // A compressed code without a known counterpart gives 0, and an uncompressed one gives itself.
  for (const auto& [code, layout] : {std::pair<uint32_t, uint32_t>{'&BGA', 'BGRA'},
                                     {'|xv2', 'p422'},
                                     {'-L16', 'L016'},
                                     {'/8v0', '420v'},
                                     {'&BGR', 0},
                                     {'BGRA', 'BGRA'}})
    EXPECT_EQ(equivalent_uncompressed_format(code), layout);
  EXPECT_TRUE(is_biplanar('&8v0'));
  EXPECT_EQ(format_for_plane('&8v0', 0), 0u);
  EXPECT_EQ(format_for_plane('tv22', 5), static_cast<uint32_t>('2C12'));
}
