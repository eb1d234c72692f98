#include "redeye/point-engine/engine.h"

#include "redeye/bitmap/spot-color.h"
#include "redeye/point-engine/face/face-search.h"
#include "redeye/point-engine/recorded-pupil.h"
#include "redeye/point-engine/repair-at-point.h"
#include "redeye/point-engine/stored-repair.h"

namespace VL::RedEye {

using namespace PointEngine;

namespace {

Placement wholePicture(LXSize size) {
  const int32_t width = roundToInt(size.width), height = roundToInt(size.height);
  return {width, height, makeBitmapRect(0, 0, width, height)};
}

// Returns the null rectangle if `r` lies outside the image.
LXRect fromBottomLeft(const BitmapRect& r, const Placement& picture) {
  if (intersectBitmapRects(r, picture.subRectangle).empty()) return LXRectNull;
  return LXRectMake(r.mincol, double(picture.fullHeight) - r.maxrow, r.width(), r.height());
}

// Returns whether the repair changes about the same pixels as the recorded one: whether the two rectangles share a
// third of their union.
bool isInPlace(const RepairRecord& repair, const BitmapRect& recorded) {
  constexpr double kLeastShared = 1 / 3.0;
  const auto areaOf = [](const BitmapRect& r) { return r.empty() ? 0 : double(r.width()) * r.height(); };
  const double shared = areaOf(intersectBitmapRects(repair.YR, recorded));
  return shared >= kLeastShared * (areaOf(repair.YR) + areaOf(recorded) - shared);
}

// Returns whether the pixels that the repair changes are redder than those around them.
bool mendsRedSpot(const RepairRecord& repair, const RedEyeFrame& frame) {
  constexpr double kLeastStep = 0.15;
  const BitmapRect& changed = repair.YR;
  const BitmapRect wider = insetBitmapRect(changed, -changed.width() / 3 - 1, -changed.height() / 3 - 1);
  const BitmapRect area = intersectBitmapRects(wider, frame.pixels.bounds());
  const Bitmap before = frame.currentPixels(area);
  Bitmap after = copyOfBitmap(before);
  copyBitmapToSliceOfBitmap(repair.fullNew, after, relativeBitmapRect(changed, area));
  ColorSum spot, around;
  for (int32_t y = 0; y < before.height; y++)
    for (int32_t x = 0; x < before.width; x++) {
      const uint8_t* c = before.pixel(x, y);
      const int change = std::abs(c[0] - after.pixel(x, y)[0]);
      change ? spot.add(c[0], c[1], c[2], change) : around.add(c[0], c[1], c[2]);
    }
  const auto greenness = [](const MeanColor& c) { return tintOf(c.red, c.green); };
  return greenness(around.mean()) - greenness(spot.mean()) >= kLeastStep;
}

// Where a pupil hardly stands out, its repair spills over the iris and the white. This limits the repair to the
// recorded size, around the reddest part.
void keepToSize(RepairRecord& repair, const RedEyeFrame& frame, const BitmapRect& recorded) {
  constexpr double kMostLarger = 1.15, kSoftEdge = 0.3;
  const BitmapRect& changed = repair.YR;
  if (changed.width() <= kMostLarger * recorded.width() && changed.height() <= kMostLarger * recorded.height()) return;
  const Bitmap before = frame.currentPixels(changed);
  const auto forEachPixel = [&](auto&& f) {
    for (int32_t y = 0; y < before.height; y++)
      for (int32_t x = 0; x < before.width; x++) f(x, y, before.pixel(x, y));
  };
  double column = 0, row = 0, sum = 0;
  forEachPixel([&](int32_t x, int32_t y, const uint8_t* c) {
    const double redness = std::max(c[0] - std::max(c[1], c[2]), 0), weight = redness * redness;
    column += weight * x, row += weight * y, sum += weight;
  });
  if (sum == 0) return;
  forEachPixel([&](int32_t x, int32_t y, const uint8_t* was) {
    const double distance =
        std::hypot(2 * (x - column / sum) / recorded.width(), 2 * (y - row / sum) / recorded.height());
    const double share = std::clamp((kMostLarger - distance) / kSoftEdge, 0.0, 1.0);
    uint8_t* is = repair.fullNew.pixel(x, y);
    for (int c = 0; c < 3; c++) is[c] = clampToByte(roundToInt(was[c] + share * (is[c] - was[c])));
  });
}

bool isReduced(const StoredPointRepair& repair, const Placement& place) {
  return repair.fullImageWidth > place.fullWidth && repair.fullImageHeight > place.fullHeight;
}

std::optional<RepairRecord> replayedEnlarged(const RedEyeFrame&, const StoredPointRepair&, bool isWhole);

std::optional<RepairRecord> replayed(const RedEyeFrame& frame, const StoredPointRepair& repair, bool isWhole) {
  const std::optional<RepairData> data = placedRepair(repair, frame.placement);
  if (!data) return std::nullopt;
  const auto sizeError = [&](const RepairRecord& r) {
    return repair.size ? std::abs(storedSize(r, frame.placement) - *repair.size) : 0;
  };
  // In a downscaled copy, a pupil can be fainter than the skin beside it. Then the replay outlines the skin instead.
  const BitmapRect recorded = repairRectangle(repair, frame.placement);
  const auto ifInPlace = [&](std::optional<RepairRecord> r) {
    if (!r || recorded.empty()) return r;
    if (!isInPlace(*r, recorded)) r.reset();
    return r;
  };
  const auto inSize = [&](std::optional<RepairRecord> r) {
    if (r && !recorded.empty()) keepToSize(*r, frame, recorded);
    return r;
  };
  std::optional<RepairRecord> best = ifInPlace(redEyeRemovalWithData(frame, *data));
  const bool fits = best && sizeError(*best) <= 0.1f * repair.size.value_or(0);
  const bool reduced = isReduced(repair, frame.placement);
  // If the pupil has few pixels, an eyelash beside it may have the same position and size by chance.
  const bool mayBeLash = fits && reduced && data->characterizeCase == kRedness && !mendsRedSpot(*best, frame);
  if (fits && !mayBeLash) return inSize(std::move(best));
  if (reduced) {
    std::optional<RepairRecord> enlarged = replayedEnlarged(frame, repair, isWhole);
    return enlarged || !fits ? std::move(enlarged) : inSize(std::move(best));
  }

  // On this copy of the picture the recorded choices don't give the recorded pupil; a new search may come closer. It
  // replaces the replay, since a search on a mended eye would take the lids for the pupil.
  const PointRequest request{.point = data->bitmask.seed,
                             .force = Channel(data->finalEyeCase),
                             .IOD = data->IOD,
                             .align = true,
                             .matching = data->mTemplate};
  std::optional<RepairRecord> found = ifInPlace(redEyeRemovalWithPoint(frame, request));
  if (found && (!best || sizeError(*found) < sizeError(*best))) best = std::move(found);
  // On a crop of the picture, something else may lie at the recorded position.
  if (best && data->characterizeCase == kRedness && !mendsRedSpot(*best, frame)) best.reset();
  if (!best && isWhole && data->finalEyeCase == kRedCancellation && !recorded.empty() &&
      showsPupil(frame, recorded, data->existingTemplate))
    best = redEyeRemovalInRectangle(frame, *data, recorded);
  return inSize(std::move(best));
}

// Replays the repair on the surroundings of the eye, upscaled to the size that the image had when the repair was
// recorded.
std::optional<RepairRecord> replayedEnlarged(const RedEyeFrame& frame, const StoredPointRepair& repair, bool isWhole) {
  const int32_t width = *repair.fullImageWidth, height = *repair.fullImageHeight;
  const Placement place{width, height, searchRectangle(repair, width, height)};
  if (!placedRepair(repair, place)) return std::nullopt;
  Bitmap pixels = frame.currentPixels(frame.pixels.bounds());
  const RedEyeFrame enlarged{enlargedPart(pixels, frame.placement, place), place, frame.info};
  std::optional<RepairRecord> record = replayed(enlarged, repair, isWhole);
  if (!record) return std::nullopt;

  Bitmap after = copyOfBitmap(enlarged.pixels);
  copyBitmapToSliceOfBitmap(record->fullNew, after, record->YR);
  const Bitmap before = copyOfBitmap(pixels);
  addReducedChange(enlarged.pixels, after, place, pixels, frame.placement);

  const double scale = frame.placement.diagonal() / place.diagonal();
  record->data = *placedRepair(repair, frame.placement);
  record->size = {roundToInt(record->size.npixels * scale * scale),
                  roundToInt(record->size.bignpixels * scale * scale)};
  record->YR = bitmapToBitmapDifferenceBitmapRect(before, pixels);
  record->fullNew = copyOfBitmap(pixels, record->YR);
  return record->fullNew ? std::move(record) : std::nullopt;
}

}  // namespace

LXRect VLRedEyeRepair::supportRectangleWithFaceArray(const FaceArray& faces, LXSize imageSize) {
  const Placement picture = wholePicture(imageSize);
  BitmapRect support{INT32_MAX, INT32_MIN, INT32_MAX, INT32_MIN};
  for (const Face& face : completedFaces(faces, picture.subRectangle))
    support = unionBitmapRects(support, supportOfFace(face, picture.fullWidth, picture.fullHeight));
  // Limits the rectangle for faces with wrong positions: farther from the image, the buffer would only hold empty
  // pixels.
  constexpr int32_t kMargin = 2 * kWorkingRadius + 2;
  return fromBottomLeft(intersectBitmapRects(support, insetBitmapRect(picture.subRectangle, -kMargin, -kMargin)),
                        picture);
}

LXRect VLRedEyeRepair::supportRectangleWithRepair(const Any& dictionary, LXSize imageSize) {
  const std::optional<StoredPointRepair> repair = checkedRepair(dictionary);
  if (!repair) return LXRectNull;
  const Placement picture = wholePicture(imageSize);
  const BitmapRect search = searchRectangle(*repair, picture.fullWidth, picture.fullHeight);
  if (!placedRepair(*repair, {picture.fullWidth, picture.fullHeight, search})) return LXRectNull;
  return fromBottomLeft(search, picture);
}

VLRedEyeRepair::VLRedEyeRepair(void* buffer, const LXRect& subRectangle, LXSize fullSize, size_t rowBytes,
                               std::string_view cameraModel)
    : frame_{.pixels = constructBitmap(buffer, roundToInt(subRectangle.width), roundToInt(subRectangle.height), 4, 1,
                                       rowBytes),
             .placement = wholePicture(fullSize),
             .info = {.phoneModel = cameraModel.starts_with("Corvina")}} {
  const double top = double(frame_.placement.fullHeight) - frame_.pixels.height - roundToInt(subRectangle.y);
  frame_.placement.subRectangle =
      offsetBitmapRect(frame_.pixels.bounds(), roundToInt(subRectangle.x), truncateToInt(top));
}

void VLRedEyeRepair::autoRepairWithFaceArray(const FaceArray& faces) {
  for (const Face& face : completedFaces(faces, frame_.placement.subRectangle)) autoRepairFace(frame_, face);
}

void VLRedEyeRepair::executeRepair(const Any& dictionary) {
  if (const std::optional<StoredPointRepair> repair = checkedRepair(dictionary))
    frame_.keep(replayed(frame_, *repair, isWholePicture(*repair, frame_.placement)));
}

Ref<BWArray> VLRedEyeRepair::repairArray() const {
  const auto dictionaries = make<BWArray>();
  for (const RepairRecord& repair : frame_.repairs)
    dictionaries->push_back(repairDictionary(storedRepair(repair, frame_.placement)));
  return dictionaries;
}

void VLRedEyeRepair::repairExternalBuffer() { frame_.applyRepairs(frame_.pixels, frame_.pixels.bounds()); }

}  // namespace VL::RedEye
