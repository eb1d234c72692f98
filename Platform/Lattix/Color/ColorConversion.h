// The conversion between two colour spaces as a short list of steps: tone curves, matrices and tables. A renderer can
// execute them in its own way.
#pragma once
#include <array>
#include <functional>
#include <span>
#include <vector>

#include "Lattix/Color/FilmLight.h"
#include "Lattix/ColorSpace.h"

// Bits of a function's properties().
inline constexpr uint32_t kLXColorFunctionClampsOutput = 2;  // values outside the output range are undefined

class LXColorFunction : public BWObject {
  BW_CLASS(LXColorFunction)
  LXColorFunction() = default;
  explicit LXColorFunction(uint32_t properties) : properties_(properties) {}
  uint32_t properties() const { return properties_; }

 private:
  uint32_t properties_ = 0;
};

// y = f(x) for each type. The parameters are called g, a, b, c, d, e, f.
enum LXColorTRCType : int32_t {
  kLXColorTRCPower = 0,       // x^g, and -(-x)^g for negative x
  kLXColorTRCType1 = 1,       // (a·x + b)^g from -b/a up, 0 below
  kLXColorTRCType2 = 2,       // (a·x + b)^g + c from -b/a up, c below
  kLXColorTRCType3 = 3,       // (a·x + b)^g from d up, c·x below
  kLXColorTRCType4 = 4,       // (a·x + b)^g + e from d up, c·x + f below
  kLXColorTRCSampled = 5,     // a table for x from 0 to 1, interpolated linearly
  kLXColorTRCPQ = 6,          // PQ to linear; the signal 1 becomes f
  kLXColorTRCPQInverse = 7,   // linear to PQ; f scales the brightest value to 1
  kLXColorTRCHLGInverse = 8,  // HLG to scene light; the signal 1 becomes 12·d, and x is limited to 0 to 1 unless e is 0
  kLXColorTRCHLG = 9,         // scene light to HLG; e scales the brightest value to 1
};
enum LXColorGammaID : int32_t { kLXColorGammaOther = 0, kLXColorGammaSRGB = 1, kLXColorGammaSRGBInverse = 4 };

struct LXColorTRCFunction {
  int32_t type = kLXColorTRCPower;
  float g = 1, a = 0, b = 0, c = 0, d = 0, e = 0, f = 0;
  std::span<const float> samples;  // the table of a curve of type kLXColorTRCSampled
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

// Each output has three coefficients and an offset. If only the first row isn't 0, there is one output.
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
  kLXColorNxMGrid = 1,            // a 3-D lookup table: floats, four for each point (RGBA), red varies fastest
  kLXColorNxMTetrahedra = 2,      // like kLXColorNxMGrid, but with tetrahedral interpolation, which keeps grays neutral
  kLXColorNxMHLGLuminance = 7,    // 6 floats: exponent, gain, and weights of red, green, blue and the largest component
  kLXColorNxMPQToneMapping = 9,   // 18 floats, see lxPQToneMapping() in ToneMapping.cpp
  kLXColorNxMLuminanceGain = 11,  // 7 floats, a 64-bit count at byte 28, and gains from byte 36 on
};

struct LXColorNxMTransformFunction {
  int32_t format = 0;
  size_t inputs = 0, outputs = 0, gridPoints = 0;
  const void* data = nullptr;  // valid as long as the transform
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

// One step: a curve for each channel, a matrix, or a transform.
struct LXColorConversionStep {
  std::array<Ref<LXColorTRC>, 3> curves;
  Ref<LXColorMatrix> matrix;
  Ref<LXColorNxMTransform> transform;
};
using LXColorConversionSteps = std::vector<LXColorConversionStep>;

// How HDR values are converted. Linear values are relative to the reference white.
struct LXColorConversionOptions {
  // If not 0, HLG is decoded to scene light times this factor, without the display's OOTF.
  float hlgOpticalScale = 0;
  float referenceWhite = kLXFilmWhite;  // cd/m²
  // For conversions to SDR spaces: values are tone mapped to at most this many times white.
  float targetHeadroom = 1;
  // The brightest value in the image, relative to white; 0: the usual 1000 cd/m², above which values are clipped.
  float brightest = 0;
};

// Each callback may return false to cancel the conversion.
struct LXColorConversionCallbacks {
  std::function<bool(const LXColorConversionSteps&)> preflight;  // gets all steps, before any other callback is called
  std::function<bool(const std::array<Ref<LXColorTRC>, 3>&)> curve;
  std::function<bool(const Ref<LXColorMatrix>&)> matrix;
  std::function<bool(const Ref<LXColorNxMTransform>&)> transform;
};

// Calls back once for each step, in order. False if a callback cancelled or the spaces can't be converted.
bool LXColorConversionInfoIterateColorSpaceFunctionsWithCallbacks(const Ref<LXColorSpace>& to,
                                                                  const Ref<LXColorSpace>& from,
                                                                  const LXColorConversionCallbacks&,
                                                                  const LXColorConversionOptions& = {});
