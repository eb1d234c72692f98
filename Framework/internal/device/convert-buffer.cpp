/*
 * Converts pixels from a surface or bitmap into a destination surface, on the device if possible
 * and otherwise on the CPU. convert_buffer() describes either source as plain buffers, and
 * convert() chooses the path. For a surface, the whole conversion runs inside the block that has
 * it locked, because the buffers only point into its memory.
 */
#include "device/convert-buffer.h"

#include "core/log.h"
#include "core/timer.h"
#include "device/context.h"
#include "surface/convert-pixels.h"
#include "surface/planes.h"

namespace VL {

static Pixway_Buffer buffer(uint8_t* base, uint64_t width, uint64_t height, uint64_t rowBytes) {
  // The struct takes height before width, unlike the parameters here.
  return {base, height, width, rowBytes};
}

static bool convert_on_device(const Context& context, const Pixway_Buffer& source, int64_t x, int64_t y,
                              const Ref<Plexa>& destination, ConvertType conversion) {
  // A negative offset wraps to a huge number, so the range test below rejects it together with
  // offsets past the end.
  const auto left = static_cast<uint64_t>(x), top = static_cast<uint64_t>(y);
  if (!source.data || left >= source.width || top >= source.height) return false;
  const uint8_t* first = static_cast<const uint8_t*>(source.data) + top * source.rowBytes +
                         format_bytes_per_row(input_format_for_conversion(conversion), left);
  // Clipped to what both sides hold: a source 100 wide read from x = 90 into a surface 64 wide
  // gives 10 columns.
  const ISize size{std::min<uint64_t>(source.width - left, PlexaGetWidth(destination)),
                   std::min<uint64_t>(source.height - top, PlexaGetHeight(destination))};
  return context.convert_on_device(first, source.rowBytes, size, destination, conversion);
}

static void convert(const Context& context, const Pixway_Buffer& source, const Pixway_Buffer& chroma, int64_t x,
                    int64_t y, const Ref<Plexa>& destination, ConvertType conversion) {
  // The device path takes a single pointer, so a source with a chroma plane goes straight to the
  // CPU, as does anything that the device declines.
  if (!chroma.data && convert_on_device(context, source, x, y, destination, conversion)) return;
  vl_logger_performance().log(BWLog::Info, "VL_CONVERSION: (CPU) %{public}s", name_for_conversion(conversion));
  const SignpostTimer timer(vl_signpost_log_render(), context.index(), 0, "convert_cpu", 0);
  SurfaceApplyPlaneBlock(destination, [&](uint8_t* base, size_t, uint64_t w, uint64_t h, uint64_t rowBytes) {
    convert_pixels(source, chroma, x, y, buffer(base, w, h, rowBytes), conversion);
  });
}

// In 4:2:2 formats, two neighbouring pixels share Cb and Cr. If the width is odd, rows normally still hold the second
// pixel of the last pair; only rows of an application's own memory may end before it.
static uint64_t width_with_whole_pairs(uint64_t width, uint64_t rowBytes, ConvertType c) {
  const bool pairs = c == kConvert_YCYC_to_YCC1 || c == kConvert_CYCY_to_YCC1;
  // A width of 5 becomes 6, but only if a row has the bytes for 6 pixels; otherwise 5 is kept.
  const uint64_t whole = width + width % 2;
  return pairs && rowBytes >= format_bytes_per_row(input_format_for_conversion(c), whole) ? whole : width;
}

void convert_buffer(const Context& context, const Ref<Plexa>& source, int64_t x, int64_t y, const Bitmap* bitmap,
                    const Ref<Plexa>& destination, ConvertType conversion) {
  if (!destination) return;
  if (!source) {
    if (bitmap)
      convert(context, {bitmap->pixels, bitmap->height, bitmap->width, bitmap->rowBytes}, {}, x, y, destination,
              conversion);
    return;
  }
  Pixway_Buffer planes[2];
  // At most two planes are used: a third is skipped below, and the conversion runs once, at index
  // `last`.
  const size_t last = PlexaGetPlaneCount(source) > 1 ? 1 : 0;
  // All planes are still locked when the block runs for the last one, so the conversion can read them there.
  SurfaceApplyPlaneReadOnlyBlock(source, [&](uint8_t* base, size_t i, uint64_t w, uint64_t h, uint64_t rowBytes) {
    if (i > last) return;
    planes[i] = buffer(base, width_with_whole_pairs(w, rowBytes, conversion), h, rowBytes);
    if (i == last) convert(context, planes[0], planes[1], x, y, destination, conversion);
  });
}

}  // namespace VL
