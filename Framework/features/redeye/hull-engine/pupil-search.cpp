#include "redeye/hull-engine/pupil-search.h"

#include "redeye/hull-engine/pupil-mask.h"

namespace VL::RedEye::HullEngine {
namespace {

std::optional<Pupil> prominentPupil(const SearchImages& images, EdgeChannel channel, const Expected& expected,
                                    const RepairSettings& settings) {
  std::vector<Thread> threads = findThreads(findEdges(images, channel, settings), settings);
  connectThreads(threads, images.colors.bounds(), settings.connectThreshold);
  return recognizeThreads(threads, images, expected, settings);
}

bool isAsRed(const EyeFacts& a, const EyeFacts& b) {
  return std::abs(a.hue - b.hue) < 0.07 && a.saturation > b.saturation / 2 && a.luminance < 2 * b.luminance;
}

// Takes a repair that has all but its pupil, and completes it.
OrFailure<HullRepair> search(const FaceImage& face, HullRepair repair, const HullRepair* twin) {
  RepairSettings& settings = repair.settings;
  const Eye& eye = repair.eye();
  if (eye.rect.empty()) return Failure::EmptyEyeRectangle;
  const OrFailure<SearchImages> rendered = face.searchImages(eye.rect, settings);
  const auto* images = std::get_if<SearchImages>(&rendered);
  if (!images) return std::get<Failure>(rendered);

  // Where pixel (0, 0) of the images has its middle in the picture. They share their bottom left corner with the eye.
  const double step = 1 / double(settings.scale);
  const LXPoint first{eye.rect.mincol + (step - 1) / 2,
                      eye.rect.maxrow - images->colors.height * step + (step - 1) / 2};
  Expected expected{(eye.point - first) * double(settings.scale)};
  if (twin) {
    expected.twin = &twin->pupil;
    expected.twinDiameter = majorDiameter(twin->pupil.hull) / double(settings.IOD);
  }
  const EdgeChannel secondTry = settings.IOD < 130 ? EdgeChannel::Yellow : EdgeChannel::Red;
  std::optional<Pupil> pupil = prominentPupil(*images, EdgeChannel::RedOrWhite, expected, settings);
  if (!pupil || pupil->isDoubtful)
    if (auto other = prominentPupil(*images, secondTry, expected, settings); other && !(pupil && other->isDoubtful))
      pupil = std::move(other);
  if (!pupil) return Failure::NoPupil;
  if (const Failure veto = vetoOf(pupil->facts); veto != Failure::None) return veto;

  for (LXPoint& p : pupil->hull) p = p * step + first;
  repair.pupil = std::move(*pupil);
  const LXRect inPicture = imageRectWithBitmapRect(eye.rect, repair.imageSize);
  settings.transform = {step, 0, 0, step, inPicture.x, inPicture.y};
  settings.height = images->colors.height;
  settings.edgeFindingChannel = int32_t(secondTry);  // stored repairs name it whether or not it was needed
  return repair;
}

bool areTwins(const Pupil& a, const Pupil& b) {
  return HullEngine::areTwins(a, b, majorDiameter(a.hull) / majorDiameter(b.hull));
}

// Whether the other pupil leaves no doubt about this one.
bool isConfirmed(const Pupil& pupil, const std::optional<HullRepair>& other) {
  if (!pupil.isDoubtful) return true;
  if (!other) return false;
  return areTwins(pupil, other->pupil) || (!other->pupil.isDoubtful && isAsRed(pupil.facts, other->pupil.facts));
}

void dropDoubtful(Pupils& found) {
  const bool keep[] = {found[0] && isConfirmed(found[0]->pupil, found[1]),
                       found[1] && isConfirmed(found[1]->pupil, found[0])};
  for (const size_t side : {0, 1})
    if (!keep[side]) found[side].reset();
}

// A pupil in the other eye that is as red, where the usual search has missed it: one that looks just like that, if need
// be on copies of other sizes, in which other edges hang together.
std::optional<HullRepair> searchTwin(const FaceImage& face, const HullRepair& twin) {
  HullRepair known = twin;
  known.settings.side = 1 - twin.settings.side;
  for (const float size : {1.0f, 0.8f, 1.25f, 0.9f, 1.1f}) {
    known.settings.scale = twin.settings.scale * size;
    OrFailure<HullRepair> found = search(face, known, &twin);
    if (auto* repair = std::get_if<HullRepair>(&found); repair && isAsRed(repair->pupil.facts, twin.pupil.facts))
      return std::move(*repair);
  }
  return std::nullopt;
}

// The recognition map has a hole in each pupil into which a square of a tenth of the eyes' distance fits.
void coverWholePupil(HullRepair& repair, double diameter) {
  const auto widest = float(std::hypot(repair.imageSize.width, repair.imageSize.height));
  float& iod = repair.settings.IOD;
  iod = std::min(std::max(iod, float(10 * (diameter + 1))), widest);
}

void centerLids(Eye& eye, LXPoint pupil) {
  eye.point = pupil;
  const LXPoint off = pupil - meanOf(eye.polygon);
  for (LXPoint& p : eye.polygon) p = p + off;
}

}  // namespace

OrFailure<HullRepair> searchPupil(const FaceImage& face, const HullRepair& repair) {
  return search(face, repair, nullptr);
}

void completePair(const FaceImage& face, Pupils& found) {
  if (found[0] && found[1]) dropDoubtful(found);
  for (const size_t side : {0, 1})
    if (!found[side] && found[1 - side]) found[side] = searchTwin(face, *found[1 - side]);
  dropDoubtful(found);
  for (std::optional<HullRepair>& repair : found)
    if (repair) coverWholePupil(*repair, majorDiameter(repair->pupil.hull));
}

HullRepair repairWithin(const Points& outline, const HullRepair& face, size_t side, const MeanColor& color) {
  constexpr int32_t kUnlikeWhite = 0;  // a `gradientChannel` in which catch-lights don't outshine dark pupils
  constexpr double kMaskReach = 1;     // solid masks end so far beyond their hull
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

void moveLidsToTwins(Pupils& found) {
  if (!found[0] || !found[1] || !areTwins(found[0]->pupil, found[1]->pupil)) return;
  for (const size_t side : {0, 1}) centerLids(found[side]->face.eyes[side], centroidOf(found[side]->pupil.hull));
}

}  // namespace VL::RedEye::HullEngine
