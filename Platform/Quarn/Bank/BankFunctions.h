// The inner loops of the kernel bank. There is one set for each processor level, and all give the same bits.
//
// They work on rows of pixels, four floats each, and count in pixels. Rows have room for kBankSpare such pixels beyond
// those that matter, which the loops may read and write. Textures are never touched beyond what is asked.
#pragma once
#include <cstdint>

#include "Quarn/Language/abi.h"
#include "Quarn/Lens.h"

inline constexpr uint32_t kBankSpare = 48;
inline constexpr uint32_t kBankMostTaps = 19;  // along one axis
// Weighted sums down the columns. Rows in hand are read for all of them; reductions have so many that fewer sums fit
// beside them in the caches.
inline constexpr uint32_t kBankRowsAtOnce = 8, kBankReducedRowsAtOnce = 4;
inline constexpr float kBankStepsToOne = 16384, kBankRim = 32768;

// What the pixels of a texture mean, beyond what its format says.
struct QuarnBankCoding {
  bool opaque = false;         // of a source: alpha is 1, whatever is stored
  bool gray = false;           // of a texture with one channel: it is that of all colours, and a source is opaque
  bool clampsToAlpha = false;  // of a destination: no colour exceeds it
  bool curved = false;         // the colours, divided by alpha, have the sRGB curve
};

enum class QuarnBankJoin { Sum, Minimum, Maximum };

// So many pixels in a row, and the weight of each.
template <int Count>
struct QuarnBankTaps {
  uint32_t first;
  float weights[Count];
};

// Between two rows, with the weight of each.
struct QuarnBankLine {
  uint32_t upper;
  float weights[2];
};

// A sample of the unit disc.
struct QuarnBankPoint {
  int16_t place[2];  // as parts of kBankRim, to the right and down
  float x, y;        // the same as parts of 1, and up
  float nearness;    // one over its distance from the middle, where the rim is at kBankRim
  float weight;
};

// What only compares needs no floats: it also works on rows of bytes, from and to textures of four bytes a pixel. Those
// keep their curve, and have no sums.
template <class T>
struct QuarnBankRowFunctions {
  void (*load)(const qrn_texture&, uint32_t x, uint32_t y, uint32_t count, QuarnBankCoding, T* out);
  void (*store)(const qrn_texture&, uint32_t x, uint32_t y, uint32_t count, QuarnBankCoding, const T* in);
  void (*median)(const T* const* rows, uint32_t first, uint32_t diameter, uint32_t count, T* out);
  // out[x] of a[x] and b[x]; `out` may be `a`.
  void (*join)(QuarnBankJoin, const T* a, const T* b, uint32_t count, T* out);
  // out[x] of pixel x of any number of rows. Only sums have weights.
  void (*joinMany)(QuarnBankJoin, const T* const* rows, const float* weights, uint32_t taps, uint32_t count, T* out);
};

struct QuarnBankFunctions : QuarnBankRowFunctions<float> {
  QuarnBankRowFunctions<uint8_t> bytes;
  bool (*isOpaque)(const uint8_t* pixels, uint32_t count);

  // Of several rows, pixels count from `first`.
  // out[x] is the bias and `width` pixels from x on of `height` rows, each times its weight. The width is odd.
  void (*weigh)(const float* const* rows, uint32_t first, uint32_t width, uint32_t height, const float* weights,
                float bias, uint32_t count, float* out);
  // kBankRowsAtOnce weighted sums of `taps` rows, each starting `step` rows below the one before. With a step of 1 the
  // number of taps is odd; steps of 2 and 4 have 10 and 18, and kBankReducedRowsAtOnce sums. The weights are the same
  // from both ends.
  void (*weighDown)(const float* const* rows, uint32_t first, uint32_t taps, uint32_t step, const float* weights,
                    uint32_t count, float* const* out);
  // The same along a row.
  void (*weighAcross)(const float* in, uint32_t taps, uint32_t step, const float* weights, uint32_t count, float* out);
  // out[x] is the sum of its taps. `in` begins with the first pixel of the first.
  void (*interpolate)(const float* in, const QuarnBankTaps<4>*, uint32_t count, float* out);
  void (*resample)(const float* in, const QuarnBankTaps<12>*, uint32_t count, float* out);
  // Adds to rows of sums, `stride` floats apart, what lies on the lines at `first`, first + step and so on, between
  // pixels too. The texture has four halves or floats to a pixel; its two outermost columns on
  // each side go on without end.
  void (*addReduced)(const qrn_texture&, const QuarnBankLine* lines, uint32_t height, double first, double step,
                     uint32_t width, float* sums, size_t stride);

  // Texels in whole steps, for reads that cost more than what is done with them. False when some lie beyond 2.
  bool (*toSteps)(const float* in, uint32_t count, int16_t* out);
  // Blur pixels whose middles lie from (x, y) on, where y grows upwards. `texels` stands at the first of them and has
  // those around, too, in rows of `stride`, which is less than 32768.
  void (*blurByScattering)(const int16_t* texels, uint32_t stride, const QKBLens&, const QKBScattering&, float x,
                           float y, uint32_t count, float* pixels);
  void (*blurFloatsByScattering)(const float* texels, uint32_t stride, const QKBLens&, const QKBScattering&, float x,
                                 float y, uint32_t count, float* pixels);
  // `guide`, which may be null, has two steps where texels have four: that of the texel's row and that of the next.
  void (*blurByRings)(const int16_t* texels, const int16_t* guide, uint32_t stride, const QKBLens&, const QKBRings&,
                      const QuarnBankPoint*, float x, float y, uint32_t count, float* pixels);
  void (*blurFloatsByRings)(const float* texels, const int16_t* guide, uint32_t stride, const QKBLens&, const QKBRings&,
                            const QuarnBankPoint*, float x, float y, uint32_t count, float* pixels);

  // `blurred` becomes the picture with so much of its difference from it added.
  void (*unsharp)(const float* picture, float intensity, uint32_t count, float* blurred);

  void (*threshold)(const float* in, uint32_t count, float threshold, float above, float below, float* out);

  // Canny's steps. Their rows hold planes of single numbers, `stride` apart; those that take three rows make the middle
  // one, from its second number on.
  void (*split)(const float* in, uint32_t count, uint32_t stride, bool perceptual, float* planes);
  // Of the component that changes the most: the squared length, x and y.
  void (*gradients)(const float* const* rows, uint32_t count, uint32_t stride, float* out);
  // Weak and strong edges, where gradients are longer than those before and behind them, and than the thresholds.
  void (*ridges)(const float* const* rows, uint32_t count, uint32_t stride, float low, float high, float* out);
  void (*continueEdges)(const float* const* rows, uint32_t count, float* out);  // weak beside strong becomes strong
  void (*drawEdges)(const float* edges, uint32_t count, float* out);            // pixels again: strong ones are white

  // These add a row to what they are given.
  void (*sum)(const float* in, uint32_t count, double sums[4]);
  void (*sumBytes)(const uint8_t* pixels, uint32_t count, double sums[4]);  // of four bytes each, in their order
  void (*extremes)(const float* in, uint32_t count, float least[4], float most[4]);
  // All bins of red come first, then those of green, blue and alpha.
  void (*bin)(const float* in, uint32_t count, const float low[4], const float high[4], uint32_t bins,
              uint32_t* counts);
};
extern const QuarnBankFunctions kQuarnBankFunctionsV3, kQuarnBankFunctionsV4;
