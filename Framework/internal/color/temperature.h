// White points by colour temperature in kelvin and tint, as VLTemperature.h describes them.
#pragma once
#include "Lattix/Color/Matrix3.h"

namespace VL {

struct TempTint {
  double temperature, tint;
};
// The printed table of isotherms has one wrong digit, at 3077 K. The public functions use the corrected table.
// AsPrinted is for adjustments stored with photos, which were made with the wrong one.
enum class Isotherms { Corrected, AsPrinted };
LXChromaticity tempTint_to_xy(TempTint, Isotherms);
TempTint xy_to_tempTint(LXChromaticity, Isotherms);
TempTint genericRGB_to_tempTint(const LXTriple& neutral);  // linear; for black, both results are NaN

// The white balance matrix, in linear generic RGB, that makes this white neutral. The identity if there is none.
LXMatrix3 tempTint_to_matrix(double temperature, double tint);

}  // namespace VL
