/*
 * Decides how a pixel format is read or written when the context may not support it. Both entry
 * points try the format itself first and then look for substitutes: input walks kInput and then
 * the conversions that merge two planes, while output tries to write the planes separately before
 * it walks kOutput. The first candidate that passes the caller's FormatTest wins, so the order of
 * the rows is an order of preference. If nothing fits, the tables of missing kernels only choose
 * the wording of the error.
 */
#include "format/swizzle.h"

#include "core/log.h"
#include "core/settings.h"
#include "format/substitute-table.h"

namespace VL {
namespace {

struct InputSubstitute {
  PixelFormat wanted, format;
  SwizzleType kind;
  ConvertType conversion;
};
constexpr InputSubstitute kInput[] = {
#define VL_SUBSTITUTE(wanted, format, swizzle, conversion) \
  {kVLFormat##wanted, kVLFormat##format, kSwizzle_##swizzle, kConvert_##conversion},
    VL_INPUT_SUBSTITUTES(VL_SUBSTITUTE)
#undef VL_SUBSTITUTE
};

struct OutputSubstitute {
  PixelFormat wanted, format;
  SwizzleType kind;
  // `feature` is a mask whose bits must all be present in the context's features; a row with 0
  // asks for nothing.
  uint32_t pixels, feature;
};
constexpr OutputSubstitute kOutput[] = {
#define VL_SUBSTITUTE(wanted, format, swizzle, pixels, feature) \
  {kVLFormat##wanted, kVLFormat##format, kSwizzle_##swizzle, pixels, feature},
    VL_OUTPUT_SUBSTITUTES(VL_SUBSTITUTE)
#undef VL_SUBSTITUTE
};

// Substitutes that would work if there were a kernel for them. Only for log messages.
struct Missing {
  PixelFormat wanted, format;
  const char *kernel, *wantedName, *formatName;
};
constexpr Missing kMissingInput[] = {
    {kVLFormatLA16, kVLFormatBGRA8, "kSwizzleBGRAtoLLAA", "kPixelFormatLA16", "kPixelFormatBGRA8"},
    {kVLFormatRG16, kVLFormatBGRA8, "kSwizzleBGRAtoRRGG1", "kPixelFormatRG16", "kPixelFormatBGRA8"},
    {kVLFormatRGBA14, kVLFormatRGBA16, "kSwizzleRGB14", "kPixelFormatRGBA14", "kPixelFormatRGBA16"},
    {kVLFormatARGB10WideLinear, kVLFormatRGBA16, "kSwizzleARGB10", "kPixelFormatARGB10WideLinear",
     "kPixelFormatRGBA16"},
};
constexpr Missing kMissingOutput[] = {
    {kVLFormatRGBA14, kVLFormatRGBA16, "kSwizzleToRGB14", "kPixelFormatRGBA14", "kPixelFormatRGBA16"},
    {kVLFormatARGB10WideLinear, kVLFormatRGBA16, "kSwizzleToARGB10", "kPixelFormatARGB10WideLinear",
     "kPixelFormatRGBA16"},
};

template <size_t N>
const Missing* missing(const Missing (&rows)[N], PixelFormat f, const FormatTest& takes) {
  // The result points into a constant table with static storage, so it stays valid after the
  // return.
  for (auto& m : rows)
    if (m.wanted == f && takes(m.format)) return &m;
  return nullptr;
}

// Writes both planes of a Y'CbCr destination with one program. Empty if the context can't.
output_swizzle_info outputInPlanes(PixelFormat f, uint32_t features, const FormatTest& takes) {
  const PixelFormat luma = format_of_plane_old(f, 0), chroma = format_of_plane_old(f, 1);
  // Luma and chroma are separate destinations, so one unsupported plane format rules out this way
  // entirely.
  if (!takes(luma) || !takes(chroma)) return {};
  // Needs every bit of the mask, not just one: with features = 4, has(1 | 4) is false, because 4 &
  // 5 gives 4 and not 5.
  const auto has = [features](uint32_t all) { return (features & all) == all; };
  const bool is420 = format_is_ycc_420(f), is444 = format_is_ycc_444(f), direct = VL_ENABLE_WRITE_420();

  output_swizzle_info info{luma, chroma};
  if (has(kComputeScatter | kComputeWriteYCC)) {
    if (is444) {
      // Chroma has as many samples as luma here, so the scale factors keep their defaults.
      info.kind = kSwizzle_combine_444;
    } else if (!direct) {  // one rendered pixel holds all pixels that share a chroma sample
      info.kind = is420 ? kSwizzle_combine_420 : kSwizzle_combine_422;
      // 4:2:0 shares a chroma sample among 2x2 pixels and 4:2:2 among 2x1, so x is always scaled
      // by 2 but y only for 4:2:0.
      info.xdiv = info.xmul = 2;
      info.ydiv = info.ymul = is420 ? 2 : 1;
    } else if (has(kComputeSIMDGroups)) {
      info.kind = is420 ? kSwizzle_writeSIMD_420 : kSwizzle_writeSIMD_422;
    } else {
      info.kind = is420 ? kSwizzle_writeTG_420 : kSwizzle_writeTG_422;
    }
  } else if (direct && has(kComputeWriteYCC | kFragmentWriteYCC) && (is444 || !format_is_packed(f))) {
    info.kind = kSwizzle_swizzle_to_4XX;
  } else {
    return {};
  }
  return info;
}

}  // namespace

input_swizzle_info format_swizzle_for_input(PixelFormat f, const FormatTest& takes) {
  // Calling an empty std::function throws, so a missing test has to be caught before the first
  // takes().
  if (f == kVLFormatNil || !takes) return {};
  if (takes(f)) {
    const bool interleaved = format_is_ycc(f) && !format_is_ycc_biplanar(f);
    return {f, interleaved ? kSwizzle_gbra : kSwizzle_identity};
  }
  for (auto& s : kInput)
    if (s.wanted == f && takes(s.format)) return {s.format, s.kind, s.conversion};
  if (format_is_ycc_biplanar(f)) {  // conversions can merge the planes
    // Value 0 is skipped, and the lowest matching conversion is taken. The merged format then
    // needs no swizzle.
    for (uint32_t i = 1; i < kConvertCount; i++) {
      const auto c = static_cast<ConvertType>(i);
      const PixelFormat merged = output_format_for_conversion(c);
      if (input_format_for_conversion(c) == f && takes(merged)) return {merged, kSwizzle_identity, c};
    }
  }

  if (auto* m = missing(kMissingInput, f, takes))
    vl_logger_render().log(BWLog::Error,
                           "Velorin needs a %{public}s swizzler so that %{public}s can be read as %{public}s.\n",
                           m->kernel, m->wantedName, m->formatName);
  else
    vl_logger_render().log(BWLog::Error, "need a swizzler so that %{public}s can be read.\n", name_for_format(f));
  return {};
}

output_swizzle_info format_swizzle_for_output(PixelFormat f, uint32_t features, const FormatTest& takes) {
  if (f == kVLFormatNil || !takes) return {};
  if (takes(f)) return {f};
  if (format_is_ycc_biplanar(f)) {
    const output_swizzle_info info = outputInPlanes(f, features, takes);
    // An empty result isn't final: kOutput may still hold a row for this format.
    if (info.format != kVLFormatNil) return info;
  }
  for (auto& s : kOutput) {
    if (s.wanted != f || (features & s.feature) != s.feature || !takes(s.format)) continue;
    output_swizzle_info info{s.format, kVLFormatNil, s.kind, s.pixels};
    if (s.kind == kSwizzle_to_rgb_as_r) info.xmul = 3;
    return info;
  }

  if (auto* m = missing(kMissingOutput, f, takes))
    vl_logger_render().log(BWLog::Error,
                           "Velorin needs a %{public}s swizzler so that %{public}s can be written as %{public}s.\n",
                           m->kernel, m->wantedName, m->formatName);
  else
    vl_logger_render().log(BWLog::Error, "Velorin needs a swizzler so that %{public}s can be written.\n",
                           name_for_format(f));
  return {};
}

}  // namespace VL
