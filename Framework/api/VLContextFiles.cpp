// Images as files.
#include "Codexa/ImageDestination.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLRenderDestination.h"
#include "color/color-space.h"
#include "core/log.h"
#include "format/pixel-format.h"

namespace {

// Encodes a VLImage as PNG, TIFF, HEIF, JPEG or OpenEXR, either as data in memory or as a file at
// a URL. Each public data method settles the pixel format and colour space, then calls file() with
// the FileKind of its encoder. There the image becomes an LXImage with a render callback, the
// image destination reads it, and data is returned only when no piece is left unrendered. The
// write methods go through write(), which calls the matching data method and stores the result.
constexpr const char* kDomain = "VLNonLocalizedDescriptionKey";
// The order counts: write() passes codes below NotWritten on unchanged, so a code for a fault of
// the image or the space has to stay below it.
enum Failure : int64_t { NoExtent = 1, WrongSpace = 2, NotWritten = 3 };

// The result is nullptr in every case, so a caller can report and leave in one statement, whatever
// Ref it returns. With a null error nothing is built. A reason is attached as the underlying
// error.
std::nullptr_t fail(Ref<BWError>* error, Failure code, const std::string& text, const Ref<BWError>& reason = nullptr) {
  if (!error) return nullptr;
  Ref<BWDictionary> info = {{kDomain, text}, {kBWLocalizedDescriptionKey, text}};
  if (reason) info->set(kBWUnderlyingErrorKey, Ref<BWObject>(reason));
  BWError::set(error, kDomain, code, info);
  return nullptr;
}

// fileProperties recognises a kind by its address, so hand it on by reference; a copy of kTIFF
// would no longer count as TIFF.
struct FileKind {
  const char* type;
  bool premultiplied;
  std::initializer_list<const char*> settings;  // of the options, for the encoder
};
const FileKind kTIFF{kLXImageTypeTIFF, true, {}}, kPNG{kLXImageTypePNG, false, {}},
    kOpenEXR{kLXImageTypeOpenEXR, false, {}},
    kJPEG{kLXImageTypeJPEG,
          true,
          {kLXImageDestinationLossyCompressionQuality, kLXImageDestinationEmbedThumbnail,
           kLXImagePropertyJPEGDictionary, kLXImagePropertyJPEGChromaSubsamplingX,
           kLXImagePropertyJPEGChromaSubsamplingY, kLXImageDestinationUseHardwareAcceleration}},
    kHEIF{kLXImageTypeHEIC,
          false,
          {kLXImageDestinationLossyCompressionQuality, kLXImageDestinationEmbedThumbnail,
           kLXImageDestinationUseHardwareAcceleration}};

// The pieces of a picture that failed to render and have not been rendered since.
struct Missing {
  std::vector<LXRect> rects;
  Ref<BWError> error;
  // A null error means the piece was rendered. That clears earlier failures lying wholly inside
  // it: a failed 100 by 100 piece is forgotten once 200 by 100 from the same origin succeeds, but
  // stays if only 50 by 100 does.
  void note(const LXRect& r, const Ref<BWError>& e) {
    if (e) {
      rects.push_back(r);
      error = e;
    } else {
      std::erase_if(rects, [&](const LXRect& missing) { return LXRectContainsRect(r, missing); });
    }
  }
};

Ref<BWDictionary> fileProperties(const FileKind& kind, const VLImage& image, VLFormat f, const BWDictionary& options) {
  auto properties = make<BWDictionary>();
  properties->addEntriesFrom(*image.properties());
  // These describe the source, while the encoder receives pixels in the format and space chosen by
  // the caller, so the old values must not go along.
  for (const char* key :
       {kLXImagePropertyDepth, kLXImagePropertyHasAlpha, kLXImagePropertyColorModel, kLXImagePropertyProfileName})
    properties->set(key, nullptr);
  // Only the keys listed for the kind are taken from the options, and they replace what the image
  // itself carried. Other options are ignored without an error.
  for (const char* key : kind.settings)
    if (const auto value = options[key]) properties->set(key, value);
  if (&kind == &kTIFF) {
    constexpr int kLZW = 5;
    auto tiff = make<BWDictionary>();
    tiff->addEntriesFrom(*as<BWDictionary>((*properties)[kLXImagePropertyTIFFDictionary]));
    // Other TIFF entries of the image are kept; only the compression is replaced, with LZW or, for
    // deep formats, null.
    tiff->set(kLXImagePropertyTIFFCompression, VL::format_is_deep(f) ? Any(nullptr) : Any(kLZW));
    properties->set(kLXImagePropertyTIFFDictionary, Ref<BWObject>(tiff));
  }
  return properties;
}

// Pixels are rendered while the encoder asks for them, so that a large picture is never in memory as a whole.
Ref<BWData> file(VLContext& context, const FileKind& kind, const Ref<VLImage>& image, VLFormat format,
                 const Ref<LXColorSpace>& space, const Ref<BWDictionary>& options, Ref<BWError>* error) {
  const LXRect extent = image->extent();
  if (LXRectIsEmpty(extent) || LXRectIsInfinite(extent)) {
    vl_logger_api().log(BWLog::Error, "%{public}s requires an image with a finite non-empty extent.", kind.type);
    return fail(error, NoExtent, "image extent must be finite and non-empty.");
  }
  if (!VLRenderDestination::_canHoldColorSpace(format, space) ||
      !(VL::format_is_luminance(format) || VL::format_is_rgb(format))) {
    vl_logger_api().log(BWLog::Error, "%{public}s unsupported colorspace.", kind.type);
    return fail(error, WrongSpace, "unsupported colorspace.");
  }
  constexpr const char* kText = "failed to create data representation.";
  // Has to outlive the block below: the render callback holds a reference to it and may run as
  // late as Finalize, when the encoder reads the pixels.
  Missing missing;
  Ref<BWError> reason;
  Ref<BWData> data;
  {
    // The argument true asks for rendering on demand, but makeLXImage still renders at once if the
    // context doesn't support it or the format has unpremultiplied alpha.
    const auto pixels = context.createLXImage(image, extent, format, kind.premultiplied, space, true,
                                              [&](LXRect r, const Ref<BWError>& e) { missing.note(r, e); });
    const auto destination = LXImageDestinationCreate(kind.type);
    if (!pixels || !destination) return fail(error, NotWritten, kText);
    LXImageDestinationAddImage(destination, pixels, fileProperties(kind, *image, format, *options));
    data = LXImageDestinationFinalize(destination, &reason);
  }
  // Data alone proves nothing, as the encoder may finish although a piece failed to render. A
  // render error is reported in preference to the encoder's own.
  if (data && missing.rects.empty()) return data;
  return fail(error, NotWritten, kText, missing.error ? missing.error : reason);
}

bool write(const char* name, const Ref<BWURL>& url, Ref<BWError>* error,
           const std::function<Ref<BWData>(Ref<BWError>*)>& make) {
  // A local error is passed even if the caller wants none, because the code is read below whenever
  // make returns no data.
  Ref<BWError> reason;
  const auto data = make(&reason);
  if (data && url->isFileURL() && data->writeToFile(url->path(), &reason)) return true;
  if (!data && reason->code() < NotWritten) {  // the image or the space is at fault, not the file
    if (error) *error = reason;
  } else {
    // Reached when encoding failed, the URL is no file URL or the writing failed. For a URL of
    // another kind there is no underlying error, since nothing was tried.
    fail(error, NotWritten, bwFormat("failed to write %s data to file.", name), reason);
  }
  return false;
}

// Neither format has alpha. Whether the space really fits is left to the check in file().
VLFormat formatForJPEG(const Ref<LXColorSpace>& space) {
  return LXColorSpaceGetModel(space) == kLXColorSpaceModelMonochrome ? VL::kVLFormatL8 : VL::kVLFormatRGBX8;
}

}  // namespace

// Defines the data method and the write method of one kind. The text appears only in the write
// error, so HEIF can be called HEIC there. The write method passes its format on as given, since
// the data method modernizes it.
#define VL_FILE_WITH_FORMAT(kind, text)                                                                            \
  Ref<BWData> VLContext::kind##RepresentationOfImage(const Ref<VLImage>& image, VLFormat format,                   \
                                                     const Ref<LXColorSpace>& space, const Ref<BWDictionary>& o,   \
                                                     Ref<BWError>* error) {                                        \
    return file(*this, k##kind, image, VL::format_modernize(format, #kind), space, o, error);                      \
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
  return file(*this, kJPEG, image, formatForJPEG(space), space, options, error);
}
bool VLContext::writeJPEGRepresentationOfImage(const Ref<VLImage>& image, const Ref<BWURL>& url,
                                               const Ref<LXColorSpace>& space, const Ref<BWDictionary>& options,
                                               Ref<BWError>* error) {
  return write("JPEG", url, error, [&](auto* e) { return JPEGRepresentationOfImage(image, space, options, e); });
}

Ref<BWData> VLContext::OpenEXRRepresentationOfImage(const Ref<VLImage>& image, const Ref<BWDictionary>& options,
                                                    Ref<BWError>* error) {
  // Format and space are fixed here, so callers can't choose them: half floats in an extended
  // linear space keep values below 0 and above 1.
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
  return file(*this, kOpenEXR, image, VL::kVLFormatRGBAh, linear, options, error);
}
bool VLContext::writeOpenEXRRepresentationOfImage(const Ref<VLImage>& image, const Ref<BWURL>& url,
                                                  const Ref<BWDictionary>& options, Ref<BWError>* error) {
  return write("OpenEXR", url, error, [&](auto* e) { return OpenEXRRepresentationOfImage(image, options, e); });
}
