/*
 * Builds the plane of a pupil's alpha in one of two ways. With a traced outline, each pixel is
 * placed relative to a rim interpolated between the outline's points; with only a mask, the pixels
 * along its border are shaded by the channel's gradient, and the result is smoothed. Feathering
 * then works on such a plane in place, and measures it first, so that the returned size is that of
 * the pupil before widening.
 */
#include "redeye/point-engine/alpha.h"

#include <numeric>

#include "redeye/bitmap/lookup.h"

namespace VL::RedEye::PointEngine {
namespace {

// Binomial filter: 3 × 3 pixels, weighted 1, 2, 1 each way.
int32_t smoothedAt(const Bitmap& plane, int32_t x, int32_t y) {
  const auto inRow = [&](int32_t row) { return plane.at(x - 1, row) + 2 * plane.at(x, row) + plane.at(x + 1, row); };
  // The weights add up to 16, so the 8 rounds the shift to the nearest value. Callers keep x and y
  // off the plane's outermost pixels, because this reads one pixel beyond them each way.
  return (inRow(y - 1) + 2 * inRow(y) + inRow(y + 1) + 8) >> 4;
}

vec2 sobelAt(const Bitmap& plane, int32_t x, int32_t y) {
  const auto side = [&](int32_t dx, int32_t dy) {
    // For (1, 0) this sums the column to the right, for (0, 1) the row below, with the middle
    // pixel counted twice.
    return plane.at(x + dx - dy, y + dy - dx) + 2 * plane.at(x + dx, y + dy) + plane.at(x + dx + dy, y + dy + dx);
  };
  return {float(side(1, 0) - side(-1, 0)), float(side(0, 1) - side(0, -1))};
}

// Around each pixel of the mask's border, the alpha runs from the channel's value a little outside to that inside.
void shadeBorder(const Bitmap& channel, const Bitmask& mask, Bitmap& alpha) {
  const BitmapRect interior = insetBitmapRect(channel.bounds(), 1, 1);
  Bitmask shaded(mask.width(), mask.height());
  mask.forEachSetBit(interior, [&](int32_t x, int32_t y) {
    if (setNeighbours(mask, x, y) == 4) return;
    const vec2 gradient = sobelAt(channel, x, y);
    if (gradient == vec2{0, 0}) return;
    const auto valueUphill = [&](float distance) {
      const IPoint offset = nearestPixel(gradient / std::sqrt(dot(gradient, gradient)) * distance);
      return smoothedAt(channel, std::clamp(x + offset.x, 1, interior.maxcol - 1),
                        std::clamp(y + offset.y, 1, interior.maxrow - 1));
    };
    // Uphill counts as inside, so this expects a pupil that is brighter than its surroundings in
    // the channel.
    const int32_t inside = valueUphill(2), outside = valueUphill(-3);
    if (inside == outside) return;
    // The slope is in 64ths. With 200 inside and 100 outside it is 163, and a channel value of 150
    // becomes an alpha of 127.
    const int32_t slope = 255 * 64 / (inside - outside);
    for (int32_t row = y - 1; row <= y + 1; row++)
      for (int32_t column = x - 1; column <= x + 1; column++) {
        const uint8_t value = clampToByte(((channel.at(column, row) - outside) * slope + 32) >> 6);
        const bool blends = shaded.at(column, row) && (column != x || row != y);
        // A border pixel's own value replaces what its neighbours left there. Other pixels that
        // were shaded before take the mean of the old and new values, so the result depends on the
        // order of the scan.
        alpha.at(column, row) = blends ? uint8_t((alpha.at(column, row) + value + 1) >> 1) : value;
        shaded.set(column, row);
      }
  });
}

// Returns one half of the kernel, from the centre outward, in 65536ths. The last tap takes the whole tail.
std::vector<int32_t> gaussianTaps(double sigma) {
  const auto beyond = [&](double distance) { return std::erfc(distance / (sigma * std::numbers::sqrt2)) / 2; };
  const auto tap = [&](int32_t k) { return beyond(k - 0.5) - beyond(k + 0.5); };
  // Lengthens the kernel until the tail weighs less than three quarters of the tap before it. A
  // sigma of 1 ends at tap 2, a sigma of 2 at tap 4.
  int32_t last = 2;
  while (0.75 * tap(last - 1) <= beyond(last - 0.5)) last++;
  std::vector<int32_t> taps;
  for (int32_t k = 0; k <= last; k++)
    taps.push_back(int32_t(std::lround(65536 * (k < last ? tap(k) : beyond(k - 0.5)))));
  return taps;
}

Bitmap blurredAlong(const Bitmap& plane, const std::vector<int32_t>& taps, IPoint step) {
  Bitmap blurred = initBitmap(plane.width, plane.height);
  const auto reach = int32_t(taps.size()) - 1;
  for (int32_t y = 0; y < blurred.height; y++)
    for (int32_t x = 0; x < blurred.width; x++) {
      // Starts at half of 65536, so that the shift rounds. Positions beyond the plane repeat its
      // edge pixels, which keeps the edges from darkening.
      int32_t sum = 32768;
      for (int32_t k = -reach; k <= reach; k++)
        sum += taps[size_t(std::abs(k))] * plane.at(std::clamp(x + k * step.x, 0, plane.width - 1),
                                                    std::clamp(y + k * step.y, 0, plane.height - 1));
      blurred.at(x, y) = clampToByte(sum >> 16);
    }
  return blurred;
}

PupilSize measureAlpha(const Bitmap& alpha) {
  const Bitmask covered = computeThresholdedBitmask(alpha, 0);
  const BitmapRect r = bitmaskBoundingBitmapRect(covered);
  if (r.empty()) return {};
  double sum = 0;
  covered.forEachSetBit(r, [&](int32_t x, int32_t y) { sum += alpha.at(x, y); });
  // The first size counts partly covered pixels by their share; the second is the area of the
  // ellipse that fills the bounding rectangle, 79 for 10 × 10 pixels.
  return {roundToInt(sum / 255), roundToInt(std::numbers::pi / 4 * r.width() * r.height())};
}

}  // namespace

Bitmap computePupilAlphaMap(const Bitmap& channel, const Outline& outline) {
  const auto count = int32_t(outline.radii.size());
  const float meanRadius = std::accumulate(outline.radii.begin(), outline.radii.end(), 0.f) / float(count);
  // The band in which the alpha varies shrinks with small pupils: a mean radius of 4 gives 2
  // pixels inward and 4 outward.
  const float inward = std::min(3.f, meanRadius / 2), outward = std::min(4.f, meanRadius);

  struct Rim {
    float radius, inside, outside;
  };
  std::vector<Rim> rim;
  BitmapRect around{INT32_MAX, 0, INT32_MAX, 0};
  for (int32_t i = 0; i < count; i++) {
    const float radius = outline.radii[size_t(i)];
    const auto pointAt = [&](float distance) { return outline.center + direction(i, count) * distance; };
    const vec2 in = pointAt(radius - inward), out = pointAt(radius + outward);
    rim.push_back({radius, float(bilinearLookup(channel, in.x, in.y)), float(bilinearLookup(channel, out.x, out.y))});
    const vec2 low = pointAt(radius) - outward, high = pointAt(radius) + outward + 1;
    around = unionBitmapRects(around, makeBitmapRect(truncateToInt(low.x), truncateToInt(low.y), truncateToInt(high.x),
                                                     truncateToInt(high.y)));
  }
  around = intersectBitmapRects(around, makeBitmapRect(0, 0, channel.width - 1, channel.height - 1));

  Bitmap alpha = initBitmap(channel.width, channel.height);
  for (int32_t y = around.minrow; y < around.maxrow; y++)
    for (int32_t x = around.mincol; x < around.maxcol; x++) {
      const vec2 offset = toVector(IPoint{x, y}) - outline.center;
      const float turn = std::atan2(offset.y, offset.x) * float(count / (2 * std::numbers::pi));
      const int32_t before = truncateToInt(std::floor(turn));
      // atan2() gives negative turns for half of the circle; adding the count keeps the index
      // valid, and the remainder joins the last point to the first. With 32 points, a turn of -8
      // uses points 24 and 25.
      const Rim &a = rim[size_t((before + count) % count)], &b = rim[size_t((before + count + 1) % count)];
      const auto between = [&](float Rim::* m) { return a.*m + (b.*m - a.*m) * (turn - float(before)); };
      const float beyondRim = std::sqrt(dot(offset, offset)) - between(&Rim::radius);
      const float inside = between(&Rim::inside), outside = between(&Rim::outside);
      if (beyondRim > outward) continue;
      // In the band the alpha is doubled, so it is full halfway up: with 100 outside and 200
      // inside, a channel value of 125 gives 128, and 150 gives 255. Where the channel doesn't
      // fall outward, there is no such scale, and the alpha is 128.
      if (beyondRim < -inward)
        alpha.at(x, y) = 255;
      else if (outside >= inside)
        alpha.at(x, y) = 128;
      else
        alpha.at(x, y) =
            clampToByte(2 * clampToByte(roundToInt(255 * (channel.at(x, y) - outside) / (inside - outside))));
    }
  return alpha;
}

Bitmap extractAlpha(const Bitmap& channel, const Bitmask& mask) {
  Bitmap rough = initBitmap(channel.width, channel.height);
  mask.forEachSetBit(rough.bounds(), [&](int32_t x, int32_t y) { rough.at(x, y) = 255; });
  shadeBorder(channel, mask, rough);

  // Smooths the alpha, and then raises its contrast by a quarter, because smoothing has lowered it.
  Bitmap alpha = copyOfBitmap(rough);
  // Reads the rough plane, so that smoothed pixels don't feed into the next ones. The factor is
  // 5100 / 4096 around the middle: 128 stays, 200 becomes 218.
  for (int32_t y = 1; y < alpha.height - 1; y++)
    for (int32_t x = 1; x < alpha.width - 1; x++)
      alpha.at(x, y) = clampToByte(((5100 * smoothedAt(rough, x, y) - 650752) >> 12) + 128);
  return alpha;
}

PupilSize featheredOutsize(Bitmap& alpha) {
  const PupilSize size = measureAlpha(alpha);
  // Returns before a radius of zero could give a sigma of zero, by which gaussianTaps() divides.
  if (size.npixels == 0) return size;
  const std::vector<int32_t> taps = gaussianTaps(std::min(2.f, radiusOfDisc(size.npixels) / 4));
  alpha = blurredAlong(blurredAlong(alpha, taps, {1, 0}), taps, {0, 1});
  // At a straight rim the blur leaves about half of the alpha. Doubling makes that full again, so
  // the fading lies outside the old rim.
  for (int32_t y = 0; y < alpha.height; y++)
    for (int32_t x = 0; x < alpha.width; x++) alpha.at(x, y) = clampToByte(2 * alpha.at(x, y));
  return size;
}

}  // namespace VL::RedEye::PointEngine
