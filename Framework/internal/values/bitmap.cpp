/*
 * Describes pixels that come from different owners by one pointer, a size, a row length and a
 * format. Each constructor sets the format through setFormat() and then finds the pixels: given
 * memory is used as it is, new memory is held in data_, and a surface is retained in surface_. A
 * null pixel pointer is how a failure shows, so callers check it before they touch the pixels.
 */
#include "values/bitmap.h"

#include <unistd.h>

#include <algorithm>

#include "Basework/Data.h"
#include "Lattix/ColorSpace.h"
#include "Plexa/Plexa.h"
#include "core/log.h"
#include "core/print.h"
#include "core/settings.h"
#include "format/platform-format.h"

namespace VL {

Ref<BWData> createBWData(size_t length, uint8_t** bytes) {
  static const size_t page = static_cast<size_t>(sysconf(_SC_PAGESIZE));
  // Keeps the rounding below from wrapping around to a small size.
  if (length > SIZE_MAX - page) return nullptr;
  // With pages of 4096 bytes, 5000 becomes 8192, while 4096 and 0 stay as they are.
  if (!VL_PLEXA_WRAPPING(2)) length = (length + page - 1) / page * page;
  return BWData::withLength(length, bytes);
}

Bitmap::Bitmap() = default;
Bitmap::~Bitmap() {
  // Set only for bytes borrowed from an image's data provider.
  if (release_) release_();
}

Bitmap::Bitmap(void* memory, uint64_t w, uint64_t h, uint64_t bytesPerRow, PixelFormat f, Ref<LXColorSpace> space)
    : colorSpace(std::move(space)), pixels(memory), width(w), height(h), rowBytes(bytesPerRow) {
  setFormat(f);
}

Bitmap::Bitmap(uint64_t w, uint64_t h, PixelFormat f, bool premultipliedAlpha, Ref<LXColorSpace> space,
               uint64_t bytesPerRow)
    : premultiplied(premultipliedAlpha), colorSpace(std::move(space)), width(w), height(h), rowBytes(bytesPerRow) {
  setFormat(f);
  uint8_t* bytes = nullptr;
  uint64_t size;
  // If the size overflows, nothing is allocated and the pixels stay null.
  if (!__builtin_mul_overflow(h, bytesPerRow, &size)) data_ = createBWData(size, &bytes);
  pixels = bytes;
}

Bitmap::Bitmap(const Ref<Plexa>& surface, const IRect& rect, PixelFormat f) {
  if (PlexaGetPlaneCount(surface) < 2)
    initWithPlexa(surface, rect, f, 0);
  else
    vl_logger_render().log(BWLog::Error, "Failed to create VL::Bitmap because Plexa is multi-planar");
}

Bitmap::Bitmap(const Ref<Plexa>& surface, int plane) {
  const PixelFormat f = format_from_Plexa(surface);
  if (format_is_ycc_biplanar(f))
    initWithPlexa(surface, IRectInfinite, format_of_plane(f, plane), plane);
  else
    initWithPlexa(surface, IRectInfinite, f, 0);
}

// The derived fields are only updated here, so assigning `format` directly would leave them stale.
void Bitmap::setFormat(PixelFormat f) {
  format = f;
  componentCount = format_component_count(f);
  bytesPerPixel = format_bytes_per_pixel(f);
  bitsPerComponent = format_bits_per_component(f);
  isFloat = format_is_float(f);
  isHalfFloat = format_is_half_float(f);
}

void Bitmap::initWithPlexa(const Ref<Plexa>& surface, const IRect& rect, PixelFormat f, int plane) {
  const PlexaPlane& p = PlexaGetPlane(surface, plane);
  // Clips the rectangle to the surface. This also works for the infinite rectangle, and for the null one, which lies
  // outside.
  const int64_t x = std::max(rect.x, 0), y = std::max(rect.y, 0);
  // The sum is taken in 64 bits, so a large width can't overflow. With x = -10, a width of 50 and
  // a plane 30 wide, the range is 0 to min(40, 30) = 30.
  const int64_t right = std::min<int64_t>(rect.x + static_cast<int64_t>(rect.width), p.width);
  const int64_t bottom = std::min<int64_t>(rect.y + static_cast<int64_t>(rect.height), p.height);
  setFormat(f);
  rowBytes = p.bytesPerRow;
  surface_ = surface;
  // With nothing left after clipping, the format and row length are set, but the size is 0 and the
  // pixels are null.
  if (right <= x || bottom <= y) return;
  width = right - x;
  height = bottom - y;
  if (auto* base = static_cast<uint8_t*>(PlexaGetBaseAddressOfPlane(surface, plane)))
    pixels = base + y * rowBytes + format_bytes_per_row(f, x);
}

uint64_t Bitmap::length() const {
  // Memory in data_ reports its whole length, page rounding included; other memory is measured
  // from the size and format.
  return data_ ? data_->length() : buffer_size_for_format(format, width, height, rowBytes);
}

Ref<Bitmap> Bitmap::part(uint64_t left, uint64_t top, uint64_t partWidth, uint64_t partHeight) const {
  // The part keeps the full row length, so its rows step over the pixels beside it. For left 4 and
  // top 2, with rows of 256 bytes and 4-byte pixels, it starts at 512 + 16 = 528. The caller keeps
  // the rectangle within the bitmap.
  uint8_t* first = static_cast<uint8_t*>(pixels) + top * rowBytes + format_bytes_per_row(format, left);
  return make<Bitmap>(first, partWidth, partHeight, rowBytes, format, colorSpace);
}

void Bitmap::print(FILE* stream, int) const {
  fprintf(stream, "bitmap %p %s %zux%zu", pixels, name_for_format(format), width, height);
}

}  // namespace VL
