/*
 * Builds two tables, one from integer values to linear light and one back, so that converting a
 * pixel needs no curve. Light is relative to that of the largest value. Colour spaces that don't
 * qualify leave both tables empty, and nearest must not be called then.
 */
#include "Lattix/LightCodes.h"

#include <algorithm>
#include <cmath>

#include "Lattix/ColorSpaceDefinition.h"
#include "Lattix/ToneCurve.h"

static constexpr size_t kSteps = 4096;

LXLightCodes::LXLightCodes(const Ref<LXColorSpace>& space, uint16_t largest) {
  if (!space) return;
  const LXColorSpaceDefinition& d = space->definition();
  // The light of HLG depends on all three.
  if (!d.decode[0] || !d.hasOneCurve() || d.hasTables[false] || d.transfer == LXTransfer::HLG) return;
  const bool isPQ = d.transfer == LXTransfer::PQ;
  const auto lightOf = [&](double x) { return isPQ ? lxLightFromPQ(x) : lxEvaluateCurve(d.decode[0]->function(), x); };
  const double most = lightOf(1);
  if (!(most > 0)) return;
  light_.resize(size_t{largest} + 1);
  for (size_t i = 0; i < light_.size(); i++)
    light_[i] = static_cast<float>(lightOf(static_cast<double>(i) / largest) / most);

  // By the fourth root of light, which gives dark tones most of the table.
  values_.resize(kSteps + 1);
  double below = 0, above = lightOf(1.0 / kSteps) / most;
  // Inverts the curve, which must be rising, in a single pass: wanted only grows, so x, the step
  // whose light lies between below and above, never has to go back.
  for (size_t i = 0, x = 0; i <= kSteps; i++) {
    const double wanted = std::pow(static_cast<double>(i) / kSteps, 4);
    while (above < wanted && x + 1 < kSteps) {
      below = above;
      above = lightOf(static_cast<double>(++x + 1) / kSteps) / most;
    }
    const double part = above > below ? std::clamp((wanted - below) / (above - below), 0.0, 1.0) : 0;
    values_[i] = static_cast<float>((static_cast<double>(x) + part) / kSteps * 65535);
  }
}

uint16_t LXLightCodes::nearest(float light) const {
  const float at = std::sqrt(std::sqrt(std::clamp(light, 0.0f, 1.0f))) * kSteps;
  // A light of 1 gives 4096. The limit keeps i + 1 inside the table, and interpolation then ends
  // at the last entry.
  const auto i = std::min(static_cast<size_t>(at), kSteps - 1);
  return static_cast<uint16_t>(values_[i] + (values_[i + 1] - values_[i]) * (at - static_cast<float>(i)) + 0.5f);
}
