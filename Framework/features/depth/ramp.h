#pragma once
#include <algorithm>
#include <cmath>

// A ramp from 0 at one value to 1 at another. Kernels use its ends for a smoothstep, or its slope and offset for
// clamp(slope * x + offset, 0, 1). A ramp without width becomes a step, as steep as the kernel's numbers allow.
struct Ramp {
  static constexpr float kNarrowest = 1e-6f;

  Ramp(double start, double end, float narrowest = kNarrowest)
      : from(static_cast<float>(start)), to(static_cast<float>(end)) {
    const float least = narrowest * std::max(1.0f, std::abs(from));
    if (std::abs(to - from) < least) to = from + least;
  }
  float slope() const { return 1 / (to - from); }
  float offset() const { return -slope() * from; }

  float from, to;
};
