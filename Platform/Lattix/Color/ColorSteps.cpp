#include "Lattix/Color/ColorSteps.h"

#include <algorithm>
#include <cmath>

#include "Lattix/Color/ProfileTables.h"
#include "Lattix/Color/ToneCurve.h"
#include "Lattix/Color/ToneMapping.h"

namespace {

using Definition = LXColorSpaceDefinition;

constexpr LXMatrix3 kFirstChannelToAll{1, 0, 0, 1, 0, 0, 1, 0, 0};  // a gray source only has the first channel

class Builder {
 public:
  Builder(const LXColorConversionOptions& options, LXColorConversionSteps& steps) : options_(options), steps_(steps) {}

  void curves(const std::array<Ref<LXColorTRC>, 3>& c) {
    if (!(lxCurveIsLinear(*c[0]) && lxCurveIsLinear(*c[1]) && lxCurveIsLinear(*c[2]))) steps_.push_back({.curves = c});
  }
  void curve(const Ref<LXColorTRC>& c) { curves({c, c, c}); }
  void matrix(const LXMatrix3& m) {
    // Profiles store matrices with a precision of 1/65536.
    if (LXMatrix3IsNearIdentity(m, 1e-4)) return;
    LXColorMatrix::Rows rows{};
    for (int i = 0; i < 9; i++) rows[i / 3][i % 3] = std::fabs(m[i]) < 1e-9 ? 0 : m[i];
    steps_.push_back({.matrix = make<LXColorMatrix>(rows)});
  }
  void transform(Ref<LXColorNxMTransform> t) { steps_.push_back({.transform = std::move(t)}); }

  // Converts to linear values, relative to white, or in cd/m² if they are tone mapped. For tone mapping, HLG is limited
  // to the signal 1: above, it grows so fast that white with a slight tint would become a strong colour in SDR.
  void decode(const Definition& from, float unit, bool toneMap) {
    const float peak = static_cast<float>(kLXPQPeak) / unit, scale = options_.hlgOpticalScale;
    switch (from.transfer) {
      case LXTransfer::Curve: return curves(from.decode);
      case LXTransfer::PQ: return curve(make<LXColorTRC>(LXColorTRCFunction{.type = kLXColorTRCPQ, .f = peak}));
      case LXTransfer::HLG:
        curve(make<LXColorTRC>(LXColorTRCFunction{.type = kLXColorTRCHLGInverse,
                                                  .d = (scale == 0 ? 1 : scale * options_.referenceWhite / unit) / 12,
                                                  .e = toneMap ? 1.0f : 0}));
        if (scale == 0) transform(lxLuminancePower(from.luminance, kLXHLGSystemGamma - 1, kLXHLGPeak / unit));
    }
  }

  void encode(const Definition& to) {
    const float white = options_.referenceWhite, scale = options_.hlgOpticalScale;
    switch (to.transfer) {
      case LXTransfer::Curve:
        curves({lxCurveBeforeInverse(*to.decode[0]), lxCurveBeforeInverse(*to.decode[1]),
                lxCurveBeforeInverse(*to.decode[2])});
        if (to.hasOneCurve()) return curve(lxInverseCurve(*to.decode[0]));
        return curves({lxInverseCurve(*to.decode[0]), lxInverseCurve(*to.decode[1]), lxInverseCurve(*to.decode[2])});
      case LXTransfer::PQ:
        return curve(make<LXColorTRC>(
            LXColorTRCFunction{.type = kLXColorTRCPQInverse, .f = white / static_cast<float>(kLXPQPeak)},
            kLXColorFunctionClampsOutput));
      case LXTransfer::HLG:
        if (scale == 0)
          transform(lxLuminancePower(to.luminance, 1 / kLXHLGSystemGamma - 1,
                                     std::pow(white / kLXHLGPeak, 1 / kLXHLGSystemGamma)));
        return curve(make<LXColorTRC>(LXColorTRCFunction{.type = kLXColorTRCHLG, .e = scale == 0 ? 1 : 1 / scale},
                                      kLXColorFunctionClampsOutput));
    }
  }

 private:
  const LXColorConversionOptions& options_;
  LXColorConversionSteps& steps_;
};

// Adds the steps of a profile's tables. False if that isn't possible.
bool addTables(const Definition& d, bool intoSpace, LXColorConversionSteps& steps) {
  const auto& made = d.tables[intoSpace];
  std::call_once(d.tablesOnce[intoSpace],
                 [&] { d.tables[intoSpace] = lxStepsFromTables(lxOpenProfile(*d.profile), intoSpace); });
  steps.insert(steps.end(), made.begin(), made.end());
  return !made.empty();
}

// The peak for tone mapping, in cd/m². If the brightest value is white, this is the reference white, so that
// nothing is compressed.
double peakOf(const LXColorConversionOptions& options) {
  const double white = options.referenceWhite, usual = kLXHLGPeak / kLXFilmWhite;
  if (!(options.brightest > 0 && options.brightest < usual)) return kLXHLGPeak;
  const double share = std::log(std::max<double>(options.brightest, 1)) / std::log(usual);
  return white * std::pow(kLXHLGPeak / white, share);
}

// The matrix between the linear values of two spaces. False if the primaries aren't valid.
bool matrixBetween(const Definition& from, const Definition& to, LXMatrix3& matrix) {
  matrix = LXMatrix3Identity;
  if (from.toXYZ == to.toXYZ) return true;
  if (!LXMatrix3Invert(to.toXYZ, matrix)) return false;
  matrix = LXMatrix3Multiply(matrix, from.toXYZ);
  return true;
}

}  // namespace

bool lxMakeSteps(const Definition& from, const Definition& to, const LXColorConversionOptions& options,
                 LXColorConversionSteps& steps) {
  steps.clear();
  if (!from.isReadable() || !to.isWritable()) return false;
  if (&from == &to) return true;
  Builder build(options, steps);
  const Definition &near = from.hasTables[false] ? lxConnectionSpace() : from,
                   &far = to.hasTables[true] ? lxConnectionSpace() : to;
  // With equal curves and primaries, nothing needs to be converted.
  if (&near == &from && &far == &to && near.transfer == LXTransfer::Curve && far.transfer == LXTransfer::Curve &&
      near.decode == far.decode && (near.isGray() || (near.toXYZ == far.toXYZ && !far.isGray()))) {
    if (near.isGray() && !far.isGray()) build.matrix(kFirstChannelToAll);
    return true;
  }
  if (&near != &from && !addTables(from, false, steps)) return false;

  const float white = options.referenceWhite;
  const bool toneMap = near.transfer != LXTransfer::Curve && far.transfer == LXTransfer::Curve && !far.extended;
  const bool inNits = toneMap && !(options.targetHeadroom > 1);
  build.decode(near, inNits ? 1 : white, toneMap);
  // Tone mapping is done in BT.2020, so that an image looks the same whichever space it comes from.
  const Definition& light =
      toneMap && !near.isGray() ? LXColorSpaceCreateWithName(kLXColorSpaceLinearITUR_2020)->definition() : near;
  LXMatrix3 matrix;
  if (!matrixBetween(near, light, matrix)) return false;
  // Negative components, which chroma subsampling causes next to black, are set to 0. Otherwise they would become
  // bright in other spaces.
  if (matrix != LXMatrix3Identity) build.curve(make<LXColorTRC>(LXColorTRCFunction{kLXColorTRCType1, 1, 1}));
  build.matrix(matrix);
  if (toneMap) {
    const double peak = peakOf(options);
    build.transform(inNits ? lxPQToneMapping(white, peak) : lxLuminanceGain(white, options.targetHeadroom, peak));
  }

  const double scale = inNits ? 1 / static_cast<double>(white) : 1;
  if (near.isGray())
    matrix = kFirstChannelToAll;
  else if (far.isGray())
    matrix = {light.toXYZ[3], light.toXYZ[4], light.toXYZ[5], 0, 0, 0, 0, 0, 0};
  else if (!matrixBetween(light, far, matrix))
    return false;
  for (double& v : matrix) v *= scale;
  build.matrix(matrix);

  build.encode(far);
  return &far == &to || addTables(to, true, steps);
}

void lxEvaluateSteps(const LXColorConversionSteps& steps, LXTriple& v) {
  for (auto& step : steps) {
    if (step.matrix) {
      const auto& rows = step.matrix->rows();
      LXTriple out;
      for (int i = 0; i < 3; i++) out[i] = rows[i][0] * v[0] + rows[i][1] * v[1] + rows[i][2] * v[2] + rows[i][3];
      const bool oneOutput = rows[1] == std::array<double, 4>{} && rows[2] == rows[1];
      v = oneOutput ? LXTriple{out[0], out[0], out[0]} : out;
    } else if (step.transform) {
      lxEvaluateTransform(step.transform->function(), v);
    } else {
      for (int i = 0; i < 3; i++) v[i] = lxEvaluateCurve(step.curves[i]->function(), v[i]);
    }
  }
}
