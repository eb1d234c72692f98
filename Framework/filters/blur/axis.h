// Blurs work along the rows first, then along the columns.
#pragma once
#include "Lattix/Geometry.h"

enum class Axis { X, Y };

// Converts distances along the axis and across it to x and y.
inline LXPoint asXY(Axis axis, double along, double across = 0) {
  return axis == Axis::X ? LXPoint{along, across} : LXPoint{across, along};
}
