// Brown irises, which may be as red as pupils in a flash.
#pragma once
#include "redeye/pairs/red-disc.h"

namespace VL::RedEye::Pairs {

// Whether a red disc is an iris: a healthy pupil is black, with the iris on all sides of it, or on nearly all between
// the lids. A red pupil may be darker in its middle, but is still red there. The plane is the eye's excess of red.
bool isAroundBlackPupil(const Bitmap& eye, const Bitmap& plane, const RedDisc&);

// The pupil, where a red region is one and the iris around it, and otherwise the region.
Points withoutIris(const Bitmap& eye, const Points& region);

}  // namespace VL::RedEye::Pairs
