#include "Codexa/RAW/Development.h"

#include <algorithm>
#include <cmath>

#include "Basework/Data.h"
#include "Codexa/RAWDecoding.h"

namespace {

constexpr double kColorNoiseReduction = 0.5, kSharpness = 0.3;

// The variance of the noise, as a multiple of what is usual at ISO 100 for large sensors. It grows as the
// signal is amplified. Small sensors have more, and images made of many shots have almost none.
// Implausibly high values are ignored.
double noisePower(const LXDevelopment& d) {
  constexpr double kLeast = 0.25, kMost = 4096, kMostApart = 128;
  const double usual = d.shot.sensitivity > 0 ? d.shot.sensitivity / 100 : 1;
  const double told = d.noisePower.value_or(usual);
  return std::clamp(told < kMostApart * usual ? told : usual, kLeast, kMost);
}

// Converts a DNG's NoiseProfile to the multiple of the usual variance that noisePower() returns. The profile has two
// numbers for all colours, or for each: how fast the variance grows with the linear value, which is 1 for white, and
// the variance at 0. The result has the same variance in dark parts of an image, where noise is most visible.
std::optional<double> noisePowerOf(const std::vector<double>& profile) {
  constexpr double kUsualGrowth = 1.0 / 30000, kUsualInBlack = kUsualGrowth / 16000, kDark = 0.05;
  if (profile.empty() || profile.size() % 2) return {};
  double variance = 0;
  for (size_t i = 0; i < profile.size(); i += 2)
    variance += 2 * (profile[i] * kDark + profile[i + 1]) / static_cast<double>(profile.size());
  if (!(variance > 0)) return {};
  // The variance grows in proportion to the noise power, and at 0 it is proportional to the power's square. This solves
  // the quadratic equation.
  const double half = kDark * kUsualGrowth / kUsualInBlack / 2;
  return std::sqrt(half * half + variance / kUsualInBlack) - half;
}

// The noise filter also gets stronger with the noise. With a higher amount it would remove more texture than noise.
double luminanceNoiseReduction(const LXDevelopment& d) {
  constexpr double kMost = 0.5;
  return std::clamp(std::log2(noisePower(d)) / 8, 0.0, kMost);
}

Ref<BWDictionary> defaultsOf(const LXDevelopment& d) {
  const int lens =
      d.lens.table.empty() ? 0 : kLXLensCorrectionIsKnown | (d.lens.expected * kLXLensCorrectionIsExpected);
  return {{kLXImageSourceSupportedRavelinLevels, BWArray::of("3")},
          {kLXImageSourceRawReconstructionMethodVersions, BWArray::of(kLXRAWDecoderVersion)},
          {kLXImageSourceShouldUseMethodVersion, kLXRAWDecoderVersion},
          {kLXImageSourceSharpenEnabled, true},
          {kLXImageSourceNoiseTransitionEnabled, true},
          {kLXImageSourceNoiseReductionAmount, 0.0},
          {kLXImageSourceLuminanceNoiseReductionAmount, luminanceNoiseReduction(d)},
          {kLXImageSourceColorNoiseReductionAmount, kColorNoiseReduction},
          {kLXImageSourceNoiseReductionSharpnessAmount, kSharpness},
          {kLXImageSourceNoiseReductionContrastAmount, 0.0},
          {kLXImageSourceNoiseReductionDetailAmount, 0.0},
          {kLXImageSourceChromaBlurMoireAmount, 0.0},
          {kLXImageSourceVendorLensCorrectionFeatures, lens},
          {kLXImageSourceDisableVendorLensDistortionCorrection, 0},
          {kLXImageSourceUseEDRMode, 0.0},
          {kLXImageSourceReturnDemosaiced, false}};
}

double noiseScale(const LXDevelopment& d, const BWDictionary& settings) {
  return settings[kLXImageSourceNoiseTransitionEnabled]->boolValue() ? std::sqrt(noisePower(d)) : 1;
}

// Filters count rows from the bottom.
Ref<BWDictionary> demosaicInputs(const LXDevelopment& d, const Ref<BWArray>& neutral, const BWDictionary& settings) {
  const auto& [left, top, width, height] = d.shot.crop;
  const Ref<BWDictionary> inputs = {{"inputCropRect", BWArray::of(left, d.shot.height - top - height, width, height)},
                                    {"inputBlackLevels", LXArrayOfNumbers(d.black)},
                                    {"inputWhiteLevel", d.white},
                                    {"inputCameraNeutral", neutral},
                                    {"inputNoiseScale", noiseScale(d, settings)}};
  if (const auto red = d.shot.red)
    inputs->set("inputRedSite", BWArray::of(red->column, (d.shot.height + 1 + red->row) % 2));
  return inputs;
}

Ref<BWDictionary> noiseInputs(const LXDevelopment& d, const Ref<BWArray>& neutral, const BWDictionary& settings) {
  return {{"inputCameraNeutral", neutral},
          {"inputNoiseScale", noiseScale(d, settings)},
          {"inputGeneralAmount", settings[kLXImageSourceNoiseReductionAmount]},
          {"inputSharpenEnabled", settings[kLXImageSourceSharpenEnabled]}};
}

// The image may have any size by then, so positions are fractions of its width and height, and radii of its width.
Ref<BWDictionary> lensInputs(const LXDevelopment& d) {
  const auto circle = [&crop = d.shot.crop](const LXLensCorrection::Circle& c) {
    const double width = static_cast<double>(crop.width), height = static_cast<double>(crop.height);
    return BWArray::of((c.x - static_cast<double>(crop.left)) / width,
                       1 - (c.y - static_cast<double>(crop.top)) / height, c.radius / width);
  };
  const auto& table = d.lens.table;
  return {{"inputRadialTable", BWData::withBytes(table.data(), table.size() * sizeof table[0])},
          {"inputDistortionCircle", circle(d.lens.distortion)},
          {"inputVignetteCircle", circle(d.lens.vignette)},
          {"inputVignetteIsLast", d.lens.vignetteIsLast},
          {"inputTangential", BWArray::of(-d.lens.tangential[0], d.lens.tangential[1])}};
}

Ref<BWArray> stagesOf(const LXDevelopment& d, const BWDictionary& settings) {
  const auto neutral = LXArrayOfNumbers(d.colors.neutralOf(d.light).value_or(LXTriple{1, 1, 1}));
  const auto stages = make<BWArray>();
  const auto add = [&](const char* name, const Ref<BWDictionary>& inputs = nullptr) {
    stages->push_back(BWDictionary::of({{"class", name}, {"inputs", inputs}}));
  };
  add("RAWDemosaicFilter", demosaicInputs(d, neutral, settings));
  add("RAWReduceNoise", noiseInputs(d, neutral, settings));
  if (!d.lens.table.empty()) add("RAWRadialLensCorrection", lensInputs(d));
  add("RAWConvert", {{"inputCameraColors", d.colors.array()}, {"inputNeutral", BWArray::of(d.light.x, d.light.y)}});
  add("RAWAdjustExposureAndBias", {{"inputBaselineExposure", d.baselineExposure}});
  for (const char* name :
       {"RAWProfileGainTableMap", "RAWLinearSpacePlaceholder", "RAWAdjustColorTRC", "RAWHueMagnet", "RAWGamutMap"})
    add(name);
  return stages;
}

}  // namespace

void LXDevelopment::readValues(const LXCameraColors::Lookup& values) {
  if (const auto exposure = values(50730, "BaselineExposure"); !exposure.empty() && std::fabs(exposure[0]) < 20)
    baselineExposure = exposure[0];
  noisePower = noisePowerOf(values(51041, "NoiseProfile"));
  // 1 if the program that wrote the file has already removed all unwanted noise.
  if (const auto reduced = values(50935, "NoiseReductionApplied"); !reduced.empty() && reduced[0] == 1) noisePower = 0;
  if (!shot.hasOwnColors) return;
  if (const auto own = LXCameraColors::withDNGValues(values))
    colors = *own;
  else if (const auto known = LXCameraColors::withMatrix(shot.xyzToCamera))
    colors = *known;
  const auto neutral = values(50728, "AsShotNeutral"), xy = values(50729, "AsShotWhiteXY");
  if (xy.size() == 2 && colors.neutralOf({xy[0], xy[1]}))
    light = {xy[0], xy[1]};
  else
    light = colors.whiteOf(neutral.size() == 3 ? LXTriple{neutral[0], neutral[1], neutral[2]} : shot.neutral)
                .value_or(kLXDaylight);
}

Ref<BWDictionary> LXDevelopment::described(const Ref<BWDictionary>& properties,
                                           const Ref<BWDictionary>& options) const {
  const auto defaults = defaultsOf(*this), settings = as<BWDictionary>(defaults->copy());
  settings->addEntriesFrom(*as<BWDictionary>((*options)[kLXImageSourceRawReconstructionOptions]));
  const auto all = make<BWDictionary>();
  all->addEntriesFrom(*properties);
  all->set(kLXImageSourceRawReconstructionOptions, defaults);
  all->set(kLXImagePropertyRawDictionary, BWDictionary::of({{"version", kLXRAWDecoderVersion},
                                                            {"wx", light.x},
                                                            {"wy", light.y},
                                                            {"bsamt", 1.0},
                                                            {"filters", stagesOf(*this, *settings)}}));
  return all;
}
