// Observations of faces, and the functions that convert them to coordinates of the image.
#include <cfloat>

#include "scenes.h"
#include "support/log-capture.h"

namespace {

// Requests every optional part in one search, so that a test can read landmarks, attributes, pose
// and segments from the same observation. EXPECT_EQ only records a wrong count and does not stop;
// the first face is taken either way.
Ref<OQFaceObservation> observe(const Ref<VLImage>& image) {
  const auto faces = VLOQDetectFaces(image, VLOQgetOrientation(image), nullptr,
                                     {{kVLOQDetectOptionRequestLandmarks, true},
                                      {kVLOQDetectOptionRequestAttributes, true},
                                      {kVLOQDetectOptionRequestPose, true},
                                      {kVLOQDetectOptionRequestSegments, true},
                                      {kVLOQDetectOptionRequestFast, true}});
  EXPECT_EQ(faces->count(), 1u);
  return as<OQFaceObservation>((*faces)[0]);
}

// Unwraps an array of VLVector into plain points and keeps their order, which the tests rely on
// when they pick points by index.
std::vector<LXPoint> pointsOf(const Ref<BWObject>& array) {
  std::vector<LXPoint> points;
  for (const auto& point : allAs<VLVector>(as<BWArray>(array))) points.push_back(point->LXPointValue());
  return points;
}

TEST(FaceObservations, HaveOnlyRequestedParts) {
  // This search passes no options, so only the rectangle, the confidence, the junkiness index and
  // the roll can be expected; the checks below show that the optional parts stay absent.
  const auto bare = as<OQFaceObservation>((*VLOQDetectFaces(showcase::photo(), 1))[0]);
  EXPECT_GT(bare->confidence(), 0.9f);
  EXPECT_LT(bare->faceJunkinessIndex(), 0.1f);
  // The roll is in radians and runs against the sense of kFaceAngle, hence the conversion to
  // degrees and the minus sign.
  EXPECT_NEAR(bare->roll()->doubleValue() * 180 / std::numbers::pi, -kFaceAngle, 2);
  EXPECT_FALSE(bare->landmarks() || bare->faceSegments() || bare->legacyVisagen());
  EXPECT_TRUE(bare->faceAttributes().smilingCategory.allLabelsWithConfidences.empty());
  // An observation without landmarks still yields all 13 names, each with an empty array, so a
  // lookup by name finds an array in either case.
  const auto regions = VLOQDenormalizedLandmarks(showcase::photo(), 1, bare);
  EXPECT_EQ(regions->count(), 13u);
  for (const auto& [name, points] : *regions) EXPECT_TRUE(pointsOf(points).empty()) << name;
}

TEST(FaceObservations, AFailedSearchReturnsNilAndEveryStepLogsWhy) {
  const LogCapture log;
  // An image of one plain colour has no finite extent, so the search cannot run. The result is nil
  // rather than an empty array, which callers must tell apart from finding no face.
  EXPECT_FALSE(VLOQDetectFaces(VLImage::redImage(), 1, nullptr, {{kVLOQDetectOptionRequestPose, true}}));
  EXPECT_TRUE(log.has("VLOQDetectFaces Error while detecting face rects: Error Domain=OQErrorDomain")) << log.text();
  EXPECT_TRUE(log.has("VLOQDetectFaces Error while detecting face pose: Error Domain=OQErrorDomain"));
}

TEST(FaceObservations, LandmarksHaveTheExpectedOrder) {
  const auto face = observe(showcase::photo());
  EXPECT_EQ(face->landmarks()->requestRevision(), 3u);
  const auto regions = VLOQDenormalizedLandmarks(showcase::photo(), 1, face);
  for (const auto& [name, points] : *regions) EXPECT_FALSE(pointsOf(points).empty()) << name;
  const auto region = [&](const char* name) { return pointsOf((*regions)[name]); };

  // The left and the right eye obey the same rules, so each round takes the lids, the pupil and
  // the known centre of one eye.
  for (const auto& [lids, pupil, center] : {std::tuple(region("leftEye"), region("leftPupil"), kLeftEye),
                                            {region("rightEye"), region("rightPupil"), kRightEye}}) {
    ASSERT_EQ(lids.size(), 8u);
    // The eight lid points form a closed loop: 0 to 4 run towards larger x, 4 to 7 run back, and
    // the remainder by 8 closes the loop from 7 to 0. Points 0 and 4 are therefore the corners.
    for (size_t i = 0; i < 4; i++) EXPECT_TRUE(lids[i].x < lids[i + 1].x && lids[i + 4].x > lids[(i + 5) % 8].x) << i;
    // Point i of the first half lies above its counterpart 8 - i of the way back: 1 over 7, 2 over
    // 6, 3 over 5. The y axis points up.
    for (size_t i = 1; i < 4; i++) EXPECT_GT(lids[i].y, lids[8 - i].y) << i;
    EXPECT_LE(distance(pupil.at(0), center), 2);
  }
  EXPECT_GT(region("leftEyebrow").at(2).y, kLeftEye.y + 5);
  EXPECT_GT(region("rightEyebrow").at(2).x, kRightEye.x - 5);
  const auto lips = region("innerLips"), crest = region("noseCrest"), contour = region("faceContour");
  // Points 1 and 4 of the inner lips lie on opposite sides of the mouth, so their midpoint has to
  // fall on its centre.
  EXPECT_LE(distance({(lips.at(1).x + lips.at(4).x) / 2, (lips[1].y + lips[4].y) / 2}, kMouth), 3);
  // The crest descends from point 0 to point 2, and its end is still above the mouth.
  EXPECT_TRUE(crest.at(0).y > crest.at(2).y && crest[2].y > kMouth.y);
  EXPECT_LE(distance(VLOQAverage(as<BWArray>((*regions)["nose"])), crest[2]), 8);
  // With y pointing up, the smallest y of the contour belongs to the chin.
  EXPECT_LE(distance(std::ranges::min(contour, {}, &LXPoint::y), {222, 334}), 5);
}

TEST(FaceObservations, PoseFollowsTheHead) {
  // Turns the success flag and the three output parameters into an optional. The array is
  // uninitialized until the call succeeds, and it is copied only then; a failure becomes nullopt,
  // on which value() throws.
  const auto anglesOf = [](const OQPose& pose) {
    std::array<float, 3> a;
    return OQFaceObservation::computeYawPitchRollFromPoseMatrix(pose, &a[0], &a[1], &a[2]) ? std::optional(a)
                                                                                           : std::nullopt;
  };
  // The head is turned by 27 degrees and the photo's own tilt adds to that, which gives about 30
  // degrees, or pi / 6. The roll has the opposite sign, as in the first test. The tolerance of
  // 0.035 is 2 degrees.
  const auto [yaw, pitch, roll] =
      anglesOf(observe(heads({headTo({150, 150}, 1, 27)}, {0, 0, 300, 300}))->pose()).value();
  EXPECT_NEAR(yaw, 0, 0.15);
  EXPECT_NEAR(pitch, 0, 0.35);
  EXPECT_NEAR(roll, -std::numbers::pi / 6, 0.035);
  // The inner braces are the columns of the matrix. The first matrix rotates by 0.5 radians about
  // the y axis, the second by the same angle about the x axis, so yaw and pitch must return
  // exactly that angle.
  const float s = std::sin(0.5f), c = std::cos(0.5f);
  EXPECT_FLOAT_EQ(anglesOf({{{{c, 0, -s}, {0, 1, 0}, {s, 0, c}}}}).value()[0], 0.5f);  // looks to the right
  EXPECT_FLOAT_EQ(anglesOf({{{{1, 0, 0}, {0, c, s}, {0, -s, c}}}}).value()[1], 0.5f);  // looks down
  // This is a quarter turn about the y axis. There, yaw of 90 degrees makes the other two
  // rotations indistinguishable, so the function reports failure instead of arbitrary angles.
  EXPECT_FALSE(anglesOf({{{{0, 0, -1}, {0, 1, 0}, {1, 0, 0}}}}));
}

TEST(FaceObservations, EyeRegionsContainTheEyesInAnyOrientation) {
  // Orientation 1 is upright, 6 is a quarter turn and 7 is a quarter turn with mirroring, so
  // swapped axes and flipped sides are both covered.
  for (const int orientation : {1, 6, 7}) {
    const Stored stored(orientation);
    const auto regions = VLOQOrientedImageLandmarkEyeRegions(stored.image);
    ASSERT_EQ(regions->count(), 1u) << orientation;
    for (const auto& [key, point] : {std::pair("leftEye", kLeftEye), {"rightEye", kRightEye}, {"face", kMouth}}) {
      const LXRect r = as<VLVector>((*regions)[0]->valueForKey(key))->LXRectValue();
      // The known points are in the photo's coordinates, and stored.place moves them to where they
      // lie in the stored pixels. Comparing with LXRectIntegral shows that the regions have whole
      // pixel bounds.
      EXPECT_TRUE(LXRectContainsPoint(r, point * stored.place) && r == LXRectIntegral(r)) << orientation << key;
    }
  }
  // Passing an empty array is not the same as leaving the argument out: it gives nil, while the
  // call above finds the face.
  EXPECT_FALSE(VLOQOrientedImageLandmarkEyeRegions(showcase::photo(), make<BWArray>()));
}

TEST(FaceObservations, NormalizedPositionsAreConvertedToTheImage) {
  const auto plain = VLImage::redImage()->imageByCroppingToRect({0, 0, 400, 300});
  const auto turned = plain->imageBySettingProperties(BWDictionary::of({{"Orientation", 6}}));
  // An image without the property reports 0, which is not one of the orientations 1 to 8; the
  // conversion below treats it as upright.
  EXPECT_EQ(VLOQgetOrientation(plain), 0);
  EXPECT_EQ(VLOQPointInOrientedImage({0.5, 0.25}, plain), (LXPoint{200, 75}));
  // Under orientation 6 the upright picture is 300 wide and 400 high. The point (0.5, 0.25) lies
  // there at (150, 100), and turning it back into the stored pixels gives x = 400 - 100 = 300 and
  // y = 150.
  EXPECT_EQ(VLOQPointInOrientedImage({0.5, 0.25}, turned), (LXPoint{300, 150}));
  // The height of 0.25 becomes a width of 100 and the width of 0.5 becomes a height of 150. The
  // origin is the corner that is lowest after turning, not the turned origin.
  EXPECT_EQ(VLOQRectInOrientedImage({0.5, 0.25, 0.5, 0.25}, turned), (LXRect{200, 150, 100, 150}));

  const auto region = make<OQFaceLandmarkRegion2D>(std::vector<LXPoint>{{0.5, 0.25}, {0.25, 0.75}});
  // The two points become (300, 150) and (100, 75) in the stored pixels, so their bounds start at
  // (100, 75) and measure 200 by 75.
  EXPECT_EQ(VLOQBoundingRect(VLOQLandmarkInOrientedImage(region, turned)), (LXRect{100, 75, 200, 75}));
  // This variant takes a size and ignores orientation: the points become (50, 10) and (25, 30),
  // with bounds of 25 by 20 and hence an area of 500.
  EXPECT_EQ(VLOQBoundsOfLandmarkRegion(region, {100, 40}), (LXRect{25, 10, 25, 20}));
  EXPECT_EQ(VLOQAreaOfBoundsOfLandmarkRegion(region, {100, 40}), 500);

  // Each function has its own answer to a missing region: the null rectangle, NaN, or bounds that
  // are inverted. Callers have to check for the form that belongs to the function they use.
  EXPECT_TRUE(LXRectIsNull(VLOQBoundsOfLandmarkRegion(nullptr, {100, 40})));
  EXPECT_TRUE(std::isnan(VLOQAverage(nullptr).x));
  EXPECT_EQ(VLOQBoundingRect(nullptr), (LXRect{DBL_MAX, DBL_MAX, -INFINITY, -INFINITY}));
}

TEST(FaceObservations, SegmentsShowSkinScleraAndIris) {
  const auto face = observe(showcase::photo());
  const auto segments = face->faceSegments();
  const LXRect box = VLOQRectInOrientedImage(segments->boundingBox(), showcase::photo());
  const auto regions = VLOQDenormalizedLandmarks(showcase::photo(), 1, face);
  const auto point = [&](const char* name, size_t i) { return pointsOf((*regions)[name]).at(i); };
  // Finds a spot in the white of an eye by going 35% of the way from lid point 0, a corner of the
  // eye, to the pupil.
  const auto white = [&](const char* lids, const char* pupil) {
    const LXPoint a = point(lids, 0), b = point(pupil, 0);
    return LXPoint{0.65 * a.x + 0.35 * b.x, 0.65 * a.y + 0.35 * b.y};
  };
  // Pairs each segment's bit with a photo position that must belong to it. The last entry has no
  // bit: it is a corner of the box, where every requested map has to be dark.
  const std::pair<uint64_t, LXPoint> places[] = {
      {1 << 1, point("noseCrest", 2)},         {1 << 5, white("rightEye", "rightPupil")},
      {1 << 6, white("leftEye", "leftPupil")}, {1 << 7, point("rightPupil", 0)},
      {1 << 8, point("leftPupil", 0)},         {0, {box.x + 2, box.y + 2}}};

  const auto context = VLContext::context();
  // The bit 1 << 3 owns none of the places, so its map must be near 0 at all six of them.
  for (const uint64_t segment : {1 << 1, 1 << 5, 1 << 6, 1 << 7, 1 << 8, 1 << 3}) {
    const auto map = VLImage::imageWithDQPixelBuffer(
        segments->createProbabilityImageOfFaceSegment(segment, segments->boundingBox(), true));
    ASSERT_EQ(map->extent(), (LXRect{0, 0, 256, 256}));
    for (const auto& [owner, p] : places) {
      float value[4];
      // The map covers just the box with 256 by 256 pixels, so a photo position is first taken
      // relative to the box and then scaled. Rounding down selects the single pixel that contains
      // it.
      const LXRect pixel{std::floor((p.x - box.x) / box.width * 256), std::floor((p.y - box.y) / box.height * 256), 1,
                         1};
      context->render(map, value, sizeof value, pixel, kVLFormatRGBAf, nullptr);
      // The comparison yields 1 for the segment's own place and 0 for the others, which are the
      // expected probabilities.
      EXPECT_NEAR(value[0], owner == segment, 0.1) << "segment " << segment << " at the position of " << owner;
    }
  }

  // With false as the last argument the size follows the region: a quarter and an eighth of the
  // photo's 512 pixels are 128 and 64.
  const auto inPixels = segments->createProbabilityImageOfFaceSegment(2, {0.25, 0.5, 0.25, 0.125}, false);
  EXPECT_EQ(VLImage::imageWithDQPixelBuffer(inPixels)->extent(), (LXRect{0, 0, 128, 64}));
  // Regions that are empty, infinite or not a number must give nil and also fill in the error.
  for (const LXRect& region : {LXRectZero, LXRectInfinite, LXRect{0, 0, NAN, 1}}) {
    Ref<BWError> error;
    EXPECT_TRUE(!segments->createProbabilityImageOfFaceSegment(2, region, false, &error) && error);
  }
}

TEST(FaceObservations, SurviveAnArchiveUnlessItIsDamaged) {
  const auto face = observe(showcase::photo());
  const auto archive = bwArchivedData(face);
  const auto read = [](const Ref<BWData>& data) {
    return as<OQFaceObservation>(bwUnarchivedObject({&OQFaceObservation::class_}, *data));
  };
  const auto back = read(archive);
  EXPECT_EQ(back->boundingBox(), face->boundingBox());
  EXPECT_EQ(back->confidence(), face->confidence());
  EXPECT_EQ(back->pose().columns, face->pose().columns);
  EXPECT_TRUE(back->faceSegments() && back->roll()->isEqual(*face->roll()));
  EXPECT_TRUE(VLOQDenormalizedLandmarks(showcase::photo(), 1, back)
                  ->isEqual(*VLOQDenormalizedLandmarks(showcase::photo(), 1, face)));

  // This block has the right length, three floats for each of 478 points, so only a check of the
  // values themselves can reject it.
  const std::vector<float> notNumbers(478 * 3, NAN);
  for (const auto& [key, value] : {BWDictionary::Entry{"mesh", BWData::withBytes("short", 5)},
                                   {"mesh", BWData::withBytes(notNumbers.data(), notNumbers.size() * sizeof(float))},
                                   {"pictureWidth", 0}}) {
    // The archive is parsed anew in every round, so each file carries exactly one damaged field. A
    // damaged field must make the whole observation nil, not just the part it belongs to.
    const auto fields = bwPropertyListFromData(*archive);
    fields->valueForKey("root")->setValue(value, key);
    EXPECT_FALSE(read(bwDataFromPropertyList(fields))) << key;
  }
}

}  // namespace
