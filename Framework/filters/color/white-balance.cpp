// Adapts colours to another light.
#include <cmath>

#include "color/temperature.h"
#include "filters/filter-kit.h"

namespace {

constexpr VL::Isotherms kIsotherms = VL::Isotherms::AsPrinted;
constexpr VL::TempTint kDaylight{6500, 0};
// Converts linear RGB to XYZ relative to D50.
constexpr LXMatrix3 kRGBToXYZ{0.454268000096,  0.353315983545,  0.156616657256,  0.241898723141, 0.673651872693,
                              0.0844486715997, 0.0148907508064, 0.0906232385085, 0.71938610743};

// Returns zeros if the matrix has no inverse.
LXMatrix3 inverseOf(const LXMatrix3& m) {
  LXMatrix3 inverse{};
  LXMatrix3Invert(m, inverse);
  return inverse;
}
// Returns the Bradford adaptation from one white to another, in XYZ.
LXMatrix3 adaptation(const LXTriple& from, const LXTriple& to) {
  return LXMatrix3Multiply(inverseOf(LXAdaptationToD50(to)), LXAdaptationToD50(from));
}

bool alike(LXChromaticity a, LXChromaticity b) {
  return std::fabs(a.x - b.x) <= 0.0005 && std::fabs(a.y - b.y) <= 0.0005;
}

// A neutral is a chromaticity, or a temperature and a tint; anything else is daylight.
LXChromaticity get_input_xy(const VLVector& neutral) {
  const double x = neutral.X(), y = neutral.Y();
  if (x > 0 && x < 1 && y > 0 && y < 1) return {x, y};
  return VL::tempTint_to_xy(x >= 2000 && x <= 500000 ? VL::TempTint{x, y} : kDaylight, kIsotherms);
}

// Returns the neutral of the light that gives white this colour, whose components have a gamma of 2. Grays are
// daylight. For candles, embers and blue lamps no temperature fits, so it returns a chromaticity.
Ref<VLVector> neutralOf(const VLVector& rgb) {
  const LXTriple daylight = LXChromaticityToXYZ(VL::tempTint_to_xy(kDaylight, kIsotherms));
  const LXMatrix3 toXYZ = LXMatrix3Multiply(adaptation(LXMatrix3Apply(kRGBToXYZ, {1, 1, 1}), daylight), kRGBToXYZ);
  const auto [x, y, z] = LXMatrix3Apply(toXYZ, {rgb.X() * rgb.X(), rgb.Y() * rgb.Y(), rgb.Z() * rgb.Z()});
  const double sum = x + y + z;
  const LXChromaticity white = sum < 1e-20 ? LXChromaticity{0, 0} : LXChromaticity{x / sum, y / sum};
  const VL::TempTint light = VL::xy_to_tempTint(white, kIsotherms);
  const auto neutral = vec(light.temperature, light.tint);
  return alike(get_input_xy(*neutral), white) ? neutral : vec(white.x, white.y);
}

class VLTemperatureAndTint final : public VLFilter {
  VL_FILTER(VLTemperatureAndTint, VLFilter, "5", "10.7",
            {ColorAdjustment, Video, StillImage, Interlaced, NonSquarePixels, HighDynamicRange, BuiltIn},
            "Changes the white balance of an image from one light to another.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(
      VLVector, inputNeutral, .type = Offset, .def = {6500, 0}, .identity = {6500, 0},
      .about =
          "The white that the image has: kelvin from 2000 on and tint, a chromaticity, or the square roots of the red, "
          "green and blue that something gray has in linear sRGB.");
  VL_INPUT(VLVector, inputTargetNeutral, .type = Offset, .def = {6500, 0}, .identity = {6500, 0},
           .about = "What that white is to become: kelvin and tint, or a chromaticity.");

  void setValue(Any value, std::string_view key) override {
    if (const auto rgb = as<VLVector>(value); key == "inputNeutral" && rgb->count() == 3) value = neutralOf(*rgb);
    VLFilter::setValue(std::move(value), key);
  }

  Ref<VLImage> output() override {
    const LXChromaticity from = get_input_xy(*inputNeutral), to = get_input_xy(*inputTargetNeutral);
    if (alike(from, to) || !isWhite(from) || !isWhite(to)) return inputImage;
    const LXMatrix3 inXYZ = adaptation(LXChromaticityToXYZ(from), LXChromaticityToXYZ(to));
    const LXMatrix3 m = LXMatrix3Multiply(inverseOf(kRGBToXYZ), LXMatrix3Multiply(inXYZ, kRGBToXYZ));
    return inputImage->imageByApplyingFilter("VLColorMatrix", {{"inputRVector", vec(m[0], m[1], m[2])},
                                                               {"inputGVector", vec(m[3], m[4], m[5])},
                                                               {"inputBVector", vec(m[6], m[7], m[8])}});
  }
  // A light without luminance can't be adapted to, nor from.
  static bool isWhite(const LXChromaticity& c) { return std::isfinite(c.x) && c.y >= 1e-20; }
};

}  // namespace
