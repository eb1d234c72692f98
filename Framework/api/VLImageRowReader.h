#pragma once
#include "Velorin/VLContext.h"

// The pixels of an image in memory, four bytes each, for code that reads them row by row. The top row comes first.
class VLImageRowReader : public BWObject {
  BW_CLASS(VLImageRowReader)
  VLImageRowReader() = default;

  // Renders the image, premultiplied, in the colour space; by default in VLContext::defaultRGBColorSpace(). The reader
  // is empty if the extent is infinite or the render fails.
  static Ref<VLImageRowReader> forImage(const Ref<VLImage>&, const Ref<VLContext>&, const Ref<LXColorSpace>& = nullptr);
  // Scales the image down first if a side has more than `downscaleToMax` pixels. Nil if the extent is infinite.
  static Ref<VLImageRowReader> forImage(const Ref<VLImage>&, uint32_t downscaleToMax, const Ref<LXColorSpace>&,
                                        const Ref<VLContext>&);
  // Draw the image on black, in its own colour space if that is RGB. Nil when that fails.
  static Ref<VLImageRowReader> fromImage(const Ref<LXImage>&);
  static Ref<VLImageRowReader> fromImageFile(std::string_view path);

  // For debugging: everything but the colour space as a property list, and back. Nil if the sizes don't match the
  // number of bytes.
  static Ref<VLImageRowReader> withDictionary(const Ref<BWDictionary>&);
  bool dumpImageAsDict(const std::string& path) const;
  bool dumpImage(const std::string& path) const;  // writes the pixels as a TIFF file
  bool dumpImageAsDeviceRGB(const std::string& path) const;

  uint64_t width() const { return width_; }
  uint64_t height() const { return height_; }
  // The index of each channel within a pixel.
  int16_t red() const { return channels_[0]; }
  int16_t green() const { return channels_[1]; }
  int16_t blue() const { return channels_[2]; }
  int16_t alpha() const { return channels_[3]; }
  static constexpr int bytesPerPixel() { return 4; }
  const Ref<LXColorSpace>& colorSpace() const { return space_; }
  const uint8_t* rowAtIndex(uint32_t index) const {  // null if there is no such row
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
