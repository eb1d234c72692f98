// Works out the inputs of VLSmartToneFilter from the value of the one slider and the statistics of an image. The
// statistics come from applications and may hold anything: fmin and fmax ignore NaN.
#include <algorithm>
#include <cmath>

#include "Velorin/VLImage.h"
#include "enhance/smart/tone-statistics.h"

using namespace VL::Enhance;
using std::fabs, std::fmax, std::fmin;

namespace {

struct SmartToneSettings {
  double exposure = 0, contrast = 0, brightness = 0, shadows = 0, highlights = 0, black = 0;
  double localLight = 0, rawHighlights = 0;
};

// The order matters: the overload without local light publishes just the first six entries, so the
// two that it leaves out must stay last.
constexpr struct Input {
  const char* key;
  double SmartToneSettings::* field;
} kInputs[] = {
    {"inputExposure", &SmartToneSettings::exposure},     {"inputContrast", &SmartToneSettings::contrast},
    {"inputBrightness", &SmartToneSettings::brightness}, {"inputShadows", &SmartToneSettings::shadows},
    {"inputHighlights", &SmartToneSettings::highlights}, {"inputBlack", &SmartToneSettings::black},
    {"inputLocalLight", &SmartToneSettings::localLight}, {"inputRawHighlights", &SmartToneSettings::rawHighlights}};

// Values that both directions of the slider depend on.
struct Picture : SmartToneStats {
  // The floor of one level keeps the divisions by the range finite for a picture of a single tone.
  double range() const { return fmax(p98 - p02, 1.0 / 255); }
  double key() const { return fmax(fmin(highKey, p98), 0.5); }
  bool isBrighterThanWhite() const { return whitePoint > 1; }
  // Grows with the amount, and reaches the full black point at the slider's automatic value.
  double black(double amount) const { return fmin(20 * blackPoint, 20 * amount * blackPoint / fabs(autoValue)); }
};

// Reduces small amounts, so that the effect starts gently.
double eased(double amount) { return 1.5 * std::pow(fabs(amount) / 1.5, 1.3); }

// The rate at which brightness follows the slider, from the distance of the lower quartile to
// 0.14. For p25 = 0.1, t is -0.04 and the rate 3 * sqrt(0.04) = 0.6. The linear branch for darker
// pictures is negative until fabs at the end.
double brightnessRate(const Picture& p) {
  const double t = p.p25 - 0.14;
  double rate = t;
  if (t < 0)
    rate = t > -0.05 ? 3 * std::sqrt(-t) : 3.5 * t;
  else if (p.p98 < 0.82)
    rate = 2 * (t < 0.06 ? std::sqrt(t) : t);
  // The divisor can be 0 if highKey equals tonalRange; the limit of 0.8 below then takes the place
  // of the infinite rate.
  if (p.range() < 0.68 && p.p50 < 0.35 && p.p02 > 0.04) rate /= (p.highKey - p.tonalRange) * p.range();
  if (p.p50 - p.p25 > 0.35) rate *= 2.5;
  return fmin(fabs(rate), 0.8);
}

// With a range of 0.7, p50 = 0.3 and a key of 0.8 this gives 0.4375, which very dark quartiles
// raise to about 0.66.
double shadowRate(const Picture& p) {
  const double rate = fmin(0.35 / p.range() * (1 - p.p50) / p.key(), 0.85);
  return rate < 0.5 && p.p25 < 0.08 ? 1.5 * rate : rate;
}

SmartToneSettings lighter(double y, const Picture& p) {
  const double s = eased(y);
  // highKey is the mean of 1 - brightness, so a low value means a bright picture.
  const bool bright = p.highKey < 0.4;
  // Room left below white. At y = 0.75, s is about 0.61; with p98 = 0.8 and a white point of 0.9
  // the room is limited to -0.25, so exposure falls by about 0.09 while brightness does the
  // lightening.
  const double room = p.isBrighterThanWhite() ? -0.25 : fmax((p.whitePoint == 1 ? 0 : 1 - p.p98) - s, -0.25);
  const double highlights = p.isBrighterThanWhite() ? 0.65 * s * p.p98 : p.p98 > 0.85 ? 0.8 * s : 0.8 * y * p.p98;
  const double contrast = fmin(fmin(2 * s, 1.75 * s / p.range()) / 3.4, 1) * (bright ? 0.65 : 1);
  return {.exposure = 0.5 * room * y,
          .contrast = contrast,
          .brightness = y * brightnessRate(p) * (bright ? 1.2 : 1),
          .shadows = fmin(0.95 * s * shadowRate(p) * (bright ? 1.25 : 1), 1),
          .highlights = -fmin(highlights, 0.75),
          .black = fmax(p.black(y) * (1 - 2 * contrast), 0)};
}

// Here y is negative, so contrast and shadows flip its sign to come out positive. eased() drops
// the sign and black() expects a positive amount, hence the explicit minus signs.
SmartToneSettings darker(double y, const Picture& p) {
  return {
      .exposure = p.isBrighterThanWhite() ? 0.15625 * y : 0,
      .contrast = fmin(1 / p.range(), 1.25) * y / -3,
      .brightness = 0.6666667 * y,
      .shadows = -y * fmin(0.75 * p.key(), 0.5),
      .highlights = p.isBrighterThanWhite() ? fmax(-0.75 * eased(y) * p.whitePoint, -1) : fmin(0.8 * y * p.p98, 0.75),
      .black = p.black(-y)};
}

// Grows in proportion to the amount up to the slider's automatic value, and more slowly beyond it.
double localLight(double amount, const Picture& p) {
  // With an automatic value of 0.4 and a suited light of 0.3, an amount of 0.2 gives 0.15, and one
  // of 0.8 gives 0.4 instead of 0.6.
  const double suited = p.localLightAutoValue, light = amount * suited / fabs(p.autoValue);
  return light > suited ? 0.5 * amount + suited - 0.75 * fabs(p.autoValue) : light;
}

SmartToneSettings smart_tone_adjustments_from_stats(double value, const SmartToneStats& stats) {
  const Picture p{stats};
  // A nearly black picture gets no adjustments. A value of 0 still passes, because rawHighlights
  // depends on the white point and not on the slider.
  if (!std::isfinite(value) || (value != 0 && p.p98 < 0.01)) return {};
  const bool withLocalLight = fabs(p.localLightAutoValue) >= 1e-10;
  // A slider value of 0.5 becomes 0.75, or 0.5625 if local light does part of the work.
  const double y = 1.5 * value * (withLocalLight ? 0.75 : 1);
  SmartToneSettings settings = y >= 0 ? lighter(y, p) : darker(y, p);
  if (withLocalLight) settings.localLight = localLight(fabs(y), p);
  if (p.isBrighterThanWhite()) settings.rawHighlights = 1 / (1.25 * p.whitePoint);
  for (const Input& input : kInputs)
    if (!std::isfinite(settings.*input.field)) settings.*input.field = 0;
  return settings;
}

}  // namespace

// An automatic local light of 0 switches that part off, so the slider acts at full strength. The
// clamp would let NaN through, which is why the settings have been made finite before.
Ref<BWDictionary> VLImage::smartToneAdjustmentsForValue(double value, const Ref<BWDictionary>& statistics) {
  const auto settings = smart_tone_adjustments_from_stats(value, assemble_smart_tone_stats(statistics, 0));
  const auto inputs = make<BWDictionary>();
  for (const auto& [key, field] : std::span(kInputs).first(6)) inputs->set(key, std::clamp(settings.*field, -2., 2.));
  return inputs;
}

// Unlike the overload above, this one returns all eight inputs, and without limiting them to -2 to
// 2.
Ref<BWDictionary> VLImage::smartToneAdjustmentsForValue(double value, double localLightAutoValue,
                                                        const Ref<BWDictionary>& statistics) {
  const auto settings =
      smart_tone_adjustments_from_stats(value, assemble_smart_tone_stats(statistics, localLightAutoValue));
  const auto inputs = make<BWDictionary>();
  for (const auto& [key, field] : kInputs) inputs->set(key, settings.*field);
  return inputs;
}
