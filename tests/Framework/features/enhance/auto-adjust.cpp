// The list of filters for a photo, judged by their effect on the photo.
#include "Codexa/ImageProperties.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLEnhancementCalculator.h"
#include "adjusted.h"
#include "core/settings.h"
#include "showcase/showcase.h"

namespace VL::Enhance {
namespace {

// Shifts the extent along with the pixels, so the result has an origin other than zero. The tests
// use it to show that positions are taken relative to the extent and not to (0, 0).
Ref<VLImage> moved(const Ref<VLImage>& image, double x, double y) {
  return image->imageByApplyingTransform(LXAffineTransformMakeTranslation(x, y));
}

// Each output channel takes only its own input channel, and the last argument adds nothing. A
// factor thus changes the strength of one colour without mixing in the others; three equal factors
// dim the photo evenly.
Ref<VLImage> scaledLight(const Ref<VLImage>& image, float r, float g, float b) {
  return image->_imageByApplyingColorMatrixRed({r, 0, 0}, {0, g, 0}, {0, 0, b}, {});
}

// The given entry is added after the defaults, so it replaces the false for enhancement. Red eyes
// stay off and the list of features stays empty, which leaves the tone filters to be judged by
// themselves.
Ref<BWArray> tonesFor(const Ref<VLImage>& image) {
  return image->autoAdjustmentFiltersWithOptions(only({{kVLImageAutoAdjustEnhance, true}}));
}

TEST(AutoAdjust, BrightensDarkPhotosPartly) {
  const auto mean = [](const Ref<VLImage>& image) {
    const Photo photo = photoOf(image);
    double sum = 0;
    // Every fourth byte is alpha and counts as 0, which is why the sum is divided by three values
    // per pixel and not four.
    for (size_t i = 0; i < photo.bytes.size(); i++) sum += i % 4 == 3 ? 0 : photo.bytes[i];
    return sum / (3 * photo.width * photo.height);
  };
  // Each row holds the factor of the light and the mean byte before and after the adjustment.
  // Halving the light lowers the mean only from 83 to 59, not to 41.5, so the matrix doesn't scale
  // the stored bytes directly. The darkest photo rises from 42 to 77 and stays darker than the
  // adjusted first one, at 113: the correction is a partial one.
  for (const auto& [light, before, after] : {std::tuple{0.5f, 83, 113}, {0.25f, 59, 97}, {0.125f, 42, 77}}) {
    const auto dark = scaledLight(showcase::photo(), light, light, light);
    EXPECT_NEAR(mean(dark), before, 1);
    EXPECT_NEAR(mean(adjusted(dark, tonesFor(dark))), after, 2) << light;
  }
}

TEST(AutoAdjust, TonesIgnoreTheOriginAndTransparentPixels) {
  // Bright all over, so that dark pixels at an edge would move the black point.
  const auto pale =
      showcase::photo()->_imageByApplyingColorMatrixRed({0.5, 0, 0}, {0, 0.5, 0}, {0, 0, 0.5}, {.3, .3, .3});
  // The first point of the tone curve marks the input that becomes black. The image must yield a
  // VLToneCurve, as the result of the search by name is used at once.
  const auto blackPoint = [](const Ref<VLImage>& image) {
    return as<VLVector>(filterNamed(tonesFor(image), "VLToneCurve")->valueForKey("inputPoint0"))->X();
  };
  const auto part = pale->imageByCroppingToRect({0, 0, 200, 200});
  const double expected = blackPoint(part);
  // The matrix above maps 0 to 0.3 and 1 to 0.8, so the black point of the opaque part has to lie
  // above 0.3. Any empty pixel that counted as black would pull it down.
  EXPECT_GT(expected, 0.3);
  // A shift by whole pixels changes no pixel value, so the result must be exactly equal and needs
  // no tolerance.
  EXPECT_EQ(blackPoint(moved(part, -1001, 503)), expected);
  // The part covers 200 x 200 of 400 x 400 pixels, so three quarters of this image are
  // transparent. They must not enter the statistics of the tones.
  EXPECT_NEAR(
      blackPoint(part->imageByCompositingOverImage(VLImage::clearImage()->imageByCroppingToRect({0, 0, 400, 400}))),
      expected, 0.002);
  // Half the opacity must not pass for half the brightness.
  EXPECT_NEAR(blackPoint(part->imageByApplyingFilter("VLOpacity", {{"inputOpacity", 0.5}})), expected, 0.01);
  // Here the repeated pixels of the edges fill about 98% of the area, 40,000 of 1,926,003 pixels
  // being the part itself. They are opaque and as pale as the part, so the black point hardly
  // moves.
  EXPECT_NEAR(blackPoint(part->imageByClampingToExtent()->imageByCroppingToRect({0, 0, 1601, 1203})), expected, 0.01);
}

TEST(AutoAdjust, TonesDontDependOnTheStoredOrientation) {
  // A shore, whose tones change from top to bottom.
  Photo shore{300, 200, std::vector<uint8_t>(300 * 200 * 4, 255)};
  // The upper 90 rows are a light sky that falls from 200 to 171. Below, the gray lies between 38
  // and 98 and varies with the column, so the dark tones aren't a single value.
  for (int y = 0; y < 200; y++)
    for (int x = 0; x < 300; x++)
      std::fill_n(shore.pixel(x, y), 3, uint8_t(y < 90 ? 200 - y / 3 : 20 + x % 40 + y / 5));
  const auto upright = shore.image();
  const auto shadows = [](const Ref<VLImage>& image, const Ref<BWDictionary>& more) {
    const auto options = only({{kVLImageAutoAdjustEnhance, true}});
    options->addEntriesFrom(*more);
    return filterNamed(image->autoAdjustmentFiltersWithOptions(options), "VLHighlightShadowAdjust")
        ->valueForKey("inputShadowAmount")
        ->doubleValue();
  };
  const double expected = shadows(upright, nullptr);
  // Without a hint about the orientation, a turned photo gives another amount. This shows that the
  // direction matters for this picture; otherwise the loop below would pass even if the option
  // were ignored.
  EXPECT_GT(std::fabs(shadows(upright->imageByApplyingOrientation(6), nullptr) - expected), 0.05);
  // Each pair holds an orientation and the one that undoes it. The quarter turns 6 and 8 undo each
  // other, while 3 and 5 undo themselves. Storing the photo with the second and naming the first
  // must lead back to the amount of the upright photo.
  for (const auto& [orientation, back] : {std::pair{3, 3}, {6, 8}, {8, 6}, {5, 5}}) {
    const auto stored = upright->imageByApplyingOrientation(back);
    EXPECT_NEAR(shadows(stored, {{VLDetectorImageOrientation, orientation}}), expected, 0.002) << orientation;
  }
}

TEST(AutoAdjust, ReducesToTheLongestSide) {
  // The factor comes from the longer side: 400 / 2999 turns a width of 1001 into 133.5, which
  // becomes 134. A width of 1 would shrink to 0.1 but stays 1, so the image never gets empty. An
  // image of 400 x 20 fits already and keeps its size.
  for (const auto& [before, after] : {std::pair<LXSize, LXSize>{{4000, 3000}, {400, 300}},
                                      {{1001, 2999}, {134, 400}},
                                      {{1, 4000}, {1, 400}},
                                      {{400, 20}, {400, 20}}}) {
    const auto image = VLImage::grayImage()->imageByCroppingToRect({0, 0, before.width, before.height});
    EXPECT_EQ(image->_scaleImageToMaxDimension(400)->extent(), (LXRect{0, 0, after.width, after.height}));
  }
}

TEST(AutoAdjust, MovesFacesWithACastTowardsTheColorOfSkin) {
  const auto context = VLContext::_singletonContext();
  const auto faces = VLDetector::detectorOfType(VLDetectorTypeFace)->featuresInImage(showcase::photo());
  ASSERT_EQ(faces->count(), 1u);
  // The face is found in the photo before it is tinted and moved. Its bounds need the same offset
  // of (1000, 500) as the tinted image below, so that both measurements look at the same pixels.
  const LXRect bounds = LXRectOffset(as<VLFaceFeature>((*faces)[0])->bounds(), 1000, 500);
  const auto distanceFromSkin = [&](const Ref<VLImage>& image) {
    const VLAutoEnhanceFace face(bounds, image, context);
    return std::hypot(face.I() - 0.103905, face.Q() - 0.0176465);
  };
  // With the common factor 0.9, the casts multiply green by 1.17 or blue by 1.26, while the other
  // channels are dimmed a little.
  for (const auto& [green, blue] : {std::pair{1.3f, 1.f}, {1.f, 1.4f}}) {
    const auto tinted = moved(scaledLight(showcase::photo(), 0.9f, 0.9f * green, 0.9f * blue), 1000, 500);
    const auto balance = filterNamed(tinted->autoAdjustmentFilters(), "VLFaceBalance");
    ASSERT_TRUE(balance);
    // The balance is applied alone, so that no other filter of the list can bring the face closer
    // to the target. It has to remove at least 30% of the distance.
    EXPECT_LT(distanceFromSkin(adjusted(tinted, BWArray::of(balance))), 0.7 * distanceFromSkin(tinted)) << green;
    const auto gray =
        VLImage::imageWithColor(VLColor::colorWithRed(0.4, 0.4, 0.4))->imageByCroppingToRect({0, 0, 2, 2});
    // Neutral gray must come back byte for byte. A filter that simply tinted the whole photo would
    // also move the face in the right direction, but would fail here.
    EXPECT_EQ(photoOf(adjusted(gray, BWArray::of(balance))).bytes, photoOf(gray).bytes);
  }
}

TEST(AutoAdjust, LeavesABlackBackdropBlack) {
  Photo studio{300, 200, std::vector<uint8_t>(300 * 200 * 4, 255)};
  // A disc with a radius of 70 holds grays from 60 at its left edge to 129 at its right one.
  // Around it, the backdrop alternates between 7 and 8, so it isn't pure black and could be lifted
  // by mistake.
  for (int y = 0; y < 200; y++)
    for (int x = 0; x < 300; x++)
      std::fill_n(studio.pixel(x, y), 3, uint8_t(std::hypot(x - 150, y - 100) < 70 ? 20 + x / 2 : 7 + x % 2));
  // The pixel at (10, 10) lies in the backdrop and starts at 7, so it may gain 2 at most.
  EXPECT_LE(photoOf(adjusted(studio.image(), tonesFor(studio.image()))).pixel(10, 10)[0], 9);
}

TEST(AutoAdjust, KeepsTheTintOfTonedPrints) {
  const auto photo = showcase::photo();
  EXPECT_TRUE(namesOf(photo->autoAdjustmentFilters()).starts_with("VLFaceBalance VLVibrance"));
  const auto cyanotype = photo->imageByApplyingFilter(
      "VLFalseColor",
      {{"inputColor0", VLColor::colorWithRed(0.08, 0.2, 0.37)}, {"inputColor1", VLColor::whiteColor()}});
  // The whole print has one hue, which face balance and vibrance would alter. For the plain photo
  // these two come first, so a list that starts with the tone curve shows that they were left out
  // at its head.
  for (const auto& print : {cyanotype, photo->imageByApplyingFilter("VLSepiaTone")})
    EXPECT_TRUE(namesOf(print->autoAdjustmentFilters()).starts_with("VLToneCurve"));
}

Ref<BWDictionary> cameraProperties(const char* exifKey, int value, const char* model = "One") {
  return {{kLXImagePropertyExifDictionary, BWDictionary::of({{exifKey, value}})},
          {kLXImagePropertyTIFFDictionary, BWDictionary::of({{kLXImagePropertyTIFFModel, model}})}};
}

TEST(AutoAdjust, RepairsRedEyesFirstUnlessNoFlashFired) {
  const RedEye::RedEyedFace face(120);
  for (const int orientation : {1, 6}) {
    SCOPED_TRACE(orientation);
    // An upright photo is turned by 8 to get one that needs 6 to be upright again. The option then
    // tells the search the value 6.
    const auto stored = face.photo.image()->imageByApplyingOrientation(orientation == 6 ? 8 : 1);
    const Ref<BWDictionary> options{{VLDetectorImageOrientation, orientation}};
    const auto filters = stored->autoAdjustmentFiltersWithOptions(options);
    ASSERT_TRUE(namesOf(filters).starts_with("VLRedEyeCorrections VLFaceBalance")) << namesOf(filters);
    // The first filter already has its input image, so its output can be taken without running the
    // others. It is turned upright before the comparison with the drawn face.
    expectRepaired(face, as<VLFilter>((*filters)[0])->outputImage()->imageByApplyingOrientation(orientation),
                   RedEye::kReachOfHulls);
    // The lowest bit of the Exif flash value says whether the flash fired, and 16 has it clear.
    // The face is still balanced, but the red-eye correction no longer precedes it.
    const auto unlit = stored->imageBySettingProperties(cameraProperties(kLXImagePropertyExifFlash, 16));
    EXPECT_TRUE(namesOf(unlit->autoAdjustmentFiltersWithOptions(options)).starts_with("VLFaceBalance"));
  }
}

TEST(AutoAdjust, ReturnsNilOnlyIfThereIsNothingToLookFor) {
  // The width is 300, so the given side is the shorter one and decides whether the image is large
  // enough for a search.
  const auto filtersFor = [](double side, const Ref<BWDictionary>& options) {
    return VLImage::grayImage()
        ->imageByCroppingToRect({0, 0, 300, side})
        ->autoAdjustmentFiltersWithOptions(only(options));
  };
  EXPECT_FALSE(filtersFor(160, nullptr));
  EXPECT_FALSE(filtersFor(159, {{kVLImageAutoAdjustRedEye, true}}));
  // An empty list means that a search took place and found nothing, while nil means that there was
  // nothing to search for or in. With 159 pixels the same request gives nil, with 160 the empty
  // list.
  const auto none = filtersFor(160, {{kVLImageAutoAdjustRedEye, true}});
  EXPECT_TRUE(none && !none->count());
  EXPECT_FALSE(VLImage::grayImage()->autoAdjustmentFilters());
  EXPECT_FALSE(VLImage::emptyImage()->autoAdjustmentFilters());
}

TEST(AutoAdjust, LeavesShadowsThatTheCameraHasLifted) {
  const auto gray = VLImage::grayImage()->imageByCroppingToRect({0, 0, 8, 8});
  const auto lifts = [&](int customRendered, const char* model) {
    const auto properties = cameraProperties(kLXImagePropertyExifCustomRendered, customRendered, model);
    return bool(filterNamed(tonesFor(gray->imageBySettingProperties(properties)), "VLHighlightShadowAdjust"));
  };
  // This check has to come before the settings are overridden: the same photo gets the shadow
  // filter here and loses it below.
  EXPECT_TRUE(lifts(3, "Slate 2"));
  const SettingOverride phone("VL_AUTO_ADJUST_PHONE_MODEL_PREFIX", ""),
      tablet("VL_AUTO_ADJUST_TABLET_MODEL_PREFIX", "Slate");
  EXPECT_FALSE(lifts(3, "Slate 2"));
  // Both conditions must hold: the value 3, and a model that begins with the prefix. Here the
  // value differs; in the next line the prefix stands only at the end of the name.
  EXPECT_TRUE(lifts(2, "Slate 2"));
  EXPECT_TRUE(lifts(3, "A Slate"));
}

TEST(AutoAdjust, LogsItsStepsOnlyOnRequest) {
  const auto said = [] {
    const auto faces = BWArray::of(BWDictionary::of({{"bounds", LXRect{240, 340, 80, 80}}}));
    testing::internal::CaptureStderr();
    VLImage::grayImage()
        ->imageByCroppingToRect({0, 0, 900, 600})
        ->autoAdjustmentFiltersWithOptions(only(
            {{kVLImageAutoAdjustCrop, true}, {kVLImageAutoAdjustLevel, true}, {kVLImageAutoAdjustFeatures, faces}}));
    return testing::internal::GetCapturedStderr();
  };
  // The silent run comes first, as the settings that request the steps apply from the next line
  // on.
  EXPECT_EQ(said(), "");
  const SettingOverride steps("VL_DEBUG_AUTOCROP", "1"), list("DUMP_AUTO_ENHANCE_ARRAY", "1");
  const std::string text = said();
  // The crop of 840 x 560 keeps 470,400 of the 540,000 pixels of the image, which gives the
  // 87.111%. Only the order of the list is free, since each text is searched for from the start.
  for (const char* line :
       {"FFT detected angle = 0.000 deg\n", "Crop: Based on 1 features\n", "pos = 14, rect=(",
        "clip overall % = 87.111\n", "adding crop rect: x=0.000,y=7.000,w=840.000,h=560.000\n", "filters = ", "VLCrop"})
    EXPECT_NE(text.find(line), text.npos) << line << " in " << text;
}

TEST(AutoAdjust, CropsAroundTheFirstFaceThatIsInTheImage) {
  const auto image = VLImage::grayImage()->imageByCroppingToRect({1000, 500, 900, 600});
  const auto cropFor = [&](const Ref<BWArray>& faces) {
    const auto options = only({{kVLImageAutoAdjustCrop, true}, {kVLImageAutoAdjustFeatures, faces}});
    return adjusted(image, image->autoAdjustmentFiltersWithOptions(options))->extent();
  };
  const auto boxed = [](const LXRect& r) { return BWDictionary::of({{"bounds", r}}); };
  // The face's centre is at (280, 380) of the image, and at a third and two thirds of the crop.
  const LXRect face{1240, 840, 80, 80}, crop{1000, 507, 840, 560};
  EXPECT_EQ(cropFor(BWArray::of(boxed(face))), crop);
  const auto fields = BWDictionary::of({{"X", 1240}, {"Y", 840}, {"Width", 80}, {"Height", 80}});
  // The first two entries must be skipped: one is no face at all, the other lies outside the
  // image, whose corner is at (1000, 500). The third gives its bounds as a dictionary of fields.
  EXPECT_EQ(cropFor(BWArray::of("no face", boxed({0, 0, 50, 50}), BWDictionary::of({{"bounds", fields}}))), crop);
  // The positions of a feature count from the corner of the image, unlike the boxes above. The
  // middle between the eyes is (280, 380), 20 above the middle of the bounds, and leads to the
  // same crop as the box centred there.
  const auto withEyes = VLFaceFeature::withBounds({240, 320, 80, 80}, {.hasLeftEyePosition = true,
                                                                       .leftEyePosition = {260, 380},
                                                                       .hasRightEyePosition = true,
                                                                       .rightEyePosition = {300, 380},
                                                                       .landmarks = {{"nose", make<BWArray>()}}});
  EXPECT_EQ(cropFor(BWArray::of(withEyes)), crop);
  // The centre of this face is 100 from the left edge. To put it at a third of the width, a crop
  // would have to be only 300 of 900 pixels wide.
  EXPECT_EQ(cropFor(BWArray::of(boxed({1060, 560, 80, 80}))), image->extent()) << "too little would be left";
  EXPECT_EQ(cropFor(BWArray::of(boxed({1410, 760, 80, 80}))), image->extent()) << "in the middle already";
  EXPECT_EQ(cropFor(BWArray::of(boxed(face), boxed({1500, 840, 60, 60}))), crop);
  EXPECT_EQ(cropFor(BWArray::of(boxed(face), boxed({1750, 840, 60, 60}))), crop) << "an arm may be cut";
  EXPECT_EQ(cropFor(BWArray::of(boxed({1157, 497, 667, 552}))), image->extent()) << "a close-up";

  // The crop leaves room for the hair above a face, which may be at another side of the stored photo.
  for (const auto& [orientation, inverse] : {std::pair{1, 1}, {3, 3}, {6, 8}, {8, 6}, {5, 5}})
    for (const auto& [second, crops] : {std::pair{LXRect{1500, 960, 60, 60}, true}, {{1500, 980, 60, 60}, false}}) {
      // The second face ends at 1020 or 1040, and the crop at 1067. The 47 pixels above the first
      // are enough for a face 60 high, the 27 above the other aren't, so the crop is given up.
      const auto stored = image->imageByApplyingOrientation(inverse);
      // The boxes go through the same transform as the image, because the faces are expected in
      // the coordinates of the stored photo.
      const auto place = [&](const LXRect& r) {
        return boxed(LXRectApplyAffineTransform(r, image->imageTransformForOrientation(inverse)));
      };
      const auto options = only({{kVLImageAutoAdjustCrop, true},
                                 {kVLImageAutoAdjustFeatures, BWArray::of(place(face), place(second))},
                                 {VLDetectorImageOrientation, orientation}});
      EXPECT_EQ(namesOf(stored->autoAdjustmentFiltersWithOptions(options)), crops ? "VLCrop" : "") << orientation;
    }
}

TEST(FacePoints, ConvertBackToTheStoredImage) {
  const auto stored = VLImage::grayImage()->imageByCroppingToRect({0, 0, 300, 400});
  for (int orientation = 0; orientation <= 9; orientation++) {
    // The values 0 and 9 lie outside the eight valid orientations and must round-trip as well. The
    // shift by (7, 9) is unknown to the stored image, so the identity results only if the inverse
    // ignores the origin of the upright one.
    const auto upright = moved(stored->imageByApplyingOrientation(orientation), 7, 9);
    EXPECT_EQ(LXAffineTransformConcat(stored->imageTransformForOrientation(orientation),
                                      upright->inverseImageTransformForOrientation(orientation)),
              LXAffineTransformIdentity)
        << orientation;
  }
}

TEST(FacePoints, AreJoinedByAYellowMesh) {
  const auto black = VLImage::blackImage()->imageByCroppingToRect({0, 0, 64, 64});
  const auto points = BWArray::of(LXPoint{5, 10.25});
  while (points->count() < 62) points->push_back(LXPoint{25, 10.25});
  // With 62 points the very same image comes back. The one added next makes 63, and the mesh is
  // drawn.
  EXPECT_EQ(black->imageWithMesh(points, {}), black);
  points->push_back(LXPoint{25, 10.25});
  const Photo drawn = photoOf(black->imageWithMesh(points, LXAffineTransformMakeScale(2, 2)));
  // Doubled by the transform, the line runs from (10, 20.5) to (50, 20.5). Rows of a photo count
  // from the top, so row 63 - 20 has its centre on the line, while the other one is 4 pixels above
  // it.
  const uint8_t *onLine = drawn.pixel(30, 63 - 20), *beside = drawn.pixel(30, 63 - 24);
  EXPECT_TRUE(onLine[0] > 200 && onLine[1] > 200 && onLine[2] == 0);
  EXPECT_EQ(beside[0], 0);
}

}  // namespace
}  // namespace VL::Enhance
