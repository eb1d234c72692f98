#include "Codexa/EXR/EXRColors.h"

#include <algorithm>

#include "Codexa/Primaries.h"

namespace {

// The linear colour spaces that have a name. Files may also have other primaries.
constexpr struct {
  const char* name;
  exr_attr_chromaticities_t primaries;
} kSpaces[] = {
    {kLXColorSpaceExtendedLinearSRGB, {0.64f, 0.33f, 0.30f, 0.60f, 0.15f, 0.06f, 0.3127f, 0.3290f}},
    {kLXColorSpaceExtendedLinearDisplayP3, {0.68f, 0.32f, 0.265f, 0.69f, 0.15f, 0.06f, 0.3127f, 0.3290f}},
    {kLXColorSpaceExtendedLinearITUR_2020, {0.708f, 0.292f, 0.17f, 0.797f, 0.131f, 0.046f, 0.3127f, 0.3290f}},
};

}  // namespace

Ref<LXColorSpace> LXColorSpaceOfEXR(exr_const_context_t f, int part) {
  exr_attr_chromaticities_t told;
  if (exr_attr_get_chromaticities(f, part, "chromaticities", &told) != EXR_ERR_SUCCESS) told = kSpaces[0].primaries;
  const auto primaries = [](const exr_attr_chromaticities_t& c) {
    return LXPrimaries{{c.red_x, c.red_y}, {c.green_x, c.green_y}, {c.blue_x, c.blue_y}, {c.white_x, c.white_y}};
  };
  for (auto& space : kSpaces)
    if (LXPrimariesAreAlike(primaries(told), primaries(space.primaries))) return LXColorSpaceCreateWithName(space.name);
  // These primaries mean that the channels are X, Y and Z for a display with a D65 white, not for
  // one with the white given here.
  constexpr LXPrimaries kXYZ{{1, 0}, {0, 1}, {0, 0}, {1.0 / 3, 1.0 / 3}};
  const auto own = LXColorSpaceCreateExtendedLinearized(
      LXPrimariesAreAlike(primaries(told), kXYZ)
          ? LXColorSpaceCreateCalibratedRGB(
                {LXChromaticityToXYZ(kLXPrimariesOfSRGB.white), {}, {1, 1, 1}, LXMatrix3Identity})
          : LXColorSpaceWithPrimaries(primaries(told), 1));
  return own ? own : LXColorSpaceCreateWithName(kSpaces[0].name);
}

const exr_attr_chromaticities_t* LXChromaticitiesForEXR(const Ref<LXImage>& image) {
  const auto name = LXColorSpaceGetName(image->colorSpace());
  const auto* found = std::find_if(std::begin(kSpaces), std::end(kSpaces), [&](auto& s) { return s.name == name; });
  return found == std::end(kSpaces) ? nullptr : &found->primaries;
}
