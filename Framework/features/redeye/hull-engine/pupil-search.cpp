#include "redeye/hull-engine/pupil-search.h"

#include "redeye/hull-engine/pupil-mask.h"

namespace VL::RedEye::HullEngine {
namespace {

std::optional<Pupil> prominentPupil(const SearchImages& images, EdgeChannel channel, LXPoint eyePoint,
                                    const RepairSettings& settings) {
  std::vector<Thread> threads = findThreads(findEdges(images, channel, settings), settings);
  connectThreads(threads, images.colors.bounds(), settings.connectThreshold);
  return recognizeThreads(threads, images, eyePoint, settings);
}

// Raises `IOD` for large pupils. The recognition map would have a hole in any pupil into which the square of its
// opening fits, a tenth of `IOD` wide.
void coverWholePupil(HullRepair& repair, double diameter) {
  const auto widest = float(std::hypot(repair.imageSize.width, repair.imageSize.height));
  float& iod = repair.settings.IOD;
  iod = std::min(std::max(iod, float(10 * (diameter + 1))), widest);
}

}  // namespace

OrFailure<HullRepair> searchPupil(const FaceImage& face, HullRepair repair) {
  RepairSettings& settings = repair.settings;
  const Eye& eye = repair.eye();
  if (eye.rect.empty()) return Failure::EmptyEyeRectangle;
  const OrFailure<SearchImages> rendered = face.searchImages(eye.rect, settings);
  const auto* images = std::get_if<SearchImages>(&rendered);
  if (!images) return std::get<Failure>(rendered);

  // The centre of the images' pixel (0, 0), in coordinates of the picture. The bottom left corner of the images is that
  // of the eye's rectangle.
  const double step = 1 / double(settings.scale);
  const LXPoint first{eye.rect.mincol + (step - 1) / 2,
                      eye.rect.maxrow - images->colors.height * step + (step - 1) / 2};
  const LXPoint eyePoint = (eye.point - first) * double(settings.scale);
  const EdgeChannel secondTry = settings.IOD < 130 ? EdgeChannel::Yellow : EdgeChannel::Red;
  std::optional<Pupil> pupil = prominentPupil(*images, EdgeChannel::RedOrWhite, eyePoint, settings);
  if (!pupil) pupil = prominentPupil(*images, secondTry, eyePoint, settings);
  if (!pupil) return Failure::NoPupil;
  if (const Failure veto = vetoOf(pupil->facts); veto != Failure::None) return veto;

  for (LXPoint& p : pupil->hull) p = p * step + first;
  repair.pupil = std::move(*pupil);
  coverWholePupil(repair, majorDiameter(repair.pupil.hull));
  const LXRect inPicture = imageRectWithBitmapRect(eye.rect, repair.imageSize);
  settings.transform = {step, 0, 0, step, inPicture.x, inPicture.y};
  settings.height = images->colors.height;
  // Repairs store the channel of the second try, even if the first try succeeded.
  settings.edgeFindingChannel = int32_t(secondTry);
  return repair;
}

HullRepair repairWithin(const Points& outline, const HullRepair& face, size_t side, const MeanColor& color) {
  constexpr int32_t kUnlikeWhite = 0;  // a `gradientChannel` in which catch-lights don't outshine dark pupils
  constexpr double kMaskReach = 1;     // how far solid masks reach beyond their hull, in pixels
  HullRepair repair = face;
  repair.settings.side = int32_t(side);
  repair.settings.gradientChannel = kUnlikeWhite;
  const LXPoint center = centroidOf(outline);
  repair.pupil.hull = outline;
  for (LXPoint& p : repair.pupil.hull) {
    const double radius = length(p - center);
    p = center + (p - center) * std::max(1 - kMaskReach / radius, 0.6);
  }
  const SpotColor spot(color);
  repair.pupil.facts = {0, float(spot.hue), float(spot.saturation), float(spot.luminance)};

  const double diameter = majorDiameter(outline);
  coverWholePupil(repair, diameter);

  Eye& eye = repair.face.eyes[side];
  if (eye.rect.empty()) eye = face.face.eyes[1 - side];
  const LXPoint middle{(eye.rect.mincol + eye.rect.maxcol) / 2.0, (eye.rect.minrow + eye.rect.maxrow) / 2.0};
  eye.rect = offsetBitmapRect(eye.rect, roundToInt(center.x - middle.x), roundToInt(center.y - middle.y));
  eye.point = center;
  const double room = 1.1 * (diameter / 2 + kHullReach);
  for (size_t i = 0; i < eye.polygon.size(); i++)
    eye.polygon[i] = center + direction(2 * kPi * double(i) / double(eye.polygon.size())) * room;
  repair.face.FR = unionBitmapRects(repair.face.FR, eye.rect);

  const double step = 1 / double(repair.settings.scale);
  const LXRect inPicture = imageRectWithBitmapRect(eye.rect, repair.imageSize);
  repair.settings.transform = {step, 0, 0, step, inPicture.x, inPicture.y};
  repair.settings.height = truncateToInt(inPicture.height / step);
  return repair;
}

}  // namespace VL::RedEye::HullEngine
