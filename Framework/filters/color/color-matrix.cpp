// Filters that apply one colour matrix, or one power.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "core/host.h"
#include "filters/filter-kit.h"

namespace {

// Passes five rows of four numbers to the image: the weights for red, green, blue and alpha, then
// the bias. VLExposureAdjust, VLColorInvert and VLOpacity below apply this filter by name and set
// just the rows they change. They rely on the identity defaults for the rest, so changing a
// default changes their results too.
class VLColorMatrix final : public VLFilter {
  VL_FILTER(VLColorMatrix, VLFilter, "5", "10.4",
            {ColorAdjustment, Video, StillImage, Interlaced, NonSquarePixels, HighDynamicRange, BuiltIn},
            "Computes each channel as a weighted sum of all four.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputRVector, .def = {1, 0, 0, 0}, .identity = {1, 0, 0, 0},
           .about = "What red takes of red, green, blue and alpha.");
  VL_INPUT(VLVector, inputGVector, .def = {0, 1, 0, 0}, .identity = {0, 1, 0, 0}, .about = "What green takes of each.");
  VL_INPUT(VLVector, inputBVector, .def = {0, 0, 1, 0}, .identity = {0, 0, 1, 0}, .about = "What blue takes of each.");
  VL_INPUT(VLVector, inputAVector, .def = {0, 0, 0, 1}, .identity = {0, 0, 0, 1}, .about = "What alpha takes of each.");
  VL_INPUT(VLVector, inputBiasVector, .def = {0, 0, 0, 0}, .identity = {0, 0, 0, 0},
           .about = "What is added to each channel.");

  Ref<VLImage> output() override {
    // An empty image comes back as it is, without a matrix being attached to it.
    if (LXRectIsEmpty(inputImage->extent())) return inputImage;
    const auto row = [](const VLVector& v) { return std::array{v.X(), v.Y(), v.Z(), v.W()}; };
    const auto image = inputImage->_imageByApplyingColorMatrix(
        {row(*inputRVector), row(*inputGVector), row(*inputBVector), row(*inputAVector), row(*inputBiasVector)});
    const VLVector& a = *inputAVector;
    // True if the new alpha is nothing but the old one times a factor below 1: no colour feeds
    // into it and no bias is added. VLOpacity at 0.3 sends {0, 0, 0, 0.3} and gets here. A weight
    // of exactly 1 doesn't count, so matrices that change colours alone return the plain result.
    const bool fades = !a.X() && !a.Y() && !a.Z() && a.W() < 1 && !inputBiasVector->W();
    return fades ? image->_imageWithLightBetween(nullptr, image, a.W()) : image;
  }
};

// Folds three adjustments into one matrix and one offset, so that the picture is processed once
// and nothing is rounded or cut off between the steps.
class VLColorControls final : public VLFilter {
  VL_FILTER(VLColorControls, VLFilter, "5", "10.4",
            {ColorAdjustment, Video, StillImage, Interlaced, NonSquarePixels, HighDynamicRange, BuiltIn},
            "Adjusts saturation, brightness and contrast.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputSaturation, .type = Scalar, .def = 1, .min = 0, .sliderMin = 0, .sliderMax = 2,
           .identity = 1);
  VL_INPUT(BWNumber, inputBrightness, .type = Scalar, .def = 0, .min = -1, .sliderMin = -1, .sliderMax = 1,
           .identity = 0);
  VL_INPUT(BWNumber, inputContrast, .type = Scalar, .def = 1, .min = 0, .sliderMin = 0.25, .sliderMax = 4,
           .identity = 1);

  // Changes the saturation about the luma, then the contrast about the middle, then the brightness.
  Ref<VLImage> output() override {
    const float s = inputSaturation->floatValue(), c = inputContrast->floatValue(), b = inputBrightness->floatValue();
    // The comparison is exact, so a saturation of 1.001 still goes through the matrix.
    if (s == 1 && c == 1 && b == 0) return inputImage;
    // r, g and l are the luma weights and add up to 1. d is what a channel keeps of itself, k is
    // what it takes of the luma, and o is the offset that holds the middle in place. With s = 0.5,
    // c = 2 and b = 0.1, d is 1, k is 1 and o is -0.4. A gray of 0.5 becomes 0.5 * (k + d) - 0.4 =
    // 0.6, which is the middle plus the brightness.
    const float r = 0.2125f, g = 0.7154f, l = 0.0721f, d = s * c, k = c - d, o = c * -0.5f + (b + 0.5f);
    // d stands on the diagonal and the luma shares fill every row. At saturation 0 and contrast 1,
    // d is 0 and k is 1, so pure red gives 0.2125 in all three channels, a gray.
    return inputImage->_imageByApplyingColorMatrixRed({r * k + d, g * k, l * k}, {r * k, g * k + d, l * k},
                                                      {r * k, g * k, l * k + d}, {o, o, o});
  }
};

class VLHueAdjust final : public VLFilter {
  VL_FILTER(VLHueAdjust, VLFilter, "5", "10.4",
            {ColorAdjustment, Video, StillImage, Interlaced, NonSquarePixels, HighDynamicRange, BuiltIn},
            "Turns all hues around the colour wheel.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputAngle, .type = Angle, .def = 0, .sliderMin = -std::numbers::pi, .sliderMax = std::numbers::pi,
           .identity = 0);

  Ref<VLImage> output() override {
    const float angle = inputAngle->floatValue(), s = std::sin(angle), c = std::cos(angle);
    // The test is on the angle itself and not on the turn it amounts to, so a full turn of 2 pi
    // still runs the matrix.
    if (std::fabs(angle) < 0.001f) return inputImage;
    // Each row starts from the luma weights, to which the cosine and the sine add their parts. At
    // angle 0 the rows become the identity: red takes 0.2125 + 0.7875 = 1 of itself and 0.7154 -
    // 0.7154 = 0 of green. At half a turn red's own weight is 0.2125 - 0.7875 = -0.575, so strong
    // colours can leave the range from 0 to 1.
    return orEmpty(inputImage)
        ->_imageByApplyingColorMatrixRed({0.2125f + 0.7875f * c - 0.2125f * s, 0.7154f - 0.7154f * c - 0.7154f * s,
                                          0.0721f - 0.0721f * c + 0.9279f * s},
                                         {0.2125f - 0.2125f * c + 0.1404f * s, 0.7154f + 0.2846f * c + 0.1404f * s,
                                          0.0721f - 0.0721f * c - 0.2846f * s},
                                         {0.2125f - 0.2125f * c - 0.7875f * s, 0.7154f - 0.7154f * c + 0.7154f * s,
                                          0.0721f + 0.9279f * c + 0.0721f * s},
                                         {});
  }
};

class VLExposureAdjust final : public VLFilter {
  VL_FILTER(VLExposureAdjust, VLFilter, "5", "10.4",
            {ColorAdjustment, Video, StillImage, Interlaced, NonSquarePixels, HighDynamicRange, BuiltIn,
             XMPSerializable},
            "Brightens or darkens as a longer or shorter exposure would.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputEV, .type = Scalar, .def = 0, .sliderMin = -10, .sliderMax = 10, .identity = 0,
           .about = "The change in stops; each one doubles the light.");

  // output() uses this as well, so what is reported as identity is also what is skipped. 0.001
  // stops are a gain of about 1.0007.
  bool isIdentity() override { return std::fabs(inputEV->doubleValue()) < 0.001; }
  Ref<VLImage> output() override {
    if (isIdentity()) return inputImage;
    constexpr double kMostStops = 64;  // an infinite gain would turn black into NaN
    // Only the upper end needs a cap: 2 to the power of 64 is about 1.8e19, which a float still
    // holds, while very negative stops just bring the gain towards 0. An EV of 1.5 gives about
    // 2.83, and -1 gives 0.5.
    const double gain = std::exp2(std::min(inputEV->doubleValue(), kMostStops));
    return inputImage->imageByApplyingFilter(
        "VLColorMatrix",
        {{"inputRVector", vec(gain, 0, 0)}, {"inputGVector", vec(0, gain, 0)}, {"inputBVector", vec(0, 0, gain)}});
  }
};

class VLGammaAdjust final : public VLFilter {
  VL_FILTER(VLGammaAdjust, VLFilter, "5", "10.4",
            {ColorAdjustment, Video, StillImage, Interlaced, NonSquarePixels, HighDynamicRange, BuiltIn},
            "Raises the colours to a power, which moves the middle tones.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputPower, .type = Scalar, .def = 1, .sliderMin = 0.25, .sliderMax = 4, .identity = 1,
           .about = "The exponent; above 1 darkens.");

  // Old desktop applications expect another default of "inputPower".
  Ref<BWDictionary> customAttributes() const override {
    // A null result leaves the declared default of 1 in force. It takes both conditions, a desktop
    // host and one that isn't current, to replace it.
    if (!VL::host().desktop || VL::host().current) return nullptr;
    return BWDictionary::of({{"inputPower", BWDictionary::of({{kVLAttributeDefault, 0.75}})}});
  }
  // 0.995 counts as no change, 1.02 doesn't. The older default of 0.75 is far outside this band,
  // so there the filter changes the picture even when no power is set.
  bool isIdentity() override { return std::fabs(inputPower->doubleValue() - 1) < 0.01; }
  Ref<VLImage> output() override {
    return isIdentity() ? inputImage : inputImage->_imageByApplyingGamma(inputPower->doubleValue());
  }
};

class VLColorInvert final : public VLFilter {
  VL_FILTER(VLColorInvert, VLFilter, "5", "10.4",
            {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, HighDynamicRange, BuiltIn},
            "Makes the negative of a picture.")
  VL_INPUT(VLImage, inputImage);

  Ref<VLImage> output() override {
    // Weights of -1 and a bias of 1 give 1 - x: 0.2 becomes 0.8. A value above white, such as 1.5,
    // comes out of this sum as -0.5. The alpha row isn't passed, so alpha keeps its own value.
    return inputImage->imageByApplyingFilter("VLColorMatrix", {{"inputRVector", vec(-1, 0, 0)},
                                                               {"inputGVector", vec(0, -1, 0)},
                                                               {"inputBVector", vec(0, 0, -1)},
                                                               {"inputBiasVector", vec(1, 1, 1)}});
  }
};

class VLOpacity final : public VLFilter {
  VL_FILTER(VLOpacity, VLFilter,
            .categories = {ColorAdjustment, Video, StillImage, Interlaced, NonSquarePixels, BuiltIn, TavrinPrivate},
            .about = "Makes a picture more transparent.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputOpacity, .type = Scalar, .def = 1, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .identity = 1, .about = "The factor for alpha.");

  Ref<VLImage> output() override {
    // An animation may end below 0, which counts as 0.
    const double opacity = within(inputOpacity->floatValue(), 0, 1e30);
    // 1 and 0 are answered without a matrix. A factor above 1 isn't cut back to the declared
    // maximum, so 1.5 goes on to the matrix.
    if (!inputImage || opacity == 1) return inputImage;
    if (opacity == 0) return VLImage::nullImage();
    // For a factor below 1, this row meets the condition for fading in VLColorMatrix::output().
    return inputImage->imageByApplyingFilter("VLColorMatrix", {{"inputAVector", vec(0, 0, 0, opacity)}});
  }
};

}  // namespace
