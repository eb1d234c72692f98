// Display profiles from a few numbers, for pictures that carry tags in place of a colour space.
#pragma once
#include <string>

#include "Basework/Data.h"
#include "Lattix/Matrix3.h"

struct TintwellDescription {
  LXPrimaries primaries;
  double gamma = 1;        // from signal to light: a plain power, or
  bool sRGBCurve = false;  // the sRGB curve in its place
  std::string name;        // what the profile calls itself
};

// The same description always gives the same bytes. Nil when the numbers describe no colours.
Ref<BWData> TintwellMakeProfile(const TintwellDescription&);
