// Functions for the sRGB curve. `srgb.h` uses bits_of() and entries().
#pragma once
#include "math.h"

namespace quarn {

// The powers of 12/5 and 5/12, which the sRGB curve needs, for |x| from 2^-15 on. The power of the number's exponent
// comes from a table for its lower bits and, for |x| from 2 on, one for its upper bits. That takes half the time of a
// logarithm and an exponential. The error is at most 6e-7.
struct twelve_fifths {
  static constexpr float fine[16] = {1.45519152e-11f, 7.6805469e-11f,  4.05381696e-10f, 2.13961742e-09f,
                                     1.12929684e-08f, 5.96046448e-08f, 3.14595201e-07f, 1.66044343e-06f,
                                     8.76387295e-06f, 4.62559987e-05f, 0.000244140625f, 0.00128858194f,
                                     0.00680117628f,  0.0358968236f,   0.189464571f,    1.f};
  static constexpr float coarse[16] = {0.f,
                                       0.f,
                                       0.f,
                                       0.f,
                                       2.09577425e-35f,
                                       7.60144807e-24f,
                                       2.75707237e-12f,
                                       1.f,
                                       3.62703573e+11f,
                                       1.31553882e+23f,
                                       4.77150629e+34f,
                                       __builtin_inff(),
                                       __builtin_inff(),
                                       __builtin_inff(),
                                       __builtin_inff(),
                                       __builtin_inff()};
  template <class F>
  static QRN_INLINE F of_mantissa(F m) {
    return polynomial(m - 1.f, 0.00425531781f, -0.0285973921f, 0.222059735f, 1.68033348f, 2.39998195f, 1.f);
  }
};
struct five_twelfths {
  static constexpr float fine[16] = {0.0131390065f, 0.0175384695f, 0.0234110481f, 0.03125f,
                                     0.0417137454f, 0.0556811699f, 0.0743254447f, 0.0992125657f,
                                     0.132432887f,  0.176776695f,  0.235968578f,  0.314980262f,
                                     0.420448208f,  0.561231024f,  0.749153538f,  1.f};
  static constexpr float coarse[16] = {8.9522775e-15f,  9.09494702e-13f, 9.23989022e-11f, 9.38714333e-09f,
                                       9.53674316e-07f, 9.68872712e-05f, 0.0098431332f,   1.f,
                                       101.593667f,     10321.2732f,     1048576.f,       106528681.f,
                                       1.08226394e+10f, 1.09951163e+12f, 1.11703419e+14f, 1.13483599e+16f};
  template <class F>
  static QRN_INLINE F of_mantissa(F m) {
    return polynomial(m - 1.f, -0.00293132774f, 0.0140421331f, -0.0336713828f, 0.061986591f, -0.121240062f, 0.41665366f,
                      1.f);
  }
};
template <class F>
QRN_INLINE like<F, uint> bits_of(F x) {
  return __builtin_bit_cast(like<F, uint>, x);
}
// Vectorised programs keep such a table in a register.
QRN_INLINE float3 entries(const float (&table)[16], uint3 i) { return {table[i.x & 15], table[i.y & 15], table[i.z & 15]}; }
// Whether all are numbers from +0 up to the bound.
QRN_INLINE bool all_below(float3 x, float bound) {
  const uint3 bits = as_type<uint3>(x);
  return max3(bits.x, bits.y, bits.z) < as_type<uint>(bound);
}
template <class P>
QRN_INLINE float3 ordinary_power(float3 x) {
  const uint3 bits = as_type<uint3>(x);
  float3 of_exponent = entries(P::fine, bits >> 23);
  if (!all_below(abs(x), 2.f)) of_exponent *= entries(P::coarse, bits >> 27);
  return of_exponent * P::of_mantissa(as_type<float3>((bits & 0x7fffff) | 0x3f800000));
}

}  // namespace quarn
