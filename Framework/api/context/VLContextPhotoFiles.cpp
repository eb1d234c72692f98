// Writes HEIF files with 10 bits.
#include <algorithm>
#include <cmath>

#include "Codexa/ImageDestination.h"
#include "Codexa/PhotoCompression.h"
#include "Lattix/Color/FilmLight.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "Velorin/context/file-writing.h"
#include "Velorin/context/stored-headroom.h"
#include "Velorin/image/properties-for-file.h"
#include "Work/Priority.h"
#include "color/color-space.h"
#include "color/color-tags.h"
#include "core/log.h"
#include "device/context.h"
#include "surface/planes.h"

// The two codes for images with alpha must keep 16 bits per component with alpha last, because
// showsAlpha() reads the buffer that way.
static uint32_t codeFor(const VLImage& image, bool gray) {
  if (gray) return image.isOpaque() ? 'L010' : 'LA16';
  // With 4:2:0 chroma, the last pixels of an odd width or height would share their chroma with pixels outside the
  // image, and turn pale.
  const bool even = std::fmod(image.extent().width, 2) == 0 && std::fmod(image.extent().height, 2) == 0;
  // An opaque image of 100 x 100 gets 'xf20'; one of 101 x 100 gets 'l64r', as does an extent with
  // a fraction.
  return image.isOpaque() && even ? 'xf20' : 'l64r';
}

static Ref<BWObject> lightLevel(float headroom) {
  // Adds a half to round to the nearest integer, and limits the value before the cast, since a
  // float beyond the range of uint16_t has no defined result.
  const auto most = static_cast<uint16_t>(std::min(headroom * kLXFilmWhite + 0.5f, 65535.0f));
  // The higher byte comes first: 1000 is stored as 03 E8, followed by two zeros.
  const uint8_t bytes[] = {static_cast<uint8_t>(most >> 8), static_cast<uint8_t>(most), 0, 0};
  return BWData::withBytes(bytes, sizeof bytes);
}

// Whether some pixel isn't opaque. Components have 16 bits, and alpha is the last one.
static bool showsAlpha(const Ref<Plexa>& surface, size_t components) {
  // Ends both loops at the first pixel that isn't opaque.
  bool shows = false;
  SurfaceApplyPlaneReadOnlyBlock(surface, [&](uint8_t* base, size_t, uint64_t width, uint64_t height, uint64_t row) {
    for (uint64_t y = 0; y < height && !shows; ++y) {
      // The row length is in bytes and may include padding, so rows are stepped in bytes before
      // the cast.
      const auto* pixels = reinterpret_cast<const uint16_t*>(base + y * row);
      // With 4 components, alpha is at index 3 for the first pixel and 7 for the second.
      for (uint64_t x = 0; x < width && !shows; ++x) shows = pixels[(x + 1) * components - 1] < UINT16_MAX;
    }
  });
  return shows;
}

// Makes a buffer of the image's size, with the attributes of its pixels that the encoder needs.
static Ref<DQPixelBuffer> bufferFor(const Ref<VLImage>& image, const Ref<LXColorSpace>& space) {
  // The extent must be finite and not empty, which the caller checks, because its size is
  // converted to integers.
  const LXRect extent = image->extent();
  const auto buffer = DQPixelBufferCreate(static_cast<uint64_t>(extent.width), static_cast<uint64_t>(extent.height),
                                          codeFor(*image, isGray(space)));
  if (!buffer) return nullptr;
  // The attributes of the colour space go first, so that the matrix chosen below has the last
  // word. Gray spaces that aren't HDR get no matrix here.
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

// Orientation falls back to 1, the upright one, if the image has none. Without a quality in the
// options no quality controller is set, and the choice is left to the encoder.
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

// Renders into a pixel buffer, measures the result, and gives the same buffer to the encoder. Each
// step needs the one before it, and a failure ends the method through giveUp(), which logs the
// text and reports the error.
Ref<BWData> VLContext::HEIF10RepresentationOfImage(const Ref<VLImage>& image, const Ref<LXColorSpace>& space,
                                                   const Ref<BWDictionary>& options, Ref<BWError>* error) {
  const auto giveUp = [&](FileFailure code, const char* text, const Ref<BWError>& reason = nullptr) {
    vl_logger_api().log(BWLog::Error, "%{public}s %{public}s", "HEIF10RepresentationOfImage", text);
    return failAfterTelling(error, code, text, reason);
  };
  if (!hasExtent(*image))
    return giveUp(FileFailure::PhotoWithoutExtent, "requires an image with a finite non-empty extent.");
  if (!VL::ColorSpace_is_RGB_or_Gray_and_supports_output(space.get()))
    return giveUp(FileFailure::PhotoInWrongSpace, "unsupported colorspace.");

  const auto buffer = bufferFor(image, space);
  if (!buffer) return giveUp(FileFailure::NoPixelBuffer, "failed to create a DQPixelBuffer.");
  Ref<BWError> reason;
  const auto destination = VLRenderDestination::withPixelBuffer(buffer);
  destination->setColorSpace(space);
  // Waits for the pixels, because the headroom, the search for alpha and the encoder read the
  // buffer afterwards.
  if (!startTaskToRender(image, image->extent(), destination, {}, &reason)->waitUntilCompleted(&reason))
    return giveUp(FileFailure::NotRendered, "failed to render image.", reason);
  // Measured on the rendered buffer, and attached before the buffer is added to the session. A
  // headroom of exactly 1 is recorded for HDR spaces but left out for others.
  const float headroom = storedHeadroom(*this, image, space, VLImage::imageWithDQPixelBuffer(buffer));
  if (headroom > 1 || (headroom == 1 && LXColorSpaceIsHDR(space)))
    buffer->setAttachment(kDQImageBufferContentLightLevelInfoKey, lightLevel(headroom));

  // Covers the encoding; the rendering is over by now.
  const work::PriorityScope priority(context_->priority());
  const auto session = ZRPhotoCompressionSessionCreate();
  if (!session) return giveUp(FileFailure::NoSession, "failed to create a PhotoCompressionSession.");
  // The session's functions return a status, in which anything but 0 is a failure.
  if (ZRPhotoCompressionSessionOpenEmptyContainer(session, {{kZRPhotoCompressionContainerOption_Format, 0},
                                                            {kZRPhotoCompressionContainerOption_ImageCountHint, 1},
                                                            {kZRPhotoCompressionContainerOption_BackingType, 1}}))
    return giveUp(FileFailure::NotOpened, "failed to open the PhotoCompressionSession.");
  if (ZRPhotoCompressionSessionAddImage(session, compressionOf(*image, options), buffer))
    return giveUp(FileFailure::NotAdded, "failed to add image to the PhotoCompressionSession.");
  // The tests run from cheap to costly, and the last one does the work of adding alpha. An image
  // that might be transparent but has only opaque pixels gets no alpha image. If adding fails, the
  // file is still made, without alpha, and the failure is just logged.
  if (!image->isOpaque() && showsAlpha(buffer->plexa(), isGray(space) ? 2 : 4) &&
      ZRPhotoCompressionSessionAddAuxiliaryImage(session, kZRPhotoAuxiliaryAlpha, buffer))
    vl_logger_api().log(BWLog::Error,
                        "%{public}s failed to add alpha channel to the image to the PhotoCompressionSession.",
                        "HEIF10RepresentationOfImage");
  // Metadata has to be added before the container is closed, which yields the finished data.
  ZRPhotoCompressionSessionAddMetadataFromImageProperties(session, propertiesForFile(*image));
  const auto data = ZRPhotoCompressionSessionCloseContainerAndCopyBackingData(session, &reason);
  return data ? data : giveUp(FileFailure::NotClosed, "failed to close the PhotoCompressionSession.", reason);
}
bool VLContext::writeHEIF10RepresentationOfImage(const Ref<VLImage>& image, const Ref<BWURL>& url,
                                                 const Ref<LXColorSpace>& space, const Ref<BWDictionary>& options,
                                                 Ref<BWError>* error) {
  // Checks the request before writeFile() is called, so a refused image doesn't get as far as the
  // URL.
  return canCreateDataRepresentation(*image, space, opaqueFormatFor(space), error) &&
         writeFile("HEIC", url, error, [&](auto* e) { return HEIF10RepresentationOfImage(image, space, options, e); });
}
