/*
 * Gathers one picture with its properties and auxiliary data, and hands them to the writer of the
 * chosen file format. The format is looked up by type at creation and again at the end. Pixels may
 * be computed only while the writer runs, so errors from their source are gathered there too.
 */
#include "Codexa/ImageDestination.h"

#include "Codexa/FileFormat.h"
#include "Codexa/ImageRows.h"
#include "Codexa/Metadata/FileMetadata.h"
#include "Work/DefaultFPEnvironment.h"

BW_CLASS_IMPLEMENT(LXImageDestination, BWObject)

static const LXFileFormat* formatOf(std::string_view type) {
  for (auto& format : LXFileFormats())
    if (format.type == type) return &format;
  return nullptr;
}

Ref<LXImageDestination> LXImageDestinationCreate(std::string_view type) {
  const auto* format = formatOf(type);
  // A format that has no writer gives null, just like an unknown type.
  return format && format->write ? make<LXImageDestination>(std::string(type)) : nullptr;
}

void LXImageDestinationAddImage(const Ref<LXImageDestination>& d, const Ref<LXImage>& image,
                                const Ref<BWDictionary>& properties) {
  if (!d) return;
  d->image = image ? LXPlainImage(image) : nullptr;
  d->properties = properties;
  // Works on the destination as a whole, so image and properties have to be stored first.
  if (d->image) d->properties = LXPropertiesAsItLies(LXPictureOf(*d));
}

void LXImageDestinationAddAuxiliaryDataInfo(const Ref<LXImageDestination>& d, std::string_view type,
                                            const Ref<BWDictionary>& info) {
  if (d && info) d->auxiliaries.push_back({std::string(type), info});
}

Ref<BWData> LXImageDestinationFinalize(const Ref<LXImageDestination>& d, Ref<BWError>* error) try {
  if (!d || !d->image) return LXImageFail(error, kLXImageErrorNoPixels, "There is no picture to write.");
  const work::DefaultFPEnvironment fpEnvironment;
  const LXBandByBandScope scope;
  const auto data = formatOf(d->type())->write(*d, error);
  // If nothing was written, the image source's own error, where there is one, replaces the
  // writer's.
  const auto reason = data ? nullptr : LXImageProviderGetError(d->image->imageProvider());
  if (error && reason) *error = reason;
  return data;
} catch (const std::bad_alloc&) {
  // Lack of memory is left to the caller, while other exceptions become an ordinary error.
  throw;
} catch (const std::exception& e) {  // thrown while the image's pixels were computed
  return LXImageFail(error, kLXImageErrorNoPixels, bwFormat("The picture can't give its pixels: %s", e.what()));
} catch (...) {
  return LXImageFail(error, kLXImageErrorNoPixels, "The picture can't give its pixels.");
}
