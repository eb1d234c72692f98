// Makes ICC profiles from primaries and a transfer function, for pictures that are tagged with these rather than
// with a colour space.
#pragma once
#include <string>

#include "Basework/Data.h"
#include "Lattix/Color/Matrix3.h"

struct TintwellDescription {
  LXPrimaries primaries;
  double gamma = 1;        // exponent of the transfer function, from signal to light
  bool sRGBCurve = false;  // use sRGB's transfer function instead
  std::string name;        // the description in the profile
};

// Equal descriptions always give the same bytes. Returns nil if the primaries or the gamma make no sense.
Ref<BWData> TintwellMakeProfile(const TintwellDescription&);
