// Images in archives and as TIFF files: pixels, without the recipe.
#include <mutex>

#include "Basework/Coder.h"
#include "Codexa/ImageDestination.h"
#include "Velorin/VLContext.h"
#include "core/log.h"
#include "image/image.h"

// Archives have no colour space: what is in them is device RGB.
void VLImage::encodeWithCoder(BWCoder& coder) const {
  const LXRect all = extent();
  if (LXRectIsInfinite(all)) return coder.fail("Velorin doesn't support archiving infinite images.");
  const VL::PixelFormat format = contentHeadroom() > 1 ? VL::kVLFormatRGBAh : VL::kVLFormatRGBA8;
  const auto picture =
      VLContext::_singletonContext()->createLXImage(self(), all, format, LXColorSpaceCreateDeviceRGB());
  const auto data = LXDataProviderCopyData(LXImageGetDataProvider(picture));
  if (!data) return;
  coder.encodeObject(data, "VLLXImageData");
  const struct {
    const char* key;
    size_t value;
  } numbers[] = {{"VLLXImageWidth", picture->width()},          {"VLLXImageHeight", picture->height()},
                 {"VLLXImageBPC", picture->bitsPerComponent()}, {"VLLXImageBPP", picture->bitsPerPixel()},
                 {"VLLXImageBPR", picture->bytesPerRow()},      {"VLLXImageAlphaInfo", picture->bitmapInfo()}};
  for (const auto& n : numbers) coder.encodeInteger(static_cast<int64_t>(n.value), n.key);
  coder.encodeBool(true, "VLLXImageInterp");
  coder.encodeInteger(0, "VLLXImageRI");
}

bool VLImage::initWithCoder(BWCoder& coder) {
  const auto number = [&](const char* key, size_t standard) {
    return coder.containsValueForKey(key) ? static_cast<size_t>(coder.decodeInteger(key)) : standard;
  };
  LXImageDescription d;
  d.width = number("VLLXImageWidth", 0);
  d.height = number("VLLXImageHeight", 0);
  d.bitsPerComponent = number("VLLXImageBPC", 8);
  d.bitsPerPixel = number("VLLXImageBPP", 32);
  d.bytesPerRow = number("VLLXImageBPR", d.bitsPerPixel / 8 * d.width);
  d.bitmapInfo = static_cast<LXBitmapInfo>(number("VLLXImageAlphaInfo", kLXImageAlphaPremultipliedFirst));
  d.colorSpace = LXColorSpaceCreateDeviceRGB();
  // The picture checks the numbers against the data.
  const auto picture = LXImageCreate(d, LXDataProviderCreateWithData(coder.decode<BWData>("VLLXImageData")));
  const auto image = picture ? imageWithLXImage(picture) : nullptr;
  if (!image) return false;
  image_ = image->image_;
  static std::once_flag told;
  if (coder.containsValueForKey("VLUserInfo"))
    std::call_once(told, [] {
      vl_logger_api().log(BWLog::Error, "%{public}s VLUserInfo is no longer decoded for sake of security.",
                          "-[VLImage initWithCoder:]");
    });
  return true;
}

Ref<BWData> VLImage::TIFFRepresentation() const {
  LXRect all = extent();
  if (LXRectIsEmpty(all)) return nullptr;
  if (LXRectIsInfinite(all)) all = {0, 0, 1024, 1024};
  const auto picture =
      VLContext::_singletonContext()->createLXImage(self(), all, kVLFormatARGB8, LXColorSpaceCreateDeviceRGB());
  const auto file = LXImageDestinationCreate(kLXImageTypeTIFF);
  LXImageDestinationAddImage(
      file, picture,
      {{kLXImagePropertyTIFFDictionary, BWDictionary::of({{kLXImagePropertyTIFFCompression, 5}})}});  // LZW
  return LXImageDestinationFinalize(file);
}

bool VLImage::writeToTIFF(std::string_view path) const {
  const auto context = VLContext::_singletonContext();
  return context->writeTIFFRepresentationOfImage(self(), BWURL::fileURLWithPath(path), kVLFormatRGBAh,
                                                 context->workingColorSpace());
}
