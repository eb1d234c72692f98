/*
 * Chooses the channel whose region is taken for the pupil. If a channel has no region, the areas
 * and shapes of the others decide. Otherwise the three regions are compared pixel by pixel in the
 * buffer's coordinates, and only if their overlaps settle nothing do shape, size and distance from
 * the point decide. The first test that holds wins, so reordering the tests changes the choice.
 */
#include "redeye/point-engine/discernment.h"

#include "redeye/point-engine/geometry.h"

namespace VL::RedEye::PointEngine {
namespace {

// A candidate's region in coordinates of the engine's buffer, so that the regions of different channels can be
// compared.
struct Placed : BitmaskInfo {
  explicit Placed(const Candidate& c) : BitmaskInfo(c.info()), candidate(c) {}

  // Must stay declared before the rectangle and the centre, whose initializers read it. The
  // candidate has to outlive this object.
  const Candidate& candidate;
  BitmapRect rect = offsetBitmapRect(IR, candidate.area.mincol, candidate.area.minrow);
  vec2 center = toVector(LXPoint{centroid.x + candidate.area.mincol, centroid.y + candidate.area.minrow});

  explicit operator bool() const { return candidate.region.has_value(); }
  bool at(int32_t x, int32_t y) const {
    return candidate.region->mask.at(x - candidate.area.mincol, y - candidate.area.minrow);
  }
  bool surrounds(vec2 p) const {
    return p.x >= float(rect.mincol) && p.x <= float(rect.maxcol) && p.y >= float(rect.minrow) &&
           p.y <= float(rect.maxrow);
  }
};

// The sizes in pixels of unions and intersections of the channels' regions. "Bright" is the union of red and luma.
struct Overlaps {
  int32_t bright = 0, rednessOrLuma = 0;
  int32_t redAndLuma = 0, rednessAndLuma = 0, rednessAndRed = 0, rednessAndBright = 0;
};

Overlaps comparePlacedBitmasks(const Placed& redness, const Placed& red, const Placed& luma) {
  const BitmapRect all = unionBitmapRects(redness.rect, unionBitmapRects(red.rect, luma.rect));
  Overlaps o;
  for (int32_t y = all.minrow; y < all.maxrow; y++)
    for (int32_t x = all.mincol; x < all.maxcol; x++) {
      const bool inRedness = redness.at(x, y), inRed = red.at(x, y), inLuma = luma.at(x, y);
      o.bright += inRed || inLuma;
      o.rednessOrLuma += inRedness || inLuma;
      o.redAndLuma += inRed && inLuma;
      o.rednessAndLuma += inRedness && inLuma;
      o.rednessAndRed += inRedness && inRed;
      o.rednessAndBright += inRedness && (inRed || inLuma);
    }
  return o;
}

// The bounds are reciprocal, so the order of the arguments doesn't matter: 81 to 124 are near 100.
// Two zeros are not near each other.
bool isNear(int32_t count, int32_t other) { return count > 0.8 * other && count < 1.25 * other; }

std::optional<Channel> byOverlaps(const Placed& redness, const Placed& red, const Placed& luma) {
  const Overlaps o = comparePlacedBitmasks(redness, red, luma);
  // Red and luma agree if they share more than 0.8 of their union.
  const bool brightAgree = isNear(o.redAndLuma, o.bright);
  const float roundest = std::max({redness.ovalness, red.ovalness, luma.ovalness});

  const bool rednessIsDistinct =
      (redness.ovalness >= 0.5f * roundest && redness.contrast > 30) || redness.contrast > 90;
  if (rednessIsDistinct) {
    // Keeps a tiny but clear redness region from giving way to a bright one: 20 pixels stay the
    // choice if red and luma share more than 200.
    const bool smallAndSharp = redness.contrast > 100 && o.redAndLuma > 10 * redness.area;
    const bool partOfBright = brightAgree && o.redAndLuma > 0.6 * redness.area && o.rednessAndRed >= 0.5 * redness.area;
    return partOfBright && !smallAndSharp ? kRed : kRedness;
  }
  // Redness is too weak to be chosen here. Red wins if redness is tiny, lies almost wholly in the
  // bright region or covers nearly all of it; otherwise shape and place decide.
  if (brightAgree) {
    if (redness.area < 0.1 * o.bright || isNear(o.rednessAndBright, redness.area) ||
        (o.bright > 0.6 * redness.area && isNear(o.rednessAndBright, o.bright)))
      return kRed;
    return std::nullopt;
  }
  if (isNear(o.rednessOrLuma, red.area)) return kRed;
  if (isNear(o.redAndLuma, luma.area) && isNear(o.rednessAndRed, red.area))
    return o.rednessAndLuma >= 0.2 * std::min(redness.area, luma.area) ? kRed : kRedness;
  if (isNear(o.rednessAndRed, redness.area) && redness.area != 1 && red.area < 3 * redness.area) return kRedness;
  return std::nullopt;
}

Channel byShapeAndPlace(const Placed& redness, const Placed& red, const Placed& luma, vec2 point) {
  // Redness centred farther from red than the larger bright radius is a different spot. With radii
  // of 10 and 5, that is beyond 10 pixels.
  if (std::max(radiusOfDisc(luma.area), radiusOfDisc(red.area)) < distanceBetween(redness.center, red.center))
    return kRed;
  if (red.surrounds(redness.center) && red.surrounds(luma.center) && red.area < 4 * redness.area) return kRed;
  if (redness.area > 3 * luma.area && redness.area > 2 * red.area) return kRedness;
  if (red.ovalness > luma.ovalness && red.area > luma.area) return kRed;
  if (redness.contrast > 10 && distanceBetween(luma.center, point) > 3 * distanceBetween(redness.center, point))
    return kRedness;
  return kLuma;
}

}  // namespace

Channel redEyeDiscernment(const std::array<Candidate, 3>& byChannel, IPoint point) {
  const Placed redness(byChannel[kRedness]), red(byChannel[kRed]), luma(byChannel[kLuma]);
  // With one region missing, redness has to be much larger to win: more than 3 times luma's area,
  // or twice red's. So 250 pixels lose to 100 of luma, but beat 100 of red. Without any region the
  // answer is luma.
  if (!redness) return red && (!luma || (red.area > luma.area && red.ovalness > luma.ovalness)) ? kRed : kLuma;
  if (!red) return luma && redness.area <= 3 * luma.area ? kLuma : kRedness;
  if (!luma) return redness.area <= 2 * red.area ? kRed : kRedness;
  if (const std::optional<Channel> told = byOverlaps(redness, red, luma)) return *told;
  return byShapeAndPlace(redness, red, luma, toVector(point));
}

}  // namespace VL::RedEye::PointEngine
