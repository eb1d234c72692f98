// Close-ups of eyes: a square around the centre of an eye, scaled so that the two eyes of the face are
// `kDistanceOfEyes` pixels apart.
#pragma once
#include "Velorin/VLImage.h"
#include "redeye/bitmap/bitmap.h"

namespace VL::RedEye::Pairs {

inline constexpr int kDistanceOfEyes = 80;
inline constexpr int kViewSize = 53;  // side of a close-up: two thirds of the distance between the eyes
inline constexpr LXPoint kMiddle{(kViewSize - 1) / 2.0, (kViewSize - 1) / 2.0};

// `eye` is the eye's centre in the image.
Ref<VLImage> closeUpOf(const Ref<VLImage>&, LXPoint eye, double scale);
// Whether a pixel of a close-up lies in a rectangle there, whose rows count from the bottom.
inline bool liesIn(const LXRect& rect, LXPoint p) {
  return LXRectContainsPoint(rect, {p.x + 0.5, kViewSize - p.y - 0.5});
}
// Fills the pixels beyond the photo with the median colour of the others. Otherwise a pupil at the photo's edge would
// continue as a red band.
void coverBeyond(const LXRect& photo, Bitmap& eye);

}  // namespace VL::RedEye::Pairs
