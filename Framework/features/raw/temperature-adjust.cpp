/*
 * Converts XYZ values measured under a light of the given chromaticity to linear Adobe RGB, then
 * to the working space. The matrix adapts the light to D50 and then applies the inverse of Adobe
 * RGB's own matrix, adapted to D50 as well, so the light itself comes out as equal red, green and
 * blue. The exposure gain is multiplied into the same matrix, so a single colour matrix filter
 * applies both.
 */
#include <cmath>

#include "Lattix/Color/Matrix3.h"
#include "raw/color-spaces.h"

namespace {

constexpr LXMatrix3 kAdobeRGBToXYZ{0.6454356673222634,   0.18103383128234438, 0.13782617782495984,
                                   0.3328027659630421,   0.6120667629069738,  0.055130471129983934,
                                   0.030254796905731074, 0.06896526905994076, 0.7258845365447885};

class VLRAWTemperatureAdjust final : public VLFilter {
  VL_FILTER(VLRAWTemperatureAdjust, VLFilter,
            .about = "Makes colours of XYZ values that were measured under some light.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputEV);
  VL_INPUT(BWNumber, inputVersion, .about = "0 for the lower gain of the first decoder.");
  VL_INPUT(VLVector, inputWhitePoint, .about = "The chromaticity of the light.");

  Ref<VLImage> output() override {
    if (!inputImage || inputWhitePoint->Y() == 0) return nullptr;
    // An EV of 1 gives 2 * 2.55 = 5.1, or 4 for version 0; a missing version gets the higher gain.
    const double gain = std::exp2(inputEV->doubleValue()) * (inputVersion && inputVersion->intValue() == 0 ? 2 : 2.55f);
    LXMatrix3 toRGB;
    LXMatrix3Invert(LXMatrix3Multiply(LXAdaptationToD50(LXMatrix3Apply(kAdobeRGBToXYZ, {1, 1, 1})), kAdobeRGBToXYZ),
                    toRGB);
    const auto m =
        LXMatrix3Multiply(toRGB, LXAdaptationToD50(LXChromaticityToXYZ({inputWhitePoint->X(), inputWhitePoint->Y()})));
    const auto row = [&](size_t i) { return vec(gain * m[3 * i], gain * m[3 * i + 1], gain * m[3 * i + 2], 0); };
    return inputImage
        ->imageByApplyingFilter("VLColorMatrix",
                                {{"inputRVector", row(0)}, {"inputGVector", row(1)}, {"inputBVector", row(2)}})
        ->imageByColorMatchingColorSpaceToWorkingSpace(GetLinearAdobeRGB());
  }
};

}  // namespace
