/*
 * Computes crops that put a point, such as the centre of a face, on a third or in the middle.
 * placed() solves this along one axis, cropOfShape() joins both axes and trims the result to an
 * aspect ratio, and scaleRectToFitSize() scales a rectangle about the point until it just fits the
 * frame. The public methods differ in how they choose among such crops: by area, by the nearer
 * third or by aspect ratio. Frames begin at zero.
 */
#include "Basework/Process/UserDefaults.h"
#include "Velorin/AutoCropper.h"
#include "core/host.h"
#include "core/log.h"
#include "core/settings.h"
#include "enhance/preferences.h"
#include "filters/geometry/warp-geometry.h"

namespace {

// Where a point is to lie along one axis of a crop.
enum Placement { Whole, FirstThird, SecondThird, Centered };

// The index is the number of the position, and `refinements` and the loop over thirds refer to it,
// so entries can't be reordered. Entry 0 puts the point on the first third vertically; its
// refinements 4, 5 and 9 keep that and fix the horizontal place as well.
constexpr struct Position {
  Placement horizontal, vertical;
  const char* name = nullptr;
  // For positions that place the point along one axis only: the positions that also place it along the other axis, on
  // either third or in the middle.
  unsigned refinements[3] = {};
} kPositions[AutoCropper::kNoCrop + 1] = {
    {Whole, FirstThird, nullptr, {4, 5, 9}},  {Whole, SecondThird, nullptr, {6, 7, 10}},
    {FirstThird, Whole, nullptr, {6, 4, 11}}, {SecondThird, Whole, nullptr, {7, 5, 12}},
    {FirstThird, FirstThird, "topleft"},      {SecondThird, FirstThird, "topright"},
    {FirstThird, SecondThird, "bottomleft"},  {SecondThird, SecondThird, "bottomright"},
    {Centered, Centered, "center"},           {Centered, FirstThird, "topcenter"},
    {Centered, SecondThird, "bottomcenter"},  {FirstThird, Centered, "leftcenter"},
    {SecondThird, Centered, "rightcenter"},   {Centered, Whole, nullptr, {10, 9, 8}},
    {Whole, Centered, nullptr, {11, 12, 8}},  {Whole, Whole}};

// In the order of the numbers that getRatioOfSize() returns, which begin with 1.
constexpr struct Shape {
  LXSize size;
  const char* name;
} kUsualShapes[] = {{{4, 3}, "aspect ratio 4:3"}, {{3, 2}, "aspect ratio 3:2"}, {{16, 9}, "aspect ratio 16:9"},
                    {{1, 1}, "square"},           {{5, 3}, "aspect ratio 5:3"}, {{5, 4}, "aspect ratio 5:4"}};

LXRect wholeOf(LXSize size) { return {0, 0, size.width, size.height}; }
LXPoint centerOf(const LXRect& r) { return {r.x + r.width / 2, r.y + r.height / 2}; }
double areaOf(const LXRect& r) { return r.width * r.height; }

// The point keeps its relative place. In a range from 10 to 40 the point 20 lies at one third;
// with a factor of 0.5 the range becomes 15 to 30, and 20 is still at one third.
LXRect scaledAbout(LXPoint p, const LXRect& r, double sx, double sy) {
  return {p.x - (p.x - r.x) * sx, p.y - (p.y - r.y) * sy, r.width * sx, r.height * sy};
}

// The longest crop along one axis that has the point at the wanted position.
Stretch placed(Placement placement, double point, double length) {
  if (placement == Whole) return {0, length};
  const double before = placement == SecondThird ? 2 : 1, after = placement == FirstThird ? 2 : 1;
  // The side with less room sets the size. For the point 60 in a length of 300, the first third
  // gives min(60, 240 / 2) = 60 and a crop from 0 to 180; the second third gives min(60 / 2, 240)
  // = 30 and one from 0 to 90. A point outside the frame would make the length negative.
  const double part = std::min(point / before, (length - point) / after);
  return {point - before * part, (before + after) * part};
}

Stretch onNearerThird(double point, double length) {
  return placed(point >= length / 2 ? SecondThird : FirstThird, point, length);
}

LXRect cropOfShape(LXSize shape, LXSize frame, LXPoint point, unsigned number) {
  const Position& position = kPositions[std::min(number, AutoCropper::kNoCrop)];
  const Stretch x = placed(position.horizontal, point.x, frame.width);
  const Stretch y = placed(position.vertical, point.y, frame.height);
  const LXRect crop{x.start, y.start, x.length, y.length};
  // Only the side that is too long is shortened, so the crop stays in the frame. For 4:3, a crop
  // of 300 by 100 has 0.33 where 0.75 is wanted, and its width shrinks to 133.
  const double wanted = shape.height / shape.width, found = crop.height / crop.width;
  if (wanted > found) return scaledAbout(point, crop, found / wanted, 1);
  if (found > wanted) return scaledAbout(point, crop, 1, wanted / found);
  return crop;
}

}  // namespace

LXRect AutoCropper::scaleRect(const LXRect& r, double scale) { return scaledAbout(centerOf(r), r, scale, scale); }

LXRect AutoCropper::rectContainingRect(const LXRect& a, const LXRect& b) {
  const double x = std::min(a.x, b.x), y = std::min(a.y, b.y);
  return {x, y, std::max(a.x + a.width, b.x + b.width) - x, std::max(a.y + a.height, b.y + b.height) - y};
}

int AutoCropper::getRatioOfSize(LXSize size) {
  // Cross products avoid a division, but the match must be exact: 4000 by 3000 gives 1, while 4001
  // by 3000 fits nothing and gives 7, as does an upright 3000 by 4000.
  const auto fits = [&](const Shape& s) { return s.size.width * size.height == s.size.height * size.width; };
  return int(std::ranges::find_if(kUsualShapes, fits) - kUsualShapes) + 1;
}

// Merges overlapping rectangles until none overlap. The later one is always merged into the
// earlier one, so the first result contains the first rectangle given. Each merge removes one, so
// the restarts come to an end.
std::vector<LXRect> AutoCropper::clusterRects(std::vector<LXRect> rects) {
  for (auto rect = rects.begin(); rect != rects.end();) {
    const auto other =
        std::find_if(rect + 1, rects.end(), [&](const LXRect& r) { return LXRectIntersectsRect(*rect, r); });
    if (other == rects.end()) {
      ++rect;
      continue;
    }
    *rect = rectContainingRect(*rect, *other);
    rects.erase(other);
    rect = rects.begin();  // the merged rectangle may overlap an earlier one
  }
  return rects;
}

LXRect AutoCropper::rectWithSize(LXSize size, LXPoint point, unsigned position) {
  return cropOfShape(size, size, point, position);
}

LXRect AutoCropper::scaleRectToFitSize(const LXRect& r, LXSize size, LXPoint anchor) {
  acLog("scaleRect:inner=(%.3f,%.3f,%.3f,%.3f), size=(%.3f,%.3f), anchor=(%.3f,%.3f)\n", r.x, r.y, r.width, r.height,
        size.width, size.height, anchor.x, anchor.y);
  const double left = anchor.x - r.x, below = anchor.y - r.y, right = r.width - left, above = r.height - below;
  if (std::min({left, below, right, above}) < 0) {
    acLog("ERROR <AutoCropper>: Point should be within rect\n");
    return r;
  }
  // A side that runs through the anchor doesn't move and sets no limit. Otherwise the tightest
  // side decides: with the anchor at 100 in a width of 300, reaches of 50 and 80 allow 2 and 2.5,
  // so the scale is at most 2. A rectangle that sticks out of the frame shrinks.
  const auto limit = [](double room, double reach) { return reach > 0 ? room / reach : INFINITY; };
  const double scale = std::min({limit(anchor.x, left), limit(anchor.y, below), limit(size.width - anchor.x, right),
                                 limit(size.height - anchor.y, above)});
  return std::isfinite(scale) ? scaledAbout(anchor, r, scale, scale) : r;
}

unsigned AutoCropper::determineBestPositionWithinSize(LXSize size, const LXRect& importantRect,
                                                      const LXRect& restrictRect) const {
  const LXPoint center = centerOf(importantRect);
  const float leastKept = float(getHXPreferenceNumber("MinCropPercentage", VL::Enhance::kPhotoPreferences, 75)) / 100;
  // A caller that has already cut the photo can set originalImageSize, and the least share then
  // counts from there.
  const double original = areaOf(wholeOf(areaOf(wholeOf(originalImageSize)) ? originalImageSize : size));
  acLog(
      "determineBestPositionWithinSize:size=%.3f,%.3f, center=%.3f,%.3f, minPercentage=%.3f, "
      "restrict=%.3f,%.3f,%.3f,%.3f\n",
      size.width, size.height, center.x, center.y, leastKept, restrictRect.x, restrictRect.y, restrictRect.width,
      restrictRect.height);
  acLog("originalArea = %.2f\n", original);

  // The entry of kNoCrop stays 0, so the first crop with an area beats it.
  double areas[kNoCrop + 1] = {};
  unsigned best = kNoCrop;
  for (unsigned position = 0; position < kNoCrop; position++) {
    const LXRect r = rectWithSize(size, center, position);
    areas[position] = areaOf(r);
    acLog("pos = %d, rect=(%.2f,%.2f,%.2f,%.2f), area=%.2f\n", position, r.x, r.y, r.width, r.height, areas[position]);
    if (areas[position] > areas[best]) best = position;
  }
  if (best == kNoCrop || areas[best] / original < leastKept) return kNoCrop;
  if (kPositions[best].name) return best;

  // A position that fixes one axis is at least as large as its refinements, so it may win first
  // and is refined here. With the centre at (150, 100) in 300 by 300, position 0 keeps everything.
  // Its refinements 4 and 5 keep 0.56 and the centred 9 keeps all, so 9 is returned. If the best
  // refinement keeps too little, the looser position stands.
  const auto [first, second, centered] = kPositions[best].refinements;
  const unsigned third = areas[first] > areas[second] ? first : second;
  const unsigned refined = areas[third] > areas[centered] ? third : centered;
  acLog("    %s=%.2f\n", kPositions[refined].name, areas[refined] / original);
  return areas[refined] > leastKept * original ? refined : best;
}

LXRect AutoCropper::computeClippingWithinSize(LXSize size, const LXRect& importantRect,
                                              const LXRect& restrictRect) const {
  const unsigned position = determineBestPositionWithinSize(size, importantRect, restrictRect);
  acLog("Best is %d\n", position);
  const LXPoint center = centerOf(importantRect);
  // For kNoCrop both axes are Whole, so the result is the full frame.
  return scaleRectToFitSize(rectWithSize(size, center, position), size, center);
}

LXRect AutoCropper::computeClippingWithinSizeAndImportantRect(LXSize size, const LXRect& importantRect) const {
  const LXPoint center = centerOf(importantRect);
  const Stretch x = onNearerThird(center.x, size.width);
  Stretch y = onNearerThird(center.y, size.height);
  // If y starts above 0, the crop cuts the beginning of the height, otherwise at most its end. The
  // flag for that case restores the full height, while the horizontal crop stays.
  if (y.start > 0 ? shouldFavorBottom : shouldFavorTop) y = {0, size.height};
  return {x.start, y.start, x.length, y.length};
}

LXRect AutoCropper::computeClippingWithinSizeAndImportantRects(LXSize size, const std::vector<LXRect>& rects) {
  const auto defaults = bwUserDefaults(VL::host().identifier.empty() ? VL::host().processName : VL::host().identifier);
  const auto preference = [&](const char* key) { return (*defaults)[key]->floatValue(); };
  const LXRect whole = wholeOf(size);
  LXRect largest;
  for (const LXRect& r : rects)
    if (areaOf(r) > areaOf(largest)) largest = r;
  const LXPoint center = centerOf(largest), offCenter = center - centerOf(whole), diagonal{size.width, size.height};
  acLog("Face area is %f, Total is %f\n", areaOf(largest), areaOf(whole));
  if (areaOf(largest) * 1.1 >= areaOf(whole) / 9) {
    acLog("Large Face!\n");
    // Both distances are squared, so a preference of 0.01 accepts a centre that is off by less
    // than a tenth of the diagonal.
    if (preference("ProximityToCenter") * dot(diagonal, diagonal) > dot(offCenter, offCenter)) return whole;
  }

  // The image's own aspect ratio is tried first. A later one is only preferred if it removes less by this factor.
  const double margin = 1 + preference("AspectRatioCutoff");
  const auto removedBy = [&](const LXRect& crop) { return areaOf(whole) - areaOf(crop); };
  LXRect best;
  const char* bestName = nullptr;
  const auto consider = [&](const Shape& shape) {
    for (const unsigned onThirds : {4, 5, 6, 7}) {
      const LXRect crop = scaleRectToFitSize(cropOfShape(shape.size, size, center, onThirds), size, center);
      // With a margin of 1.2, a crop that removes 30% is only replaced by one that removes less
      // than 25%. The first crop is taken without a comparison.
      if (bestName && !(removedBy(best) > removedBy(crop) * margin)) continue;
      best = crop;
      bestName = shape.name;
    }
  };
  consider({size, "original aspect ratio"});
  std::ranges::for_each(kUsualShapes, consider);

  if (preference("MinimumCroppedArea") * areaOf(whole) > areaOf(best)) {
    acLog("No Crop. Reduces area too much\n");
    return whole;
  }
  acLog("Clipping to %s\n", bestName);
  return best;
}

LXRect AutoCropper::computeClippingWithinSizeForMultipleRects(LXSize size, const std::vector<LXRect>& rects) {
  const LXRect whole = wholeOf(size);
  // These starting values make an empty list end in `high <= low`, and so in the whole frame.
  double low = size.height, high = 0;
  for (const LXRect& r : rects) low = std::min(low, r.y), high = std::max(high, r.y + r.height);
  if (high <= low) return whole;

  const double middle = (low + high) / 2;
  const auto distanceTo = [&](double part) { return std::fabs(middle - size.height * part); };
  if (distanceTo(2.0 / 3) <= distanceTo(0.5)) acLog("Want bottom\n");
  if (!(distanceTo(1.0 / 3) < distanceTo(0.5))) return whole;
  const Stretch y = placed(FirstThird, middle, size.height);
  const LXRect crop{0, y.start, y.length * size.width / size.height, y.length};
  // The width shrinks with the height, so the share is the square of the kept height. A middle at
  // 380 of 1200 keeps 1140, or 0.95 * 0.95 = 0.90, and is cropped; one at 300 keeps 900, or 0.56,
  // and leaves the frame whole.
  return y.length > 0 && areaOf(crop) >= 0.8 * areaOf(whole) ? crop : whole;
}
