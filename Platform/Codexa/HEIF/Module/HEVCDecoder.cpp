// Decodes HEVC images on the calling thread. libheif's own decoder starts a thread for each, and waits
// forever if the system refuses it.
#include <libde265/de265.h>
#include <libheif/heif_plugin.h>

#include <cstring>
#include <new>

#include "Basework/Formats/BigEndian.h"
#include "Context.h"

namespace {

constexpr heif_error kGood{heif_error_Ok, heif_suberror_Unspecified, ""};
constexpr heif_error kNoMemory{heif_error_Memory_allocation_error, heif_suberror_Unspecified, "There is no memory."};
constexpr heif_error kBad{heif_error_Decoder_plugin_error, heif_suberror_Unspecified, "The picture is damaged."};

// Raised by HEVCOnThisThread and read by priorityFor(). It belongs to one thread, so libheif has
// to choose its decoder on the thread that holds the guard.
thread_local bool isAlone = false;

// The usual decoder has the priority 100. Other code in the process that uses libheif keeps that one.
int priorityFor(heif_compression_format format) {
  // libheif takes the decoder with the highest priority, and 0 means that the format isn't
  // supported. Thus 1 loses against the usual 100, and 1,000,000 wins.
  constexpr int kLowest = 1, kHighest = 1'000'000;
  if (format != heif_compression_HEVC) return 0;
  return isAlone ? kHighest : kLowest;
}

struct Decoder {
  BWOwned<de265_decoder_context, de265_free_decoder> context{de265_new_decoder()};
};
Decoder& of(void* decoder) { return *static_cast<Decoder*>(decoder); }

// The data are NAL units, each preceded by its length in 4 bytes.
heif_error push(void* decoder, const void* data, size_t size) {
  const codexa::File bytes(static_cast<const uint8_t*>(data), size);
  for (size_t at = 0; at < size;) {
    // `at` never exceeds `size`, so the subtraction can't wrap. Comparing the rest, rather than
    // `at + length` with the size, also keeps a huge length from overflowing.
    if (size - at < 4) return kBad;
    const size_t length = BWBigNumber(bytes, at);
    at += 4;
    if (length > size - at) return kBad;
    de265_push_NAL(of(decoder).context.get(), &bytes[at], static_cast<int>(length), 0, nullptr);
    at += length;
  }
  return kGood;
}

// The decoder keeps its own picture and may reuse the memory, so the samples are copied into an
// image that libheif can own.
Image copyOf(const de265_image* from) {
  const auto chroma = de265_get_chroma_format(from);
  const bool gray = chroma == de265_chroma_mono;
  heif_image* made = nullptr;
  // Both libraries number the chroma formats alike, from 0 for monochrome to 3 for 4:4:4, which
  // makes the cast below valid.
  if (!isGood(heif_image_create(de265_get_image_width(from, 0), de265_get_image_height(from, 0),
                                gray ? heif_colorspace_monochrome : heif_colorspace_YCbCr,
                                static_cast<heif_chroma>(chroma), &made)))
    return nullptr;
  Image image(made);
  constexpr heif_channel kChannels[] = {heif_channel_Y, heif_channel_Cb, heif_channel_Cr};
  const int bits = de265_get_bits_per_pixel(from, 0);
  for (int i = 0; i < (gray ? 1 : 3); i++) {
    const int width = de265_get_image_width(from, i), height = de265_get_image_height(from, i);
    // The copy has one bit depth for all planes, so 8-bit luma with 10-bit chroma is refused.
    if (de265_get_bits_per_pixel(from, i) != bits || width < 1 || height < 1) return nullptr;
    // Thrown and not returned as null, because decode() reports null as damage but this as lack of
    // memory.
    if (!isGood(heif_image_add_plane(made, kChannels[i], width, height, bits))) throw std::bad_alloc();
    int fromRow = 0, toRow = 0;
    const uint8_t* source = de265_get_image_plane(from, i, &fromRow);
    uint8_t* plane = heif_image_get_plane(made, kChannels[i], &toRow);
    if (!source || !plane) return nullptr;
    // The two strides can differ, so each row is copied by itself. A row of 100 samples takes 100
    // bytes at 8 bits and 200 at 10.
    for (int y = 0; y < height; y++)
      std::memcpy(plane + ptrdiff_t{y} * toRow, source + ptrdiff_t{y} * fromRow, size_t(width) * (bits > 8 ? 2 : 1));
  }
  const ColorProfile colors(heif_nclx_color_profile_alloc());
  heif_nclx_color_profile_set_color_primaries(colors.get(),
                                              static_cast<uint16_t>(de265_get_image_colour_primaries(from)));
  heif_nclx_color_profile_set_transfer_characteristics(
      colors.get(), static_cast<uint16_t>(de265_get_image_transfer_characteristics(from)));
  heif_nclx_color_profile_set_matrix_coefficients(colors.get(),
                                                  static_cast<uint16_t>(de265_get_image_matrix_coefficients(from)));
  colors->full_range_flag = static_cast<uint8_t>(de265_get_image_full_range_flag(from));
  heif_image_set_nclx_color_profile(made, colors.get());
  return image;
}

// If there are several images, returns the last one.
heif_error decode(void* decoder, heif_image** result) try {
  auto* context = of(decoder).context.get();
  // Says that no more data will come. Otherwise the decoder could hold back pictures while it
  // waits for later ones.
  de265_flush_data(context);
  Image last;
  for (int more = 1; more;) {
    // Reset before each call, so that the loop ends unless the decoder asks for another round.
    more = 0;
    const de265_error state = de265_decode(context, &more);
    if (state == DE265_ERROR_OUT_OF_MEMORY) return kNoMemory;
    // An error after a complete picture doesn't discard it: the last one copied is still returned
    // as good.
    if (state != DE265_OK) break;
    if (const de265_image* next = de265_get_next_picture(context)) {
      last = copyOf(next);
      if (!last) return kBad;
    }
  }
  *result = last.release();
  return *result ? kGood : kBad;
} catch (const std::bad_alloc&) {
  // The caller is a C interface, which an exception mustn't cross.
  return kNoMemory;
}

constexpr heif_decoder_plugin kPlugin{
    .plugin_api_version = 3,
    .get_plugin_name = [] { return "HEVC on one thread"; },
    .init_plugin = nullptr,
    .deinit_plugin = nullptr,
    .does_support_format = priorityFor,
    .new_decoder =
        [](void** decoder) {
          *decoder = new Decoder;
          return of(*decoder).context ? kGood : kBad;
        },
    .free_decoder = [](void* decoder) { delete &of(decoder); },
    .push_data = push,
    .decode_image = decode,
    .set_strict_decoding = [](void*, int) {},
    .id_name = "velorin",
};

}  // namespace

// libheif keeps the pointer, so the plugin has to be a constant that lives as long as the process.
void addHEVCDecoder() { heif_register_decoder_plugin(&kPlugin); }

HEVCOnThisThread::HEVCOnThisThread() { isAlone = true; }
// The flag doesn't count, so guards on one thread mustn't be nested: the end of the inner one
// would end the outer one's effect.
HEVCOnThisThread::~HEVCOnThisThread() { isAlone = false; }
