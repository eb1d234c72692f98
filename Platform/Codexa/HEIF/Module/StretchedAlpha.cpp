/*
 * Finds an alpha image that libheif leaves aside, decodes it once and scales it to the main image
 * row by row. The constructor does the search and the decoding, and keeps the plane's address,
 * size and depth. After that, fill() mixes the four nearest samples for each pixel and overwrites
 * just the alpha sample in the caller's row. Ask isDamaged() before filling, since fill() itself
 * only checks that there is a plane.
 */
#include "StretchedAlpha.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string_view>

namespace {

bool isAlpha(const heif_image_handle* h) {
  const char* type = nullptr;
  if (!isGood(heif_image_handle_get_auxiliary_type(h, &type)) || !type) return false;
  const std::string_view role = type;
  const bool found = role == "urn:mpeg:hevc:2015:auxid:1" || role == "urn:mpeg:mpegB:cicp:systems:auxiliary:alpha";
  // Freed only after the comparisons, because `role` points into this string.
  heif_image_handle_free_auxiliary_types(h, &type);
  return found;
}

}  // namespace

Handle alphaOfAnotherSize(const heif_image_handle* h) {
  // libheif applies such an alpha channel itself.
  if (heif_image_handle_has_alpha_channel(h)) return nullptr;
  constexpr int kOthers = LIBHEIF_AUX_IMAGE_FILTER_OMIT_ALPHA | LIBHEIF_AUX_IMAGE_FILTER_OMIT_DEPTH;
  std::vector<heif_item_id> ids(heif_image_handle_get_number_of_auxiliary_images(h, kOthers));
  heif_image_handle_get_list_of_auxiliary_image_IDs(h, kOthers, ids.data(), static_cast<int>(ids.size()));
  for (const heif_item_id id : ids) {
    heif_image_handle* found = nullptr;
    // An auxiliary image that can't be opened is passed over, as a later one may be the alpha
    // channel.
    if (!isGood(heif_image_handle_get_auxiliary_image_handle(h, id, &found))) continue;
    Handle alpha(found);
    if (isAlpha(found)) return alpha;
  }
  return nullptr;
}

StretchedAlpha::StretchedAlpha(const heif_image_handle* h, int width, int height, const codexa::HEIFCrop& crop,
                               const heif_decoding_options& options)
    : width_(width), height_(height) {
  const Handle alpha = alphaOfAnotherSize(h);
  if (!alpha) return;
  heif_image* decoded = nullptr;
  isDamaged_ =
      !isGood(heif_decode_image(alpha.get(), &decoded, heif_colorspace_undefined, heif_chroma_undefined, &options));
  alpha_.reset(decoded);
  if (isDamaged_) return;
  plane_ = heif_image_get_plane_readonly(decoded, heif_channel_Y, &stride_);
  alphaWidth_ = heif_image_get_width(decoded, heif_channel_Y);
  alphaHeight_ = heif_image_get_height(decoded, heif_channel_Y);
  bits_ = heif_image_get_bits_per_pixel_range(decoded, heif_channel_Y);
  if (alphaWidth_ > 0 && alphaHeight_ > 0) area_ = crop.of(alphaWidth_, alphaHeight_, isCropped(alpha.get()));
  // at() reads samples of one or two bytes, so other depths count as damage.
  isDamaged_ = !plane_ || alphaWidth_ < 1 || alphaHeight_ < 1 || bits_ < 1 || bits_ > 16;
}

double StretchedAlpha::at(int x, int y) const {
  const uint8_t* row = plane_ + ptrdiff_t{y} * stride_;
  if (bits_ <= 8) return row[x];
  uint16_t sample;
  std::memcpy(&sample, row + 2 * ptrdiff_t{x}, sizeof sample);
  return sample;
}

void StretchedAlpha::fill(int y, uint8_t* row, const LXPixelKind& kind) const {
  if (!plane_) return;
  struct Place {
    int first, second;
    double ofSecond;
  };
  const auto place = [](int i, int count, size_t start, size_t length) {
    const int from = static_cast<int>(start), stored = static_cast<int>(length);
    // Maps the middle of a pixel to the stored samples and keeps it within them. From 2 samples to
    // 4 pixels, pixel 1 gives 1.5 * 2 / 4 - 0.5 = 0.25, a quarter of the second sample. Pixel 3
    // gives 1.25, which is cut to 1, so both neighbours are the last sample.
    const double middle = std::clamp((i + 0.5) * stored / count - 0.5, 0.0, stored - 1.0);
    const int first = static_cast<int>(middle);
    return Place{from + first, from + std::min(first + 1, stored - 1), middle - first};
  };
  const Place down = place(y, height_, area_.top, area_.height);
  // The highest sample value, 1023 for 10 bits, so that `share` runs from 0 to 1.
  const double most = std::exp2(bits_) - 1;
  const bool wide = kind.sampleBytes() > 1;
  for (int x = 0; x < width_; x++) {
    const Place across = place(x, width_, area_.left, area_.width);
    const auto mixed = [&](int line) {
      return std::lerp(at(across.first, line), at(across.second, line), across.ofSecond);
    };
    const double share = std::lerp(mixed(down.first), mixed(down.second), down.ofSecond) / most;
    // Alpha is the last sample of the pixel: for 16-bit RGBA, pixel 0 has it at byte 6.
    uint8_t* sample = row + (x + size_t{1}) * kind.bytes() - kind.sampleBytes();
    if (wide) {
      const auto v = static_cast<uint16_t>(std::lround(share * UINT16_MAX));
      std::memcpy(sample, &v, sizeof v);
    } else {
      *sample = static_cast<uint8_t>(std::lround(share * UINT8_MAX));
    }
  }
}
