// Decides whether pupils are red, by comparing both eyes of the face. The images of eyes are close-ups, as RGBA bytes
// in sRGB.
#pragma once
#include "redeye/pairs/change.h"
#include "redeye/pairs/red-disc.h"

namespace VL::RedEye::Pairs {

// Returns the reddest disc at a position where the eye may have its pupil; none for an eye without pixels.
RedDisc pupilOf(const Bitmap& eye);

// Which of a face's eyes are red: both, or one beside a plainly black pupil. Neither where that is in doubt. `across`
// is the unit vector from one eye to the other. If the user points at an eye, one may be less red than otherwise,
// because the other may be black from an earlier repair.
std::array<bool, 2> redPupilsOf(const std::array<RedDisc, 2>&, LXPoint across, bool isPointedAt = false);
// Whether a single eye is red, without comparing it to the other one.
bool isRedPupil(const RedDisc&, LXPoint across);

// Whether a repair leaves hardly any red in a pupil, and changes hardly anything beside it.
bool covers(const Change&, const RedDisc&);

}  // namespace VL::RedEye::Pairs
