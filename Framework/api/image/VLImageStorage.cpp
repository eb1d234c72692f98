// Images in archives and as TIFF files: pixels, without the recipe.
#include <cmath>
#include <mutex>
#include <optional>

#include "Basework/Array.h"
#include "Basework/Coder.h"
#include "Basework/Null.h"
#include "Basework/XML.h"
#include "Codexa/ImageDestination.h"
#include "Codexa/StoredMetadata.h"
#include "Velorin/VLContext.h"
#include "Velorin/filter/stored-color-space.h"
#include "Velorin/image/nearest-sampling.h"
#include "Velorin/image/properties-for-file.h"
#include "Velorin/image/source-samples.h"
#include "Velorin/image/stored-companions.h"
#include "Velorin/image/stored-light.h"
#include "Velorin/image/stored-pixels.h"
#include "color/color-space.h"
#include "core/log.h"
#include "image/color-match-image.h"
#include "image/marker-images.h"

static constexpr const char *kOriginX = "VLLXImageOriginX", *kOriginY = "VLLXImageOriginY",
                            *kHeadroom = "VLLXImageContentHeadroom", *kProperties = "VLLXImageProperties",
                            *kColorSpace = "VLLXImageOwnColorSpace", *kMetadata = "VLLXImageMetadata",
                            *kInterpolated = "VLLXImageInterp", *kCountedFrom = "VLLXImageCountedFrom",
                            *kEdge = "VLLXImageEdge", *kSlants = "VLLXImageEdgeSlants";

// The plain values of the properties, which an archive can give back without making objects of a class that it names.
// Nil when there are none; a list is kept whole or not at all, since the places in it have meanings.
static Ref<BWObject> archivable(const Ref<BWObject>& value, int levels = 64) {
  if (const auto text = as<BWString>(value)) return bwIsXMLText(*text) ? value : nullptr;
  if (as<BWNumber>(value) || as<BWData>(value)) return value;
  if (!levels) return nullptr;
  if (const auto list = as<BWArray>(value)) {
    auto kept = make<BWArray>();
    for (const auto& item : *list)
      if (const auto one = archivable(item, levels - 1))
        kept->push_back(one);
      else
        return nullptr;
    return kept;
  }
  const auto entries = as<BWDictionary>(value);
  if (!entries) return nullptr;
  auto kept = make<BWDictionary>();
  for (const auto& [key, item] : *entries)
    if (bwIsXMLText(key)) kept->set(key, archivable(item, levels - 1));
  return kept->count() ? kept : nullptr;
}

// Halfway between two pixels the next one of its row or column is taken, so it counts from which side they are counted.
// Sources have their first row on top.
enum CountedFrom { Left = 0, Right = 1, Bottom = 0, Top = 2 };
static int sidesOf(const VL::Affine& m) { return (m.a + m.c < 0 ? Right : Left) | (m.b + m.d < 0 ? Top : Bottom); }

static Ref<VLImage> sampledNearest(const Ref<VLImage>& image, int64_t sides) {
  const LXAffineTransform turn{sides & Right ? -1.0 : 1, 0, 0, sides & Top ? -1.0 : 1, 0, 0};
  return image->imageByApplyingTransform(turn)->imageBySamplingNearest()->imageByApplyingTransform(turn);
}

// How much of the outermost pixels lies beyond the picture's edge: on the left, below, on the right and above. Nil for
// whole ones.
static Ref<BWArray> missingAtEdge(const VL::Image& image, const LXRect& all) {
  const LXRect e = LXRectIntersection(image.extent(), all);
  if (!image.fades_at_edge() || VL::is_near_integral(e, 0.001)) return nullptr;
  return BWArray::of(e.x - all.x, e.y - all.y, LXRectGetMaxX(all) - LXRectGetMaxX(e),
                     LXRectGetMaxY(all) - LXRectGetMaxY(e));
}

// Null for one that doesn't end in the outermost pixels.
static LXRect edgeWithin(const LXRect& all, const BWArray& missing) {
  if (missing.count() != 4) return LXRectNull;
  const auto part = [&](size_t side) { return as<BWNumber>(missing[side])->doubleValue(); };
  const LXRect e{all.x + part(0), all.y + part(1), all.width - part(0) - part(2), all.height - part(1) - part(3)};
  return e.width > 0 && e.height > 0 && LXRectEqualToRect(VL::pixels_around(e), all) ? e : LXRectNull;
}

// Nil for a picture whose own source, which may be a client's code, can't give them.
static Ref<BWData> bytesOf(const Ref<LXImage>& picture) try {
  return LXDataProviderCopyData(LXImageGetDataProvider(picture));
} catch (const std::bad_alloc&) {
  throw;
} catch (...) {
  return nullptr;
}

void VLImage::encodeWithCoder(BWCoder& coder) const {
  coder.shareObject();
  const LXRect all = extent();
  if (LXRectIsInfinite(all)) return coder.fail("Velorin doesn't support archiving infinite images.");
  if (LXRectIsEmpty(all)) return;
  // The same colours, but what is brighter than white would be tone-mapped for device RGB.
  const VL::PixelFormat format = archivedFormat(*this);
  const auto space = VL::format_is_float(format) ? LXColorSpaceCreateWithName(kLXColorSpaceExtendedSRGB)
                                                 : LXColorSpaceCreateDeviceRGB();
  // Bytes of colours times a low alpha would tell little of the colours.
  const bool straight = !VL::format_is_float(format) && SourceSamples(*this).straight;
  const auto own = spaceOfCodes(image_.get()), tag = taggedSpace(*this);
  const bool isNumbers = !image_->follows_working_space();
  const bool mayGlow = VL::format_is_float(format) && !isNumbers && !own && !isOpaque();
  const auto covered = mayGlow ? encodeLight(coder, self(), all) : self();
  const auto picture = VLContext::_singletonContext()->createLXImage(covered, all, format, !straight, space, false, {});
  const auto data = bytesOf(picture);
  const auto stored = [&](const PixelKeys& keys) {
    const StoredPixels pixels = renderedPixels(self(), all, own);
    encodePixels(coder, keys, pixels);
    return pixels.data;
  };
  if (!data || (isNumbers && !stored(kStoredNumbers)) || (own && !stored(kStoredCodes)))
    return coder.fail("An image that is to be archived can't be rendered.");
  coder.encodeObject(data, "VLLXImageData");
  const struct {
    const char* key;
    size_t value;
  } numbers[] = {{"VLLXImageWidth", picture->width()},          {"VLLXImageHeight", picture->height()},
                 {"VLLXImageBPC", picture->bitsPerComponent()}, {"VLLXImageBPP", picture->bitsPerPixel()},
                 {"VLLXImageBPR", picture->bytesPerRow()},      {"VLLXImageAlphaInfo", picture->bitmapInfo()}};
  for (const auto& n : numbers) coder.encodeInteger(static_cast<int64_t>(n.value), n.key);
  // In spaces for bright light a headroom of 1 reads as one that isn't known.
  const float headroom = LXColorSpaceIsHDR(tag) ? _light() : contentHeadroom();
  if (headroom >= 1) coder.encodeDouble(headroom, kHeadroom);
  // Archives without them are of pictures whose corner is at the origin.
  if (all.x != 0) coder.encodeDouble(all.x, kOriginX);
  if (all.y != 0) coder.encodeDouble(all.y, kOriginY);
  coder.encodeObject(archivable(properties()), kProperties);
  coder.encodeObject(
      archivable(LXStoredMetadataOf(propertiesForFile(*this), picture->width(), picture->height(), colorSpace())),
      kMetadata);
  if (tag) coder.encodeObject(storedColorSpace(tag), kColorSpace);
  encodeCompanions(*this, coder);
  const auto nearest = placementOfNearest(image_.get());
  coder.encodeBool(!nearest, kInterpolated);
  if (nearest && sidesOf(*nearest) != Top) coder.encodeInteger(sidesOf(*nearest), kCountedFrom);
  if (const auto missing = missingAtEdge(*image_, all)) {
    coder.encodeObject(missing, kEdge);
    coder.encodeBool(image_->slants_at_edge(), kSlants);
  }
  coder.encodeInteger(0, "VLLXImageRI");
}

// The picture checks the numbers against the data.
static LXImageDescription decodeDescription(BWCoder& coder) {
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
  return d;
}

static Ref<BWObject> decodePlain(BWCoder& coder, const char* key) {
  return coder.decodeObject(
      {&BWDictionary::class_, &BWArray::class_, &BWString::class_, &BWNumber::class_, &BWData::class_}, key);
}

static Ref<BWDictionary> decodeProperties(BWCoder& coder, const LXImageDescription& d) {
  auto properties = as<BWDictionary>(decodePlain(coder, kProperties));
  if (const auto metadata = as<BWDictionary>(decodePlain(coder, kMetadata))) {
    if (!properties) properties = make<BWDictionary>();
    LXRestoreMetadata(*metadata, d.width, d.height, *properties);
  }
  return properties;
}

static Ref<VLImage> decodeColors(BWCoder& coder, const LXImageDescription& d, const Ref<BWDictionary>& options) {
  const auto picture = LXImageCreate(d, LXDataProviderCreateWithData(coder.decode<BWData>("VLLXImageData")));
  if (!picture) return nullptr;
  const auto own = restoredColorSpace(decodePlain(coder, kColorSpace));
  const bool isTagged = VL::ColorSpace_is_RGB_or_Gray_and_supports_output(own.get());
  if (isTagged && coder.containsValueForKey(kStoredCodes.data))
    return decodedPixels(coder, kStoredCodes, d, options, own);
  auto image = coder.containsValueForKey(kStoredNumbers.data)
                   ? decodedPixels(coder, kStoredNumbers, d, options, BWNull::null())
                   : withStoredLight(coder, VLImage::imageWithLXImage(picture, options), d, options);
  if (!image || !isTagged) return image;
  // Files that are written of it keep its profile.
  image = VLImage::imageWithInternalRepresentation(
      make<VL::TagColorSpaceImage>(Ref<VL::Image>(image->_internalRepresentation()), own));
  return coder.decodeDouble(kHeadroom) == 1 ? image->_imageWithLightUpTo(1) : image;
}

static Ref<VLImage> withStoredEdge(BWCoder& coder, const Ref<VLImage>& image) {
  const auto missing = as<BWArray>(decodePlain(coder, kEdge));
  const LXRect edge = missing ? edgeWithin(image->extent(), *missing) : LXRectNull;
  if (LXRectIsNull(edge)) return image;
  const Ref<VL::Image> pixels(image->_internalRepresentation());
  const auto ending = make<VL::NoopImage>(pixels, edge, coder.decodeBool(kSlants));
  ending->set_base_obj(Ref<BWObject>(pixels->base_obj()));  // which clients may ask for
  return VLImage::imageWithInternalRepresentation(ending);
}

bool VLImage::initWithCoder(BWCoder& coder) {
  coder.shareObject();
  if (!coder.containsValueForKey("VLLXImageData") && !coder.containsValueForKey("VLLXImageWidth")) {
    image_ = emptyImage()->image_;  // nothing is stored of a picture without pixels
    return true;
  }
  const double x = coder.decodeDouble(kOriginX), y = coder.decodeDouble(kOriginY);
  const double headroom = coder.decodeDouble(kHeadroom);
  const LXImageDescription description = decodeDescription(coder);
  const auto options = make<BWDictionary>();
  if (headroom) options->set(kVLImageContentHeadroom, headroom);
  options->set(kVLImageProperties, decodeProperties(coder, description));
  decodeCompanions(coder, *options);
  const bool isNearest = coder.containsValueForKey(kInterpolated) && !coder.decodeBool(kInterpolated);
  const int64_t countedFrom = coder.containsValueForKey(kCountedFrom) ? coder.decodeInteger(kCountedFrom) : Top;
  const bool isSource = countedFrom == Top && !hasStoredLight(coder);
  if (isNearest && isSource) options->set(kVLImageNearestSampling, true);
  auto image = decodeColors(coder, description, options);
  if (isNearest && !isSource) image = sampledNearest(image, countedFrom);
  if (!image || !std::isfinite(x) || !std::isfinite(y) || !std::isfinite(headroom)) return false;
  image_ = withStoredEdge(coder, image)->imageByApplyingTransform(LXAffineTransformMakeTranslation(x, y))->image_;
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
