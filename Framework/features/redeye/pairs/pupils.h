// What tells red pupils from the rest of an eye, and whether a repair changes them and nothing else. The pictures of
// eyes are R, G, B, A bytes in sRGB, in which the eyes are `kDistanceOfEyes` pixels apart.
#pragma once
#include "Velorin/VLImage.h"
#include "redeye/pairs/red-disc.h"

namespace VL::RedEye::Pairs {

inline constexpr int kDistanceOfEyes = 80;
inline constexpr int kViewSize = 53;  // two thirds of that
inline constexpr LXPoint kMiddle{(kViewSize - 1) / 2.0, (kViewSize - 1) / 2.0};

// What is seen of an eye in that size: the square around its middle, which is given in the image.
Ref<VLImage> closeUpOf(const Ref<VLImage>&, LXPoint eye, double scale);
// Whether a pixel of a close-up lies in a rectangle there, whose rows count from the bottom.
inline bool liesIn(const LXRect& rect, LXPoint p) {
  return LXRectContainsPoint(rect, {p.x + 0.5, kViewSize - p.y - 0.5});
}
// Gives what lies beyond the photo the usual colour of the rest. A pupil at its edge would else go on as a red band.
void coverBeyond(const LXRect& photo, Bitmap& eye);

// What differs between two pictures of an eye, and isn't red any more. False when hardly anything does.
struct Change {
  std::vector<LXPoint> pixels;
  LXPoint center;
  double radius = 0;  // of a disc of as many pixels
  Points left;        // what is nearly as red as it was, anywhere

  explicit operator bool() const { return radius > 0; }
};
Change changeBetween(const Bitmap& before, const Bitmap& after);

// Without what was no redder than what lies around it, such as skin.
Points redPartOf(const Change&, const Bitmap& eye);

// The pupil with what else an engine takes for a part of it, if that is as red and makes it rounder: a catch-light may
// part them.
Points withRedOf(const Change&, const Points& pupil, const Bitmap& eye);

// Whether hardly anything right beside a pupil is nearly as red. Otherwise it may be a part of one, or hold a part of a
// made-up lid, unless the disc is surely a pupil and no wider.
bool isWholePupil(const Points& pupil, const RedDisc& disc, const Bitmap& eye);

// Whether the change leaves no red in a pupil, or only so little of it that it looks like a rim.
bool covers(const Change&, const Points& pupil, double mostLeft = 0.12);

// Both eyes of a face. One that has no pixels isn't seen.
using Eyes = std::array<const Bitmap*, 2>;

// The reddest disc in each. What a repair changes is looked at as well, and so much surer to be a pupil.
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

// A convex one. The margin runs from the middle of a region's outermost pixels, usually to where a soft edge ends.
Points outlineAround(const Points& region, double margin = 0.9);

// Whether what was changed is a pupil that shines white. Catch-lights are smaller, or no discs.
bool isWhitePupil(const Change&, const Bitmap& eye);

// Whether what was changed is the pupil that somebody has pointed at, from so many pixels away. The redder and rounder
// it is, the farther off it may lie.
bool isMeantRedPupil(const Change&, const Bitmap& eye, double distance);
// By its colour and its edge. One that is lit from the side has a dark part, too.
bool isSurelyRed(const Change&, const Bitmap& eye);
// Green as a part of red, where it is reddest. Skin has more of it than most red pupils.
double greennessOf(const Change&, const Bitmap& eye);
// Large catch-lights fade toward their edges. The iris lies all around a pupil, and on one side of the white of the
// eye.
bool isMeantWhitePupil(const Change&, const Bitmap& eye, double distance);
// How far it is dark around a spot of this radius in the middle of the picture, in its radii.
double reachOfDarkAround(const Bitmap& eye, double radius);

}  // namespace VL::RedEye::Pairs
