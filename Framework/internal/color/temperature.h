// White points by colour temperature in kelvin and tint. Tint counts along the line of equal temperature, in units of
// 1/3000 of the 1960 (u, v) scale; positive tints lie above the Planckian locus.
#pragma once
#include "Basework/Export.h"
#include "Lattix/Matrix3.h"

BW_EXPORT void VL_TempTint_to_xy(double* x, double* y, double temperature, double tint);
BW_EXPORT void VL_xy_to_TempTint(double* temperature, double* tint, double x, double y);
// Of a neutral in linear generic RGB; both are NaN for black.
BW_EXPORT void VL_GenericRGBLinear_to_TempTint(float r, float g, float b, double* temperature, double* tint);

namespace VL {

struct TempTint {
  double temperature, tint;
};
// The table of lines of equal temperature was printed with one wrong digit, at 3077 K. The functions above have it
// corrected; adjustments that photos have stored were made with the printed one.
enum class Isotherms { Corrected, AsPrinted };
LXChromaticity tempTint_to_xy(TempTint, Isotherms);
TempTint xy_to_tempTint(LXChromaticity, Isotherms);

// The white balance in linear generic RGB that makes the colour of that white neutral. Identity when there is none.
LXMatrix3 tempTint_to_matrix(double temperature, double tint);

}  // namespace VL
