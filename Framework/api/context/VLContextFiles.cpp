// Images as files.
#include <algorithm>
#include <cmath>

#include "Codexa/ImageDestination.h"
#include "Codexa/PhotoCompression.h"
#include "Lattix/FilmLight.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "Velorin/context/auxiliary-images.h"
#include "Velorin/context/stored-headroom.h"
#include "Velorin/image/properties-for-file.h"
#include "Velorin/image/source-samples.h"
#include "Work/Priority.h"
#include "color/color-space.h"
#include "color/color-tags.h"
#include "core/log.h"
#include "device/context.h"
#include "format/pixel-format.h"
#include "image/image.h"
#include "surface/planes.h"

namespace {

constexpr const char* kDomain = "VLNonLocalizedDescriptionKey";
enum Failure : int64_t {
  NoExtent = 1,
  WrongSpace,
  NotWritten,
  // Of files with 10 bits.
  PhotoWithoutExtent,
  PhotoInWrongSpace,
  NoPixelBuffer,
  NotRendered,
  NoSession,
  NotOpened,
  NotAdded,
  NotClosed,
};

Ref<BWDictionary> account(const std::string& text, const Ref<BWError>& reason) {
  Ref<BWDictionary> info = {{kDomain, text}, {kBWLocalizedDescriptionKey, text}};
  if (reason) info->set(kBWUnderlyingErrorKey, Ref<BWObject>(reason));
  return info;
}

std::nullptr_t fail(Ref<BWError>* error, Failure code, const std::string& text, const Ref<BWError>& reason = nullptr) {
  BWError::set(error, kDomain, code, account(text, reason));
  return nullptr;
}

// For what the log tells anyway.
std::nullptr_t failAfterTelling(Ref<BWError>* error, Failure code, const std::string& text,
                                const Ref<BWError>& reason = nullptr) {
  BWError::fill(error, kDomain, code, account(text, reason));
  return nullptr;
}

Ref<BWError> because(const char* text) {
  Ref<BWError> reason;
  BWError::fill(&reason, kDomain, NotWritten, text);
  return reason;
}

struct FileKind {
  const char* type;
  bool premultiplied, withAuxiliaries;
  std::initializer_list<const char*> settings;  // of the options, for the encoder
};
const FileKind kTIFF{kLXImageTypeTIFF, true, false, {}}, kPNG{kLXImageTypePNG, false, false, {}},
    kOpenEXR{kLXImageTypeOpenEXR, true, false, {}},
    kJPEG{kLXImageTypeJPEG,
          true,
          true,
          {kLXImageDestinationLossyCompressionQuality, kLXImageDestinationEmbedThumbnail,
           kLXImagePropertyJPEGDictionary, kLXImagePropertyJPEGChromaSubsamplingX,
           kLXImagePropertyJPEGChromaSubsamplingY, kLXImageDestinationUseHardwareAcceleration}},
    kHEIF{kLXImageTypeHEIC,
          false,
          true,
          {kLXImageDestinationLossyCompressionQuality, kLXImageDestinationEmbedThumbnail,
           kLXImageDestinationUseHardwareAcceleration}};

// The pieces of a picture that failed to render and have not been rendered since.
struct Missing {
  std::vector<LXRect> rects;
  Ref<BWError> error;
  void note(const LXRect& r, const Ref<BWError>& e) {
    if (e) {
      rects.push_back(r);
      error = e;
    } else {
      std::erase_if(rects, [&](const LXRect& missing) { return LXRectContainsRect(r, missing); });
    }
  }
};

Ref<BWDictionary> fileProperties(const FileKind& kind, const VLImage& image, VL::PixelFormat f,
                                 const BWDictionary& options) {
  const auto properties = propertiesForFile(image);
  for (const char* key :
       {kLXImagePropertyDepth, kLXImagePropertyHasAlpha, kLXImagePropertyColorModel, kLXImagePropertyProfileName})
    properties->set(key, nullptr);
  for (const char* key : kind.settings)
    if (const auto value = options[key]) properties->set(key, value);
  if (&kind == &kTIFF) {
    constexpr int kLZW = 5;
    auto tiff = make<BWDictionary>();
    tiff->addEntriesFrom(*as<BWDictionary>((*properties)[kLXImagePropertyTIFFDictionary]));
    tiff->set(kLXImagePropertyTIFFCompression, VL::format_is_deep(f) ? Any(nullptr) : Any(kLZW));
    properties->set(kLXImagePropertyTIFFDictionary, Ref<BWObject>(tiff));
  }
  return properties;
}

bool hasExtent(const VLImage& image) { return !LXRectIsEmpty(image.extent()) && !LXRectIsInfinite(image.extent()); }

bool canCreateDataRepresentation(const VLImage& image, const Ref<LXColorSpace>& space, VL::PixelFormat format,
                                 Ref<BWError>* error) {
  if (!hasExtent(image)) {
    vl_logger_api().log(BWLog::Error, "%{public}s requires an image with a finite non-empty extent.", __func__);
    failAfterTelling(error, NoExtent, "image extent must be finite and non-empty.");
    return false;
  }
  if (!VLRenderDestination::_canHoldColorSpace(format, space) ||
      !(VL::format_is_luminance(format) || VL::format_is_rgb(format))) {
    vl_logger_api().log(BWLog::Error, "%{public}s unsupported colorspace.", __func__);
    failAfterTelling(error, WrongSpace, "unsupported colorspace.");
    return false;
  }
  return true;
}

// A context for one file, which comes to nothing once the client's is aborted, also between two renders.
Ref<VLContext> contextForFile(VLContext& clients) {
  const VL::Context* const own = clients._internalContext().get();
  if (own->deviceRemoved) return Ref<VLContext>(&clients);  // it says why it can't
  const Ref<VLContext> context = clients._createClone();
  if (context) context->_internalContext()->abortWith(*own, true);
  return context;
}

// Pixels are rendered while the encoder asks for them, so that a large picture is never in memory as a whole.
Ref<BWData> file(VLContext& context, const FileKind& kind, const Ref<VLImage>& image, VL::PixelFormat format,
                 const Ref<LXColorSpace>& space, const Ref<BWDictionary>& options, Ref<BWError>* error) try {
  if (!canCreateDataRepresentation(*image, space, format, error)) return nullptr;
  constexpr const char* kText = "failed to create data representation.";
  const VL::Context* const own = context._internalContext().get();
  if (!own) return fail(error, NotWritten, kText, because("There is no VLContext."));
  const work::PriorityScope priority(own->priority());
  Missing missing;
  Ref<BWError> reason;
  Ref<BWData> data;
  {
    const auto renderer = contextForFile(context);
    const auto pixels = renderer->createLXImage(image, image->extent(), format, kind.premultiplied, space, true,
                                                [&](LXRect r, const Ref<BWError>& e) { missing.note(r, e); });
    const auto destination = LXImageDestinationCreate(kind.type);
    if (!pixels || !destination) return fail(error, NotWritten, kText);
    LXImageDestinationAddImage(destination, pixels, fileProperties(kind, *image, format, *options));
    if (kind.withAuxiliaries) addAuxiliaryImages(context, destination, image, space, *options);
    data = LXImageDestinationFinalize(destination, &reason);
  }
  if (data && missing.rects.empty()) return data;
  return fail(error, NotWritten, kText, missing.error ? missing.error : reason);
} catch (const std::bad_alloc&) {
  return fail(error, NotWritten, "there is not enough memory for the data representation.");
}

bool write(const char* name, const Ref<BWURL>& url, Ref<BWError>* error,
           const std::function<Ref<BWData>(Ref<BWError>*)>& make) {
  Ref<BWError> reason;
  const auto data = make(&reason);
  if (data && !url->isFileURL())
    reason = because("The URL is not that of a file, as BWURL::fileURLWithPath makes.");
  else if (data && data->writeToFile(url->path(), &reason))
    return true;
  if (!data && reason->code() < NotWritten) {  // the image or the space is at fault, not the file
    if (error) *error = reason;
  } else {
    fail(error, NotWritten, bwFormat("failed to write %s data to file.", name), reason);
  }
  return false;
}

bool isGray(const Ref<LXColorSpace>& space) { return LXColorSpaceGetModel(space) == kLXColorSpaceModelMonochrome; }

VL::PixelFormat opaqueFormatFor(const Ref<LXColorSpace>& space) {
  return isGray(space) ? VL::kVLFormatL8 : VL::kVLFormatRGBX8;
}

// The one that was asked for. Without one, that which keeps what the space and the image have: gray or colours, alpha,
// and more than 8 bits, or floats, where what the image came from has them and the new one can. Values below
// 0 and above 1 need floats.
VL::PixelFormat formatFor(VLFormat asked, const char* caller, const FileKind& kind, const VLImage& image,
                          const Ref<LXColorSpace>& space) {
  if (asked != kVLFormatNil) return VL::format_modernize(asked, caller);
  const SourceSamples samples(image);
  if (&kind == &kTIFF && (samples.isFloat || LXColorSpaceUsesExtendedRange(space)))
    return isGray(space)      ? image.isOpaque() ? VL::kVLFormatLf : VL::kVLFormatLAf
           : image.isOpaque() ? VL::kVLFormatRGBXf
                              : VL::kVLFormatRGBAf;
  const bool deep = samples.deep || LXColorSpaceIsHDR(space);  // 8 bits of so much light show bands
  if (image.isOpaque() && !deep) return opaqueFormatFor(space);
  if (isGray(space)) return !deep ? VL::kVLFormatLA8 : image.isOpaque() ? VL::kVLFormatL16 : VL::kVLFormatLA16;
  return !deep ? VL::kVLFormatRGBA8 : image.isOpaque() ? VL::kVLFormatRGBX16 : VL::kVLFormatRGBA16;
}

}  // namespace

#define VL_FILE_WITH_FORMAT(kind, text)                                                                            \
  Ref<BWData> VLContext::kind##RepresentationOfImage(const Ref<VLImage>& image, VLFormat format,                   \
                                                     const Ref<LXColorSpace>& space, const Ref<BWDictionary>& o,   \
                                                     Ref<BWError>* error) {                                        \
    return file(*this, k##kind, image, formatFor(format, #kind, k##kind, *image, space), space, o, error);         \
  }                                                                                                                \
  bool VLContext::write##kind##RepresentationOfImage(const Ref<VLImage>& image, const Ref<BWURL>& url, VLFormat f, \
                                                     const Ref<LXColorSpace>& space, const Ref<BWDictionary>& o,   \
                                                     Ref<BWError>* error) {                                        \
    return write(text, url, error, [&](auto* e) { return kind##RepresentationOfImage(image, f, space, o, e); });   \
  }
VL_FILE_WITH_FORMAT(PNG, "PNG")
VL_FILE_WITH_FORMAT(TIFF, "TIFF")
VL_FILE_WITH_FORMAT(HEIF, "HEIC")
#undef VL_FILE_WITH_FORMAT

Ref<BWData> VLContext::JPEGRepresentationOfImage(const Ref<VLImage>& image, const Ref<LXColorSpace>& space,
                                                 const Ref<BWDictionary>& options, Ref<BWError>* error) {
  return file(*this, kJPEG, image, opaqueFormatFor(space), space, options, error);
}
bool VLContext::writeJPEGRepresentationOfImage(const Ref<VLImage>& image, const Ref<BWURL>& url,
                                               const Ref<LXColorSpace>& space, const Ref<BWDictionary>& options,
                                               Ref<BWError>* error) {
  return write("JPEG", url, error, [&](auto* e) { return JPEGRepresentationOfImage(image, space, options, e); });
}

Ref<BWData> VLContext::OpenEXRRepresentationOfImage(const Ref<VLImage>& image, const Ref<BWDictionary>& options,
                                                    Ref<BWError>* error) {
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
  return file(*this, kOpenEXR, image, VL::kVLFormatRGBAh, linear, options, error);
}
bool VLContext::writeOpenEXRRepresentationOfImage(const Ref<VLImage>& image, const Ref<BWURL>& url,
                                                  const Ref<BWDictionary>& options, Ref<BWError>* error) {
  return write("OpenEXR", url, error, [&](auto* e) { return OpenEXRRepresentationOfImage(image, options, e); });
}

// 10 bits.

static uint32_t codeFor(const VLImage& image, bool gray) {
  if (gray) return image.isOpaque() ? 'L010' : 'LA16';
  // Where four pixels share a colour sample, those of an odd edge would share it with nothing, and turn pale.
  const bool even = std::fmod(image.extent().width, 2) == 0 && std::fmod(image.extent().height, 2) == 0;
  return image.isOpaque() && even ? 'xf20' : 'l64r';
}

static Ref<BWObject> lightLevel(float headroom) {
  const auto most = static_cast<uint16_t>(std::min(headroom * kLXFilmWhite + 0.5f, 65535.0f));
  const uint8_t bytes[] = {static_cast<uint8_t>(most >> 8), static_cast<uint8_t>(most), 0, 0};
  return BWData::withBytes(bytes, sizeof bytes);
}

// Whether some pixel of 16-bit components is not opaque. Alpha comes last.
static bool showsAlpha(const Ref<Plexa>& surface, size_t components) {
  bool shows = false;
  SurfaceApplyPlaneReadOnlyBlock(surface, [&](uint8_t* base, size_t, uint64_t width, uint64_t height, uint64_t row) {
    for (uint64_t y = 0; y < height && !shows; ++y) {
      const auto* pixels = reinterpret_cast<const uint16_t*>(base + y * row);
      for (uint64_t x = 0; x < width && !shows; ++x) shows = pixels[(x + 1) * components - 1] < UINT16_MAX;
    }
  });
  return shows;
}

// A buffer of the image's size, with what the encoder is to know of its pixels.
static Ref<DQPixelBuffer> bufferFor(const Ref<VLImage>& image, const Ref<LXColorSpace>& space) {
  const LXRect extent = image->extent();
  const auto buffer = DQPixelBufferCreate(static_cast<uint64_t>(extent.width), static_cast<uint64_t>(extent.height),
                                          codeFor(*image, isGray(space)));
  if (!buffer) return nullptr;
  const auto attributes = CreateColorAttributesForColorSpace(space);
  for (const auto& [key, value] : *attributes) buffer->setAttachment(key, value);
  if (LXColorSpaceIsHDR(space))
    buffer->setAttachment(kDQImageBufferYCbCrMatrixKey, kDQImageBufferYCbCrMatrix_ITU_R_2020);
  else if (!isGray(space))
    buffer->setAttachment(kDQImageBufferYCbCrMatrixKey, kDQImageBufferYCbCrMatrix_ITU_R_601_4);
  buffer->setAttachment(kDQImageBufferLXColorSpaceKey, Ref<BWObject>(space));
  if (!image->isOpaque())
    buffer->setAttachment(kDQImageBufferAlphaChannelModeKey, kDQImageBufferAlphaChannelMode_StraightAlpha);
  return buffer;
}

static Ref<BWDictionary> compressionOf(const VLImage& image, const Ref<BWDictionary>& options) {
  const auto orientation = (*image.properties())[kLXImagePropertyOrientation];
  Ref<BWDictionary> settings = {{kZRPhotoCompressionOption_ImageOrientation, orientation ? Any(orientation) : Any(1)}};
  if (const auto quality = (*options)[kLXImageDestinationLossyCompressionQuality]) {
    const Ref<BWDictionary> parameters = {{kZRPhotoQualityControllerParameter_QualityValue, quality}};
    settings->set(kZRPhotoCompressionOption_QualityControllerType, 3);
    settings->set(kZRPhotoCompressionOption_QualityControllerParameters, Ref<BWObject>(parameters));
  }
  return settings;
}

Ref<BWData> VLContext::HEIF10RepresentationOfImage(const Ref<VLImage>& image, const Ref<LXColorSpace>& space,
                                                   const Ref<BWDictionary>& options, Ref<BWError>* error) {
  const auto giveUp = [&](Failure code, const char* text, const Ref<BWError>& reason = nullptr) {
    vl_logger_api().log(BWLog::Error, "%{public}s %{public}s", "HEIF10RepresentationOfImage", text);
    return failAfterTelling(error, code, text, reason);
  };
  if (!hasExtent(*image)) return giveUp(PhotoWithoutExtent, "requires an image with a finite non-empty extent.");
  if (!VL::ColorSpace_is_RGB_or_Gray_and_supports_output(space.get()))
    return giveUp(PhotoInWrongSpace, "unsupported colorspace.");

  const auto buffer = bufferFor(image, space);
  if (!buffer) return giveUp(NoPixelBuffer, "failed to create a DQPixelBuffer.");
  Ref<BWError> reason;
  const auto destination = VLRenderDestination::withPixelBuffer(buffer);
  destination->setColorSpace(space);
  if (!startTaskToRender(image, image->extent(), destination, {}, &reason)->waitUntilCompleted(&reason))
    return giveUp(NotRendered, "failed to render image.", reason);
  const float headroom = storedHeadroom(*this, image, space, VLImage::imageWithDQPixelBuffer(buffer));
  if (headroom > 1 || (headroom == 1 && LXColorSpaceIsHDR(space)))
    buffer->setAttachment(kDQImageBufferContentLightLevelInfoKey, lightLevel(headroom));

  const work::PriorityScope priority(context_->priority());
  const auto session = ZRPhotoCompressionSessionCreate();
  if (!session) return giveUp(NoSession, "failed to create a PhotoCompressionSession.");
  if (ZRPhotoCompressionSessionOpenEmptyContainer(session, {{kZRPhotoCompressionContainerOption_Format, 0},
                                                            {kZRPhotoCompressionContainerOption_ImageCountHint, 1},
                                                            {kZRPhotoCompressionContainerOption_BackingType, 1}}))
    return giveUp(NotOpened, "failed to open the PhotoCompressionSession.");
  if (ZRPhotoCompressionSessionAddImage(session, compressionOf(*image, options), buffer))
    return giveUp(NotAdded, "failed to add image to the PhotoCompressionSession.");
  if (!image->isOpaque() && showsAlpha(buffer->plexa(), isGray(space) ? 2 : 4) &&
      ZRPhotoCompressionSessionAddAuxiliaryImage(session, kZRPhotoAuxiliaryAlpha, buffer))
    vl_logger_api().log(BWLog::Error,
                        "%{public}s failed to add alpha channel to the image to the PhotoCompressionSession.",
                        "HEIF10RepresentationOfImage");
  ZRPhotoCompressionSessionAddMetadataFromImageProperties(session, propertiesForFile(*image));
  const auto data = ZRPhotoCompressionSessionCloseContainerAndCopyBackingData(session, &reason);
  return data ? data : giveUp(NotClosed, "failed to close the PhotoCompressionSession.", reason);
}
bool VLContext::writeHEIF10RepresentationOfImage(const Ref<VLImage>& image, const Ref<BWURL>& url,
                                                 const Ref<LXColorSpace>& space, const Ref<BWDictionary>& options,
                                                 Ref<BWError>* error) {
  return canCreateDataRepresentation(*image, space, opaqueFormatFor(space), error) &&
         write("HEIC", url, error, [&](auto* e) { return HEIF10RepresentationOfImage(image, space, options, e); });
}
