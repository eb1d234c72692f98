#pragma once

// Radii and lengths beyond this count as this, which keeps extents and the number of passes in bounds.
inline constexpr int kMostBlurReach = 32768;
