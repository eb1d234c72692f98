// The factory of detectors, the behaviour that all detectors share, and their features.
#include "scenes.h"

TEST(Detector, OptionsChooseBetweenTheFaceDetectors) {
  // The rows show which option wins: "ForceSightline" beats both tracking and "ForceVisagen", and
  // better eye positions beat low accuracy. An unknown accuracy counts as none.
  const std::pair<Ref<BWDictionary>, std::string> cases[] = {
      {nullptr, "VLOQFaceDetector"},
      {{{VLDetectorAccuracy, "other"}}, "VLOQFaceDetector"},
      {{{VLDetectorTracking, true}}, "VLVisagenDetector"},
      {{{VLDetectorTracking, true}, {"ForceSightline", true}}, "VLOQFaceDetector"},
      {{{"ForceVisagen", true}}, "VLVisagenDetector"},
      {{{"ForceVisagen", true}, {"ForceSightline", true}}, "VLOQFaceDetector"},
      {{{VLDetectorAccuracy, VLDetectorAccuracyLow}}, "VLVisagenDetector"},
      {{{VLDetectorAccuracy, VLDetectorAccuracyLow}, {VLDetectorBetterEyeLocs, true}}, "VLOQFaceDetector"},
  };
  // The class of the object tells which detector was chosen, since all come from the same factory
  // method.
  for (const auto& [options, name] : cases)
    EXPECT_EQ(VLDetector::detectorOfType(VLDetectorTypeFace, nullptr, options)->isa().name, name)
        << options->description();
}

TEST(Detector, UnknownTypeIsReported) {
  // The whole log is compared, so a second message would fail as well.
  EXPECT_EQ(reportedBy([] { EXPECT_FALSE(VLDetector::detectorOfType("Cats")); }),
            "api: [VLDetector detectorOfType:context:options:] failed because type Cats is unknown.\n");
}

TEST(Detector, SearchesLeaveNothingInTheContextsCache) {
  constexpr size_t kSide = 3000, kPhotos = 5;
  // The detector is made before the count is taken, so what it allocates for itself isn't held
  // against the searches.
  const auto detector = VLDetector::detectorOfType(VLDetectorTypeRectangle, VLContext::context());
  uint8_t* bytes = nullptr;
  // `bytes` is set to the memory of the new data, which is filled afterwards.
  const auto pixels = BWData::withLength(kSide * kSide, &bytes);
  std::fill_n(bytes, kSide * kSide, 128);
  const uint64_t before = VLContextCache::countAllocated();
  // Each pass wraps the pixels in a new image, so no search can reuse what was cached for the one
  // before.
  for (size_t i = 0; i < kPhotos; i++)
    detector->featuresInImage(
        VLImage::imageWithBitmapData(pixels, kSide, {kSide, kSide}, kVLFormatL8, Ref<LXColorSpace>()));
  // The division gives 2. If every search left one entry behind there would be 5, while a small
  // number that doesn't grow with the photos is tolerated.
  EXPECT_LE(VLContextCache::countAllocated() - before, kPhotos / 2);
}

TEST(Detector, InvalidOptionsAreReportedAndIgnored) {
  // A case without a message is an option that must be accepted in silence. The accepted values
  // stand next to refused ones to mark the limits, such as 11 and 13 angles. NAN needs its own
  // case because every ordered comparison with it is false.
  const struct {
    const char *type, *key;
    Any value;
    std::string message;
  } cases[] = {
      {VLDetectorTypeFace, VLDetectorAccuracy, 1, "Unknown VLDetectorAccuracy"},
      {VLDetectorTypeFace, VLDetectorTracking, 1, "Unknown VLDetectorTracking"},
      {VLDetectorTypeFace, VLDetectorMinFeatureSize, 0, "Unknown VLDetectorMinFeatureSize"},
      {VLDetectorTypeFace, VLDetectorMinFeatureSize, 1.5, "Unknown VLDetectorMinFeatureSize"},
      {VLDetectorTypeFace, VLDetectorMinFeatureSize, 1},
      {VLDetectorTypeFace, VLDetectorNumberOfAngles, 4, "Unknown VLDetectorNumberOfAngles"},
      {VLDetectorTypeFace, VLDetectorNumberOfAngles, -1, "Unknown VLDetectorNumberOfAngles"},
      {VLDetectorTypeFace, VLDetectorNumberOfAngles, 13, "Unknown VLDetectorNumberOfAngles"},
      {VLDetectorTypeFace, VLDetectorNumberOfAngles, 11},
      {VLDetectorTypeRectangle, VLDetectorAccuracy, "best", "Unknown VLDetectorAccuracy"},
      {VLDetectorTypeRectangle, VLDetectorAccuracy, VLDetectorAccuracyLow},
      {VLDetectorTypeRectangle, VLDetectorMinFeatureSize, 0.1, "Invalid VLDetectorMinFeatureSize"},
      {VLDetectorTypeRectangle, VLDetectorMinFeatureSize, NAN, "Invalid VLDetectorMinFeatureSize"},
      {VLDetectorTypeRectangle, VLDetectorMinFeatureSize, 0.2},
      {VLDetectorTypeRectangle, VLDetectorMaxFeatureCount, 0, "Invalid optionMaxCount"},
      {VLDetectorTypeQRCode, VLDetectorAccuracy, "best", "Unknown VLDetectorAccuracy"},
      {VLDetectorTypeText, VLDetectorMinFeatureSize, -0.1, "Unknown VLDetectorMinFeatureSize"},
      {VLDetectorTypeText, VLDetectorMinFeatureSize, 0},
  };
  for (const auto& c : cases) {
    // Face options are checked by the detector that "ForceVisagen" selects, as the default would
    // be the other one. The key goes to the other types too, which must not complain about it.
    const auto options = BWDictionary::of({{"ForceVisagen", true}, {c.key, c.value}});
    // A detector is still returned, without the bad option. The log must hold this one message or
    // nothing.
    EXPECT_EQ(reportedBy([&] { EXPECT_TRUE(VLDetector::detectorOfType(c.type, nullptr, options)); }),
              c.message.empty() ? "" : "api: " + c.message + " specified. Ignoring.\n");
  }
}

TEST(Detector, NothingIsFoundInImagesOfOddExtents) {
  const auto photo = showcase::photo();
  // These are an empty extent, two infinite ones, a single pixel, and two strips that are very
  // long but only two or three pixels across.
  const Ref<VLImage> images[] = {VLImage::emptyImage(),
                                 VLImage::redImage(),
                                 photo->imageByClampingToExtent(),
                                 photo->imageByCroppingToRect({200, 400, 1, 1}),
                                 VLImage::redImage()->imageByCroppingToRect({-5, 7, 30000, 2}),
                                 VLImage::redImage()->imageByCroppingToRect({0, 0, 3, 1e7})};
  for (const auto& detector :
       {VLDetector::detectorOfType(VLDetectorTypeFace),
        VLDetector::detectorOfType(VLDetectorTypeFace, nullptr, {{VLDetectorTracking, true}}),
        VLDetector::detectorOfType(VLDetectorTypeRectangle), VLDetector::detectorOfType(VLDetectorTypeQRCode),
        VLDetector::detectorOfType(VLDetectorTypeText)})
    for (const auto& image : images) {
      // 99 is outside the orientations 1 to 8, and must not upset the search.
      const auto features = detector->featuresInImage(image, {{VLDetectorImageOrientation, 99}});
      // Nothing found is an empty array and not null.
      EXPECT_TRUE(features && !features->count()) << detector->isa().name << " " << image->description();
    }
}

TEST(Feature, FacesKeepTheirOwnLandmarks) {
  // The array and the dictionary are kept here so that they can be changed after the feature has
  // been made.
  const auto points = BWArray::of(VLVector::vectorWithX(1, 2));
  const auto landmarks = BWDictionary::of({{"nose", points}});
  const auto face = VLFaceFeature::withBounds({}, {.landmarks = landmarks});
  // Both levels are changed: the array inside the dictionary and the dictionary itself. The
  // feature must have copied both, as copying the dictionary alone would still share the array.
  points->push_back(VLVector::vectorWithX(3, 4));
  landmarks->set("chin", points);
  EXPECT_EQ(face->landmarks()->count(), 1u);
  EXPECT_EQ(as<BWArray>((*face->landmarks())["nose"])->count(), 1u);
  // Without landmarks the feature gives a dictionary all the same, so callers need no check for
  // null.
  EXPECT_TRUE(VLFaceFeature::withBounds({}, {})->landmarks());
}

TEST(Feature, DebugDescriptionsListTheirValues) {
  // The address differs from run to run, so only the class name before it is checked and the
  // comparison starts at the bracket.
  const auto afterAddress = [](const Ref<VLFeature>& f) {
    const std::string text = f->debugDescription();
    EXPECT_TRUE(text.starts_with(bwFormat("<%s: 0x", f->isa().name))) << text;
    return text.substr(text.find('['));
  };
  EXPECT_EQ(afterAddress(VLRectangleFeature::withBounds(LXRectInfinite, {}, {}, {}, {})), "[infinite]>\n");
  EXPECT_EQ(afterAddress(VLTextFeature::withBounds({1, 2, 3.5, 4}, {}, {}, {}, {}, nullptr, "a")), "[1 2 3.5 4]>\n");
  // A width of zero makes the bounds empty. The angle isn't listed, because it was given without
  // the flag that says it is there, while the smile and the closed eyes are always listed.
  EXPECT_EQ(afterAddress(VLFaceFeature::withBounds({1, 2, 0, 4}, {.faceAngle = 5})),
            "[empty]>\n    hasSmile: 0\n    leftEyeClosed: 0\n    rightEyeClosed: 0\n");
  // The values go by position, each flag ahead of its value: `true, 7.5` is the angle, `true, 8`
  // the tracking ID and `true, 9` the frame count. The last three are the smile and the closed
  // left and right eyes, which are printed before the tracking values.
  EXPECT_EQ(
      afterAddress(VLFaceFeature::withBounds(
          {1, 2, 3, 4}, {true, {1, 2}, true, {3, 4}, true, {5, 6}, true, 7.5, true, 8, true, 9, true, false, true})),
      "[1 2 3 4]>\n    leftEye: (1,2)\n    rightEye: (3,4)\n    mouth: (5,6)\n    faceAngle: 7.5\n    hasSmile: 1\n"
      "    leftEyeClosed: 0\n    rightEyeClosed: 1\n    trackingID: 8\n    trackingFrameCount: 9\n");
}
