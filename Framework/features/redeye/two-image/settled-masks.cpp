#include "redeye/two-image/settled-masks.h"

#include "filters/filter-kit.h"
#include "redeye/bitmap/fill-polygon.h"
#include "redeye/bitmap/processor-bitmap.h"
#include "redeye/masks/repair-log.h"
#include "redeye/pairs/pupils.h"
#include "redeye/two-image/eye-processor.h"

namespace VL::RedEye {
namespace {

using namespace Pairs;

constexpr const char* kMethod = "-[VLRedEyeRaw outputImage]";

// The eye with all that the mask covers black.
Bitmap repairedUnder(const Bitmap& mask, const Bitmap& eye) {
  Bitmap repaired = copyOfBitmap(eye);
  for (int32_t y = 0; y < repaired.height; y++)
    for (int32_t x = 0; x < repaired.width; x++)
      for (int i = 0; i < 3; i++) repaired.pixel(x, y)[i] = uint8_t(eye.pixel(x, y)[i] * (255 - mask.at(x, y)) / 255);
  return repaired;
}

// Its edge may lie anywhere, as long as no red is left.
bool covers(const Change& change, const RedDisc& disc) {
  return Pairs::covers(change, disc.pupil) && length(change.center - disc.center) <= disc.radius;
}

// Nothing is painted outside, and half a pupil is worse than a red one.
bool liesIn(const LXRect& rect, const Points& pupil) {
  return std::ranges::all_of(pupil,
                             [&](LXPoint p) { return LXRectContainsPoint(rect, {p.x + 0.5, kViewSize - p.y - 0.5}); });
}

// Both eyes look into the same light, and pupils that a flash reddens are wide. Smaller red is a part of an iris, a
// made-up lid or the frame of glasses.
bool areWideAlike(const std::array<RedDisc, 2>& discs) {
  constexpr double kLeastArea = 16, kLeastPart = 0.4;
  const auto [smaller, larger] = std::minmax({double(discs[0].pupil.size()), double(discs[1].pupil.size())});
  return smaller >= std::max(kLeastArea, kLeastPart * larger);
}

// The left eye's pupil comes in blue, the right one's in green, and in red whether the masks are good.
class PupilSettlingProcessor final : public EyeProcessor {
  VL_PROCESSOR(PupilSettlingProcessor)

 private:
  std::vector<VLFormat> inputFormats() const override {
    return {::kVLFormatBGRA8, ::kVLFormatBGRA8, ::kVLFormatR8, ::kVLFormatR8};
  }

  bool draw(const Eye& eye, Bitmap& result) const override {
    constexpr double kConfirmation = 1.5;  // as by the point engine
    constexpr double kMargin = 1.8;        // as wide as a soft rim may be; the mask is fitted to the red later
    std::array<Bitmap, 2> eyes{copyOfBitmap(eye.pixels[0]), copyOfBitmap(eye.pixels[1])};
    if (!eyes[0] || !eyes[1]) return false;
    std::array<Change, 2> changes;
    bool areWhite = true;
    for (const size_t side : {0, 1}) {
      swapRedAndBlue(eyes[side]);
      changes[side] = changeBetween(eyes[side], repairedUnder(eye.pixels[2 + side], eyes[side]));
      areWhite &= changes[side] && isWhitePupil(changes[side], eyes[side]);
    }
    const auto discsWith = [&](double confirmation) {
      return redDiscsOf({&eyes[0], &eyes[1]}, changes, {confirmation, confirmation});
    };
    std::array<RedDisc, 2> discs = discsWith(kConfirmation);
    const auto areCovered = [&] { return covers(changes[0], discs[0]) && covers(changes[1], discs[1]); };
    // Masks that miss a pupil don't tell that it is one.
    if (!areCovered()) discs = discsWith(0);
    const LXPoint across = as<VLVector>(eye.arguments["across"])->LXPointValue();
    std::array<bool, 2> areRed = redPupilsOf(discs, across);
    if (areRed[0] && areRed[1] && !areWideAlike(discs)) areRed = {};
    for (const size_t side : {0, 1}) {
      const LXRect rect = as<VLVector>((*as<BWArray>(eye.arguments["rects"]))[side])->LXRectValue();
      if (areRed[side] && !liesIn(rect, discs[side].whole)) {
        logRepair(kMethod, "[abort] The eye's rectangle cuts the pupil");
        return false;
      }
    }
    std::array<Bitmap, 2> pupils{initBitmap(kViewSize, kViewSize), initBitmap(kViewSize, kViewSize)};
    if (!pupils[0] || !pupils[1]) return false;
    bool areGood = areWhite && !areRed[0] && !areRed[1];
    areGood |= areRed[0] && areRed[1] && areCovered();
    for (const size_t side : {0, 1})
      if (areRed[side]) fillPolygon(outlineAround(discs[side].whole, kMargin), pupils[side]);
    if (!areGood && (areRed[0] || areRed[1])) logRepair(kMethod, "The masks don't fit the red pupils");
    for (int32_t y = 0; y < result.height; y++)
      for (int32_t x = 0; x < result.width; x++) {
        uint8_t* p = result.pixel(x, y);
        p[0] = pupils[0].at(x, y), p[1] = pupils[1].at(x, y), p[2] = areGood ? 255 : 0, p[3] = 255;
      }
    return true;
  }
};

}  // namespace

SettledMasks settledMasks(const ImageRef& primary, const std::array<ImageRef, 2>& masks, const EyePair& eyes) {
  const std::array<LXPoint, 2> places{eyes[0].pupil->LXPointValue(), eyes[1].pupil->LXPointValue()};
  const double distance = std::hypot(places[1].x - places[0].x, places[1].y - places[0].y);
  const double scale = kDistanceOfEyes / std::max(distance, 1.0);
  const auto seen = [&](size_t side) {
    return closeUpOf(primary, places[side], scale)->imageByApplyingFilter("VLLinearToSRGBToneCurve");
  };
  const auto rectInView = [&](size_t side) {
    const LXRect& r = eyes[side].rect;
    return vec((r.x - places[side].x) * scale + kViewSize / 2.0, (r.y - places[side].y) * scale + kViewSize / 2.0,
               r.width * scale, r.height * scale);
  };
  const ImageRef settled = PupilSettlingProcessor::shared().applyToEye(
      {0, 0, kViewSize, kViewSize},
      {seen(0), seen(1), closeUpOf(masks[0], places[0], scale), closeUpOf(masks[1], places[1], scale)},
      {{"rects", BWArray::of(rectInView(0), rectInView(1))},
       {"across", vec((places[1].x - places[0].x) / std::max(distance, 1.0),
                      (places[0].y - places[1].y) / std::max(distance, 1.0))}});
  const auto inPicture = [&](const ImageRef& mask, LXPoint eye) {
    const double half = kViewSize / 2.0;
    return mask->imageByApplyingTransform({1 / scale, 0, 0, 1 / scale, eye.x - half / scale, eye.y - half / scale},
                                          true);
  };
  return {RRextractR8(settled)->imageByClampingToExtent(),
          {inPicture(RRextractB8(settled), places[0]), inPicture(RRextractG8(settled), places[1])}};
}

}  // namespace VL::RedEye
