/*
 * Converts colours between spaces in two ways. Where both spaces come down to one gamma and a 3x3
 * matrix, match_color decodes, multiplies and encodes by itself; otherwise it asks the platform.
 * createConverterArray instead collects the platform's steps for the caller to run. Each matrix
 * here leads to linear sRGB, which is what lets the matrices of two spaces be joined.
 */
#include "color/color-conversion.h"

#include <algorithm>
#include <cmath>

#include "Lattix/Color.h"
#include "Lattix/Color/ColorSpaceDefinition.h"
#include "color/color-space.h"
#include "core/log.h"

namespace VL {
namespace {

Ref<LXColorSpace> ref(const LXColorSpace* space) { return const_cast<LXColorSpace*>(space); }
bool is(const Ref<LXColorSpace>& space, const char* name) { return space == LXColorSpaceCreateWithName(name); }

const LXMatrix3& srgb_to_xyz() { return LXColorSpaceCreateWithName(kLXColorSpaceSRGB)->definition().toXYZ; }

// The luminance of each linear sRGB primary, as a matrix with one column.
CMatrix luminance() {
  // The matrix is stored row by row, so the row that yields Y is at 3 to 5.
  const LXMatrix3& m = srgb_to_xyz();
  return {3, 1, {m[3], m[4], m[5]}};
}

// Goes through XYZ. The transposition is needed because LXMatrix3 works on column vectors and
// CMatrix on row vectors.
CMatrix to_linear_srgb(const LXMatrix3& toXYZ) {
  LXMatrix3 fromXYZ = LXMatrix3Identity;
  LXMatrix3Invert(srgb_to_xyz(), fromXYZ);
  return CMatrix(3, 3, LXMatrix3Multiply(fromXYZ, toXYZ).data()).transpose();
}

// For images, the sRGB curve is extended to negative values by symmetry.
double decoded(double x, double gamma) {
  // The constants are 1 / 12.92, 1 / 1.055 and 0.055 / 1.055. For example, 0.5 becomes about 0.214
  // and -0.5 about -0.214.
  if (gamma == kCurveSRGB) {
    const double v = std::fabs(x);
    return std::copysign(v < 0.04045 ? v * 0.077399380804954 : std::pow(v * 0.947867298578199 + 0.052132701421801, 2.4),
                         x);
  }
  // A gamma of 0 counts as linear. Negative values are cut to 0, since a fractional power of them
  // is NaN.
  return gamma == 0 || gamma == kCurveLinear ? x : x < 0 ? 0 : std::pow(x, gamma);
}
// The inverse of decoded(), with the same special gammas. Gamma 0 must be caught before the
// division 1 / gamma.
double encoded(double x, double gamma) {
  if (gamma == kCurveSRGB) {
    const double v = std::fabs(x);
    return std::copysign(v < 0.0031308 ? 12.92 * v : 1.055 * std::pow(v, 0.4166667) - 0.055, x);
  }
  return gamma == 0 || gamma == kCurveLinear ? x : x < 0 ? 0 : std::pow(x, 1 / gamma);
}

}  // namespace

// Writes both results together through found(), so they keep their old values when the answer is
// false.
bool get_colorspace_gamma_and_matrix(const LXColorSpace* s, double& gamma, CMatrix& matrix) {
  const Ref<LXColorSpace> space = ref(s);
  const auto found = [&](double g, const CMatrix& m) {
    gamma = g;
    matrix = m;
    return true;
  };
  switch (LXColorSpaceGetType(space)) {
    case LXColorSpaceType::DeviceGray: return found(kCurveSRGB, luminance());
    // Device spaces have no primaries of their own and are taken as sRGB.
    case LXColorSpaceType::DeviceRGB: return found(kCurveSRGB, CMatrix::identityMatrix(3));
    case LXColorSpaceType::CalibratedGray: return found(LXColorSpaceGetCalibratedGrayData(space)->gamma, luminance());
    case LXColorSpaceType::CalibratedRGB: {
      const auto& g = LXColorSpaceGetCalibratedRGBData(space)->gamma;
      // There is room for one gamma only, so a space whose channels differ isn't simple.
      return g[0] == g[1] && g[1] == g[2] && found(g[1], to_linear_srgb(space->definition().toXYZ));
    }
    // Profiles are compared with a few named spaces; any other one counts as not simple, whatever
    // its curve.
    case LXColorSpaceType::ICC:
      if (is(space, kLXColorSpaceLinearSRGB) || is(space, kLXColorSpaceExtendedLinearSRGB))
        return found(kCurveLinear, CMatrix::identityMatrix(3));
      if (is(space, kLXColorSpaceSRGB) || is(space, kLXColorSpaceExtendedSRGB))
        return found(kCurveSRGB, CMatrix::identityMatrix(3));
      return is(space, kLXColorSpaceGenericGrayGamma2_2) && found(kCurveSRGB, luminance());
    default: return false;
  }
}

ConverterArray createConverterArray(const LXColorSpace* from, const LXColorSpace* to, float hlgScale, float headroom,
                                    float brightest) {
  const LXColorConversionOptions options{.hlgOpticalScale = hlgScale,
                                         .referenceWhite = hlgScale != 0 ? 100.0f : kLXFilmWhite,
                                         .targetHeadroom = std::max(headroom, 1.0f),
                                         .brightest = brightest};
  ConverterArray steps;
  const LXColorConversionCallbacks callbacks{
      .curve = [&](const auto& c) { return steps.push_back({.curves = c}), true; },
      .matrix = [&](const auto& m) { return steps.push_back({.matrix = m}), true; },
      .transform = [&](const auto& t) { return steps.push_back({.transform = t}), true; },
  };
  // The destination comes first here. If the platform fails midway, the steps collected so far are
  // dropped, so that no caller gets half a conversion.
  if (LXColorConversionInfoIterateColorSpaceFunctionsWithCallbacks(ref(to), ref(from), callbacks, options))
    return steps;
  vl_logger_render().log(BWLog::Error, "Failed to create a Tintwell converter: from %{public}s to %{public}s",
                         description_cs(from, false), description_cs(to, false));
  return {};
}

void match_color(float rgb[3], const LXColorSpace* from, const LXColorSpace* to) {
  // Equal or missing spaces leave the colour as it is, without a log message.
  if (from == to || !from || !to) return;
  double g0, g1;
  CMatrix m0, m1;
  if (get_colorspace_gamma_and_matrix(from, g0, m0) && get_colorspace_gamma_and_matrix(to, g1, m1) &&
      m0.columnCount() == 3 && m1.columnCount() == 3) {
    // Read from left to right, as colours are rows: first to linear sRGB, then from there to the
    // target. Gray spaces were ruled out above, since a matrix with one column has no inverse.
    const CMatrix change = m0 * m1.inverse();
    const bool sameGamut = change.isNearIdentity(0.001);
    // Returning here spares the colour the rounding of a needless trip through the curves.
    if (sameGamut && g0 == g1) return;
    CMatrix color(1, 3, {decoded(rgb[0], g0), decoded(rgb[1], g0), decoded(rgb[2], g0)});
    if (!sameGamut) color = color * change;
    for (uint32_t i = 0; i < 3; i++) rgb[i] = static_cast<float>(encoded(color(0, i), g1));
    return;
  }
  // The fourth number is an opaque alpha. Sources with more than three components are refused, as
  // only three are given.
  const double in[4] = {rgb[0], rgb[1], rgb[2], 1};
  double out[4];
  if (LXColorSpaceGetNumberOfComponents(ref(from)) > 3 ||
      !LXColorTransformConvertColorComponents(LXColorTransformCreate(ref(to)), ref(from), in, out))
    return vl_logger_render().log(BWLog::Error, "Matching a color failed: from %{public}s to %{public}s",
                                  description_cs(from, false), description_cs(to, false));
  // A gray target yields a single value, which is repeated in all three channels.
  const bool gray = LXColorSpaceGetModel(ref(to)) == kLXColorSpaceModelMonochrome;
  for (int i = 0; i < 3; i++) rgb[i] = static_cast<float>(out[gray ? 0 : i]);
}

}  // namespace VL
