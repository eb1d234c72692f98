// Converts between colour spaces: by a plain curve and matrix for simple spaces, otherwise by steps from the platform's
// colour management.
#pragma once
#include <vector>

#include "Lattix/Color/ColorConversion.h"
#include "color/matrix.h"

namespace VL {

// Special values of a gamma: the sRGB curve, and linear.
inline constexpr double kCurveSRGB = -1;
inline constexpr double kCurveLinear = 1;

// Gets a simple space's gamma and the matrix from its linear values to linear sRGB; pixels are row vectors. The matrix
// of a gray space has one column, with the weights of linear sRGB. False if the space isn't simple.
bool get_colorspace_gamma_and_matrix(const LXColorSpace*, double& gamma, CMatrix& matrix);

// The steps of a conversion in order: curves, matrices and transforms. Empty if nothing is to be done, and also, with a
// log message, if the conversion isn't possible.
using ConverterArray = LXColorConversionSteps;
// hlgScale: 0, or a factor for HLG scene light. headroom: values above it are tone mapped; at least 1, or 0 for
// no tone mapping.
ConverterArray createConverterArray(const LXColorSpace* from, const LXColorSpace* to, float hlgScale, float headroom,
                                    float brightest = 0);

// Converts one unpremultiplied colour. If that isn't possible, it logs an error and changes nothing.
void match_color(float rgb[3], const LXColorSpace* from, const LXColorSpace* to);

}  // namespace VL
