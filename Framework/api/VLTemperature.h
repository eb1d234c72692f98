// White points by colour temperature in kelvin and tint. Tint counts along the line of equal temperature, in units of
// 1/3000 of the 1960 (u, v) scale; positive tints lie above the Planckian locus.
#pragma once

// Convert a temperature and a tint to a chromaticity, and back.
void VL_TempTint_to_xy(double* x, double* y, double temperature, double tint);
void VL_xy_to_TempTint(double* temperature, double* tint, double x, double y);
// Converts a neutral colour in linear generic RGB; both results are NaN for black.
void VL_GenericRGBLinear_to_TempTint(float r, float g, float b, double* temperature, double* tint);
