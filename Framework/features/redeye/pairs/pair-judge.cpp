/*
 * Settles which repairs an eye pair keeps. Both eyes are first magnified to a common scale and
 * searched for a red disc; the two discs together then decide which eyes count as red. Only after
 * that are repairs touched: each red eye keeps its own if that covers the disc, or else gets one
 * traced from the disc's outline, and an eye that isn't red loses its repair.
 */
#include "redeye/pairs/pair-judge.h"

#include "redeye/corrections/correction.h"
#include "redeye/pairs/pupils.h"
#include "redeye/pairs/region.h"
#include "redeye/point-engine/repair.h"

namespace VL::RedEye {
using namespace Pairs;

namespace {

// The point engine looks for white pupils, but only in the photos of phones whose flash makes pupils white.
// Catch-lights are smaller.
bool isOfWhitePupil(const Ref<BWObject>& repair, double iod, LXSize picture) {
  constexpr double kLeastRadius = 0.037, kMostRadius = 0.07;  // relative to the distance between the eyes
  if (formOfRepair(repair) != RepairForm::Point || !repair->valueForKey("imageSpecialValue")->boolValue() ||
      repair->valueForKey("finalEyeCase")->intValue() != PointEngine::kWhiteCancellation)
    return false;
  // The size is a part of the picture's diagonal: 0.005 in a picture of 3000 x 4000 is a radius of
  // 25 pixels, or 0.05 at an eye distance of 500, which is within the limits.
  const double radius = repair->valueForKey("size")->doubleValue() * std::hypot(picture.width, picture.height) / iod;
  return radius >= kLeastRadius && radius <= kMostRadius;
}

}  // namespace

PairJudge::PairJudge(Ref<VLContext> context, const Ref<VLImage>& picture, Ref<BWString> cameraModel)
    : viewer_(std::move(context), picture, std::move(cameraModel)) {}

void PairJudge::settle(EyePair& pair, const PupilRepair& another) const {
  // Written as a negation so that NaN returns here as well.
  if (!(pair.iod > 0)) return;
  const auto isWhite = [&](const auto& r) { return r && isOfWhitePupil(r, pair.iod, viewer_.pictureSize()); };
  if (std::ranges::any_of(pair.repairs, isWhite)) return;
  const bool isAlone = pair.pointedAt && !pair.meant;  // a single eye whose face isn't known
  std::array<EyeView, 2> views;
  std::array<RedDisc, 2> discs;
  for (const size_t side : {0, 1}) {
    if (!pair.places[side]) continue;
    views[side] = viewer_.viewOf(isAlone ? *pair.pointedAt : *pair.places[side], kDistanceOfEyes / pair.iod);
    // No repair has been changed yet, so the pair stays as it was given.
    if (!views[side].pixels) return;  // memory is short
    discs[side] = pupilOf(views[side].pixels);
  }
  const bool isFace = pair.places[0] && pair.places[1];
  const LXPoint across = isFace ? HullEngine::unit(*pair.places[1] - *pair.places[0]) : LXPoint{1, 0};
  std::array<bool, 2> areRed = redPupilsOf(discs, across, pair.meant.has_value());
  // Without `meant`, either side may pass. With it, the other side becomes false, and so loses its
  // repair below.
  if (pair.pointedAt || pair.meant)
    for (const size_t side : {0, 1})
      areRed[side] = pair.meant.value_or(side) == side && (areRed[side] || isRedPupil(discs[side], across));

  for (const size_t side : {0, 1}) {
    Ref<BWObject>& repair = pair.repairs[side];
    repair = areRed[side] ? repairOf(side, discs[side], views[side], repair, another) : nullptr;
    if (!areRed[side] || repair) continue;
    // This also takes back a repair that the first side has just kept.
    pair.repairs = {};  // two red pupils look better than one
    return;
  }
}

Ref<BWObject> PairJudge::repairOf(size_t side, const RedDisc& disc, const EyeView& view, const Ref<BWObject>& given,
                                  const PupilRepair& another) const {
  const auto fits = [&](const Ref<BWObject>& repair) { return repair && covers(viewer_.changeBy(repair, view), disc); };
  if (fits(given)) return given;
  // Calling an empty std::function would throw.
  if (!another) return nullptr;
  const Ref<BWObject> traced =
      another(side, view.inPicture(outlineAround(disc.pupil)), colorOf(disc.pupil, view.pixels));
  // A traced repair has to pass the same test as a given one.
  return fits(traced) ? traced : nullptr;
}

}  // namespace VL::RedEye
