// Writes images as files.
#include "Codexa/ImageDestination.h"
#include "Velorin/VLContext.h"
#include "Velorin/context/auxiliary-images.h"
#include "Velorin/context/file-writing.h"
#include "Velorin/image/properties-for-file.h"
#include "Velorin/image/source-samples.h"
#include "Work/Priority.h"
#include "device/context.h"
#include "format/pixel-format.h"
#include "image/image.h"

namespace {

// How file() treats one type of file. Some code compares the address of a kind with that of kTIFF,
// so pass the constants below by reference and not copies of them.
struct FileKind {
  const char* type;
  bool premultiplied, withAuxiliaries;
  std::initializer_list<const char*> settings;  // options that are passed to the encoder
};
// Options that a kind doesn't list in its settings aren't copied to the encoder's properties: a
// compression quality has an effect on JPEG and HEIF, but isn't passed on for PNG, TIFF or
// OpenEXR.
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
  // Whether the picture is complete depends on this list and not on the error, which stays set
  // after the failed pieces have been rendered again.
  std::vector<LXRect> rects;
  Ref<BWError> error;
  // Called after a piece was rendered, with a null error if that succeeded.
  void note(const LXRect& r, const Ref<BWError>& e) {
    if (e) {
      rects.push_back(r);
      error = e;
    } else {
      // A later success clears the failures that lie wholly inside it. If 0 to 100 and 100 to 200
      // failed, a success for 0 to 150 removes the first and keeps the second.
      std::erase_if(rects, [&](const LXRect& missing) { return LXRectContainsRect(r, missing); });
    }
  }
};

Ref<BWDictionary> fileProperties(const FileKind& kind, const VLImage& image, VL::PixelFormat f,
                                 const BWDictionary& options) {
  // Starts from the properties of the image and clears those that describe the pixels of its
  // source, because the file gets a format and a profile of its own.
  const auto properties = propertiesForFile(image);
  for (const char* key :
       {kLXImagePropertyDepth, kLXImagePropertyHasAlpha, kLXImagePropertyColorModel, kLXImagePropertyProfileName})
    properties->set(key, nullptr);
  // The caller's values are set last and so take the place of properties with the same key.
  // Options that are absent leave the image's property alone.
  for (const char* key : kind.settings)
    if (const auto value = options[key]) properties->set(key, value);
  if (&kind == &kTIFF) {
    constexpr int kLZW = 5;
    // The entries are copied to a new dictionary, so that setting the compression doesn't change
    // the one that came with the image. Deep formats get no LZW: RGBA8 is written with it, RGBA16
    // without.
    auto tiff = make<BWDictionary>();
    tiff->addEntriesFrom(*as<BWDictionary>((*properties)[kLXImagePropertyTIFFDictionary]));
    tiff->set(kLXImagePropertyTIFFCompression, VL::format_is_deep(f) ? Any(nullptr) : Any(kLZW));
    properties->set(kLXImagePropertyTIFFDictionary, Ref<BWObject>(tiff));
  }
  return properties;
}

// Returns a context for writing one file. If the application's context is aborted, so is this one, even between two
// renders.
Ref<VLContext> contextForFile(VLContext& clients) {
  // The internal context must exist; file() tests that before it calls this.
  const VL::Context* const own = clients._internalContext().get();
  if (own->deviceRemoved) return Ref<VLContext>(&clients);  // the application's context reports why it can't render
  const Ref<VLContext> context = clients._createClone();
  // Files are rendered with a clone, which is tied here to the abort state of the application's
  // context.
  if (context) context->_internalContext()->abortWith(*own, true);
  return context;
}

// Pixels are rendered while the encoder asks for them, so that a large image is never in memory as a whole.
Ref<BWData> file(VLContext& context, const FileKind& kind, const Ref<VLImage>& image, VL::PixelFormat format,
                 const Ref<LXColorSpace>& space, const Ref<BWDictionary>& options, Ref<BWError>* error) try {
  // Pictures that can't be stored are refused before anything is allocated or rendered, and the
  // check fills in the error.
  if (!canCreateDataRepresentation(*image, space, format, error)) return nullptr;
  constexpr const char* kText = "failed to create data representation.";
  const VL::Context* const own = context._internalContext().get();
  if (!own) return fail(error, FileFailure::NotWritten, kText, because("There is no VLContext."));
  // Holds until the function returns, and so covers the rendering that the encoder sets off as
  // well as the encoding.
  const work::PriorityScope priority(own->priority());
  // These outlive the block below, because the callback refers to the list for as long as the
  // picture can ask for pixels.
  Missing missing;
  Ref<BWError> reason;
  Ref<BWData> data;
  {
    // The block releases the picture, the encoder and the clone before the outcome is judged.
    const auto renderer = contextForFile(context);
    // Asks for a deferred image: its pixels are requested in pieces, and the callback notes how
    // each piece went.
    const auto pixels = renderer->createLXImage(image, image->extent(), format, kind.premultiplied, space, true,
                                                [&](LXRect r, const Ref<BWError>& e) { missing.note(r, e); });
    const auto destination = LXImageDestinationCreate(kind.type);
    if (!pixels || !destination) return fail(error, FileFailure::NotWritten, kText);
    LXImageDestinationAddImage(destination, pixels, fileProperties(kind, *image, format, *options));
    // Auxiliary images use the caller's context and not the clone.
    if (kind.withAuxiliaries) addAuxiliaryImages(context, destination, image, space, *options);
    data = LXImageDestinationFinalize(destination, &reason);
  }
  // The encoder can finish although pieces of the picture failed. Data alone is therefore no proof
  // of success, and such a file is dropped.
  if (data && missing.rects.empty()) return data;
  // A rendering error is preferred to the encoder's, since a missing piece can be what made the
  // encoder fail.
  return fail(error, FileFailure::NotWritten, kText, missing.error ? missing.error : reason);
} catch (const std::bad_alloc&) {
  // Running out of memory at any step above becomes an ordinary error, so the exception doesn't
  // reach the application.
  return fail(error, FileFailure::NotWritten, "there is not enough memory for the data representation.");
}

// Returns the format that was asked for. By default it is one that keeps what the colour space and the image have: gray
// or colours, alpha, and more than 8 bits, or floats, if the sources have them and this kind of file can store them.
// Values below 0 and above 1 need floats.
VL::PixelFormat formatFor(VLFormat asked, const char* caller, const FileKind& kind, const VLImage& image,
                          const Ref<LXColorSpace>& space) {
  // An explicit format is taken as given, whatever the image or the colour space holds.
  if (asked != kVLFormatNil) return VL::format_modernize(asked, caller);
  const SourceSamples samples(image);
  // Floats are chosen for TIFF alone. The other kinds that come here go on to 8 or 16 bits.
  if (&kind == &kTIFF && (samples.isFloat || LXColorSpaceUsesExtendedRange(space)))
    return isGray(space)      ? image.isOpaque() ? VL::kVLFormatLf : VL::kVLFormatLAf
           : image.isOpaque() ? VL::kVLFormatRGBXf
                              : VL::kVLFormatRGBAf;
  const bool deep = samples.deep || LXColorSpaceIsHDR(space);  // HDR with 8 bits would show banding
  // Opaque pictures with 8 bits leave here. In the lines below, an opaque one is therefore deep,
  // and one that isn't deep has alpha.
  if (image.isOpaque() && !deep) return opaqueFormatFor(space);
  if (isGray(space)) return !deep ? VL::kVLFormatLA8 : image.isOpaque() ? VL::kVLFormatL16 : VL::kVLFormatLA16;
  // An RGB image with deep sources gets RGBX16 if it is opaque and RGBA16 if not. With 8-bit
  // sources and a colour space that isn't HDR, the one with alpha gets RGBA8.
  return !deep ? VL::kVLFormatRGBA8 : image.isOpaque() ? VL::kVLFormatRGBX16 : VL::kVLFormatRGBA16;
}

}  // namespace

// Defines two methods for one kind: one returns the data, the other writes it to a URL by handing
// the first to writeFile() as a callback. The kind's name must match a constant with the prefix k.
// The text is separate because it can differ from that name, as HEIF and HEIC do.
#define VL_FILE_WITH_FORMAT(kind, text)                                                                              \
  Ref<BWData> VLContext::kind##RepresentationOfImage(const Ref<VLImage>& image, VLFormat format,                     \
                                                     const Ref<LXColorSpace>& space, const Ref<BWDictionary>& o,     \
                                                     Ref<BWError>* error) {                                          \
    return file(*this, k##kind, image, formatFor(format, #kind, k##kind, *image, space), space, o, error);           \
  }                                                                                                                  \
  bool VLContext::write##kind##RepresentationOfImage(const Ref<VLImage>& image, const Ref<BWURL>& url, VLFormat f,   \
                                                     const Ref<LXColorSpace>& space, const Ref<BWDictionary>& o,     \
                                                     Ref<BWError>* error) {                                          \
    return writeFile(text, url, error, [&](auto* e) { return kind##RepresentationOfImage(image, f, space, o, e); }); \
  }
VL_FILE_WITH_FORMAT(PNG, "PNG")
VL_FILE_WITH_FORMAT(TIFF, "TIFF")
VL_FILE_WITH_FORMAT(HEIF, "HEIC")
#undef VL_FILE_WITH_FORMAT

Ref<BWData> VLContext::JPEGRepresentationOfImage(const Ref<VLImage>& image, const Ref<LXColorSpace>& space,
                                                 const Ref<BWDictionary>& options, Ref<BWError>* error) {
  // JPEG stores no alpha, so the format follows from the colour space and the caller has no say in
  // it.
  return file(*this, kJPEG, image, opaqueFormatFor(space), space, options, error);
}
bool VLContext::writeJPEGRepresentationOfImage(const Ref<VLImage>& image, const Ref<BWURL>& url,
                                               const Ref<LXColorSpace>& space, const Ref<BWDictionary>& options,
                                               Ref<BWError>* error) {
  return writeFile("JPEG", url, error, [&](auto* e) { return JPEGRepresentationOfImage(image, space, options, e); });
}

Ref<BWData> VLContext::OpenEXRRepresentationOfImage(const Ref<VLImage>& image, const Ref<BWDictionary>& options,
                                                    Ref<BWError>* error) {
  // Callers choose neither format nor colour space here. Extended linear sRGB in floats keeps
  // values below 0 and above 1.
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
  return file(*this, kOpenEXR, image, VL::kVLFormatRGBAh, linear, options, error);
}
bool VLContext::writeOpenEXRRepresentationOfImage(const Ref<VLImage>& image, const Ref<BWURL>& url,
                                                  const Ref<BWDictionary>& options, Ref<BWError>* error) {
  return writeFile("OpenEXR", url, error, [&](auto* e) { return OpenEXRRepresentationOfImage(image, options, e); });
}
