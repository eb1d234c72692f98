// Straightens drawn scenes, which the test has tilted.
#include "Codexa/ImageProperties.h"
#include "adjusted.h"
#include "support/dice.h"

namespace VL::Enhance {
namespace {

// Draws scenes from formulas, tilts them by a known angle and checks that automatic leveling turns
// them back by that angle or leaves them alone. A scene maps a position to a gray level; tilted()
// samples it into a photo, leveling() asks for the filters, and their names and rotation are
// compared with the tilt. An empty list of filters means that the photo stays as it is. The scenes
// that must stay unchanged contain misleading lines, curves or too little evidence.
constexpr double kDegree = std::numbers::pi / 180;
constexpr int kWidth = 480, kHeight = 360;

// Returns the gray level at a position. The origin is in the middle, and y points up.
using Scene = double (*)(double x, double y);

// The horizon is the step at y = -20, from about 202 above to 88 below. The gradients and the
// faint waves on either side are far weaker.
double sea(double x, double y) { return y > -20 ? 200 - y / 8 + 6 * std::sin(x / 31 + y / 17) : 90 + y / 9; }

double skyline(double x, double y) {
  // Adding 20 keeps the number positive for every x in the picture, as % would otherwise give
  // negative results. House 20 has its roof at 740 % 110 - 10 = 70.
  const int house = int(std::floor(x / 53)) + 20;
  if (y > house * 37 % 110 - 10) return 200;
  // The offset 1060 is 20 * 53, so the three window columns line up with each house while fmod
  // gets a positive argument.
  const bool window = std::fmod(x + 1060, 53.0 / 3) > 9 && std::fmod(y + 1000, 19) > 10;
  return window ? 170 : 40 + house * 29 % 70;
}

double flower(double x, double y) {
  // Seven whole waves fit around the circle, so the outline has no jump where atan2 wraps. The
  // term with the distance bends the petals, which leaves no straight edges.
  const double petals = 110 + 35 * std::sin(7 * std::atan2(y, x) + std::hypot(x, y) / 25);
  return std::hypot(x, y) < 30 ? 220 : std::hypot(x, y) < petals ? 160 : 60;
}

// Draws a scene, rotated counter-clockwise.
Ref<VLImage> tilted(Scene scene, double degrees) {
  Photo photo = RedEye::blankPhoto(kWidth, kHeight);
  // Turns a position in the photo back into the scene, hence the minus sign.
  const LXAffineTransform back = LXAffineTransformMakeRotation(-degrees * kDegree);
  // The fixed seed gives the same noise in each run.
  Dice dice(1);
  for (int y = 0; y < kHeight; y++)
    for (int x = 0; x < kWidth; x++) {
      double gray = dice.between(-6, 6);
      // The samples lie in four different quarters both across and down, so edges that are nearly
      // level or upright get intermediate grays instead of coarse steps.
      for (const LXPoint sample : {LXPoint{.125, .375}, {.375, .875}, {.625, .125}, {.875, .625}}) {
        const LXPoint p = LXPointApplyAffineTransform({x + sample.x - kWidth / 2, kHeight / 2 - y - sample.y}, back);
        gray += scene(p.x, p.y) / 4;
      }
      // A scene must stay between 6 and 249, so that the noise of up to 6 can't leave the range of
      // a byte.
      std::fill_n(photo.pixel(x, y), 3, uint8_t(gray));
      photo.pixel(x, y)[3] = 255;
    }
  return photo.image()->imageByApplyingTransform(LXAffineTransformMakeTranslation(1000, 500));
}

Ref<BWArray> leveling(const Ref<VLImage>& image, const Ref<BWDictionary>& more = nullptr) {
  const auto options = only(more);
  options->set(kVLImageAutoAdjustLevel, true);
  // The accelerometer's values are read from the image, whatever properties are passed.
  return image->autoAdjustmentFiltersWithImageProperties(nullptr, options);
}

double degreesOf(const Ref<BWArray>& filters) {
  // For a rotation, m11 is the cosine and m12 the sine, so atan2 gives the signed angle,
  // counter-clockwise being positive. The list must contain the transform.
  const auto turn = as<BWAffineTransform>(filterNamed(filters, "VLAffineTransform")->valueForKey(kVLInputTransformKey));
  return std::atan2(turn->transformStruct().m12, turn->transformStruct().m11) / kDegree;
}

TEST(Straighten, LevelsThePhotoAndCropsItsEmptyCorners) {
  for (const Scene scene : {sea, skyline})
    for (const double tilt : {-8, -5, -2, 2, 5, 8}) {
      SCOPED_TRACE(testing::Message() << (scene == sea ? "sea " : "skyline ") << tilt);
      const auto image = tilted(scene, tilt);
      const auto filters = leveling(image);
      ASSERT_EQ(namesOf(filters), "VLAffineTransform VLCrop");
      EXPECT_NEAR(degreesOf(filters), -tilt, 0.5);

      const auto level = adjusted(image, filters);
      const LXRect kept = level->extent();
      EXPECT_NEAR(kept.width, kept.height * kWidth / kHeight, 2.5);
      EXPECT_NEAR(LXRectGetMidX(kept), 1000 + kWidth / 2, 0.5);
      const double turn = std::fabs(tilt) * kDegree;
      // The largest centered rectangle of the same proportions that fits into the turned photo.
      // For 8 degrees, the height is 360 / (0.990 + 0.139 * 4 / 3), about 306.
      EXPECT_NEAR(kept.height, kHeight / (std::cos(turn) + std::sin(turn) * kWidth / kHeight), 5) << "no more is cut";
      const Photo whole = photoOf(level);
      for (size_t i = 3; i < whole.bytes.size(); i += 4) ASSERT_EQ(whole.bytes[i], 255);
    }
}

TEST(Straighten, LeavesPhotosThatAreLevelTiltedOnPurposeOrWithoutLines) {
  for (const auto& [scene, tilt] :
       {std::pair<Scene, double>{sea, 0}, {skyline, 0}, {sea, 13}, {skyline, -13}, {sea, 17}, {flower, 0}, {flower, 5}})
    EXPECT_EQ(namesOf(leveling(tilted(scene, tilt))), "") << tilt;
  // The same scene is leveled once the limit is raised from its default to 14, so the limit alone
  // held it back above.
  EXPECT_NEAR(degreesOf(leveling(tilted(sea, 13), {{kVLImageAutoAdjustLevel_MaxAngle, 14}})), -13, 0.5);
  EXPECT_EQ(namesOf(leveling(tilted(sea, 2), {{kVLImageAutoAdjustLevel_MinAngle, 3}})), "");
  // Without a minimum angle, even a tiny turn would show up, so this proves that no direction is
  // found.
  EXPECT_EQ(namesOf(leveling(tilted(flower, 0), {{kVLImageAutoAdjustLevel_MinAngle, 0}})), "");
}

TEST(Straighten, LeavesPhotosWhoseLinesConverge) {
  // The planks of a jetty.
  const Scene planks = [](double x, double y) {
    // All lines meet at (-1500, -260), outside the photo. They rise by about 3 degrees at the
    // bottom and 16 at the top, so no single turn would level them.
    const double slope = (y + 260) / (x + 1500);
    return std::fabs(std::remainder(slope, 0.035)) < 0.006 ? 40.0 : 170.0;
  };
  EXPECT_EQ(namesOf(leveling(tilted(planks, 0))), "");
}

TEST(Straighten, NeedsAHorizonOnBothSidesIfThereAreNoUprightLines) {
  // A rock hides the horizon on one side, so that the rest could also be a shore that runs into the distance.
  static constexpr auto isRock = [](double x, double y) {
    return x > 30 + 30 * std::sin(y / 15) + 9 * std::sin(y / 4);
  };
  // A Scene is a plain function pointer, so these lambdas can't capture anything, and isRock has
  // to be static.
  const Scene left = [](double x, double y) { return isRock(x, y) ? 60 + 10 * std::sin(x / 40) : sea(x, y); };
  const Scene right = [](double x, double y) { return isRock(-x, y) ? 60 + 10 * std::sin(x / 40) : sea(x, y); };
  for (const double tilt : {-4, 4}) {
    EXPECT_EQ(namesOf(leveling(tilted(left, tilt))), "") << tilt;
    EXPECT_EQ(namesOf(leveling(tilted(right, tilt))), "") << tilt;
    // The same tilt is corrected when the whole horizon is visible, so the rock makes the
    // difference.
    EXPECT_EQ(namesOf(leveling(tilted(sea, tilt))), "VLAffineTransform VLCrop") << tilt;
  }
}

TEST(Straighten, FollowsTheHorizonAndNotAHeelingShip) {
  const Scene regatta = [](double x, double y) {
    // The ship's own axes, leaning 8 degrees counter-clockwise. Its hull and seams offer many
    // straight lines at that wrong angle.
    const double turn = 8 * kDegree, across = x * std::cos(turn) + y * std::sin(turn),
                 up = y * std::cos(turn) - x * std::sin(turn);
    const bool hull = std::fabs(across) < 75 && up > -60 && up < -40,
               sails = std::fabs(across) < 60 && up > -30 && up < 130;
    return hull ? 240.0 : sails ? (std::fmod(up + 30, 32) < 3 || std::fabs(across) < 3 ? 60.0 : 235.0) : sea(x, y);
  };
  for (const double tilt : {-3, 0, 3}) {
    const auto filters = leveling(tilted(regatta, tilt));
    // Leaving the photo alone is acceptable here; only a turn that follows the ship is an error.
    if (filters->count()) EXPECT_NEAR(degreesOf(filters), -tilt, 0.5);
  }
}

TEST(Straighten, WorksInAnyStoredOrientation) {
  // The streaks of the clouds slope. Only in the upright image does the horizon extend to both sides.
  const Scene evening = [](double x, double y) {
    return sea(x, y) + (y > 60 ? 6 * std::sin((y - x * std::tan(8 * kDegree)) / 3) : 0);
  };
  // Indexed by orientation, from 1. Only the quarter turns 6 and 8 undo each other; the others are
  // their own inverse.
  constexpr int kInverse[] = {0, 1, 2, 3, 4, 5, 8, 7, 6};
  for (const double tilt : {-4, 4})
    for (int orientation = 1; orientation <= 8; orientation++) {
      const auto stored = tilted(evening, tilt)->imageByApplyingOrientation(kInverse[orientation]);
      // Mirroring reverses the sense of rotation, so the turn that levels the stored pixels
      // changes its sign.
      const bool mirrored = orientation == 2 || orientation == 4 || orientation == 5 || orientation == 7;
      const auto filters = leveling(stored, {{VLDetectorImageOrientation, orientation}});
      ASSERT_EQ(namesOf(filters), "VLAffineTransform VLCrop") << orientation;
      EXPECT_NEAR(degreesOf(filters), mirrored ? tilt : -tilt, 0.5) << orientation;
    }
}

TEST(Straighten, LeavesUprightTreesBehindASlantedSign) {
  // A sign with text in front of a row of trunks.
  const Scene sign = [](double x, double y) {
    // Lines of constant up fall by 7 degrees to the right, which slants the sign's edge and text
    // but not the trunks.
    const double up = y + x * std::tan(7 * kDegree);
    if (up > -30 || std::fabs(x) > 200) return std::fmod(x + 1000, 71) < 30 ? 60.0 : 140.0;
    const int line = int((up + 1000) / 29), column = int((x + 1000) / 11);
    return std::fmod(up + 1000, 29) < 14.5 && (37 * line + 13 * column * column + 7 * column) % 5 > 1 ? 220.0 : 40.0;
  };
  const auto upright = tilted(sign, 0);
  for (const int orientation : {1, 3, 6, 8})
    EXPECT_EQ(namesOf(leveling(upright->imageByApplyingOrientation(orientation),
                               {{VLDetectorImageOrientation, orientation}})),
              "")
        << orientation;
}

TEST(Straighten, UsesTheAccelerometerIfItsValuesArePlausible) {
  const auto image = tilted(sea, 4);
  // For a tilt of 4, the matching roll is 184, 4, -86 or 94 in orientations 1, 3, 6 and 8. A roll
  // that disagrees prevents leveling, as does a pitch of 30. A length of 1.2 or a mirrored
  // orientation makes the roll irrelevant, and the picture decides.
  const struct {
    int orientation;
    double roll, pitch, length;
    bool levels;
  } cases[] = {{1, 184, 0, 1, true}, {1, 176, 0, 1, false}, {1, 176, 0, 1.2, true}, {3, 4, 20, 1, true},
               {3, 4, 30, 1, false}, {3, 4, -30, 2, false}, {6, -86, 0, 1, true},   {6, 0, 0, 1, false},
               {8, 94, 0, 1, true},  {8, -86, 0, 1, false}, {2, 50, 0, 1, true}};
  for (const auto& [orientation, roll, pitch, length, levels] : cases) {
    const double flat = length * std::cos(pitch * kDegree);
    const auto vector = BWArray::of(flat * std::cos(roll * kDegree), flat * std::sin(roll * kDegree),
                                    length * std::sin(pitch * kDegree));
    const Ref<BWDictionary> properties{{kLXImagePropertyOrientation, orientation},
                                       {kLXImagePropertyMakerTavrinDictionary, BWDictionary::of({{"8", vector}})}};
    EXPECT_EQ(leveling(image->imageBySettingProperties(properties))->count() > 0, levels)
        << orientation << " " << roll << " " << pitch;
  }
}

TEST(Straighten, CanLetUprightLinesDecide) {
  const Ref<BWDictionary> verticals{{kVLImageAutoAdjustLevel_UseVerticalDetector, true}};
  // There is no horizon here, so the angle can come only from the upright lines.
  const Scene poles = [](double x, double) { return std::fmod(x + 1000, 71) < 12 ? 50.0 : 190.0; };
  for (const Scene scene : {poles, +sea})
    for (const double tilt : {-5, 5}) EXPECT_NEAR(degreesOf(leveling(tilted(scene, tilt), verticals)), -tilt, 0.5);

  // A shore that runs into the distance, behind an upright pole.
  const auto image = tilted([](double x, double y) { return std::fabs(x - 40) < 3 ? 120 : sea(x, y - x / 12); }, 0);
  // The shore slopes by 1/12, nearly 5 degrees, but the upright pole shows that the photo is
  // level.
  EXPECT_EQ(namesOf(leveling(image, verticals)), "");
  const auto leaning = tilted(poles, 4);
  // Changes the shared options, so it has to follow the checks that rely on the default. The lean
  // of 4 degrees now lies below the threshold.
  verticals->set(kVLImageAutoAdjustLevel_VerticalAngleThreshold, 5);
  EXPECT_EQ(namesOf(leveling(leaning, verticals)), "");
}

}  // namespace
}  // namespace VL::Enhance
