/*
 * Reports why an image file can't be made, and writes finished data to disk. The checks of extent
 * and colour space fill in an error of their own. writeFile() calls the function that makes the
 * data, then writes the result, and passes on an error of those checks as it is or wraps other
 * causes in a new one. All errors made here share one domain.
 */
#include "Velorin/context/file-writing.h"

#include "Velorin/VLRenderDestination.h"
#include "core/log.h"
#include "format/pixel-format.h"

// Serves both as the domain of the errors and as a key for their text.
static constexpr const char* kDomain = "VLNonLocalizedDescriptionKey";

static Ref<BWDictionary> account(const std::string& text, const Ref<BWError>& reason) {
  Ref<BWDictionary> info = {{kDomain, text}, {kBWLocalizedDescriptionKey, text}};
  if (reason) info->set(kBWUnderlyingErrorKey, Ref<BWObject>(reason));
  return info;
}

std::nullptr_t fail(Ref<BWError>* error, FileFailure code, const std::string& text, const Ref<BWError>& reason) {
  BWError::set(error, kDomain, int64_t(code), account(text, reason));
  return nullptr;
}

std::nullptr_t failAfterTelling(Ref<BWError>* error, FileFailure code, const std::string& text,
                                const Ref<BWError>& reason) {
  BWError::fill(error, kDomain, int64_t(code), account(text, reason));
  return nullptr;
}

Ref<BWError> because(const char* text) {
  Ref<BWError> reason;
  BWError::fill(&reason, kDomain, int64_t(FileFailure::NotWritten), text);
  return reason;
}

bool hasExtent(const VLImage& image) { return !LXRectIsEmpty(image.extent()) && !LXRectIsInfinite(image.extent()); }

bool canCreateDataRepresentation(const VLImage& image, const Ref<LXColorSpace>& space, VL::PixelFormat format,
                                 Ref<BWError>* error) {
  if (!hasExtent(image)) {
    vl_logger_api().log(BWLog::Error, "%{public}s requires an image with a finite non-empty extent.", __func__);
    failAfterTelling(error, FileFailure::NoExtent, "image extent must be finite and non-empty.");
    return false;
  }
  // Two conditions must hold: the format can store the colour space, and it is luminance or RGB.
  if (!VLRenderDestination::_canHoldColorSpace(format, space) ||
      !(VL::format_is_luminance(format) || VL::format_is_rgb(format))) {
    vl_logger_api().log(BWLog::Error, "%{public}s unsupported colorspace.", __func__);
    failAfterTelling(error, FileFailure::WrongSpace, "unsupported colorspace.");
    return false;
  }
  return true;
}

bool writeFile(const char* name, const Ref<BWURL>& url, Ref<BWError>* error,
               const std::function<Ref<BWData>(Ref<BWError>*)>& make) {
  Ref<BWError> reason;
  const auto data = make(&reason);
  // Three outcomes: data for a URL that isn't a file gets a reason made here, a successful write
  // returns at once, and a failed write leaves its reason for the code below.
  if (data && !url->isFileURL())
    reason = because("The URL is not that of a file, as BWURL::fileURLWithPath makes.");
  else if (data && data->writeToFile(url->path(), &reason))
    return true;
  // Codes 1 and 2 reach the caller unchanged. A code from 3 up, such as NotRendered, becomes the
  // underlying error of a NotWritten.
  if (!data && reason->code() < int64_t(FileFailure::NotWritten)) {  // the image or the space is at fault, not the file
    if (error) *error = reason;
  } else {
    fail(error, FileFailure::NotWritten, bwFormat("failed to write %s data to file.", name), reason);
  }
  return false;
}

bool isGray(const Ref<LXColorSpace>& space) { return LXColorSpaceGetModel(space) == kLXColorSpaceModelMonochrome; }

VL::PixelFormat opaqueFormatFor(const Ref<LXColorSpace>& space) {
  return isGray(space) ? VL::kVLFormatL8 : VL::kVLFormatRGBX8;
}
