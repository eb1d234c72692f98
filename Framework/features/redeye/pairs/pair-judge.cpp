#include "redeye/pairs/pair-judge.h"

#include "redeye/bitmap/percentile.h"
#include "redeye/corrections/correction.h"
#include "redeye/corrections/pupil-outline.h"
#include "redeye/pairs/only-eye.h"
#include "redeye/pairs/pupils.h"
#include "redeye/pairs/region.h"
#include "redeye/pairs/white-pupils.h"
#include "redeye/point-engine/stored-repair.h"

namespace VL::RedEye {
using namespace Pairs;

namespace {

// How much surer a red disc is where an engine has found a pupil as well. The point engine looks for hardly more than
// what is red.
double confirmationBy(const Ref<BWObject>& repair) { return formOfRepair(repair) == RepairForm::Hull ? 3.4 : 1.5; }

constexpr double kRim = 1;  // of a pupil, from the middles of its outermost pixels

// What an engine takes for a pupil may hold a dark iris, beside which an overexposed pupil seems to be a catch-light.
Ref<BWObject> darkened(const Ref<BWObject>& repair, const Points& pupil, const Bitmap& eye) {
  constexpr double kBrightest = 0.9;            // the rest may be the edge of a catch-light
  if (!repair || pupil.empty()) return repair;  // a face may show only one eye
  std::vector<uint8_t> shades;
  for (const LXPoint& p : pupil) {
    const uint8_t* c = eye.pixel(int32_t(p.x), int32_t(p.y));
    shades.push_back(std::min(c[1], c[2]));
  }
  return PointEngine::repairOfShade(repair, percentile(shades, kBrightest));
}

// A pupil whose edge repairs may look for in what lies around it, too, however red that is.
RedDisc withSurroundings(RedDisc disc, const Bitmap& eye) {
  disc.evenIfPurple = HUGE_VAL;
  std::ranges::copy(besideOf(disc.withIris, eye), std::back_inserter(disc.withIris));
  return disc;
}

}  // namespace

struct PairJudge::Face {
  std::array<EyeView, 2> views;
  std::array<Change, 2> changes;  // by the given repairs
  std::array<RedDisc, 2> discs;
  LXPoint across{1, 0};  // the way from one eye to the other

  Eyes eyes() const { return {&views[0].pixels, &views[1].pixels}; }
  std::array<bool, 2> redPupils() const { return redPupilsOf(eyes(), discs, across); }
  bool areWhite() const { return areWhitePupils(eyes(), changes, across); }
  bool mayBeWhite(size_t side) const {
    const Bitmap unseen;
    Eyes alone{&unseen, &unseen};
    alone[side] = &views[side].pixels;
    return mayBeWhitePupils(alone, changes, across);
  }
};

PairJudge::PairJudge(Ref<VLContext> context, const Ref<VLImage>& picture, Ref<BWString> cameraModel)
    : viewer_(std::move(context), picture, std::move(cameraModel)) {}

void PairJudge::settle(EyePair& pair, const PupilRepairs& others) const {
  if (!(pair.iod > 0)) return;
  if (pair.pointedAt && !pair.meant) return settleOnlyEye(pair);
  const std::optional<Face> face = faceOf(pair);
  if (!face) return;
  pair.meant ? settleMeantEye(pair, *face, others) : settleBothEyes(pair, *face, others);
}

std::optional<PairJudge::Face> PairJudge::faceOf(const EyePair& pair) const {
  Face face;
  std::array<double, 2> confirmations{};
  for (const size_t side : {0, 1}) {
    if (!pair.places[side]) continue;
    const EyeView& view = face.views[side] = viewer_.viewOf(*pair.places[side], kDistanceOfEyes / pair.iod);
    if (!view.pixels) return {};
    face.changes[side] = viewer_.changeBy(pair.repairs[side], view);
    if (face.changes[side]) confirmations[side] = confirmationBy(pair.repairs[side]);
  }
  face.discs = redDiscsOf(face.eyes(), face.changes, confirmations);
  if (pair.places[0] && pair.places[1]) face.across = HullEngine::unit(*pair.places[1] - *pair.places[0]);
  return face;
}

void PairJudge::settleOnlyEye(EyePair& pair) const {
  // What would be an eye as wide as half the picture is nearly always a small face as a whole.
  const LXSize size = viewer_.pictureSize();
  const bool fitsPicture = pair.iod <= std::max(size.width, size.height);
  for (const size_t side : {0, 1}) {
    Ref<BWObject>& repair = pair.repairs[side];
    if (!repair) continue;
    const EyeView view = viewer_.viewOf(*pair.places[side], kDistanceOfEyes / pair.iod);
    if (!view.pixels) return;
    const Change change = viewer_.changeBy(repair, view);
    const Pupil pupil =
        fitsPicture ? pupilPointedAt(*pair.pointedAt, change, view, viewer_, pair.isFromCopy) : Pupil::None;
    if (pupil == Pupil::Red) repair = limitedTo(redPartOf(change, view.pixels), repair, view);
    if (pupil == Pupil::None) repair = nullptr;
  }
}

void PairJudge::settleBothEyes(EyePair& pair, const Face& face, const PupilRepairs& others) const {
  const std::array<bool, 2> areRed = face.redPupils();
  if (!areRed[0] && !areRed[1] && face.areWhite()) {
    for (const size_t side : {0, 1})
      pair.repairs[side] = darkened(pair.repairs[side], face.changes[side].pixels, face.views[side].pixels);
    return;
  }
  for (const size_t side : {0, 1}) {
    Ref<BWObject>& repair = pair.repairs[side];
    repair = areRed[side] ? repairOf(side, face.discs[side], face.views[side], repair, others, kMostLeft) : nullptr;
    if (!areRed[side] || repair) continue;
    pair.repairs = {};  // two red pupils look better than one
    return;
  }
}

// A repair that was found without the face may be that of a mark beside the eye, and a catch-light may have led to it.
// The face tells, and also of pupils that stand out too little to be found alone.
void PairJudge::settleMeantEye(EyePair& pair, const Face& face, const PupilRepairs& others) const {
  constexpr double kMostLeftOfMeant = 0.2;  // a thin red rim looks better than a red eye
  const size_t side = *pair.meant;
  if (face.mayBeWhite(side)) return;
  const EyeView& view = face.views[side];
  Ref<BWObject>& repair = pair.repairs[side];
  const bool wasFound = face.changes[side] && mayBeRedPupil(face.discs[side], face.across);
  const Ref<BWObject> within =
      wasFound || isMeantEyeRed(pair, face, others)
          ? repairOf(side, withSurroundings(face.discs[side], view.pixels), view, repair, others, kMostLeftOfMeant)
          : nullptr;
  if (within || !wasFound) repair = within;
}

bool PairJudge::isMeantEyeRed(const EyePair& pair, const Face& face, const PupilRepairs& others) const {
  const size_t side = *pair.meant, other = 1 - side;
  const EyeView& view = face.views[side];
  const RedDisc &disc = face.discs[side], &mate = face.discs[other];
  const double distance = length(disc.center - view.inView(pair.pointedAt.value_or(*pair.places[side])));
  if (isRedPupil(disc, mate, face.across) || face.redPupils()[side] || isLitPupil(disc, view.pixels, distance))
    return true;

  RedDisc meant = disc;
  if (pair.pointedAt) {
    // Who points at the pupil may know better than the face where it lies.
    const LXPoint off = disc.center - view.inView(*pair.pointedAt);
    if (length(off) < length(disc.center - kMiddle)) meant.center = kMiddle + off;
  }
  const auto isOneOfTwo = [&](bool isOtherFound) {
    return isOneOfTwoRedPupils(meant, view.pixels, mate, isOtherFound, face.across);
  };
  const auto isOtherFound = [&] {
    const Ref<BWObject> found = others.pointedAt(other, face.views[other].inPicture(mate.center));
    return viewer_.changeBy(found, face.views[other]) && mayBeRedPupil(mate, face.across);
  };
  return isOneOfTwo(false) || (isOneOfTwo(true) && isOtherFound());
}

// The first one that leaves no red in the pupil. What it would change beside that, it doesn't.
Ref<BWObject> PairJudge::repairOf(size_t side, const RedDisc& disc, const EyeView& view, const Ref<BWObject>& given,
                                  const PupilRepairs& others, double mostLeft) const {
  std::optional<Ref<BWObject>> found;
  for (const Points& pupil : {disc.whole, disc.pupil, disc.brightest}) {
    if (isEdgeOfLid(pupil)) continue;
    const auto within = [&](const Ref<BWObject>& repair) -> Ref<BWObject> {
      if (!repair) return nullptr;
      const Points whole = withRedOf(viewer_.changeBy(repair, view), pupil, view.pixels);
      if (!isWholePupil(whole, disc, view.pixels)) return nullptr;
      const Ref<BWObject> limited = limitedTo(whole, repair, view);
      const Change change = viewer_.changeBy(limited, view);
      return covers(change, pupil, mostLeft) && covers(change, whole, mostLeft) ? limited : nullptr;
    };
    const auto search = [&] {
      if (!found) found = others.found(side, view.inPicture(disc.center));
      return within(*found);
    };
    const auto traceOf = [&](const Points& region) {
      return within(others.traced(side, view.inPicture(outlineAround(region)), colorOf(region, view.pixels)));
    };
    // Where the iris is as red, no red ends at the pupil, by which repairs know their place.
    const auto trace = [&] {
      const Ref<BWObject> repair = traceOf(pupil);
      return repair || disc.withIris.size() <= pupil.size() ? repair : traceOf(disc.withIris);
    };
    if (const Ref<BWObject> repair = within(given)) return repair;
    // What is traced without lids may hold a brown iris.
    for (const bool traces : {others.knowLids, !others.knowLids})
      if (const Ref<BWObject> repair = traces ? trace() : search()) return repair;
  }
  return nullptr;
}

Ref<BWObject> PairJudge::limitedTo(const Points& pupil, const Ref<BWObject>& repair, const EyeView& view) const {
  return repairWithinOutline(darkened(repair, pupil, view.pixels), view.inPicture(outlineAround(pupil, kRim)),
                             viewer_.pictureSize());
}

}  // namespace VL::RedEye
