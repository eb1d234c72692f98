// The conversion between two colour spaces as a short list of steps: tone curves, matrices and tables, which a renderer
// can carry out by means of its own.
#pragma once
#include <array>
#include <functional>
#include <span>
#include <vector>

#include "Lattix/ColorSpace.h"
#include "Lattix/FilmLight.h"

// Bits of a function's properties().
inline constexpr uint32_t kLXColorFunctionClampsOutput = 2;  // what lies outside the output range means nothing

class LXColorFunction : public BWObject {
  BW_CLASS(LXColorFunction)
  LXColorFunction() = default;
  explicit LXColorFunction(uint32_t properties) : properties_(properties) {}
  uint32_t properties() const { return properties_; }

 private:
  uint32_t properties_ = 0;
};

// y = f(x) by kind, p being the parameters g, a, b, c, d, e, f:
enum LXColorTRCType : int32_t {
  kLXColorTRCPower = 0,       // x^g, and -(-x)^g below 0
  kLXColorTRCType1 = 1,       // (a·x + b)^g from -b/a up, 0 below
  kLXColorTRCType2 = 2,       // (a·x + b)^g + c from -b/a up, c below
  kLXColorTRCType3 = 3,       // (a·x + b)^g from d up, c·x below
  kLXColorTRCType4 = 4,       // (a·x + b)^g + e from d up, c·x + f below
  kLXColorTRCSampled = 5,     // a table over 0 to 1, read linearly
  kLXColorTRCPQ = 6,          // from PQ to light; 1 becomes f
  kLXColorTRCPQInverse = 7,   // from light to PQ; f brings the brightest to 1
  kLXColorTRCHLGInverse = 8,  // from HLG to scene light; 1 becomes 12·d, and is the brightest unless e is 0
  kLXColorTRCHLG = 9,         // from scene light to HLG; e brings the brightest to 1
};
enum LXColorGammaID : int32_t { kLXColorGammaOther = 0, kLXColorGammaSRGB = 1, kLXColorGammaSRGBInverse = 4 };

struct LXColorTRCFunction {
  int32_t type = kLXColorTRCPower;
  float g = 1, a = 0, b = 0, c = 0, d = 0, e = 0, f = 0;
  std::span<const float> samples;  // of kLXColorTRCSampled
};

class LXColorTRC : public LXColorFunction {
  BW_CLASS(LXColorTRC)
  LXColorTRC() = default;
  explicit LXColorTRC(const LXColorTRCFunction& f, uint32_t properties = 0) : LXColorFunction(properties), f_(f) {}
  explicit LXColorTRC(std::vector<float> samples) : samples_(std::move(samples)) {
    f_.type = kLXColorTRCSampled;
    f_.samples = samples_;
  }
  const LXColorTRCFunction& function() const { return f_; }

 private:
  std::vector<float> samples_;
  LXColorTRCFunction f_;
};

// Each output is three coefficients and an offset. With only the first row set there is one output.
class LXColorMatrix : public LXColorFunction {
  BW_CLASS(LXColorMatrix)
  using Rows = std::array<std::array<double, 4>, 3>;
  LXColorMatrix() = default;
  explicit LXColorMatrix(const Rows& rows) : rows_(rows) {}
  const Rows& rows() const { return rows_; }

 private:
  Rows rows_{};
};

enum LXColorNxMFormat : int32_t {
  kLXColorNxMGrid = 1,            // floats, four a point (RGBA), red varying fastest
  kLXColorNxMTetrahedra = 2,      // the same, read so that grays are made of grays alone
  kLXColorNxMHLGLuminance = 7,    // 6 floats: exponent, gain, weights of red, green, blue and the largest
  kLXColorNxMPQToneMapping = 9,   // 18 floats, see pqToneMapping in ToneMapping.cpp
  kLXColorNxMLuminanceGain = 11,  // 7 floats, a 64-bit count at byte 28, gains from byte 36
};

struct LXColorNxMTransformFunction {
  int32_t format = 0;
  size_t inputs = 0, outputs = 0, gridPoints = 0;
  const void* data = nullptr;  // lives as long as the transform
};

class LXColorNxMTransform : public LXColorFunction {
  BW_CLASS(LXColorNxMTransform)
  LXColorNxMTransform() = default;
  LXColorNxMTransform(LXColorNxMFormat format, size_t gridPoints, std::vector<std::byte> data)
      : format_(format), gridPoints_(gridPoints), data_(std::move(data)) {}
  LXColorNxMTransformFunction function() const { return {format_, 3, 3, gridPoints_, data_.data()}; }

 private:
  int32_t format_ = 0;
  size_t gridPoints_ = 0;
  std::vector<std::byte> data_;
};

LXColorTRCFunction LXColorTRCGetFunction(const Ref<LXColorTRC>&);
LXColorGammaID LXColorTRCGetGammaID(const LXColorTRCFunction&);

// One step: a curve for each channel, or a matrix, or a transform.
struct LXColorConversionStep {
  std::array<Ref<LXColorTRC>, 3> curves;
  Ref<LXColorMatrix> matrix;
  Ref<LXColorNxMTransform> transform;
};
using LXColorConversionSteps = std::vector<LXColorConversionStep>;

// How light of high dynamic range is measured. Linear values are multiples of the reference white.
struct LXColorConversionOptions {
  // Not 0: HLG becomes scene light times this, without the step to the light of a display.
  float hlgOpticalScale = 0;
  float referenceWhite = kLXFilmWhite;  // cd/m²
  // Into a space without high dynamic range, brighter light is compressed up to this many times white.
  float targetHeadroom = 1;
  float brightest = 0;  // that there is, in multiples of white; 0 for the usual 1000 cd/m², beyond which it is cut
};

// Any of these may refuse by answering false; the conversion is then given up.
struct LXColorConversionCallbacks {
  std::function<bool(const LXColorConversionSteps&)> preflight;  // sees the whole conversion first
  std::function<bool(const std::array<Ref<LXColorTRC>, 3>&)> curve;
  std::function<bool(const Ref<LXColorMatrix>&)> matrix;
  std::function<bool(const Ref<LXColorNxMTransform>&)> transform;
};

// Calls back once for each step, in order. False when a callback refused or the spaces can't be converted.
bool LXColorConversionInfoIterateColorSpaceFunctionsWithCallbacks(const Ref<LXColorSpace>& to,
                                                                  const Ref<LXColorSpace>& from,
                                                                  const LXColorConversionCallbacks&,
                                                                  const LXColorConversionOptions& = {});
