// White balance: the light that is to look white, as temperature and tint or as a chromaticity. The form that was set
// last counts, and the other is derived when it is read.
#include <cmath>
#include <limits>

#include "Lattix/Color/Matrix3.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLTemperature.h"
#include "raw/VLRAWFilterImpl.h"
#include "raw/decoder/convert.h"

namespace {

constexpr LXChromaticity kD50{0.34570291, 0.3585386};
constexpr int kSpotSide = 9;

// The average colour of a small square, without the pixels that have a channel at `full` or above. Black if none is
// left.
LXTriple meanColor(const Ref<VLImage>& image, LXPoint corner, const Ref<LXColorSpace>& space, float full) {
  float pixels[kSpotSide * kSpotSide][4] = {};
  VLContext::_singletonContext()->render(image, pixels, kSpotSide * sizeof pixels[0],
                                         {corner.x, corner.y, kSpotSide, kSpotSide}, kVLFormatRGBAf, space);
  LXTriple sum{};
  double count = 0;
  for (const auto& [r, g, b, a] : pixels) {
    if (!(std::max({r, g, b}) < full)) continue;
    sum = {sum[0] + r, sum[1] + g, sum[2] + b};
    count++;
  }
  for (double& c : sum) c /= std::max(count, 1.0);
  return sum;
}

LXChromaticity whiteOf(double temperature, double tint) {
  LXChromaticity white;
  VL_TempTint_to_xy(&white.x, &white.y, temperature, tint);
  return white;
}

// A chromaticity that no temperature and tint can express gets the nearest ones, which give another chromaticity.
LXChromaticity nearestWithTemperature(LXChromaticity white) {
  double temperature, tint;
  VL_xy_to_TempTint(&temperature, &tint, white.x, white.y);
  return whiteOf(temperature, tint);
}

bool isSameButForRounding(LXChromaticity a, LXChromaticity b) {
  constexpr double kRounding = 2e-6;
  return std::fabs(a.x - b.x) < kRounding && std::fabs(a.y - b.y) < kRounding;
}

}  // namespace

LXChromaticity VLRAWFilterImpl::defaultWhitePoint() {
  const auto x = (*rawDictionary())["wx"], y = (*rawDictionary())["wy"];
  return x && y ? LXChromaticity{x->doubleValue(), y->doubleValue()} : kD50;
}

void VLRAWFilterImpl::completeWhitePoint() {
  const auto fill = [](VLInput<BWNumber>& input, double value) {
    if (!input) input = BWNumber::box(value);
  };
  const bool hasTemperature = inputNeutralTemperature && inputNeutralTint;
  if (!inputNeutralChromaticityX || !inputNeutralChromaticityY) {
    const LXChromaticity white = hasTemperature
                                     ? whiteOf(inputNeutralTemperature->doubleValue(), inputNeutralTint->doubleValue())
                                     : defaultWhitePoint();
    fill(inputNeutralChromaticityX, white.x);
    fill(inputNeutralChromaticityY, white.y);
  }
  if (hasTemperature) return;
  double temperature, tint;
  VL_xy_to_TempTint(&temperature, &tint, inputNeutralChromaticityX->doubleValue(),
                    inputNeutralChromaticityY->doubleValue());
  fill(inputNeutralTemperature, temperature);
  fill(inputNeutralTint, tint);
}

LXChromaticity VLRAWFilterImpl::whitePoint() {
  completeWhitePoint();
  return {inputNeutralChromaticityX->doubleValue(), inputNeutralChromaticityY->doubleValue()};
}

bool VLRAWFilterImpl::isOneLight(const WhitePointValues& values) {
  if (!std::ranges::all_of(values, [](const auto& value) { return bool(value); })) return false;
  const auto& [temperature, tint, x, y] = values;
  const LXChromaticity byTemperature = whiteOf(temperature->doubleValue(), tint->doubleValue());
  const LXChromaticity white{x->doubleValue(), y->doubleValue()};
  return isSameButForRounding(byTemperature, white) ||
         isSameButForRounding(byTemperature, nearestWithTemperature(white));
}

void VLRAWFilterImpl::setWhitePointValue(Any value, std::string_view key) {
  lastWhitePointValues_[size_t(std::ranges::find(kWhitePointKeys, key) - kWhitePointKeys)] = value;
  // Applications that open a stored development set both forms, in any order. Set one after the other, each form would
  // change the other one. So if the four values last set mean one light, all are stored as they are.
  if (isOneLight(lastWhitePointValues_)) {
    for (size_t i = 0; i < lastWhitePointValues_.size(); i++) {
      if (bwEqual(lastWhitePointValues_[i].get(), VLFilter::valueForKey(kWhitePointKeys[i]).get())) continue;
      invalidateFilters();
      VLFilter::setValue(lastWhitePointValues_[i], kWhitePointKeys[i]);
    }
    return;
  }
  // Sliders set the value that they were given again, rounded to a float. This must not replace a chromaticity that no
  // temperature can express.
  const auto present = VLFilter::valueForKey(key);
  if (value && present ? value->floatValue() == present->floatValue() : value == present) return;
  completeWhitePoint();  // so that setting the tint keeps the temperature, and x keeps y
  const bool byTemperature = key == kVLInputNeutralTemperatureKey || key == kVLInputNeutralTintKey;
  (byTemperature ? inputNeutralChromaticityX : inputNeutralTemperature) = nullptr;
  (byTemperature ? inputNeutralChromaticityY : inputNeutralTint) = nullptr;
  invalidateFilters();
  VLFilter::setValue(value, key);
  changed(byTemperature ? kVLInputNeutralChromaticityXKey : kVLInputNeutralTemperatureKey);
  changed(byTemperature ? kVLInputNeutralChromaticityYKey : kVLInputNeutralTintKey);
}

void VLRAWFilterImpl::setWhitePoint(LXChromaticity white) {
  setValue(white.x, kVLInputNeutralChromaticityXKey);
  setValue(white.y, kVLInputNeutralChromaticityYKey);
}

void VLRAWFilterImpl::setTempTintAtPoint(LXPoint point) {
  const auto image = oriented(straightImage());
  const LXRect extent = image->extent();
  const double x = std::round(point.x), y = std::round(point.y);
  if (!(x >= kSpotSide && x <= extent.width - kSpotSide && y >= kSpotSide && y <= extent.height - kSpotSide)) return;
  // A sensor's colours have no colour space, and are read as they are. Clipped pixels don't have the colour of the
  // light.
  constexpr float kFullSensor = 0.95F, kAny = std::numeric_limits<float>::infinity();
  const auto [r, g, b] = meanColor(image, {extent.x + x - kSpotSide / 2, extent.y + y - kSpotSide / 2},
                                   isRawSource_ ? nullptr : LXColorSpaceCreateWithName(kLXColorSpaceGenericRGBLinear),
                                   isRawSource_ ? kFullSensor : kAny);
  constexpr double kBlack = 1e-5;
  if (!(r > kBlack && g > kBlack && b > kBlack)) return;

  if (!isRawSource_) {
    double temperature, tint;
    VL_GenericRGBLinear_to_TempTint(static_cast<float>(r), static_cast<float>(g), static_cast<float>(b), &temperature,
                                    &tint);
    setValue(temperature, kVLInputNeutralTemperatureKey);
    return setValue(tint, kVLInputNeutralTintKey);
  }
  for (const auto& stage : decoderFilters())
    if (const auto converter = as<RAWConvert>(stage->copy())) {
      converter->inputNeutral = BWArray::of(r / g, 1.0, b / g);
      if (const auto white = converter->inputNeutralXY()) setWhitePoint(*white);
    }
}
