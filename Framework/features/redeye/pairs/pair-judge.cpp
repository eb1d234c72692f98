#include "redeye/pairs/pair-judge.h"

#include "redeye/pairs/pupils.h"

namespace VL::RedEye {
using namespace Pairs;

namespace {

constexpr int kViewSize = 53;  // two thirds of the distance between the eyes

// Whether the repair covers the disc, and not much else.
bool covers(const Spot& repaired, const Disc& disc) {
  return length(repaired.center - disc.center) < 0.4 * disc.radius + 0.5 && repaired.radius > 0.8 * disc.radius &&
         repaired.radius < 1.3 * disc.radius + 1.7;
}

}  // namespace

// An eye in the size in which it is looked at, however large its face is.
struct PairJudge::View {
  LXPoint eye;  // its middle, in the picture
  double scale = 1;
  Bitmap pixels;

  LXPoint inPicture(LXPoint p) const {
    constexpr double kMiddle = (kViewSize - 1) / 2.0;
    return eye + (p - LXPoint{kMiddle, kMiddle}) * (1 / scale);
  }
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

PairJudge::View PairJudge::repaired(const View& view, const Ref<BWObject>& repair) const {
  return viewOf(picture_->imageByApplyingFilter("VLRedEyeCorrections", {{"inputCameraModel", cameraModel_},
                                                                        {"inputCorrectionInfo", BWArray::of(repair)}}),
                view.eye, view.scale);
}

void PairJudge::settle(EyePair& pair, const PupilRepairs& repairs) const {
  if (!(pair.iod > 0)) return;
  const bool areTwo = pair.places[0] && pair.places[1];
  const LXPoint axis = areTwo ? *pair.places[1] - *pair.places[0] : LXPoint{};
  const auto changedBy = [&](const Ref<BWObject>& repair, const View& view) {
    return repair ? changedSpot(view.pixels, repaired(view, repair).pixels) : Spot{};
  };

  std::array<View, 2> views;
  std::array<Spot, 2> pupils;
  bool mayBeIrises = true;
  for (const size_t side : {0, 1}) {
    if (!pair.places[side]) continue;
    const View& view = views[side] = viewOf(picture_, *pair.places[side], kDistanceOfEyes / pair.iod);
    Ref<BWObject>& repair = pair.repairs[side];
    if (!repair) continue;
    if (const Spot changed = changedBy(repair, view)) {
      pupils[side] = withoutRim(changed, view.pixels);
      mayBeIrises &= mayBeIris(pupils[side], view.pixels, axis);
    } else {
      repair = nullptr;
    }
  }
  if (mayBeIrises) pair.repairs = {};
  if (!areTwo || bool(pair.repairs[0]) == bool(pair.repairs[1])) return;

  const size_t other = pair.repairs[0] ? 1 : 0;
  const View& view = views[other];
  const auto [disc, color, certainty] = twinOf(pupils[1 - other], view.pixels);
  constexpr double kMayBeRed = 0.13, kIsRed = 0.28;
  if (certainty < kMayBeRed) return;
  if (certainty >= kIsRed) {
    const LXPoint place = view.inPicture(disc.center);
    Ref<BWObject>& repair = pair.repairs[other];
    repair = repairs.traced(place, disc.radius / view.scale, color);
    if (covers(changedBy(repair, view), disc)) return;
    repair = repairs.found(other, place);
    if (covers(changedBy(repair, view), disc)) return;
  }
  pair.repairs = {};  // two red pupils look better than one
}

}  // namespace VL::RedEye
