#include "redeye/pairs/pair-judge.h"

#include "redeye/bitmap/percentile.h"
#include "redeye/bitmap/rings.h"
#include "redeye/corrections/correction.h"
#include "redeye/corrections/pupil-outline.h"
#include "redeye/pairs/pupils.h"
#include "redeye/pairs/region.h"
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

// An eye in the size in which it is looked at, however large its face is.
struct PairJudge::View {
  LXPoint eye;  // its middle, in the picture
  double scale = 1;
  Bitmap pixels;

  LXPoint inPicture(LXPoint p) const { return eye + (p - kMiddle) * (1 / scale); }
  LXPoint inView(LXPoint p) const { return kMiddle + (p - eye) * scale; }
  Points outlineAround(const Points& region, double margin = 0.9) const {
    Points outline = Pairs::outlineAround(region, margin);
    for (LXPoint& p : outline) p = inPicture(p);
    return outline;
  }
};

Eyes PairJudge::eyesIn(const std::array<View, 2>& views) { return {&views[0].pixels, &views[1].pixels}; }

PairJudge::PairJudge(Ref<VLContext> context, const Ref<VLImage>& picture, Ref<BWString> cameraModel)
    : context_(std::move(context)),
      // A client's reduction before it would merge with the plain views, but not with those of repaired pictures, and
      // make every sharp edge differ.
      picture_(picture->imageByInsertingIntermediate(false)),
      cameraModel_(std::move(cameraModel)) {}

PairJudge::View PairJudge::viewOf(const Ref<VLImage>& image, LXPoint eye, double scale) const {
  View view{eye, scale, initBitmap(kViewSize, kViewSize, 4)};
  const LXRect photo = picture_->extent();
  const LXPoint middle{eye.x + 0.5, photo.height - eye.y - 0.5};
  if (!view.pixels) return view;
  context_->render(closeUpOf(image, middle, scale), view.pixels.baseAddress, ptrdiff_t(view.pixels.rowBytes),
                   {0, 0, kViewSize, kViewSize}, ::kVLFormatRGBA8, LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  const double half = kViewSize / 2.0;
  coverBeyond({half - middle.x * scale, half - middle.y * scale, photo.width * scale, photo.height * scale},
              view.pixels);
  return view;
}

Change PairJudge::changeBy(const Ref<BWObject>& repair, const View& view) const {
  if (!repair || !view.pixels) return {};
  const Ref<VLImage> repaired = picture_->imageByApplyingFilter(
      "VLRedEyeCorrections", {{"inputCameraModel", cameraModel_}, {"inputCorrectionInfo", BWArray::of(repair)}});
  return changeBetween(view.pixels, viewOf(repaired, view.eye, view.scale).pixels);
}

// So large that the change has this radius.
PairJudge::View PairJudge::magnified(const Change& change, const View& view, double radius) const {
  return viewOf(picture_, view.inPicture(change.center), view.scale * radius / change.radius);
}

// An eye within the frame of glasses can look like a pupil from afar. But no pupil has another one in it.
bool PairJudge::holdsPupil(const Change& change, const View& view) const {
  constexpr double kRadius = 20, kReach = 12;
  const View closer = magnified(change, view, kRadius);
  if (!closer.pixels) return false;
  const RedDisc disc = redDiscNear(closer.pixels, kMiddle, kReach);
  return disc.isIris || disc.certainty > 0;
}

// A small face can look like a pupil from afar, and so can a healthy eye within the frame of glasses. But these have
// eyes, lashes and a mouth, while nothing in a pupil is dark.
bool PairJudge::isFace(const Change& change, const View& view) const {
  constexpr double kLeastRadius = 7;  // in pixels of the picture; smaller faces have hardly any eyes
  constexpr double kRadius = 16, kInside = 12, kMostDark = 0.02;
  const double radius = change.radius / view.scale;
  if (radius < kLeastRadius) return false;
  const View closer = magnified(change, view, kRadius);
  std::vector<uint8_t> reds;
  forEachPixelInRing(closer.pixels, kMiddle, 0, kInside, [&](LXPoint, const uint8_t* c) { reds.push_back(c[0]); });
  if (reds.empty()) return true;
  const double dark = 0.5 * percentile(reds, 0.5);
  return double(std::ranges::count_if(reds, [&](uint8_t red) { return red < dark; })) > kMostDark * double(reds.size());
}

// Behind red or orange glasses a whole lens is as red as a pupil. But in it lie lids and lashes, which are darker than
// its rim, and on some sides only. A pupil may be darker in its middle, or lit from one side, but not both.
bool PairJudge::isLens(const Change& change, const View& view) const {
  constexpr double kLeastRadius = 8;  // in pixels of the picture; an eye in a smaller lens is hardly seen
  constexpr double kRadius = 16, kDark = 0.82;
  constexpr int kInside = 3, kEdge = 10, kEdgeEnd = 14;  // from the middle
  const Points red = redPartOf(change, view.pixels);
  const Change disc{.center = HullEngine::meanOf(red), .radius = std::sqrt(double(red.size()) / kPi)};
  if (disc.radius < kLeastRadius * view.scale) return false;
  const View closer = magnified(disc, view, kRadius);
  if (!closer.pixels) return true;
  std::vector<double> inside, edge, shares;  // the last beside what is usual at the same distance
  for (int i = kInside; i < kEdgeEnd; i++) {
    std::vector<double> ring;
    forEachPixelInRing(closer.pixels, kMiddle, i - 0.5, i + 0.5,
                       [&](LXPoint, const uint8_t* c) { ring.push_back(std::max<double>(c[0], 1)); });
    std::ranges::copy(ring, std::back_inserter(i < kEdge ? inside : edge));
    const double usual = percentile(ring, 0.5);
    if (i < kEdge) std::ranges::transform(ring, std::back_inserter(shares), [&](double red) { return red / usual; });
  }
  return percentile(inside, 0.1) < kDark * percentile(edge, 0.5) && percentile(shares, 0.05) < kDark;
}

// In a healthy eye a catch-light can look like a white pupil, or like a pale red one in cold light. But a white pupil
// has an iris around it, and a catch-light first the black pupil.
bool PairJudge::isCatchLight(const Change& change, const View& view) const {
  constexpr double kReddest = 0.6;  // green as a part of red
  constexpr double kRadius = 5, kWidestIris = 2.2;
  if (greennessOf(change, view.pixels) < kReddest) return false;
  const View closer = magnified(change, view, kRadius);
  return closer.pixels && reachOfDarkAround(closer.pixels, kRadius) > kWidestIris;
}

// Who points at an eye may have missed the pupil, or mean a healthy one.
void PairJudge::settleOnlyEye(EyePair& pair) const {
  const LXRect extent = picture_->extent();
  // What would be an eye as wide as half the picture is nearly always a small face as a whole.
  const bool fitsPicture = pair.iod <= std::max(extent.width, extent.height);
  constexpr double kLeastFace = 12;                          // the radius of one that has eyes to point at
  const double reddestSkin = pair.isFromCopy ? 0.48 : 0.57;  // green as a part of red
  for (const size_t side : {0, 1}) {
    Ref<BWObject>& repair = pair.repairs[side];
    if (!repair) continue;
    const View view = viewOf(picture_, *pair.places[side], kDistanceOfEyes / pair.iod);
    if (!view.pixels) return;
    const Change change = changeBy(repair, view);
    const double distance = length(view.inPicture(change.center) - *pair.pointedAt) * view.scale;
    const bool isSkin =
        change.radius >= kLeastFace * view.scale && change && greennessOf(change, view.pixels) > reddestSkin;
    const bool mayBeMeant = fitsPicture && change && !isCatchLight(change, view);
    // In a copy, bright faces look like white pupils.
    const bool isWhite =
        mayBeMeant && !pair.isFromCopy && isMeantWhitePupil(change, view.pixels, distance) && !isFace(change, view);
    if (isWhite) continue;
    const bool isRed = mayBeMeant && isMeantRedPupil(change, view.pixels, distance) && !isSkin &&
                       !holdsPupil(change, view) && !isLens(change, view) &&
                       (isSurelyRed(change, view.pixels) || !isFace(change, view));
    repair = isRed ? limitedTo(redPartOf(change, view.pixels), repair, view) : nullptr;
  }
}

// A repair that was found without the face may be that of a mark beside the eye, and a catch-light may have led to it.
// The face tells, and also of pupils that stand out too little to be found alone.
void PairJudge::settleMeantEye(EyePair& pair, const std::array<RedDisc, 2>& discs, LXPoint across, const Change& change,
                               const std::array<View, 2>& views, const PupilRepairs& others) const {
  const size_t side = *pair.meant, other = 1 - side;
  const View& view = views[side];
  Ref<BWObject>& repair = pair.repairs[side];
  const RedDisc &disc = discs[side], &mate = discs[other];
  if (change && isWhitePupil(change, view.pixels)) return;
  const auto isOneOfTwo = [&] {
    RedDisc meant = disc;
    if (pair.pointedAt) {
      // Who points at the pupil may know better than the face where it lies.
      const LXPoint off = disc.center - view.inView(*pair.pointedAt);
      if (length(off) < length(disc.center - kMiddle)) meant.center = kMiddle + off;
    }
    const auto isRed = [&](bool isOtherFound) {
      return isOneOfTwoRedPupils(meant, view.pixels, mate, isOtherFound, across);
    };
    const auto isOtherFound = [&] {
      const Ref<BWObject> found = others.pointedAt(other, views[other].inPicture(mate.center));
      return changeBy(found, views[other]) && mayBeRedPupil(mate, across);
    };
    return isRed(false) || (isRed(true) && isOtherFound());
  };
  const bool wasFound = change && mayBeRedPupil(disc, across);
  const double distance = length(disc.center - view.inView(pair.pointedAt.value_or(*pair.places[side])));
  const bool isRed = wasFound || isRedPupil(disc, mate, across) || redPupilsOf(eyesIn(views), discs, across)[side] ||
                     isLitPupil(disc, view.pixels, distance) || isOneOfTwo();
  constexpr double kMostLeft = 0.2;  // a thin red rim looks better than a red eye
  const Ref<BWObject> within =
      isRed ? repairOf(withSurroundings(disc, view.pixels), view, repair, side, others, kMostLeft) : nullptr;
  if (within || !wasFound) repair = within;
}

Ref<BWObject> PairJudge::limitedTo(const Points& pupil, const Ref<BWObject>& repair, const View& view) const {
  const LXSize size{picture_->extent().width, picture_->extent().height};
  return repairWithinOutline(darkened(repair, pupil, view.pixels), view.outlineAround(pupil, kRim), size);
}

// The first one that leaves no red in the pupil. What it would change beside that, it doesn't.
Ref<BWObject> PairJudge::repairOf(const RedDisc& disc, const View& view, const Ref<BWObject>& given, size_t side,
                                  const PupilRepairs& others, double mostLeft) const {
  std::optional<Ref<BWObject>> found;
  for (const Points& pupil : {disc.whole, disc.pupil, disc.brightest}) {
    if (isEdgeOfLid(pupil)) continue;
    const auto within = [&](const Ref<BWObject>& repair) -> Ref<BWObject> {
      if (!repair) return nullptr;
      const Points whole = withRedOf(changeBy(repair, view), pupil, view.pixels);
      if (!isWholePupil(whole, disc, view.pixels)) return nullptr;
      const Ref<BWObject> limited = limitedTo(whole, repair, view);
      const Change change = changeBy(limited, view);
      return covers(change, pupil, mostLeft) && covers(change, whole, mostLeft) ? limited : nullptr;
    };
    const auto search = [&] {
      if (!found) found = others.found(side, view.inPicture(disc.center));
      return within(*found);
    };
    const auto traceOf = [&](const Points& region) {
      return within(others.traced(side, view.outlineAround(region), colorOf(region, view.pixels)));
    };
    // Where the iris is as red, no red ends at the pupil, by which repairs know their place.
    const auto trace = [&] {
      const Ref<BWObject> repair = traceOf(pupil);
      return repair || disc.withIris.size() <= pupil.size() ? repair : traceOf(disc.withIris);
    };
    if (const Ref<BWObject> repair = within(given)) return repair;
    // What is traced without lids may hold a brown iris.
    if (const Ref<BWObject> repair = others.knowLids ? trace() : search()) return repair;
    if (const Ref<BWObject> repair = others.knowLids ? search() : trace()) return repair;
  }
  return nullptr;
}

void PairJudge::settle(EyePair& pair, const PupilRepairs& repairs) const {
  if (!(pair.iod > 0)) return;
  if (pair.pointedAt && !pair.meant) return settleOnlyEye(pair);
  std::array<View, 2> views;
  std::array<Change, 2> changes;
  std::array<double, 2> confirmations{};
  bool areWhite = true;
  for (const size_t side : {0, 1}) {
    if (!pair.places[side]) continue;
    const View& view = views[side] = viewOf(picture_, *pair.places[side], kDistanceOfEyes / pair.iod);
    if (!view.pixels) return;
    const Change& change = changes[side] = changeBy(pair.repairs[side], view);
    if (change) confirmations[side] = confirmationBy(pair.repairs[side]);
    areWhite &= change && isWhitePupil(change, view.pixels);
  }
  const std::array<RedDisc, 2> discs = redDiscsOf(eyesIn(views), changes, confirmations);
  const LXPoint across =
      pair.places[0] && pair.places[1] ? HullEngine::unit(*pair.places[1] - *pair.places[0]) : LXPoint{1, 0};
  if (pair.meant) return settleMeantEye(pair, discs, across, changes[*pair.meant], views, repairs);
  const std::array<bool, 2> areRed = redPupilsOf(eyesIn(views), discs, across);
  if (areWhite && !areRed[0] && !areRed[1]) {
    for (const size_t side : {0, 1})
      pair.repairs[side] = darkened(pair.repairs[side], changes[side].pixels, views[side].pixels);
    return;
  }
  for (const size_t side : {0, 1}) {
    pair.repairs[side] = areRed[side] ? repairOf(discs[side], views[side], pair.repairs[side], side, repairs) : nullptr;
    if (!areRed[side] || pair.repairs[side]) continue;
    pair.repairs = {};  // two red pupils look better than one
    return;
  }
}

}  // namespace VL::RedEye
