/*
 * Finds the pixel format and alpha mode of images and their providers by comparing the layout they
 * report with the properties of the known formats. An image's provider is asked first, and the
 * image's own bitmap info is used only if that yields Nil. The alpha mode follows the same choice,
 * so that both answers describe the same source.
 */
#include "format/platform-format.h"

namespace VL {
namespace {

constexpr PixelFormat kFormats[] = {
#define VL_FORMAT(code, identifier, ...) kVLFormat##identifier,
    VL_PIXEL_FORMATS(VL_FORMAT)
#undef VL_FORMAT
};

// The format that matches a bitmap-info word, premultiplied or not.
PixelFormat described(bool gray, size_t bitsPerComponent, size_t bitsPerPixel, LXBitmapInfo info) {
  for (PixelFormat f : kFormats) {
    if (f == kVLFormatL10 || f == kVLFormatL12) continue;  // the bitmap-info word can't tell L10 and L12 from L16
    // Both alpha variants are tried because a PixelFormat doesn't record premultiplication: BGRA8
    // matches 0x2002 as well as 0x2004. The first match in table order wins.
    if (format_is_luminance(f) == gray && format_bits_per_component(f) == static_cast<int32_t>(bitsPerComponent) &&
        format_bits_per_pixel(f) == static_cast<int32_t>(bitsPerPixel) &&
        (format_LXBitmapInfo(f, true) == info || format_LXBitmapInfo(f, false) == info))
      return f;
  }
  return kVLFormatNil;
}

bool grayOrRGB(const Ref<LXColorSpace>& space) {
  const LXColorSpaceModel model = LXColorSpaceGetModel(space);
  return model == kLXColorSpaceModelMonochrome || model == kLXColorSpaceModelRGB;
}

AlphaMode alphaMode(LXImageAlphaInfo alpha) {
  switch (alpha) {
    case kLXImageAlphaNone: return AlphaMode::Opaque;
    case kLXImageAlphaPremultipliedLast:
    case kLXImageAlphaPremultipliedFirst:
    case kLXImageAlphaOnly: return AlphaMode::Premultiplied;
    case kLXImageAlphaLast:
    case kLXImageAlphaFirst: return AlphaMode::Unpremultiplied;
    // The values that skip a component end here: the pixel has room for alpha, but its content
    // means nothing.
    default: return AlphaMode::Ignored;
  }
}

bool isGray(const Ref<LXColorSpace>& space) { return LXColorSpaceGetModel(space) == kLXColorSpaceModelMonochrome; }

}  // namespace

PixelFormat format_from_LXImage(const Ref<LXImage>& image) {
  if (!image) return kVLFormatNil;
  // Nil is 0, so only a format that was found ends the search here.
  if (const PixelFormat f = format_from_LXImageProvider(image->imageProvider())) return f;
  if (!grayOrRGB(image->colorSpace())) return kVLFormatNil;
  LXBitmapInfo info = image->bitmapInfo();
  // Byte order has no meaning unless pixels are 32-bit words.
  if (image->bitsPerComponent() == 8 && image->bitsPerPixel() != 32) info &= ~kLXBitmapByteOrderMask;
  return described(isGray(image->colorSpace()), image->bitsPerComponent(), image->bitsPerPixel(), info);
}

PixelFormat format_from_LXImageProvider(const Ref<LXImageProvider>& provider) {
  if (!provider || !grayOrRGB(provider->colorSpace())) return kVLFormatNil;
  const bool gray = isGray(provider->colorSpace());
  const LXImageAlphaInfo alpha = provider->alphaInfo();
  const size_t bits = 8 * provider->pixelSize();
  // True if alpha or padding comes before the colours.
  const bool first =
      alpha == kLXImageAlphaPremultipliedFirst || alpha == kLXImageAlphaFirst || alpha == kLXImageAlphaNoneSkipFirst;
  switch (provider->componentType()) {
    case LXImageComponentType::Integer8:
      // The full word with its byte order is tried first. The second attempt drops the order,
      // which is refused for alpha-first pixels: they would pass as ARGB8 whatever their real
      // order.
      if (const PixelFormat f = described(gray, 8, bits, provider->bitmapInfo())) return f;
      return first ? kVLFormatNil : described(gray, 8, bits, alpha);
    case LXImageComponentType::Integer16:
      // From here on the word is rebuilt from the component type instead of taken from the
      // provider: premultiplied RGBA gives 0x1001, the word of RGBA16. Alpha-first pixels get Nil,
      // although ARGB16 and ARGBf exist.
      return first ? kVLFormatNil : described(gray, 16, bits, kLXBitmapByteOrder16Little | alpha);
    case LXImageComponentType::Float16:
      return first ? kVLFormatNil
                   : described(gray, 16, bits, kLXBitmapByteOrder16Little | kLXBitmapFloatComponents | alpha);
    case LXImageComponentType::Float32:
      return first ? kVLFormatNil
                   : described(gray, 32, bits, kLXBitmapByteOrder32Little | kLXBitmapFloatComponents | alpha);
    case LXImageComponentType::Packed10:
      if (gray || bits != 32) return kVLFormatNil;
      // Premultiplied alpha falls through to Nil, because A2RGB10 counts as a format whose colours
      // are never premultiplied.
      if (alpha == kLXImageAlphaLast || alpha == kLXImageAlphaFirst) return kVLFormatA2RGB10;
      if (alpha == kLXImageAlphaNoneSkipLast || alpha == kLXImageAlphaNoneSkipFirst) return kVLFormatRGB10;
      return kVLFormatNil;
  }
  return kVLFormatNil;
}

AlphaMode alpha_mode_from_LXImage(const Ref<LXImage>& image) {
  if (!image) return AlphaMode::Premultiplied;
  // Must test the same condition as format_from_LXImage, or the mode could belong to other pixels
  // than the format.
  if (format_from_LXImageProvider(image->imageProvider()) != kVLFormatNil)
    return alpha_mode_from_LXImageProvider(image->imageProvider());
  return alphaMode(image->alphaInfo());
}

AlphaMode alpha_mode_from_LXImageProvider(const Ref<LXImageProvider>& provider) {
  if (!provider) return AlphaMode::Premultiplied;
  // A provider that skips the fourth component declares its pixels opaque.
  const LXImageAlphaInfo alpha = provider->alphaInfo();
  // Skip-first isn't included and stays Ignored.
  return alpha == kLXImageAlphaNoneSkipLast ? AlphaMode::Opaque : alphaMode(alpha);
}

}  // namespace VL
