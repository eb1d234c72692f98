// Access to all that LibRaw has unpacked, with the sensor's covered pixels, in whichever array it is.
#pragma once
#include <libraw/libraw.h>

#include <algorithm>
#include <cstring>
#include <utility>

inline size_t samplesOf(const libraw_rawdata_t& data) { return data.raw_image ? 1 : data.color3_image ? 3 : 4; }
inline uint16_t* valuesOf(const libraw_rawdata_t& data) {
  return data.raw_image      ? data.raw_image
         : data.color3_image ? data.color3_image[0]
         : data.color4_image ? data.color4_image[0]
                             : nullptr;
}
// The colours that each pixel has. Some images have one more sample, which is unused.
inline size_t colorsOf(const libraw_rawdata_t& data) {
  return std::min(samplesOf(data), static_cast<size_t>(std::max(data.iparams.colors, 1)));
}
// LibRaw overlooks the covered rows above pixels with all colours if there are no covered columns.
inline void dropCoveredRows(libraw_rawdata_t& data) {
  auto& sizes = data.sizes;
  const size_t rowBytes = sizes.raw_pitch;
  if (!data.color4_image || rowBytes != 8 * size_t{sizes.width} || sizes.top_margin + sizes.height > sizes.raw_height)
    return;
  auto* const bytes = reinterpret_cast<uint8_t*>(data.color4_image);
  std::memmove(bytes, bytes + sizes.top_margin * rowBytes, sizes.height * rowBytes);
  sizes.raw_height = static_cast<ushort>(sizes.raw_height - std::exchange(sizes.top_margin, 0));
}
