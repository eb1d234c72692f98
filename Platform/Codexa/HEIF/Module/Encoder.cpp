/*
 * Turns pictures into one HEIF file in memory. Each picture first becomes a libheif image, either
 * from ready 10-bit planes or from rows that are pulled one after another, and is then encoded as
 * HEVC into a context that all pictures share. Profile, light level and colour code points are set
 * on the image before encoding, while Exif and XMP are attached to the resulting handle. The
 * finished file is read once more to learn its item IDs. A picture that can't be built or encoded
 * ends the whole run with false, but a missing thumbnail doesn't.
 */
#include <algorithm>
#include <cstring>

#include "ClearPixels.h"
#include "Context.h"

namespace {

// Converts a sample with 10 bits in the upper part of 16 to a number.
uint16_t narrowed(const uint8_t* sample) {
  uint16_t v;
  // Copied because the byte pointer needn't be aligned for 16 bits. After the shift 0xFFC0 gives
  // 1023 and 0x8000 gives 512.
  std::memcpy(&v, sample, 2);
  return v >> 6;
}

// A view of one plane whose memory belongs to the image. The pixels stay null if the plane can't
// be added, so test them before use.
struct Plane {
  uint8_t* pixels = nullptr;
  int stride = 0;
  Plane(heif_image* image, heif_channel channel, size_t width, size_t height, int bits) {
    if (isGood(heif_image_add_plane(image, channel, static_cast<int>(width), static_cast<int>(height), bits)))
      pixels = heif_image_get_plane(image, channel, &stride);
  }
  // The stride counts bytes, so it is added before the cast.
  uint16_t* row16(size_t y) const { return reinterpret_cast<uint16_t*>(pixels + y * stride); }
};

Image create(const codexa::HEIFInput& in, heif_colorspace space, heif_chroma chroma) {
  heif_image* image = nullptr;
  heif_image_create(static_cast<int>(in.width), static_cast<int>(in.height), space, chroma, &image);
  return Image(image);
}

// Copies planes of Y'CbCr as they are.
Image imageOfPlanes(const codexa::HEIFInput& in) {
  Image image = create(in, heif_colorspace_YCbCr, heif_chroma_420);
  // Rounded up, so that an odd last column or row has chroma too: a width of 5 gives 3.
  const size_t width = (in.width + 1) / 2, height = (in.height + 1) / 2;
  const Plane y(image.get(), heif_channel_Y, in.width, in.height, 10);
  const Plane b(image.get(), heif_channel_Cb, width, height, 10), r(image.get(), heif_channel_Cr, width, height, 10);
  if (!y.pixels || !b.pixels || !r.pixels) return nullptr;
  // The input's row lengths count 16-bit samples here, not bytes.
  for (size_t row = 0; row < in.height; row++)
    for (size_t x = 0; x < in.width; x++) y.row16(row)[x] = in.luma[row * in.lumaRow + x] >> 6;
  for (size_t row = 0; row < height; row++)
    for (size_t x = 0; x < width; x++) {
      // The input has Cb and Cr in turns in one plane, so pair x lies at 2x and 2x + 1. libheif
      // gets them as two planes.
      b.row16(row)[x] = in.chroma[row * in.chromaRow + 2 * x] >> 6;
      r.row16(row)[x] = in.chroma[row * in.chromaRow + 2 * x + 1] >> 6;
    }
  return image;
}

// Copies `count` channels of each pixel, from `first` on, into a plane.
void copyRow(const uint8_t* from, const codexa::HEIFInput& in, size_t first, size_t count, uint8_t* to) {
  const size_t sample = in.kind.sampleBytes(), pixel = in.kind.bytes();
  // The source moves on by whole pixels and the target only by the copied channels. For 16-bit
  // gray with alpha that is 4 bytes against 2, which separates the two channels.
  from += first * sample;
  for (size_t x = 0; x < in.width; x++, from += pixel, to += count * sample)
    for (size_t i = 0; i < count; i++) {
      if (sample == 1) {
        to[i] = from[i];
      } else {
        const uint16_t v = narrowed(from + 2 * i);
        std::memcpy(to + 2 * i, &v, 2);
      }
    }
}

Image imageOfRows(const codexa::HEIFInput& in) {
  const bool alpha = in.kind.alpha != LXAlpha::None, wide = in.kind.sample != LXSample::Integer8;
  const int bits = wide ? 10 : 8;
  const heif_chroma chroma = in.kind.gray ? heif_chroma_monochrome
                             : wide ? (alpha ? heif_chroma_interleaved_RRGGBBAA_LE : heif_chroma_interleaved_RRGGBB_LE)
                                    : (alpha ? heif_chroma_interleaved_RGBA : heif_chroma_interleaved_RGB);
  Image image = create(in, in.kind.gray ? heif_colorspace_monochrome : heif_colorspace_RGB, chroma);
  const Plane main(image.get(), in.kind.gray ? heif_channel_Y : heif_channel_interleaved, in.width, in.height, bits);
  // Gray alpha gets a plane of its own, whereas RGB has it as the fourth sample of each pixel.
  // Without a separate plane, `second` is the same as `main`.
  const bool apart = in.kind.gray && alpha;
  Plane second = main;
  if (apart) second = Plane(image.get(), heif_channel_Alpha, in.width, in.height, bits);
  if (!main.pixels || !second.pixels) return nullptr;
  for (size_t y = 0; y < in.height; y++) {
    // The source hands out its rows in order, so it must be asked exactly once for each y.
    const uint8_t* row = in.row();
    if (!row) return nullptr;
    copyRow(row, in, 0, in.kind.gray ? 1 : 3 + alpha, main.pixels + y * main.stride);
    if (apart) copyRow(row, in, 1, 1, second.pixels + y * second.stride);
  }
  if (!alpha) return image;
  // Where alpha lies and how far apart the pixels are: 16-bit RGBA has steps of 8 bytes with alpha
  // at byte 6, and 16-bit gray has steps of 2 in both planes with alpha at byte 0.
  const size_t sample = in.kind.sampleBytes(), channels = in.kind.gray ? 1 : 3, pixel = apart ? sample : 4 * sample;
  colorClearPixels({main.pixels, pixel, static_cast<size_t>(main.stride)}, channels,
                   {second.pixels + (apart ? 0 : 3 * sample), pixel, static_cast<size_t>(second.stride)}, sample,
                   in.width, in.height);
  return image;
}

bool add(heif_context* context, const codexa::HEIFInput& in, bool first) {
  const Image image = in.luma ? imageOfPlanes(in) : imageOfRows(in);
  if (!image) return false;
  heif_encoder* made = nullptr;
  if (!isGood(heif_context_get_encoder_for_format(context, heif_compression_HEVC, &made))) return false;
  const Encoder encoder(made);
  heif_encoder_set_lossy_quality(made, in.quality);
  heif_encoder_set_parameter_string(made, "preset", "fast");
  // For images of little height libheif chooses blocks of 16 pixels, which x265 refuses for long ones.
  constexpr size_t kBlock = 32;
  // A picture of 4000 by 20 gets blocks of 32. One of 32 by 32 keeps the encoder's own choice.
  if (std::min<size_t>(in.width, in.height) < kBlock) heif_encoder_set_parameter_string(made, "x265:ctu", "32");
  if (!in.profile.empty()) heif_image_set_raw_color_profile(image.get(), "prof", in.profile.data(), in.profile.size());
  if (in.lightLevel) {
    const heif_content_light_level level{in.lightLevel, 0};
    heif_image_set_content_light_level(image.get(), &level);
  }
  const ColorProfile color(heif_nclx_color_profile_alloc());
  // x265 refuses higher code points. The ICC profile still has the primaries.
  constexpr uint16_t kLastKnownPrimaries = 12;
  heif_nclx_color_profile_set_color_primaries(
      color.get(), in.color.primaries > kLastKnownPrimaries ? codexa::ColorCode().primaries : in.color.primaries);
  heif_nclx_color_profile_set_transfer_characteristics(color.get(), in.color.transfer);
  heif_nclx_color_profile_set_matrix_coefficients(color.get(), in.color.matrix);
  color->full_range_flag = 1;
  // Sets the code points in the file. The same ones in the options below tell libheif how to convert the pixels.
  heif_image_set_nclx_color_profile(image.get(), color.get());
  // Version 5 of the options: writes alpha, crops to the exact size by a property and not by a grid of one tile, and
  // writes both a profile and colour code points.
  const heif_encoding_options options{5, 1, 0, 1, color.get(), 0, heif_orientation_normal};
  // The library makes a thumbnail's sides even by rounding down, and crashes where that leaves nothing.
  const bool isLong = std::min(in.width, in.height) * in.thumbnailSide < 2 * std::max(in.width, in.height);
  const int thumbnailSide = isLong ? 0 : in.thumbnailSide;
  heif_image_handle *handle = nullptr, *small = nullptr;
  if (isGood(heif_context_encode_image(context, image.get(), made, &options, &handle)) && thumbnailSide)
    heif_context_encode_thumbnail(context, image.get(), handle, made, &options, thumbnailSide, &small);
  const Handle owner(handle), smallOwner(small);
  if (!handle) return false;
  if (first) heif_context_set_primary_image(context, handle);
  if (!in.exif.empty())
    heif_context_add_exif_metadata(context, handle, in.exif.data(), static_cast<int>(in.exif.size()));
  if (!in.xmp.empty()) heif_context_add_XMP_metadata(context, handle, in.xmp.data(), static_cast<int>(in.xmp.size()));
  return true;
}

}  // namespace

bool encode(std::span<const codexa::HEIFInput> pictures, std::vector<uint8_t>& file, std::vector<uint32_t>& items) {
  // Declared first and so destroyed last, after both contexts are gone.
  const LibraryUse use;
  const Context context(heif_context_alloc());
  // The first picture is known by its address, so the loop must go over references and not copies.
  for (const codexa::HEIFInput& in : pictures)
    if (!add(context.get(), in, &in == pictures.data())) return false;
  heif_writer writer{1, [](heif_context*, const void* bytes, size_t count, void* to) {
                       const auto* from = static_cast<const uint8_t*>(bytes);
                       static_cast<std::vector<uint8_t>*>(to)->assign(from, from + count);
                       return heif_error{heif_error_Ok, heif_suberror_Unspecified, "ok"};
                     }};
  if (!isGood(heif_context_write(context.get(), &writer, &file))) return false;
  // libheif only tells the item IDs of a file that was read.
  const Context written(heif_context_alloc());
  if (!isGood(heif_context_read_from_memory_without_copy(written.get(), file.data(), file.size(), nullptr)))
    return false;
  items = standingAlone(written.get());
  // A different count means that items can't be matched to pictures. The vector `file` is already
  // filled then, so callers must heed the result.
  return items.size() == pictures.size();
}

extern "C" __attribute__((visibility("default"))) const codexa::HEIFModule codexa_module{&describe, &decode, &encode};
