#include "redeye/point-engine/face/face-search.h"

#include "redeye/point-engine/face/prominence.h"
#include "redeye/point-engine/geometry.h"
#include "redeye/point-engine/repair-at-point.h"
#include "redeye/point-engine/repair-sizes.h"

namespace VL::RedEye::PointEngine {
namespace {

constexpr float kMinIOD = 20;
// Least confidences of a spot to try a repair there, and of a repair to keep it.
constexpr float kWorthTrying = 0.08f, kWorthKeeping = 0.125f;

// The contrast of the pupil's border times its height over the surroundings, each from 0 to 1.
float distinctness(const RepairRecord& repair, int32_t height) {
  return repair.BI.contrast / 255 * (float(height) / 255);
}

int32_t heightOfPeak(const RepairRecord& repair) { return repair.BI.localmax - repair.BI.localfloor; }

// Grows with the pupil's height over its surroundings; 0 if the repair's size doesn't suit the face. A high pupil gets
// more room.
float confidenceOf(const RepairRecord& repair, int32_t height) {
  const RepairData& data = repair.data;
  const bool red = data.finalEyeCase == kRedCancellation;
  const float confidence = (red ? 1.5f : 1) * float(height) / 256;
  const float size = data.O.phoneModel ? radiusOfDisc(repair.size.npixels) + radiusOfDisc(repair.size.bignpixels)
                                       : float(std::hypot(repair.YR.width(), repair.YR.height()));
  const float lower = lowerRepairSize(data.IOD, data.O.phoneModel),
              upper = upperRepairSize(data.IOD, data.O.phoneModel);
  if (size > upper) return size < upper + (red ? 0.65f : 0.26f) * confidence * size ? confidence : 0;
  if (size > lower) return confidence;
  return red && size > lower - 0.36f * confidence * size ? confidence : 0;
}

int32_t heightOf(const RepairRecord& repair, const Prominence& spot) {
  return repair.data.characterizeCase == kRedness ? spot.max - spot.outside : heightOfPeak(repair);
}

bool isConvincing(const RepairRecord& repair, const Prominence& spot) {
  const int32_t height = heightOf(repair, spot);
  return distinctness(repair, height) / std::max(spot.distance, 0.001f) >= 0.135f &&
         confidenceOf(repair, height) >= kWorthKeeping;
}

struct EyeSpots {
  std::optional<Prominence> red, white;
};

// Searches the original pixels, without the repairs made so far. Nothing if the eye lies outside them.
std::optional<EyeSpots> findSpots(const RedEyeFrame& frame, const Face& face, IPoint eye) {
  const BitmapRect area = searchArea(face, eye, frame.pixels.width, frame.pixels.height);
  if (area.empty()) return std::nullopt;
  const Planes planes = ConvertREDEYEFORMATtoYCbCr(constructSliceBitmap(frame.pixels, area));
  const ProminenceSearch search{area, eye, face.IOD, roundToInt(upperRepairSize(face.IOD, frame.info.phoneModel))};
  return EyeSpots{reddestProminence(planes, search),
                  frame.info.phoneModel ? brightestProminence(planes, search) : std::nullopt};
}

enum class Mended { Nothing, RedSpot, WhiteSpot };

Mended repairEye(RedEyeFrame& frame, const EyeSpots& spots, PointRequest request) {
  const auto repairAt = [&](const Prominence& spot, Channel channel) {
    request.point = spot.at;
    request.force = channel;
    return redEyeRemovalWithPoint(frame, request);
  };
  const bool isRed = spots.red && spots.red->confidence > kWorthTrying;
  if (isRed) {
    std::optional<RepairRecord> repair = repairAt(*spots.red, kRedness);
    if (repair && isConvincing(*repair, *spots.red) && frame.keep(std::move(repair))) return Mended::RedSpot;
  }

  if (!spots.white || spots.white->confidence <= (isRed ? kWorthKeeping : kWorthTrying)) return Mended::Nothing;
  const Prominence& white = *spots.white;
  std::optional<RepairRecord> repair = repairAt(white, kLuma);
  if (!repair) return Mended::Nothing;
  const bool stays =
      isRed ? confidenceOf(*repair, white.max - white.outside) >= kWorthKeeping : isConvincing(*repair, white);
  return stays && frame.keep(std::move(repair)) ? Mended::WhiteSpot : Mended::Nothing;
}

float distanceOfCenters(const BitmapRect& a, const BitmapRect& b) {
  const int32_t dx = (a.mincol - b.mincol + a.maxcol - b.maxcol) / 2,
                dy = (a.minrow - b.minrow + a.maxrow - b.maxrow) / 2;
  return float(std::trunc(std::hypot(dx, dy)));
}

void repairBothEyes(RedEyeFrame& frame, const Face& face) {
  const std::optional<EyeSpots> left = findSpots(frame, face, face.leftEye);
  const std::optional<EyeSpots> right = findSpots(frame, face, face.rightEye);
  if (!left || !right) return;
  const std::optional<ShadeTemplate> shades = shadesForFace(face, frame.pixels);
  const PointRequest request{
      .IOD = face.IOD, .align = shades.has_value(), .matching = shades.value_or(kStandardTemplate)};
  const Mended first = repairEye(frame, *left, request), second = repairEye(frame, *right, request);
  if (first != Mended::WhiteSpot || second != Mended::WhiteSpot) return;

  // White spots that lie much closer together than the eyes are gleams on the inner corners.
  const auto pair = frame.repairs.end() - 2;
  if (distanceOfCenters(pair[0].YR, pair[1].YR) / face.IOD < 0.8f) frame.repairs.erase(pair, frame.repairs.end());
}

// The user has pointed at this eye, so the requirements are low.
void repairOnlyEye(RedEyeFrame& frame, IPoint eye) {
  std::optional<RepairRecord> repair = redEyeRemovalWithPoint(frame, {.point = eye});
  if (repair && distinctness(*repair, heightOfPeak(*repair)) >= 0.0153787f && repair->BI.ovalness >= 0.45f)
    frame.keep(std::move(repair));
}

}  // namespace

void autoRepairFace(RedEyeFrame& frame, const Face& face) {
  if (face.onlyEye)
    repairOnlyEye(frame, *face.onlyEye);
  else if (face.IOD >= kMinIOD && face.IOD <= kMaxIOD)
    repairBothEyes(frame, face);
}

}  // namespace VL::RedEye::PointEngine
