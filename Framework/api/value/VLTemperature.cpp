/*
 * Converts white points between temperature with tint and xy chromaticity, or from RGB, and writes
 * the results through pointers.
 */
#include "Velorin/VLTemperature.h"

#include "color/temperature.h"

static void give(VL::TempTint white, double* temperature, double* tint) {
  *temperature = white.temperature;
  *tint = white.tint;
}

void VL_TempTint_to_xy(double* x, double* y, double temperature, double tint) {
  const LXChromaticity white = VL::tempTint_to_xy({temperature, tint}, VL::Isotherms::Corrected);
  *x = white.x;
  *y = white.y;
}

// Uses the same Corrected isotherms as the opposite direction above; both must change together for
// round trips to agree.
void VL_xy_to_TempTint(double* temperature, double* tint, double x, double y) {
  give(VL::xy_to_tempTint({x, y}, VL::Isotherms::Corrected), temperature, tint);
}

void VL_GenericRGBLinear_to_TempTint(float r, float g, float b, double* temperature, double* tint) {
  give(VL::genericRGB_to_tempTint({r, g, b}), temperature, tint);
}
