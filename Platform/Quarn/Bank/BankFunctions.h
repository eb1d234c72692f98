// The inner loops of the kernel bank. There is one set for each processor level, and all give the same bits.
//
// They work on rows of pixels, four floats each, and count in pixels. Rows of floats have room for kBankSpare pixels
// beyond those that matter, which the loops may read and write. Textures are never touched beyond what is asked.
#pragma once
#include <cstdint>

#include "Quarn/Language/abi.h"

inline constexpr uint32_t kBankSpare = 48;
inline constexpr uint32_t kBankMostTaps = 19;  // along one axis
inline constexpr uint32_t kBankRowsAtOnce = 4;

struct QuarnBankFunctions {
  // `opaque`: alpha is 1, whatever is stored.
  void (*load)(const qrn_texture&, uint32_t x, uint32_t y, uint32_t count, bool opaque, float* out);
  void (*store)(const qrn_texture&, uint32_t x, uint32_t y, uint32_t count, bool clampsToAlpha, const float* in);

  // Of several rows, pixels count from `first`.
  // out[x] is the bias and `width` pixels from x on of `height` rows, each times its weight. The width is odd.
  void (*weigh)(const float* const* rows, uint32_t first, uint32_t width, uint32_t height, const float* weights,
                float bias, uint32_t count, float* out);
  // kBankRowsAtOnce weighted sums of `taps` rows, each starting `step` rows below the one before. With a step of 1 the
  // number of taps is odd; steps of 2 and 4 have 10 and 18. The weights are the same from both ends.
  void (*weighDown)(const float* const* rows, uint32_t first, uint32_t taps, uint32_t step, const float* weights,
                    uint32_t count, float* const* out);
  // The same along a row.
  void (*weighAcross)(const float* in, uint32_t taps, uint32_t step, const float* weights, uint32_t count, float* out);
  // out[x] is four pixels in a row, each times its weight.
  struct Spline {
    uint32_t first;
    float weights[4];
  };
  void (*interpolate)(const float* in, const Spline* splines, uint32_t count, float* out);

  // `blurred` becomes the picture with so much of its difference from it added.
  void (*unsharp)(const float* picture, float intensity, uint32_t count, float* blurred);

  void (*median)(const float* const* rows, uint32_t first, uint32_t diameter, uint32_t count, float* out);
  // out[x] of a[x] and b[x]; `out` may be `a`, and `b` lie ahead in it.
  enum Join { Sum, Minimum, Maximum };
  void (*join)(Join, const float* a, const float* b, uint32_t count, float* out);
  // out[x] of pixel x of any number of rows. Only sums have weights.
  void (*joinMany)(Join, const float* const* rows, const float* weights, uint32_t taps, uint32_t count, float* out);
  void (*threshold)(const float* in, uint32_t count, float threshold, float above, float below, float* out);

  // These add a row to what they are given.
  void (*sum)(const float* in, uint32_t count, double sums[4]);
  void (*sumBytes)(const uint8_t* pixels, uint32_t count, double sums[4]);  // of four bytes each, in their order
  void (*extremes)(const float* in, uint32_t count, float least[4], float most[4]);
  // All bins of red come first, then those of green, blue and alpha.
  void (*bin)(const float* in, uint32_t count, const float low[4], const float high[4], uint32_t bins,
              uint32_t* counts);
};
extern const QuarnBankFunctions kQuarnBankFunctionsV3, kQuarnBankFunctionsV4;
