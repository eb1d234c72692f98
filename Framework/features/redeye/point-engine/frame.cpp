/*
 * Shows a picture with its repairs in place while the pixels stay as they were: an area is copied
 * first, then each stored patch that meets it is laid over the copy, oldest first.
 */
#include "redeye/point-engine/frame.h"

namespace VL::RedEye::PointEngine {

bool RedEyeFrame::keep(std::optional<RepairRecord> repair) {
  constexpr size_t kMaxRepairs = 32;
  if (!repair || repairs.size() == kMaxRepairs) return false;
  repairs.push_back(std::move(*repair));
  return true;
}

Bitmap RedEyeFrame::currentPixels(const BitmapRect& area) const {
  Bitmap current = copyOfBitmap(pixels, area);
  applyRepairs(current, area);
  return current;
}

Planes RedEyeFrame::currentPlanes(const BitmapRect& area) const {
  return ConvertREDEYEFORMATtoYCbCr(currentPixels(area));
}

void RedEyeFrame::applyRepairs(Bitmap& target, const BitmapRect& area) const {
  for (const RepairRecord& repair : repairs) {
    const BitmapRect shared = intersectBitmapRects(repair.YR, area);
    if (shared.empty()) continue;
    // The shared rectangle is needed twice, relative to the patch that is read and to the area
    // that is written.
    copyBitmapToSliceOfBitmap(constructSliceBitmap(repair.fullNew, relativeBitmapRect(shared, repair.YR)), target,
                              relativeBitmapRect(shared, area));
  }
}

}  // namespace VL::RedEye::PointEngine
