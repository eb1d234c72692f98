/*
 * Measures how sharp a region of an image is. The region is rendered as a single channel of bytes
 * into a buffer of its own, and the hull engine takes a variance and a count of non-zero values
 * from them. Unusable input and a failed allocation both give empty statistics.
 */
#include <cmath>

#include "Plexa/SurfaceLock.h"
#include "Velorin/VLDualRedEyeFunctions.h"
#include "redeye/hull-engine/face-statistics.h"
#include "redeye/masks/repair-log.h"

using namespace VL::RedEye;

VLFocusStats focusStatsForRegion(const Ref<DQPixelBuffer>&, const Ref<VLContext>& context, const Ref<VLImage>& image,
                                 const LXRect& region) {
  // Shrinks the region inwards to steps of 6 columns and 2 rows: x = 10 with width 100 becomes 12
  // to 108, so 96 wide. A tiny region can come out zero or negative, which the check below
  // refuses, as it does NaN.
  const double x = std::ceil(region.x / 6) * 6, width = std::floor((region.x + region.width) / 6) * 6 - x;
  const double y = std::ceil(region.y / 2) * 2, height = std::floor((region.y + region.height) / 2) * 2 - y;
  if (!context || !image || !(width >= 5 && height >= 5)) return {};

  const bool fits = width <= kPlexaMaximumWidth && height <= kPlexaMaximumHeight;
  const Ref<DQPixelBuffer> buffer = fits ? DQPixelBufferCreate(uint64_t(width), uint64_t(height), 'L008') : nullptr;
  if (!buffer) {
    logRepair("focusStatsForRegion", "Focus Stats: Error in creating pixel buffer");
    return {};
  }
  buffer->setAttachment(kDQImageBufferYCbCrMatrixKey, kDQImageBufferYCbCrMatrix_ITU_R_601_4);
  context->render(image->imageByCroppingToRect({x, y, width, height})
                      ->imageByApplyingTransform(LXAffineTransformMakeTranslation(-x, -y))
                      ->imageByApplyingFilter("VLLinearToSRGBToneCurve"),
                  buffer, {0, 0, width, height}, nullptr);

  const Ref<Plexa>& surface = buffer->plexa();
  const SurfaceLock lock(surface, kPlexaLockReadOnly);
  const Bitmap plane = constructBitmap(PlexaGetBaseAddress(surface), int32_t(width), int32_t(height), 1, 1,
                                       PlexaGetBytesPerRow(surface));
  // The smallest side that passes the size check is 6, which leaves 4 here before the inset.
  const BitmapRect centres = insetBitmapRect(makeBitmapRect(0, 0, plane.width - 2, plane.height - 2), 1, 1);
  const HullEngine::FocusStats stats = HullEngine::focusStatsWithBitmap(plane, 0, centres);
  return {float(stats.variance), uint64_t(stats.nNonZero)};
}
