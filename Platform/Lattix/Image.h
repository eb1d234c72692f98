// Images of the 2-D graphics layer: a description of pixels and where their bytes come from. Pixels never change once
// an image is made; properties may be set at any time. All rectangles count rows from the top.
#pragma once
#include <optional>

#include "Lattix/DataProvider.h"
#include "Lattix/ImageProvider.h"

struct LXImageDescription {
  size_t width = 0, height = 0;
  size_t bitsPerComponent = 8, bitsPerPixel = 32, bytesPerRow = 0;
  Ref<LXColorSpace> colorSpace;  // none only with alpha alone
  LXBitmapInfo bitmapInfo = 0;
  std::vector<double> decode;  // a pair of limits for each component; empty for values as they are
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
  LXBitmapInfo pixelFormatInfo() const { return d_.bitmapInfo & kLXBitmapPixelFormatMask; }
  const std::vector<double>& decode() const { return d_.decode; }
  const Ref<LXColorSpace>& colorSpace() const { return d_.colorSpace; }
  const LXImageDescription& details() const { return d_; }
  const Ref<LXDataProvider>& dataProvider() const { return data_; }
  const Ref<LXImageProvider>& imageProvider() const { return provider_; }  // nil for images over bytes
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
  float headroom_ = 0;  // 0 when not known
  Ref<LXDataProvider> data_;
  Ref<LXImageProvider> provider_;
  Ref<LXImage> mask_;
  std::vector<double> maskingColors_;
  LXProperties properties_;
  friend uint32_t LXImageGetIdentifier(const Ref<LXImage>&);
  friend std::optional<float> LXImageGetHeadroomInfo(const Ref<LXImage>&);
};

// Sizes that fit one another, and a kind of pixel that images have.
bool LXImageDescriptionIsPossible(const LXImageDescription&);
// Nil when the description is impossible or the provider has too few bytes for it.
Ref<LXImage> LXImageCreate(const LXImageDescription&, const Ref<LXDataProvider>&);
Ref<LXImage> LXImageCreateWithImageProvider(const Ref<LXImageProvider>&);
// Shows the surface's memory, which is locked whenever bytes are read. Nil for formats that no image has.
Ref<LXImage> LXImageCreateFromPlexa(const Ref<Plexa>&);
// The part inside the rectangle, made whole; shares the pixels. Nil when they do not meet.
Ref<LXImage> LXImageCreateWithImageInRect(const Ref<LXImage>&, const LXRect&);
// Copies that differ in one thing and share the pixels.
Ref<LXImage> LXImageCreateCopyWithColorSpace(const Ref<LXImage>&, const Ref<LXColorSpace>&);  // same component count
Ref<LXImage> LXImageCreateCopyWithHeadroom(const Ref<LXImage>&, float headroom);
Ref<LXImage> LXImageCreateWithMask(const Ref<LXImage>&, const Ref<LXImage>& grayMask);
// Clear where the components, from 0 to 1, lie within their pairs of limits.
Ref<LXImage> LXImageCreateWithMaskingColors(const Ref<LXImage>&, std::span<const double> limits);

Ref<LXColorSpace> LXImageGetColorSpace(const Ref<LXImage>&);
Ref<LXImageProvider> LXImageGetImageProvider(const Ref<LXImage>&);
Ref<LXDataProvider> LXImageGetDataProvider(const Ref<LXImage>&);
uint32_t LXImageGetIdentifier(const Ref<LXImage>&);                // another for each image of the process; 0 for none
std::optional<float> LXImageGetHeadroomInfo(const Ref<LXImage>&);  // nothing when it isn't known
