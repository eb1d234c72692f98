/*
 * Describes colour spaces in short texts, sorts them by model and range, and picks related spaces
 * for them. The tests for RGB and gray share one function that takes flags, and all descriptions
 * come from one switch on the type. Related spaces are chosen from a few named ones and not
 * computed, so a space with primaries of its own gets the nearest case, not an exact counterpart.
 * Nothing is kept between calls.
 */
#include "color/color-space.h"

#include <algorithm>

#include "Basework/Null.h"
#include "Lattix/Color/ColorSpaceDefinition.h"
#include "core/log.h"

namespace VL {

static Ref<LXColorSpace> ref(const LXColorSpace* space) { return const_cast<LXColorSpace*>(space); }
static Ref<LXColorSpace> named(const char* name) { return LXColorSpaceCreateWithName(name); }

static std::string white_and_black(const std::array<double, 3>& white, const std::array<double, 3>& black) {
  // The comparison is exact and uses floats widened to double. A white point stored as the double
  // 0.9642 doesn't match and is written as numbers. The texts end in a space so that the next part
  // can follow directly.
  const bool d50 = white == std::array<double, 3>{0.9642f, 1.0f, 0.8249f};
  std::string text = d50 ? "wp=d50 " : bwFormat("wp=%.3f,%.3f,%.3f ", white[0], white[1], white[2]);
  if (black != std::array<double, 3>{}) text += bwFormat("bp=%.3f,%.3f,%.3f ", black[0], black[1], black[2]);
  return text;
}

static std::string calibrated(const LXCalibratedGrayData& d) {
  return "calGray(" + white_and_black(d.whitePoint, d.blackPoint) +
         (d.gamma == 1 ? "gamma=1)" : bwFormat("gamma=%.3f)", d.gamma));
}

static std::string calibrated(const LXCalibratedRGBData& d) {
  const auto [r, g, b] = d.gamma;
  std::string text = "calRGB(" + white_and_black(d.whitePoint, d.blackPoint);
  // One number is enough if all channels agree.
  if (r != g || r != b)
    text += bwFormat("gamma=%.3f,%.3f,%.3f ", r, g, b);
  else
    text += r == 1 ? "gamma=1 " : bwFormat("gamma=%.3f ", r);
  for (size_t i = 0; i < 9; i++) text += bwFormat(i ? ",%.3f" : "mtx=%.3f", d.matrix[i]);
  return text + ")";
}

// The platform's name goes before the profile's text. A name with the prefix loses it and is never
// quoted, so kLXColorSpaceDisplayP3 would give DisplayP3. Only other texts get quotes, and an
// empty one stays empty.
static std::string name_or_profile(const Ref<LXColorSpace>& space, bool quoteNames) {
  constexpr std::string_view prefix = "kLXColorSpace";
  std::string text(LXColorSpaceGetName(space));
  if (text.empty()) text = LXColorSpaceCopyICCProfileDescription(space);
  if (text.starts_with(prefix)) return text.substr(prefix.size());
  return quoteNames && !text.empty() ? "\"" + text + "\"" : text;
}

std::string description_cs(const LXColorSpace* s, bool quoteNames) {
  const Ref<LXColorSpace> space = ref(s);
  if (!space) return "nil";
  switch (LXColorSpaceGetType(space)) {
    case LXColorSpaceType::DeviceGray: return "devicegray";
    case LXColorSpaceType::DeviceRGB:
    case LXColorSpaceType::DeviceCMYK: return "devicergb";
    case LXColorSpaceType::CalibratedGray: return calibrated(*LXColorSpaceGetCalibratedGrayData(space));
    case LXColorSpaceType::CalibratedRGB: return calibrated(*LXColorSpaceGetCalibratedRGBData(space));
    // Spaces without a useful text are told apart by their address.
    case LXColorSpaceType::Lab: return bwFormat("Lab Colorspace %p", s);
    case LXColorSpaceType::ICC: return space == named(kLXColorSpaceSRGB) ? "sRGB" : name_or_profile(space, quoteNames);
    case LXColorSpaceType::Indexed: return bwFormat("Indexed Colorspace %p", s);
  }
  return bwFormat("%p", s);
}

void fprintf_cs(FILE* stream, const LXColorSpace* space, bool quoteNames) {
  const std::string text = description_cs(space, quoteNames);
  // Written as plain bytes, since a profile's text may hold percent signs, which a format string
  // would interpret.
  std::fwrite(text.data(), 1, text.size(), stream);
}

// A wrong object gives nil just as a missing one does, so callers go on as if the key weren't set;
// only the log tells the difference.
Ref<LXColorSpace> given_ColorSpace(const Ref<BWObject>& value, const char* key) {
  auto space = as<LXColorSpace>(value);
  if (value && !space && !value->isKindOf<BWNull>())
    vl_logger_api().log(BWLog::Error,
                        "\"%s\" takes an LXColorSpace, such as LXColorSpaceCreateWithName makes, not a %s.", key,
                        value->isa().name);
  return space;
}

// The defaults ask for RGB alone, with no test for output.
struct Wanted {
  bool grayToo = false, output = false;
};
static bool is(const BWObject* object, Wanted wanted) {
  const Ref<LXColorSpace> space = ref(bwCast<LXColorSpace>(object));
  const auto model = LXColorSpaceGetModel(space);
  return (model == kLXColorSpaceModelRGB || (wanted.grayToo && model == kLXColorSpaceModelMonochrome)) &&
         (!wanted.output || LXColorSpaceSupportsOutput(space));
}
bool ColorSpace_is_RGB(const BWObject* o) { return is(o, {}); }
bool ColorSpace_is_RGB_or_Gray(const BWObject* o) { return is(o, {.grayToo = true}); }
bool ColorSpace_is_RGB_and_supports_output(const BWObject* o) { return is(o, {.output = true}); }
bool ColorSpace_is_RGB_or_Gray_and_supports_output(const BWObject* o) {
  return is(o, {.grayToo = true, .output = true});
}
bool ColorSpace_is_HDR(const LXColorSpace* space) { return LXColorSpaceIsHDR(ref(space)); }
// The test for nil must stay first, as the definition is read straight from the space.
bool ColorSpace_loses_colors(const LXColorSpace* space) {
  return space &&
         (space->definition().hasTables[true] || LXColorSpaceGetModel(ref(space)) == kLXColorSpaceModelMonochrome);
}

static bool equals(const Ref<LXColorSpace>& space, const char* name) {
  return LXColorSpaceEqualToColorSpace(space, named(name));
}

// Tries the gamuts from small to large, so their order matters. Each column of the product is one
// of the space's primaries in the candidate's linear values, and a negative part means that it
// lies outside. The red of Display P3 is about (1.225, -0.042, -0.020) in linear sRGB: -0.042 is
// below -0.005, so sRGB is passed over and Display P3 fits.
Ref<LXColorSpace> ColorSpaceLinearGamut(const LXColorSpace& space) {
  constexpr double kRounding = 0.005;  // the primaries in profiles are seldom exact
  for (const char* name : {kLXColorSpaceLinearSRGB, kLXColorSpaceLinearDisplayP3}) {
    LXMatrix3 fromXYZ;
    if (!LXMatrix3Invert(named(name)->definition().toXYZ, fromXYZ)) continue;
    const LXMatrix3 primaries = LXMatrix3Multiply(fromXYZ, space.definition().toXYZ);
    if (std::ranges::all_of(primaries, [](double part) { return part > -kRounding; })) return named(name);
  }
  return named(kLXColorSpaceLinearITUR_2020);
}

// An HDR space that isn't one of the two with ITU-R 709 primaries becomes Display P3, even if its
// own gamut is wider.
Ref<LXColorSpace> ColorSpaceCreateSDRCopy(const Ref<LXColorSpace>& space) {
  if (!LXColorSpaceIsHDR(space)) return space;
  const bool narrow = equals(space, kLXColorSpaceITUR_709_PQ) || equals(space, kLXColorSpaceITUR_709_HLG);
  return named(narrow ? kLXColorSpaceSRGB : kLXColorSpaceDisplayP3);
}

// Display P3, sRGB and ITU-R 709 keep their primaries. Everything else, gray and HLG spaces
// included, goes to the wide ITU-R 2100 space.
Ref<LXColorSpace> ColorSpaceCreatePQBasedCopy(const Ref<LXColorSpace>& space) {
  if (!space || LXColorSpaceIsPQBased(space)) return space;
  if (equals(space, kLXColorSpaceDisplayP3)) return named(kLXColorSpaceDisplayP3_PQ);
  const bool narrow = equals(space, kLXColorSpaceSRGB) || equals(space, kLXColorSpaceITUR_709);
  return named(narrow ? kLXColorSpaceITUR_709_PQ : kLXColorSpaceITUR_2100_PQ);
}

}  // namespace VL
