// Makes libde265 decode into gray memory. Where a damaged file lacks data, the image would otherwise show old
// memory, maybe of another image.
#include <libde265/de265.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>

#include "Context.h"

namespace {

constexpr size_t kReadAhead = 16;  // bytes that the decoder may read behind the last row

void* grayPlane(size_t width, size_t height, int bits, size_t alignment, size_t& rowBytes) {
  rowBytes = (width + alignment - 1) / alignment * alignment * (bits > 8 ? 2 : 1);
  const size_t count = (rowBytes * height + kReadAhead) / 2;
  void* plane = nullptr;
  if (posix_memalign(&plane, alignment, 2 * count)) return nullptr;
  std::fill_n(static_cast<uint16_t*>(plane), count, static_cast<uint16_t>(bits > 8 ? 1 << (bits - 1) : 0x8080));
  return plane;
}

// libde265 releases the planes by free().
int makePlanes(de265_decoder_context*, de265_image_spec* spec, de265_image* image, void*) {
  const auto chroma = de265_get_chroma_format(image);
  const size_t across = chroma == de265_chroma_444 ? 1 : 2, down = chroma == de265_chroma_420 ? 2 : 1;
  void* planes[3] = {};
  for (int i = 0; i < (chroma == de265_chroma_mono ? 1 : 3); i++) {
    size_t rowBytes;
    planes[i] = grayPlane(spec->width / (i ? across : 1), spec->height / (i ? down : 1),
                          de265_get_bits_per_pixel(image, i), spec->alignment, rowBytes);
    if (!planes[i]) {
      std::ranges::for_each(planes, std::free);
      return 0;
    }
    de265_set_image_plane(image, i, planes[i], static_cast<int>(rowBytes), nullptr);
  }
  return 1;
}

}  // namespace

// libheif creates the decoders, so the default functions for all of them are replaced.
void decodeIntoGray() {
  auto* standard = const_cast<de265_image_allocation*>(de265_get_default_image_allocation_functions());
  std::atomic_ref(standard->get_buffer).store(&makePlanes);
}
