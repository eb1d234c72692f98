/*
 * Turns RGBA pixels into a luma plane and a half-size chroma plane and back, and derives one-byte
 * channels from them. Colours are read back through chromaAt(), so the derived channels and the
 * converted picture see the same interpolated chroma. A round trip needn't return the exact
 * pixels, because four of them share one averaged pair.
 */
#include "redeye/point-engine/planes.h"

#include <array>

namespace VL::RedEye::PointEngine {
namespace {

template <class F>
Bitmap planeOfColors(const Planes& planes, F value) {
  Bitmap plane = initBitmap(planes.luma.width, planes.luma.height);
  for (int32_t y = 0; y < plane.height; y++)
    for (int32_t x = 0; x < plane.width; x++) plane.at(x, y) = clampToByte(value(planes.colorAt(x, y)));
  return plane;
}

// The chroma pair next to that of a pixel, on the side where the pixel lies.
int32_t neighbourPair(int32_t position, int32_t pairs) {
  // Position 5 belongs to pair 2 and gets 3, while position 4 gets 1. At the border the clamp
  // returns the pixel's own pair.
  return std::clamp(position / 2 + (position % 2 ? 1 : -1), 0, pairs - 1);
}

}  // namespace

Chroma Planes::chromaAt(int32_t x, int32_t y) const {
  const int32_t otherX = neighbourPair(x, chroma.width), otherY = neighbourPair(y, chroma.height);
  const uint8_t *own = chroma.pixel(x / 2, y / 2), *across = chroma.pixel(otherX, y / 2);
  const uint8_t *along = chroma.pixel(x / 2, otherY), *diagonal = chroma.pixel(otherX, otherY);
  // The weights add up to 16, and the 8 rounds. With 100 in the own and along pairs and 116 in the
  // other two, the result is 104.
  const auto mixed = [&](int s) { return (9 * own[s] + 3 * across[s] + 3 * along[s] + diagonal[s] + 8) >> 4; };
  return {mixed(0), mixed(1)};
}

Planes ConvertREDEYEFORMATtoYCbCr(const Bitmap& pixels) {
  Planes planes{initBitmap(pixels.width, pixels.height), initBitmap(pixels.width / 2, pixels.height / 2, 2)};
  // The loops go by blocks of four pixels, so both sides must be even for all of the luma to be
  // written.
  for (int32_t row = 0; row < planes.chroma.height; row++)
    for (int32_t column = 0; column < planes.chroma.width; column++) {
      Color sum{};
      for (const int32_t y : {2 * row, 2 * row + 1})
        for (const int32_t x : {2 * column, 2 * column + 1}) {
          const uint8_t* p = pixels.pixel(x, y);
          planes.luma.at(x, y) = uint8_t(Color{p[0], p[1], p[2]}.luma());
          sum = {sum.r + p[0], sum.g + p[1], sum.b + p[2]};
        }
      const int32_t r = (sum.r + 2) >> 2, g = (sum.g + 2) >> 2, b = (sum.b + 2) >> 2;
      uint8_t* pair = planes.chroma.pixel(column, row);
      // The factors of each sum add up to 0, so grey gives exactly 128. Pure red would reach 256
      // in Cr, hence the clamp.
      pair[0] = clampToByte(((-2765 * r - 5427 * g + 8192 * b + 8192) >> 14) + 128);
      pair[1] = clampToByte(((8192 * r - 6860 * g - 1332 * b + 8192) >> 14) + 128);
    }
  return planes;
}

Bitmap ConvertYCbCrtoREDEYEFORMAT(const Planes& planes) {
  Bitmap pixels = initBitmap(planes.luma.width, planes.luma.height, 4);
  for (int32_t y = 0; y < pixels.height; y++)
    for (int32_t x = 0; x < pixels.width; x++) {
      const Color c = planes.colorAt(x, y);
      std::ranges::copy(std::array{uint8_t(c.r), uint8_t(c.g), uint8_t(c.b), uint8_t{255}}, pixels.pixel(x, y));
    }
  return pixels;
}

Bitmap computeChannel(const Planes& planes, Channel channel) {
  if (channel == kLuma) return copyOfBitmap(planes.luma);
  if (channel == kRed) return planeOfColors(planes, [](Color c) { return c.r; });
  return planeOfColors(planes, [](Color c) { return c.r - ((c.g + c.b + 1) >> 1); });
}

Bitmap computeStrictRedness(const Planes& planes) {
  // Red 200 with green 100 leaves 200 - (78 + 100) = 22. Negative results become 0.
  return planeOfColors(planes, [](Color c) { return c.r - (((c.r * c.g + 128) >> 8) + c.g); });
}

BitmapRect changedRectangle(const Planes& a, const Planes& b) {
  const BitmapRect luma = evenBitmapRect(bitmapToBitmapDifferenceBitmapRect(a.luma, b.luma));
  const BitmapRect chroma = twiceBitmapRect(bitmapToBitmapDifferenceBitmapRect(a.chroma, b.chroma));
  // The chroma's box was doubled to luma coordinates, so the two can be joined.
  return luma.empty() ? chroma : chroma.empty() ? luma : unionBitmapRects(luma, chroma);
}

}  // namespace VL::RedEye::PointEngine
