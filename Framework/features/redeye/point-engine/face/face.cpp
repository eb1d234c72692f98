/*
 * Reduces face records to whole-pixel points and derives from them the areas to read and the pupil
 * shades to expect. completedFaces() comes first, since the other functions take its faces, whose
 * positions count from the corner of `seenFrom`. Two known eyes set the scale: their distance
 * gives the search radius, and their line, turned by a quarter, stands in for a missing centre or
 * mouth. supportOfFace() and shadesForFace() build the same Cheeks, so the area rendered and the
 * area sampled must change together.
 */
#include "redeye/point-engine/face/face.h"

#include "redeye/bitmap/lookup.h"
#include "redeye/point-engine/geometry.h"
#include "redeye/point-engine/histogram.h"
#include "redeye/point-engine/planes.h"
#include "redeye/point-engine/repair-at-point.h"
#include "redeye/point-engine/repair-sizes.h"

namespace VL::RedEye::PointEngine {
namespace {

constexpr size_t kMaxFaces = 32;

// Coordinates that are NaN or infinite count as missing, as they have no whole number to become.
std::optional<IPoint> wholePoint(const std::optional<LXPoint>& p) {
  if (!p || !std::isfinite(p->x) || !std::isfinite(p->y)) return std::nullopt;
  return IPoint{truncateToInt(p->x), truncateToInt(p->y)};
}

std::optional<IPoint> wholePoint(const EyeLandmarks& eye) {
  return eye.present ? wholePoint(eye.center) : std::nullopt;
}

std::optional<Face> completedFace(const FaceRecord& record, const BitmapRect& seenFrom) {
  const std::optional<IPoint> left = wholePoint(record.leftEye), right = wholePoint(record.rightEye);
  if (!left && !right) return std::nullopt;
  if (!left || !right) return Face{.onlyEye = pointInArea(right ? *right : *left, seenFrom)};

  // `halfDown` is half the line between the eyes, turned to point down the face while the left eye
  // has the smaller x. Eyes at (100, 200) and (160, 200) give (0, 30), so a centre of (130, 230)
  // and a mouth of (130, 260).
  const vec2 l = toVector(*left), r = toVector(*right), halfDown{(l.y - r.y) / 2, (r.x - l.x) / 2};
  const IPoint center = wholePoint(record.center).value_or(nearestPixel((l + r) / 2 + halfDown));
  const IPoint mouth = wholePoint(record.mouthCenter).value_or(nearestPixel(toVector(center) + halfDown));
  return Face{.leftEye = pointInArea(*left, seenFrom),
              .rightEye = pointInArea(*right, seenFrom),
              .center = pointInArea(center, seenFrom),
              .mouth = pointInArea(mouth, seenFrom),
              .IOD = distanceBetween(l, r)};
}

// From below the eyes to half way between the centre and the mouth.
struct Cheeks {
  vec2 topLeft, topRight, bottomLeft, bottomRight;

  explicit Cheeks(const Face& face) {
    const vec2 left = toVector(face.leftEye), right = toVector(face.rightEye);
    const vec2 down = toVector(face.mouth) - toVector(face.center), bottom = toVector(face.center) + down / 2;
    topLeft = left + 0.3f * down, topRight = right + 0.3f * down;
    bottomLeft = bottom - (right - left) / 2, bottomRight = bottom + (right - left) / 2;
  }
  vec2 at(float across, float down) const {
    const vec2 top = topLeft + (topRight - topLeft) * across, bottom = bottomLeft + (bottomRight - bottomLeft) * across;
    return top + (bottom - top) * down;
  }
};

}  // namespace

std::vector<Face> completedFaces(const FaceArray& records, const BitmapRect& seenFrom) {
  std::vector<Face> faces;
  for (const FaceRecord& record : records) {
    const std::optional<Face> face = completedFace(record, seenFrom);
    // One face without an eye voids the whole list, even if it comes after the 32nd.
    if (!face) return {};
    if (faces.size() < kMaxFaces) faces.push_back(*face);
  }
  return faces;
}

// Clipping may leave nothing if the eye lies outside the picture, so findSpots() tests for an
// empty area before it reads.
BitmapRect searchArea(const Face& face, IPoint eye, int32_t width, int32_t height) {
  const int32_t radius = roundToInt(upperRepairDistance(face.IOD));
  return clipBitmapRectToWidthAndHeight(alignedBitmapRectAroundPoint(eye.x, eye.y, radius), width, height);
}

BitmapRect supportOfFace(const Face& face, int32_t width, int32_t height) {
  // A point may snap to any position in its working area, and then gets a new area around that.
  constexpr int32_t kReach = 2 * kWorkingRadius;
  if (face.onlyEye) return alignedBitmapRectAroundPoint(face.onlyEye->x, face.onlyEye->y, kReach + 1);

  const auto aroundEye = [&](IPoint eye) {
    return offsetBitmapRect(insetBitmapRect(searchArea(face, eye, width, height), -kReach - 1, -kReach - 1), 1, 1);
  };
  BitmapRect support = unionBitmapRects(aroundEye(face.leftEye), aroundEye(face.rightEye));
  const Cheeks cheeks(face);
  // A one-pixel rectangle at each point takes in the cheeks, which shadesForFace() samples.
  for (const vec2 p : {toVector(face.leftEye), toVector(face.rightEye), cheeks.bottomLeft, cheeks.bottomRight})
    support = unionBitmapRects(support, offsetBitmapRect({0, 1, 0, 1}, truncateToInt(p.x), truncateToInt(p.y)));
  return support;
}

std::optional<ShadeTemplate> shadesForFace(const Face& face, const Bitmap& pixels) {
  constexpr int32_t kGrid = 100, kOutliers = 50;
  const Cheeks cheeks(face);
  Histogram lumas;
  for (int32_t j = 0; j < kGrid; j++)
    for (int32_t i = 0; i < kGrid; i++) {
      const vec2 p = cheeks.at(float(i) / (kGrid - 1), float(j) / (kGrid - 1));
      const auto [r, g, b, a] = bilinearARGB8LookupComponents(pixels, p.x, p.y);
      lumas.add(clampToByte(Color{r, g, b}.luma()));
    }
  const int32_t mean = lumas.meanBelow(256), contrast = lumas.highest(kOutliers) - lumas.lowest(kOutliers);
  // Without a template, repairBothEyes() takes the standard one and leaves `align` off.
  if (mean == 0) return std::nullopt;

  // The shades lie around 0.3125 of the mean, spread by the contrast. A mean of 160 and a contrast
  // of 100 give 50 with 28.9 either way, so 21, 50 and 79, and 50 as their rounded average.
  const int32_t lo = clampToByte(roundToInt(0.3125 * mean - 0.2891 * contrast));
  const int32_t hi = clampToByte(roundToInt(0.3125 * mean + 0.2891 * contrast));
  const int32_t med = roundToInt(lo + (hi - lo) / 2.0);
  return ShadeTemplate{lo, med, hi, (lo + med + hi + 1) / 3};
}

}  // namespace VL::RedEye::PointEngine
