// Images in archives and as TIFF files: pixels, without the recipe.
#include <cmath>
#include <mutex>

#include "Basework/Coder.h"
#include "Basework/Null.h"
#include "Codexa/ImageDestination.h"
#include "Velorin/VLContext.h"
#include "Velorin/image/source-samples.h"
#include "core/log.h"
#include "image/marker-images.h"

// encodeWithCoder() and initWithCoder() share these keys. Changing one makes the value unreadable
// in archives that already exist.
static constexpr const char *kOriginX = "VLLXImageOriginX", *kOriginY = "VLLXImageOriginY",
                            *kHeadroom = "VLLXImageContentHeadroom", *kContents = "VLLXImageContents",
                            *kInterpolated = "VLLXImageInterp", *kHDRPeak = "VLLXImageHDRPeak";

// What the archived values are. Numbers are masks, maps and the like, which are never converted between colour spaces.
enum Contents : int64_t { DeviceRGB, Light, Numbers };

// The number comes from the archive, so the enumerators must keep their order. Light and Numbers
// share a space here; initWithCoder() then switches off colour matching for the latter.
static Ref<LXColorSpace> spaceOf(int64_t contents) {
  return contents == DeviceRGB ? LXColorSpaceCreateDeviceRGB()
                               : LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
}

// Returns the pixels of the picture. Nil if its provider, which may be an application's code, can't deliver them.
static Ref<BWData> bytesOf(const Ref<LXImage>& picture) try {
  return LXDataProviderCopyData(LXImageGetDataProvider(picture));
} catch (const std::bad_alloc&) {
  // Lack of memory isn't a failure of the provider, so it goes on to the caller.
  throw;
} catch (...) {
  return nullptr;
}

// Renders the image and stores the pixels with the numbers needed to rebuild the picture, its
// origin and its light. What initWithCoder() makes from them is a plain source image.
void VLImage::encodeWithCoder(BWCoder& coder) const {
  coder.shareObject();
  const LXRect all = extent();
  if (LXRectIsInfinite(all)) return coder.fail("Velorin doesn't support archiving infinite images.");
  // Writes no keys at all, which is how initWithCoder() recognises an empty image.
  if (LXRectIsEmpty(all)) return;
  const SourceSamples samples(*this);
  const bool hasBytes = samples.areBytes();
  // The test for values outside the working space comes first, so a mask made from bytes is still
  // stored as Numbers. Other images are DeviceRGB if their samples are bytes, and Light if not.
  const Contents contents = !image_->follows_working_space() ? Numbers : hasBytes ? DeviceRGB : Light;
  const VL::PixelFormat format = hasBytes ? VL::kVLFormatRGBA8 : VL::kVLFormatRGBAf;
  const auto context = VLContext::_singletonContext();
  // Alpha stays unpremultiplied only for byte samples that were straight. Numbers are rendered in
  // the working space itself, so that no conversion alters them.
  const auto picture = context->createLXImage(
      self(), all, isOpaque() ? VL::format_with_x_for_format(format) : format, !(hasBytes && samples.straight),
      contents == Numbers ? context->workingColorSpace() : spaceOf(contents), false, {});
  // Fetching the bytes before the first key is written means that a failed render leaves no
  // half-filled entry.
  const auto data = bytesOf(picture);
  if (!data) return coder.fail("An image that is to be archived can't be rendered.");
  coder.encodeObject(data, "VLLXImageData");
  // Taken from the finished picture, not from what was asked for, since decodePicture() uses them
  // to interpret these very bytes.
  const struct {
    const char* key;
    size_t value;
  } numbers[] = {{"VLLXImageWidth", picture->width()},          {"VLLXImageHeight", picture->height()},
                 {"VLLXImageBPC", picture->bitsPerComponent()}, {"VLLXImageBPP", picture->bitsPerPixel()},
                 {"VLLXImageBPR", picture->bytesPerRow()},      {"VLLXImageAlphaInfo", picture->bitmapInfo()},
                 {kContents, static_cast<size_t>(contents)},    {"VLLXImageRI", 0}};
  for (const auto& n : numbers) coder.encodeInteger(static_cast<int64_t>(n.value), n.key);
  coder.encodeBool(true, kInterpolated);
  // Headrooms below 1 and peaks up to 1 are left out, and initWithCoder() then sets neither
  // property.
  if (contentHeadroom() >= 1) coder.encodeDouble(contentHeadroom(), kHeadroom);
  if (_light() > 1) coder.encodeDouble(_light(), kHDRPeak);
  // The picture itself starts at 0,0, so the place of the image has to be stored beside it.
  coder.encodeDouble(all.x, kOriginX);
  coder.encodeDouble(all.y, kOriginY);
}

// Reads a picture from an archive. LXImageCreate() checks the numbers against the data.
static Ref<LXImage> decodePicture(BWCoder& coder, const Ref<LXColorSpace>& space) {
  // Falls back to a standard value for a key that the archive lacks.
  const auto number = [&](const char* key, size_t standard) {
    return coder.containsValueForKey(key) ? static_cast<size_t>(coder.decodeInteger(key)) : standard;
  };
  LXImageDescription d;
  d.width = number("VLLXImageWidth", 0);
  d.height = number("VLLXImageHeight", 0);
  d.bitsPerComponent = number("VLLXImageBPC", 8);
  d.bitsPerPixel = number("VLLXImageBPP", 32);
  // The fallback builds on the two numbers read before it: 32 bits and a width of 100 give 400
  // bytes per row.
  d.bytesPerRow = number("VLLXImageBPR", d.bitsPerPixel / 8 * d.width);
  d.bitmapInfo = static_cast<LXBitmapInfo>(number("VLLXImageAlphaInfo", kLXImageAlphaPremultipliedFirst));
  d.colorSpace = space;
  return LXImageCreate(d, LXDataProviderCreateWithData(coder.decode<BWData>("VLLXImageData")));
}

// Sets image_ only once everything has succeeded, or to the empty image. False means that the
// archive can't be used.
bool VLImage::initWithCoder(BWCoder& coder) {
  coder.shareObject();
  if (!coder.containsValueForKey("VLLXImageData") && !coder.containsValueForKey("VLLXImageWidth")) {
    image_ = emptyImage()->image_;  // an empty image is stored without pixels
    return true;
  }
  const double x = coder.decodeDouble(kOriginX), y = coder.decodeDouble(kOriginY);
  const double headroom = coder.decodeDouble(kHeadroom), peak = coder.decodeDouble(kHDRPeak);
  const int64_t contents = coder.decodeInteger(kContents);
  const auto picture = decodePicture(coder, spaceOf(contents));
  // A NaN or infinite origin would otherwise spoil the extent through the transform below.
  if (!picture || !std::isfinite(x) || !std::isfinite(y) || !std::isfinite(headroom) || !std::isfinite(peak))
    return false;
  const auto options = make<BWDictionary>();
  if (headroom) options->set(kVLImageContentHeadroom, headroom);
  // BWNull keeps masks and maps from being matched to the working space, so their values come back
  // as stored.
  if (contents == Numbers) options->set(kVLImageColorSpace, BWNull::null());
  // encodeWithCoder() stores true, so only an archive with an explicit false gets nearest
  // sampling.
  if (coder.containsValueForKey(kInterpolated) && !coder.decodeBool(kInterpolated))
    options->set(kVLImageNearestSampling, true);
  auto image = imageWithLXImage(picture, options);
  if (!image) return false;
  // HDR sources are tone-mapped for SDR output, where other light above white is clipped.
  if (peak > 1) {
    const VL::BrightLight light{.space = LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ).get(),
                                .most = static_cast<float>(peak)};
    image = image->append<VL::SetPropsImage>(light, image->contentHeadroom());
  }
  // Moves the picture from 0,0 back to the stored origin.
  image_ = image->imageByApplyingTransform(LXAffineTransformMakeTranslation(x, y))->image_;
  // Logged once per process, however many archives contain the key. The image is still decoded.
  static std::once_flag told;
  if (coder.containsValueForKey("VLUserInfo"))
    std::call_once(told, [] {
      vl_logger_api().log(BWLog::Error, "%{public}s VLUserInfo is no longer decoded for sake of security.",
                          "-[VLImage initWithCoder:]");
    });
  return true;
}

// Renders with 8 bits per channel in device RGB. An empty image gives null, and an infinite one is
// cut to 1024 by 1024 pixels at the origin.
Ref<BWData> VLImage::TIFFRepresentation() const {
  LXRect all = extent();
  if (LXRectIsEmpty(all)) return nullptr;
  if (LXRectIsInfinite(all)) all = {0, 0, 1024, 1024};
  const auto picture =
      VLContext::_singletonContext()->createLXImage(self(), all, kVLFormatARGB8, LXColorSpaceCreateDeviceRGB());
  const auto file = LXImageDestinationCreate(kLXImageTypeTIFF);
  LXImageDestinationAddImage(
      file, picture,
      {{kLXImagePropertyTIFFDictionary, BWDictionary::of({{kLXImagePropertyTIFFCompression, 5}})}});  // 5 is LZW
  return LXImageDestinationFinalize(file);
}

// Unlike TIFFRepresentation(), this keeps half floats in the working space, so values above 1
// aren't cut off by an 8-bit format.
bool VLImage::writeToTIFF(std::string_view path) const {
  const auto context = VLContext::_singletonContext();
  return context->writeTIFFRepresentationOfImage(self(), BWURL::fileURLWithPath(path), kVLFormatRGBAh,
                                                 context->workingColorSpace());
}
