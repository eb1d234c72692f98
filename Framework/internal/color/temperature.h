// White points by colour temperature in kelvin and tint, as VLTemperature.h describes them.
#pragma once
#include "Lattix/Matrix3.h"

namespace VL {

struct TempTint {
  double temperature, tint;
};
// The table of lines of equal temperature was printed with one wrong digit, at 3077 K. The public functions have it
// corrected; adjustments that photos have stored were made with the printed one.
enum class Isotherms { Corrected, AsPrinted };
LXChromaticity tempTint_to_xy(TempTint, Isotherms);
TempTint xy_to_tempTint(LXChromaticity, Isotherms);
TempTint genericRGB_to_tempTint(const LXTriple& neutral);  // linear; both are NaN for black

// The white balance in linear generic RGB that makes the colour of that white neutral. Identity when there is none.
LXMatrix3 tempTint_to_matrix(double temperature, double tint);

}  // namespace VL
