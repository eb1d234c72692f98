#include "redeye/point-engine/engine.h"

#include "redeye/point-engine/face/face-search.h"
#include "redeye/point-engine/repair-at-point.h"
#include "redeye/point-engine/stored-repair.h"

namespace VL::RedEye {

using namespace PointEngine;

namespace {

Placement wholePicture(LXSize size) {
  const int32_t width = roundToInt(size.width), height = roundToInt(size.height);
  return {width, height, makeBitmapRect(0, 0, width, height)};
}

// The null rectangle for one that misses the picture.
LXRect fromBottomLeft(const BitmapRect& r, const Placement& picture) {
  if (intersectBitmapRects(r, picture.subRectangle).empty()) return LXRectNull;
  return LXRectMake(r.mincol, double(picture.fullHeight) - r.maxrow, r.width(), r.height());
}

// A pupil can be fainter than the skin beside it, and the outline is then traced around that.
bool isAround(const RepairRecord& repair, const RepairData& recorded) {
  return repair.YR.contains(recorded.bitmask.seed.x, recorded.bitmask.seed.y);
}

bool isReduced(const StoredPointRepair& repair, const Placement& place) {
  return repair.fullImageWidth > place.fullWidth && repair.fullImageHeight > place.fullHeight;
}

std::optional<RepairRecord> replayedEnlarged(const RedEyeFrame&, const StoredPointRepair&);

std::optional<RepairRecord> replayed(const RedEyeFrame& frame, const StoredPointRepair& repair) {
  const std::optional<RepairData> data = placedRepair(repair, frame.placement);
  if (!data) return std::nullopt;
  const auto sizeError = [&](const RepairRecord& r) {
    return repair.size ? std::abs(storedSize(r, frame.placement) - *repair.size) : 0;
  };
  std::optional<RepairRecord> best = redEyeRemovalWithData(frame, *data);
  const bool isRecordedPupil = best && sizeError(*best) <= 0.1f * repair.size.value_or(0);
  if (isReduced(repair, frame.placement))
    return isRecordedPupil && isAround(*best, *data) ? std::move(best) : replayedEnlarged(frame, repair);
  if (isRecordedPupil) return best;

  // On this copy of the picture the recorded choices don't give the recorded pupil; a new search may come closer. It
  // replaces the replay, since a search on a mended eye would take the lids for the pupil.
  const PointRequest request{.point = data->bitmask.seed,
                             .force = Channel(data->finalEyeCase),
                             .IOD = data->IOD,
                             .align = true,
                             .matching = data->mTemplate};
  std::optional<RepairRecord> found = redEyeRemovalWithPoint(frame, request);
  return found && (!best || sizeError(*found) < sizeError(*best)) ? std::move(found) : std::move(best);
}

// Around the eye, at the size that the picture had when the repair was recorded.
std::optional<RepairRecord> replayedEnlarged(const RedEyeFrame& frame, const StoredPointRepair& repair) {
  const int32_t width = *repair.fullImageWidth, height = *repair.fullImageHeight;
  const Placement place{width, height, searchRectangle(repair, width, height)};
  const std::optional<RepairData> data = placedRepair(repair, place);
  if (!data) return std::nullopt;
  Bitmap pixels = frame.currentPixels(frame.pixels.bounds());
  const RedEyeFrame enlarged{enlargedPart(pixels, frame.placement, place), place, frame.info};
  std::optional<RepairRecord> record = replayed(enlarged, repair);
  if (!record || !isAround(*record, *data)) return std::nullopt;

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
  // Further out there is nothing but more of the same emptiness, wherever a face claims to be.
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
  if (const std::optional<StoredPointRepair> repair = checkedRepair(dictionary)) frame_.keep(replayed(frame_, *repair));
}

Ref<BWArray> VLRedEyeRepair::repairArray() const {
  const auto dictionaries = make<BWArray>();
  for (const RepairRecord& repair : frame_.repairs)
    dictionaries->push_back(repairDictionary(storedRepair(repair, frame_.placement)));
  return dictionaries;
}

void VLRedEyeRepair::repairExternalBuffer() { frame_.applyRepairs(frame_.pixels, frame_.pixels.bounds()); }

}  // namespace VL::RedEye
