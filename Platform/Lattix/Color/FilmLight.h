// Reference luminances of HDR video, in cd/m².
#pragma once

inline constexpr float kLXFilmWhite = 203;  // diffuse white; only highlights and lights are brighter
inline constexpr double kLXPQPeak = 10000;
inline constexpr double kLXHLGPeak = 1000;  // peak of the display for which HLG is defined
