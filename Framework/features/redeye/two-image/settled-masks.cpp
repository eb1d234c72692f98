#include "redeye/two-image/settled-masks.h"

#include "filters/filter-kit.h"
#include "redeye/bitmap/fill-polygon.h"
#include "redeye/bitmap/processor-bitmap.h"
#include "redeye/masks/repair-log.h"
#include "redeye/pairs/close-up.h"
#include "redeye/pairs/region.h"
#include "redeye/pairs/white-pupils.h"
#include "redeye/two-image/eye-processor.h"

namespace VL::RedEye {
namespace {

using namespace Pairs;

constexpr const char* kMethod = "-[VLRedEyeRaw outputImage]";

// The eye with all that the mask covers of the photo black.
Bitmap repairedUnder(const Bitmap& mask, const Bitmap& eye, const LXRect& photo) {
  Bitmap repaired = copyOfBitmap(eye);
  forEachPixel(repaired, [&](int32_t x, int32_t y) {
    if (Pairs::liesIn(photo, {double(x), double(y)}))
      for (int i = 0; i < 3; i++) repaired.pixel(x, y)[i] = uint8_t(eye.pixel(x, y)[i] * (255 - mask.at(x, y)) / 255);
  });
  return repaired;
}

// Its edge may lie anywhere, as long as no red is left.
bool covers(const Change& change, const RedDisc& disc) {
  return Pairs::covers(change, disc.pupil) && length(change.center - disc.center) <= disc.radius;
}

// Nothing is painted outside, and half a pupil is worse than a red one.
bool liesIn(const LXRect& rect, const Points& pupil) {
  return std::ranges::all_of(pupil, [&](LXPoint p) { return Pairs::liesIn(rect, p); });
}

// A mask that goes on beyond the photo was fitted to the band that its edge leaves there, and not to a pupil.
bool endsIn(const LXRect& photo, const Bitmap& mask) {
  constexpr uint8_t kCovered = 128;
  bool ends = true;
  forEachPixel(mask, [&](int32_t x, int32_t y) {
    ends &= mask.at(x, y) < kCovered || Pairs::liesIn(photo, {double(x), double(y)});
  });
  return ends;
}

// Of a pupil that the edge of the photo cuts, what it had as a whole.
double areaOf(const Points& pupil, const LXRect& photo) {
  const LXRect within = LXRectInset(photo, 1, 1);
  const auto area = double(pupil.size());
  if (std::ranges::all_of(pupil, [&](LXPoint p) { return Pairs::liesIn(within, p); })) return area;
  return std::max(area, kPi / 4 * std::pow(sidesOf(pupil).longest, 2));
}

// Both eyes look into the same light, and pupils that a flash reddens are wide. Smaller red is a part of an iris, a
// made-up lid or the frame of glasses. Where an iris is as red as a pupil, only one of the two may have been parted.
bool areWideAlike(double area, double other) {
  constexpr double kLeastArea = 16, kLeastPart = 0.4;
  const auto [smaller, larger] = std::minmax({area, other});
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
    const auto rectOf = [&](const char* what, size_t side) {
      return as<VLVector>((*as<BWArray>(eye.arguments[what]))[side])->LXRectValue();
    };
    std::array<Change, 2> changes;
    bool endInPhoto = true;
    for (const size_t side : {0, 1}) {
      swapRedAndBlue(eyes[side]);
      const LXRect photo = rectOf("photo", side);
      coverBeyond(photo, eyes[side]);
      changes[side] = changeBetween(eyes[side], repairedUnder(eye.pixels[2 + side], eyes[side], photo));
      endInPhoto &= endsIn(photo, eye.pixels[2 + side]);
    }
    const auto discsWith = [&](double confirmation) {
      return redDiscsOf({&eyes[0], &eyes[1]}, changes, {confirmation, confirmation});
    };
    std::array<RedDisc, 2> discs = discsWith(kConfirmation);
    const auto areCovered = [&] { return covers(changes[0], discs[0]) && covers(changes[1], discs[1]); };
    // Masks that miss a pupil don't tell that it is one.
    if (!areCovered()) discs = discsWith(0);
    const LXPoint across = as<VLVector>(eye.arguments["across"])->LXPointValue();
    std::array<bool, 2> areRed = redPupilsOf({&eyes[0], &eyes[1]}, discs, across);
    const auto areaAt = [&](size_t side) { return areaOf(discs[side].withIris, rectOf("photo", side)); };
    if (areRed[0] && areRed[1] && !areWideAlike(areaAt(0), areaAt(1))) areRed = {};
    for (const size_t side : {0, 1})
      if (areRed[side] && !liesIn(rectOf("rects", side), discs[side].whole)) {
        logRepair(kMethod, "[abort] The eye's rectangle cuts the pupil");
        return false;
      }
    std::array<Bitmap, 2> pupils{initBitmap(kViewSize, kViewSize), initBitmap(kViewSize, kViewSize)};
    if (!pupils[0] || !pupils[1]) return false;
    const bool areOnlyWhite = !areRed[0] && !areRed[1] && areWhitePupils({&eyes[0], &eyes[1]}, changes, across);
    bool areGood = areOnlyWhite;
    areGood |= areRed[0] && areRed[1] && areCovered() && endInPhoto;
    for (const size_t side : {0, 1}) {
      if (areRed[side]) fillPolygon(outlineAround(discs[side].whole, kMargin), pupils[side]);
      if (areOnlyWhite) forEachPixel(pupils[side], [&](int32_t x, int32_t y) { pupils[side].at(x, y) = 255; });
    }
    if (!areGood && (areRed[0] || areRed[1])) logRepair(kMethod, "The masks don't fit the red pupils");
    for (const size_t side : {0, 1})
      if (!areGood && areRed[side] && !isWholePupil(discs[side].whole, discs[side], eyes[side])) {
        logRepair(kMethod, "[abort] Only a part of the pupil was found");
        return false;
      }
    forEachPixel(result, [&](int32_t x, int32_t y) {
      uint8_t* p = result.pixel(x, y);
      p[0] = pupils[0].at(x, y), p[1] = pupils[1].at(x, y), p[2] = areGood ? 255 : 0, p[3] = 255;
    });
    return true;
  }
};

}  // namespace

SettledMasks settledMasks(const ImageRef& primary, const LXRect& photo, const std::array<ImageRef, 2>& masks,
                          const EyePair& eyes) {
  const std::array<LXPoint, 2> places{eyes[0].pupil->LXPointValue(), eyes[1].pupil->LXPointValue()};
  const double distance = std::hypot(places[1].x - places[0].x, places[1].y - places[0].y);
  const double scale = kDistanceOfEyes / std::max(distance, 1.0);
  const auto seen = [&](size_t side) {
    return closeUpOf(primary, places[side], scale)->imageByApplyingFilter("VLLinearToSRGBToneCurve");
  };
  const auto inView = [&](const LXRect& r, size_t side) {
    return vec((r.x - places[side].x) * scale + kViewSize / 2.0, (r.y - places[side].y) * scale + kViewSize / 2.0,
               r.width * scale, r.height * scale);
  };
  const ImageRef settled = PupilSettlingProcessor::shared().applyToEye(
      {0, 0, kViewSize, kViewSize},
      {seen(0), seen(1), closeUpOf(masks[0], places[0], scale), closeUpOf(masks[1], places[1], scale)},
      {{"rects", BWArray::of(inView(eyes[0].rect, 0), inView(eyes[1].rect, 1))},
       {"photo", BWArray::of(inView(photo, 0), inView(photo, 1))},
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
