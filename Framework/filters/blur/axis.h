// Blurs work along the rows first, then along the columns.
#pragma once
#include "Lattix/Geometry.h"

enum class Axis { X, Y };

// So much along the axis, and so much across it, as x and y.
inline LXPoint asXY(Axis axis, double along, double across = 0) {
  return axis == Axis::X ? LXPoint{along, across} : LXPoint{across, along};
}
