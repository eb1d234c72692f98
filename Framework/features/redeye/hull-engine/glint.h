// The catch-light of a repaired pupil.
#pragma once
#include "redeye/bitmap/bitmap.h"
#include "redeye/hull-engine/face-geometry.h"

namespace VL::RedEye::HullEngine {

// Radius of the glint that is drawn if the pupil has no clear one of its own.
inline double artificialGlintRadius(double iod) { return std::max(0.009 * iod, 1.3); }

// `glint` is a map of all that shines on the pupil. cleanGlint() leaves a single spot of it: the catch-light, if it is
// bright and compact; else a small disc in its place, if the pupil is in the middle of the eye; else nothing. `origin`
// is the position of the map and the pupil's mask in the image.
void cleanGlint(Bitmap& glint, const Bitmap& mask, LXPoint origin, const Eye&, double iod);

}  // namespace VL::RedEye::HullEngine
