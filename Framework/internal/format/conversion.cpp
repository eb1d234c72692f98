// Looks up pixel conversions in their table.
#include <iterator>

#include "format/pixel-format.h"

namespace VL {
namespace {

struct Row {
  const char* name;
  PixelFormat input, output;
  bool alphaOne;
};
// The number is dropped here, so a row's position stands in for it: the table must list its
// entries in number order, starting at 0.
constexpr Row kRows[] = {
#define VL_CONVERSION(number, name, input, output, alphaOne) \
  {"convert_" #name, kVLFormat##input, kVLFormat##output, alphaOne},
    VL_CONVERSIONS(VL_CONVERSION)
#undef VL_CONVERSION
};
// Catches a missing or extra row, but not rows in the wrong order.
static_assert(std::size(kRows) == kConvertCount);

// Numbers from 55 up get the unknown row, so the lookup stays within the table.
const Row& row(ConvertType c) {
  static constexpr Row unknown = {"unknown-conversion", kVLFormatNil, kVLFormatNil, false};
  return c < kConvertCount ? kRows[c] : unknown;
}

}  // namespace

const char* name_for_conversion(ConvertType c) { return row(c).name; }
PixelFormat input_format_for_conversion(ConvertType c) { return row(c).input; }
PixelFormat output_format_for_conversion(ConvertType c) { return row(c).output; }
bool conversion_is_alpha_one(ConvertType c) { return row(c).alphaOne; }

}  // namespace VL
