// Shared by the tests of generators, gradients and transitions.
#pragma once
#include "blur-picture.h"
#include "filters/filter-kit.h"

namespace VL::generated {

using blurs::between;

inline Ref<VLImage> outputOf(const char* name, const Ref<BWDictionary>& inputs = nullptr) {
  return VLFilter::filterWithName(name, inputs)->outputImage();
}

inline double unit(double v) { return std::clamp(v, 0.0, 1.0); }
inline double eased(double v) { return unit(v) * unit(v) * (3 - 2 * unit(v)); }

// Half transparent, so that a missing premultiplication shows.
inline Ref<VLColor> orange() { return VLColor::colorWithRed(1, 0.5, 0, 0.5); }
inline constexpr vec4 kOrange{0.5f, 0.25f, 0, 0.5f};

// Evaluates a formula at the centres of the pixels.
inline Colors inCenters(std::function<vec4(double x, double y)> f) {
  return [=](int x, int y) { return f(x + 0.5, y + 0.5); };
}

}  // namespace VL::generated
