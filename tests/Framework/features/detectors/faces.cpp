// The current face detector, and the legacy one.
#include <thread>

#include "scenes.h"

namespace {

using Faces = std::vector<Ref<VLFaceFeature>>;

// Creates a new detector for every call, so no state passes from one search to the next. Options
// such as ForceVisagen go to the detector, while those on orientation, smiles and blinking go to
// the search.
Faces facesIn(const Ref<VLImage>& image, const Ref<BWDictionary>& ofDetector,
              const Ref<BWDictionary>& ofSearch = nullptr) {
  return allAs<VLFaceFeature>(
      VLDetector::detectorOfType(VLDetectorTypeFace, nullptr, ofDetector)->featuresInImage(image, ofSearch));
}

// Expects only the photo's face, after `place` has moved it, enlarged it by `scale` and turned it by `degrees`.
void expectThePhotosFace(const Faces& faces, const LXAffineTransform& place, double scale = 1, double degrees = 0) {
  // A fatal assertion leaves only this function, not the test that called it. A caller that goes
  // on to read faces[0] must wrap the call in ASSERT_NO_FATAL_FAILURE.
  ASSERT_EQ(faces.size(), 1u);
  const VLFaceFeature& face = *faces[0];
  EXPECT_TRUE(face.hasLeftEyePosition() && face.hasRightEyePosition() && face.hasMouthPosition() &&
              face.hasFaceAngle());
  // Allows 3 pixels in the photo's own size and grows with the enlargement: 15 pixels at a scale
  // of 5, but never less than 1.5.
  const double tolerance = 3 * std::max(scale, 0.5);
  EXPECT_LE(distance(face.leftEyePosition(), kLeftEye * place), tolerance);
  EXPECT_LE(distance(face.rightEyePosition(), kRightEye * place), tolerance);
  EXPECT_LE(distance(face.mouthPosition(), kMouth * place), tolerance);
  // The remainder brings the difference into the range from -180 to 180. An angle of -177 for a
  // head turned by 180 gives -357 and then 3, instead of a miss by a full circle.
  EXPECT_NEAR(std::remainder(face.faceAngle() - degrees, 360), kFaceAngle, 2);
  EXPECT_TRUE(LXRectContainsPoint(face.bounds(), kLeftEye * place) &&
              LXRectContainsPoint(face.bounds(), kMouth * place));
  EXPECT_NEAR(face.bounds().width, 100 * scale, 20 * scale);
}

struct BothDetectors : testing::TestWithParam<bool> {
  bool isLegacy() const { return GetParam(); }
  // GetParam is already valid while the fixture is being constructed, so the options can be a
  // member initializer.
  const Ref<BWDictionary> choice = {{"ForceVisagen", GetParam()}};
};
INSTANTIATE_TEST_SUITE_P(, BothDetectors, testing::Bool(),
                         [](const auto& info) { return info.param ? "legacy" : "current"; });

TEST_P(BothDetectors, FindTheFaceInEveryOrientation) {
  for (int orientation = 1; orientation <= 8; orientation++) {
    SCOPED_TRACE(orientation);
    const Stored stored(orientation);
    // The pixels are searched as they are stored, and the option tells the detector which way is
    // up.
    const Faces faces =
        facesIn(stored.image, choice,
                {{VLDetectorImageOrientation, orientation}, {VLDetectorSmile, true}, {VLDetectorEyeBlink, true}});
    // The results must be in the coordinates of the stored pixels, hence stored.place. The wrapper
    // ends the test before faces[0] is read from an empty list.
    ASSERT_NO_FATAL_FAILURE(expectThePhotosFace(faces, stored.place));
    EXPECT_TRUE(faces[0]->hasSmile());
    EXPECT_FALSE(faces[0]->leftEyeClosed() || faces[0]->rightEyeClosed() || faces[0]->hasTrackingID());
    // Only the current detector supplies landmarks; the legacy one gives an empty collection
    // rather than nil, so count() can be called on both.
    EXPECT_EQ(faces[0]->landmarks()->count(), isLegacy() ? 0u : 13u);
  }
}

TEST_P(BothDetectors, ReportSmilesOnlyOnRequest) { EXPECT_FALSE(facesIn(showcase::photo(), choice).at(0)->hasSmile()); }

// Paints a patch of skin over the image, with a dark line in it.
Ref<VLImage> paintedOver(const Ref<VLImage>& image, LXPoint at, LXSize size, double lineLength) {
  // Cuts a rectangle centred on `at` out of a plain colour that has no bounds of its own.
  const auto patch = [&](double width, double height, double r, double g, double b) {
    return VLImage::imageWithColor(VLColor::colorWithRed(r, g, b))
        ->imageByCroppingToRect({at.x - width / 2, at.y - height / 2, width, height});
  };
  // The line is laid over the skin before blurring, so both get soft edges, and only then does the
  // patch go over the photo. The order matters: blurring last would soften the whole face.
  return patch(lineLength, 2, 0.35, 0.2, 0.15)
      ->imageByCompositingOverImage(patch(size.width, size.height, 0.85, 0.7, 0.6))
      ->imageByApplyingGaussianBlurWithSigma(0.8)
      ->imageByCompositingOverImage(image);
}

TEST_P(BothDetectors, SeeClosedEyesAndAStraightMouth) {
  const auto faceIn = [&](const Ref<VLImage>& image) {
    return facesIn(image, choice, {{VLDetectorSmile, true}, {VLDetectorEyeBlink, true}}).at(0);
  };
  const auto winking = paintedOver(showcase::photo(), kLeftEye, {24, 14}, 20);
  // The detectors differ on a wink. The legacy one reports the single closed eye, while the
  // current one does not, although it reports both eyes once both are covered.
  EXPECT_EQ(faceIn(winking)->leftEyeClosed(), isLegacy());
  EXPECT_FALSE(faceIn(winking)->rightEyeClosed());
  // Builds on the winking picture, so the left eye stays covered while the right eye and the mouth
  // are painted over.
  const auto asleep = faceIn(paintedOver(paintedOver(winking, kRightEye, {24, 14}, 20), kMouth, {56, 24}, 30));
  EXPECT_TRUE(asleep->leftEyeClosed() && asleep->rightEyeClosed());
  EXPECT_FALSE(asleep->hasSmile());
}

TEST_P(BothDetectors, ReduceLargeImagesAndCountFromTheirOwnOrigin) {
  const auto enlarge = LXAffineTransformMakeScale(5, 5), shift = LXAffineTransformMakeTranslation(-700, 300);
  // Enlarging by 5 makes an image of 1655 by 2560 pixels, and the shift puts its corner at (-700,
  // 300) instead of the origin.
  const auto image =
      showcase::photo()->imageByCroppingToRect({0, 0, 331, 512})->imageByApplyingTransform(enlarge * shift);
  // The legacy detector reports positions in the image's own space, including the shift. The
  // current one counts from the image's lower left corner, so only the enlargement is expected.
  expectThePhotosFace(facesIn(image, choice), isLegacy() ? enlarge * shift : enlarge, 5);
}

TEST_P(BothDetectors, FindAFaceThatFillsTheFrame) {
  // Moves the photo's point (182, 345) to the origin and enlarges by 4. The crop of 344 pixels
  // then shows only 86 by 86 pixels of the photo, less than the face's usual width of about 100.
  const auto place = LXAffineTransformMakeTranslation(-182, -345) * LXAffineTransformMakeScale(4, 4);
  expectThePhotosFace(
      facesIn(showcase::photo()->imageByApplyingTransform(place)->imageByCroppingToRect({0, 0, 344, 344}), choice),
      place, 4);
}

TEST_P(BothDetectors, MeasureTheAngleOfAHead) {
  for (const double degrees : {-45, 40}) {
    SCOPED_TRACE(degrees);
    const auto place = headTo({190, 160}, 1, degrees);
    expectThePhotosFace(facesIn(heads({place}, {0, 0, 380, 320}), choice), place, 1, degrees);
  }
}

TEST_P(BothDetectors, FindEachFaceOfAGroupOnceAndTheLargestFirst) {
  std::vector<LXAffineTransform> places;
  // The scales fall from 1.2 to 0.6 in steps of 0.1 and the heights alternate, so the order by
  // size equals the order of the indices.
  for (int i = 0; i < 7; i++) places.push_back(headTo({100.0 + 150 * i, i % 2 ? 150.0 : 400.0}, 1.2 - 0.1 * i));
  const Faces faces = facesIn(heads(places, {0, 0, 1100, 560}), choice);
  ASSERT_EQ(faces.size(), places.size());
  // Comparing by index proves the order too: a duplicate or two swapped faces would put an eye at
  // another head's place.
  for (size_t i = 0; i < faces.size(); i++)
    EXPECT_LE(distance(faces[i]->leftEyePosition(), kLeftEye * places[i]), 3) << i;
}

TEST_P(BothDetectors, RespectTheMinimumSize) {
  // Faces of 165, 55 and 27 pixels.
  const auto image =
      heads({headTo({150, 200}, 1.5), headTo({600, 300}, 0.5), headTo({1000, 100}, 0.25)}, {0, 0, 1200, 400});
  const auto count = [&](Any size) {
    return facesIn(image, {{"ForceVisagen", isLegacy()}, {VLDetectorMinFeatureSize, size}}).size();
  };
  // Without a minimum in the options, the face of 27 pixels is left out.
  EXPECT_EQ(facesIn(image, choice).size(), 2u);
  // The minimum is a fraction of the shorter side, here 400 pixels. So 0.03 means 12 pixels and
  // admits all three faces, 0.1 means 40 and drops the smallest, 0.3 means 120 and keeps only the
  // largest, and 0.5 means 200 and admits none.
  EXPECT_EQ(count(0.03), 3u);
  EXPECT_EQ(count(0.1), 2u);
  EXPECT_EQ(count(0.3), 1u);
  EXPECT_EQ(count(0.5), 0u);
}

TEST_P(BothDetectors, FindNoFaceInTheRestOfThePhoto) {
  // The crop ends at y = 300, below the chin, so the person's body and the background remain
  // without the face.
  EXPECT_TRUE(facesIn(showcase::photo()->imageByCroppingToRect({0, 0, 512, 300}), choice).empty());
}

TEST(Faces, ConcurrentSearchesFindTheSame) {
  const auto eye = [] { return facesIn(showcase::photo(), nullptr).at(0)->leftEyePosition(); };
  const LXPoint alone = eye();
  std::vector<std::jthread> threads;
  // The threads capture by reference and are joined only when the vector is destroyed. It must
  // therefore be declared after `eye` and `alone`, so that it is destroyed before them.
  for (int i = 0; i < 8; i++) threads.emplace_back([&] { EXPECT_LE(distance(eye(), alone), 1e-3); });
}

TEST(LegacyFaces, MoreAnglesFindAHeadUpsideDown) {
  const auto place = headTo({190, 160}, 1, 180);
  const auto image = heads({place}, {0, 0, 380, 320});
  const auto withAngles = [&](int count) {
    return facesIn(image, {{VLDetectorAccuracy, VLDetectorAccuracyLow}, {VLDetectorNumberOfAngles, count}});
  };
  // A single angle misses the head that is upside down; both larger counts must find it and report
  // its angle.
  EXPECT_TRUE(withAngles(1).empty());
  for (const int count : {3, 7}) expectThePhotosFace(withAngles(count), place, 1, 180);
}

struct Tracking : testing::Test {
  // The tracking IDs and frame counts of the faces, from left to right.
  using Seen = std::vector<std::pair<int, int>>;
  // Feeds one frame to the detector shared by all calls of a test. The tracking state lives in
  // that detector, so the order and number of calls decide the result, and even a frame without
  // faces counts.
  Seen next(const std::vector<LXAffineTransform>& places) {
    Faces faces = allAs<VLFaceFeature>(detector->featuresInImage(heads(places, {0, 0, 560, 300})));
    // The detector's own order can depend on size, so the faces are sorted by their left edge to
    // make the expected lists stable.
    std::ranges::sort(faces, {}, [](const auto& face) { return face->bounds().x; });
    Seen seen;
    for (const auto& face : faces) {
      EXPECT_TRUE(face->hasTrackingID() && face->hasTrackingFrameCount());
      seen.push_back({face->trackingID(), face->trackingFrameCount()});
    }
    return seen;
  }
  // GoogleTest builds a new fixture for every test, so each one starts with a fresh detector, and
  // its first ID is 1.
  const Ref<VLDetector> detector = VLDetector::detectorOfType(
      VLDetectorTypeFace, nullptr, {{VLDetectorTracking, true}, {VLDetectorAccuracy, VLDetectorAccuracyLow}});
};

TEST_F(Tracking, MovingFacesKeepTheirIDsWhileTheirOrderChanges) {
  // The first face shrinks while the second grows, and both have a scale of 0.85 at i = 15. From
  // then on the second is the larger, but the first stays on the left, at most at x = 225 against
  // 412.
  for (int i = 0; i < 30; i++)
    ASSERT_EQ(next({headTo({80.0 + 5 * i, 120}, 1 - 0.01 * i), headTo({470.0 - 2 * i, 100.0 + 3 * i}, 0.7 + 0.01 * i)}),
              (Seen{{1, i + 1}, {2, i + 1}}));
}

TEST_F(Tracking, AnIDOutlastsFiveMissedFrames) {
  const auto place = headTo({200, 150});
  EXPECT_EQ(next({place}), (Seen{{1, 1}}));
  // After five empty frames the face gets its ID back. The missed frames do not add to its frame
  // count, which goes from 1 to 2.
  for (int i = 0; i < 5; i++) next({});
  EXPECT_EQ(next({place}), (Seen{{1, 2}}));
  // The sixth missed frame ends the track, so the same face in the same place gets a new ID.
  for (int i = 0; i < 6; i++) next({});
  EXPECT_EQ(next({place}), (Seen{{2, 1}}));
  // No frame was missed here, but the face is 250 pixels from the last one, too far to count as
  // the same.
  EXPECT_EQ(next({headTo({450, 150})}), (Seen{{3, 1}}));
}

}  // namespace
