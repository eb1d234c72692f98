// The point engine: it finds red pupils in faces, repairs them, and replays stored repairs.
#include "point-engine.h"

#include <cstring>

#include "core/settings.h"
#include "redeye/point-engine/stored-repair.h"

namespace VL::RedEye::PointEngine {
namespace {

// Given as the camera's name, this makes the search accept white pupils too. Without a name, the
// same white pupils are left alone.
constexpr const char* kPhone = "Corvina 4";
constexpr RGB kDimRed{130, 35, 40}, kOrange{250, 150, 50}, kYellow{250, 220, 90}, kWhite{240, 235, 215};

double number(const Ref<BWDictionary>& repair, const char* key) { return (*repair)[key]->doubleValue(); }

// The three conditions belong together: the redness alone would also vanish if half the face were
// darkened, and the reach alone would be met by a photo without changes. Both are relative, to the
// original redness and to the distance of the eyes.
void expectMended(const RedEyedFace& face, const Repaired& repaired) {
  EXPECT_EQ(repaired.count(), 2u);
  EXPECT_LT(face.rednessLeftIn(repaired.photo), 0.15);
  EXPECT_LT(reachOfChanges(face.photo, repaired.photo, face.record), 0.17);
}

// The green of a pixel near the left eye's centre.
int shadeAt(const Photo& photo, const FaceRecord& face, double dx, double dy) {
  const LXPoint eye = face.leftEye.center;
  const double iod = distanceOfEyes(face);
  return photo.pixel(roundToInt(eye.x + dx * iod), roundToInt(eye.y + dy * iod))[1];
}

// The first point is 0.035 of the eye distance from the centre, the second less than 0.006. A
// bright second point shows that the repair has kept or restored the catch light instead of
// covering it with the dark pupil.
void expectDarkWithCatchLight(const Photo& photo, const FaceRecord& face) {
  EXPECT_LT(shadeAt(photo, face, 0.025, 0.025), 70);
  EXPECT_GT(shadeAt(photo, face, -0.004, -0.004), 150);
}

TEST(PointEngine, RepairsRedEyesOfAnySize) {
  struct Case {
    double iod;
    RedPupil pupil;
    double roll = 0;
  };
  for (const Case& c : {Case{60, {0.06}},
                        {60, {0.12}},
                        {70, {}, 30},
                        {120, {0.06}},
                        {120, {0.09, kDimRed}},
                        {120, {0.12}, 30},
                        {120, {}, 90},
                        {250, {}},
                        {500, {0.12}}}) {
    SCOPED_TRACE(bwFormat("distance %g, diameter %g, roll %g", c.iod, c.pupil.diameter, c.roll));
    const RedEyedFace face(c.iod, c.pupil, c.roll);
    // The replay starts from the untouched photo and gets just the stored repairs, so it must
    // reach the same quality without the marks of the eyes.
    const Repaired found = search(face.photo, eyesOf(face)), replayed = replay(face.photo, found.repairs);
    expectMended(face, found);
    expectMended(face, replayed);
    // In smaller faces, the offsets of the two points are at most about a pixel and a half, too
    // little to tell the catch light from the pupil beside it.
    if (c.iod >= 120) expectDarkWithCatchLight(replayed.photo, face.record);
    for (const char* key : {"size", "repairRectangleMinimumX", "repairRectangleMaximumY"})
      EXPECT_EQ(number(replayed[1], key), number(found[1], key)) << key;
  }
}

TEST(PointEngine, KeepsTheGrainBesidePupils) {
  RedEyedFace face(120, {0.06});
  for (int y = 0; y < face.photo.height; y++)
    for (int x = 0; x < face.photo.width; x++)
      for (const int c : {0, 2}) {
        uint8_t& sample = face.photo.pixel(x, y)[c];
        // A checkerboard of 6 up and 6 down. Since c / 2 is 0 for red and 1 for blue, the two move
        // in opposite directions: at (0, 0), red falls and blue rises. Green is left out, so this
        // is grain in the colour.
        sample = clampToByte(sample + ((x + y + c / 2) % 2 ? 6 : -6));
      }
  const Repaired found = search(face.photo, eyesOf(face));
  EXPECT_EQ(found.count(), 2u);
  // The pupil's radius is 0.03. If the repair smoothed the grain around it, those pixels would
  // count as changed and exceed the limit.
  EXPECT_LT(reachOfChanges(face.photo, found.photo, face.record), 0.07);
}

TEST(PointEngine, LeavesHealthyEyes) {
  for (const double iod : {60, 120, 250}) {
    SCOPED_TRACE(iod);
    const DrawnFace face = drawFace(iod);
    EXPECT_EQ(search(face.photo, {face.record}).count(), 0u);
  }
}

TEST(PointEngine, ChoosesChannelAndCancellationByTheGlow) {
  struct Case {
    RGB color;
    const char* camera;
    int channel, cancellation;
  };
  for (const Case& c : {Case{RedPupil().color, kPhone, kRedness, kRedCancellation},
                        {kYellow, kPhone, kRed, kWhiteCancellation},
                        {kWhite, kPhone, kRed, kWhiteCancellation},
                        {kOrange, "", kRed, kRedCancellation}}) {
    SCOPED_TRACE(bwFormat("green %g", c.color[1]));
    const RedEyedFace face(120, {0.09, c.color});
    const Repaired found = search(face.photo, eyesOf(face), c.camera), replayed = replay(face.photo, found.repairs);
    expectMended(face, replayed);
    // The stored repair records both choices: forceCase the channel, finalEyeCase the way in which
    // the colour is cancelled.
    EXPECT_EQ(number(found[0], "forceCase"), c.channel);
    EXPECT_EQ(number(found[0], "finalEyeCase"), c.cancellation);
    EXPECT_LT(shadeAt(replayed.photo, face.record, 0.025, 0.025), 70);
    if (c.cancellation != kWhiteCancellation) continue;
    expectDarkWithCatchLight(replayed.photo, face.record);
    EXPECT_TRUE(replayed.photo.bytes == found.photo.bytes) << "the noise is the same each time";
  }
  const RedEyedFace white(120, {0.09, kWhite});
  EXPECT_EQ(search(white.photo, eyesOf(white)).count(), 0u) << "other cameras' flashes don't do that";
}

TEST(PointEngine, RepairsAnEyeThatIsMarkedAlone) {
  const RedEyedFace face(120);
  FaceArray faces{face.record, face.record};
  // The same face is passed twice, each time with one eye. The first record has the right eye, so
  // the first repair belongs to that one, and neither record offers a distance between eyes to
  // take the scale from.
  faces[0].leftEye.present = faces[1].rightEye.present = false;
  // The mark is 4 pixels off, so the search has to find the pupil's place itself.
  faces[0].rightEye.center.x += 4;
  const Repaired found = search(face.photo, faces);
  expectMended(face, found);
  EXPECT_EQ(number(found[0], "interocularDistance"), 0);
  // The stored value is a share of 1, hence the factor. The range is 51 to 89, and its upper end
  // is 0.52 times 171.
  EXPECT_NEAR(number(found[0], "averageSkinLuminance") * 255, 70, 19)
      << "0.52 of the cheeks' 171, less for lids and brow";
  EXPECT_TRUE(replay(face.photo, found.repairs).photo.bytes == found.photo.bytes);
}

TEST(PointEngine, SearchesAroundTheEyesUnlessToldNotTo) {
  const RedEyedFace face(120);
  FaceArray beside = eyesOf(face);
  beside[0].leftEye.center.x += 14;
  beside[0].rightEye.center.y -= 14;
  expectMended(face, search(face.photo, beside));
  const SettingOverride off("VL_DISABLE_REDEYE_SEARCH", "1");
  // The same marks, 14 pixels off, find nothing now. That shows that it was the search around the
  // marks which found the pupils above, and not a generous tolerance.
  EXPECT_EQ(search(face.photo, beside).count(), 0u);
}

TEST(PointEngine, ReadsTheEyesAndTheCheeks) {
  const FaceRecord face{.leftEye = {{100, 100}}, .rightEye = {{140, 100}}};
  const FaceRecord eyeless{.leftEye = {.present = false}, .rightEye = {.present = false}};
  const auto support = [](const FaceArray& faces) {
    return VLRedEyeRepair::supportRectangleWithFaceArray(faces, {1000, 800});
  };
  // The landmarks count y from the top, the rectangle from the bottom: 598 to 798 of 800 are the
  // rows 2 to 202, with the eyes in row 100.
  EXPECT_EQ(support({face}), (LXRect{2, 598, 240, 200}));
  // The mouth pulls the lower edge down to row 311, although it lies in row 500, so a landmark far
  // away has limited influence.
  EXPECT_EQ(support({{.leftEye = {{100, 100}}, .rightEye = {{140, 100}}, .mouthCenter = {{120, 500}}}}),
            (LXRect{2, 489, 240, 309}));
  // A lone eye gets 86 pixels on each side. The rectangle isn't cut at the edge of the image:
  // around x = 10 it begins at -76, so callers must expect coordinates outside.
  EXPECT_EQ(support({{.leftEye = {{10, 100}}, .rightEye = {.present = false}}}), (LXRect{-76, 614, 172, 172}));
  EXPECT_TRUE(LXRectIsNull(support({})));
  // One face without eyes makes the whole result null, even though the other face is usable.
  EXPECT_TRUE(LXRectIsNull(support({face, eyeless})));
}

TEST(StoredPointRepairs, WorkAtOtherSizes) {
  for (const auto& [pupil, roll] : {std::pair{RedPupil{0.06}, 0}, {{0.12}, 0}, {{0.09, kDimRed}, 30}}) {
    const RedEyedFace face(120, pupil, roll);
    const Ref<BWArray> repairs = search(face.photo, eyesOf(face)).repairs;
    // The repairs come from a face at a distance of 120 and are replayed at half and at double
    // that size, on faces that are drawn anew. Positions and sizes must therefore be scaled, and
    // can't rely on identical pixels.
    for (const double iod : {60, 240}) {
      SCOPED_TRACE(bwFormat("distance %g, diameter %g", iod, pupil.diameter));
      const RedEyedFace other(iod, pupil, roll);
      expectMended(other, replay(other.photo, repairs));
    }
  }
}

TEST(StoredPointRepairs, RepairBothPupilsDownToAQuarterOfTheSize) {
  const RedEyedFace face(120, {0.12});
  const Ref<BWArray> repairs = search(face.photo, eyesOf(face)).repairs;
  for (const double reduced : {33, 36, 45}) {
    SCOPED_TRACE(reduced);
    const RedEyedFace small(reduced, {0.12});
    expectMended(small, replay(small.photo, repairs));
  }
  // 29 of 120 is just under a quarter, where replays are refused. The smallest size above, 33, is
  // 0.275 of the original.
  EXPECT_EQ(replay(RedEyedFace(29, {0.12}).photo, repairs).count(), 0u);
}

// At these sizes, the dark lashes beside a pupil are easily mistaken for it.
TEST(StoredPointRepairs, DoNotTakeLashesForTheOtherPupil) {
  // The replay is at about half the size, where a diameter of 0.06 is less than 3 pixels.
  for (const auto& [reduced, color] : {std::pair{47.0, kDimRed}, {42.5, {150, 60, 50}}}) {
    const RedEyedFace face(90, {0.06, color}), small(reduced, {0.06, color});
    expectMended(small, replay(small.photo, search(face.photo, eyesOf(face)).repairs));
  }
}

TEST(StoredPointRepairs, LeaveTheSkinAloneIfThePupilIsTooSmallToBeFound) {
  // All these sizes are above a quarter of the original, from 0.256 for 23 of 90 to 0.35 for 21 of
  // 60, so they aren't refused for the scale alone. The pupils may stay red here; what counts is
  // that nothing far from the eyes changes.
  for (const auto& [found, replayed] : {std::pair{60, 16}, {60, 18}, {60, 21}, {90, 23}, {90, 27}, {120, 36}}) {
    const RedEyedFace face(found), small(replayed);
    const Photo after = replay(small.photo, search(face.photo, eyesOf(face)).repairs).photo;
    EXPECT_LT(reachOfChanges(small.photo, after, small.record), 0.25) << found << " at " << replayed;
  }
}

// Strong compression fades the colour of small pupils, so that no search finds them.
TEST(StoredPointRepairs, RepairPupilsWhoseColorHasFaded) {
  for (const double diameter : {0.06, 0.09}) {
    const RedEyedFace face(120, {diameter, {200, 45, 55}});
    const Ref<BWArray> repairs = search(face.photo, eyesOf(face)).repairs;
    // Red exceeds green by 25 or 35 here, compared with 155 in the face from which the repairs
    // come. The replay has to rely on the stored repair to recognize the pupil.
    for (const auto& [iod, color] : {std::pair{120, RGB{70, 45, 50}}, {60, {80, 45, 50}}}) {
      SCOPED_TRACE(bwFormat("diameter %g, distance %d", diameter, iod));
      const RedEyedFace faded(iod, {diameter, color});
      expectMended(faded, replay(faded.photo, repairs));
    }
  }
}

// A crop may have the proportions of the whole image, so that only its pixels tell the two apart.
TEST(StoredPointRepairs, LeaveCropsAlone) {
  for (const double iod : {60, 120}) {
    const RedEyedFace face(iod, {0.12});
    const Ref<BWArray> repairs = search(face.photo, eyesOf(face)).repairs;
    ASSERT_EQ(repairs->count(), 2u);
    for (const double share : {0.5, 0.7, 0.85})
      for (const double place : {0.0, 0.5, 1.0}) {
        SCOPED_TRACE(bwFormat("distance %g, share %g, place %g", iod, share, place));
        Photo crop = blankPhoto(int(share * face.photo.width), int(share * face.photo.height));
        // The same place is used in both directions, so the crop moves along the diagonal from the
        // upper left corner (0) to the lower right one (1).
        const int left = int(place * (face.photo.width - crop.width)),
                  top = int(place * (face.photo.height - crop.height));
        // The rows are copied one by one because those of the crop are shorter than those of the
        // photo.
        for (int y = 0; y < crop.height; y++)
          std::copy_n(face.photo.pixel(left, top + y), crop.rowBytes(), crop.pixel(0, y));
        EXPECT_EQ(replay(crop, repairs).count(), 0u);
      }
  }
}

TEST(StoredPointRepairs, AreSearchedAgainIfTheReplayChangesNothing) {
  const RedEyedFace face(120);
  const Repaired found = search(face.photo, eyesOf(face));
  for (size_t i = 0; i < 2; i++) found[i]->set("finalEyeCase", 1);  // with this value, the replay changes nothing
  // The dictionaries were changed in place, so the replay gets the altered ones. As they have no
  // effect by themselves, mended eyes show that a new search has taken over.
  expectMended(face, replay(face.photo, found.repairs));
}

TEST(StoredPointRepairs, AreChecked) {
  const RedEyedFace face(120);
  const Ref<BWDictionary> good = search(face.photo, eyesOf(face))[0];
  ASSERT_EQ(good->count(), 37u);
  // Reading a repair and writing it again must give an equal dictionary, so no entry may be lost,
  // added or rounded on the way.
  EXPECT_TRUE(repairDictionary(*checkedRepair(good))->isEqual(*good));
  EXPECT_FALSE(checkedRepair(BWArray::of(good)));
  EXPECT_NEAR(number(good, "pointX") * face.photo.width, face.record.leftEye.center.x, 5);
  // The stored point is a share of the photo's size, and its y counts from the bottom, so it is
  // turned round before the comparison with the landmark.
  EXPECT_NEAR((1 - number(good, "pointY")) * face.photo.height, face.record.leftEye.center.y, 5);

  struct Case {
    const char* key;
    Any value;
    bool replays = false;
  };
  // Some entries may be null, and a whole number may be stored as a float. 4294967296 is 2 to the
  // power of 32: cut to 32 bits it would become 0, which is a valid forceCase, so the range has to
  // be checked before the conversion.
  for (const Case& c : {Case{"imageSpecialValue", nullptr},
                        {"size", nullptr, true},
                        {"fullImageWidth", nullptr, true},
                        {"forceCase", 0.f, true},
                        {"size", "3"},
                        {"size", 1e300},
                        {"forceCase", 3},
                        {"forceCase", 4294967296.0},
                        {"pupilShadeAlignment", 2},
                        {"pupilShadeLow", 0.9},
                        {"existingPupilAverage", -0.1},
                        {"bitmaskThreshold", 1.01},
                        {"imageOrientation", 0},
                        {"imageSignalToNoiseRatio", 1},
                        {"interocularDistance", 7},
                        {"snappedX", 0.9},
                        {"cornealReflectionY", 0.1},
                        {"searchRectangleMaximumX", 0.1},
                        {"searchRectangleMaximumX", 3},
                        {"fullImageHeight", 7681}}) {
    // Each case starts from a fresh copy, so that it tests one changed entry and not the sum of
    // the earlier ones.
    const auto changed = as<BWDictionary>(good->copy());
    changed->set(c.key, c.value);
    EXPECT_EQ(replay(face.photo, BWArray::of(changed)).count(), c.replays) << c.key << " " << c.value->description();
  }
}

// The buffers are exactly as large as the support rectangles, so that the sanitizers notice any access beyond them.

TEST(HostilePointInput, AnyValueUnderAnyKey) {
  // The yellow pupil is repaired by the white cancellation and the other by the red one, so the
  // odd values reach both ways of repairing.
  for (const RGB& color : {RedPupil().color, kYellow}) {
    const RedEyedFace face(70, {0.09, color});
    const Ref<BWDictionary> good = search(face.photo, eyesOf(face), kPhone)[0];
    ASSERT_TRUE(good);
    for (const auto& [key, original] : *good)
      for (const Any& value : {Any(NAN), Any(-1), Any(0), Any(1), Any(2), Any(1e9), Any("text")}) {
        const auto changed = as<BWDictionary>(good->copy());
        changed->set(key, value);
        const Repaired repaired = replay(face.photo, BWArray::of(changed));
        // NaN and text must be refused under every key. A real number may be acceptable under some
        // keys, so there the test just asks for at most one repair and for a replay that ends
        // properly.
        const bool isNumber = as<BWNumber>(value) && !std::isnan(value->doubleValue());
        EXPECT_LE(repaired.count(), isNumber ? 1u : 0u) << key << " " << value->description();
      }
  }
}

TEST(HostilePointInput, EyesOnBordersAndCorners) {
  RedEyedFace face(70);
  const int x = int(face.record.leftEye.center.x), y = int(face.record.leftEye.center.y);
  // The number of pixels that are left before the eye and after it.
  const std::pair<int, int> cuts[] = {{0, 80}, {80, 1}, {7, 80}, {80, 80}, {-3, 80}, {0, 1}};
  for (const auto& [left, right] : cuts)
    for (const auto& [above, below] : cuts) {
      const BitmapRect cut = makeBitmapRect(x - left, y - above, x + right, y + below);
      Photo photo = blankPhoto(cut.width(), cut.height());
      Bitmap pixels = photo.bitmap();
      ASSERT_TRUE(copySliceOfBitmapToBitmap(face.photo.bitmap(), pixels, cut));
      const LXPoint eye{double(left), double(above)};
      // The second eye is 70 pixels to the right, which is beyond the photo wherever the cut
      // leaves 1 pixel on that side.
      const FaceArray faces{{.leftEye = {eye}, .rightEye = {{eye.x + 70, eye.y}}},
                            {.leftEye = {eye}, .rightEye = {.present = false}}};
      for (const char* camera : {"", kPhone}) {
        const Repaired found = search(photo, faces, camera), replayed = replay(photo, found.repairs);
        // A good repair is demanded only if at least 7 pixels remain on each side of the eye. For
        // tighter cuts it is enough that the search and the replay stay within their buffers.
        if (std::min({left, right, above, below}) < 7) continue;
        EXPECT_LT(replayed.photo.pixel(left + 2, above + 1)[0], 90) << left << ", " << above << " " << camera;
      }
    }
}

TEST(HostilePointInput, WildLandmarks) {
  const RedEyedFace face(70);
  // The negative inset enlarges the photo's rectangle by 86 pixels on each side, the margin that a
  // lone eye gets. No landmark may make the support rectangle larger than that.
  const LXRect surroundings = LXRectInset({0, 0, 238, 280}, -86, -86);
  for (const double wild : {double(NAN), double(INFINITY), -1e300, -3e9, -1.0, 0.0, 2e9, 3000.0})
    for (int which = 0; which < 4; which++) {
      FaceRecord record = face.record;
      // Gives the record a centre, since the list below dereferences it along with the mouth.
      record.center = record.noseTip;
      LXPoint* points[] = {&record.leftEye.center, &record.rightEye.center, &*record.mouthCenter, &*record.center};
      // The x isn't restored before y is changed, so the first round has one wild coordinate and
      // the second has two.
      for (double* coordinate : {&points[which]->x, &points[which]->y}) {
        *coordinate = wild;
        const LXRect support = VLRedEyeRepair::supportRectangleWithFaceArray({record}, sizeOf(face.photo));
        ASSERT_TRUE(LXRectIsNull(support) || LXRectContainsRect(surroundings, support)) << wild;
        const Repaired found = search(face.photo, {record}, kPhone);
        if (which >= 2) EXPECT_EQ(found.count(), 2u) << "the eyes are in their position; " << wild;
      }
    }
}

TEST(HostilePointInput, NoiseAndBuffersWithoutPixels) {
  // The fixed seed gives the same noise and the same marks in each run, so a failure can be
  // repeated.
  std::mt19937 random(7);
  for (const int grain : {1, 3, 8}) {
    Photo noise = blankPhoto(120, 90);
    std::vector<uint32_t> colors(120 * 90);
    for (uint32_t& color : colors) color = uint32_t(random());
    for (int i = 0; i < 120 * 90; i++)
      std::memcpy(noise.pixel(i % 120, i / 120), &colors[noise.index(i % 120 / grain, i / 120 / grain)], 4);
    FaceArray faces;
    for (int i = 0; i < 16; i++) {
      const auto anywhere = [&] { return LXPoint{double(random() % 120), double(random() % 90)}; };
      faces.push_back({.leftEye = {anywhere()}, .rightEye = {.center = anywhere(), .present = i % 2 == 0}});
    }
    for (const char* camera : {"", kPhone}) {
      const Repaired found = search(noise, faces, camera);
      EXPECT_LE(replay(noise, found.repairs).count(), found.count());
    }
  }

  const RedEyedFace face(70);
  const Ref<BWDictionary> repair = search(face.photo, eyesOf(face))[0];
  std::vector<uint8_t> bytes = face.photo.bytes;
  // Null, infinite, a single pixel, and a position that isn't a number: none of them describes a
  // buffer with room for a pupil.
  for (const LXRect& r : {LXRectNull, LXRectInfinite, LXRect{84, 160, 1, 1}, LXRect{NAN, 0, 239, 280}}) {
    VLRedEyeRepair engine(bytes.data(), r, sizeOf(face.photo), face.photo.rowBytes(), "");
    engine.autoRepairWithFaceArray(eyesOf(face));
    // The repair is a valid one from the whole photo, so it is the rectangle that must keep the
    // engine from writing. After all three calls, the bytes have to be the same as before.
    engine.executeRepair(repair);
    engine.repairExternalBuffer();
    EXPECT_TRUE(bytes == face.photo.bytes) << r.width;
  }
}

}  // namespace
}  // namespace VL::RedEye::PointEngine
