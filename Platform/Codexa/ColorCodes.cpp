/*
 * Translates between named colour spaces and pairs of numbers for primaries and transfer curve, by
 * searching one table from either side. Spaces and pairs that the table lacks give a default
 * ColorCode or nil.
 */
#include "Codexa/ColorCodes.h"

#include <algorithm>

namespace {

constexpr uint16_t kITU709 = 1, kITU2020 = 9, kP3 = 12;
constexpr uint16_t kITU709Curve = 1, kLinear = 8, kSRGB = 13, kITU2020Curve = 14, kPQ = 16, kHLG = 18;

// No two rows with the same primaries have matching curves, even with the ITU-R 709 numbers taken
// as one, so the order of rows doesn't affect the result.
constexpr struct {
  const char* name;
  uint16_t primaries, transfer;
} kSpaces[] = {
    {kLXColorSpaceSRGB, kITU709, kSRGB},
    {kLXColorSpaceLinearSRGB, kITU709, kLinear},
    {kLXColorSpaceITUR_709, kITU709, kITU709Curve},
    {kLXColorSpaceITUR_709_PQ, kITU709, kPQ},
    {kLXColorSpaceITUR_709_HLG, kITU709, kHLG},
    {kLXColorSpaceDisplayP3, kP3, kSRGB},
    {kLXColorSpaceLinearDisplayP3, kP3, kLinear},
    {kLXColorSpaceDisplayP3_PQ, kP3, kPQ},
    {kLXColorSpaceDisplayP3_HLG, kP3, kHLG},
    {kLXColorSpaceITUR_2020, kITU2020, kITU2020Curve},
    {kLXColorSpaceLinearITUR_2020, kITU2020, kLinear},
    {kLXColorSpaceITUR_2100_PQ, kITU2020, kPQ},
    {kLXColorSpaceITUR_2100_HLG, kITU2020, kHLG},
};

// One curve has four numbers, for the standards that took it over.
bool isITU709Curve(uint16_t transfer) {
  return transfer == kITU709Curve || transfer == 6 || transfer == kITU2020Curve || transfer == 15;
}

}  // namespace

codexa::ColorCode LXColorCodeOf(const Ref<LXColorSpace>& space) {
  const auto name = LXColorSpaceGetName(space);
  const auto* found = std::find_if(std::begin(kSpaces), std::end(kSpaces), [&](auto& s) { return s.name == name; });
  return found == std::end(kSpaces) ? codexa::ColorCode() : codexa::ColorCode{found->primaries, found->transfer};
}

Ref<LXColorSpace> LXColorSpaceWithColorCode(codexa::ColorCode code) {
  const auto* found = std::find_if(std::begin(kSpaces), std::end(kSpaces), [&](auto& s) {
    // Primaries must match exactly, but the curve may have any of its equivalent numbers: 9 with 1
    // finds ITU-R 2020, whose row has 14. Translating that space back gives 14, not 1.
    return s.primaries == code.primaries &&
           (s.transfer == code.transfer || (isITU709Curve(s.transfer) && isITU709Curve(code.transfer)));
  });
  return found == std::end(kSpaces) ? nullptr : LXColorSpaceCreateWithName(found->name);
}
