/*
 * Checks that a two-plane pixel buffer passes an attachment on to its surface under the surface's
 * own key, and that creation fails for a zero height, an unknown format or no surface.
 */
#include <gtest/gtest.h>

#include "Basework/Basework.h"
#include "Dequel/PixelBuffer.h"

TEST(PixelBuffer, SharesPixelsAndTagsWithItsSurface) {
  const auto buffer = DQPixelBufferCreate(5, 3, '420f');
  ASSERT_TRUE(buffer);
  EXPECT_EQ(PlexaGetPlaneCount(buffer->plexa()), 2u);
  buffer->setAttachment(kDQImageBufferYCbCrMatrixKey, kDQImageBufferYCbCrMatrix_ITU_R_601_4);
  EXPECT_EQ(PlexaCopyValue(buffer->plexa(), kPlexaYCbCrMatrix)->description(), "ITU_R_601_4");
  EXPECT_FALSE(DQPixelBufferCreate(5, 0, '420f'));
  EXPECT_FALSE(DQPixelBufferCreate(5, 3, 'none'));
  EXPECT_FALSE(DQPixelBufferCreateWithPlexa(nullptr));
}
