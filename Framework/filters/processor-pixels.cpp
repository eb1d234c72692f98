/*
 * Gives access to a processor's pixels as rows of float colours, whatever the order of rows in
 * memory and whichever of four formats they have. The constructor finds the bottom row and a
 * signed step to the next one up, so rows count upwards from the bottom. Reading and writing then
 * convert between the stored format and vec4. Callers should ask holdsColors() first, since a
 * format that isn't known is handled as RGBA bytes.
 */
#include "filters/processor-pixels.h"

#include <cstring>

#include "Pixway/Half.h"
#include "filters/processor-rows.h"
#include "format/pixel-format.h"

LXPoint placeInMemory(const VLImageProcessorInOut& pixels, const LXRect& r) {
  const LXRect& all = pixels.region();
  // With the top row first, y counts down from the upper edge: in a region from 0 to 100, the row
  // at 10 is number 89.
  return {r.x - all.x, topRowFirst() ? LXRectGetMaxY(all) - LXRectGetMaxY(r) : r.y - all.y};
}

PixelsInMemory::PixelsInMemory(VLImageProcessorInput& input, const LXRect& r)
    : PixelsInMemory(input, input.baseAddress(), r) {}
PixelsInMemory::PixelsInMemory(VLImageProcessorOutput& output)
    : PixelsInMemory(output, output.baseAddress(), output.region()) {}

size_t pixelBytes(const VLImageProcessorInOut& pixels) {
  return static_cast<size_t>(VL::format_bytes_per_pixel(static_cast<VL::PixelFormat>(pixels.format())));
}

PixelsInMemory::PixelsInMemory(const VLImageProcessorInOut& pixels, const void* base, const LXRect& r)
    : format_(pixels.format()) {
  // A missing address, or a rectangle that is empty or not wholly inside the region, ends here
  // before a size or an address is set.
  if (!base || LXRectIsEmpty(r) || !LXRectContainsRect(pixels.region(), r)) return;
  width_ = static_cast<size_t>(r.width), height_ = static_cast<size_t>(r.height);
  // A rectangle of one row, so that the place is that of the bottom row and not of the whole
  // rectangle's top.
  const LXPoint place = placeInMemory(pixels, {r.x, r.y, r.width, 1});
  // Input and output share this class, which is why const is cast away. Pixels of an input must
  // not be written through it.
  bottom_ = static_cast<uint8_t*>(const_cast<void*>(base)) + static_cast<size_t>(place.y) * pixels.bytesPerRow() +
            static_cast<size_t>(place.x) * pixelBytes(pixels);
  step_ = static_cast<ptrdiff_t>(pixels.bytesPerRow()) * (topRowFirst() ? -1 : 1);
}

bool PixelsInMemory::holdsColors() const {
  return format_ == kVLFormatRGBAf || format_ == kVLFormatRGBAh || format_ == kVLFormatBGRA8 ||
         format_ == kVLFormatRGBA8;
}

// Neither x nor count is checked, so the caller must stay within the row.
void PixelsInMemory::read(size_t x, size_t y, size_t count, vec4* to) const {
  if (format_ == kVLFormatRGBAf) return void(std::memcpy(to, row<float>(y) + 4 * x, count * sizeof *to));
  if (format_ == kVLFormatRGBAh)
    return PixwayFloatsFromHalves(row<uint16_t>(y) + 4 * x, reinterpret_cast<float*>(to), 4 * count);
  // Red and blue swap places: red is byte 2 and blue byte 0 in BGRA, and the reverse in RGBA.
  const size_t red = format_ == kVLFormatBGRA8 ? 2 : 0;
  for (const uint8_t* p = row<uint8_t>(y) + 4 * x; count--; p += 4)
    *to++ = vec4{float(p[red]), float(p[1]), float(p[2 - red]), float(p[3])} / 255;
}

void PixelsInMemory::write(size_t x, size_t y, size_t count, const vec4* from) const {
  if (format_ == kVLFormatRGBAf) return void(std::memcpy(row<float>(y) + 4 * x, from, count * sizeof *from));
  if (format_ == kVLFormatRGBAh)
    return PixwayHalvesFromFloats(reinterpret_cast<const float*>(from), row<uint16_t>(y) + 4 * x, 4 * count);
  const size_t red = format_ == kVLFormatBGRA8 ? 2 : 0;
  // The comparison turns a value that is not a number into 0, and limits the rest before the
  // conversion. Adding a half rounds: 0.5 becomes 128. The float formats keep values beyond 0 and
  // 1.
  const auto byte = [](float v) { return static_cast<uint8_t>((v > 0 ? std::min(v, 1.f) : 0) * 255 + 0.5f); };
  for (uint8_t* p = row<uint8_t>(y) + 4 * x; count--; p += 4, ++from)
    p[red] = byte(from->x), p[1] = byte(from->y), p[2 - red] = byte(from->z), p[3] = byte(from->w);
}
