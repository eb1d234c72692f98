/*
 * Splits clients' lists of landmark pairs into one vector for each coordinate, and works out from
 * these which faces are there, which pixels a look at their eyes reads, and how far each chin is
 * from the face's centre. Landmark::fromPairs makes the vectors, and the other methods read them
 * lane by lane. Lanes past a vector's end read 0, not -1, so absence and shortness are separate
 * cases.
 */
#include "depth/faces.h"

#include <algorithm>
#include <cmath>

namespace {

// NaN and infinity count as absent too, and the tolerance catches a -1 that was rounded on its
// way: -0.9995 is absent, -0.99 isn't.
bool meansAbsent(double value) { return !std::isfinite(value) || std::abs(value + 1) <= 0.001; }

std::array<float, kMostFaces> differences(const Ref<VLVector>& to, const Ref<VLVector>& from, double scale) {
  std::array<float, kMostFaces> lanes{-1, -1, -1, -1};
  for (size_t i = 0; i < std::min({to->count(), from->count(), lanes.size()}); ++i)
    lanes[i] = static_cast<float>((to->valueAtIndex(i) - from->valueAtIndex(i)) * scale);
  return lanes;
}

}  // namespace

Ref<VLVector> transformNormalizedQuarnToVL(const Ref<VLVector>& pairs, double scale, int start) {
  double lanes[kMostFaces] = {-1, -1, -1, -1};
  // An unpaired last number is ignored: 7 values make 3 faces.
  for (size_t face = 0; face < std::min<size_t>(pairs->count() / 2, kMostFaces); ++face)
    if (const double value = pairs->valueAtIndex(2 * face + start); !meansAbsent(value)) lanes[face] = value * scale;
  return VLVector::vectorWithValues(lanes, kMostFaces);
}

Landmark Landmark::fromPairs(const Ref<VLVector>& pairs, LXSize scale) {
  return {transformNormalizedQuarnToVL(pairs, scale.width, 0), transformNormalizedQuarnToVL(pairs, scale.height, 1)};
}

// The cast turns a negative face into a huge number, which fails the comparison as well.
bool Landmark::isGiven(int face) const {
  return static_cast<size_t>(face) < std::min(x->count(), y->count()) && !isMarkedAbsent(face);
}

LXRect addPoints(const Landmark& landmark, const LXRect& rectangle, LXSize scale) {
  LXRect all = rectangle;
  // The box is centred on the point: (0.5, 0.25) at 100 x 80 pixels gives x from 49.5 to 50.5 and
  // y from 19.5 to 20.5.
  for (int face = 0; face < kMostFaces; ++face)
    if (const LXPoint p = landmark.of(face); !meansAbsent(p.x) && !meansAbsent(p.y))
      all = LXRectUnion(all, {p.x * scale.width - 0.5, p.y * scale.height - 0.5, 1, 1});
  return all;
}

LXRect pixelsAround(const LXRect& points) {
  // Rounds outwards and adds a pixel on each side for interpolation, so 49.5 to 50.5 becomes 48 to
  // 52. A null rectangle stays null.
  return LXRectIsNull(points) ? points : LXRectInset(LXRectIntegral(points), -1, -1);
}

bool Faces::isValid(int face) const {
  return leftEye.isGiven(face) && rightEye.isGiven(face) && center.isGiven(face) && chin.isGiven(face);
}

// Counts aren't checked here, unlike in isValid: a lane past a vector's end reads 0 and so yields
// 1.
Ref<VLVector> Faces::validity() const {
  double lanes[kMostFaces];
  for (int i = 0; i < kMostFaces; ++i)
    lanes[i] = !(leftEye.isMarkedAbsent(i) || rightEye.isMarkedAbsent(i) || center.isMarkedAbsent(i) ||
                 chin.isMarkedAbsent(i));
  return VLVector::vectorWithValues(lanes, kMostFaces);
}

LXRect Faces::eyeRegion(LXSize scale) const {
  return pixelsAround(addPoints(rightEye, addPoints(leftEye, LXRectNull, scale), scale));
}

Faces::Offsets Faces::chinOffsets(double aspect) const {
  return {differences(chin.x, center.x, 1), differences(chin.y, center.y, aspect)};
}
