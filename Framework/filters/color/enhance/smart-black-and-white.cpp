// Black and white as with a colour filter in front of the lens: some hues get lighter, the opposite ones darker.
#include <cmath>
#include <numbers>

#include "core/host.h"
#include "filters/color/enhance/smart-black-and-white.vlkl.h"
#include "filters/color/known-headroom.h"

namespace {

// Turns colour into grey in two hue-dependent ways: three channel weights, and a table that holds
// an exponent for each hue. output() reads the inputs once into Settings through
// getNonNormalizedSettings(), has hueArrayImage() build the table from them, and passes both to a
// single kernel. The largest exponent travels beside the table, because the table stores its
// entries relative to it. Grain is a separate filter that runs on the finished grey.
constexpr size_t kHues = 360;

// Returns 1 for equal hues, and -1 for opposite ones. Hues count in whole turns.
float nearness(float hue, float other) { return std::cos(2 * std::numbers::pi_v<float> * (hue - other)); }

// The inputs as the kernel and its table need them.
struct Settings {
  float hue, strength, neutralGamma, tone;
  std::array<float, 3> weights;
};

// The plain weights are below 1, so an exponent under 1 raises them and one over 1 lowers them. At
// full strength a channel at the chosen hue gets the exponent 1 - 0.55 = 0.45, which lifts red
// from 0.3 to about 0.58; at the opposite hue it gets 1 + 2 = 3, which leaves 0.027. At strength 0
// the plain weights come out unchanged.
std::array<float, 3> channelWeights(float hue, float strength) {
  const auto weight = [&](float ownHue, float plain) {
    const float v = strength * nearness(ownHue, hue);
    return std::pow(plain, 1 - (v <= 0 ? 2 : 0.55f) * v);
  };
  // Dividing by the sum makes the weights add up to 1 again, so that a grey pixel keeps its level
  // whatever the hue.
  const float r = weight(0.60167134f, 0.3f), g = weight(0.8662953f, 0.6f), b = weight(0.22284123f, 0.1f);
  return {r / (r + g + b), g / (r + g + b), b / (r + g + b)};
}

// Returns the exponent of the grey for each hue.
std::array<float, kHues> createHueArray(const Settings& s) {
  std::array<float, kHues> exponents;
  // Dividing by kHues - 1 puts hue 0 at the first entry and hue 1 at the last, so both ends of the
  // table hold the same value. At strength 1 the opposite hue would get 1 - 1 = 0, which the lower
  // limit raises to 0.45.
  for (size_t i = 0; i < kHues; ++i)
    exponents[i] = float(within(1 + s.strength * nearness(float(i) / (kHues - 1), s.hue), 0.45, 3));
  return exponents;
}

// Returns these exponents as the alpha of an image, divided by the largest.
Ref<VLImage> hueArrayImage(const Settings& s, float& largest) {
  const auto exponents = createHueArray(s);
  // This can't be 0, since createHueArray() keeps each exponent at 0.45 or more. The caller needs
  // it to undo the division below.
  largest = std::ranges::max(exponents);
  std::array<uint8_t, kHues> bytes;
  // The quotient is at most 255, so it fits a byte; the fraction is cut off. With a largest
  // exponent of 2, an exponent of 1 becomes 127.
  for (size_t i = 0; i < kHues; ++i) bytes[i] = uint8_t(exponents[i] * 255 / largest);
  return tableImage("VLSmartBlackAndWhite", BWData::withBytes(bytes.data(), kHues), kHues, 1, kVLFormatA8, false);
}

class VLSmartBlackAndWhite final : public VLFilter {
  VL_FILTER(VLSmartBlackAndWhite, VLFilter,
            .categories = {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, BuiltIn, TavrinPrivate},
            .about = "Makes a picture gray, with some hues lighter and others darker.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputStrength, .type = Scalar, .def = 0.5, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .about = "How much the hue counts.");
  VL_INPUT(BWNumber, inputNeutralGamma, .type = Scalar, .def = 0, .min = -1, .max = 1, .sliderMin = -1, .sliderMax = 1,
           .about = "Lightens or darkens what was gray already.");
  VL_INPUT(BWNumber, inputTone, .type = Scalar, .def = 0, .min = -1, .max = 1, .sliderMin = -1, .sliderMax = 1,
           .about = "From a flat print to a hard one.");
  VL_INPUT(BWNumber, inputHue, .type = Scalar, .def = 0, .min = -1, .max = 1, .sliderMin = -1, .sliderMax = 1,
           .about = "Chooses the colours that get lighter.");
  VL_INPUT(BWNumber, inputGrain, .type = Scalar, .def = 0, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1);
  VL_INPUT(BWNumber, inputSeed, .type = Scalar, .def = 0, .min = 0, .sliderMin = 0, .sliderMax = 1,
           .about = "Each number gives another pattern of grain.");
  VL_INPUT(BWNumber, inputScaleFactor, .type = Scalar, .def = 1, .min = 0, .max = 1,
           .about = "The size of this picture against the whole photo's; smaller ones get finer grain.");

  Ref<VLImage> output() override {
    if (!inputImage || !inputNeutralGamma || !inputTone || !inputStrength || !inputScaleFactor) return nullptr;
    const Settings s = getNonNormalizedSettings();
    float largest;
    const auto hues = hueArrayImage(s, largest);
    if (!hues) return nullptr;
    // The table is addressed in pixels where this is 1, and otherwise in fractions of its width.
    // In pixels, a hue times 359 plus 0.5 is the centre of its entry: 0.5 for hue 0 and 359.5 for
    // hue 1.
    const double unit = VL::host().desktop ? 1 : 1.0 / kHues;
    const auto grey = onStraightColorUpTo(1, inputImage, VL::_smartBlackAndWhite,
                                          {hues, vec(s.weights[0], s.weights[1], s.weights[2], largest),
                                           vec((kHues - 1) * unit, 0.5 * unit, s.neutralGamma, s.tone)});
    if (!(inputGrain->doubleValue() > 0)) return grey;
    // A picture scaled to a quarter gets an ISO of 25 instead of 100.
    return grey->imageByApplyingFilter(
        "VLPhotoGrain",
        {{"inputISO", 100 * inputScaleFactor->doubleValue()}, {"inputAmount", inputGrain}, {"inputSeed", inputSeed}});
  }

 private:
  Settings getNonNormalizedSettings() const {
    const float hue = inputHue->floatValue(), strength = inputStrength->floatValue(), tone = inputTone->floatValue();
    // The slider's two ends, -0.15 and 0.85, are a whole turn apart and so mean the same hue.
    // Strength has a bend at 0.5, where both branches give 0.4, and reaches 1 at 1. The weights
    // are computed from the hue and strength as they were set, not from the converted values
    // stored beside them.
    return {.hue = 0.5f * hue + 0.35f,
            .strength = strength > 0.5f ? 1.2f * (strength - 0.5f) + 0.4f : 0.8f * strength,
            .neutralGamma = inputNeutralGamma->floatValue() + 1,
            .tone = tone > 0 ? 2 * tone : tone,
            .weights = channelWeights(hue, strength)};
  }
};

}  // namespace
