#include <algorithm>
#include <climits>

#include "Parser.h"

// LibRaw trusts what a file tells of its preview. It would write beyond the memory that it allocates, and show old
// memory if the file has no data. So this is checked first.
bool Parser::readPreview() {
  auto& preview = imgdata.thumbnail;
  const auto& internal = libraw_internal_data;
  const INT64 place = internal.internal_data.toffset;
  if (place < 0 || static_cast<size_t>(place) >= whole_.size()) return false;
  const size_t there = std::min<size_t>(whole_.size() - static_cast<size_t>(place), INT_MAX);
  if (!thumb_load_raw && (write_thumb == &Parser::jpeg_thumb || preview.tformat == LIBRAW_THUMBNAIL_JPEG)) {
    preview.tlength = static_cast<unsigned>(std::min<size_t>(preview.tlength, there));
    return isGood(unpack_thumb());
  }

  const size_t colors = internal.unpacker_data.thumb_misc >> 5 & 7, pixels = size_t{preview.twidth} * preview.theight;
  if (thumb_load_raw) {
    // LibRaw allocates a preview that is stored like RAW data by the size of the image. So the image gets the preview's
    // size, with even sides.
    const auto even = [](ushort side) { return static_cast<ushort>(side + (side & 1)); };
    imgdata.sizes.iwidth = even(preview.twidth);
    imgdata.sizes.iheight = even(preview.theight);
    return (colors == 1 || colors == 3) && isGood(unpack_thumb());
  }
  if (write_thumb == &Parser::rollei_thumb) return 2 * pixels <= there && isGood(unpack_thumb());
  const bool isDeep = write_thumb == &Parser::ppm16_thumb, isInPlanes = write_thumb == &Parser::layer_thumb;
  if ((colors != 1 && colors != 3) || (!isDeep && !isInPlanes && write_thumb != &Parser::ppm_thumb)) return false;
  const size_t bytes = colors * pixels * (isDeep ? 2 : 1);
  if (write_thumb == &Parser::ppm_thumb && preview.tlength && preview.tlength < bytes)
    return hasStrips(place, bytes) && isGood(unpack_thumb());
  preview.tlength = isInPlanes ? static_cast<unsigned>(pixels) : 0;  // 0: LibRaw computes the length from the sides
  return bytes <= there && isGood(unpack_thumb());
}

// Whether the image at this offset has several strips, which lie in the file and have `bytes` bytes together.
bool Parser::hasStrips(INT64 place, size_t bytes) const {
  const auto end = tiff_ifd + std::min<size_t>(libraw_internal_data.identify_data.tiff_nifds, std::size(tiff_ifd));
  const auto found = std::find_if(tiff_ifd, end, [&](const tiff_ifd_t& d) { return d.offset == place; });
  if (found == end || found->strip_offsets_count < found->strip_byte_counts_count) return false;
  const auto size = static_cast<INT64>(whole_.size());
  INT64 all = 0;
  for (int i = 0; i < found->strip_byte_counts_count; i++) {
    const INT64 from = found->strip_offsets[i], length = found->strip_byte_counts[i];
    if (from < 0 || length < 0 || from + length > size) return false;
    all += length;
  }
  return all >= static_cast<INT64>(bytes) && all <= std::min<INT64>(size, INT_MAX);
}
