/*
 * Keeps a picture in memory as rows of four-byte pixels and moves it between images, files and
 * dictionaries. Images are rendered or drawn into a buffer from allocate(), which also sets the
 * size, the row length and the channel order; a dictionary brings its own data, which is checked
 * against the numbers beside it. The dumps work from these same fields, and a reader without a
 * colour space is written with the default one. Rendering with a context reports failure by an
 * empty reader, while drawing a picture and reading a dictionary report it by null, so callers
 * have to expect both.
 */
#include "Velorin/VLImageRowReader.h"

#include <cmath>

#include "Basework/PropertyList.h"
#include "Codexa/ImageDestination.h"
#include "Codexa/ImageSource.h"
#include "Lattix/BitmapContext.h"

BW_CLASS_IMPLEMENT(VLImageRowReader, BWObject)

static constexpr size_t kPixel = VLImageRowReader::bytesPerPixel();
// The order is that of the indices of channels_. The names are also dictionary keys, used for both
// writing and reading, so a change makes older dumps unreadable.
static constexpr const char* kChannels[] = {"red", "green", "blue", "alpha"};

// Allocates zeroed pixels, with red first. If there is no memory, it returns null and the reader stays empty.
uint8_t* VLImageRowReader::allocate(size_t width, size_t height) {
  uint8_t* bytes = nullptr;
  // Dividing the limit instead of multiplying the sides keeps the test itself from overflowing.
  // The tests for 0 come first, as height is a divisor.
  if (width && height && width <= SIZE_MAX / kPixel / height)
    data_ = BWData::withLength(width * height * kPixel, &bytes);
  if (!bytes) return nullptr;
  width_ = width;
  height_ = height;
  bytesPerRow_ = width * kPixel;
  // Red is byte 0 of a pixel and alpha is byte 3, as the RGBA8 render and the bitmap context of
  // this class write them.
  for (int16_t c = 0; c < 4; ++c) channels_[c] = c;
  return bytes;
}

Ref<VLImageRowReader> VLImageRowReader::forImage(const Ref<VLImage>& image, const Ref<VLContext>& context,
                                                 const Ref<LXColorSpace>& space) {
  auto reader = make<VLImageRowReader>();
  const LXRect extent = image->extent();
  // The upper limit keeps the casts to size_t below within range.
  if (LXRectIsEmpty(extent) || LXRectIsInfinite(extent) || extent.width > UINT32_MAX || extent.height > UINT32_MAX)
    return reader;
  reader->space_ = space ? space : VLContext::defaultRGBColorSpace();
  // The casts cut fractions: a width of 10.5 gives 10 columns, and one below 1 gives none, so that
  // allocate() returns null.
  uint8_t* bytes = reader->allocate(static_cast<size_t>(extent.width), static_cast<size_t>(extent.height));
  const auto rowBytes = static_cast<ptrdiff_t>(reader->bytesPerRow_);
  const bool done = bytes && context->render(image, bytes, rowBytes, extent, kVLFormatRGBA8, reader->space_);
  // A failed render gives a new reader instead of one with partly written pixels.
  return done ? reader : make<VLImageRowReader>();
}

// Shrinks the image so that its longer side takes at most so many pixels, and never enlarges it.
// An image that already fits goes to the other overload unchanged.
Ref<VLImageRowReader> VLImageRowReader::forImage(const Ref<VLImage>& image, uint32_t longest,
                                                 const Ref<LXColorSpace>& space, const Ref<VLContext>& context) {
  const LXRect extent = image->extent();
  if (LXRectIsEmpty(extent) || LXRectIsInfinite(extent)) return nullptr;
  // A limit of 0 counts as 1. An image of 4000 by 3000 with a limit of 1000 gets the scale 0.25
  // and becomes 1000 by 750.
  const double scale = std::min(1.0, std::max(longest, 1u) / std::max(extent.width, extent.height));
  if (scale >= 1) return forImage(image, context, space);
  // A product such as 1000.0000000000001 would otherwise be rounded up to 1001, one pixel over the
  // limit.
  constexpr double kRoundingError = 1e-9;
  const auto pixels = [&](double length) { return std::max(std::ceil(length * scale * (1 - kRoundingError)), 1.0); };
  // The image is moved to the origin, so that it covers no more pixels than needed, and clamped, so that the last ones
  // aren't partly transparent.
  return forImage(image->imageByClampingToExtent()
                      ->imageByApplyingTransform({scale, 0, 0, scale, -extent.x * scale, -extent.y * scale})
                      ->imageByCroppingToRect({0, 0, pixels(extent.width), pixels(extent.height)}),
                  context, space);
}

Ref<VLImageRowReader> VLImageRowReader::fromImage(const Ref<LXImage>& image) {
  if (!image) return nullptr;
  auto reader = make<VLImageRowReader>();
  uint8_t* bytes = reader->allocate(image->width(), image->height());
  if (!bytes) return nullptr;
  const auto own = image->colorSpace();
  // A picture in another model, such as grey or CMYK, or in a space that can't be drawn to, is
  // drawn in device RGB instead.
  const bool usable = LXColorSpaceGetModel(own) == kLXColorSpaceModelRGB && LXColorSpaceSupportsOutput(own);
  reader->space_ = usable ? own : LXColorSpaceCreateDeviceRGB();
  // The context writes straight into the reader's buffer. The fourth byte is skipped, so the
  // transparency of the picture isn't kept.
  const auto context = LXBitmapContextCreate(bytes, {.width = image->width(),
                                                     .height = image->height(),
                                                     .bytesPerRow = reader->bytesPerRow_,
                                                     .colorSpace = reader->space_,
                                                     .bitmapInfo = kLXImageAlphaNoneSkipLast});
  const LXRect all{0, 0, static_cast<double>(image->width()), static_cast<double>(image->height())};
  return context && LXContextDrawImage(context, all, image) ? reader : nullptr;
}

// Takes the first picture of the file. fromImage() accepts null, so no check is needed in between.
Ref<VLImageRowReader> VLImageRowReader::fromImageFile(std::string_view path) {
  return fromImage(LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithURL(BWURL::fileURLWithPath(path)), 0));
}

// Reads what dumpImageAsDict() writes. The colour space isn't part of it, so dumpImage() uses the
// default one for such a reader.
Ref<VLImageRowReader> VLImageRowReader::withDictionary(const Ref<BWDictionary>& d) {
  // A negative number becomes a huge unsigned one, so a negative width, height or channel place
  // fails the checks below.
  const auto number = [&](const char* key) { return static_cast<uint64_t>((*d)[key]->integerValue()); };
  auto reader = make<VLImageRowReader>();
  reader->data_ = as<BWData>((*d)["bytes"]);
  reader->bytesPerRow_ = number("bpr");
  reader->width_ = number("width");
  reader->height_ = number("height");
  // Tests by division, which can't overflow, after making sure that the divisor isn't 0. With 64
  // bytes per row and 640 bytes of data, up to 16 columns and 10 rows are accepted.
  if (!reader->data_ || !reader->bytesPerRow_ || reader->width_ > reader->bytesPerRow_ / kPixel ||
      reader->height_ > reader->data_->length() / reader->bytesPerRow_)
    return nullptr;
  for (size_t c = 0; c < 4; ++c) {
    const uint64_t place = number(kChannels[c]);
    // A place of 4 or more would reach into the next pixel, and past the data at the last one.
    if (place >= kPixel) return nullptr;
    reader->channels_[c] = static_cast<int16_t>(place);
  }
  return reader;
}

bool VLImageRowReader::dumpImageAsDict(const std::string& path) const {
  auto d = BWDictionary::of({{"bytes", data_}, {"bpr", bytesPerRow_}, {"width", width_}, {"height", height_}});
  for (size_t c = 0; c < 4; ++c) d->set(kChannels[c], channels_[c]);
  const auto list = bwDataFromPropertyList(data_ ? d : nullptr);
  return list && list->writeToFile(path);
}

// Hands over the stored bytes as they are and only labels them with the space. The two dumps below
// therefore write the same pixel values and differ in how these are to be understood.
bool VLImageRowReader::write(const std::string& path, const Ref<LXColorSpace>& space) const {
  if (alpha() != 0 && alpha() != 3) return false;  // no file has alpha between the colours
  // The position of alpha decides which byte of a pixel is skipped, the last or the first, so the
  // file has no transparency.
  const auto image = LXImageCreate(
      {.width = width_,
       .height = height_,
       .bytesPerRow = bytesPerRow_,
       .colorSpace = space,
       .bitmapInfo = alpha() ? uint32_t{kLXImageAlphaNoneSkipLast} : uint32_t{kLXImageAlphaNoneSkipFirst}},
      LXDataProviderCreateWithData(data_));
  const auto file = LXImageDestinationCreate(kLXImageTypeTIFF);
  LXImageDestinationAddImage(file, image, nullptr);
  const auto bytes = LXImageDestinationFinalize(file);
  return bytes && bytes->writeToFile(path);
}

bool VLImageRowReader::dumpImage(const std::string& path) const {
  return write(path, space_ ? space_ : VLContext::defaultRGBColorSpace());
}
bool VLImageRowReader::dumpImageAsDeviceRGB(const std::string& path) const {
  return write(path, LXColorSpaceCreateDeviceRGB());
}
