// The hull engine as a whole, on drawn faces.
#include "hull-engine.h"

#include "Lattix/Image.h"
#include "redeye/hull-engine/stored-repair.h"
#include "support/log-capture.h"

namespace VL::RedEye::hulls {
namespace {
using HullEngine::Failure;

// The limits complement each other: the first demands that the red is gone, the second that
// nothing further than 0.12 eye distances from the eyes changed, which is 14 pixels at a distance
// of 120.
void expectMended(const RedEyedFace& face, const Photo& after) {
  EXPECT_LE(face.rednessLeftIn(after), 0.15);
  EXPECT_LE(reachOfChanges(face.photo, after, face.record), 0.12);
}

// The pixel at an offset from the left eye, in units of the distance between the eyes.
const uint8_t* pixelNearEye(const Photo& photo, const FaceRecord& face, double x, double y) {
  const double iod = distanceOfEyes(face);
  return photo.pixel(roundToInt(face.leftEye.center.x + x * iod), roundToInt(face.leftEye.center.y + y * iod));
}

// Landmarks are passed by reference, so a visitor can move them in place. The mouth must be known,
// since it's dereferenced unchecked. The contour loop works on a copy of the visitor, so a visitor
// must not count on state of its own.
void forEachLandmark(FaceRecord& face, auto&& visit) {
  for (EyeLandmarks* eye : {&face.leftEye, &face.rightEye}) {
    visit(eye->center);
    std::ranges::for_each(eye->contour, visit);
  }
  visit(*face.mouthCenter);
  visit(face.noseTip);
}

TEST(HullEngine, RepairsRedPupilsOfAllSizes) {
  const struct {
    double iod;
    RedPupil pupil;
    double roll = 0;
  } cases[] = {{70},
               {120},
               {250},
               {500},
               {70, {0.06}},
               {120, {0.06}},
               {250, {0.06}},
               {70, {0.12}},
               {120, {0.12}},
               {250, {0.12}},
               {120, {}, 30},
               {250, {}, 30},
               {120, {0.09, {130, 35, 40}}}};
  // Empty braces and omitted fields keep the defaults of the drawn pupil, so {120, {}, 30} differs
  // from {120} only by the roll of the face.
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.iod << " " << c.pupil.diameter << " " << c.pupil.color[0] << " " << c.roll);
    const RedEyedFace face(c.iod, c.pupil, c.roll);
    const auto repairs = repairsOf(face.photo, {face.record});
    EXPECT_EQ(repairs->count(), 2u);
    expectMended(face, repaired(face.photo, repairs));
  }
}

// The middle of these pupils is as wide as the window that the engine reads around each pixel.
TEST(HullEngine, LeavesNoRedInTheMiddleOfWidePupils) {
  constexpr double kDiameter = 0.14;
  for (const double iod : {99, 119, 159, 199, 239}) {
    const RedEyedFace face(iod, {kDiameter});
    const Photo after = repaired(face.photo, repairsOf(face.photo, {face.record}));
    uint8_t reddest = 0;
    // The scan moves in steps of one pixel over a square. Its corners are 0.3 · √2, about 0.42
    // diameters from the centre and thus still inside the pupil, so soft edges don't count.
    for (double y = -0.3 * kDiameter; y <= 0.3 * kDiameter; y += 1 / iod)
      for (double x = -0.3 * kDiameter; x <= 0.3 * kDiameter; x += 1 / iod) {
        const uint8_t* c = pixelNearEye(after, face.record, x, y);
        // Red that is weaker than green counts as 0, because a negative difference would wrap in
        // the cast to a byte.
        reddest = std::max<uint8_t>(reddest, uint8_t(std::max(c[0] - c[1], 0)));
      }
    EXPECT_LE(reddest, 40) << iod;
  }
}

// The photo is enlarged six times, and only the eyes are kept. A small face that comes first in the list must not
// impair the large one.
TEST(HullEngine, RepairsSoftPupilsInLargeFaces) {
  constexpr double kLarger = 6;
  const RedEyedFace face(200);
  const LXPoint eye = face.record.leftEye.center;
  // The strip has 40 rows above and 40 below the eyes before it's enlarged. Its lower edge is
  // measured from the bottom of the photo.
  const LXRect eyes{0, (face.photo.height - eye.y - 40) * kLarger, face.photo.width * kLarger, 80 * kLarger};
  const auto enlarged = [&](const Photo& photo) {
    return rendered(photo.image()->imageByApplyingTransform(LXAffineTransformMakeScale(kLarger, kLarger)), eyes);
  };
  const auto placed = [&](LXPoint p) { return LXPoint{(p.x + 0.5) * kLarger - 0.5, (p.y - eye.y + 40.5) * kLarger}; };
  FaceRecord large = face.record, small = face.record;
  forEachLandmark(large, [&](LXPoint& p) { p = placed(p); });
  // Halving the coordinates halves the distance between the eyes and moves this face away from the
  // real one, so it describes eyes that aren't there.
  forEachLandmark(small, [](LXPoint& p) { p = p * 0.5; });

  const Photo photo = enlarged(face.photo), healthy = enlarged(drawFace(200).photo);
  const auto repairs = repairsOf(photo, {small, large});
  EXPECT_EQ(repairs->count(), 2u);
  const Photo after = repaired(photo, repairs);
  EXPECT_LE(reachOfChanges(photo, after, large), 0.12);
  const uint8_t* pupil = pixelNearEye(after, large, 0.02, 0.02);
  EXPECT_LT(pupil[0], 70);
  // Enlarging alone must not make a healthy pupil look red.
  EXPECT_EQ(repairsOf(healthy, {large})->count(), 0u);
}

TEST(HullEngine, FindsAPupilInTheSamePositionAtEverySearchSize) {
  const RedEyedFace face(250);
  for (const int type : {0, 1, 2}) {
    const auto repairs = repairsOf(face.photo, {face.record}, {{"downsampleType", type}});
    ASSERT_EQ(repairs->count(), 2u);
    const auto repair = HullEngine::checkedRepair((*repairs)[0]);
    // The pupil may be searched in a reduced image, but its hull is stored at full size. A
    // conversion that ignored the centres of pixels would shift it by half a pixel or more, beyond
    // this limit.
    EXPECT_LT(distanceBetween(HullEngine::centroidOf(repair->pupil.hull), face.record.leftEye.center), 0.45) << type;
  }
}

TEST(HullEngine, MakesRedAndWhitePupilsGreyAndKeepsTheCatchLight) {
  for (const RGB color : {RGB{200, 30, 40}, RGB{240, 235, 215}}) {
    const RedEyedFace face(250, {0.09, color});
    const auto repairs = repairsOf(face.photo, {face.record});
    const Photo after = repaired(face.photo, repairs);
    // At a distance of 250, this is 5 pixels right and down from the centre, on the side away from
    // the catch light.
    const uint8_t* pupil = pixelNearEye(after, face.record, 0.02, 0.02);
    for (int c = 0; c < 3; c++) EXPECT_NEAR(pupil[c], 44, 8) << color[1];
    // Replaying the same repairs twice must give identical bytes, not merely similar ones.
    EXPECT_EQ(after.bytes, repaired(face.photo, repairs).bytes);
    // Green tells the two pupils apart. The catch light is checked only in the red one, where its
    // high green stands out from the pupil's 30.
    if (color[1] < 100) EXPECT_GT(pixelNearEye(after, face.record, -0.007, -0.009)[1], 200);
  }
}

TEST(HullEngine, LeavesHealthyEyesAlone) {
  for (const double iod : {70, 120, 250}) {
    const DrawnFace face = drawFace(iod);
    EXPECT_EQ(repairsOf(face.photo, {face.record})->count(), 0u) << iod;
  }
}

// Brown irises are seldom uniform.
TEST(HullEngine, LeavesASpotOfTheIrisBesideThePupilAlone) {
  DrawnFace face = drawFace(250);
  FaceRecord beside = face.record;
  for (EyeLandmarks* eye : {&beside.leftEye, &beside.rightEye}) eye->center.x += 0.055 * 250;
  // The order matters, as each layer covers the one before. The iris has a radius of 0.1 and the
  // dark pupil one of 0.025. The spot is centred at 0.055 with a radius of 0.03, so it runs from
  // 0.025 to 0.085: it touches the pupil and stays inside the iris.
  paintRedEyes(face.photo, face.record, {0.2, {81, 38, 30}});
  paintRedEyes(face.photo, beside, {0.06, {95, 45, 35}});
  paintRedEyes(face.photo, face.record, {0.05, {14, 12, 14}});
  EXPECT_EQ(repairsOf(face.photo, {face.record})->count(), 0u);
}

TEST(HullEngine, WorksInEveryStoredOrientation) {
  const RedEyedFace face(70);  // small, so that a pixel's shift would show
  const auto turned = [](const Photo& photo, int orientation) {
    const auto image = photo.image()->imageByApplyingOrientation(orientation);
    return rendered(image, image->extent());
  };
  for (int orientation = 1; orientation <= 8; orientation++) {
    SCOPED_TRACE(orientation);
    // This undoes the orientation. 6 and 8 are quarter turns in opposite directions, so each is
    // the other's inverse, while the remaining ones undo themselves.
    const Photo stored = turned(face.photo, orientation == 6 ? 8 : orientation == 8 ? 6 : orientation);
    // The search runs on the upright photo and is merely told the orientation. The repair must
    // then fit the stored pixels, which are turned upright again for the comparison.
    const auto repairs = repairsOf(face.photo, {face.record}, {{"orientation", orientation}});
    EXPECT_EQ((*repairs)[0]->valueForKey("xf")->intValue(), stored.width);
    expectMended(face, turned(repaired(stored, repairs), orientation));
  }
}

TEST(HullEngine, ReplaysAtOtherSizesButNotOtherProportions) {
  const RedEyedFace face(120);
  const auto repairs = repairsOf(face.photo, {face.record});
  for (const double iod : {60, 240}) {
    SCOPED_TRACE(iod);
    const RedEyedFace other(iod);
    expectMended(other, repaired(other.photo, repairs));
  }
  const auto [width, height] = sizeOf(face.photo);
  // A repair fits any size with nearly the same proportions: a deviation of 1.5 percent is
  // accepted and one of 2.5 percent refused. A refusal shows as a null rectangle.
  EXPECT_FALSE(LXRectIsNull(VLRedEyeRepair3::supportRectangleWithRepair((*repairs)[0], {width, height * 1.015})));
  EXPECT_TRUE(LXRectIsNull(VLRedEyeRepair3::supportRectangleWithRepair((*repairs)[0], {width, height * 1.025})));
}

Photo resized(const Photo& photo, LXSize size) {
  // The edges are extended before scaling. Otherwise the outermost pixels would be blended with
  // the transparent surroundings.
  const auto scale = LXAffineTransformMakeScale(size.width / photo.width, size.height / photo.height);
  return rendered(photo.image()->imageByClampingToExtent()->imageByApplyingTransform(scale, true),
                  {0, 0, size.width, size.height});
}

// Enlarged copies are softer than photos that were taken at their size.
TEST(HullEngine, ReplaysOnEnlargedCopies) {
  for (const double iod : {60, 66, 72, 78})
    for (const double diameter : {0.07, 0.1}) {
      const RedEyedFace face(iod, {diameter});
      const auto repairs = repairsOf(face.photo, {face.record});
      ASSERT_EQ(repairs->count(), 2u);
      const LXSize size = sizeOf(face.photo);
      for (const double larger : {2, 3}) {
        SCOPED_TRACE(testing::Message() << iod << " " << diameter << " " << larger);
        const Photo copy = resized(face.photo, {size.width * larger, size.height * larger});
        // The result is brought back to its first size, because the redness is measured at the
        // pupils of the original face.
        EXPECT_LE(face.rednessLeftIn(resized(repaired(copy, repairs), size)), 0.05);
      }
    }
}

TEST(HullEngine, ReplaysOnThumbnails) {
  for (const double iod : {66, 120, 240}) {
    const RedEyedFace face(iod, {0.06});
    const auto repairs = repairsOf(face.photo, {face.record});
    ASSERT_EQ(repairs->count(), 2u);
    for (const double reduced : {24, 30, 36, 45}) {
      SCOPED_TRACE(testing::Message() << iod << " " << reduced);
      // The small face is drawn only to know the size and where its pupils lie. The pixels come
      // from the large photo, reduced to that size, as in a real thumbnail.
      const RedEyedFace small(reduced, {0.06});
      const Photo copy = resized(face.photo, sizeOf(small.photo));
      // Reducing mixes the pupil with its surroundings, so the limit is relative to the redness
      // that the copy had before the repair.
      EXPECT_LT(small.rednessLeftIn(repaired(copy, repairs)), 0.35 * small.rednessLeftIn(copy));
    }
  }
}

TEST(HullEngine, RepairsOneEyeIfTheOtherIsClosedOrUnknown) {
  const RedEyedFace face(120);
  FaceRecord closed = face.record, unknown = face.record, missing = face.record;
  // The left eye fails in three ways: its contour has no height, one of its points is unknown, or
  // the contour is missing. The centres stay, so the distance of 120 can still be measured.
  for (LXPoint& p : closed.leftEye.contour) p.y = closed.leftEye.center.y;
  unknown.leftEye.contour[0].x = NAN;
  missing.leftEye.contour = {};
  FaceRecord nowhere = face.record;
  forEachLandmark(nowhere, [](LXPoint& p) { p.y = NAN; });

  for (const FaceRecord& record : {closed, unknown, missing}) {
    const LogCapture log;
    // The record without usable positions comes first. The valid face must keep its index of 1 in
    // the list, and the unusable one must not stop the search.
    const auto repairs = repairsOf(face.photo, {nowhere, record});
    ASSERT_EQ(repairs->count(), 1u);
    EXPECT_TRUE(log.has("render: empty eye rectangle"));
    const auto settings = (*repairs)[0]->valueForKey("settings");
    EXPECT_EQ(settings->valueForKey("side")->intValue(), 1);
    EXPECT_EQ(settings->valueForKey("faceIndex")->intValue(), 1);
    EXPECT_NEAR(settings->valueForKey("IOD")->doubleValue(), 120, 0.1);
    // The left pupil stays red and the right one is repaired, so about half of the redness
    // remains.
    EXPECT_NEAR(face.rednessLeftIn(repaired(face.photo, repairs)), 0.52, 0.06);
  }
  EXPECT_TRUE(LXRectIsNull(VLRedEyeRepair3::supportRectangleWithFaceArray({nowhere}, optionsFor(face.photo))));
}

TEST(HullEngine, WorksOnEyesAtEveryBorderAndCorner) {
  const RedEyedFace face(120);
  const LXPoint eye = face.record.leftEye.center;
  constexpr int kSide = 100;
  for (const int margin : {0, 9})  // half of the pupil is outside, or only a part of the eye
    for (const int column : {margin, kSide / 2, kSide - margin})
      for (const int row : {margin, kSide / 2, kSide - margin}) {
        SCOPED_TRACE(testing::Message() << column << ", " << row);
        // The cut places the left eye at the given column and row. With a margin of 0, its centre
        // lies right on a border or corner.
        const int left = int(eye.x) - column, top = int(eye.y) - row;
        const Photo cut = rendered(face.photo.image(), LXRectMake(left, face.photo.height - top - kSide, kSide, kSide));
        FaceRecord record = face.record;
        // The landmarks move with the cut, so the right eye and many other points now lie outside
        // the photo, some at negative coordinates.
        forEachLandmark(record, [&](LXPoint& p) { p = {p.x - left, p.y - top}; });
        const auto repairs = repairsOf(cut, {record});
        // With half of the pupil missing, finding nothing is acceptable. Changes that spread over
        // the face aren't, whatever the margin.
        if (margin) EXPECT_GE(repairs->count(), 1u);
        EXPECT_LE(reachOfChanges(cut, repaired(cut, repairs), record), 0.25);
      }
}

TEST(HullEngine, LogsWhyItRepairsNothing) {
  const auto reasons = [](double iod, const Ref<BWDictionary>& options) {
    const RedEyedFace face(iod);
    const LogCapture log;
    EXPECT_EQ(repairsOf(face.photo, {face.record}, options)->count(), 0u);
    return log.text();
  };
  using testing::IsSubstring;
  // The log counts faces from 1, although faceIndex in the settings counts from 0. A distance of
  // 53.9 is too small, whereas 60 passes this check, so the next two calls get as far as their
  // unusual options.
  EXPECT_PRED_FORMAT2(IsSubstring, "(face 1) features too small to resolve properly", reasons(53.9, nullptr));
  EXPECT_PRED_FORMAT2(IsSubstring, "illegal gradient channel", reasons(60, {{"gradientChannel", 10}}));
  EXPECT_PRED_FORMAT2(IsSubstring, "unknown error code", reasons(60, {{"minMagnitude", 5}}));
}

TEST(HullEngine, WritesNothingAfterAFailureOrBeyondItsBuffer) {
  const RedEyedFace face(70);
  const auto repair = (*repairsOf(face.photo, {face.record}))[0];
  const LXRect r = VLRedEyeRepair3::supportRectangleWithRepair(repair, sizeOf(face.photo));
  const Photo before = rendered(face.photo.image(), r, ::kVLFormatBGRA8, displayP3());
  Photo buffer = before;

  VLRedEyeRepair3 engine(buffer.bytes.data(), r, buffer.rowBytes(), optionsFor(face.photo));
  EXPECT_EQ(engine.executeRepair(repair), Failure::None);
  // The failure after a successful repair must also hold back that repair, so the buffer stays as
  // it was.
  EXPECT_EQ(engine.executeRepair("text"), Failure::BadRepairDictionary);
  engine.repairExternalBuffer();

  // The rectangle is one pixel smaller on each side than the repair needs. The engine must refuse
  // it, since it would otherwise work beyond the memory that it was told of.
  VLRedEyeRepair3 tooSmall(buffer.bytes.data(), LXRectInset(r, 1, 1), buffer.rowBytes(), optionsFor(face.photo));
  tooSmall.autoRepairWithFaceArray({face.record});
  EXPECT_EQ(tooSmall.repairArray()->count(), 0u);
  EXPECT_EQ(tooSmall.executeRepair(repair), Failure::NoFaceBitmap);
  tooSmall.repairExternalBuffer();
  // One comparison covers both engines, as they were given the same buffer.
  EXPECT_EQ(buffer.bytes, before.bytes);
}

TEST(HullEngine, ReplaysWithinARender) {
  const RedEyedFace face(70);
  const auto repairs = repairsOf(face.photo, {face.record});
  const LXRect r = VLRedEyeRepair3::supportRectangleWithRepair((*repairs)[0], sizeOf(face.photo));
  for (const bool software : {false, true}) {
    Photo buffer = rendered(face.photo.image(), r, ::kVLFormatBGRA8, displayP3());
    // It stays empty if the callback never runs, so a render that skips the callback fails the
    // test as well.
    std::optional<Failure> failure;
    const auto image = face.photo.image()->imageWithExtent(
        r, "replay", 1 + software, ::kVLFormatBGRA8, ::kVLFormatBGRA8, nullptr,
        [](int, const LXRect& region) { return region; },
        [&](auto&, auto&) {
          // The engine runs inside the callback of a render that is still in progress, so any
          // rendering of its own must not wait for that render to finish.
          VLRedEyeRepair3 engine(buffer.bytes.data(), r, buffer.rowBytes(), optionsFor(face.photo));
          failure = engine.executeRepair((*repairs)[0]);
        });
    softwareOrDefault(software)->createLXImage(image, r);
    EXPECT_EQ(failure, Failure::None);
  }
}

}  // namespace
}  // namespace VL::RedEye::hulls
