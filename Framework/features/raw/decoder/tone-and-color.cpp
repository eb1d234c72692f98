// The stages that work on one pixel at a time, and so are rendered as one pass.
#include <algorithm>
#include <cmath>

#include "raw/boost-curve.h"
#include "raw/boost.vlkl.h"
#include "raw/color-spaces.h"
#include "raw/decoder/tone-and-color.vlkl.h"

namespace {

class RAWAdjustExposureAndBias final : public VLFilter {
  VL_FILTER(RAWAdjustExposureAndBias, VLFilter, .about = "Takes a little light away, and multiplies the rest.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputExposure, .def = 0.0);
  VL_INPUT(BWNumber, inputBaselineExposure, .def = 0.0);
  VL_INPUT(BWNumber, inputBias, .def = 0.0, .about = "In thousandths of white.");

  Ref<VLImage> output() override {
    // Stops add up where factors would multiply: 1 and -0.5 make 0.5, which is a factor of 1.41.
    const double stops = inputExposure->doubleValue() + inputBaselineExposure->doubleValue();
    constexpr double kMostStops = 64;  // with more, colours could exceed the range of floats, and would come out black
    const double bias = inputBias->doubleValue() / 1000;
    // Returning the input here also spares an unchanged picture the conversion to another space
    // and back.
    if (!inputImage || (stops == 0 && bias == 0)) return inputImage;
    // Exposure multiplies linear values, also if the context's working space isn't linear.
    return applyInOutSpace(VL::_rawExposure, inputImage, {bias, std::exp2(std::clamp(stops, -kMostStops, kMostStops))},
                           LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB));
  }
};

// Returns the very image it is given, so it adds no work to rendering.
class RAWLinearSpacePlaceholder final : public VLFilter {
  VL_FILTER(RAWLinearSpacePlaceholder, VLFilter, .about = "Marks where a client's filter stands among the stages.")
  VL_INPUT(VLImage, inputImage);

  Ref<VLImage> output() override { return inputImage; }
};

// The shadow amount changes two of the curve's ten numbers, and the boost amount is then applied
// to the whole curve. So with a boost of 0 the shadow amount has no effect either.
class RAWAdjustColorTRC final : public VLFilter {
  VL_FILTER(RAWAdjustColorTRC, VLFilter,
            .about = "Applies a tone curve with these values and slopes at 0, 0.1, 0.2, 0.5 and 1.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputBoostAmount, .def = 1.0, .sliderMin = 0, .sliderMax = 1);
  VL_INPUT(BWNumber, inputBoostShadowAmount, .def = 1.0, .sliderMin = 0, .sliderMax = 2);
  VL_INPUT(BWNumber, inputTRCy1, .def = 0.24);
  VL_INPUT(BWNumber, inputTRCy2, .def = 0.48);
  VL_INPUT(BWNumber, inputTRCy3, .def = 0.82);
  VL_INPUT(BWNumber, inputTRCy4, .def = 1.0);
  VL_INPUT(BWNumber, inputTRCs0, .def = 0.5);
  VL_INPUT(BWNumber, inputTRCs1, .def = 3.0);
  VL_INPUT(BWNumber, inputTRCs2, .def = 2.0);
  VL_INPUT(BWNumber, inputTRCs3, .def = 0.65);
  VL_INPUT(BWNumber, inputTRCs4, .def = 0.25);

  Ref<VLImage> output() override {
    const double amount = within(inputBoostAmount->doubleValue(), 0, 1);
    if (amount == 0) return inputImage;
    // Within these bounds the curve keeps rising.
    const double shadows = within(inputBoostShadowAmount->doubleValue(), 0, 2) - 1;
    const auto of = [](const VLInput<BWNumber>& input) { return input->doubleValue(); };
    // `shadows` lies between -1 and 1, and is 0 for the default amount. An amount of 2 raises the
    // default value at 0.1 from 0.24 to 0.3 and the slope at 0 from 0.5 to 0.8; an amount of 0
    // lowers them to 0.18 and 0.2. Black stays at 0.
    const BoostCurve full{
        {0, of(inputTRCy1) * (1 + 0.25 * shadows), of(inputTRCy2), of(inputTRCy3), of(inputTRCy4)},
        {of(inputTRCs0) * (1 + 0.6 * shadows), of(inputTRCs1), of(inputTRCs2), of(inputTRCs3), of(inputTRCs4)}};
    const BoostCurve curve = full.blended(amount);
    Arguments arguments = curve.arguments();
    // The kernel takes the curve's value at 1 as its last argument. It is read from the blended
    // curve, as it can differ from inputTRCy4 when the boost is below 1.
    arguments.push_back(curve.values.back());
    return applyInOutSpace(VL::_rawToneCurve, inputImage, arguments, linearDisplayP3());
  }
};

class RAWHueMagnet final : public VLFilter {
  VL_FILTER(
      RAWHueMagnet, VLFilter,
      .about = "Draws the hues between two of six colours towards the second, or by amounts below 0 to the first.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputHueMagMR, .def = 0.0, .sliderMin = -1, .sliderMax = 1);
  VL_INPUT(BWNumber, inputHueMagRY, .def = 0.0, .sliderMin = -1, .sliderMax = 1);
  VL_INPUT(BWNumber, inputHueMagYG, .def = 0.0, .sliderMin = -1, .sliderMax = 1);
  VL_INPUT(BWNumber, inputHueMagGC, .def = 0.0, .sliderMin = -1, .sliderMax = 1);
  VL_INPUT(BWNumber, inputHueMagCB, .def = 0.0, .sliderMin = -1, .sliderMax = 1);
  VL_INPUT(BWNumber, inputHueMagBM, .def = 0.0, .sliderMin = -1, .sliderMax = 1);

  Ref<VLImage> output() override {
    // of() sets this while it reads the inputs, so it is only known once both vectors are built.
    bool turns = false;
    const auto of = [&](const VLInput<BWNumber>& input) {
      turns |= input->doubleValue() != 0;
      return within(input->doubleValue(), -1, 1);
    };
    // Between neighbouring colours on the hue circle, one channel changes. Red rises from blue to
    // magenta, green from red to yellow, and blue from green to cyan, so the amounts stand in the
    // order of red, green and blue.
    const auto rising = vec(of(inputHueMagBM), of(inputHueMagRY), of(inputHueMagGC));
    // The same order for falling channels: red falls from yellow to green, green from cyan to
    // blue, and blue from magenta to red.
    const auto falling = vec(of(inputHueMagYG), of(inputHueMagCB), of(inputHueMagMR));
    if (!turns) return inputImage;
    return applyInOutSpace(VL::_rawHueMagnet, inputImage, {rising, falling}, linearDisplayP3());
  }
};

// No setting makes this stage return its input: it runs with the default limit too. In the
// extended space, colours outside Display P3 have values below 0, which is how they can be told
// from the others.
class RAWGamutMap final : public VLFilter {
  VL_FILTER(RAWGamutMap, VLFilter, .about = "Brings colours into Display P3, and below a limit.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputGamutMapMax, .def = 1.0);

  Ref<VLImage> output() override {
    // The lower bound keeps the limit above 0. A limit above 1 leaves room for light brighter than
    // white.
    return applyInOutSpace(VL::_rawGamutMap, inputImage, {within(inputGamutMapMax->doubleValue(), 0.001, 1000)},
                           linearDisplayP3());
  }
};

}  // namespace
