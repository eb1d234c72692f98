// The judge of a face's two repairs: it accepts or refuses them, or adds a missing one. The faces are drawn.
#include "redeye/pairs/pair-judge.h"

#include "hull-engine.h"
#include "redeye/hull-engine/pupil-search.h"
#include "redeye/pairs/close-up.h"
#include "redeye/pairs/pupils.h"
#include "support/repaired-face.h"

namespace VL::RedEye::hulls {
namespace {
using HullEngine::HullRepair;

// Requires that the engine finds a repair in the photo, since both the first element and the
// checked repair are dereferenced directly. Several tests use the result only as a pattern, from
// which repairWithin builds repairs for other places, sides or photos.
HullRepair leftRepairOf(const RedEyedFace& face) {
  return *HullEngine::checkedRepair((*repairsOf(face.photo, {face.record}))[0]);
}

// The outline is a polygon of 24 corners, 15 degrees apart, all of them on the circle. Its sides
// therefore run slightly inside the radius. The face argument is a repair that serves as the
// pattern for the new one.
HullRepair repairAt(LXPoint center, double radius, const HullRepair& face, size_t side, const MeanColor& color) {
  Points outline;
  for (int i = 0; i < 24; i++) outline.push_back(center + direction(2 * kPi * i / 24) * radius);
  return repairWithin(outline, face, side, color);
}

// Whether the judge starts with the given repair or with none. In the second case the repair still
// matters, because settled passes it to repairWithin as the pattern for each repair that the judge
// asks for.
enum class Found { Nothing, One };

// Returns the face's repairs after the judge has received only this one, or none.
Ref<BWArray> settled(const DrawnFace& face, const HullRepair& only, bool canTrace = true, Found found = Found::One) {
  EyePair pair{distanceOfEyes(face.record), {face.record.leftEye.center, face.record.rightEye.center}};
  // The repair names its own side, so it lands in the slot of the eye it belongs to and the other
  // slot stays empty.
  if (found == Found::One) pair.repairs[size_t(only.settings.side)] = repairDictionary(only);
  // Takes the place of the engine that turns an outline into a repair. A null result tells the
  // judge that this eye can't be repaired.
  const auto traced = [&](size_t side, const Points& outline, const MeanColor& color) -> Ref<BWObject> {
    return canTrace ? repairDictionary(repairWithin(outline, only, side, color)) : nullptr;
  };
  // The judge works on the pair in place: it may fill an empty slot and clear a filled one, so the
  // outcome is read from the slots afterwards.
  PairJudge(VLContext::context(), face.photo.image(), nullptr).settle(pair, traced);
  const auto repairs = make<BWArray>();
  // Empty slots are skipped, so the count that the tests compare is the number of eyes that the
  // judge lets be repaired: 0, 1 or 2.
  for (const Ref<BWObject>& repair : pair.repairs)
    if (repair) repairs->push_back(repair);
  return repairs;
}

TEST(PairJudge, RepairsBothRedEyesOrNeither) {
  for (const RGB& color : {RGB{220, 40, 45}, RGB{150, 25, 25}, RGB{230, 100, 130}})
    for (const double iod : {70, 250}) {
      SCOPED_TRACE(testing::Message() << color[0] << " " << color[1] << " " << iod);
      const RedEyedFace face(iod, {0.09, color});
      const HullRepair left = leftRepairOf(face);
      const auto both = settled(face, left);
      EXPECT_EQ(both->count(), 2u);
      const Photo after = repaired(face.photo, both);
      EXPECT_LE(face.rednessLeftIn(after), 0.15);
      EXPECT_LE(reachOfChanges(face.photo, after, face.record), 0.12);
      // If the right eye can't be traced, the good repair of the left one must go too, because one
      // red and one dark eye would look worse than two red ones.
      EXPECT_EQ(settled(face, left, false)->count(), 0u);
      EXPECT_EQ(settled(face, left, true, Found::Nothing)->count(), 2u);

      DrawnFace half = drawFace(iod);
      FaceRecord red = half.record;
      // Without a contour the right eye isn't painted and keeps its healthy pupil. Then a single
      // repair is complete, and the judge must neither add a second nor drop the first.
      red.rightEye.contour = {};
      paintRedEyes(half.photo, red, {0.09, color});
      EXPECT_EQ(settled(half, left)->count(), 1u);
    }
}

// Beyond the edge of the photo its pixels repeat, which would turn the pupil into a red band.
TEST(PairJudge, RepairsBothEyesIfTheEdgeOfThePhotoCutsOne) {
  for (const RGB& color : {RGB{200, 30, 40}, RGB{150, 25, 25}})
    for (const double iod : {70, 200})
      for (const double seen : {0.02, 0.0}) {  // the visible part of the pupil, from its middle outward
        SCOPED_TRACE(testing::Message() << color[0] << " " << iod << " " << seen);
        const RedEyedFace face(iod, {0.07, color});
        const LXRect whole = face.photo.image()->extent();
        // A share of 0.02 at a distance of 200 leaves 4 pixels of the pupil to the left of its
        // middle, and 0 cuts right through the middle. Rounding to whole pixels keeps the crop and
        // the shift from blending neighbouring pixels.
        const double cut = std::round(face.record.leftEye.center.x - seen * iod);
        // A cropped image keeps its old coordinates, so it is moved until its left edge is at 0.
        // The eye points go through the same transform, or they would miss the eyes by the width
        // that was cut off.
        const auto move = LXAffineTransformMakeTranslation(-cut, 0);
        const auto photo = face.photo.image()
                               ->imageByCroppingToRect({cut, 0, whole.width - cut, whole.height})
                               ->imageByApplyingTransform(move);
        const auto filter = photo->autoRedEyeFilterWithFeatures(BWArray::of(faceWithEyePoints(face, move)));
        ASSERT_TRUE(filter);
        const Photo after = photoOf(filter->outputImage());
        // The sample lies about 0.021 of the eye distance from the centre: inside the pupil, whose
        // radius is 0.035, but beside the catch light in its middle. Subtracting the cut converts
        // the drawn face's coordinates to those of the crop.
        for (const EyeLandmarks& eye : {face.record.leftEye, face.record.rightEye})
          EXPECT_LE(after.pixel(int(eye.center.x - cut + 0.015 * iod), int(eye.center.y + 0.015 * iod))[0], 70);
      }
}

TEST(PairJudge, CoversPupilsOfAnyWidth) {
  for (const double iod : {70, 110, 250})
    for (const double diameter : {0.07, 0.13}) {
      SCOPED_TRACE(testing::Message() << iod << " " << diameter);
      const RedEyedFace face(iod, {diameter});
      // The pattern comes from another face with a pupil of the default width, and the judge
      // starts with nothing. The width of both repairs must therefore come from what the judge
      // measures in this photo.
      const auto both = settled(face, leftRepairOf(RedEyedFace(iod)), true, Found::Nothing);
      EXPECT_EQ(both->count(), 2u);
      const Photo after = repaired(face.photo, both);
      EXPECT_LE(face.rednessLeftIn(after), 0.1);
      // A repair may reach 4 pixels beyond the pupil at each size. With a distance of 250 and a
      // diameter of 0.13, that is 16.25 + 4 pixels.
      EXPECT_LE(reachOfChanges(face.photo, after, face.record), diameter / 2 + 4 / iod);
    }
}

TEST(PairJudge, AcceptsOnlyRepairsThatFitThePupil) {
  struct Case {
    double repair;  // its radius around (26, 26)
    LXPoint pupil;
    double radius;  // of its visible part
    bool covers;
  };
  for (const Case& c :
       {Case{5, {26, 26}, 5, true}, Case{8, {26, 26}, 3, false},  // the repair would extend over the iris
        Case{4, {28, 26}, 4, false},                              // a red crescent would stay
        Case{3, {26, 26.5}, 5, false}}) {                         // a red ring would stay
    // Only the lists of pixels are filled in, as they are what the decision here has to rest on:
    // the red pixels, the changed ones, and those that stay red.
    Pairs::RedDisc disc;
    Pairs::Change change;
    for (int y = 0; y < 53; y++)
      for (int x = 0; x < 53; x++) {
        const LXPoint p{double(x), double(y)};
        const bool isRed = distanceBetween(p, c.pupil) <= c.radius,
                   isRepaired = distanceBetween(p, {26, 26}) <= c.repair;
        if (isRed) disc.pupil.push_back(p);
        if (isRepaired) change.pixels.push_back(p);
        // Here, left means what remains and not a side. The list is empty if the repair covers the
        // whole pupil, as in the first two cases, so the second must be refused for its excess: a
        // radius of 8 over one of 3.
        if (isRed && !isRepaired) change.left.push_back(p);
      }
    EXPECT_EQ(Pairs::covers(change, disc), c.covers) << c.repair << " " << c.radius;
  }
}

// The engines may take a catch light for a pupil.
TEST(PairJudge, LeavesCatchLightsOfAnyBrightnessAndTint) {
  for (const RGB& light : {RGB{255, 255, 255}, RGB{255, 215, 190}, RGB{190, 150, 140}, RGB{120, 110, 105}})
    for (const double diameter : {0.03, 0.06}) {
      SCOPED_TRACE(testing::Message() << light[1] << " " << diameter);
      DrawnFace face = drawFace(120);
      paintRedEyes(face.photo, face.record, {diameter, light});
      const HullRepair left = leftRepairOf(RedEyedFace(120, {diameter}));
      EyePair pair{120, {face.record.leftEye.center, face.record.rightEye.center}};
      // Both slots are filled as if an engine had mistaken the lights for pupils. A diameter times
      // 60 is the radius in pixels at a distance of 120, so each repair fits its light exactly and
      // can't be refused for its size or position.
      for (const size_t side : {0, 1})
        pair.repairs[side] = repairDictionary(repairAt(*pair.places[side], diameter * 60, left, side, {}));
      // No callback for tracing is passed, so the judge has nothing to build new repairs with and
      // can just keep or drop the two it gets.
      PairJudge(VLContext::context(), face.photo.image(), nullptr).settle(pair, {});
      EXPECT_FALSE(pair.repairs[0] || pair.repairs[1]);
    }
}

// The engine may follow similar shades onto the iris and the lids.
TEST(PairJudge, ChangesNothingBesideATappedPupil) {
  for (const RGB& red : {RGB{200, 20, 20}, RGB{150, 20, 20}})
    for (const double iod : {90, 200}) {
      SCOPED_TRACE(testing::Message() << red[0] << " " << iod);
      DrawnFace face = drawFace(iod);
      // The order matters: the wide brown iris comes first and the red pupil is painted over its
      // middle. The other way round, the iris would hide the pupil.
      paintRedEyes(face.photo, face.record, {0.2, {190, 110, 70}});
      paintRedEyes(face.photo, face.record, {0.11, red});
      const Ref<BWDictionary> eye{{"leftEye", (*faceWithEyePoints(face))["leftEye"]}};
      const auto filter = face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(eye));
      ASSERT_TRUE(filter);
      const Photo after = photoOf(filter->outputImage());
      EXPECT_LE(reachOfChanges(face.photo, after, face.record), 0.055 + 0.06);
      // A limit on the reach alone would also be met by a filter that changes nothing. This point,
      // 0.025 from the centre and inside the pupil's radius of 0.055, must have become dark.
      const LXPoint below = face.record.leftEye.center + LXPoint{0, 0.025 * iod};
      EXPECT_LE(after.pixel(int(below.x), int(below.y))[0], 70);
    }
}

// A tinted lens in a dark frame looks like a very large pupil.
TEST(PairJudge, LeavesTappedLensesOfTintedGlassesAlone) {
  constexpr double kRadius = 0.2, kFrame = 0.02;
  for (const RGB& tint : {RGB{1, 0.45f, 0.45f}, RGB{1, 0.6f, 0.35f}, RGB{0.85f, 0.2f, 0.2f}})
    for (const double iod : {90, 200}) {
      DrawnFace face = drawFace(iod);
      const LXPoint eye = face.record.leftEye.center;
      for (int y = 0; y < face.photo.height; y++)
        for (int x = 0; x < face.photo.width; x++) {
          const double distance = distanceBetween({double(x), double(y)}, eye) / iod;
          if (distance > kRadius + kFrame) continue;
          uint8_t* pixel = face.photo.pixel(x, y);
          // Half the pixel plus 100 brightens dark parts, as a reflecting lens does. The sum is at
          // most 227.5 and no tint exceeds 1, so the result fits a byte. The fourth sample stays
          // as it is.
          for (size_t i = 0; i < 3; i++)
            pixel[i] = distance > kRadius ? 20 : uint8_t((100 + float(pixel[i]) / 2) * tint[i]);
        }
      const Ref<BWDictionary> point{{"leftEye", (*faceWithEyePoints(face))["leftEye"]}};
      EXPECT_FALSE(face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(point))) << tint[1] << " " << iod;
    }
}

// At the edge of a view in which everything is rather red, a disc without any pixels must not count as the best one.
TEST(PairJudge, LooksForRedDiscsOnlyWithinTheView) {
  Bitmap eye = initBitmap(53, 53, 4);
  const auto paint = [&](int x, int y, const std::array<uint8_t, 4>& color) {
    std::ranges::copy(color, eye.pixel(x, y));
  };
  for (int y = 0; y < eye.height; y++)
    for (int x = 0; x < eye.width; x++) paint(x, y, {200, 90, 80, 255});
  // In this patch around the starting points, red equals green and blue, while everywhere else it
  // exceeds them by 110 or more. Near the top edge, a search for the reddest disc is thus drawn
  // away from where it starts.
  for (int y = 0; y < 8; y++)
    for (int x = 4; x < 20; x++) paint(x, y, {150, 150, 150, 255});
  for (const double y : {0.0, 1.4, 3.0}) {
    const Pairs::RedDisc disc = Pairs::redDiscNear(eye, {12, y}, 2.8);
    // Pixel centres have whole coordinates, so -0.5 is the upper border of row 0. A centre above
    // it would lie outside the view.
    EXPECT_TRUE(disc.center.y >= -0.5 && !disc.pupil.empty()) << y;
  }
}

// In soft photos and small faces, a healthy pupil may be brown or gray.
TEST(PairJudge, RecognizesHealthyPupilsThatArentQuiteBlack) {
  const auto eyeWith = [](const RGB& pupil, const RGB& iris) {
    Bitmap eye = initBitmap(53, 53, 4);
    forEachPixel(eye, [&](int32_t x, int32_t y) {
      const double distance = distanceBetween({double(x), double(y)}, {26, 27});
      // Copying converts the floats to bytes and drops their fractions: shade 122 becomes 122,
      // 103, 97. The iris is a ring just 1.5 pixels wide, as in a small face.
      std::ranges::copy(distance <= 4.5 ? pupil : distance <= 6 ? iris : RGB{200, 150, 130}, eye.pixel(x, y));
    });
    return eye;
  };
  const Bitmap red = eyeWith({200, 30, 40}, {110, 90, 75});
  for (const int shade : {60, 122}) {
    const Bitmap other = eyeWith({float(shade), shade * 0.85f, shade * 0.8f}, {150, 115, 98});
    EXPECT_EQ(Pairs::redPupilsOf({Pairs::pupilOf(red), Pairs::pupilOf(other)}, {1, 0}), (std::array{true, false}))
        << shade;
  }
}

TEST(PairJudge, RepairsOnlyTheTappedPupil) {
  constexpr RGB kDull{130, 80, 60};
  for (const double iod : {70, 160}) {
    const HullRepair face = leftRepairOf(RedEyedFace(iod));
    for (const RGB& other : {RGB{210, 50, 50}, kDull})
      for (const bool isRed : {true, false}) {
        SCOPED_TRACE(testing::Message() << iod << " " << other[0] << " " << isRed);
        DrawnFace both = drawFace(iod);
        FaceRecord left = both.record, right = both.record;
        // Each record keeps the contour of one eye, so that the two pupils can be painted
        // separately in different colours.
        left.rightEye.contour = right.leftEye.contour = {};
        if (isRed) paintRedEyes(both.photo, left, {0.12, kDull});
        paintRedEyes(both.photo, right, {0.12, other});
        const auto traced = [&](size_t side, const Points& outline, const MeanColor& color) -> Ref<BWObject> {
          return repairDictionary(repairWithin(outline, face, side, color));
        };
        EyePair pair{iod, {both.record.leftEye.center, both.record.rightEye.center}};
        // Side 0, the left eye, is the tapped one. The pair has no repairs yet, so whatever is in
        // its slots afterwards was traced at the judge's request. The right eye must stay
        // untouched even where it is the redder of the two.
        pair.meant = 0;
        PairJudge(VLContext::context(), both.photo.image(), nullptr).settle(pair, traced);
        EXPECT_EQ(bool(pair.repairs[0]), isRed);
        EXPECT_FALSE(pair.repairs[1]);
      }
  }
}

// The black pupil shows that an eye is healthy, however red its corner near the nose is.
TEST(PairJudge, RepairsARedEyeBesideAHealthyOneWithARedCorner) {
  for (const double iod : {80, 160}) {
    SCOPED_TRACE(iod);
    DrawnFace face = drawFace(iod);
    FaceRecord red = face.record, corner = face.record;
    red.leftEye.contour = corner.rightEye.contour = {};
    // Eyes are 1 apart in this unit, so 0.15 to the right of the left eye is on the side of the
    // nose. The patch spans 0.115 to 0.185 from the eye's centre and leaves the pupil black.
    corner.leftEye.center.x += 0.15 * iod;
    paintRedEyes(face.photo, red, {0.1, {215, 40, 45}});
    paintRedEyes(face.photo, corner, {0.07, {190, 75, 75}});
    const auto filter = face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(faceWithEyePoints(face)));
    ASSERT_TRUE(filter);
    EXPECT_EQ(repairsIn(filter)->count(), 1u);
    const Photo after = photoOf(filter->outputImage());
    const LXPoint pupil = face.record.rightEye.center + LXPoint{0.025 * iod, 0.025 * iod};
    EXPECT_LE(after.pixel(int(pupil.x), int(pupil.y))[0], 70);
  }
}

// The result is the same for each way in which an application marks the eyes. Between the lids, only the sides of an
// iris are visible.
TEST(PairJudge, TellsRedPupilsFromIrisesAroundBlackPupils) {
  struct Case {
    RedPupil disc, middle;
    bool isRed;
  };
  const RGB black{16, 14, 15};
  for (const Case& c : {Case{{0.18, {185, 75, 70}}, {0.09, black}, false},
                        {{0.18, {140, 70, 30}}, {0.1, {210, 35, 40}}, true},
                        {{0.11, {200, 30, 40}}, {0.05, {115, 18, 24}}, true}})
    for (const double iod : {70, 160}) {
      SCOPED_TRACE(testing::Message() << c.disc.color[0] << " " << c.disc.color[1] << " " << c.middle.color[0] << " "
                                      << iod);
      DrawnFace face = drawFace(iod);
      const Coverage disc = paintRedEyes(face.photo, face.record, c.disc);
      const Coverage middle = paintRedEyes(face.photo, face.record, c.middle);
      // A disc narrower than 0.15 is itself the pupil, with a darker middle, as in the third case.
      // A wider one is an iris, and the middle is the pupil. The redness must be measured in the
      // pupil, since an iris keeps its colour.
      const Coverage& pupils = c.disc.diameter < 0.15 ? disc : middle;
      const auto image = face.photo.image();
      const auto points = faceWithEyePoints(face);
      for (const Ref<BWDictionary>& eyes :
           {faceWithContours(face.record), points, Ref<BWDictionary>{{"leftEye", (*points)["leftEye"]}}}) {
        const auto filter = image->autoRedEyeFilterWithFeatures(BWArray::of(eyes));
        EXPECT_EQ(bool(filter), c.isRed) << eyes->count();
        // The coverage includes the pupils of both eyes. If just the left one is marked, the right
        // one rightly stays red, and the ratio would say nothing about the repair.
        if (filter && eyes->count() > 1)
          EXPECT_LE(redness(photoOf(filter->outputImage()), pupils) / redness(face.photo, pupils), 0.2);
      }
    }
}

// Such a pupil has no edge where red ends, by which repairs usually check their position.
TEST(PairJudge, RepairsPupilsInIrisesOfTheSameTint) {
  for (const double iod : {70, 120}) {
    DrawnFace face = drawFace(iod);
    paintRedEyes(face.photo, face.record, {0.18, {150, 70, 36}});
    // The second call's coverage holds the pupils without the irises, so the redness that the
    // irises keep doesn't count against the repair.
    const Coverage pupils = paintRedEyes(face.photo, face.record, {0.09, {250, 110, 40}});
    const auto filter = face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(faceWithEyePoints(face)));
    ASSERT_TRUE(filter) << iod;
    EXPECT_LE(redness(photoOf(filter->outputImage()), pupils) / redness(face.photo, pupils), 0.1) << iod;
  }
}

TEST(PairJudge, DropsRepairsOnTheIrisOrWithoutEffect) {
  for (const RGB& iris : {RGB{95, 55, 35}, RGB{120, 55, 38}}) {
    DrawnFace face = drawFace(120);
    paintRedEyes(face.photo, face.record, {0.2, iris});
    paintRedEyes(face.photo, face.record, {0.06, {14, 12, 14}});
    const LXPoint eye = face.record.rightEye.center;
    const HullRepair left = leftRepairOf(RedEyedFace(120));
    // The repair is centred 7.8 pixels from the middle of the eye with a radius of 3.6, so it
    // spans 4.2 to 11.4. The black pupil ends at 3.6 and the iris at 12: the repair lies wholly on
    // the iris.
    HullRepair beside = repairAt(eye + LXPoint{0.065 * 120, 0}, 0.03 * 120, left, 1,
                                 {double(iris[0]), double(iris[1]), double(iris[2])});
    beside.pupil.facts.luminance = 200;  // like a white pupil, whose edge the replay doesn't check
    // Shows first that the replay itself would change the photo. The refusal below is then the
    // judge's decision and not the result of a repair without effect, which is what the last
    // expectation covers.
    EXPECT_GT(reachOfChanges(face.photo, repaired(face.photo, BWArray::of(repairDictionary(beside))), face.record), 0);
    EXPECT_EQ(settled(face, beside)->count(), 0u) << iris[0];
    EXPECT_EQ(settled(drawFace(120), left)->count(), 0u);
  }
}

}  // namespace
}  // namespace VL::RedEye::hulls
