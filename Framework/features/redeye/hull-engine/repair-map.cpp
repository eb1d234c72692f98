/*
 * Works out two masks, for pupil and glint, in a rectangle around the hull, crops them to what
 * they change, and paints grey and white through them onto a copy of the face. Three coordinate
 * systems meet here: the picture, the masks' rectangle and the cropped box within it. Failures of
 * a step are passed on to the caller.
 */
#include "redeye/hull-engine/repair-map.h"

#include "core/seeded-random.h"
#include "redeye/bitmap/fill-polygon.h"
#include "redeye/hull-engine/glint.h"
#include "redeye/hull-engine/pupil-mask.h"
#include "redeye/hull-engine/red-rim.h"

namespace VL::RedEye::HullEngine {
namespace {

// Interpolates by `share` / 255.
uint8_t mixed(int32_t from, int32_t to, int32_t share) {
  // Multiplying by 257 makes a share of 255 into 65535, so the shift replaces a division. A share
  // of 0 returns exactly `from`, and 255 exactly `to`.
  return uint8_t(from + (((to - from) * share * 257 + 32768) >> 16));
}

struct Masks {
  BitmapRect rect;  // the masks' position in the picture
  Bitmap pupil, glint;
};

// The part of the eye in which the masks can be set, and whose pixels they are worked out from.
BitmapRect surroundings(const HullRepair& repair) {
  // Leaves room for a glint that reaches past the hull.
  const int32_t margin = 3 + roundToInt(artificialGlintRadius(repair.settings.IOD));
  return intersectBitmapRects(
      insetBitmapRect(pixelsAround(widenedHull(repair.pupil.hull, kHullReach)), -margin, -margin), repair.eye().rect);
}

OrFailure<Masks> masksOf(const Bitmap& face, const HullRepair& repair) {
  constexpr float kWhite = 150;  // no red pupil is as bright
  const BitmapRect rect = surroundings(repair);
  if (rect.empty()) return Failure::NoRepair;
  OrFailure<RepairImages> rendered = FaceImage(face, repair.face.FR).repairImages(rect, repair.settings);
  auto* images = std::get_if<RepairImages>(&rendered);
  if (!images) return std::get<Failure>(rendered);
  Masks masks{rect, initBitmap(rect.width(), rect.height()), std::move(images->glint)};
  Bitmap field = initBitmap(rect.width(), rect.height());
  if (!masks.pupil || !field) return Failure::NoFaceBitmap;

  const ConvexHull hull = movedBy(repair.pupil.hull, originOf(rect) * -1);
  const bool isWhite = repair.pupil.facts.luminance > kWhite;
  // A bright pupil skips this test, as it has no red to show.
  if (!isWhite && !showsRed(hull, images->colors, repair.edge)) return Failure::NoRepair;
  stretchAcrossHull(images->recognition, hull, masks.pupil);
  applyMaxFilter8(masks.pupil, 3);
  renderHullField(hull, field);
  // Both masks are weighted by the hull's field, so nothing is left where the field is 0.
  for (Bitmap* mask : {&masks.pupil, &masks.glint})
    for (int32_t y = 0; y < field.height; y++)
      for (int32_t x = 0; x < field.width; x++) mask->at(x, y) = mixed(0, mask->at(x, y), field.at(x, y));
  // Comes after the weighting, which would otherwise cut off the rim again. With 400 pixels
  // between the eyes it reaches up to 6 pixels.
  coverRedRim(constructSliceBitmap(face, relativeBitmapRect(rect, repair.face.FR)),
              roundToInt(0.015 * repair.settings.IOD), masks.pupil);
  cleanGlint(masks.glint, masks.pupil, originOf(rect), repair.eye(), repair.settings.IOD);
  return masks;
}

// Returns the bounding box of all that is set in the masks, in their coordinates. Also empty if most of the change lies
// outside the lids.
BitmapRect changedPixels(const Masks& masks, const Eye& eye) {
  Bitmap open = initBitmap(masks.rect.width(), masks.rect.height());
  fillPolygon(movedBy(eye.polygon, originOf(masks.rect) * -1), open);
  // Starts inside out, so that the first changed pixel sets all four sides. With no change it
  // stays that way and counts as empty.
  BitmapRect changed = makeBitmapRect(open.width, open.height, 0, 0);
  int64_t moreInside = 0;
  for (int32_t y = 0; y < open.height; y++)
    for (int32_t x = 0; x < open.width; x++) {
      const int64_t change = std::max(masks.pupil.at(x, y), masks.glint.at(x, y));
      if (change == 0) continue;
      changed = unionBitmapRects(changed, makeBitmapRect(x, y, x + 1, y + 1));
      // Changes are weighed by their strength, and an equal balance still counts as inside.
      moreInside += open.at(x, y) ? change : -change;
    }
  return moreInside < 0 ? BitmapRect{} : changed;
}

// Lighter in a brighter face, where black would look like a hole.
double pupilGrey(double faceLuminance) { return roundToInt(255 * (0.08 + 3.6e-6 * faceLuminance * faceLuminance)); }

// Twelve random bits give a whole number from -4 to 4.
int32_t dither(SeededRandom& noise) { return roundToInt(7.5 * ((noise.next() >> 5 & 0xfff) / 4096.0 - 0.5)); }

}  // namespace

OrFailure<RepairMap> repairMap(const Bitmap& face, const HullRepair& repair) {
  const OrFailure<Masks> made = masksOf(face, repair);
  const auto* masks = std::get_if<Masks>(&made);
  if (!masks) return std::get<Failure>(made);
  const BitmapRect changed = changedPixels(*masks, repair.eye());
  if (changed.empty()) return Failure::NoRepair;

  // The box is relative to the masks, so their position is added to place it in the picture.
  const BitmapRect rect = offsetBitmapRect(changed, masks->rect.mincol, masks->rect.minrow);
  Bitmap pixels = copyOfBitmap(face, relativeBitmapRect(rect, repair.face.FR));
  if (!pixels) return Failure::NoFaceBitmap;
  const double grey = pupilGrey(repair.statistics.avgLuminance);
  // The fixed seed, started anew for each map, makes the noise repeatable.
  SeededRandom noise(75838567);
  for (int32_t y = 0; y < pixels.height; y++)
    for (int32_t x = 0; x < pixels.width; x++) {
      // One number is drawn for each pixel, even an unchanged one, so the noise depends only on
      // the place in the box. All three colours share it, which keeps the grey neutral.
      const uint8_t dithered = clampToByte(roundToInt(grey + dither(noise)));
      const uint8_t pupil = masks->pupil.at(changed.mincol + x, changed.minrow + y);
      const uint8_t glint = masks->glint.at(changed.mincol + x, changed.minrow + y);
      // The glint is laid over the darkened pupil, so it stays white where both masks are full.
      // Alpha is left as it was.
      for (uint8_t& c : std::span(pixels.pixel(x, y), 3)) c = mixed(mixed(c, dithered, pupil), 255, glint);
    }
  return RepairMap{std::move(pixels), rect};
}

}  // namespace VL::RedEye::HullEngine
