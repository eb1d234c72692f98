#pragma once
#include "Velorin/VLContext.h"

// An image as plain pixels of four bytes each, for code that walks over them row by row. The first row is the topmost.
class VLImageRowReader : public BWObject {
  BW_CLASS(VLImageRowReader)
  VLImageRowReader() = default;

  // Rendered, premultiplied, in the colour space; without one, in VLContext::defaultRGBColorSpace(). The reader is
  // empty if the image has no finite extent, or the render failed.
  static Ref<VLImageRowReader> forImage(const Ref<VLImage>&, const Ref<VLContext>&, const Ref<LXColorSpace>& = nullptr);
  // Made smaller where a side is longer than that. Nil for an image without a finite extent.
  static Ref<VLImageRowReader> forImage(const Ref<VLImage>&, uint32_t downscaleToMax, const Ref<LXColorSpace>&,
                                        const Ref<VLContext>&);
  // Drawn on black, in the picture's own colours when they are RGB. Nil when that fails.
  static Ref<VLImageRowReader> fromImage(const Ref<LXImage>&);
  static Ref<VLImageRowReader> fromImageFile(std::string_view path);

  // For debugging: everything but the colour space as a property list, and back. Nil when the sizes don't fit the
  // bytes.
  static Ref<VLImageRowReader> withDictionary(const Ref<BWDictionary>&);
  bool dumpImageAsDict(const std::string& path) const;
  bool dumpImage(const std::string& path) const;  // as a TIFF file
  bool dumpImageAsDeviceRGB(const std::string& path) const;

  uint64_t width() const { return width_; }
  uint64_t height() const { return height_; }
  // Where each channel stands within a pixel.
  int16_t red() const { return channels_[0]; }
  int16_t green() const { return channels_[1]; }
  int16_t blue() const { return channels_[2]; }
  int16_t alpha() const { return channels_[3]; }
  static constexpr int bytesPerPixel() { return 4; }
  const Ref<LXColorSpace>& colorSpace() const { return space_; }
  const uint8_t* rowAtIndex(uint32_t index) const {  // null for rows that don't exist
    return index < height_ ? data_->bytes() + index * bytesPerRow_ : nullptr;
  }

 private:
  uint8_t* allocate(size_t width, size_t height);
  bool write(const std::string& path, const Ref<LXColorSpace>&) const;

  uint64_t width_ = 0, height_ = 0, bytesPerRow_ = 0;
  int16_t channels_[4]{};
  Ref<BWData> data_;
  Ref<LXColorSpace> space_;
};
