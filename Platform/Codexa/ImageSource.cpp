#include "Codexa/ImageSource.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <stdexcept>
#include <system_error>

#include "Codexa/DecodedPixels.h"
#include "Codexa/FileFormat.h"
#include "Codexa/OtherFormats.h"
#include "Codexa/RAW/DNGTags.h"
#include "Codexa/RAW/RAWFile.h"
#include "Codexa/RAWDecoding.h"
#include "Work/DefaultFPEnvironment.h"

BW_CLASS_IMPLEMENT(LXImageSource, BWObject)

LXImageSource::LXImageSource() = default;
LXImageSource::LXImageSource(std::string type, std::unique_ptr<LXFileReader> reader, Ref<BWDictionary> options)
    : type_(std::move(type)), reader_(std::move(reader)), options_(std::move(options)) {}
LXImageSource::~LXImageSource() = default;

// Calls `f`. If that runs out of memory, returns nil and reports an error.
template <class F>
static auto unlessMemoryLacks(Ref<BWError>* error, F&& f) -> decltype(f()) {
  const work::DefaultFPEnvironment fpEnvironment;
  try {
    return f();
  } catch (const std::bad_alloc&) {
  } catch (const std::length_error&) {
  } catch (const std::system_error&) {  // a library couldn't start a thread
  }
  return LXImageFail(error, kLXImageErrorNoMemory, "There is no memory for the picture.");
}

static Ref<LXImageSource> sourceOf(const Ref<BWData>& data, const Ref<BWDictionary>& options, Ref<BWError>* error) {
  if (!data) return LXImageFail(error, kLXImageErrorNoPixels, "There are no data to read an image from.");
  if (data->length() == 0) return LXImageFail(error, kLXImageErrorDamaged, "The image file is empty.");
  const auto formats = LXFileFormats();
  const auto format = std::ranges::find_if(formats, [&](auto& f) { return f.matches && f.matches(*data); });
  Ref<BWError> noRAW;
  if (format == formats.end() || LXIsTIFF(*data))
    if (auto reader = LXOpenRAW(data, &noRAW))
      return make<LXImageSource>(kLXImageTypeCameraRAW, std::move(reader), options);
  // If the RAW data can't be read, report that: the TIFF reader would take the file's preview for the image.
  if (noRAW && LXIsTIFF(*data) && LXTIFFIsRAW(*data))
    return LXImageFail(error, LXImageError(noRAW->code()), noRAW->localizedDescription());
  const auto other = format == formats.end() ? LXNameOfOtherFormat(*data) : std::string_view();
  if (!other.empty())
    return LXImageFail(error, kLXImageErrorUnknownType, "Files in the format " + std::string(other) + " aren't read.");
  if (format == formats.end())
    return LXImageFail(
        error, kLXImageErrorUnknownType,
        "The data are no image file of a known kind." + (noRAW ? " " + noRAW->localizedDescription() : std::string()));
  auto reader = format->open(data, error);
  return reader ? make<LXImageSource>(format->type, std::move(reader), options) : nullptr;
}

Ref<LXImageSource> LXImageSourceCreateWithData(const Ref<BWData>& data, const Ref<BWDictionary>& options,
                                               Ref<BWError>* error) {
  return unlessMemoryLacks(error, [&] { return sourceOf(data, options, error); });
}

Ref<LXImageSource> LXImageSourceCreateWithURL(const Ref<BWURL>& url, const Ref<BWDictionary>& options,
                                              Ref<BWError>* error) {
  if (!url->isFileURL()) return LXImageFail(error, kLXImageErrorUnsupported, "Only files can be read.");
  const auto data = BWData::withContentsOfFile(url->path(), BWData::Reading::Copied, error);
  if (!data) return nullptr;
  Ref<BWError> logged;  // with the file's name, as the caller takes no error
  const auto source = LXImageSourceCreateWithData(data, options, error ? error : &logged);
  if (logged) LXImageFail(nullptr, LXImageError(logged->code()), url->path() + ": " + logged->localizedDescription());
  return source;
}

std::string_view LXImageSourceGetType(const Ref<LXImageSource>& s) { return s->type(); }

size_t LXImageSourceGetCount(const Ref<LXImageSource>& s) { return s ? s->reader().count() : 0; }

static bool has(const Ref<LXImageSource>& s, size_t index) { return index < LXImageSourceGetCount(s); }

static bool has(const Ref<LXImageSource>& s, size_t index, Ref<BWError>* error) {
  if (has(s, index)) return true;
  // If the source is nil, its creation has already reported why, maybe in the same error.
  if (s || (error && !*error)) LXImageFail(error, kLXImageErrorNoPixels, "The file has no such picture.");
  return false;
}

static bool asksForSensor(const Ref<LXImageSource>& s, const Ref<BWDictionary>& options) {
  return LXImageTypeIsRAW(s->type()) && (*options)[kLXImageSourceRawReconstructionDefaults]->boolValue();
}

Ref<BWDictionary> LXImageSourceCopyPropertiesAtIndex(const Ref<LXImageSource>& s, size_t index,
                                                     const Ref<BWDictionary>& options, Ref<BWError>* error) {
  if (!has(s, index)) return nullptr;
  return unlessMemoryLacks(error, [&] {
    return asksForSensor(s, options) ? s->reader().sensorProperties(options) : s->reader().properties(index);
  });
}

namespace {

// An image as its decoder reduced it. If the original sides aren't multiples of the factor, the last row and column
// cover less than a whole pixel, and `size` is fractional.
struct Decoded {
  Decoded(const LXFileReader& reader, size_t index, size_t factor, LXSize whole, Ref<BWError>* error)
      : image(reader.image(index, factor, error)) {
    if (!image) return;
    const auto sideOf = [](double a, double b) { return static_cast<size_t>(std::max(a, b)); };
    const size_t side = std::max(image->width(), image->height());
    while (done < factor && side < sideOf(whole.width, whole.height) / done) done *= 2;
    const auto covered = [&](double of, size_t count) {
      return std::min(of / static_cast<double>(done), static_cast<double>(count));
    };
    size = {covered(whole.width, image->width()), covered(whole.height, image->height())};
  }
  const Ref<LXImage> image;
  size_t done = 1;  // the factor by which the decoder has reduced the image
  LXSize size{};
};

LXSize sizeOf(const LXFileReader& reader, size_t index) {
  // Reading all properties of a photo can take longer than decoding its pixels.
  if (const auto form = reader.form(index))
    return {static_cast<double>(form->width), static_cast<double>(form->height)};
  const auto properties = reader.properties(index);
  return {(*properties)[kLXImagePropertyPixelWidth]->doubleValue(),
          (*properties)[kLXImagePropertyPixelHeight]->doubleValue()};
}

Ref<LXImage> orNoMemory(Ref<LXImage> image, Ref<BWError>* error) {
  return image ? image : LXImageFail(error, kLXImageErrorNoMemory, "There is no memory for the picture.");
}

// Reduces an image that was decoded at about the wanted size to exactly that.
Ref<LXImage> reduced(const Decoded& decoded, size_t width, size_t height, Ref<BWError>* error) {
  const auto& image = decoded.image;
  if (!image || (image->width() <= width && image->height() <= height)) return image;
  return orNoMemory(LXImageCreateReduced(image, decoded.size, width, height), error);
}

// Reduces the image by `factor`, with the pixel grid aligned to the lower left corner, which is the origin. Decoders
// align it to the top, which is the same only if the height is a multiple of the factor. Otherwise they do a part of
// the reduction, and the rest is done here.
Ref<LXImage> subsampled(const LXFileReader& reader, size_t index, size_t factor, Ref<BWError>* error) {
  const LXSize whole = sizeOf(reader, index);
  const bool isLeftOver = static_cast<size_t>(whole.height) % factor;
  const Decoded decoded(reader, index, isLeftOver ? factor / 2 : factor, whole, error);
  if (!decoded.image || decoded.done == factor) return decoded.image;
  const double step = static_cast<double>(factor) / static_cast<double>(decoded.done);
  return orNoMemory(LXImageCreateSubsampled(decoded.image, step, decoded.size.width, decoded.size.height), error);
}

}  // namespace

static int64_t subsampleFactor(const Ref<LXImageSource>& s, const Ref<BWDictionary>& options) {
  const auto asked = (*options)[kLXImageSourceSubsampleFactor];
  const int64_t factor = (asked ? asked : (*s->options())[kLXImageSourceSubsampleFactor])->integerValue();
  return factor == 2 || factor == 4 || factor == 8 ? factor : 1;
}

static Ref<LXImage> imageOf(const Ref<LXImageSource>& s, size_t index, const Ref<BWDictionary>& options,
                            Ref<BWError>* error) {
  if (asksForSensor(s, options)) return s->reader().sensorImage(error);
  const int64_t factor = subsampleFactor(s, options);
  if (factor == 1) return s->reader().image(index, 1, error);
  return subsampled(s->reader(), index, static_cast<size_t>(factor), error);
}

static Ref<LXImage> imageOnDemand(const Ref<LXImageSource>& s, size_t index, const Ref<BWDictionary>& options,
                                  Ref<BWError>* error) {
  const int64_t factor = subsampleFactor(s, options);
  const auto decode = [=](Ref<BWError>* reason) {
    return unlessMemoryLacks(reason,
                             [&] { return imageOf(s, index, {{kLXImageSourceSubsampleFactor, factor}}, reason); });
  };
  const auto now = (*options)[kLXImageSourceShouldCacheImmediately];
  if (factor == 1 && now && !now->boolValue())
    if (const auto form = s->reader().form(index)) return LXPictureOnDemand(*form, decode);
  const auto image = imageOf(s, index, options, error);
  return image ? LXPictureOnDemand(image, decode) : nullptr;
}

Ref<LXImage> LXImageSourceCreateImageAtIndex(const Ref<LXImageSource>& s, size_t index,
                                             const Ref<BWDictionary>& options, Ref<BWError>* error) {
  if (!has(s, index, error)) return nullptr;
  const auto kept = (*options)[kLXImageSourceShouldCache];
  const bool keeps = !kept || kept->boolValue() || asksForSensor(s, options);
  return unlessMemoryLacks(error, [&] {
    return LXImageWithLightLevel((keeps ? imageOf : imageOnDemand)(s, index, options, error),
                                 s->reader().lightLevel(index));
  });
}

static Ref<LXImage> thumbnailOf(const Ref<LXImageSource>& s, size_t index, const Ref<BWDictionary>& options,
                                Ref<BWError>* error) {
  const double largest = (*options)[kLXImageSourceThumbnailMaxPixelSize]->doubleValue();
  if (!(largest >= 1)) return s->reader().thumbnail(index);
  // Don't use the thumbnail stored in the file: it may still show what an editor has since removed from the image.
  const LXSize whole = sizeOf(s->reader(), index);
  const double scale = std::min(1.0, largest / std::max(whole.width, whole.height));
  const auto side = [&](double whole) { return static_cast<size_t>(std::max(1.0, std::round(whole * scale))); };
  size_t factor = 1;
  while (factor < 8 && 2.0 * static_cast<double>(factor) * scale <= 1) factor *= 2;
  return reduced({s->reader(), index, factor, whole, error}, side(whole.width), side(whole.height), error);
}

Ref<LXImage> LXImageSourceCreateThumbnailAtIndex(const Ref<LXImageSource>& s, size_t index,
                                                 const Ref<BWDictionary>& options, Ref<BWError>* error) {
  if (!has(s, index, error)) return nullptr;
  return unlessMemoryLacks(error, [&] {
    return LXImageWithLightLevel(thumbnailOf(s, index, options, error), s->reader().lightLevel(index));
  });
}

Ref<BWDictionary> LXImageSourceCopyAuxiliaryDataInfoAtIndex(const Ref<LXImageSource>& s, size_t index,
                                                            std::string_view type, Ref<BWError>* error) {
  if (!has(s, index)) return nullptr;
  return unlessMemoryLacks(error, [&] { return s->reader().auxiliary(index, type); });
}
