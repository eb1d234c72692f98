// What tells red pupils from the rest of an eye, by both eyes of the face. The pictures of eyes are close-ups, as R, G,
// B, A bytes in sRGB.
#pragma once
#include "redeye/pairs/change.h"
#include "redeye/pairs/red-disc.h"

namespace VL::RedEye::Pairs {

// Both eyes of a face. One that has no pixels isn't seen.
using Eyes = std::array<const Bitmap*, 2>;

// The reddest disc in what was changed.
RedDisc redDiscOf(const Change&, const Bitmap& eye);
// The reddest disc in each eye. What a repair changes is looked at as well, and so much surer to be a pupil.
std::array<RedDisc, 2> redDiscsOf(const Eyes&, const std::array<Change, 2>&,
                                  const std::array<double, 2>& confirmations);

// Which of a face's eyes are red. Where that isn't sure of both, nor of one alone, none is. The way from one eye to the
// other has a length of 1.
std::array<bool, 2> redPupilsOf(const Eyes&, const std::array<RedDisc, 2>&, LXPoint across);

// The same of the eye that somebody has pointed at. The other one may have been repaired before. The second is enough
// where a repair was found there, too.
bool isRedPupil(const RedDisc&, const RedDisc& other, LXPoint across);
bool mayBeRedPupil(const RedDisc&, LXPoint across);
// Far less is enough where the other one is red, was repaired before, or would be if somebody pointed at it: no face
// shall keep one red eye.
bool isOneOfTwoRedPupils(const RedDisc&, const Bitmap& eye, const RedDisc& other, bool isOtherFound, LXPoint across);
// Whether the pupil that somebody has pointed at, from so many pixels away, shines red, however pale or orange that is:
// a healthy one is black. What the other eye looks like doesn't matter.
bool isLitPupil(const RedDisc&, const Bitmap& eye, double distance);

// Whether hardly anything right beside a pupil is nearly as red. Otherwise it may be a part of one, or hold a part of a
// made-up lid, unless the disc is surely a pupil and no wider.
bool isWholePupil(const Points& pupil, const RedDisc& disc, const Bitmap& eye);

}  // namespace VL::RedEye::Pairs
