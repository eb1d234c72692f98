/*
 * Rebuilds the lookup tables of a profile as conversion steps: curves, matrices and grids.
 * tablesOf picks the tag, and Builder translates its stages in their order. The tables work with
 * encoded XYZ or L*a*b*, so toCodes adds steps before them on the way into the space, and
 * fromCodes adds steps after them on the way out. On the connection side the values are XYZ
 * divided by the D50 white. The steps hold copies of all data, so the profile may be closed
 * afterwards.
 */
#include "Lattix/Color/ProfileTables.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "Lattix/Color/Matrix3.h"

namespace {

struct FreePipeline {
  void operator()(cmsPipeline* p) const { cmsPipelineFree(p); }
};

struct Tables {
  const cmsPipeline* pipeline = nullptr;  // owned by the profile
  bool lab = false;                       // the connection space is L*a*b*, else XYZ
  bool legacy = false;                    // with the L*a*b* encoding of ICC version 2
};

// The tables for the relative colorimetric intent, or else the perceptual ones, which every profile has.
Tables tablesOf(const LXOpenProfile& p, bool intoSpace) {
  if (!p) return {};
  // The first tag that exists decides. If its tables can't be used, the perceptual ones are not
  // tried.
  for (const auto signature :
       intoSpace ? std::array{cmsSigBToA1Tag, cmsSigBToA0Tag} : std::array{cmsSigAToB1Tag, cmsSigAToB0Tag}) {
    if (!cmsIsTag(p.get(), signature)) continue;
    uint8_t type[4] = {};
    // Only the four bytes of the type are read. The 16-bit type mft2 keeps the old L*a*b* encoding
    // even in profiles of version 4.
    cmsReadRawTag(p.get(), signature, type, sizeof type);
    const auto* pipeline = static_cast<const cmsPipeline*>(cmsReadTag(p.get(), signature));
    if (!pipeline || cmsPipelineInputChannels(pipeline) != 3 || cmsPipelineOutputChannels(pipeline) != 3) return {};
    return {pipeline, cmsGetPCS(p.get()) == cmsSigLabData, std::equal(type, type + 4, "mft2")};
  }
  return {};
}

template <class Data>
const Data& dataOf(const cmsStage* stage) {
  return *static_cast<const Data*>(cmsStageData(stage));
}

// Unlike readCurve in Profile.cpp, this accepts formulas without an inverse: each direction has
// its own tables, so these curves are only evaluated forwards.
Ref<LXColorTRC> curveOf(const cmsToneCurve& curve) {
  auto formula = lxFormulaOf(curve);
  return formula ? formula : make<LXColorTRC>(lxSamplesOf(curve));
}

// The start and slope of a curve that is a straight line, as many are. Otherwise no value.
std::optional<std::array<double, 2>> lineOf(const cmsToneCurve& curve) {
  const std::vector<float> samples = lxSamplesOf(curve);
  const double start = samples.front(), slope = samples.back() - start;
  // The tolerance is slightly more than one 16-bit step (1 / 65535 is about 1.5e-5). NaN fails the
  // comparison and so is never a line.
  for (size_t i = 0; i < samples.size(); i++)
    if (!(std::fabs(start + slope * static_cast<double>(i) / static_cast<double>(samples.size() - 1) - samples[i]) <
          2e-5))
      return {};
  return {{start, slope}};
}

Ref<LXColorNxMTransform> gridOf(cmsStage* stage, bool byTetrahedra) {
  const auto& counts = dataOf<_cmsStageCLutData>(stage).Params->nSamples;
  constexpr size_t kMostPoints = 65;
  // The result has equally many points on each axis, so the longest axis decides: 9 × 17 × 33
  // becomes 33 × 33 × 33. At least 2 points are needed to divide by points - 1. The limit of 65
  // keeps the data below 4.4 MB.
  const size_t points = std::clamp<size_t>(std::max({counts[0], counts[1], counts[2]}), 2, kMostPoints);
  // A pipeline that contains just a copy of this stage lets lcms2 evaluate the grid without its
  // neighbours.
  const std::unique_ptr<cmsPipeline, FreePipeline> alone(cmsPipelineAlloc(cmsGetStageContextID(stage), 3, 3));
  if (!alone || !cmsPipelineInsertStage(alone.get(), cmsAT_END, cmsStageDup(stage))) return nullptr;
  std::vector<std::byte> data(points * points * points * 4 * sizeof(float));
  auto* samples = reinterpret_cast<float*>(data.data());
  const auto place = [&](size_t i) { return static_cast<float>(i) / static_cast<float>(points - 1); };
  // Red varies fastest and blue slowest. Each point takes four floats, the last of which is always
  // 1.
  for (size_t b = 0; b < points; b++)
    for (size_t g = 0; g < points; g++)
      for (size_t r = 0; r < points; r++, samples += 4) {
        const float at[] = {place(r), place(g), place(b)};
        cmsPipelineEvalFloat(at, samples, alone.get());
        samples[3] = 1;
      }
  return make<LXColorNxMTransform>(byTetrahedra ? kLXColorNxMTetrahedra : kLXColorNxMGrid, points, std::move(data));
}

LXMatrix3 diagonal(const LXTriple& d) { return {d[0], 0, 0, 0, d[1], 0, 0, 0, d[2]}; }

class Builder {
 public:
  LXColorConversionSteps steps;

  void curve(const LXColorTRCFunction& f) {
    const auto c = make<LXColorTRC>(f);
    steps.push_back({.curves = {c, c, c}});
  }
  void matrix(const LXMatrix3& m, const LXTriple& offset = {}) {
    constexpr double kHalfACode = 0.5 / 65535;
    const bool shifts = std::ranges::any_of(offset, [](double v) { return std::fabs(v) > kHalfACode; });
    // A step that would change nothing at 16 bits is left out. This removes, for example, curve
    // sets that are all the identity, which arrive here as a diagonal of ones.
    if (!shifts && LXMatrix3IsNearIdentity(m, 2 * kHalfACode)) return;
    LXColorMatrix::Rows rows;
    for (size_t i = 0; i < 3; i++) rows[i] = {m[3 * i], m[3 * i + 1], m[3 * i + 2], offset[i]};
    steps.push_back({.matrix = make<LXColorMatrix>(rows)});
  }

  // Adds the steps for one stage of a profile's tables. False if such tables can't have this stage.
  bool stage(cmsStage* s, bool gridsByTetrahedra) {
    switch (cmsStageType(s)) {
      case cmsSigIdentityElemType: return true;
      case cmsSigCurveSetElemType: {
        const auto& curves = dataOf<_cmsStageToneCurvesData>(s).TheCurves;
        // Three straight lines are cheaper as one matrix: the slopes form the diagonal and the
        // starts the offset.
        const auto x = lineOf(*curves[0]), y = lineOf(*curves[1]), z = lineOf(*curves[2]);
        if (x && y && z)
          matrix(diagonal({(*x)[1], (*y)[1], (*z)[1]}), {(*x)[0], (*y)[0], (*z)[0]});
        else
          steps.push_back({.curves = {curveOf(*curves[0]), curveOf(*curves[1]), curveOf(*curves[2])}});
        return true;
      }
      case cmsSigMatrixElemType: {
        const auto& d = dataOf<_cmsStageMatrixData>(s);
        LXMatrix3 m;
        std::copy_n(d.Double, 9, m.begin());
        matrix(m, d.Offset ? LXTriple{d.Offset[0], d.Offset[1], d.Offset[2]} : LXTriple{});
        return true;
      }
      case cmsSigCLutElemType: {
        steps.push_back({.transform = gridOf(s, gridsByTetrahedra)});
        // After a failure the list ends with a step without a transform, so the caller must
        // discard all steps.
        return steps.back().transform != nullptr;
      }
      default: return false;
    }
  }
};

// The ranges of encoded values from 0 to 1.
constexpr double kLargestXYZ = 1 + 32767 / 32768.0, kLegacy = 65535 / 65280.0;

// L*a*b* is computed from XYZ, relative to white, through a curve f:
// f(Y) = (L* + 16) / 116, f(X) = f(Y) + a* / 500, f(Z) = f(Y) - b* / 200.
constexpr double kLineEnd = 24 / 116.0, kLineSlope = 841 / 108.0, kLineStart = 16 / 116.0;

void fromCodes(Builder& build, const Tables& t) {
  constexpr auto& white = LXWhiteD50;
  if (!t.lab) return build.matrix(diagonal({kLargestXYZ / white[0], kLargestXYZ / white[1], kLargestXYZ / white[2]}));
  const double scale = t.legacy ? kLegacy : 1, l = 100 * scale / 116, a = 255 * scale / 500, b = 255 * scale / 200;
  // The rows give f(X), f(Y) and f(Z). For white, L* has code 1 and a* and b* have 128 / 255, so
  // each row adds up to 1. The 128 is an offset in a* and b* themselves and therefore isn't
  // scaled.
  build.matrix({l, a, 0, l, 0, 0, l, 0, -b}, {kLineStart - 128 / 500.0, kLineStart, kLineStart + 128 / 200.0});
  build.curve({.type = kLXColorTRCType4,
               .g = 3,
               .a = 1,
               .c = static_cast<float>(1 / kLineSlope),
               .d = static_cast<float>(kLineEnd),
               .f = static_cast<float>(-kLineStart / kLineSlope)});
}

void toCodes(Builder& build, const Tables& t) {
  constexpr auto& white = LXWhiteD50;
  if (!t.lab) return build.matrix(diagonal({white[0] / kLargestXYZ, white[1] / kLargestXYZ, white[2] / kLargestXYZ}));
  // Reverses fromCodes, so the curve comes before the matrix here. From about 0.00886 it is the
  // cube root, below that the line.
  build.curve({.type = kLXColorTRCType4,
               .g = 1 / 3.0f,
               .a = 1,
               .c = static_cast<float>(kLineSlope),
               .d = static_cast<float>(kLineEnd * kLineEnd * kLineEnd),
               .f = static_cast<float>(kLineStart)});
  const double scale = t.legacy ? kLegacy : 1, l = 116 / (100 * scale), a = 500 / (255 * scale),
               b = 200 / (255 * scale);
  build.matrix({0, l, 0, a, -a, 0, 0, b, -b}, {-16 / (100 * scale), 128 / (255 * scale), 128 / (255 * scale)});
}

}  // namespace

bool lxHasTables(const LXOpenProfile& p, bool intoSpace) {
  const auto* pipeline = tablesOf(p, intoSpace).pipeline;
  if (!pipeline) return false;
  for (auto* s = cmsPipelineGetPtrToFirstStage(pipeline); s; s = cmsStageNext(s)) {
    const auto type = cmsStageType(s);
    if (type != cmsSigIdentityElemType && type != cmsSigCurveSetElemType && type != cmsSigMatrixElemType &&
        type != cmsSigCLutElemType)
      return false;
    // Builder::stage takes three curves, nine matrix values and a grid with three axes for
    // granted. This holds for profiles that pass here.
    if (cmsStageInputChannels(s) != 3 || cmsStageOutputChannels(s) != 3) return false;
  }
  return true;
}

LXColorConversionSteps lxStepsFromTables(const LXOpenProfile& p, bool intoSpace) {
  const Tables t = tablesOf(p, intoSpace);
  if (!t.pipeline) return {};
  Builder build;
  if (intoSpace) toCodes(build, t);
  // In tables indexed by L*a*b*, grays lie along an axis; in others they lie on the diagonal and need tetrahedra.
  const bool byTetrahedra = !intoSpace || !t.lab;
  // One stage that can't be translated discards everything, since a partial conversion would give
  // wrong colours.
  for (auto* s = cmsPipelineGetPtrToFirstStage(t.pipeline); s; s = cmsStageNext(s))
    if (!build.stage(s, byTetrahedra)) return {};
  if (!intoSpace) fromCodes(build, t);
  return std::move(build.steps);
}
