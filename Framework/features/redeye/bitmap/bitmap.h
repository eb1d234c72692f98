// Pixels in memory, top row first: what both red-eye engines analyse and repair.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>

#include "redeye/bitmap/bitmap-rect.h"

namespace VL::RedEye {

// Owns its pixels, or is a view of other memory, which must outlive it. Bitmaps can only be moved; `copyOfBitmap`
// copies them. An empty bitmap is false.
struct Bitmap {
  uint8_t* baseAddress = nullptr;
  int32_t width = 0, height = 0;
  size_t rowBytes = 0;
  int32_t samplesPerPixel = 1, bytesPerSample = 1;
  std::unique_ptr<uint8_t[]> storage;  // empty in a view

  explicit operator bool() const { return baseAddress; }
  BitmapRect bounds() const { return makeBitmapRect(0, 0, width, height); }
  size_t pixelBytes() const { return size_t(samplesPerPixel) * size_t(bytesPerSample); }

  // The functions below don't check their coordinates.
  template <class Sample = uint8_t>
  Sample* row(int32_t y) {
    return reinterpret_cast<Sample*>(baseAddress + size_t(y) * rowBytes);
  }
  template <class Sample = uint8_t>
  const Sample* row(int32_t y) const {
    return const_cast<Bitmap*>(this)->row<Sample>(y);
  }
  template <class Sample = uint8_t>
  Sample* pixel(int32_t x, int32_t y) {
    return row<Sample>(y) + size_t(x) * size_t(samplesPerPixel);
  }
  template <class Sample = uint8_t>
  const Sample* pixel(int32_t x, int32_t y) const {
    return const_cast<Bitmap*>(this)->pixel<Sample>(x, y);
  }
  uint8_t& at(int32_t x, int32_t y) { return *pixel(x, y); }  // the first sample
  uint8_t at(int32_t x, int32_t y) const { return *pixel(x, y); }
};

// Calls visit(x, y), row by row.
void forEachPixel(const Bitmap& bitmap, auto&& visit) {
  for (int32_t y = 0; y < bitmap.height; y++)
    for (int32_t x = 0; x < bitmap.width; x++) visit(x, y);
}

// Allocates a bitmap of zeros, with rows padded to 16 bytes. Empty if the size is 0 or too large for the memory.
Bitmap initBitmap(int32_t width, int32_t height, int32_t samplesPerPixel = 1, int32_t bytesPerSample = 1);
// Makes a view of existing memory. Empty if the address is null, the size is 0, or the rows are shorter than their
// pixels.
Bitmap constructBitmap(void* baseAddress, int32_t width, int32_t height, int32_t samplesPerPixel,
                       int32_t bytesPerSample, size_t rowBytes);
// Makes a view of a part of the bitmap. Empty if the rectangle is empty or not wholly inside.
Bitmap constructSliceBitmap(Bitmap&, const BitmapRect&);
const Bitmap constructSliceBitmap(const Bitmap&, const BitmapRect&);

Bitmap copyOfBitmap(const Bitmap&);
Bitmap copyOfBitmap(const Bitmap&, const BitmapRect&);  // empty if the rectangle is empty or not wholly inside

// Copy between a rectangle of one bitmap and the top left corner of the other; the two may share their memory. They
// return false and copy nothing if the pixel formats differ or the rectangle doesn't fit.
bool copySliceOfBitmapToBitmap(const Bitmap& source, Bitmap& destination, const BitmapRect&);
bool copyBitmapToSliceOfBitmap(const Bitmap& source, Bitmap& destination, const BitmapRect&);

// Returns the bounding box of all pixels in which two bitmaps of the same format differ; all zero if there are none.
BitmapRect bitmapToBitmapDifferenceBitmapRect(const Bitmap&, const Bitmap&);
// Returns the part of the rectangle that lies within the bitmap, with an even width and height.
BitmapRect clipBitmapRectToBitmapBounds(const BitmapRect&, const Bitmap&);

// Dilates a plane of bytes: each pixel becomes the maximum of the n × n around it. An even n reaches one further up and
// to the left. A plane that is narrower or lower than n stays as it is.
void applyMaxFilter8(Bitmap&, int32_t n);

}  // namespace VL::RedEye
