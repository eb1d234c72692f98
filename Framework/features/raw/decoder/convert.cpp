/*
 * Turns a camera's colours into those of the working space. The light's chromaticity selects a
 * matrix from balanced camera colours to XYZ, which is multiplied with one from XYZ to linear
 * Display P3. A single kernel gets the product together with the camera's neutral for the same
 * light, so both have to come from the same `white`.
 */
#include "raw/decoder/convert.h"

#include "Codexa/RAW/CameraColors.h"
#include "raw/color-spaces.h"
#include "raw/decoder/convert.vlkl.h"

static LXCameraColors colorsOf(const Ref<BWArray>& array) {
  return LXCameraColors::withArray(array).value_or(LXCameraColors());
}

static LXMatrix3 xyzToDisplayP3() {
  // These primaries are relative to daylight, so their matrix is adapted to D50 before it is
  // inverted. The result therefore expects XYZ values relative to D50.
  const auto toXYZ = LXPrimariesToXYZ({{0.68, 0.32}, {0.265, 0.69}, {0.15, 0.06}, kLXDaylight});
  LXMatrix3 inverse;
  LXMatrix3Invert(LXMatrix3Multiply(LXAdaptationToD50(LXChromaticityToXYZ(kLXDaylight)), toXYZ), inverse);
  return inverse;
}

// Some combinations of temperature and tint give a white without any blue, which would turn clipped pixels yellow. This
// keeps a little blue.
static LXChromaticity withSomeBlue(LXChromaticity white) {
  constexpr double kLeastBlue = 0.02;
  // Scaling both coordinates keeps their ratio: {0.6, 0.5} has a sum of 1.1, is multiplied by
  // 0.891, and becomes about {0.535, 0.445}, which leaves 0.02 for blue.
  const double shrunk = std::min((1 - kLeastBlue) / (white.x + white.y), 1.0);
  return {white.x * shrunk, white.y * shrunk};
}

std::optional<LXChromaticity> RAWConvert::inputNeutralXY() const {
  const auto n = LXNumbersOf(inputNeutral.object());
  if (n.size() == 2) return LXChromaticity{n[0], n[1]};
  return n.size() == 3 ? colorsOf(inputCameraColors).whiteOf({n[0], n[1], n[2]}) : std::nullopt;
}

Ref<VLImage> RAWConvert::output() {
  if (!inputImage) return nullptr;
  const auto colors = colorsOf(inputCameraColors);
  auto white = withSomeBlue(inputNeutralXY().value_or(kLXDaylight));
  // A light for which the camera's matrices give no result is replaced by daylight. If that has
  // none either, there is no output.
  if (!colors.balancedToXYZ(white)) white = kLXDaylight;
  const auto toXYZ = colors.balancedToXYZ(white);
  if (!toXYZ) return nullptr;
  const auto [r, g, b] = *colors.neutralOf(white);
  const auto m = LXMatrix3Multiply(xyzToDisplayP3(), *toXYZ);
  return kernelImage(VL::_rawConvert, inputImage->extent(),
                     {inputImage, vec(r, g, b), inputShouldRecoverHighlights->boolValue() ? 1.0 : 0.0,
                      vec(m[0], m[1], m[2]), vec(m[3], m[4], m[5]), vec(m[6], m[7], m[8])})
      ->imageByColorMatchingColorSpaceToWorkingSpace(linearDisplayP3());
}
