// The eight orientations of image files.
#pragma once
#include "Lattix/Geometry.h"

// Turns a picture upright and puts its corner at the origin. Nothing to do for an infinite extent and for numbers but
// 1 to 8.
LXAffineTransform orientationTransform(int orientation, const LXRect& extent);
