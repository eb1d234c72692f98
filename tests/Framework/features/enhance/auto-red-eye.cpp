// From a photo and its faces to repaired pixels, by the public interface.
#include "Codexa/ImageProperties.h"
#include "Velorin/VLDetector.h"
#include "core/settings.h"
#include "enhance/face-dictionary.h"
#include "support/repaired-face.h"

namespace VL::RedEye {
namespace {

// The face is drawn once and shared by many tests, hence const. A test that paints on a face needs
// one of its own.
const RedEyedFace& usualFace() {
  static const RedEyedFace face(120);
  return face;
}

Ref<BWArray> detectedIn(const Ref<VLImage>& image, const Ref<BWDictionary>& options = nullptr) {
  return VLDetector::detectorOfType(VLDetectorTypeFace)->featuresInImage(image, options);
}

// A failed ASSERT leaves only this function, so the caller still goes on to its next check. The
// key "convexHull" tells the repairs of the hull engine from those of the point engine, which lack
// it.
void expectTwoRepairs(const Ref<VLFilter>& filter, bool ofHulls) {
  ASSERT_EQ(repairsIn(filter)->count(), 2u);
  const auto repairs = repairsIn(filter);
  for (const auto& repair : *repairs) EXPECT_EQ(bool(repair->valueForKey("convexHull")), ofHulls);
}

TEST(AutoRedEye, RepairsFacesWithContoursByHulls) {
  const struct {
    double iod;
    RedPupil pupil;
    double roll = 0;
  } cases[] = {{70, {}},     {250, {}}, {500, {}}, {120, {0.06}}, {120, {0.12}}, {120, {0.09, {130, 35, 40}}},
               {120, {}, 30}};
  // The first three cases vary the size of the face at the usual pupil. The others keep a distance
  // of 120 between the eyes and vary the width and colour of the pupil, or tilt the head by 30
  // degrees.
  for (const auto& [iod, pupil, roll] : cases) {
    SCOPED_TRACE(testing::Message() << iod << " " << pupil.diameter << " " << roll);
    const RedEyedFace face(iod, pupil, roll);
    const auto filter = face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(faceWithContours(face.record)));
    expectTwoRepairs(filter, true);
    expectRepaired(face, filter->outputImage(), kReachOfHulls);
  }
}

// The rest of such a pupil only gleams, and must not stay red.
TEST(AutoRedEye, RepairsPupilsThatGlowOnOneSide) {
  const struct {
    double iod;
    RedPupil pupil;
  } cases[] = {{62, {0.08, {235, 70, 60}, 0.25}},
               {100, {0.12, {255, 110, 95}, 0.4}},
               {160, {0.12, {150, 35, 40}, 0.4}},
               {240, {0.12, {255, 110, 95}, 0.25}}};
  for (const auto& [iod, pupil] : cases) {
    SCOPED_TRACE(iod);
    const RedEyedFace face(iod, pupil);
    const auto filter = face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(faceWithContours(face.record)));
    expectTwoRepairs(filter, true);
    expectRepaired(face, filter->outputImage(), kReachOfHulls);
    // The check of the reach alone would accept a repair that covers only the glowing side. This
    // limit on the red left over makes sure that the dim rest is covered too.
    EXPECT_LE(face.rednessLeftIn(photoOf(filter->outputImage())), 0.21);
  }
  const RedEyedFace face(240, {0.12, {255, 110, 95}, 0.25});
  // The largest of the faces is repeated with mere eye points instead of contours, which sends it
  // through the point engine. It has to meet the same limit.
  const auto filter = face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(faceWithEyePoints(face)));
  EXPECT_LE(face.rednessLeftIn(photoOf(filter->outputImage())), 0.21);
}

// The rim crosses the pupil as a light line. Both parts must become black.
TEST(AutoRedEye, RepairsPupilsBehindTheRimOfGlasses) {
  for (const double iod : {80, 120, 200}) {
    RedEyedFace face(iod);
    const double middle = face.record.leftEye.center.y;
    for (int y = 0; y < face.photo.height; y++)
      for (int x = 0; x < face.photo.width; x++) {
        // The rim is a bar across the whole photo at the height of the left eye. Its half width
        // grows with the face: 0.64 pixels at a distance of 80 between the eyes, which covers one
        // or two rows, and 1.6 at 200, which covers three or four.
        if (std::abs(y - middle) > 0.008 * iod) continue;
        std::ranges::copy(std::array{225, 205, 170}, face.photo.pixel(x, y));
        // The rim is slightly red itself, 225 against 205 and 170. Its pixels are taken out of the
        // pupils, or they would count as red that the repair has left.
        face.pupils[face.photo.index(x, y)] = 0;
      }
    const auto filter = face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(faceWithEyePoints(face)));
    ASSERT_TRUE(filter) << iod;
    EXPECT_LE(face.rednessLeftIn(photoOf(filter->outputImage())), 0.1) << iod;
  }
}

// Only the lashes separate the make-up of a lid from the pupil. In small faces they are hardly wider than a pixel.
TEST(AutoRedEye, TellsRedPupilsFromRedMakeUp) {
  const RGB makeUp{190, 45, 60};
  for (const double iod : {67, 115, 187}) {
    SCOPED_TRACE(iod);
    RedEyedFace face(iod);
    for (int y = 0; y < face.photo.height; y++)
      for (int x = 0; x < face.photo.width; x++)
        for (const LXPoint eye : {face.record.leftEye.center, face.record.rightEye.center}) {
          // Offsets are measured in distances between the eyes, so the make-up scales with the
          // face. Rows count downwards, and negative values of down are above the eye.
          const double right = (x - eye.x) / iod, down = (y - eye.y) / iod;
          if (down > -0.02) continue;
          // The make-up is an ellipse above the eye minus the opening of the eye. Over the middle
          // of the eye it reaches from 0.18 to 0.053 above the centre. With 67 pixels between the
          // eyes, its lower edge is only about 3.6 pixels from the centre of the pupil.
          const double lid = Drawing::ellipse(right, down + 0.07, 0.25, 0.11, 1 / iod) *
                             (1 - Drawing::ellipse(right, down + 0.008, 0.24, 0.045, 1 / iod));
          uint8_t* p = face.photo.pixel(x, y);
          for (size_t c = 0; c < 3; c++) p[c] = clampToByte(roundToInt(std::lerp(double(p[c]), makeUp[c], 0.9 * lid)));
        }
    const auto filter = face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(faceWithContours(face.record)));
    // Exactly two repairs are required: a painted lid must neither be taken for a pupil nor make
    // the search give up the real ones.
    expectTwoRepairs(filter, true);
    expectRepaired(face, filter->outputImage(), 0.085);
  }
}

// Eyeliner along the lid and through a red pupil forms one region with it, as long as the lid.
TEST(AutoRedEye, PaintsNoEyelinerBlack) {
  const RGB liner{120, 25, 35};
  for (const double iod : {115, 250}) {
    RedEyedFace face(iod, {0.06});
    for (int y = 0; y < face.photo.height; y++)
      for (int x = 0; x < face.photo.width; x++)
        for (const LXPoint eye : {face.record.leftEye.center, face.record.rightEye.center}) {
          // The line is 0.34 wide and 0.048 high, about 39 x 5.5 pixels at a distance of 115. It
          // is centred just above the pupil, so that both merge into one red region.
          const double line = Drawing::ellipse((x - eye.x) / iod, (y - eye.y) / iod + 0.015, 0.17, 0.024, 1 / iod);
          uint8_t* p = face.photo.pixel(x, y);
          for (size_t c = 0; c < 3; c++) p[c] = clampToByte(roundToInt(std::lerp(double(p[c]), liner[c], line)));
        }
    const auto filter = face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(faceWithContours(face.record)));
    // Finding no repair is accepted here. If there is one, it may reach 0.11 from the eyes, while
    // the liner extends to 0.17, so a repair that follows the whole line fails.
    if (filter) EXPECT_LE(reachOfChanges(face.photo, photoOf(filter->outputImage()), face.record), 0.11) << iod;
  }
}

// Red edges of the lids below both healthy eyes may look like pupils.
TEST(AutoRedEye, LeavesTheRedEdgesOfLids) {
  const struct {
    double inward, down, height;
    RGB color;
  } edges[] = {{0.05, 0.11, 0.02, {170, 60, 65}}, {0.09, 0.09, 0.028, {130, 45, 55}}};
  for (const double iod : {80, 120, 200})
    for (const auto& [inward, down, height, color] : edges) {
      DrawnFace face = drawFace(iod);
      const LXPoint left = face.record.leftEye.center, right = face.record.rightEye.center;
      for (int y = 0; y < face.photo.height; y++)
        for (int x = 0; x < face.photo.width; x++) {
          // This is 0 at the centre of either eye and grows towards the nose, so one formula
          // paints both lids as mirror images. At a distance of 120, a column 54 pixels from the
          // middle of the face gives 0.05, the centre of the first edge.
          const double fromEye = 0.5 - std::abs(x - (left.x + right.x) / 2) / iod;
          // The height of the left eye serves for both, which holds because the face is drawn
          // without a tilt.
          const double red = Drawing::ellipse(fromEye - inward, (y - left.y) / iod - down, 0.08, height, 1.5 / iod);
          uint8_t* p = face.photo.pixel(x, y);
          for (size_t c = 0; c < 3; c++) p[c] = uint8_t(std::lerp(double(p[c]), color[c], red));
        }
      EXPECT_FALSE(face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(faceWithEyePoints(face))))
          << iod << " " << inward;
    }
}

TEST(AutoRedEye, LeavesRedMarksBelowHealthyEyes) {
  for (const double iod : {75, 160})
    for (const double below : {0.12, 0.14}) {
      DrawnFace face = drawFace(iod);
      FaceRecord marks = face.record;
      // The red is painted with a copy of the record whose eyes lie lower, by 9 pixels for a
      // distance of 75 and an offset of 0.12. The contours move along with the centres. The search
      // gets the unchanged record and thus looks at the healthy eyes.
      for (EyeLandmarks* eye : {&marks.leftEye, &marks.rightEye}) {
        eye->center.y += below * iod;
        for (LXPoint& p : eye->contour) p.y += below * iod;
      }
      paintRedEyes(face.photo, marks, {0.07});
      for (const auto& features : {faceWithContours(face.record), faceWithEyePoints(face)})
        EXPECT_FALSE(face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(features))) << iod << " " << below;
    }
}

// The catch lights hide most of the red, which is far brighter than such a face.
TEST(AutoRedEye, RepairsPupilsWithLargeCatchLightsInDarkFaces) {
  for (const double iod : {70, 160}) {
    DrawnFace face = drawFace(iod);
    // The face is dimmed before the pupils are painted, so that they keep their full brightness.
    // Alpha stays as it is.
    for (size_t i = 0; i < face.photo.bytes.size(); i++)
      if (i % 4 != 3) face.photo.bytes[i] = uint8_t(face.photo.bytes[i] * 0.4);
    // The coverage of the red pupils is kept for the measurement below. The catch lights are
    // painted over them afterwards; in the other order they would vanish under the red.
    const Coverage pupils = paintRedEyes(face.photo, face.record, {0.1, {235, 60, 70}});
    paintRedEyes(face.photo, face.record, {0.05, {255, 250, 250}});
    for (const auto& features : {faceWithContours(face.record), faceWithEyePoints(face)}) {
      const auto filter = face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(features));
      ASSERT_TRUE(filter) << iod;
      // The measure is relative to the photo with its catch lights, since these already hide a
      // part of the red. At most a fifth of what was visible may remain.
      EXPECT_LE(redness(photoOf(filter->outputImage()), pupils), 0.2 * redness(face.photo, pupils)) << iod;
    }
  }
}

TEST(AutoRedEye, RepairsTheSmallFacesOfAGroup) {
  const auto one = usualFace().photo.image()->imageByCompositingOverImage(VLImage::grayImage());
  // The eyes are 120 pixels apart in a photo 6000 wide, just 2% of its width. The gray backdrop
  // has no bounds of its own, so it fills the whole crop, whose origin is negative.
  const auto group = one->imageByCroppingToRect({-3000, -2000, 6000, 4500});
  // Without any features, this method searches for the faces itself, whereas the public one
  // returns no filter for null. The test therefore covers the detection of small faces as well as
  // their repair.
  EXPECT_EQ(repairsIn(group->_autoRedEyeFilterWithFeatures(nullptr, nullptr, nullptr, nullptr))->count(), 2u);
}

// The flashes of some phones make pupils white.
TEST(AutoRedEye, DarkensWhitePupilsAndKeepsCatchLights) {
  const Ref<BWDictionary> tiff{{kLXImagePropertyTIFFModel, "Corvina 7"}};
  // Only the diameter separates the two cases: at 0.1 the white spot is a pupil and both eyes are
  // repaired, at 0.05 it is a catch light and must stay.
  for (const auto& [diameter, repairs] : {std::pair{0.1, 2u}, {0.05, 0u}})
    for (const double iod : {80, 160}) {
      SCOPED_TRACE(testing::Message() << diameter << " " << iod);
      const RedEyedFace face(iod, {diameter, {250, 248, 235}});
      const auto photo =
          face.photo.image()->imageBySettingProperties(BWDictionary::of({{kLXImagePropertyTIFFDictionary, tiff}}));
      const auto filter = photo->autoRedEyeFilterWithFeatures(BWArray::of(faceWithEyePoints(face)));
      // No filter at all counts as zero repairs, which is the expected outcome for the catch
      // lights.
      EXPECT_EQ(filter ? repairsIn(filter)->count() : 0, repairs);
    }
}

TEST(AutoRedEye, LeavesAPinkSpotBesideAHealthyPupil) {
  DrawnFace healthy = drawFace(120);
  // The spot lies 18 pixels beside the centre of the eye and has a radius of 3.6 pixels, so it is
  // near the pupil but outside it.
  const LXPoint spot{healthy.record.leftEye.center.x + 0.15 * 120, healthy.record.leftEye.center.y};
  for (int y = 0; y < healthy.photo.height; y++)
    for (int x = 0; x < healthy.photo.width; x++)
      if (distanceBetween({double(x), double(y)}, spot) <= 0.03 * 120)
        std::ranges::copy(std::array<uint8_t, 3>{250, 120, 120}, healthy.photo.pixel(x, y));
  const auto faces = detectedIn(healthy.photo.image());
  // The absence of a filter proves something only if the face was found, hence this check comes
  // first.
  EXPECT_EQ(faces->count(), 1u);
  EXPECT_FALSE(healthy.photo.image()->autoRedEyeFilterWithFeatures(faces));
}

// In each of these faces, the first search finds only one eye. The last one needs the point engine.
TEST(AutoRedEye, LeavesNoFaceWithOneRedEye) {
  const RedPupil wide{0.12}, dark{0.06, {130, 35, 40}};
  const struct {
    double iod;
    RedPupil pupil;
    double roll = 0;
  } cases[] = {{55, wide, 12}, {58, wide}, {85, dark, 12}, {79, dark, 12}};
  for (const auto& [iod, pupil, roll] : cases) {
    SCOPED_TRACE(iod);
    const RedEyedFace face(iod, pupil, roll);
    const auto filter = face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(faceWithContours(face.record)));
    EXPECT_EQ(repairsIn(filter)->count(), 2u);
    // The wider limit of the point engine applies to all of these faces, because the second search
    // may use that engine.
    expectRepaired(face, filter->outputImage(), kReachOfPoints);
  }

  // The left half of a healthy face is copied over the red-eyed one, row by row. Both are drawn
  // with the same distance of 120, so they have equal sizes and the halves fit. The single repair
  // shows that the further search doesn't invent a second red eye.
  RedEyedFace half(120);
  const Photo healthy = drawFace(120).photo;
  for (int y = 0; y < healthy.height; y++)
    std::copy(healthy.pixel(0, y), healthy.pixel(healthy.width / 2, y), half.photo.pixel(0, y));
  const auto filter = half.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(faceWithContours(half.record)));
  EXPECT_EQ(repairsIn(filter)->count(), 1u);
}

TEST(AutoRedEye, UsesThePointEngineForTwoPointsAndInOlderVersions) {
  const struct {
    double iod;
    RedPupil pupil;
  } cases[] = {{60, {}}, {120, {}}, {500, {}}, {800, {0.12}}};
  for (const auto& [iod, pupil] : cases) {
    SCOPED_TRACE(iod);
    const RedEyedFace face(iod, pupil);
    const auto filter = face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(faceWithEyePoints(face)));
    EXPECT_EQ(repairsIn(filter)->count(), 2u);
    expectRepaired(face, filter->outputImage(), kReachOfPoints);
  }
  const auto image = usualFace().photo.image();
  // The detected face has contours, which would lead to hulls by default. The older versions must
  // use the point engine all the same, so none of their repairs may have a hull.
  for (const char* version : {"1", "2"}) {
    SCOPED_TRACE(version);
    const SettingOverride setting("VL_EDIT_RED_EYE_VERSION", version);
    const auto filter = image->autoRedEyeFilterWithFeatures(detectedIn(image));
    expectTwoRepairs(filter, false);
    expectRepaired(usualFace(), filter->outputImage(), kReachOfPoints);
  }
}

// A single point doesn't show the shades of the face.
TEST(AutoRedEye, DarkensOverexposedPupilsByPoints) {
  for (const RGB& color : {RGB{235, 110, 135}, RGB{225, 120, 110}})
    for (const double iod : {80, 160}) {
      const RedEyedFace face(iod, {0.1, color});
      const auto both = faceWithEyePoints(face);
      // The second dictionary holds the left eye only. Both run through the same check, which
      // therefore looks at the left pupil alone.
      for (const auto& eyes : {both, Ref<BWDictionary>{{"leftEye", (*both)["leftEye"]}}}) {
        SCOPED_TRACE(testing::Message() << color[1] << " " << iod << " " << eyes->count());
        const auto filter = face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(eyes));
        ASSERT_TRUE(filter);
        const Photo after = photoOf(filter->outputImage());
        const LXPoint pupil = face.record.leftEye.center;
        // The sample is taken slightly off the centre, by 1.6 or 3.2 pixels each way. Its red was
        // 235 or 225 and has to fall to 100 or less: removing the tint alone would leave a gray
        // that is too light.
        EXPECT_LE(after.pixel(int(pupil.x + 0.02 * iod), int(pupil.y + 0.02 * iod))[0], 100);
      }
    }
}

// In such small pupils, hardly a pixel is entirely red.
TEST(AutoRedEye, RepairsReducedFacesFromTwoPoints) {
  constexpr double kIOD = 240;
  for (const double iod : {20, 27, 41, 58}) {
    const LXAffineTransform reduction = LXAffineTransformMakeScale(iod / kIOD, iod / kIOD);
    // Faces are drawn large and then reduced, so that the edges of the pupils blend with the iris
    // as in a real small photo. For a distance of 20 the factor is 1/12. Rounding the size down
    // drops a last row or column that the reduced photo would cover only in part.
    const auto reduced = [&](const DrawnFace& face) {
      return photoOf(face.photo.image()
                         ->imageByApplyingTransform(reduction, true)
                         ->imageByCroppingToRect({0, 0, std::floor(face.photo.width * iod / kIOD),
                                                  std::floor(face.photo.height * iod / kIOD)}));
    };
    const DrawnFace healthy = drawFace(kIOD);
    // The eye points go through the same reduction as the photo. They are taken from the healthy
    // face but serve for the red ones too, since the pupils don't change where the eyes are.
    const auto features = BWArray::of(faceWithEyePoints(healthy, reduction));
    EXPECT_FALSE(reduced(healthy).image()->autoRedEyeFilterWithFeatures(features)) << iod;
    for (const RedPupil& pupil : {RedPupil{}, {0.12}, {0.09, {230, 100, 130}}}) {
      SCOPED_TRACE(testing::Message() << iod << " " << pupil.diameter << " " << int(pupil.color[1]));
      const Photo before = reduced(RedEyedFace(kIOD, pupil));
      const auto filter = before.image()->autoRedEyeFilterWithFeatures(features);
      EXPECT_EQ(filter ? repairsIn(filter)->count() : 0, 2u);
      const Photo after = photoOf(filter->outputImage());
      const auto rednessOf = [&](const Photo& photo, const char* eye) {
        const LXPoint p = as<VLVector>((*features)[0]->valueForKey(eye))->LXPointValue();
        // The points have their origin at the bottom, the rows of a photo at the top, so y has to
        // be flipped.
        const uint8_t* c = photo.pixel(int(p.x), int(photo.height - p.y));
        // Redness is the lead of red over the stronger of the other channels: a pupil of (230,
        // 100, 130) has 100. Gray has 0, however light it is.
        return c[0] - std::max(c[1], c[2]);
      };
      for (const char* eye : {"leftEye", "rightEye"}) EXPECT_LE(rednessOf(after, eye), 0.4 * rednessOf(before, eye));
    }
  }
}

TEST(AutoRedEye, LeavesPurpleReflectionsInHealthyEyes) {
  // In each of these colours blue is at least as strong as red, while in a red pupil red leads
  // both other channels. The last one is dark, so brightness can't be what tells them apart.
  for (const RGB& light : {RGB{200, 40, 200}, RGB{130, 60, 255}, RGB{90, 30, 110}})
    for (const double diameter : {0.05, 0.09}) {
      SCOPED_TRACE(testing::Message() << int(light[0]) << " " << diameter);
      const RedEyedFace face(120, {diameter, light});
      for (const auto& features : {faceWithContours(face.record), faceWithEyePoints(face)})
        EXPECT_FALSE(face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(features)));
    }
}

// A single point may lie anywhere in the eye, or in a healthy one.
TEST(AutoRedEye, RepairsAnOnlyEyeIfItIsRed) {
  const DrawnFace healthy = drawFace(120);
  const auto repairOf = [](const DrawnFace& face, double right, double down) {
    // The tap is given in image coordinates with y upwards, so both the row of the eye and the
    // offset downwards are subtracted from the height. An offset of 0.12 is 14.4 pixels here.
    const LXPoint eye = face.record.leftEye.center, p{eye.x + 120 * right, face.photo.height - eye.y - 120 * down};
    return face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(Ref<BWDictionary>{{"leftEye", p}}));
  };
  // The taps range from the centre of the pupil to the skin 24 pixels above and below it. Wherever
  // the search starts, it must find nothing to repair in a healthy face.
  for (const auto& [right, down] :
       {std::pair{0.0, 0.0}, {0.04, 0.01}, {-0.1, 0.0}, {0.12, 0.0}, {0.0, -0.2}, {0.0, 0.2}}) {
    SCOPED_TRACE(testing::Message() << right << " " << down);
    EXPECT_FALSE(repairOf(healthy, right, down));
  }
  for (const RedPupil& pupil : {RedPupil{},
                                {0.12},
                                {0.09, {130, 35, 40}},
                                // lit from the side, so that the reddest part is off centre
                                {0.07, {130, 35, 40}, 0.5},
                                {0.12, {230, 100, 90}, 0.35},
                                // in a faded photo
                                {0.09, {200, 125, 125}},
                                {0.1, {220, 140, 140}}})
    EXPECT_TRUE(repairOf(RedEyedFace(120, pupil), 0.01, -0.01)) << int(pupil.color[0]) << " " << pupil.gleam;
}

// The pupils of such a face are wider than the point engine can find.
TEST(AutoRedEye, RepairsAnOnlyEyeOfALargeFace) {
  constexpr double kEnlarged = 7.5;
  const auto enlarged = [](const Photo& photo) {
    return photo.image()->imageByApplyingTransform(LXAffineTransformMakeScale(kEnlarged, kEnlarged));
  };
  const auto repairOf = [&](const DrawnFace& face, double right) {
    const LXPoint eye = face.record.leftEye.center;
    // The tap is enlarged with the photo. The eyes are then 900 pixels apart, and an offset of
    // 0.03 means 27 pixels.
    const LXPoint p{kEnlarged * (eye.x + 120 * right), kEnlarged * (face.photo.height - eye.y)};
    return enlarged(face.photo)->autoRedEyeFilterWithFeatures(BWArray::of(Ref<BWDictionary>{{"leftEye", p}}));
  };
  const RedEyedFace red(120, {0.1});
  for (const double right : {-0.02, 0.0, 0.03}) {
    // The healthy face is tapped at the same place, so that a larger search radius can't succeed
    // by painting whatever is dark or warm.
    EXPECT_FALSE(repairOf(drawFace(120), right)) << right;
    const Ref<VLFilter> repair = repairOf(red, right);
    ASSERT_TRUE(repair) << right;
    // The result is reduced to the original size again, because the coverage of the pupils belongs
    // to the small photo.
    const Photo after = photoOf(repair->outputImage()->imageByApplyingTransform(
        LXAffineTransformMakeScale(1 / kEnlarged, 1 / kEnlarged), true));
    EXPECT_LE(red.rednessLeftIn(after), 0.6) << right;  // the other eye stays red
  }
}

TEST(AutoRedEye, LeavesATappedLargeCatchLight) {
  constexpr double kIOD = 150, kSoftness = 0.036 * kIOD;
  DrawnFace face = drawFace(kIOD);
  const LXPoint eye = face.record.leftEye.center;
  for (int y = 0; y < face.photo.height; y++)
    for (int x = 0; x < face.photo.width; x++) {
      // The light fades like a bell curve from 250 at the centre. Its softness is 5.4 pixels: at
      // that distance 61% of the light is left, at twice the distance 14%. It has no edge that
      // could mark it as a small spot.
      const double radii = distanceBetween({double(x), double(y)}, eye) / kSoftness,
                   light = std::exp(-radii * radii / 2);
      uint8_t* pixel = face.photo.pixel(x, y);
      for (int c = 0; c < 3; c++) pixel[c] = uint8_t(pixel[c] + light * (250 - pixel[c]));
    }
  const LXPoint p{eye.x, face.photo.height - eye.y};
  EXPECT_FALSE(face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(Ref<BWDictionary>{{"leftEye", p}})));
}

// These catch lights are white within something round and dark, like white pupils.
TEST(AutoRedEye, LeavesTappedSharpCatchLights) {
  constexpr double kPupil = 0.055;
  const struct {
    double radius, right, down;  // in radii of the pupil
  } lights[] = {
      {0.3, -0.07, -0.17}, {0.31, 0.33, -0.03}, {0.35, 0.07, -0.04}, {0.42, -0.03, -0.37}, {0.47, -0.1, -0.21}};
  for (const double iod : {120, 170, 240})
    for (const auto& [radius, right, down] : lights) {
      DrawnFace face = drawFace(iod);
      const LXPoint eye = face.record.leftEye.center;
      for (int row = 0; row < face.photo.height; row++)
        for (int column = 0; column < face.photo.width; column++) {
          const double x = (column - eye.x) / iod, y = (row - eye.y) / iod;
          // Positions and radii of a light are multiples of the pupil's radius. With 120 pixels
          // between the eyes, the pupil has a radius of 6.6 pixels, and the smallest light one of
          // about 2.
          const auto disc = [&](double dx, double dy, double r) {
            return Drawing::ellipse(x - dx * kPupil, y - dy * kPupil, r * kPupil, r * kPupil, 1.2 / iod);
          };
          uint8_t* pixel = face.photo.pixel(column, row);
          const double lit = std::lerp(16, 225, disc(right, down, radius));
          // The light is mixed into the black of the pupil first, and the result is laid over the
          // photo within the disc of the pupil. A light therefore can't spill over the edge of the
          // pupil.
          for (int c = 0; c < 3; c++) pixel[c] = uint8_t(std::lerp(pixel[c], lit, disc(0, 0, 1)));
        }
      const LXPoint p{eye.x, face.photo.height - eye.y};
      EXPECT_FALSE(face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(Ref<BWDictionary>{{"leftEye", p}})))
          << iod << " " << radius;
    }
}

// In front of a blue wall, a small face stands out like a pupil in a larger face.
TEST(AutoRedEye, LeavesASmallFaceWithATappedEye) {
  for (const double iod : {14, 17, 20, 23}) {
    DrawnFace face = drawFace(iod);
    // The colour of the wall must be copied. The loop repaints the pixel at (0, 0) first, so a
    // reference to it would hold the new blue for all later comparisons.
    const std::array<uint8_t, 3> wall = *reinterpret_cast<const std::array<uint8_t, 3>*>(face.photo.pixel(0, 0));
    for (int y = 0; y < face.photo.height; y++)
      for (int x = 0; x < face.photo.width; x++)
        if (std::equal(wall.begin(), wall.end(), face.photo.pixel(x, y)))
          std::ranges::copy(std::array<uint8_t, 3>{50, 110, 220}, face.photo.pixel(x, y));
    const LXPoint eye{face.record.leftEye.center.x, face.photo.height - face.record.leftEye.center.y};
    EXPECT_FALSE(face.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(Ref<BWDictionary>{{"leftEye", eye}})))
        << iod;
  }
}

void paintDisc(Photo& photo, LXPoint center, double radius, const std::array<uint8_t, 3>& color, double edge = 1) {
  for (int y = 0; y < photo.height; y++)
    for (int x = 0; x < photo.width; x++) {
      const double inside = radius - distanceBetween({double(x), double(y)}, center);
      // The edge is a ramp centred on the radius. With a radius of 10 and an edge of 4, pixels up
      // to 8 from the centre take the full colour, those at 10 half of it, and those from 12 on
      // none. Discs painted later cover earlier ones, so the order of the calls matters.
      const double share = std::clamp(inside / edge + 0.5, 0.0, 1.0);
      uint8_t* pixel = photo.pixel(x, y);
      for (size_t c = 0; c < 3; c++) pixel[c] = uint8_t(pixel[c] + share * (color[c] - pixel[c]));
    }
}

// Stands for a tap on one eye. The point comes in rows of the photo, as the drawing code uses
// them, and is flipped for the image. It is always passed as the left eye, even if it lies on the
// right one or on none.
Ref<VLFilter> repairAt(const Photo& photo, LXPoint p) {
  return photo.image()->autoRedEyeFilterWithFeatures(
      BWArray::of(Ref<BWDictionary>{{"leftEye", LXPoint{p.x, photo.height - p.y}}}));
}

// Each of these spots resembles a white pupil.
TEST(AutoRedEye, DoesntTakeOtherWhiteSpotsForATappedEye) {
  constexpr std::array<uint8_t, 3> kWhite{240, 235, 215}, kDark{60, 45, 40}, kSkin{205, 160, 135};
  DrawnFace gleaming = drawFace(60);
  const LXPoint eye = gleaming.record.leftEye.center;
  // The spot lies 9.6 pixels beside the eye and 12 below it, with a radius of 6, so it doesn't
  // touch the tapped position.
  paintDisc(gleaming.photo, {eye.x + 0.16 * 60, eye.y + 0.2 * 60}, 0.1 * 60, kWhite);
  EXPECT_FALSE(repairAt(gleaming.photo, eye));

  // The white of an eye that looks aside, in a soft photo.
  for (const double way : {-1, 1}) {
    Photo glancing = drawFace(60).photo;
    // Skin with a radius of 30 first wipes out the drawn eye. The dark iris then lies 12.6 pixels
    // to one side, and the white is painted last at the tap. Their radii of 8.4 and 4.2 add up to
    // the distance, so they just touch, with soft edges that blend into each other.
    paintDisc(glancing, eye, 0.5 * 60, kSkin);
    paintDisc(glancing, {eye.x + way * 0.21 * 60, eye.y}, 0.14 * 60, kDark, 4);
    paintDisc(glancing, eye, 0.07 * 60, kWhite, 4);
    EXPECT_FALSE(repairAt(glancing, eye)) << way;
  }

  Photo smallFace = drawFace(25).photo;
  const LXPoint middle{smallFace.width / 2.0, smallFace.height / 2.0};
  // The white disc is 56 pixels wide, more than twice the distance between the eyes of this face.
  // It is round and white like a pupil, but far too large for one.
  paintDisc(smallFace, middle, 28, kWhite);
  EXPECT_FALSE(repairAt(smallFace, middle));
}

// These catch lights are as wide and uniform as white pupils. But they are the brightest part, wherever they lie in the
// iris. Those of lamps behind an umbrella fade towards their edge.
TEST(AutoRedEye, LeavesTheCatchLightsOfStudioLamps) {
  const struct {
    bool isSquare;
    double right, down;
    double width = 0.085, fading = 0;
  } lamps[] = {{true, 0, 0},      {true, 0.01, -0.01},   {false, -0.01, -0.03}, {false, 0.02, -0.025},
               {false, 0.035, 0}, {false, -0.025, 0.01}, {false, 0, 0},         {false, 0, 0, 0.1, 80}};
  for (const double iod : {160, 200})
    for (const auto& [isSquare, right, down, width, fading] : lamps) {
      DrawnFace face = drawFace(iod);
      for (const LXPoint eye : {face.record.leftEye.center, face.record.rightEye.center}) {
        // Only the last lamp fades. It gets a dark pupil underneath, so that its dim edge still
        // stands out against its surroundings.
        if (fading > 0) paintDisc(face.photo, eye, 0.07 * iod, {20, 18, 18});
        for (int row = 0; row < face.photo.height; row++)
          for (int column = 0; column < face.photo.width; column++) {
            const double x = std::abs(column - eye.x - right * iod), y = std::abs(row - eye.y - down * iod);
            // The larger of the two offsets gives a square, the length of both a disc. A width of
            // 0.085 at a distance of 160 makes half a lamp 6.8 pixels, and the light falls to
            // nothing within the last pixel.
            const double light = std::clamp(width / 2 * iod - (isSquare ? std::max(x, y) : std::hypot(x, y)), 0.0, 1.0);
            // The fading lamp goes from 238 at its centre to 158 at its edge; the others are
            // uniform.
            const double lamp = 238 - fading * std::hypot(x, y) / (width / 2 * iod);
            uint8_t* pixel = face.photo.pixel(column, row);
            for (int c = 0; c < 3; c++) pixel[c] = uint8_t(std::lerp(pixel[c], lamp, light));
          }
      }
      // These faces are found by the detector and not tapped, so both eyes and their surroundings
      // are known to the search.
      EXPECT_FALSE(face.photo.image()->autoRedEyeFilterWithFeatures(detectedIn(face.photo.image())))
          << iod << " " << isSquare << " " << right << " " << fading;
    }
}

// A mark that is as red and round as a pupil may be nearer to the tapped position than any pupil.
TEST(AutoRedEye, LeavesRedMarksBesideATappedHealthyEye) {
  const struct {
    double right, down, radius;
  } marks[] = {{0.135, 0.07, 0.055}, {-0.15, 0.1, 0.05}, {0.02, 0.16, 0.04}};
  for (const double iod : {70, 120, 200})
    for (const auto& [right, down, radius] : marks) {
      DrawnFace face = drawFace(iod);
      const LXPoint eye = face.record.leftEye.center;
      // All values are multiples of the distance between the eyes. At 120, the first mark lies 18
      // pixels from the tap and has a radius of 6.6. Since the eye itself is healthy, the mark is
      // the only thing the search could take for a red pupil.
      paintDisc(face.photo, {eye.x + right * iod, eye.y + down * iod}, radius * iod, {184, 60, 60});
      EXPECT_FALSE(repairAt(face.photo, eye)) << iod << " " << right;
    }
}

// When the second eye is tapped, the first one is black already.
TEST(AutoRedEye, RepairsBothEyesThatAreTappedInTurn) {
  for (const double iod : {80, 120, 200})
    for (const RedPupil& pupil : {RedPupil{0.06, {130, 35, 40}},
                                  {0.07},
                                  {0.12},
                                  {0.12, {130, 70, 75}},
                                  {0.09, {230, 100, 130}},
                                  {0.12, {255, 110, 95}, 0.4}}) {
      SCOPED_TRACE(testing::Message() << iod << " " << pupil.diameter << " " << pupil.color[0]);
      const RedEyedFace face(iod, pupil);
      Photo photo = face.photo;
      // Each tap searches the result of the one before. On the second round, the left pupil is
      // repaired already, so the search can't rely on a red partner for the right one.
      for (const LXPoint eye : {face.record.leftEye.center, face.record.rightEye.center}) {
        const Ref<VLFilter> repair = repairAt(photo, eye);
        EXPECT_TRUE(repair);
        // If one repair is missing, the photo stays as it is and the test goes on, so that the
        // second eye is still tried.
        if (repair) photo = photoOf(repair->outputImage());
      }
      // The red is measured over both pupils at the end. A second repair that undid the first
      // would show up here.
      EXPECT_LE(face.rednessLeftIn(photo), 0.15);
    }
}

DrawnFace faceBehindGlasses(double iod, double lens, const std::array<uint8_t, 3>& frame,
                            const std::array<uint8_t, 3>& pupil) {
  DrawnFace face = drawFace(iod);
  const LXPoint eye = face.record.leftEye.center;
  // Three discs on top of each other make the glasses: the frame, the skin that leaves a ring of
  // 0.06 of it, and the pupil. At a distance of 75 with a lens of 0.29, their radii are about 26,
  // 22 and 3.4 pixels. Only the left eye gets them.
  paintDisc(face.photo, eye, (lens + 0.06) * iod, frame);
  paintDisc(face.photo, eye, lens * iod, {205, 160, 135});
  paintDisc(face.photo, eye, 0.045 * iod, pupil);
  return face;
}

// The skin inside the frame must not count as a pupil, or the whole lens turns black.
TEST(AutoRedEye, PaintsNoLensOfGlassesBlack) {
  using Color = std::array<uint8_t, 3>;
  for (const Color& frame : {Color{25, 22, 22}, {70, 10, 15}, {90, 60, 150}})
    for (const Color& pupil : {Color{160, 45, 45}, {200, 70, 90}}) {
      SCOPED_TRACE(testing::Message() << int(frame[0]) << " " << int(pupil[0]));
      const auto reachOfRepair = [&](double iod, double lens) {
        const DrawnFace face = faceBehindGlasses(iod, lens, frame, pupil);
        const Ref<VLFilter> repair = repairAt(face.photo, face.record.leftEye.center);
        // Without a repair nothing changes, so the reach is 0 and passes. The test limits how far
        // a repair may go, not whether there is one.
        return repair ? reachOfChanges(face.photo, photoOf(repair->outputImage()), face.record) : 0;
      };
      for (const double iod : {75, 130}) EXPECT_LE(reachOfRepair(iod, 0.29), 0.13) << iod;
      // The limit still lies inside the lens: at a distance of 28 it is 5.3 pixels, and the lens
      // has a radius of 5.6.
      for (const double iod : {28, 33}) EXPECT_LE(reachOfRepair(iod, 0.2), 0.19) << iod;  // less leaves it red
    }
}

// In warm light, the skin behind a lens must not count as a pupil, or the whole lens turns gray.
TEST(AutoRedEye, LeavesAHealthyEyeBehindGlasses) {
  DrawnFace face = drawFace(56);
  const LXPoint eye = face.record.leftEye.center;
  paintDisc(face.photo, eye, 14.5, {32, 32, 32});
  // In this light, red leads the other channels of the skin by 79, almost as in a dull red pupil.
  // The dark ring around it, 3.9 pixels wide, makes it look even more like one.
  paintDisc(face.photo, eye, 10.6, {151, 72, 60});
  paintDisc(face.photo, eye, 6.2, {39, 23, 19}, 1.6);
  EXPECT_FALSE(repairAt(face.photo, eye));
}

// Only the skin around the eyes has any colour left.
TEST(AutoRedEye, LeavesAnOverexposedFaceWithATappedEye) {
  for (const double shade : {6, 9}) {
    DrawnFace face = drawFace(60);
    const LXPoint eye = face.record.leftEye.center;
    // The near-white disc covers the drawn face around the eye. The spot of skin and the smaller,
    // darker one at its centre are painted on top with soft edges. Against such a background they
    // are the only reddish thing, although they are no pupil.
    paintDisc(face.photo, eye, 98, {254, 251, 247});
    paintDisc(face.photo, eye, shade, {222, 150, 125}, 3);
    paintDisc(face.photo, eye, 2, {150, 85, 75}, 3);
    EXPECT_FALSE(repairAt(face.photo, eye)) << shade;
  }
}

TEST(AutoRedEye, DetectsAndRepairsInEveryOrientationAwayFromTheOrigin) {
  for (const bool byHulls : {true, false})
    for (int orientation = 1; orientation <= 8; orientation++) {
      SCOPED_TRACE(testing::Message() << byHulls << " " << orientation);
      const SettingOverride setting("VL_EDIT_RED_EYE_VERSION", byHulls ? "3" : "2");
      // The orientations 6 and 8 undo each other and the rest undo themselves, so only these two
      // are swapped to get the stored photo from the upright one. The shift afterwards moves the
      // origin to where no default would place it.
      const auto stored = usualFace()
                              .photo.image()
                              ->imageByApplyingOrientation(orientation == 6   ? 8
                                                           : orientation == 8 ? 6
                                                                              : orientation)
                              ->imageByApplyingTransform(LXAffineTransformMakeTranslation(300, 200));
      // No faces are given, so the detection has to honour the orientation as well. If it looked
      // at the photo as stored, it would have to find faces that are turned or mirrored.
      const auto filter =
          stored->_autoRedEyeFilterWithFeatures(nullptr, nullptr, nullptr, {{VLDetectorImageOrientation, orientation}});
      expectTwoRepairs(filter, byHulls);
      EXPECT_EQ(filter->outputImage()->extent(), stored->extent());
      expectRepaired(usualFace(), filter->outputImage()->imageByApplyingOrientation(orientation),
                     byHulls ? kReachOfHulls : kReachOfPoints);
    }
}

TEST(AutoRedEye, PointsFromApplicationsAreInImageCoordinates) {
  const LXAffineTransform shift = LXAffineTransformMakeTranslation(300, 200);
  const auto image = usualFace().photo.image()->imageByApplyingTransform(shift);
  // The same shift applies to the image and to the points. If the points were taken relative to
  // the corner of the extent, they would miss the eyes by (300, 200).
  const auto filter = image->autoRedEyeFilterWithFeatures(BWArray::of(faceWithEyePoints(usualFace(), shift)));
  expectRepaired(usualFace(), filter->outputImage(), kReachOfPoints);
}

// An application's transform merges with the first steps of the search, which then blur the grain less often.
TEST(AutoRedEye, RepairsGrainyPhotosThatAreMovedBetweenPixels) {
  RedEyedFace face(120);
  uint32_t seed = 1;
  for (size_t i = 0; i < face.photo.bytes.size(); i++)
    if (i % 4 != 3)
      face.photo.bytes[i] =
          clampToByte(face.photo.bytes[i] + int((seed = seed * 1664525 + 1013904223) >> 24) % 41 - 20);
  const auto image = face.photo.image();
  const auto moved = image->imageByApplyingTransform(LXAffineTransformMakeTranslation(0.5, 0), true);
  // The contours aren't moved with the second image. They are off by half a pixel, which the
  // search has to tolerate.
  for (const auto& photo : {image, moved})
    expectTwoRepairs(photo->autoRedEyeFilterWithFeatures(BWArray::of(faceWithContours(face.record))), true);
}

TEST(AutoRedEye, SearchesTheFullSizeImageAndReplaysAtAnySize) {
  const RedEyedFace small(60), large(240);
  const auto preview = small.photo.image();
  for (const char* version : {"3", "2"}) {
    SCOPED_TRACE(version);
    const SettingOverride setting("VL_EDIT_RED_EYE_VERSION", version);
    const auto filter =
        preview->autoRedEyeFilterWithFeatures(detectedIn(preview), {{"fullSizeImage", usualFace().photo.image()}});
    EXPECT_EQ(filter->valueForKey(kVLInputImageKey).get(), preview.get());
    const bool byHulls = *version == '3';
    // Each engine records the width of the image it has searched, under a key of its own. It must
    // be that of the full-size photo, not of the preview.
    EXPECT_EQ((*repairsIn(filter))[0]->valueForKey(byHulls ? "xf" : "fullImageWidth")->intValue(),
              usualFace().photo.width);
    // The same repairs are replayed at half and at twice the size they were found at. This works
    // only if a replay scales their positions and sizes to the image at hand.
    for (const RedEyedFace* face : {&small, &large})
      expectRepaired(*face, replayedOn(face->photo.image(), repairsIn(filter)),
                     byHulls ? kReachOfHulls : kReachOfPoints);
  }
}

TEST(AutoRedEye, ReturnsNoFilterWithoutFlashFacesOrRedEyes) {
  const auto image = usualFace().photo.image();
  const auto faces = BWArray::of(faceWithContours(usualFace().record));
  const auto properties = [](int flash) {
    return BWDictionary::of({{kLXImagePropertyExifDictionary, BWDictionary::of({{kLXImagePropertyExifFlash, flash}})},
                             {kLXImagePropertyTIFFDictionary, BWDictionary::of({{kLXImagePropertyTIFFModel, "One"}})}});
  };
  // The lowest bit of the flash value is clear in 16, so no flash fired and even these red eyes
  // are left alone. In 9 the bit is set, and the filter also learns the camera model from the
  // properties that are passed along.
  EXPECT_FALSE(image->imageBySettingProperties(properties(16))->autoRedEyeFilterWithFeatures(faces));
  EXPECT_EQ(image->autoRedEyeFilterWithFeatures(faces, properties(9), nullptr)
                ->valueForKey("inputCameraModel")
                ->description(),
            "One");
  EXPECT_FALSE(image->autoRedEyeFilterWithFeatures(nullptr));
  // Null, an empty list and a list without any face all give no filter. The public method doesn't
  // fall back to a search of its own.
  EXPECT_FALSE(image->autoRedEyeFilterWithFeatures(make<BWArray>()));
  EXPECT_FALSE(image->autoRedEyeFilterWithFeatures(BWArray::of("no face")));
  // A clamped image has no finite extent, so there is no area to search, although the faces are
  // valid.
  EXPECT_FALSE(image->imageByClampingToExtent()->autoRedEyeFilterWithFeatures(faces));
  EXPECT_FALSE(Ref<VLImage>()->autoRedEyeFilterWithFeatures(faces));

  const DrawnFace healthy = drawFace(120);
  for (const auto& face : {faceWithContours(healthy.record), faceWithEyePoints(healthy)})
    EXPECT_FALSE(healthy.photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(face)));
}

// Many lenses separate red from green, so that each catch light has a red side.
TEST(AutoRedEye, TellsColorFringesFromRedPupils) {
  const auto repairOf = [](const Photo& sharp, const FaceRecord& face, int offset) {
    Photo photo = sharp;
    for (int y = 0; y < photo.height; y++)
      for (int x = 0; x < photo.width; x++)
        photo.pixel(x, y)[0] = sharp.pixel(std::clamp(x + offset, 0, photo.width - 1), y)[0];
    return photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(faceWithContours(face)));
  };
  const DrawnFace healthy = drawFace(120);
  const RedEyedFace& red = usualFace();
  for (const int offset : {-2, 2}) {
    EXPECT_FALSE(repairOf(healthy.photo, healthy.record, offset)) << offset;
    // The same shift must not hide real red eyes, so a search that just ignored all red near catch
    // lights would fail here.
    EXPECT_TRUE(repairOf(red.photo, red.record, offset)) << offset;
  }
}

TEST(AutoRedEye, InvalidLandmarksOfAFaceDontPreventOtherRepairs) {
  for (const double wild : {1e6, -1e30, double(NAN)}) {
    SCOPED_TRACE(wild);
    // Two separate dictionaries are needed, as one of them is spoiled below.
    const auto face = faceWithContours(usualFace().record), other = faceWithContours(usualFace().record);
    other->set("rightEyeX", wild);
    // The spoiled face stands first, so a search that stopped at it would never reach the other.
    // Exactly two repairs are expected: it adds none itself, not even for its left eye.
    expectTwoRepairs(usualFace().photo.image()->autoRedEyeFilterWithFeatures(BWArray::of(other, face)), true);
  }
}

TEST(FaceDictionary, AFeatureThatLacksALandmarkGivesTheShortForm) {
  const auto feature =
      VLFaceFeature::withBounds({0, 0, 50, 50}, {.hasLeftEyePosition = true,
                                                 .leftEyePosition = {10, 20},
                                                 .landmarks = {{"leftPupil", BWArray::of(LXPoint{1, 2})}}});
  EXPECT_FALSE(Enhance::hasFullForm(feature));
  const auto face = Enhance::faceDictionary(feature, {{0, 0, 100, 50}, {0, 0, 200, 100}});
  // The scale is 2, and y is flipped within the height of 50: the eye at (10, 20) becomes (2 * 10,
  // 2 * (50 - 20)) = (20, 60). The comparison covers the whole dictionary, so nothing may be
  // entered for the missing right eye or for the pupil.
  EXPECT_TRUE(face->isEqual(*BWDictionary::of({{"leftEyeX", 20}, {"leftEyeY", 60}}))) << face->description();
}

}  // namespace
}  // namespace VL::RedEye
