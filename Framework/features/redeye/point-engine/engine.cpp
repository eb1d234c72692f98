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
  const std::optional<StoredPointRepair> repair = checkedRepair(dictionary);
  const std::optional<RepairData> data = repair ? placedRepair(*repair, frame_.placement) : std::nullopt;
  if (!data) return;
  const auto sizeError = [&](const RepairRecord& r) {
    return repair->size ? std::abs(storedSize(r, frame_.placement) - *repair->size) : 0;
  };
  // On a small copy a pupil can be fainter than the skin beside it, and the outline is then traced around that.
  const bool isReduced = repair->fullImageWidth > frame_.placement.fullWidth;
  const auto unlessAstray = [&](std::optional<RepairRecord> r) {
    if (r && isReduced && !r->YR.contains(data->bitmask.seed.x, data->bitmask.seed.y)) r.reset();
    return r;
  };
  std::optional<RepairRecord> best = unlessAstray(redEyeRemovalWithData(frame_, *data));
  if (!best || sizeError(*best) > 0.1f * repair->size.value_or(0)) {
    // On this copy of the picture the recorded choices don't give the recorded pupil; a new search may come closer. It
    // replaces the replay, since a search on a mended eye would take the lids for the pupil.
    const PointRequest request{.point = data->bitmask.seed,
                               .force = Channel(data->finalEyeCase),
                               .IOD = data->IOD,
                               .align = true,
                               .matching = data->mTemplate};
    std::optional<RepairRecord> found = unlessAstray(redEyeRemovalWithPoint(frame_, request));
    if (found && (!best || sizeError(*found) < sizeError(*best))) best = std::move(found);
  }
  frame_.keep(std::move(best));
}

Ref<BWArray> VLRedEyeRepair::repairArray() const {
  const auto dictionaries = make<BWArray>();
  for (const RepairRecord& repair : frame_.repairs)
    dictionaries->push_back(repairDictionary(storedRepair(repair, frame_.placement)));
  return dictionaries;
}

void VLRedEyeRepair::repairExternalBuffer() { frame_.applyRepairs(frame_.pixels, frame_.pixels.bounds()); }

}  // namespace VL::RedEye
