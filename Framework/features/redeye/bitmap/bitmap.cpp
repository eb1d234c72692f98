/*
 * Allocates pixel memory, makes views of it, and copies, compares and dilates pixels. The copies
 * all work on slices: constructSliceBitmap answers a rectangle that doesn't fit with an empty
 * bitmap, and copyPixels turns an empty bitmap into false. A new check on rectangles therefore
 * belongs in the slice, not in each caller.
 */
#include "redeye/bitmap/bitmap.h"

#include <cstring>
#include <functional>
#include <new>
#include <vector>

#include "redeye/bitmap/complaint.h"

namespace VL::RedEye {
namespace {

constexpr size_t kMaxBitmapBytes = INT32_MAX;

bool haveSamePixels(const char* caller, const Bitmap& a, const Bitmap& b) {
  if (a.samplesPerPixel == b.samplesPerPixel && a.bytesPerSample == b.bytesPerSample) return true;
  complain("%s: bytes per sample or samples per pixel differs!", caller);
  return false;
}

// Both must have the same size.
bool copyPixels(const Bitmap& from, Bitmap&& to) {
  if (!from || !to) return false;
  const bool upward = std::less<>()(from.baseAddress, to.baseAddress);  // rows are read before they are overwritten
  for (int32_t i = 0; i < from.height; i++) {
    // If the target lies higher in memory, the last row goes first: moving rows 0 and 1 to rows 1
    // and 2 must read row 1 before row 0 lands on it.
    const int32_t y = upward ? from.height - 1 - i : i;
    std::memmove(to.row(y), from.row(y), size_t(from.width) * from.pixelBytes());
  }
  return true;
}

// Replaces each of `count` bytes by the maximum of n bytes: itself and those that follow it, `stride` apart. The window
// doubles with every pass.
void takeMaximaAhead(uint8_t* bytes, size_t count, size_t stride, size_t n) {
  for (size_t window = 1; window < n;) {
    // For n = 5 the window grows 1, 2, 4, 5. The last step overlaps what is already covered, which
    // doesn't alter a maximum.
    const size_t growth = std::min(window, n - window), ahead = growth * stride;
    // Going upwards, the byte ahead still holds the result of the previous pass. Where it would
    // lie past the end, the window already reaches the end, because growth never exceeds it.
    for (size_t i = 0; i + ahead < count; i++) bytes[i] = std::max(bytes[i], bytes[i + ahead]);
    window += growth;
  }
}

}  // namespace

Bitmap initBitmap(int32_t width, int32_t height, int32_t samplesPerPixel, int32_t bytesPerSample) {
  if (width <= 0 || height <= 0) return {};
  const size_t rowBytes = (size_t(width) * size_t(samplesPerPixel) * size_t(bytesPerSample) + 15) / 16 * 16;
  // Dividing the limit avoids a product that could overflow.
  if (rowBytes > kMaxBitmapBytes / size_t(height)) return {};
  // The trailing parentheses zero the memory. A failed allocation gives null, which
  // constructBitmap turns into an empty bitmap.
  std::unique_ptr<uint8_t[]> storage(new (std::nothrow) uint8_t[rowBytes * size_t(height)]());
  Bitmap bitmap = constructBitmap(storage.get(), width, height, samplesPerPixel, bytesPerSample, rowBytes);
  bitmap.storage = std::move(storage);
  return bitmap;
}

Bitmap constructBitmap(void* baseAddress, int32_t width, int32_t height, int32_t samplesPerPixel,
                       int32_t bytesPerSample, size_t rowBytes) {
  Bitmap view{static_cast<uint8_t*>(baseAddress), width, height, rowBytes, samplesPerPixel, bytesPerSample};
  if (!baseAddress || width <= 0 || height <= 0 || rowBytes < size_t(width) * view.pixelBytes()) return {};
  return view;
}

const Bitmap constructSliceBitmap(const Bitmap& source, const BitmapRect& r) {
  return constructSliceBitmap(const_cast<Bitmap&>(source), r);
}

Bitmap constructSliceBitmap(Bitmap& source, const BitmapRect& r) {
  if (r.empty() || !source.bounds().contains(r)) return {};
  // The slice keeps the row length of its source, so that stepping down a row skips the pixels
  // beside the rectangle.
  return constructBitmap(source.row(r.minrow) + size_t(r.mincol) * source.pixelBytes(), r.width(), r.height(),
                         source.samplesPerPixel, source.bytesPerSample, source.rowBytes);
}

Bitmap copyOfBitmap(const Bitmap& source) { return copyOfBitmap(source, source.bounds()); }

Bitmap copyOfBitmap(const Bitmap& source, const BitmapRect& r) {
  const Bitmap slice = constructSliceBitmap(source, r);
  Bitmap copy = initBitmap(slice.width, slice.height, slice.samplesPerPixel, slice.bytesPerSample);
  // If the slice or the allocation is empty, nothing is copied and the empty bitmap is returned.
  copyPixels(slice, constructSliceBitmap(copy, copy.bounds()));
  return copy;
}

bool copySliceOfBitmapToBitmap(const Bitmap& source, Bitmap& destination, const BitmapRect& r) {
  return haveSamePixels("copySliceOfBitmapToBitmap", source, destination) &&
         copyPixels(constructSliceBitmap(source, r), constructSliceBitmap(destination, relativeBitmapRect(r, r)));
}

bool copyBitmapToSliceOfBitmap(const Bitmap& source, Bitmap& destination, const BitmapRect& r) {
  return haveSamePixels("copyBitmapToSliceOfBitmap", source, destination) &&
         copyPixels(constructSliceBitmap(source, relativeBitmapRect(r, r)), constructSliceBitmap(destination, r));
}

BitmapRect bitmapToBitmapDifferenceBitmapRect(const Bitmap& a, const Bitmap& b) {
  if (!haveSamePixels("bitmapToBitmapDifferenceBitmapRect", a, b)) return {};
  const BitmapRect shared = intersectBitmapRects(a.bounds(), b.bounds());
  const size_t size = a.pixelBytes();
  // Starts inverted, so that the first difference replaces every edge: one at column 3, row 2
  // gives columns 3 to 4 and rows 2 to 3. Without a difference it stays empty.
  BitmapRect found{shared.maxrow, 0, shared.maxcol, 0};
  for (int32_t y = 0; y < shared.maxrow; y++)
    for (int32_t x = 0; x < shared.maxcol; x++)
      if (std::memcmp(a.row(y) + size_t(x) * size, b.row(y) + size_t(x) * size, size))
        found = unionBitmapRects(found, makeBitmapRect(x, y, x + 1, y + 1));
  return found.empty() ? BitmapRect{} : found;
}

BitmapRect clipBitmapRectToBitmapBounds(const BitmapRect& rect, const Bitmap& bitmap) {
  BitmapRect r = clipBitmapRectToWidthAndHeight(rect, bitmap.width, bitmap.height);
  if (r.empty()) return r;
  // An odd left edge stays where it is, and the right one gives way: columns 3 to 8 become 3 to 7.
  // A width of 1 becomes 0, so callers must still test for an empty result.
  r.maxcol -= r.width() & 1;
  r.maxrow -= r.height() & 1;
  return r;
}

void applyMaxFilter8(Bitmap& plane, int32_t n) {
  if (n < 2 || plane.width < n || plane.height < n) return;
  // The windows begin at their pixel; padding with zeros above and to the left centres them.
  const size_t window = size_t(n), before = window / 2, width = size_t(plane.width), stride = width + before;
  std::vector<uint8_t> padded(stride * (size_t(plane.height) + before));
  for (int32_t y = 0; y < plane.height; y++)
    std::memcpy(&padded[(size_t(y) + before) * stride + before], plane.row(y), width);
  // The maximum over a square is the maximum over columns of the maxima over rows, so two linear
  // passes are enough. The second treats the buffer as one run, in which bytes a stride apart
  // share a column.
  for (size_t row = 0; row < padded.size(); row += stride) takeMaximaAhead(&padded[row], stride, 1, window);
  takeMaximaAhead(padded.data(), padded.size(), stride, window);
  // Reading without the offset used for writing shifts each window back by n / 2: for n = 5, pixel
  // x gets the maximum of x - 2 to x + 2.
  for (int32_t y = 0; y < plane.height; y++) std::memcpy(plane.row(y), &padded[size_t(y) * stride], width);
}

}  // namespace VL::RedEye
