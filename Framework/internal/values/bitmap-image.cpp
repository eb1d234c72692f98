// Converts between bitmaps and the platform's images.
#include <cstring>

#include "Lattix/Image.h"
#include "format/platform-format.h"
#include "values/bitmap.h"

namespace VL {

Bitmap::Bitmap(const Ref<LXImage>& image) { init(image); }

bool Bitmap::init(const Ref<LXImage>& image) {
  width = image->width();
  height = image->height();
  rowBytes = image->bytesPerRow();
  colorSpace = image->colorSpace();
  setFormat(format_from_LXImage(image));
  const Ref<LXDataProvider> provider = LXImageGetDataProvider(image);
  // Borrowing the provider's bytes avoids a copy. The closure holds the provider and hands the
  // pointer back when the bitmap is destroyed. If there is no such pointer, the bytes are copied
  // into data_, which then owns them.
  if (const uint8_t* bytes = LXDataProviderRetainBytePtr(provider)) {
    pixels = const_cast<uint8_t*>(bytes);  // bitmaps over images are never written to
    release_ = [=] { LXDataProviderReleaseBytePtr(provider, bytes); };
  } else if ((data_ = LXDataProviderCopyData(provider))) {
    pixels = const_cast<uint8_t*>(data_->bytes());
  }
  return pixels;
}

Ref<LXImage> Bitmap::create_LXImage() const {
  const LXBitmapInfo info = format_LXBitmapInfo(format, premultiplied);
  if (info == invalid_LXBitmapInfo || !pixels) return nullptr;
  // Memory held in data_ goes to the image without a copy, so the pixels shouldn't be written to
  // once the image exists.
  Ref<BWData> bytes = data_;
  if (!bytes) {
    // A row may end with its last pixel, so the memory may be shorter than height * rowBytes.
    uint8_t* copy = nullptr;
    bytes = BWData::withLength(height * rowBytes, &copy);
    if (!bytes) return nullptr;
    // As data_ is nil here, length() is computed from the size and stops at the last pixel. With
    // 10x2 pixels of 4 bytes and rows of 64, 128 bytes are allocated and 64 + 40 = 104 copied.
    std::memcpy(copy, pixels, length());
  }
  // A bitmap without a colour space gets a device space that suits its number of components.
  const Ref<LXColorSpace> space = colorSpace                    ? colorSpace
                                  : format_is_luminance(format) ? LXColorSpaceCreateDeviceGray()
                                                                : LXColorSpaceCreateDeviceRGB();
  return LXImageCreate({.width = width,
                        .height = height,
                        .bitsPerComponent = static_cast<size_t>(bitsPerComponent),
                        .bitsPerPixel = static_cast<size_t>(format_bits_per_pixel(format)),
                        .bytesPerRow = rowBytes,
                        .colorSpace = space,
                        .bitmapInfo = info},
                       LXDataProviderCreateWithData(bytes));
}

}  // namespace VL
