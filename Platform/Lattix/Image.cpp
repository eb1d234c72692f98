/*
 * Builds images from a description and a source of bytes, and derives cropped, masked or otherwise
 * changed copies that leave the original alone. The factories return nil for arguments that don't
 * fit; otherwise LXImageMaker fills the private fields of a new image before it is handed out. An
 * image provider is wrapped in a data provider that generates rows when bytes are read, so such
 * images offer bytes like all others. Crops wrap the source of the original in turn.
 */
#include "Lattix/Image.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>

#include "Lattix/BlockBytes.h"

BW_CLASS_IMPLEMENT(LXImage, BWObject)

LXImage::LXImage() = default;
LXImage::~LXImage() = default;
Ref<BWObject> LXImage::property(std::string_view key) const { return properties_.get(key); }
void LXImage::setProperty(std::string_view key, Any value) { properties_.set(key, std::move(value)); }

// The setters are called only on images that were just made. Once an image is returned, its pixels
// must stay as they are.
struct LXImageMaker {
  static uint32_t nextIdentifier() {
    static std::atomic<uint32_t> last{0};
    // fetch_add returns the old count, so the first image gets 1. Being atomic, it gives different
    // numbers to images made on several threads.
    return last.fetch_add(1) + 1;
  }

  static Ref<LXImage> image(const LXImageDescription& d, Ref<LXDataProvider> data) {
    auto image = make<LXImage>();
    image->d_ = d;
    image->identifier_ = nextIdentifier();
    image->data_ = std::move(data);
    return image;
  }

  static Ref<LXImage> image(const LXImageDescription& d, Ref<LXImageProvider> provider, Ref<LXDataProvider> data) {
    auto made = image(d, std::move(data));
    made->provider_ = std::move(provider);
    return made;
  }

  // A copy with another description.
  static Ref<LXImage> like(const LXImage& from, const LXImageDescription& d) {
    // The copy refers to the same pixels. A caller that changes the size must then replace data
    // and mask, which still have the old one.
    auto made = image(d, from.provider_, from.data_);
    made->headroom_ = from.headroom_;
    made->mask_ = from.mask_;
    made->maskingColors_ = from.maskingColors_;
    made->properties_ = from.properties_;
    return made;
  }

  static void setData(LXImage& i, Ref<LXImageProvider> provider, Ref<LXDataProvider> data) {
    i.provider_ = std::move(provider);
    i.data_ = std::move(data);
  }
  static void setHeadroom(LXImage& i, float headroom) { i.headroom_ = headroom; }
  static void setMask(LXImage& i, Ref<LXImage> mask) { i.mask_ = std::move(mask); }
  static void setMaskingColors(LXImage& i, std::span<const double> c) { i.maskingColors_.assign(c.begin(), c.end()); }
};

// The last row counts without padding: 3 rows of 10 pixels with 32 bits, at 64 bytes per row, need
// 2 * 64 + 40 = 168 bytes. The height must not be 0, or the subtraction wraps around.
static size_t bytesNeeded(const LXImageDescription& d) {
  return (d.height - 1) * d.bytesPerRow + d.width * d.bitsPerPixel / 8;
}

static size_t componentCount(const LXImageDescription& d) {
  const uint32_t alpha = d.bitmapInfo & kLXBitmapAlphaInfoMask;
  if (alpha == kLXImageAlphaOnly) return 1;
  // A skipped alpha still takes up space, so RGB with kLXImageAlphaNoneSkipLast counts as 4
  // components.
  return LXColorSpaceGetNumberOfComponents(d.colorSpace) + (alpha != kLXImageAlphaNone);
}

bool LXImageDescriptionIsPossible(const LXImageDescription& d) {
  // With sides up to 2^30 and pixels up to 256 bits, width * bitsPerPixel is at most 2^38 and fits
  // a 64-bit size_t. Both limits must therefore be checked before that multiplication.
  constexpr size_t kLargestSide = 1 << 30, kLargestPixel = 256;
  const size_t bits = d.bitsPerComponent, components = componentCount(d);
  const bool isFloat = d.bitmapInfo & kLXBitmapFloatComponents;
  const bool packed = (d.bitmapInfo & kLXBitmapPixelFormatMask) == kLXBitmapPixelFormatRGB101010;
  if (d.width == 0 || d.height == 0 || d.width > kLargestSide || d.height > kLargestSide) return false;
  if (packed    ? bits != 10 || d.bitsPerPixel != 32 || isFloat
      : isFloat ? bits != 16 && bits != 32
                : bits != 8 && bits != 16)
    return false;
  if (!packed && (components == 0 || d.bitsPerPixel < bits * components)) return false;
  if (d.bitsPerPixel % 8 || d.bitsPerPixel > kLargestPixel || d.bytesPerRow < d.width * d.bitsPerPixel / 8)
    return false;
  // Ensures that height * bytesPerRow can't overflow, on which bytesNeeded relies; the height is
  // not 0 here. Alpha has no decode pair, so RGB needs 6 numbers.
  return d.bytesPerRow <= SIZE_MAX / d.height &&
         (d.decode.empty() || d.decode.size() == 2 * LXColorSpaceGetNumberOfComponents(d.colorSpace));
}

Ref<LXImage> LXImageCreate(const LXImageDescription& d, const Ref<LXDataProvider>& data) {
  return data && LXImageDescriptionIsPossible(d) && data->size() >= bytesNeeded(d) ? LXImageMaker::image(d, data)
                                                                                   : nullptr;
}

// Reads an image provider's pixels as rows without padding.
static size_t readRows(const Ref<LXImageProvider>& provider, uint8_t* buffer, size_t position, size_t count) {
  const size_t rowBytes = static_cast<size_t>(provider->size().width) * provider->pixelSize();
  // Rounds the range out to whole rows. With 400 bytes per row, 400 bytes from position 500 touch
  // rows 1 and 2: first is 500 / 400 = 1, and last, which is exclusive, is 1299 / 400 = 3.
  const size_t first = position / rowBytes, last = (position + count + rowBytes - 1) / rowBytes;
  const auto set = LXImageProviderCopyImageBlockSet(
      provider, {0, static_cast<double>(first), provider->size().width, static_cast<double>(last - first)});
  return set && LXImageBlockSetCopyBytes(*set, *provider, buffer, position, count) ? count : 0;
}

static Ref<LXDataProvider> dataOf(const Ref<LXImageProvider>& provider) {
  const size_t size = static_cast<size_t>(provider->size().width) * static_cast<size_t>(provider->size().height) *
                      provider->pixelSize();
  return LXDataProviderCreateDirect(size,
                                    {.getBytesAtPosition = [provider, size](void* buffer, size_t at, size_t count) {
                                      // Cuts reads off at the end: of 1000 bytes, a request for
                                      // 200 at position 900 gets 100.
                                      const size_t there = at < size ? std::min(count, size - at) : 0;
                                      return there ? readRows(provider, static_cast<uint8_t*>(buffer), at, there) : 0;
                                    }});
}

Ref<LXImage> LXImageCreateWithImageProvider(const Ref<LXImageProvider>& provider) {
  if (!provider) return nullptr;
  LXImageDescription d;
  d.width = static_cast<size_t>(provider->size().width);
  d.height = static_cast<size_t>(provider->size().height);
  d.bitsPerComponent = provider->bitsPerComponent();
  d.bitsPerPixel = provider->pixelSize() * 8;
  // Must match readRows, which counts rows without padding; otherwise the rows would be shifted
  // against each other.
  d.bytesPerRow = d.width * provider->pixelSize();
  d.colorSpace = provider->colorSpace();
  d.bitmapInfo = provider->bitmapInfo();
  return LXImageMaker::image(d, provider, dataOf(provider));
}

// A range of another provider's bytes.
static Ref<LXDataProvider> partOf(const Ref<LXDataProvider>& whole, size_t offset, size_t size) {
  // Data in memory is cut directly. Otherwise the callbacks hold a reference to the whole
  // provider, and either move its pointer by the offset or redirect each read.
  if (whole->data()) return LXDataProviderCreateWithData(whole->data()->subdata(offset, size));
  LXDataProviderCallbacks part;
  if (whole->callbacks().getBytePointer) {
    part.getBytePointer = [=]() -> const void* {
      const uint8_t* bytes = LXDataProviderRetainBytePtr(whole);
      return bytes ? bytes + offset : nullptr;
    };
    part.releaseBytePointer = [=](const void* bytes) {
      // Undoes the shift, so that the whole provider gets back the pointer it handed out.
      LXDataProviderReleaseBytePtr(whole, static_cast<const uint8_t*>(bytes) - offset);
    };
  } else {
    part.getBytesAtPosition = [=](void* buffer, size_t position, size_t count) -> size_t {
      if (position >= size) return 0;
      // Limited by the part's own size, since the whole may have more bytes after it.
      return whole->callbacks().getBytesAtPosition(buffer, position + offset, std::min(count, size - position));
    };
  }
  return LXDataProviderCreateDirect(size, std::move(part));
}

Ref<LXImage> LXImageCreateWithImageInRect(const Ref<LXImage>& image, const LXRect& rect) {
  if (!image) return nullptr;
  const LXRect all{0, 0, static_cast<double>(image->width()), static_cast<double>(image->height())};
  // Rounding out comes before clipping, so a pixel that is only touched is taken entirely: x from
  // 0.5 to 1.5 becomes 0 to 2.
  const LXRect part = LXRectIntersection(LXRectIntegral(rect), all);
  if (LXRectIsEmpty(part)) return nullptr;
  LXImageDescription d = image->details();
  if (part == all) return LXImageMaker::like(*image, d);
  d.width = static_cast<size_t>(part.width);
  d.height = static_cast<size_t>(part.height);
  if (const auto& provider = image->imageProvider()) {
    const auto cut = provider->part(part);
    d.bytesPerRow = d.width * provider->pixelSize();
    auto made = LXImageMaker::like(*image, d);
    LXImageMaker::setData(*made, cut, dataOf(cut));
    // Replaces the uncut mask that like copied. A mask is as large as its image, so the same
    // rectangle fits; without a mask this stays nil.
    LXImageMaker::setMask(*made, LXImageCreateWithImageInRect(image->mask(), part));
    return made;
  }
  // Rows keep their original distance, so only the start moves: with 400 bytes per row and 32-bit
  // pixels, a part at (10, 2) begins at 2 * 400 + 10 * 4 = 840.
  const size_t offset = static_cast<size_t>(part.y) * d.bytesPerRow + static_cast<size_t>(part.x) * d.bitsPerPixel / 8;
  auto made = LXImageMaker::like(*image, d);
  // bytesNeeded leaves out the rest of the last row, which may lie beyond the end of the
  // original's data.
  LXImageMaker::setData(*made, nullptr, partOf(image->dataProvider(), offset, bytesNeeded(d)));
  LXImageMaker::setMask(*made, LXImageCreateWithImageInRect(image->mask(), part));
  return made;
}

Ref<LXImage> LXImageCreateCopyWithColorSpace(const Ref<LXImage>& image, const Ref<LXColorSpace>& space) {
  if (!image || LXColorSpaceGetNumberOfComponents(space) != LXColorSpaceGetNumberOfComponents(image->colorSpace()))
    return nullptr;
  LXImageDescription d = image->details();
  d.colorSpace = space;
  return LXImageMaker::like(*image, d);
}

Ref<LXImage> LXImageCreateCopyWithHeadroom(const Ref<LXImage>& image, float headroom) {
  // The negated comparison refuses NaN too; infinity needs its own check.
  if (!image || !(headroom >= 1) || !std::isfinite(headroom)) return nullptr;
  auto made = LXImageMaker::like(*image, image->details());
  LXImageMaker::setHeadroom(*made, headroom);
  return made;
}

Ref<LXImage> LXImageCreateWithMask(const Ref<LXImage>& image, const Ref<LXImage>& mask) {
  // Equal sizes let LXImageCreateWithImageInRect cut the image and its mask with one rectangle.
  if (!image || !mask || mask->width() != image->width() || mask->height() != image->height() ||
      LXColorSpaceGetModel(mask->colorSpace()) != kLXColorSpaceModelMonochrome)
    return nullptr;
  auto made = LXImageMaker::like(*image, image->details());
  LXImageMaker::setMask(*made, mask);
  return made;
}

Ref<LXImage> LXImageCreateWithMaskingColors(const Ref<LXImage>& image, std::span<const double> limits) {
  if (!image || limits.size() != 2 * LXColorSpaceGetNumberOfComponents(image->colorSpace())) return nullptr;
  auto made = LXImageMaker::like(*image, image->details());
  LXImageMaker::setMaskingColors(*made, limits);
  return made;
}

Ref<LXColorSpace> LXImageGetColorSpace(const Ref<LXImage>& i) { return i->colorSpace(); }
Ref<LXImageProvider> LXImageGetImageProvider(const Ref<LXImage>& i) { return i->imageProvider(); }
Ref<LXDataProvider> LXImageGetDataProvider(const Ref<LXImage>& i) { return i->dataProvider(); }
uint32_t LXImageGetIdentifier(const Ref<LXImage>& i) { return i->identifier_; }
std::optional<float> LXImageGetHeadroomInfo(const Ref<LXImage>& i) {
  const auto& ask = i->provider_->callbacks().headroom;
  const float headroom = i->headroom_ > 0 || !ask ? i->headroom_ : ask();
  return headroom > 0 ? std::optional(headroom) : std::nullopt;
}
