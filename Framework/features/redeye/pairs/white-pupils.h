// Pupils that shine white. In healthy eyes the catch-lights of studio lamps may be as wide, as bright and as round.
#pragma once
#include "redeye/pairs/pupils.h"

namespace VL::RedEye::Pairs {

// Whether what was changed is a white disc, as wide as a pupil. Most catch-lights are smaller, or no discs.
bool isWhiteDisc(const Change&, const Bitmap& eye);

// Whether there is one in the middle of the iris, in each eye that is seen. A lamp's catch-light hardly ever lies
// there. The way from the left eye to the right one has a length of 1.
bool mayBeWhitePupils(const Eyes&, const std::array<Change, 2>&, LXPoint across);
// Whether they surely are pupils: the flash that makes them shine has its own catch-light in them, a bright point. A
// lamp's has none, or fades toward its edge.
bool areWhitePupils(const Eyes&, const std::array<Change, 2>&, LXPoint across);

}  // namespace VL::RedEye::Pairs
