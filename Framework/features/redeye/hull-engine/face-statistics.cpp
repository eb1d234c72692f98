/*
 * Takes brightness, redness and the shares of dark and clipped pixels from one walk over a face,
 * then has the green samples walked again for sharpness. The second walk fills two histograms, of
 * the samples and of their Laplacians. The variance and the contrast that scales it come from
 * these alone.
 */
#include "redeye/hull-engine/face-statistics.h"

#include <array>
#include <ranges>

#include "redeye/bitmap/spot-color.h"

namespace VL::RedEye::HullEngine {
namespace {

// How many bins it takes until their sum reaches the share; all of them when it never does.
int32_t binsHolding(int64_t share, auto&& bins) {
  int32_t taken = 0;
  for (const int64_t count : bins) {
    if (share <= 0) break;
    share -= count;
    taken++;
  }
  return taken;
}

}  // namespace

FocusStats focusStatsWithBitmap(const Bitmap& bitmap, int32_t sample, const BitmapRect& centres) {
  std::array<int64_t, 256> values{};
  std::array<int64_t, 512> laplacians{};
  const auto at = [&](int32_t x, int32_t y) -> int32_t { return bitmap.pixel(x, y)[sample]; };
  for (int32_t y = centres.minrow; y < centres.maxrow; y++)
    for (int32_t x = centres.mincol; x < centres.maxcol; x++) {
      const int32_t c = at(x, y), left = at(x - 1, y), right = at(x + 1, y), up = at(x, y - 1), down = at(x, y + 1);
      values[size_t(c)]++;
      // A pixel counts only if it and its four neighbours are at most 240. The rounded mean of the
      // neighbours minus the centre then lies within -240 to 240, so adding 256 gives bins 16 to
      // 496.
      if (std::max({c, left, right, up, down}) <= 240)
        laplacians[size_t(((left + right + up + down + 2) >> 2) - c + 256)]++;
    }

  FocusStats stats;
  double count = 0, sum = 0, squares = 0;
  for (size_t bin = 0; bin < laplacians.size(); bin++) {
    const double n = double(laplacians[bin]), laplacian = double(bin) - 256;
    stats.nNonZero += n > 0;
    count += n;
    sum += n * laplacian;
    squares += n * laplacian * laplacian;
  }

  const int64_t twentieth = int64_t(bitmap.width - 3) * (bitmap.height - 3) / 20;
  // binsHolding() returns a count, not an index: if the three darkest bins reach the share, low is
  // bin 2; if the three brightest do, high is 256 - 3 = 253.
  const int32_t low = binsHolding(twentieth, values) - 1,
                high = 256 - binsHolding(twentieth, values | std::views::reverse);
  // Without contrast high equals low, and the variance stays 0 instead of being divided by 0.
  if (count > 0 && high > low) stats.variance = (squares - sum * sum / count) / count * 255 / (high - low);
  return stats;
}

FaceStatistics gatherFaceStatistics(const Bitmap& face) {
  double lumaSum = 0, least = 255, most = 0, skinSum = 0;
  int64_t skin = 0, dark = 0, clipped = 0;
  for (int32_t y = 0; y < face.height; y++)
    for (int32_t x = 0; x < face.width; x++) {
      const uint8_t* p = face.pixel(x, y);
      const auto [low, high] = std::minmax({p[0], p[1], p[2]});
      // For R 200, G 120 and B 100, redChroma is 100 × 200 / 65025, about 0.31.
      const double luma = lumaOf(p[2], p[1], p[0]), redChroma = (high - low) * p[2] / (255.0 * 255);
      lumaSum += luma;
      least = std::min(least, luma);
      most = std::max(most, luma);
      if (redChroma > 0.05) {
        skinSum += redChroma;
        skin++;
      }
      dark += high < 141;
      clipped += high > 250;
    }
  const double pixels = double(face.width) * face.height;
  return {.skinval = skin ? float(skinSum / double(skin)) : 0,
          .avgLuminance = float(lumaSum / pixels),
          .minLuminance = float(least),
          .maxLuminance = float(most),
          .darkPercent = float(100 * double(dark) / pixels),
          .clipPercent = float(100 * double(clipped) / pixels),
          .focus = focusStatsWithBitmap(face, 1, insetBitmapRect(face.bounds(), 1, 1))};
}

}  // namespace VL::RedEye::HullEngine
