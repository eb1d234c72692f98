// Images: a description of the pixels, and a source for their bytes. The pixels are immutable, but properties may be
// changed at any time. In all rectangles, rows count from the top.
#pragma once
#include <optional>

#include "Lattix/DataProvider.h"
#include "Lattix/ImageProvider.h"

struct LXImageDescription {
  size_t width = 0, height = 0;
  size_t bitsPerComponent = 8, bitsPerPixel = 32, bytesPerRow = 0;
  Ref<LXColorSpace> colorSpace;  // may only be nil for alpha-only images
  LXBitmapInfo bitmapInfo = 0;
  std::vector<double> decode;  // minimum and maximum for each component; empty: values as stored
};

class LXImage : public BWObject {
  BW_CLASS(LXImage)
  LXImage();
  size_t width() const { return d_.width; }
  size_t height() const { return d_.height; }
  size_t bitsPerComponent() const { return d_.bitsPerComponent; }
  size_t bitsPerPixel() const { return d_.bitsPerPixel; }
  size_t bytesPerRow() const { return d_.bytesPerRow; }
  LXBitmapInfo bitmapInfo() const { return d_.bitmapInfo; }
  LXImageAlphaInfo alphaInfo() const { return static_cast<LXImageAlphaInfo>(d_.bitmapInfo & kLXBitmapAlphaInfoMask); }
  const std::vector<double>& decode() const { return d_.decode; }
  const Ref<LXColorSpace>& colorSpace() const { return d_.colorSpace; }
  const LXImageDescription& details() const { return d_; }
  const Ref<LXDataProvider>& dataProvider() const { return data_; }
  // Nil unless the image was created from a provider.
  const Ref<LXImageProvider>& imageProvider() const { return provider_; }
  const Ref<LXImage>& mask() const { return mask_; }
  const std::vector<double>& maskingColors() const { return maskingColors_; }
  Ref<BWObject> property(std::string_view key) const;
  void setProperty(std::string_view key, Any value);

 protected:
  ~LXImage() override;

 private:
  friend struct LXImageMaker;
  LXImageDescription d_;
  uint32_t identifier_ = 0;
  float headroom_ = 0;  // 0: unknown
  Ref<LXDataProvider> data_;
  Ref<LXImageProvider> provider_;
  Ref<LXImage> mask_;
  std::vector<double> maskingColors_;
  LXProperties properties_;
  friend uint32_t LXImageGetIdentifier(const Ref<LXImage>&);
  friend std::optional<float> LXImageGetHeadroomInfo(const Ref<LXImage>&);
};

// Whether the sizes are consistent and the pixel format is supported.
bool LXImageDescriptionIsPossible(const LXImageDescription&);
// Nil if the description isn't possible or the provider has too few bytes.
Ref<LXImage> LXImageCreate(const LXImageDescription&, const Ref<LXDataProvider>&);
Ref<LXImage> LXImageCreateWithImageProvider(const Ref<LXImageProvider>&);
// Shares the surface's memory, which is locked while the bytes are read. Nil for formats that images don't support.
Ref<LXImage> LXImageCreateFromPlexa(const Ref<Plexa>&);
// The part inside the rectangle, rounded out to whole pixels. It shares the pixels. Nil if they don't overlap.
Ref<LXImage> LXImageCreateWithImageInRect(const Ref<LXImage>&, const LXRect&);
// These return a copy with one property changed, which shares the pixels. A new colour space must have as many
// components as the old one.
Ref<LXImage> LXImageCreateCopyWithColorSpace(const Ref<LXImage>&, const Ref<LXColorSpace>&);
Ref<LXImage> LXImageCreateCopyWithHeadroom(const Ref<LXImage>&, float headroom);
Ref<LXImage> LXImageCreateWithMask(const Ref<LXImage>&, const Ref<LXImage>& grayMask);
// Makes pixels transparent if all their components, from 0 to 1, are within their limits.
Ref<LXImage> LXImageCreateWithMaskingColors(const Ref<LXImage>&, std::span<const double> limits);

Ref<LXColorSpace> LXImageGetColorSpace(const Ref<LXImage>&);
Ref<LXImageProvider> LXImageGetImageProvider(const Ref<LXImage>&);
Ref<LXDataProvider> LXImageGetDataProvider(const Ref<LXImage>&);
uint32_t LXImageGetIdentifier(const Ref<LXImage>&);                // unique for each image of the process; 0 for nil
std::optional<float> LXImageGetHeadroomInfo(const Ref<LXImage>&);  // no value if it is unknown
