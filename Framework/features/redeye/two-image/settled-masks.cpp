/*
 * Cuts the two red-eye masks of a face down to the pupils that are found red in the photo.
 * masksWithinPupils takes equally scaled close-ups of both eyes and of their masks and hands them
 * to PupilSettlingProcessor. That finds the pupils, tests whether each red one would change enough
 * under its mask, and writes the outlines into one image, with a colour channel per eye. The
 * outlines are then scaled back to the picture and combined with the masks by minimum, so a mask
 * can shrink but not grow.
 */
#include "redeye/two-image/settled-masks.h"

#include "filters/filter-kit.h"
#include "redeye/bitmap/fill-polygon.h"
#include "redeye/bitmap/processor-bitmap.h"
#include "redeye/masks/repair-log.h"
#include "redeye/pairs/close-up.h"
#include "redeye/pairs/pupils.h"
#include "redeye/pairs/region.h"
#include "redeye/two-image/eye-processor.h"

namespace VL::RedEye {
namespace {

using namespace Pairs;

constexpr const char* kMethod = "-[VLRedEyeRaw outputImage]";

// Returns the eye with all pixels black that the mask covers.
Bitmap repairedUnder(const Bitmap& mask, const Bitmap& eye) {
  Bitmap repaired = copyOfBitmap(eye);
  forEachPixel(repaired, [&](int32_t x, int32_t y) {
    // Darkens in proportion to the mask and leaves alpha alone: a value of 200 under a mask of 102
    // becomes 200 * 153 / 255 = 120.
    for (int i = 0; i < 3; i++) repaired.pixel(x, y)[i] = uint8_t(eye.pixel(x, y)[i] * (255 - mask.at(x, y)) / 255);
  });
  return repaired;
}

// Draws the red pupils of a face: that of the left eye in blue, that of the right eye in green. Draws nothing if a mask
// doesn't cover its pupil.
class PupilSettlingProcessor final : public EyeProcessor {
  VL_PROCESSOR(PupilSettlingProcessor)

 private:
  std::vector<VLFormat> inputFormats() const override {
    return {::kVLFormatBGRA8, ::kVLFormatBGRA8, ::kVLFormatR8, ::kVLFormatR8};
  }

  bool draw(const Eye& eye, Bitmap& result) const override {
    constexpr double kMargin = 3;  // in pixels around the red ones, for a soft rim and the darker edge of the pupil
    std::array<Bitmap, 2> eyes;
    const std::array<const Bitmap*, 2> masks{&eye.pixels[2], &eye.pixels[3]};
    for (const size_t side : {0, 1}) {
      eyes[side] = copyOfBitmap(eye.pixels[side]);
      if (!eyes[side]) return false;
      swapRedAndBlue(eyes[side]);
      coverBeyond(as<VLVector>((*as<BWArray>(eye.arguments["photo"]))[side])->LXRectValue(), eyes[side]);
    }
    const std::array<RedDisc, 2> discs{pupilOf(eyes[0]), pupilOf(eyes[1])};
    const std::array<bool, 2> areRed = redPupilsOf(discs, as<VLVector>(eye.arguments["across"])->LXPointValue());
    if (!areRed[0] && !areRed[1]) {
      logRepair(kMethod, "[abort] No red pupils");
      return false;
    }
    for (const size_t side : {0, 1}) {
      if (!areRed[side]) continue;
      Bitmap pupil = initBitmap(kViewSize, kViewSize);
      if (!pupil) return false;
      fillPolygon(outlineAround(discs[side].pupil, kMargin), pupil);
      forEachPixel(pupil, [&](int32_t x, int32_t y) {
        // The full outline is stored before the next line limits it by the mask. masksWithinPupils
        // applies the full-size mask later, so the limited copy serves only the test below.
        result.pixel(x, y)[side] = pupil.at(x, y);
        pupil.at(x, y) = std::min(pupil.at(x, y), masks[side]->at(x, y));
      });
      if (covers(changeBetween(eyes[side], repairedUnder(pupil, eyes[side])), discs[side])) continue;
      logRepair(kMethod, "[abort] The mask doesn't cover the red pupil (%s)", side == 0 ? "left" : "right");
      // One uncovered pupil ends the work for the whole face, even if the other one is already in
      // the result.
      return false;
    }
    return true;
  }
};

}  // namespace

std::array<ImageRef, 2> masksWithinPupils(const ImageRef& primary, const LXRect& photo,
                                          const std::array<ImageRef, 2>& masks, const EyePair& eyes) {
  const std::array<LXPoint, 2> places{eyes[0].pupil->LXPointValue(), eyes[1].pupil->LXPointValue()};
  const double distance = std::hypot(places[1].x - places[0].x, places[1].y - places[0].y);
  // Eyes twice as far apart get half the scale, so kMargin means the same share of a small face
  // and a large one. The lower limit of 1 avoids a division by zero if both pupils coincide.
  const double scale = kDistanceOfEyes / std::max(distance, 1.0);
  const auto seen = [&](size_t side) {
    return closeUpOf(primary, places[side], scale)->imageByApplyingFilter("VLLinearToSRGBToneCurve");
  };
  // Converts a rectangle of the picture to the close-up, where the pupil is in the middle: at
  // scale 2, an edge 50 pixels left of the pupil comes to kViewSize / 2 - 100.
  const auto inView = [&](const LXRect& r, size_t side) {
    return vec((r.x - places[side].x) * scale + kViewSize / 2.0, (r.y - places[side].y) * scale + kViewSize / 2.0,
               r.width * scale, r.height * scale);
  };
  // The images must be in the order of inputFormats. The y of "across" is negated: pupils at (100,
  // 200) and (180, 140) are 100 apart and give (0.8, 0.6).
  const ImageRef settled = PupilSettlingProcessor::shared().applyToEye(
      {0, 0, kViewSize, kViewSize},
      {seen(0), seen(1), closeUpOf(masks[0], places[0], scale), closeUpOf(masks[1], places[1], scale)},
      {{"photo", BWArray::of(inView(photo, 0), inView(photo, 1))},
       {"across", vec((places[1].x - places[0].x) / std::max(distance, 1.0),
                      (places[0].y - places[1].y) / std::max(distance, 1.0))}});
  const auto within = [&](const ImageRef& pupil, size_t side) {
    const double half = kViewSize / 2.0;
    const LXPoint eye = places[side];
    // Undoes the scaling of the close-up, so that its middle falls on the pupil again. The black
    // behind it makes the minimum below zero wherever the close-up doesn't reach.
    const ImageRef inPicture =
        pupil->imageByApplyingTransform({1 / scale, 0, 0, 1 / scale, eye.x - half / scale, eye.y - half / scale}, true)
            ->imageByCompositingOverImage(VLImage::blackImage())
            ->imageByCroppingToRect(eyes[side].rect)
            ->_imageByRenderingToIntermediate();
    return RRminimumRh(masks[side], inPicture)->imageByCroppingToRect(eyes[side].rect);
  };
  return {within(RRextractB8(settled), 0), within(RRextractG8(settled), 1)};
}

}  // namespace VL::RedEye
