/*
 * Answers questions about a pixel format from its code alone. An index built at compile time leads
 * from the code's two bytes to a table row with the name and sizes, while the predicates compare
 * the bytes themselves through kind() and layout(). Codes without a row yield 0 for both, so the
 * predicates answer false for them. Several tests are ranges or differences of enum values, which
 * makes the order of Kind and Layout part of the logic.
 */
#include "format/pixel-format.h"

#include <array>
#include <iterator>

namespace VL {
namespace {

struct Row {
  PixelFormat code;
  const char* name;
  uint8_t components, bitsPerComponent, bitsPerPixel;
};
// Nil has a row of its own so that it is called "Nil" rather than "unknown-format"; its zero
// components still make it unnamed.
constexpr Row kRows[] = {{kVLFormatNil, "Nil", 0, 0, 0},
#define VL_FORMAT(code, identifier, name, components, bitsPerComponent, bitsPerPixel, ...) \
  {kVLFormat##identifier, name, components, bitsPerComponent, bitsPerPixel},
                         VL_PIXEL_FORMATS(VL_FORMAT)
#undef VL_FORMAT
};
constexpr Row kUnknown = {kVLFormatNil, "unknown-format", 0, 0, 0};

// clang-format off
enum Kind : uint8_t {
  // The values equal the high byte of the codes in the table. plane() and format_is_deep rely on
  // the 8-bit kinds coming first, followed by the 10-bit ones.
  k8 = 1, k8Video, k10, k10Video, k10Packed, k10PackedVideo, k16, kHalf, kFloat, k10WideGamut, k14, k10WideLinear, k12,
  k12Video, k16Video, kKinds
};
enum Layout : uint8_t {
  // RGB to A2BGR and YCC420 to YCC422 are tested as ranges, and AYCbCr must stay after them. The
  // values equal the low byte of the codes.
  A = 1, I, L, LA, R, RG, RGB, RGBA, ARGB, BGRA, ABGR, RGBX, XRGB, BGRX, XBGR, A2RGB, A2BGR, YCC420, YCC444, CbYCrY,
  YCbYCr, YCC422, AYCbCr, kLayouts
};
// clang-format on

// The index of a code's row; kMissing for unknown codes.
constexpr uint8_t kMissing = 0xff;
constexpr auto kIndex = [] {
  std::array<uint8_t, int{kKinds} * kLayouts> index{};
  index.fill(kMissing);
  // A code of kind 1 and layout 10 lands in slot 1 * 24 + 10 = 34. Row numbers are stored in a
  // byte, so they must stay below kMissing.
  for (size_t i = 0; i < std::size(kRows); i++) index[(kRows[i].code >> 8) * kLayouts + (kRows[i].code & 0xff)] = i;
  return index;
}();

constexpr const Row& row(PixelFormat f) {
  // Rejects negative values such as kVLFormatAllowSRGB before shifting. The layout needs its own
  // check: kind 1 with layout 24 would otherwise share slot 48 with kind 2, layout 0.
  if (f < 0 || (f >> 8) >= kKinds || (f & 0xff) >= kLayouts) return kUnknown;
  uint8_t i = kIndex[(f >> 8) * kLayouts + (f & 0xff)];
  return i == kMissing ? kUnknown : kRows[i];
}
constexpr bool named(PixelFormat f) { return row(f).components != 0; }
constexpr int kind(PixelFormat f) { return named(f) ? f >> 8 : 0; }
constexpr int layout(PixelFormat f) { return named(f) ? f & 0xff : 0; }

template <class... T>
constexpr bool oneOf(int value, T... among) {
  return ((value == among) || ...);
}

// Formats where three samples share a word, so that pixels have no bytes of their own.
constexpr bool inWords(PixelFormat f) { return oneOf(f, kVLFormatR10p, kVLFormatRG10p); }

// Returns the format of one plane. Without `withOwnBits`, samples of 10 and 12 bits count as 16-bit ones, of which they
// are the top bits.
PixelFormat plane(PixelFormat f, int plane, bool withOwnBits) {
  if (!format_is_ycc_biplanar(f) || plane < 0 || plane > 1) return kVLFormatNil;
  int k = kind(f);
  // The tests build on each other: 8-bit kinds are gone when k10Video is compared. The range is
  // dropped, as planes have no video kinds. Plane 1 of a 10-bit video format becomes 0x306, RG10,
  // or 0x706, RG16, without its own bits.
  int container = k <= k8Video                                 ? k8
                  : withOwnBits && k <= k10Video               ? k10
                  : withOwnBits && (k == k12 || k == k12Video) ? k12
                  : k == k10Packed || k == k10PackedVideo      ? k10Packed
                  : k == kHalf                                 ? kHalf
                                                               : k16;
  return static_cast<PixelFormat>(container << 8 | (plane ? RG : R));
}

}  // namespace

const char* name_for_format(PixelFormat f) { return row(f).name; }
int32_t format_component_count(PixelFormat f) { return row(f).components; }
int32_t format_bits_per_component(PixelFormat f) { return row(f).bitsPerComponent; }
int32_t format_bits_per_pixel(PixelFormat f) { return row(f).bitsPerPixel; }
// Rounds up to whole bytes, so an average of 12 bits for two planes gives 2.
int32_t format_bytes_per_pixel(PixelFormat f) { return (row(f).bitsPerPixel + 7) / 8; }

// Sizes from outside may exceed all memory. Then this returns a length that does as well, but can still be rounded up.
size_t format_bytes_per_row(PixelFormat f, size_t width) {
  constexpr size_t kEndlessWidth = size_t{1} << 56, kEndlessRow = size_t{1} << 62;
  // Below this limit the products can't overflow, since a pixel has at most 255 bits. 2^62 leaves
  // callers room for rounding.
  if (width >= kEndlessWidth) return kEndlessRow;
  // Rows end on a whole 4-byte word: four samples of R10p need two words, 8 bytes.
  if (inWords(f)) return 4 * ((row(f).components * width + 2) / 3);
  return (row(f).bitsPerPixel * width + 7) / 8;
}

size_t buffer_size_for_format(PixelFormat f, size_t width, size_t height, size_t rowBytes) {
  // Also keeps height - 1 from wrapping around.
  if (width == 0 || height == 0) return 0;
  // The last row is counted without padding: 10 pixels of 4 bytes, 3 rows and 64 row bytes need 40
  // + 2 * 64 = 168.
  size_t lastRow = inWords(f) ? format_bytes_per_row(f, width) : format_bytes_per_pixel(f) * width;
  return lastRow + (height - 1) * rowBytes;
}

size_t format_destination_rowbytes_requirement(PixelFormat f) {
  if (kind(f) == kHalf) return 8;
  // RGBf with 96 bits needs 16, RGf with 64 bits needs 8, and Rf falls through to 4. Half floats
  // need 8 whatever their channels.
  if (kind(f) == kFloat && row(f).bitsPerPixel > 32) return row(f).bitsPerPixel > 64 ? 16 : 8;
  return 4;
}

PixelFormat format_of_plane(PixelFormat f, int p) { return plane(f, p, true); }
PixelFormat format_of_plane_old(PixelFormat f, int p) { return plane(f, p, false); }

bool format_has_alpha(PixelFormat f) {
  return oneOf(layout(f), A, I, LA, RGBA, ARGB, BGRA, ABGR, A2RGB, A2BGR, AYCbCr);
}
bool format_only_alpha(PixelFormat f) { return layout(f) == A; }
bool format_has_unpremul_alpha(PixelFormat f) { return oneOf(layout(f), A2RGB, A2BGR, AYCbCr); }
bool format_is_luminance(PixelFormat f) { return oneOf(layout(f), L, LA); }
bool format_is_r(PixelFormat f) { return layout(f) == R; }
bool format_is_rg(PixelFormat f) { return layout(f) == RG; }
bool format_is_rgb(PixelFormat f) { return layout(f) >= RGB && layout(f) <= A2BGR; }
bool format_has_x(PixelFormat f) {
  // RGB10 has two spare bits in its 32-bit word, though its layout is plain RGB.
  return oneOf(layout(f), RGBX, XRGB, BGRX, XBGR) || (layout(f) == RGB && row(f).bitsPerComponent == 10);
}

PixelFormat format_with_x_for_format(PixelFormat f) {
  // A2RGB10 lies outside the four layouts below, so its twin is named directly.
  if (f == kVLFormatA2RGB10) return kVLFormatRGB10;
  if (!oneOf(layout(f), RGBA, ARGB, BGRA, ABGR)) return f;
  // Each of these layouts is four places before its twin: RGBA 8 and RGBX 12, BGRA 10 and BGRX 14.
  // Where the table lacks the twin, the format is returned with its alpha.
  const auto twin = static_cast<PixelFormat>(f + (RGBX - RGBA));
  return named(twin) ? twin : f;
}

bool format_is_float(PixelFormat f) { return oneOf(kind(f), kHalf, kFloat); }
bool format_is_half_float(PixelFormat f) { return kind(f) == kHalf; }
bool format_is_full_float(PixelFormat f) { return kind(f) == kFloat; }
bool format_is_deep(PixelFormat f) { return kind(f) > k8Video; }
bool format_is_packed(PixelFormat f) { return oneOf(kind(f), k10Packed, k10PackedVideo); }
bool format_is_extended(PixelFormat f) { return oneOf(kind(f), kHalf, kFloat, k10WideGamut, k10WideLinear); }

bool format_is_ycc(PixelFormat f) { return layout(f) >= YCC420 && layout(f) <= YCC422; }
// Unlike format_is_ycc, this includes AYCbCr, the last layout.
bool format_is_ycc_or_ycca(PixelFormat f) { return layout(f) >= YCC420; }
bool format_is_ycc_biplanar(PixelFormat f) { return oneOf(layout(f), YCC420, YCC444, YCC422); }
bool format_is_ycc_420(PixelFormat f) { return layout(f) == YCC420; }
bool format_is_ycc_422(PixelFormat f) { return oneOf(layout(f), CbYCrY, YCbYCr, YCC422); }
bool format_is_ycc_444(PixelFormat f) { return layout(f) == YCC444; }
bool format_is_ycc_full_range(PixelFormat f) {
  return format_is_ycc(f) && oneOf(kind(f), k8, k10, k10Packed, k16, kHalf, k12);
}

int32_t format_get_default_ycc_color_matrix(PixelFormat f) {
  if (!format_is_ycc_or_ycca(f)) return 0;
  // These two are full range and would get 601 below.
  if (oneOf(f, kVLFormatYCC444fh, kVLFormatYCC422fh)) return 709;
  // Single-plane formats get 601 in either range. With two planes the range decides: YCC420f gets
  // 601, YCC420v 709.
  return format_is_ycc_full_range(f) || !format_is_ycc_biplanar(f) ? 601 : 709;
}

bool format_is_supported_source_bitmap(PixelFormat f) {
  return named(f) && !format_is_ycc_biplanar(f) && f != kVLFormatRGBA14;
}
bool format_is_supported_source_provider(PixelFormat f) {
  return format_is_supported_source_bitmap(f) && !format_is_packed(f);
}
bool format_is_supported_render_to_bitmap(PixelFormat f) {
  // AYCbCr passes, because format_is_ycc leaves it out.
  return format_is_supported_source_provider(f) && layout(f) != I && !format_is_ycc(f);
}

uint32_t format_LXBitmapInfo(PixelFormat f, bool premultiplied) {
  // The low five bits tell the position of alpha.
  const uint32_t last = premultiplied ? 1 : 3, first = premultiplied ? 2 : 4, skipLast = 5, skipFirst = 6;
  const uint32_t little16 = 0x1000, little32 = 0x2000, floats = 0x100, packed10 = 0x30000;
  // The packed 10-bit words are settled first, because the switches below would give RGB10 a
  // 16-bit order and A2RGB10 no word at all.
  if (f == kVLFormatRGB10) return packed10 | little32 | skipFirst;
  if (f == kVLFormatA2RGB10) return packed10 | little32 | first;

  uint32_t order = 0;
  switch (kind(f)) {
    case k8: break;
    case k10:
    case k12:
    case k16: order = little16; break;
    case kHalf: order = little16 | floats; break;
    case kFloat: order = little32 | floats; break;
    // Video-range, packed and wide kinds have no bitmap-info word.
    default: return invalid_LXBitmapInfo;
  }
  switch (layout(f)) {
    case L:
    case RGB: return order;
    case LA:
    case RGBA: return order | last;
    case ARGB: return order | first;
    // BGRA bytes are an ARGB word stored in little-endian order, so alpha counts as first:
    // premultiplied BGRA8 is 0x2002. The reversed layouts below work likewise, using little32 in
    // place of the order from the sample type.
    case BGRA: return little32 | first;
    case ABGR: return little32 | last;
    case RGBX: return order | skipLast;
    case XRGB: return order | skipFirst;
    case BGRX: return little32 | skipFirst;
    case XBGR: return little32 | skipLast;
    default: return invalid_LXBitmapInfo;
  }
}

}  // namespace VL
