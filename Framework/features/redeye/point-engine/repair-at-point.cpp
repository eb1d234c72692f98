/*
 * Turns a point, a stored record or a rectangle into a repaired patch of pixels. The search by
 * point tries the channels and picks one; the repeat by record floods again from stored seeds; the
 * rectangle needs neither and draws its own alpha. All three end in mend, which recolours the
 * planes and cuts out what changed. Points and rectangles in requests and records count in the
 * buffer, while channels, masks and planes count from the corner of the candidate's area, so each
 * crossing needs a conversion.
 */
#include "redeye/point-engine/repair-at-point.h"

#include "redeye/point-engine/alpha.h"
#include "redeye/point-engine/discernment.h"
#include "redeye/point-engine/face/skin.h"
#include "redeye/point-engine/pupil-colors.h"
#include "redeye/point-engine/red-cancel.h"
#include "redeye/point-engine/reflection.h"
#include "redeye/point-engine/repair-sizes.h"
#include "redeye/point-engine/snapping.h"
#include "redeye/point-engine/white-cancel.h"

namespace VL::RedEye::PointEngine {
namespace {

BitmapRect workingArea(const RedEyeFrame& frame, IPoint p) {
  return clipBitmapRectToBitmapBounds(alignedBitmapRectAroundPoint(p.x, p.y, kWorkingRadius), frame.pixels);
}

Candidate candidateIn(const RedEyeFrame& frame, const BitmapRect& area, Channel kind) {
  Candidate candidate{area, frame.currentPlanes(area)};
  candidate.channel = computeChannel(candidate.planes, kind);
  return candidate;
}

// For each channel, the position to which the point snapped, and the region found there.
struct Search {
  std::array<IPoint, 3> snapped;
  std::array<Candidate, 3> candidates;
};

Search searchChannels(const RedEyeFrame& frame, const BitmapRect& area, const PointRequest& request) {
  // Between 7.5 and 20, the lower limit turns negative: an IOD of 10 gives (-0.1 + 0.08) * 10 =
  // -0.2. The size then counts as unknown, and computeBitmask gets 0.
  const bool sizeIsKnown = request.IOD != 0 && !frame.info.phoneModel && lowerRepairSize(request.IOD, false) > 0;
  const Planes planes = frame.currentPlanes(area);
  Search search;
  // Redness and red are searched even if another channel is forced, because chooseChannel compares
  // their regions and the eye's colours are read from the redness.
  for (const Channel kind : {kRedness, kRed, kLuma}) {
    // Luma is skipped if the caller asks for another channel.
    if (kind == kLuma && request.force && request.force != kLuma) continue;
    const IPoint point =
        pointFromArea(snapToPupil(computeChannel(planes, kind), pointInArea(request.point, area)), area);
    // The area is laid out anew around the snapped point, so the candidates may have different
    // areas, and their local coordinates can't be compared directly.
    Candidate& c = search.candidates[kind] = candidateIn(frame, workingArea(frame, point), kind);
    c.region = computeBitmask(c.channel, kind, pointInArea(point, c.area), sizeIsKnown ? request.IOD : 0);
    search.snapped[kind] = point;
  }
  return search;
}

// The region in the red channel may be anything that something dark encloses, such as the skin inside the frame of
// glasses.
bool surroundsPupil(const Candidate& red, const Candidate& redness) {
  // Below 8 pixels, the redness region is too small to judge by. With 20 pixels, a red region of
  // 81 counts as surrounding it, and one of 80 doesn't.
  constexpr int32_t kLeastPupil = 8, kMostLarger = 4;
  const int32_t pupil = redness.info().area;
  return pupil >= kLeastPupil && red.info().area > kMostLarger * pupil;
}

Channel chooseChannel(const std::array<Candidate, 3>& candidates, EyeCase eyeCase, const PointRequest& request) {
  // A forced channel passes through the same tests below, so a forced kRed can still end as
  // kRedness.
  const Channel chosen = request.force ? *request.force : redEyeDiscernment(candidates, request.point);
  // The other channels see only a part of a pupil that glows orange or yellow.
  const bool glows = eyeCase == EyeCase::RedToOrange || eyeCase == EyeCase::Orange || eyeCase == EyeCase::Yellow;
  // For a glowing pupil, a chosen region of 150 pixels loses to a red one of 100, since it is less
  // than twice as large.
  const bool isPart = glows && candidates[chosen].info().area < 2 * candidates[kRed].info().area;
  if (chosen != kRed && !isPart) return chosen;
  return surroundsPupil(candidates[kRed], candidates[kRedness]) ? kRedness : kRed;
}

// Convert between coordinates of an area and those of the buffer. A missing region is stored as a threshold of 0 in the
// area's corner.
Flood recordedFlood(const std::optional<PupilRegion>& region, const BitmapRect& area) {
  const Flood flood = region ? region->flood : Flood{};
  return {pointFromArea(flood.seed, area), flood.threshold};
}
Flood floodInArea(const Flood& flood, const BitmapRect& area) {
  return {pointInArea(flood.seed, area), flood.threshold};
}

struct Matte {
  Bitmap alpha;
  PupilSize size;
};

// Changes the candidate's channel: the catch-light has to be filled before the outline and the
// alpha are taken from it. A traced outline is preferred, and works without a region; the flooded
// mask is the fallback.
std::optional<Matte> matteOf(Candidate& pupil, const std::optional<PupilRegion>& reflection) {
  if (pupil.region && reflection) removeCornealReflection(pupil.channel, *pupil.region, reflection->mask);
  Matte matte;
  if (const std::optional<Outline> outline = traceOutline(pupil.channel, pupil.info().area))
    matte.alpha = computePupilAlphaMap(pupil.channel, *outline);
  else if (pupil.region)
    matte.alpha = extractAlpha(pupil.channel, pupil.region->mask);
  else
    return std::nullopt;
  matte.size = featheredOutsize(matte.alpha);
  return matte;
}

bool takesTemplate(const RepairData& data) { return data.align || data.characterizeCase == kRed; }

// A skin luma of 150 asks for a shade of 78. Where no skin is found, the standard average of 40
// serves.
int32_t shadeForSkin(const Planes& planes, const Bitmap& alpha) {
  const std::optional<int32_t> skin = averageSkinLuma(planes, alpha);
  return skin ? roundToInt(*skin * 0.52) : kStandardTemplate.average;
}

// Restores the pixels whose colour wasn't changed. The planes have chroma at half the size only, so these pixels would
// lose their grain.
void restoreUnchanged(const RedEyeFrame& frame, const Planes& before, const Planes& after, RepairRecord& repair) {
  // The planes start at the corner of CR but the new pixels at that of YR, hence two sets of
  // indices. CR must therefore be the area that the planes were taken from.
  const BitmapRect area = relativeBitmapRect(repair.YR, repair.data.CR);
  const Bitmap pixels = frame.currentPixels(repair.YR);
  for (int32_t y = 0; y < pixels.height; y++)
    for (int32_t x = 0; x < pixels.width; x++) {
      const int32_t column = area.mincol + x, row = area.minrow + y;
      if (before.colorAt(column, row) == after.colorAt(column, row))
        std::copy_n(pixels.pixel(x, y), 3, repair.fullNew.pixel(x, y));
    }
}

// If the repair takes a template, shades like those of `from` become like those of `to`.
std::optional<RepairRecord> mend(const RedEyeFrame& frame, const Candidate& pupil, const Matte& matte,
                                 const RepairData& data, const ShadeTemplate& from, const ShadeTemplate& to) {
  // Stays empty for any other eye case, which then ends as if nothing had changed.
  std::optional<Planes> mended;
  if (data.finalEyeCase == kWhiteCancellation) {
    mended = whiteEyeCancellation(pupil, matte.alpha, data);
  } else if (data.finalEyeCase == kRedCancellation) {
    mended = redEyeCancellation(pupil.planes, matte.alpha,
                                takesTemplate(data)
                                    ? buildTransferTable(from, withMedianLike(to, data.existingTemplate))
                                    : automaticTransferTable(data.existingTemplate.average, data.averageSkinMapY));
  }
  const BitmapRect changed = mended ? changedRectangle(*mended, pupil.planes) : BitmapRect{};
  if (changed.empty()) return std::nullopt;
  RepairRecord repair{.data = data,
                      .BI = pupil.info(),
                      .size = matte.size,
                      .YR = offsetBitmapRect(changed, pupil.area.mincol, pupil.area.minrow),
                      .fullNew = ConvertYCbCrtoREDEYEFORMAT(mended->copy(changed))};
  // Has to follow the conversion, as it overwrites some of the converted pixels.
  restoreUnchanged(frame, pupil.planes, *mended, repair);
  return repair;
}

}  // namespace

std::optional<RepairRecord> redEyeRemovalWithPoint(const RedEyeFrame& frame, const PointRequest& request) {
  const BitmapRect area = workingArea(frame, request.point);
  if (area.empty()) return std::nullopt;
  Search search = searchChannels(frame, area, request);
  const Candidate& byRedness = search.candidates[kRedness];
  EyeColors eye = byRedness.region ? examineBitmask(byRedness.planes, byRedness.region->mask) : EyeColors{};
  // Without a region in the red channel there is nothing to switch to, and DarkOrange keeps
  // chooseChannel from treating the pupil as glowing.
  if (eye.eyeCase == EyeCase::RedToOrange && !search.candidates[kRed].region) eye.eyeCase = EyeCase::DarkOrange;
  const Channel kind = chooseChannel(search.candidates, eye.eyeCase, request);
  Candidate& pupil = search.candidates[kind];

  std::optional<PupilRegion> reflection;
  // The catch-light is sought from the centre of the region found, in the luma of the same area,
  // so both masks share their coordinates.
  if (kind == kRedness)
    reflection = computeReflectionBitmask(pupil.planes.luma, nearestPixel(toVector(pupil.info().centroid)));
  const std::optional<Matte> matte = matteOf(pupil, reflection);
  if (!matte) return std::nullopt;

  // For luma no colours are examined, and the standard shades stand in.
  const PupilColors colors = kind == kLuma ? PupilColors{kStandardTemplate} : examineAlpha(pupil.planes, matte->alpha);
  const bool white = kind == kLuma || (frame.info.phoneModel && colors.meanHue >= 3.26f);
  RepairData data{.origHit = request.point,
                  .snapHit = search.snapped[kind],
                  .bitmask = recordedFlood(pupil.region, pupil.area),
                  .cornealReflection = recordedFlood(reflection, pupil.area),
                  .align = request.align,
                  .mTemplate = request.matching,
                  .existingTemplate = colors.shades,
                  .characterizeCase = kind,
                  .finalEyeCase = white ? kWhiteCancellation : kRedCancellation,
                  .IOD = request.IOD,
                  .O = frame.info,
                  .CR = pupil.area};
  // Mend reads this value only for a red cancellation without a template; otherwise it stays 0.
  if (!white && !takesTemplate(data)) data.averageSkinMapY = shadeForSkin(pupil.planes, matte->alpha);

  // A copy, so that the record keeps the measured median and only this call to mend sees the
  // replacement. A level of 3 makes it 96.
  ShadeTemplate shades = colors.shades;
  // In a bright pupil, the brightest of the common shades stands in for the median.
  if (eye.eyeCase >= EyeCase::RedToOrange) shades.med = 32 * eye.level;
  return mend(frame, pupil, *matte, data, shades, movedToward(request.matching, colors.shades));
}

// Repeats the recorded choices without snapping or comparing channels. If the flood now fails or
// touches the edge, matteOf can still succeed with a traced outline.
std::optional<RepairRecord> redEyeRemovalWithData(const RedEyeFrame& frame, const RepairData& data) {
  Candidate pupil = candidateIn(frame, data.CR, data.characterizeCase);
  pupil.region = recomputeBitmask(pupil.channel, floodInArea(data.bitmask, data.CR));
  std::optional<PupilRegion> reflection;
  if (data.characterizeCase == kRedness && data.cornealReflection.threshold != 0)
    reflection = recomputeBitmask(pupil.planes.luma, floodInArea(data.cornealReflection, data.CR));
  const std::optional<Matte> matte = matteOf(pupil, reflection);
  if (!matte) return std::nullopt;
  return mend(frame, pupil, *matte, data, data.existingTemplate, data.mTemplate);
}

// Draws an ellipse as the alpha instead of deriving it from the pixels, so no region is needed.
// The record's area, channel and shades still apply.
std::optional<RepairRecord> redEyeRemovalInRectangle(const RedEyeFrame& frame, const RepairData& data,
                                                     const BitmapRect& rectangle) {
  constexpr double kSoftEdge = 0.25;  // the width of the soft edge, relative to the radius
  const Candidate pupil = candidateIn(frame, data.CR, data.characterizeCase);
  const BitmapRect r = relativeBitmapRect(rectangle, data.CR);
  Matte matte{initBitmap(pupil.channel.width, pupil.channel.height), {}};
  double sum = 0;
  for (int32_t y = std::max(r.minrow, 0); y < std::min(r.maxrow, matte.alpha.height); y++)
    for (int32_t x = std::max(r.mincol, 0); x < std::min(r.maxcol, matte.alpha.width); x++) {
      const double distance =
          std::hypot((2 * x + 1.0 - r.mincol - r.maxcol) / r.width(), (2 * y + 1.0 - r.minrow - r.maxrow) / r.height());
      // The alpha is full up to 0.75 radii and 0 from 1 on; at 0.9 it is 255 * 0.1 / 0.25 = 102.
      // The sum takes the clamped value, as the assignment comes first.
      sum += matte.alpha.at(x, y) = clampToByte(roundToInt(255 * (1 - distance) / kSoftEdge));
    }
  // The first size weighs pixels by alpha; the second is the area of the whole ellipse, even where
  // the rectangle is clipped. For 12 x 10 it is 94.
  matte.size = {roundToInt(sum / 255), roundToInt(std::numbers::pi / 4 * r.width() * r.height())};
  return mend(frame, pupil, matte, data, data.existingTemplate, data.mTemplate);
}

}  // namespace VL::RedEye::PointEngine
