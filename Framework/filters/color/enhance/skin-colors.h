// The colours that skin should have, as the I and Q of YIQ: those on a line from an indoor to an outdoor colour.
#pragma once
#include "filters/geometry/warp-geometry.h"

inline constexpr LXPoint faceBalanceIndoorIQ{0.07451, 0.02745}, faceBalanceOutdoorIQ{0.1333, 0.007843};

// Returns the colour of skin in a light whose warmth is from 0, indoors, to 1, outdoors.
inline LXPoint skinOfWarmth(double warmth) {
  return faceBalanceIndoorIQ * (1 - warmth) + faceBalanceOutdoorIQ * warmth;
}
