/*
 * Converts between integer values and linear light with two tables, which the constructor fills
 * from the space's curve. One has the light of each value, the other is the inverse, in which
 * nearest() interpolates. The constructor checks nothing, so exist() must be true for the space.
 */
#include "Lattix/Color/LightCodes.h"

#include <algorithm>
#include <cmath>

#include "Lattix/Color/ColorSpaceDefinition.h"
#include "Lattix/Color/ToneCurve.h"

static constexpr size_t kSteps = 4096;

static double lightOf(const LXColorSpaceDefinition& d, double value) {
  return d.transfer == LXTransfer::PQ ? lxLightFromPQ(value) : lxEvaluateCurve(d.decode[0]->function(), value);
}

bool LXLightCodes::exist(const Ref<LXColorSpace>& space) {
  if (!space) return false;
  const LXColorSpaceDefinition& d = space->definition();
  // The light of the signal 1 must be positive, because the constructor divides by it.
  return d.decode[0] && d.hasOneCurve() && !d.hasTables[false] && d.transfer != LXTransfer::HLG && lightOf(d, 1) > 0;
}

LXLightCodes::LXLightCodes(const Ref<LXColorSpace>& space, uint16_t largest) {
  const LXColorSpaceDefinition& d = space->definition();
  const double most = lightOf(d, 1);
  light_.resize(size_t{largest} + 1);
  for (size_t i = 0; i < light_.size(); i++)
    light_[i] = static_cast<float>(lightOf(d, static_cast<double>(i) / largest) / most);

  // The table's index is the fourth root of light, so that most entries are for dark tones.
  values_.resize(kSteps + 1);
  double below = 0, above = lightOf(d, 1.0 / kSteps) / most;
  for (size_t i = 0, x = 0; i <= kSteps; i++) {
    const double wanted = std::pow(static_cast<double>(i) / kSteps, 4);
    // As the wanted light only grows, x never goes back, and one pass over the curve fills the
    // table.
    while (above < wanted && x + 1 < kSteps) {
      below = above;
      above = lightOf(d, static_cast<double>(++x + 1) / kSteps) / most;
    }
    // Where the curve is flat, there is nothing to divide by.
    const double part = above > below ? std::clamp((wanted - below) / (above - below), 0.0, 1.0) : 0;
    values_[i] = static_cast<float>((static_cast<double>(x) + part) / kSteps * 65535);
  }
}

uint16_t LXLightCodes::nearest(float light) const {
  const float at = std::sqrt(std::sqrt(std::clamp(light, 0.0f, 1.0f))) * kSteps;
  // Light 1 gives 4096. With i limited to 4095 the fraction is 1, which selects the last entry.
  const auto i = std::min(static_cast<size_t>(at), kSteps - 1);
  return static_cast<uint16_t>(values_[i] + (values_[i + 1] - values_[i]) * (at - static_cast<float>(i)) + 0.5f);
}
