#pragma once
#include <cmath>

// A number as archives keep it: rounded to a float, unless it is so large that floats leave out whole numbers.
inline double singlePrecision(double v) { return std::fabs(v) > 0x1p24 ? v : static_cast<float>(v); }
