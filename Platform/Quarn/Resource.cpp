/*
 * Creates textures, buffers and samplers and copies pixels in and out of textures. A texture's
 * Image describes its memory by base address, row step and slice step, whether that memory is its
 * own Storage or a plane of a surface. Views copy the Image and change only its layout, so they
 * work on the same pixels. Invalid requests give null, and copies are clipped to the texture
 * before any address is computed.
 */
#include "Quarn/Resource.h"

#include <algorithm>
#include <cstring>

#include "Quarn/Image.h"
#include "Work/ForEach.h"
#include "Work/Limits.h"

using namespace quarn;

BW_CLASS_IMPLEMENT(QRNTexture, BWObject)
BW_CLASS_IMPLEMENT(QRNBuffer, BWObject)
BW_CLASS_IMPLEMENT(QRNSamplerState, BWObject)

std::shared_ptr<Storage> Storage::make(uint64_t size) {
  constexpr uint64_t kBeyond = 1024, kSmall = 64 << 10;
  auto s = std::make_shared<Storage>();
  // This limit also keeps the rounding below from overflowing.
  if (size > (uint64_t{1} << 46)) return nullptr;
  // Leaves at least 1024 bytes beyond the requested size and rounds to a multiple of 64, which
  // aligned_alloc needs: 100 becomes 1152, and 0 becomes 1024, so an empty request still gets
  // memory.
  size = (size + kBeyond + 63) & ~uint64_t{63};
  if (size > kSmall) {
    s->pages = PlexaPages(size);
  } else {
    s->small.reset(static_cast<char*>(std::aligned_alloc(64, size)));
    // aligned_alloc doesn't clear its memory, but buffers must start as zeroes.
    if (s->small) std::memset(s->small.get(), 0, size);
  }
  return s->bytes() ? s : nullptr;
}

namespace {

uint32_t bytesPerPixel(uint32_t format) { return QRNPixelFormatGetInfoForDevice(nullptr, format).bytesPerPixel; }
uint64_t bytesOfRow(const QRNTextureDescriptor& d) {
  // Packed formats put three samples in each 4-byte word, and a row ends on a whole word. With a
  // width of 4, one sample per pixel takes (4 + 2) / 3 * 4 = 8 bytes, and two take (8 + 2) / 3 * 4
  // = 12.
  const uint64_t packed = d.pixelFormat == QRNPixelFormatR10Packed    ? 1
                          : d.pixelFormat == QRNPixelFormatRG10Packed ? 2
                                                                      : 0;
  return packed ? (packed * d.width + 2) / 3 * 4 : d.width * bytesPerPixel(d.pixelFormat);
}
bool isValid(const QRNTextureDescriptor& d) {
  // A row of 0 bytes means a width of 0 or a format without a pixel size, so the first test covers
  // both.
  return bytesOfRow(d) && d.height && d.arrayLength && d.width <= 32768 && d.height <= 32768 && d.arrayLength <= 2048 &&
         (d.textureType == QRNTextureType2DArray || d.arrayLength == 1);
}

// The part of a region that lies within the texture.
QRNRegion clipped(const qrn_texture& t, const QRNRegion& r) {
  // The origin is limited first, so the subtractions below can't wrap. In a width of 100, origin
  // 90 with size 20 leaves 10 pixels, and origin 150 becomes 100 and leaves none.
  const uint64_t x = std::min<uint64_t>(r.origin.x, t.width), y = std::min<uint64_t>(r.origin.y, t.height);
  return {{x, y, 0}, {std::min(r.size.width, t.width - x), std::min(r.size.height, t.height - y), 1}};
}

// Large copies run on all cores, because the first write to each new page takes longer than the copying.
void copyRows(void* to, uint64_t toStep, const void* from, uint64_t fromStep, uint64_t bytes, uint64_t rows) {
  constexpr uint64_t kBytesOfBand = 2 << 20;
  // Copies of less than 2 MiB stay in one band; 5 MiB make three. Each band ends where the next
  // begins, so ten rows split into 0-2, 3-5 and 6-9 and no row is copied twice.
  const uint64_t bands = bytes * rows / kBytesOfBand + 1;
  work::forEach(bands, work::processorCount(), [&](size_t band) {
    for (uint64_t y = band * rows / bands, end = (band + 1) * rows / bands; y < end; y++)
      std::memcpy(static_cast<char*>(to) + y * toStep, static_cast<const char*>(from) + y * fromStep, bytes);
  });
}

}  // namespace

Ref<QRNTexture> QRNDevice::newTextureWithDescriptor(const QRNTextureDescriptor& d) {
  // isValid() doesn't look at bytesPerPixel for packed formats, so it is tested here as well.
  if (isNil() || !isValid(d) || !bytesPerPixel(d.pixelFormat)) return nullptr;
  auto image = std::make_shared<Image>();
  // Rows are padded to 64 bytes: 100 pixels of 4 bytes use 400 and take 448.
  const uint64_t row = (bytesOfRow(d) + 63) & ~uint64_t{63}, slice = row * d.height;
  image->storage = Storage::make(slice * d.arrayLength);
  if (!image->storage) return nullptr;
  image->layout = {image->storage->bytes(),
                   static_cast<uint32_t>(d.width),
                   static_cast<uint32_t>(d.height),
                   static_cast<uint32_t>(d.arrayLength),
                   d.pixelFormat,
                   static_cast<long>(row),
                   static_cast<long>(slice)};
  return make<QRNTexture>(d, std::move(image));
}

Ref<QRNTexture> QRNDevice::newTextureWithDescriptor(const QRNTextureDescriptor& d, const Ref<Plexa>& surface,
                                                    uint64_t plane) {
  if (isNil() || !isValid(d) || !surface || d.arrayLength != 1) return nullptr;
  const PlexaPlane& p = PlexaGetPlane(surface, plane);
  const uint64_t used = bytesOfRow(d);
  // The last row needn't have its padding. With 128 bytes per row, 100 of them used, a plane of
  // 356 bytes holds 2 + 1 = 3 rows. A row step of 0 is refused first, because it would divide by
  // zero.
  if (!p.bytesPerRow || used > p.bytesPerRow || d.height > p.size / p.bytesPerRow + (p.size % p.bytesPerRow >= used))
    return nullptr;
  auto image = std::make_shared<Image>();
  image->surface = surface;
  image->plane = plane;
  image->layout = {static_cast<uint8_t*>(PlexaGetBaseAddressOfPlane(surface, plane)),
                   static_cast<uint32_t>(d.width),
                   static_cast<uint32_t>(d.height),
                   1,
                   d.pixelFormat,
                   static_cast<long>(p.bytesPerRow),
                   0};
  return image->layout.base ? make<QRNTexture>(d, std::move(image)) : nullptr;
}

Ref<Plexa> QRNTexture::plexa() const { return image_ ? image_->surface : nullptr; }
uint64_t QRNTexture::plexaPlane() const { return image_ ? image_->plane : 0; }
QRNTexture::Memory QRNTexture::memory() const {
  return image_ ? Memory{image_->layout.base, static_cast<uint64_t>(image_->layout.row)} : Memory{};
}

Ref<QRNTexture> QRNTexture::newTextureViewWithPixelFormat(uint32_t format) const {
  return newTextureViewWithPixelFormat(format, textureType(), 0, arrayLength());
}
Ref<QRNTexture> QRNTexture::newTextureViewWithPixelFormat(uint32_t format, QRNTextureType type, uint64_t first,
                                                          uint64_t count) const {
  // Pixels must keep their size, since the view keeps the row step and the width. Comparing
  // `count` with what remains after `first` avoids an overflow of their sum.
  if (!image_ || !bytesPerPixel(format) || bytesPerPixel(format) != bytesPerPixel(pixelFormat()) || !count ||
      first >= arrayLength() || count > arrayLength() - first || (type == QRNTextureType2D && count != 1))
    return nullptr;
  auto view = std::make_shared<Image>(*image_);
  // `first` counts from this texture's own first slice, so a view of a view adds up correctly.
  view->layout.base += first * view->layout.slice;
  view->layout.slices = static_cast<uint32_t>(count);
  view->layout.format = format;
  QRNTextureDescriptor d = descriptor_;
  d.textureType = type, d.pixelFormat = format, d.arrayLength = count;
  return make<QRNTexture>(d, std::move(view));
}

void QRNTexture::getBytes(void* bytes, uint64_t bytesPerRow, const QRNRegion& region, uint64_t slice) const {
  if (!image_ || slice >= arrayLength()) return;
  const qrn_texture& t = image_->layout;
  const QRNRegion r = clipped(t, region);
  const uint64_t pixel = bytesPerPixel(t.format);
  // The first pixel copied goes to the start of `bytes`; where the region is cut at the right or
  // bottom, the rest of the caller's memory stays as it was.
  copyRows(bytes, bytesPerRow, t.base + slice * t.slice + r.origin.y * t.row + r.origin.x * pixel, t.row,
           r.size.width * pixel, r.size.height);
}
void QRNTexture::replaceRegion(const QRNRegion& region, const void* bytes, uint64_t bytesPerRow, uint64_t slice) {
  if (!image_ || slice >= arrayLength()) return;
  const qrn_texture& t = image_->layout;
  const QRNRegion r = clipped(t, region);
  const uint64_t pixel = bytesPerPixel(t.format);
  // Views and other textures over the same memory see the new pixels too.
  copyRows(t.base + slice * t.slice + r.origin.y * t.row + r.origin.x * pixel, t.row, bytes, bytesPerRow,
           r.size.width * pixel, r.size.height);
}

std::string QRNTexture::description() const {
  if (!image_) return "";
  // Skips as many characters as "QRNPixelFormat" has.
  return bwFormat("<QRNTexture %d x %d, %s>", width(), height(),
                  QRNPixelFormatGetInfoForDevice(nullptr, pixelFormat()).name + 14);
}

Ref<QRNBuffer> QRNDevice::newBufferWithLength(uint64_t length) {
  auto storage = isNil() ? nullptr : Storage::make(length);
  // The buffer reports the requested length, not the larger size that Storage::make() allocates.
  return storage ? make<QRNBuffer>(length, std::move(storage)) : nullptr;
}
void* QRNBuffer::contents() const { return storage_ ? storage_->bytes() : nullptr; }

Ref<QRNSamplerState> QRNDevice::newSamplerStateWithDescriptor(const QRNSamplerDescriptor& d) {
  return isNil() ? nullptr : make<QRNSamplerState>(d);
}
