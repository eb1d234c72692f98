// The inner loops of the kernel bank. There is one set for each processor level, and all give the same bits.
//
// They work on rows of pixels of four floats, and all counts are in pixels. Each row must have room for kBankSpare more
// pixels at its end, which the loops may read and overwrite. Textures are never accessed outside the given range.
#pragma once
#include <cstdint>

#include "Quarn/Language/abi.h"
#include "Quarn/Lens.h"

inline constexpr uint32_t kBankSpare = 48;
inline constexpr uint32_t kBankMostTaps = 19;  // the largest number of taps along one axis
// How many rows of weighted sums are made at a time, so that each source row is read once for all of them. Reductions
// read more source rows, which leaves room in the caches for fewer sums.
inline constexpr uint32_t kBankRowsAtOnce = 8, kBankReducedRowsAtOnce = 4;
inline constexpr float kBankStepsToOne = 16384, kBankRim = 32768;

// What the pixels of a texture mean, beyond what its format says.
struct QuarnBankCoding {
  bool opaque = false;         // of a source: alpha is 1, whatever is stored
  bool gray = false;           // one channel stands for red, green and blue; a source is opaque
  bool clampsToAlpha = false;  // of a destination: colours are clamped to alpha
  bool curved = false;         // the colours, divided by alpha, have the sRGB curve
};

enum class QuarnBankJoin { Sum, Minimum, Maximum };

// `Count` consecutive pixels, and the weight of each.
template <int Count>
struct QuarnBankTaps {
  uint32_t first;
  float weights[Count];
};

// A position between two rows: the upper one, and the weights of both.
struct QuarnBankLine {
  uint32_t upper;
  float weights[2];
};

// A sample of the unit disc.
struct QuarnBankPoint {
  int16_t place[2];  // in units of 1 / kBankRim, to the right and down
  float x, y;        // the same as floats, but with y upwards
  float nearness;    // 1 / distance from the centre, in units in which the radius is kBankRim
  float weight;
};

// Functions for rows of floats as well as of bytes. Medians, minima and maxima only compare, so they can work on the
// stored bytes of 8-bit textures without decoding the curve. Rows of bytes have no sums.
template <class T>
struct QuarnBankRowFunctions {
  void (*load)(const qrn_texture&, uint32_t x, uint32_t y, uint32_t count, QuarnBankCoding, T* out);
  void (*store)(const qrn_texture&, uint32_t x, uint32_t y, uint32_t count, QuarnBankCoding, const T* in);
  void (*median)(const T* const* rows, uint32_t first, uint32_t diameter, uint32_t count, T* out);
  // Joins a[x] and b[x] to out[x]. `out` may be `a`.
  void (*join)(QuarnBankJoin, const T* a, const T* b, uint32_t count, T* out);
  // Joins pixel x of all `taps` rows to out[x]. Only sums use the weights.
  void (*joinMany)(QuarnBankJoin, const T* const* rows, const float* weights, uint32_t taps, uint32_t count, T* out);
};

struct QuarnBankFunctions : QuarnBankRowFunctions<float> {
  QuarnBankRowFunctions<uint8_t> bytes;
  bool (*isOpaque)(const uint8_t* pixels, uint32_t count);

  // Functions that take several rows read them from pixel `first` on.
  // Convolution: out[x] is the bias plus the weighted sum of `width` pixels, from x on, of each of the `height` rows.
  // The width must be odd.
  void (*weigh)(const float* const* rows, uint32_t first, uint32_t width, uint32_t height, const float* weights,
                float bias, uint32_t count, float* out);
  // Weighted sums down the columns, for several rows at once: each sums `taps` rows, and begins `step` rows below the
  // one before. The weights must be symmetric. A step of 1 has an odd number of taps and makes kBankRowsAtOnce rows;
  // steps of 2 and 4 have 10 and 18 taps and make kBankReducedRowsAtOnce rows.
  void (*weighDown)(const float* const* rows, uint32_t first, uint32_t taps, uint32_t step, const float* weights,
                    uint32_t count, float* const* out);
  // Weighted sums along a single row, with steps, taps and weights as for weighDown().
  void (*weighAcross)(const float* in, uint32_t taps, uint32_t step, const float* weights, uint32_t count, float* out);
  // out[x] is the weighted sum of taps[x]. `in` must begin at the pixel taps[0].first.
  void (*interpolate)(const float* in, const QuarnBankTaps<4>*, uint32_t count, float* out);
  void (*resample)(const float* in, const QuarnBankTaps<12>*, uint32_t count, float* out);
  // Samples the texture bilinearly on each line, at the columns `first`, first + step and so on, and adds the results
  // to rows of sums that are `stride` floats apart. The texture must have four half floats or floats per pixel, and two
  // equal columns at each side, whose colour is repeated beyond them.
  void (*addReduced)(const qrn_texture&, const QuarnBankLine* lines, uint32_t height, double first, double step,
                     uint32_t width, float* sums, size_t stride);

  // Converts floats to fixed-point texels in steps of 1 / kBankStepsToOne, which are cheaper to read many times.
  // Returns false if a value lies outside of -2 … 2.
  bool (*toSteps)(const float* in, uint32_t count, int16_t* out);
  // Blurs `count` pixels of a row. (x, y) is the centre of the first one, with y upwards. `texels` points to the texel
  // of that pixel, surrounded by others in rows of `stride` texels; `stride` must be less than 32768.
  void (*blurByScattering)(const int16_t* texels, uint32_t stride, const QKBLens&, const QKBScattering&, float x,
                           float y, uint32_t count, float* pixels);
  void (*blurFloatsByScattering)(const float* texels, uint32_t stride, const QKBLens&, const QKBScattering&, float x,
                                 float y, uint32_t count, float* pixels);
  // `guide` may be null. It has two values for each texel: the guide's value there, and in the row below.
  void (*blurByRings)(const int16_t* texels, const int16_t* guide, uint32_t stride, const QKBLens&, const QKBRings&,
                      const QuarnBankPoint*, float x, float y, uint32_t count, float* pixels);
  void (*blurFloatsByRings)(const float* texels, const int16_t* guide, uint32_t stride, const QKBLens&, const QKBRings&,
                            const QuarnBankPoint*, float x, float y, uint32_t count, float* pixels);

  // Unsharp mask: replaces `blurred` by `picture` plus `intensity` times the difference between the two.
  void (*unsharp)(const float* picture, float intensity, uint32_t count, float* blurred);

  void (*threshold)(const float* in, uint32_t count, float threshold, float above, float below, float* out);

  // Steps of the Canny edge detector. Their rows hold planes of single values, `stride` floats apart. Functions that
  // take three rows compute the middle one, from its second value on.
  void (*split)(const float* in, uint32_t count, uint32_t stride, bool perceptual, float* planes);
  // The gradient of the component that changes the most: its squared length, x and y, as three planes.
  void (*gradients)(const float* const* rows, uint32_t count, uint32_t stride, float* out);
  // Non-maximum suppression: marks pixels as weak or strong edges by the two thresholds, if their gradient is longer
  // than those of their neighbours along its direction.
  void (*ridges)(const float* const* rows, uint32_t count, uint32_t stride, float low, float high, float* out);
  // Weak edges next to strong ones become strong.
  void (*continueEdges)(const float* const* rows, uint32_t count, float* out);
  void (*drawEdges)(const float* edges, uint32_t count, float* out);  // makes pixels: strong edges are white

  // Statistics: each function adds a row to the totals that it is given.
  void (*sum)(const float* in, uint32_t count, double sums[4]);
  // Pixels have four bytes, and the sums are in the order of these.
  void (*sumBytes)(const uint8_t* pixels, uint32_t count, double sums[4]);
  void (*extremes)(const float* in, uint32_t count, float least[4], float most[4]);
  // All bins of red come first, then those of green, blue and alpha.
  void (*bin)(const float* in, uint32_t count, const float low[4], const float high[4], uint32_t bins,
              uint32_t* counts);
};
extern const QuarnBankFunctions kQuarnBankFunctionsV3, kQuarnBankFunctionsV4;
