/*
 * Translates between pixel formats and the type codes of surfaces and video buffers. Going from a
 * format, its table row supplies the code; going back, exact rows are searched first and then the
 * aliases. The two support tests build on that reverse lookup, the one for destinations being the
 * stricter.
 */
#include "format/pixel-format-type.h"

namespace VL {
namespace {

// A Near type is returned only by the approximate lookup, and never leads back to a format.
enum Fit : uint8_t { Exact, Near };
struct Row {
  PixelFormat format;
  PixelFormatType type;
  Fit fit;
};
constexpr Row kRows[] = {
#define VL_FORMAT(code, identifier, name, components, bitsPerComponent, bitsPerPixel, type, fit) \
  {kVLFormat##identifier, pixelFormatType(type), fit},
    VL_PIXEL_FORMATS(VL_FORMAT)
#undef VL_FORMAT
};

// Other codes for the same pixels: luminance with alpha from video, raw sensor patterns, depth and disparity.
struct Alias {
  // Aliases work in one direction: "fdep" is read as Lf, but Lf yields the type in its own row.
  PixelFormatType type;
  PixelFormat format;
};
constexpr Alias kAliases[] = {
    {pixelFormatType("LA88"), kVLFormatLA8}, {pixelFormatType("rgg4"), kVLFormatL10},
    {pixelFormatType("grb4"), kVLFormatL10}, {pixelFormatType("gbr4"), kVLFormatL10},
    {pixelFormatType("bgg4"), kVLFormatL10}, {pixelFormatType("fdep"), kVLFormatLf},
    {pixelFormatType("fdis"), kVLFormatLf},  {pixelFormatType("hdep"), kVLFormatLh},
    {pixelFormatType("hdis"), kVLFormatLh},
};

const Row* find(PixelFormat f) {
  for (auto& r : kRows)
    if (r.format == f) return &r;
  // Nil and unknown codes have no row, which both callers turn into type 0.
  return nullptr;
}

}  // namespace

PixelFormatType PixelFormatType_from_format(PixelFormat f) {
  const Row* r = find(f);
  return r && r->fit == Exact ? r->type : 0;
}

PixelFormatType PixelFormatType_approx_from_format(PixelFormat f) {
  const Row* r = find(f);
  return r ? r->type : 0;
}

PixelFormat format_from_PixelFormatType(PixelFormatType type) {
  for (auto& r : kRows)
    // ARGB16 can't be read.
    if (r.type == type && r.fit == Exact) return r.format == kVLFormatARGB16 ? kVLFormatNil : r.format;
  for (auto& a : kAliases)
    if (a.type == type) return a.format;
  return kVLFormatNil;
}

bool PixelFormatType_is_source_supported(PixelFormatType type) {
  const PixelFormat f = format_from_PixelFormatType(type);
  // RGB10WideLinear is recognized by its type but refused as a source.
  return f != kVLFormatNil && f != kVLFormatRGB10WideLinear;
}

bool plexa_destination_format_supported_p(PixelFormatType type) {
  if (!PixelFormatType_is_source_supported(type)) return false;
  const PixelFormat f = format_from_PixelFormatType(type);
  const bool alphaAlone = format_has_alpha(f) && format_component_count(f) == 1;
  const bool wordsOfThree = format_is_packed(f) && !format_is_ycc(f);
  // Three-channel floats such as RGBh and RGBf can be sources but not destinations.
  const bool threeFloats = format_is_rgb(f) && format_is_float(f) && format_component_count(f) == 3;
  return !alphaAlone && !wordsOfThree && !threeFloats;
}

}  // namespace VL
