#include "redeye/pairs/pair-judge.h"

#include "redeye/pairs/pupils.h"

namespace VL::RedEye {
using namespace Pairs;

namespace {

constexpr int kViewSize = 53;  // two thirds of the distance between the eyes
constexpr LXPoint kMiddle{(kViewSize - 1) / 2.0, (kViewSize - 1) / 2.0};

}  // namespace

// An eye in the size in which it is looked at, however large its face is.
struct PairJudge::View {
  LXPoint eye;  // its middle, in the picture
  double scale = 1;
  Bitmap pixels;

  LXPoint inPicture(LXPoint p) const { return eye + (p - kMiddle) * (1 / scale); }
};

PairJudge::PairJudge(Ref<VLContext> context, Ref<VLImage> picture, Ref<BWString> cameraModel)
    : context_(std::move(context)), picture_(std::move(picture)), cameraModel_(std::move(cameraModel)) {}

PairJudge::View PairJudge::viewOf(const Ref<VLImage>& image, LXPoint eye, double scale) const {
  View view{eye, scale, initBitmap(kViewSize, kViewSize, 4)};
  const double half = kViewSize / 2.0;
  const LXAffineTransform placed{
      scale, 0, 0, scale, half - (eye.x + 0.5) * scale, half - (picture_->extent().height - eye.y - 0.5) * scale};
  if (view.pixels)
    context_->render(image->imageByClampingToExtent()->imageByApplyingTransform(placed, true), view.pixels.baseAddress,
                     ptrdiff_t(view.pixels.rowBytes), {0, 0, kViewSize, kViewSize}, ::kVLFormatRGBA8,
                     LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  return view;
}

Change PairJudge::changeBy(const Ref<BWObject>& repair, const View& view) const {
  if (!repair || !view.pixels) return {};
  const Ref<VLImage> repaired = picture_->imageByApplyingFilter(
      "VLRedEyeCorrections", {{"inputCameraModel", cameraModel_}, {"inputCorrectionInfo", BWArray::of(repair)}});
  return changeBetween(view.pixels, viewOf(repaired, view.eye, view.scale).pixels);
}

void PairJudge::settle(EyePair& pair, const PupilRepairs& repairs) const {
  if (!(pair.iod > 0)) return;
  std::array<View, 2> views;
  std::array<Change, 2> changes;
  std::array<RedDisc, 2> discs;
  bool areWhite = true;
  for (const size_t side : {0, 1}) {
    if (!pair.places[side]) continue;
    const View& view = views[side] = viewOf(picture_, *pair.places[side], kDistanceOfEyes / pair.iod);
    if (!view.pixels) return;
    constexpr double kReach = 10;
    discs[side] = redDiscNear(view.pixels, kMiddle, kReach);
    const Change& change = changes[side] = changeBy(pair.repairs[side], view);
    if (change) {
      const RedDisc found = redDiscNear(view.pixels, change.center, change.radius / 2 + 1, true);
      if (found.certainty > discs[side].certainty) discs[side] = found;
    }
    areWhite &= change && isWhitePupil(change, view.pixels);
  }

  const std::array<bool, 2> areRed = redPupilsOf(discs);
  if (areWhite && !areRed[0] && !areRed[1]) return;
  for (const size_t side : {0, 1}) {
    Ref<BWObject>& repair = pair.repairs[side];
    if (!areRed[side]) {
      repair = nullptr;
      continue;
    }
    const View& view = views[side];
    const RedDisc& disc = discs[side];
    if (covers(changes[side], disc)) continue;
    const LXPoint place = view.inPicture(disc.center);
    repair = repairs.traced(side, place, disc.radius / view.scale, disc.color);
    if (covers(changeBy(repair, view), disc)) continue;
    repair = repairs.found(side, place);
    if (covers(changeBy(repair, view), disc)) continue;
    pair.repairs = {};  // two red pupils look better than one
    return;
  }
}

}  // namespace VL::RedEye
