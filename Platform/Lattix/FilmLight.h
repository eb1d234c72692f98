// The light that the codes of films stand for, in cd/m².
#pragma once

inline constexpr float kLXFilmWhite = 203;  // of what reflects light; what is brighter shines
inline constexpr double kLXPQPeak = 10000;
inline constexpr double kLXHLGPeak = 1000;  // on the display that the curve is made for
