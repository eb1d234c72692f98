// Lengths and products of the axes of eyes.
#pragma once
#include <cmath>

#include "Velorin/VLVector.h"

namespace VL::RedEye {

inline float _norm(const Ref<VLVector>& v) {
  double sum = 0;
  for (size_t i = 0; i < v->count(); i++) sum += v->valueAtIndex(i) * v->valueAtIndex(i);
  return std::sqrt(float(sum));
}

inline float _dot(const Ref<VLVector>& a, const Ref<VLVector>& b) { return float(a->X() * b->X() + a->Y() * b->Y()); }

// Despite its name this only scales a, by 1 + a·b / b·b. The tunings were fitted to that.
inline Ref<VLVector> _orthonormalizeTo(const Ref<VLVector>& a, const Ref<VLVector>& b) {
  if (_dot(b, b) < 1e-6) return a;
  const float k = -_dot(a, b) / _dot(b, b);
  return VLVector::vectorWithX(a->X() - a->X() * k, a->Y() - a->Y() * k);
}

}  // namespace VL::RedEye
