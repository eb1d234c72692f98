/*
 * Blends covered pixels towards grey, one 2 x 2 block at a time because the four pixels share one
 * chroma pair. It reads the original planes and writes to a copy.
 */
#include "redeye/point-engine/red-cancel.h"

namespace VL::RedEye::PointEngine {
namespace {

// Multiplying by 257 stretches an alpha of 255 to 65535, so full coverage reaches the target after
// rounding: from 200 to 40 the change comes to -160.
int32_t mixed(int32_t from, int32_t to, int32_t alpha) { return from + (((to - from) * alpha * 257 + 32768) >> 16); }

}  // namespace

Planes redEyeCancellation(const Planes& planes, const Bitmap& alpha, const TransferTable& table) {
  Planes mended = planes.copy();
  for (int32_t row = 0; row < mended.chroma.height; row++)
    for (int32_t column = 0; column < mended.chroma.width; column++) {
      if (coverageOfBlock(alpha, column, row) == 0) continue;
      Chroma sum{};
      for (const int32_t y : {2 * row, 2 * row + 1})
        for (const int32_t x : {2 * column, 2 * column + 1}) {
          const int32_t a = alpha.at(x, y), luma = planes.luma.at(x, y);
          const Chroma c = planes.chromaAt(x, y);
          mended.luma.at(x, y) = clampToByte(mixed(luma, table[colorOf(luma, c).shade()], a));
          sum = {sum.cb + mixed(c.cb, 128, a), sum.cr + mixed(c.cr, 128, a)};
        }
      uint8_t* pair = mended.chroma.pixel(column, row);
      // Adding 2 rounds the mean of the four.
      pair[0] = uint8_t((sum.cb + 2) >> 2);
      pair[1] = uint8_t((sum.cr + 2) >> 2);
    }
  return mended;
}

}  // namespace VL::RedEye::PointEngine
