/*
 * Judges from the original pixels whether a repair has hit a red pupil. Shape, dullness and a dark
 * middle can each rule it out; after that, one sign in its favour is enough. The repair supplies
 * the region and the weights for its colour, so it must have been computed but not yet written
 * into `pixels`.
 */
#include "redeye/point-engine/face/red-pupil.h"

#include "redeye/bitmap/spot-color.h"

namespace VL::RedEye::PointEngine {
namespace {

MeanColor colorOf(const RepairRecord& repair, const Bitmap& pixels) {
  ColorSum colors;
  for (int32_t y = 0; y < repair.YR.height(); y++)
    for (int32_t x = 0; x < repair.YR.width(); x++) {
      const uint8_t *before = pixels.pixel(repair.YR.mincol + x, repair.YR.minrow + y),
                    *after = repair.fullNew.pixel(x, y);
      // The weight is the change in red, so pixels that the repair left alone don't count, and one
      // taken from 200 to 80 weighs 120.
      colors.add(before[0], before[1], before[2], std::abs(before[0] - after[0]));
    }
  return colors.mean();
}

MeanColor colorAround(IPoint eye, float IOD, const Bitmap& pixels) {
  const int32_t across = roundToInt(IOD / 4), down = roundToInt(IOD / 8);
  const BitmapRect around =
      intersectBitmapRects(makeBitmapRect(eye.x - across, eye.y - down, eye.x + across, eye.y + down), pixels.bounds());
  ColorSum colors;
  for (int32_t y = around.minrow; y < around.maxrow; y++)
    for (int32_t x = around.mincol; x < around.maxcol; x++) {
      const uint8_t* p = pixels.pixel(x, y);
      colors.add(p[0], p[1], p[2]);
    }
  return colors.mean();
}

// An iris has its pupil in the middle, and is then far darker there. Red pupils are not.
bool hasDarkMiddle(const RepairRecord& repair, double luminance, const Bitmap& pixels) {
  const BitmapRect& region = repair.BI.IR;
  // Taking a quarter off each side leaves the middle half each way. `IR` counts from the corner of
  // `CR`, hence the offset below.
  const BitmapRect inner = insetBitmapRect(region, region.width() / 4, region.height() / 4);
  const BitmapRect middle =
      intersectBitmapRects(offsetBitmapRect(inner, repair.data.CR.mincol, repair.data.CR.minrow), pixels.bounds());
  int32_t dark = 0;
  for (int32_t y = middle.minrow; y < middle.maxrow; y++)
    for (int32_t x = middle.mincol; x < middle.maxcol; x++) {
      const uint8_t* p = pixels.pixel(x, y);
      dark += lumaOf(p[0], p[1], p[2]) < 0.6 * luminance;
    }
  // In a middle of 20 x 20, more than 24 dark pixels are too many. An empty middle is never dark.
  return dark > 0.06 * middle.width() * middle.height();
}

}  // namespace

bool looksLikeRedPupil(const RepairRecord& repair, IPoint eye, const Bitmap& pixels, float confidence) {
  const SpotColor color(colorOf(repair, pixels));
  if (repair.BI.ovalness < 0.45f || color.isDull() || hasDarkMiddle(repair, color.luminance, pixels)) return false;
  // Any one of these will do. The surroundings are measured last, and only if the first two fail;
  // against a redness of 0.20 there, 0.30 passes and 0.25 doesn't.
  return confidence >= 0.35f || color.luminance < 100 ||
         color.redness > SpotColor(colorAround(eye, repair.data.IOD, pixels)).redness + 0.08;
}

}  // namespace VL::RedEye::PointEngine
