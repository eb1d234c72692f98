// The way from one colour space to another: a plain curve and matrix where the space is so simple, steps of the
// graphics layer otherwise.
#pragma once
#include <vector>

#include "Lattix/ColorConversion.h"
#include "color/matrix.h"

namespace VL {

// How a space's values become light: the sRGB curve, none, or a power.
inline constexpr double kCurveSRGB = -1;
inline constexpr double kCurveLinear = 1;

// The curve of a simple space, and the matrix from its light to linear sRGB, by which a pixel is multiplied as a row.
// The matrix of a gray space has one column: the weights of linear sRGB in it. False when the space is not simple.
bool get_colorspace_gamma_and_matrix(const LXColorSpace*, double& gamma, CMatrix& matrix);

// Curves, matrices and transforms, in order. Empty when there is nothing to do, or no way, which is logged.
using ConverterArray = LXColorConversionSteps;
// hlgScale: 0, or what HLG scene light is multiplied with. headroom: that to which brighter light is brought, from 1
// on; 0 when none is asked for.
ConverterArray createConverterArray(const LXColorSpace* from, const LXColorSpace* to, float hlgScale, float headroom,
                                    float brightest = 0);

// Converts one colour that is not premultiplied. A conversion that can't be done is logged and changes nothing.
void match_color(float rgb[3], const LXColorSpace* from, const LXColorSpace* to);

}  // namespace VL
