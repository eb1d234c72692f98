// What tells red pupils from the rest of an eye, by both eyes of the face. The images of eyes are close-ups, as R, G,
// B, A bytes in sRGB.
#pragma once
#include "redeye/pairs/change.h"
#include "redeye/pairs/red-disc.h"

namespace VL::RedEye::Pairs {

// The reddest disc where an eye may have its pupil. An eye without pixels isn't seen, and has none.
RedDisc pupilOf(const Bitmap& eye);

// Which of a face's eyes are red: both, or one beside a plainly black pupil. Neither where that is in doubt. `across`
// is the unit vector from one eye to the other.
std::array<bool, 2> redPupilsOf(const std::array<RedDisc, 2>&, LXPoint across);
// The same of an eye by itself.
bool isRedPupil(const RedDisc&, LXPoint across);

// Whether a repair leaves hardly any red in a pupil, and changes hardly anything beside it.
bool covers(const Change&, const RedDisc&);

}  // namespace VL::RedEye::Pairs
