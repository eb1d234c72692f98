/*
 * Each case mirrors or turns, then moves the result back to positive coordinates.
 */
#include "Velorin/image/orientation.h"

LXAffineTransform orientationTransform(int orientation, const LXRect& extent) {
  const double w = extent.width, h = extent.height;
  if (LXRectIsInfinite(extent)) return {};
  switch (orientation) {
    case 2: return {-1, 0, 0, 1, w, 0};
    case 3: return {-1, 0, 0, -1, w, h};
    case 4: return {1, 0, 0, -1, 0, h};
    // With w = 4 and h = 3, the corner (4, 0) goes to (0, 0).
    case 5: return {0, -1, -1, 0, h, w};
    case 6: return {0, -1, 1, 0, 0, w};
    case 7: return {0, 1, 1, 0, 0, 0};
    case 8: return {0, 1, -1, 0, h, 0};
    default: return {};
  }
}
