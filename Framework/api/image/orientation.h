// The eight orientations of image files.
#pragma once
#include "Lattix/Geometry.h"

// Returns the transform that turns an image upright and puts its corner at the origin. The identity for an infinite
// extent, and for numbers other than 1 to 8.
LXAffineTransform orientationTransform(int orientation, const LXRect& extent);
