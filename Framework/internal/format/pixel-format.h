// The pixel formats and their properties, which follow from one row in the table and the two bytes of a format's code.
#pragma once
#include <cstddef>
#include <cstdint>

#include "core/vec.h"
#include "format/conversion-table.h"
#include "format/pixel-format-table.h"
#include "format/swizzle-table.h"

namespace VL {

// The code's high byte is the type of its samples, the low byte the layout of its channels. The type is signed because
// callers test for values below 1: 0 is no format, -1 is kVLFormatAllowSRGB.
enum PixelFormat : int32_t {
  kVLFormatNil = 0,
  kVLFormatAllowSRGB = -1,
#define VL_FORMAT(code, identifier, ...) kVLFormat##identifier = code,
  VL_PIXEL_FORMATS(VL_FORMAT)
#undef VL_FORMAT
};

// The built-in kernels that reorder, pack and unpack channels: kSwizzle_bgra, kSwizzle_rgb1, ...
enum SwizzleType : uint32_t {
  kSwizzle_identity = 0,
#define VL_SWIZZLE(number, name, kernel) kSwizzle_##name = number,
  VL_SWIZZLES(VL_SWIZZLE)
#undef VL_SWIZZLE
};
inline constexpr uint32_t kSwizzleCount = 89;  // including identity

// Conversions of whole buffers before a source is read: kConvert_rgb8_to_rgba8, ...; 0 changes nothing.
enum ConvertType : uint32_t {
#define VL_CONVERSION(number, name, input, output, alphaOne) kConvert_##name = number,
  VL_CONVERSIONS(VL_CONVERSION)
#undef VL_CONVERSION
};
inline constexpr uint32_t kConvertCount = 55;

// How a source is read: its pixels are converted, bound as `format`, and swizzled after sampling. Nil:
// it can't be read.
struct input_swizzle_info {
  PixelFormat format = kVLFormatNil;
  SwizzleType kind = kSwizzle_identity;
  ConvertType conversion = kConvert_identity;
};

// How a destination is written. `format1` is the format of the second plane. One rendered pixel may hold several of
// the destination: the rendered image is xdiv * ydiv times smaller. The texture that is written is xmul * ymul
// times larger than it.
struct output_swizzle_info {
  PixelFormat format = kVLFormatNil;
  PixelFormat format1 = kVLFormatNil;
  SwizzleType kind = kSwizzle_identity;
  uint64_t xdiv = 1, ydiv = 1, xmul = 1, ymul = 1;
};

// Names and sizes. Unknown codes have the name "unknown-format", and no components or bits.
const char* name_for_format(PixelFormat);
int32_t format_component_count(PixelFormat);
int32_t format_bits_per_component(PixelFormat);
int32_t format_bits_per_pixel(PixelFormat);  // for two planes: the average of both together
int32_t format_bytes_per_pixel(PixelFormat);
size_t format_bytes_per_row(PixelFormat, size_t width);
size_t buffer_size_for_format(PixelFormat, size_t width, size_t height, size_t rowBytes);
size_t format_destination_rowbytes_requirement(PixelFormat);  // what a destination's row bytes must be a multiple of

// The format of a plane of two-plane Y'CbCr formats; Nil for other formats. The old form returns R16 and RG16 for
// 10-bit planes, for devices without 10-bit textures.
PixelFormat format_of_plane(PixelFormat, int plane);
PixelFormat format_of_plane_old(PixelFormat, int plane);

// What the channels of a format are.
bool format_has_alpha(PixelFormat);  // intensity counts as alpha
bool format_only_alpha(PixelFormat);
bool format_has_unpremul_alpha(PixelFormat);  // alpha is stored, and colours are never premultiplied
bool format_is_luminance(PixelFormat);
bool format_is_r(PixelFormat);
bool format_is_rg(PixelFormat);
bool format_is_rgb(PixelFormat);
bool format_has_x(PixelFormat);                     // has unused bits in place of alpha
PixelFormat format_with_x_for_format(PixelFormat);  // the same format without alpha, if there is one

// How the samples of a format are stored.
bool format_is_float(PixelFormat);
bool format_is_half_float(PixelFormat);
bool format_is_full_float(PixelFormat);
bool format_is_deep(PixelFormat);      // more than 8 bits
bool format_is_packed(PixelFormat);    // three 10-bit samples in a word
bool format_is_extended(PixelFormat);  // holds values outside 0 to 1

// Properties of Y'CbCr formats.
bool format_is_ycc(PixelFormat);
bool format_is_ycc_or_ycca(PixelFormat);
bool format_is_ycc_biplanar(PixelFormat);
bool format_is_ycc_420(PixelFormat);
bool format_is_ycc_422(PixelFormat);
bool format_is_ycc_444(PixelFormat);
bool format_is_ycc_full_range(PixelFormat);
int32_t format_get_default_ycc_color_matrix(PixelFormat);  // 601 or 709, if a source isn't tagged; 0 for other formats

// Where a format may be used.
bool format_is_supported_source_bitmap(PixelFormat);
bool format_is_supported_source_provider(PixelFormat);
bool format_is_supported_render_to_bitmap(PixelFormat);

// The platform's bitmap-info word for the format. invalid_LXBitmapInfo if there is none.
inline constexpr uint32_t invalid_LXBitmapInfo = 0xffffffff;
uint32_t format_LXBitmapInfo(PixelFormat, bool premultiplied);

// Conversions. Unknown ones have no formats and the name "unknown-conversion".
const char* name_for_conversion(ConvertType);
PixelFormat input_format_for_conversion(ConvertType);
PixelFormat output_format_for_conversion(ConvertType);
bool conversion_is_alpha_one(ConvertType);

// Translates a format number from an application. Old releases numbered the formats from 1 to 63: such numbers are
// replaced, and the caller's name is logged.
PixelFormat format_modernize(int32_t clients, const char* caller);

}  // namespace VL
