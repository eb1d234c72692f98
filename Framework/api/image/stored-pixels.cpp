/*
 * Renders images into memory for an archive, and makes images of such memory again. SourceSamples
 * tells how precise the sources are, from which the smallest suitable pixel format follows.
 * renderedPixels() chooses the format, renders, and narrows pixels without a colour space to fewer
 * channels if they allow it. encodePixels() stores the bytes with their format, and
 * decodedPixels() needs both. The functions for spaces and formats in between only inspect a
 * recipe and render nothing.
 */
#include "Velorin/image/stored-pixels.h"

#include <algorithm>

#include "Basework/Coder.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "Velorin/image/source-samples.h"
#include "color/color-space.h"
#include "image/color-match-image.h"

static bool isUsual(const Ref<LXColorSpace>& space) {
  return LXColorSpaceEqualToColorSpace(space, LXColorSpaceCreateDeviceRGB()) ||
         LXColorSpaceEqualToColorSpace(space, LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
}

static VL::PixelFormat formatWith(const SourceSamples& samples, int32_t bits, bool isHDR = false) {
  // Samples of 10 bits, for instance, take 16-bit integers. A caller can pass INT32_MAX as `bits`
  // to rule out integers.
  if (samples.whole && bits <= 16) return bits > 8 ? VL::kVLFormatRGBA16 : VL::kVLFormatRGBA8;
  // Halves of bright light lose the dark one beside it.
  const bool fitHalves = (samples.heldBits <= 8 && !isHDR) || (samples.halves && bits < INT32_MAX);
  return fitHalves ? VL::kVLFormatRGBAh : VL::kVLFormatRGBAf;
}

Ref<LXColorSpace> spaceOfCodes(const VL::Image* image) {
  using enum VL::Type;
  // Steps of these types are passed over, so a cropped and turned source still counts. Any other
  // step above the conversion ends in nil.
  constexpr VL::Type kKeepColors[] = {AffineImage, CropImage, ClampImage, SampleModeImage, SetPropsImage, NoopImage};
  while (std::ranges::count(kKeepColors, image->type())) image = image->child(0);
  const auto* match = VL::object_cast<VL::ColorMatchImage>(image);
  // The conversion must lie directly on a source, which has no children. After tone mapping, the
  // values are no longer the source's codes.
  const bool isSource = match && match->toWorkingSpace() && !match->toneMap && !match->child(0)->child_count();
  if (!isSource || isUsual(match->source)) return nullptr;
  // A gray space may also have been given to colours, which gray pixels would lose.
  const bool isGray = VL::format_is_luminance(match->child(0)->output_format());
  const auto hasCodes =
      isGray ? VL::ColorSpace_is_RGB_or_Gray_and_supports_output : VL::ColorSpace_is_RGB_and_supports_output;
  return hasCodes(match->source.get()) ? match->source : nullptr;
}

Ref<LXColorSpace> taggedSpace(const VLImage& image) {
  auto space = image.colorSpace();
  if (!space && LXColorSpaceIsHDR(image.baseColorSpace()) && image._light() > 1) space = image.baseColorSpace();
  // Device RGB needs no tag only where the recipe follows the working space; with plain numbers it
  // is returned.
  const bool isKnown = image._internalRepresentation()->follows_working_space() &&
                       LXColorSpaceEqualToColorSpace(space, LXColorSpaceCreateDeviceRGB());
  return VL::ColorSpace_is_RGB_or_Gray_and_supports_output(space.get()) && !isKnown ? space : nullptr;
}

// Whole numbers hold a source that has those very colours; others lie between them and beyond their range.
VL::PixelFormat archivedFormat(const VLImage& image) {
  const SourceSamples samples(image);
  const VL::Image& recipe = *image._internalRepresentation();
  // Tested before all else, so even 8-bit sources get full floats in an HDR space.
  if (LXColorSpaceIsHDR(image.baseColorSpace())) return VL::kVLFormatRGBAf;
  // Numbers are stored apart. This is what older readers see of them.
  if (!recipe.follows_working_space())
    return !samples.whole || samples.heldBits > 8 ? VL::kVLFormatRGBAh
           : image.isOpaque()                     ? VL::kVLFormatRGB8
                                                  : VL::kVLFormatRGBA8;
  // So are the codes of a space of its own, among which measurements need floats.
  if (spaceOfCodes(&recipe)) return samples.heldBits <= 16 ? VL::kVLFormatRGBAh : VL::kVLFormatRGBAf;
  // Whole 8-bit samples in sRGB give RGBA8. In another space integers are ruled out, and 8-bit
  // sources get half floats.
  return formatWith(samples, isUsual(image.baseColorSpace()) ? samples.heldBits : INT32_MAX);
}

static VL::PixelFormat grayLike(VL::PixelFormat format, bool opaque) {
  if (VL::format_is_float(format))
    return VL::format_is_half_float(format) ? opaque ? VL::kVLFormatLh : VL::kVLFormatLAh
           : opaque                         ? VL::kVLFormatLf
                                            : VL::kVLFormatLAf;
  if (VL::format_is_deep(format)) return opaque ? VL::kVLFormatL16 : VL::kVLFormatLA16;
  return opaque ? VL::kVLFormatL8 : VL::kVLFormatLA8;
}

static size_t rowBytesOf(VL::PixelFormat format, size_t width) {
  const size_t bytes = VL::format_bytes_per_row(format, width);
  const bool isNarrow = VL::format_is_luminance(format) || VL::format_is_r(format);
  // A row of 5 bytes becomes 8, and one of 8 stays. Rows with four channels aren't padded here, as
  // narrowed() reads them as one run of pixels.
  return isNarrow ? (bytes + 7) / 8 * 8 : bytes;  // renders write no others
}

static StoredPixels rendered(const Ref<VLImage>& image, const LXRect& all, const Ref<LXColorSpace>& space,
                             VL::PixelFormat format) {
  const auto width = static_cast<size_t>(all.width), height = static_cast<size_t>(all.height);
  const size_t rowBytes = rowBytesOf(format, width);
  uint8_t* bytes = nullptr;
  const auto data = BWData::withLength(rowBytes * height, &bytes);
  const auto destination = data ? VLRenderDestination::withBitmapData(bytes, width, height, rowBytes, format) : nullptr;
  // Empty pixels stand for each failure here: no memory, no destination or a failed render.
  // Callers have to test `data`.
  if (!destination) return {};
  destination->setColorSpace(space);
  // Float formats thus keep values below 0 and above 1.
  destination->setClamped(false);
  // Waits for the end, because the render writes into the memory of `data`, which callers read at
  // once.
  if (!VLContext::_singletonContext()->startTaskToRender(image, all, destination, {})->waitUntilCompleted()) return {};
  return {data, format};
}

// The same pixels with one channel of colours, or with gray and alpha, where that holds them.
template <class Value>
static StoredPixels narrowed(const StoredPixels& pixels, size_t width, bool opaque) {
  // Relies on each R format following its L format in the enumeration at the same distance as R8
  // follows L8, also for 16 bits and floats.
  constexpr int32_t kRedAfterGray = VL::kVLFormatR8 - VL::kVLFormatL8;
  const std::span values(reinterpret_cast<const Value*>(pixels.data->bytes()), pixels.data->length() / sizeof(Value));
  // Red alone has no place for alpha, so pixels that aren't opaque can only become gray.
  bool isGray = true, isRed = opaque;
  // Stops at the first pixel that rules out both. Floats are compared by their bits: 0 and -0
  // count as different, which costs room but no accuracy.
  for (size_t i = 0; i + 3 < values.size() && (isGray || isRed); i += 4) {
    isGray &= values[i] == values[i + 1] && values[i] == values[i + 2];
    isRed &= !values[i + 1] && !values[i + 2];
  }
  if (!isGray && !isRed) return pixels;

  // Pixels that are both, such as black ones, become gray.
  const VL::PixelFormat gray = grayLike(pixels.format, opaque),
                        format = isGray ? gray : static_cast<VL::PixelFormat>(gray + kRedAfterGray);
  const size_t rowBytes = rowBytesOf(format, width), height = values.size() / 4 / width;
  uint8_t* bytes = nullptr;
  const auto data = BWData::withLength(rowBytes * height, &bytes);
  // The wide pixels are just as valid, so a lack of memory here isn't a failure.
  if (!data) return pixels;
  const Value* from = values.data();
  for (size_t y = 0; y < height; ++y) {
    // Starts anew in each row, because narrow rows may end with padding; `from` runs on without a
    // gap.
    auto* to = reinterpret_cast<Value*>(bytes + y * rowBytes);
    for (size_t x = 0; x < width; ++x, from += 4) {
      *to++ = from[0];
      if (!opaque) *to++ = from[3];
    }
  }
  return {data, format};
}

static StoredPixels narrowed(const StoredPixels& pixels, size_t width, bool opaque) {
  // Four channels of 1 byte, of 2 bytes (integers or halves), or of 4 bytes. The values are only
  // compared and copied, so integers of the same size serve for floats.
  switch (VL::format_bytes_per_pixel(pixels.format)) {
    case 4: return narrowed<uint8_t>(pixels, width, opaque);
    case 8: return narrowed<uint16_t>(pixels, width, opaque);
    default: return narrowed<uint32_t>(pixels, width, opaque);
  }
}

StoredPixels renderedPixels(const Ref<VLImage>& image, const LXRect& all, const Ref<LXColorSpace>& space) {
  const bool opaque = image->isOpaque();
  const SourceSamples samples(*image);
  // Colours of 8 bits times an alpha of 8 bits need up to 16 bits, so such a source takes RGBA16
  // instead of RGBA8 if its samples are whole.
  const int32_t bits = samples.straight ? 2 * samples.heldBits : samples.heldBits;  // of colours times alpha
  const VL::PixelFormat format = formatWith(samples, bits, LXColorSpaceIsHDR(space));
  if (LXColorSpaceGetModel(space) == kLXColorSpaceModelMonochrome)
    return rendered(image, all, space, grayLike(format, opaque));
  // The format with an unused fourth channel also records that the image is opaque:
  // decodedPixels() then sets alpha to one.
  const StoredPixels pixels = rendered(image, all, space, opaque ? VL::format_with_x_for_format(format) : format);
  // narrowed() reads the data without a test, so a failed render has to return here.
  if (space || !pixels.data) return pixels;
  return narrowed(pixels, static_cast<size_t>(all.width), opaque);  // masks take a fraction of the room
}

void encodePixels(BWCoder& coder, const PixelKeys& keys, const StoredPixels& pixels) {
  coder.encodeObject(pixels.data, keys.data);
  // The number of the format goes into the archive, so the values of the enumeration must stay the
  // same for old archives to be readable.
  coder.encodeInteger(pixels.format, keys.format);
}

Ref<VLImage> decodedPixels(BWCoder& coder, const PixelKeys& keys, const LXImageDescription& d,
                           const Ref<BWDictionary>& options, const Any& space) {
  const auto format = static_cast<VL::PixelFormat>(coder.decodeInteger(keys.format));
  // A copy, so that the caller's options don't get the space and the alpha of these pixels.
  const auto own = as<BWDictionary>(options->copy());
  own->set(kVLImageColorSpace, space);
  if (VL::format_has_x(format)) own->set(kVLImageAlphaOne, true);
  const auto data = coder.decode<BWData>(keys.data);
  // The length of a row isn't stored but follows from the size: 24 bytes in 3 rows give 8 per row,
  // padding included.
  return VLImage::imageWithBitmapData(data, data->length() / d.height,
                                      {static_cast<double>(d.width), static_cast<double>(d.height)}, format, own);
}
