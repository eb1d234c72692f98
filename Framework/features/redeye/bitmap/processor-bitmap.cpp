#include "redeye/bitmap/processor-bitmap.h"

#include <cstring>

#include "filters/processor-pixels.h"
#include "redeye/bitmap/rounding.h"

namespace VL::RedEye {
namespace {

// Returns the pixel where a row of `part` begins, in a bitmap that covers `whole`. Row 0 is the bottom row of `part`.
auto* startOfRow(auto& bitmap, const LXRect& whole, const LXRect& part, size_t y) {
  return bitmap.row(int32_t(LXRectGetMaxY(whole) - 1 - part.y) - int32_t(y)) +
         size_t(part.x - whole.x) * bitmap.pixelBytes();
}

}  // namespace

Bitmap bitmapOfInput(VLImageProcessorInput& input, const LXRect& rect) {
  Bitmap bitmap = initBitmap(truncateToInt(rect.width), truncateToInt(rect.height), int32_t(pixelBytes(input)));
  const LXRect shared = LXRectIntersection(rect, input.region());
  const PixelsInMemory pixels(input, shared);
  for (size_t y = 0; bitmap && y < pixels.height(); y++)
    std::memcpy(startOfRow(bitmap, rect, shared, y), pixels.row<uint8_t>(y), pixels.width() * bitmap.pixelBytes());
  return bitmap;
}

void swapRedAndBlue(Bitmap& bitmap) {
  for (int32_t y = 0; y < bitmap.height; y++)
    for (int32_t x = 0; x < bitmap.width; x++) std::swap(bitmap.pixel(x, y)[0], bitmap.pixel(x, y)[2]);
}

void clearOutput(VLImageProcessorOutput& output) {
  const PixelsInMemory pixels(output);
  for (size_t y = 0; y < pixels.height(); y++)
    std::memset(pixels.row<uint8_t>(y), 0, pixels.width() * pixelBytes(output));
}

void writeToOutput(const Bitmap& bitmap, const LXRect& rect, VLImageProcessorOutput& output) {
  const LXRect &region = output.region(), shared = LXRectIntersection(rect, region);
  const PixelsInMemory pixels(output);
  if (!bitmap || !pixels || LXRectIsEmpty(shared)) return;
  for (size_t y = 0; y < size_t(shared.height); y++)
    std::memcpy(
        pixels.row<uint8_t>(size_t(shared.y - region.y) + y) + size_t(shared.x - region.x) * bitmap.pixelBytes(),
        startOfRow(bitmap, rect, shared, y), size_t(shared.width) * bitmap.pixelBytes());
}

}  // namespace VL::RedEye
