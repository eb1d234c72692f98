/*
 * Translates format numbers from applications into current codes. The old number is the index into
 * a table of replacements, and a hit is logged with the caller and the old name. Other numbers
 * pass through unchanged, so current codes can take the same path: their high byte is at least 1,
 * which puts them at 256 or above, beyond the table's 64 entries.
 */
#include <iterator>
#include <string>

#include "core/log.h"
#include "format/pixel-format.h"

namespace VL {
namespace {

// The formats for old numbers; Nil for unused ones.
constexpr PixelFormat kOldNumbers[] = {kVLFormatNil,      kVLFormatCbYCrY8, kVLFormatYCbYCr8, kVLFormatA8,
                                       kVLFormatA16,      kVLFormatAh,      kVLFormatAf,      kVLFormatL8,
                                       kVLFormatL16,      kVLFormatLh,      kVLFormatLf,      kVLFormatI8,
                                       kVLFormatI16,      kVLFormatIh,      kVLFormatIf,      kVLFormatLA8,
                                       kVLFormatLA16,     kVLFormatLAh,     kVLFormatLAf,     kVLFormatRGB8,
                                       kVLFormatBGRX8,    kVLFormatXRGB8,   kVLFormatBGRA8,   kVLFormatARGB8,
                                       kVLFormatRGBA8,    kVLFormatRGB16,   kVLFormatARGB16,  kVLFormatRGBA16,
                                       kVLFormatNil,      kVLFormatRGBA14,  kVLFormatRGBh,    kVLFormatRGBAh,
                                       kVLFormatRGBf,     kVLFormatARGBf,   kVLFormatRGBAf,   kVLFormatRGBX8,
                                       kVLFormatR8,       kVLFormatR16,     kVLFormatRh,      kVLFormatRf,
                                       kVLFormatRG8,      kVLFormatRG16,    kVLFormatRGh,     kVLFormatRGf,
                                       kVLFormatNil,      kVLFormatNil,     kVLFormatABGR8,   kVLFormatXBGR8,
                                       kVLFormatYCC420f,  kVLFormatYCC420v, kVLFormatNil,     kVLFormatNil,
                                       kVLFormatNil,      kVLFormatNil,     kVLFormatNil,     kVLFormatNil,
                                       kVLFormatNil,      kVLFormatNil,     kVLFormatNil,     kVLFormatCbYCrY8f,
                                       kVLFormatYCbYCr8f, kVLFormatA2BGR10, kVLFormatA2RGB10, kVLFormatRGB10WideGamut};

// Returns the name that the format had in old releases.
std::string oldName(PixelFormat f) {
  // The log puts "kPixelFormat" before this name, so old number 48 is reported as
  // kPixelFormat420f. Formats not listed here use their current name.
  if (f == kVLFormatYCC420f) return "420f";
  if (f == kVLFormatYCC420v) return "420v";
  if (f == kVLFormatRGB10WideGamut) return "RGB10WideGamut";
  return name_for_format(f);
}

}  // namespace

PixelFormat format_modernize(int32_t value, const char* caller) {
  // The sign is tested before the cast, which would turn -1 into a huge index. Thus
  // kVLFormatAllowSRGB survives, as do 0 and unused numbers such as 44, which later lookups treat
  // as unknown.
  if (value < 0 || static_cast<size_t>(value) >= std::size(kOldNumbers) || !kOldNumbers[value])
    return static_cast<PixelFormat>(value);
  // Position is meaning here: 22 gives BGRA8, and inserting an entry would shift all numbers after
  // it.
  const PixelFormat f = kOldNumbers[value];
  vl_logger_api().log(BWLog::Info, "%{public}s an old value for kPixelFormat%{public}s was used.", caller, oldName(f));
  return f;
}

}  // namespace VL
