/*
 * Converts rows between half floats and floats, eight values at a time where the processor has
 * F16C. The vector loops return how many values they converted, a multiple of eight, and the
 * scalar loops carry on from there: of 19 values, the last three are converted singly.
 */
#include "Pixway/Half.h"

#if defined(__x86_64__)
#include <immintrin.h>

#include <cmath>

namespace {

__attribute__((target("avx,f16c"))) size_t floatsByEight(const uint16_t* from, float* to, size_t count) {
  size_t i = 0;
  for (; i + 8 <= count; i += 8)
    _mm256_storeu_ps(to + i, _mm256_cvtph_ps(_mm_loadu_si128(reinterpret_cast<const __m128i*>(from + i))));
  return i;
}

__attribute__((target("avx,f16c"))) size_t halvesByEight(const float* from, uint16_t* to, size_t count) {
  const __m256 sign = _mm256_set1_ps(-0.0f), most = _mm256_set1_ps(65504), infinity = _mm256_set1_ps(INFINITY);
  size_t i = 0;
  for (; i + 8 <= count; i += 8) {
    const __m256 v = _mm256_loadu_ps(from + i), size = _mm256_andnot_ps(sign, v);
    // F16C would round finite sizes from 65520 up to infinity, so this marks those beyond 65504
    // for replacement: -70000 is stored as -65504. Infinity and NaN fail these comparisons and
    // reach the conversion unchanged.
    const __m256 beyond =
        _mm256_and_ps(_mm256_cmp_ps(size, most, _CMP_GT_OQ), _mm256_cmp_ps(size, infinity, _CMP_LT_OQ));
    const __m256 stored = _mm256_blendv_ps(v, _mm256_or_ps(most, _mm256_and_ps(sign, v)), beyond);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to + i), _mm256_cvtps_ph(stored, _MM_FROUND_TO_NEAREST_INT));
  }
  return i;
}

bool hasF16C() { return __builtin_cpu_supports("avx") && __builtin_cpu_supports("f16c"); }

}  // namespace
#endif

void PixwayFloatsFromHalves(const uint16_t* from, float* to, size_t count) {
  size_t i = 0;
#if defined(__x86_64__)
  if (hasF16C()) i = floatsByEight(from, to, count);
#endif
  for (; i < count; i++) to[i] = PixwayFloatFromHalf(from[i]);
}

void PixwayHalvesFromFloats(const float* from, uint16_t* to, size_t count) {
  size_t i = 0;
#if defined(__x86_64__)
  if (hasF16C()) i = halvesByEight(from, to, count);
#endif
  for (; i < count; i++) to[i] = PixwayHalfFromFloat(from[i]);
}
