// The inputs of the portrait effect: those that come from a photo and its file, and their older names.
#include "depth/from-photo.h"

#include "Velorin/Velorin.h"
#include "depth/tuning/stored-parameters.h"
#include "showcase/showcase.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace VL {
namespace {

void expectVector(const Ref<BWObject>& value, std::vector<double> expected, double tolerance = 1e-6) {
  const auto vector = as<VLVector>(value);
  // Ends the helper if the count is wrong, before the loop could read past the end of the vector.
  ASSERT_EQ(vector->count(), expected.size());
  for (size_t i = 0; i < expected.size(); i++) EXPECT_NEAR(vector->valueAtIndex(i), expected[i], tolerance) << i;
}

// Only the last of the three regions is usable: the first is a face, and the second is a focus
// without a size. They are also written in different ways, with the type as an attribute or as an
// element, so the reader has to understand both.
constexpr std::string_view kRegions = R"(<x:xmpmeta xmlns:x="adobe:ns:meta/">
  <rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#"><rdf:Description rdf:about=""
      xmlns:mwg-rs="http://www.metadataworkinggroup.com/schemas/regions/" xmlns:stArea="http://ns.adobe.com/xmp/sType/Area#">
    <mwg-rs:Regions rdf:parseType="Resource"><mwg-rs:RegionList><rdf:Bag>
      <rdf:li><rdf:Description mwg-rs:Type="Face">
        <mwg-rs:Area stArea:x="0.1" stArea:y="0.1" stArea:w="0.1" stArea:h="0.1"/></rdf:Description></rdf:li>
      <rdf:li><rdf:Description mwg-rs:Type="Focus"><mwg-rs:Area stArea:x="0.9"/></rdf:Description></rdf:li>
      <rdf:li rdf:parseType="Resource"><mwg-rs:Type>Focus</mwg-rs:Type>
        <mwg-rs:Area stArea:x="0.5" stArea:y="0.3" stArea:w="0.2" stArea:h="0.1"/></rdf:li>
    </rdf:Bag></mwg-rs:RegionList></mwg-rs:Regions>
  </rdf:Description></rdf:RDF></x:xmpmeta>)";

TEST(EffectForPhoto, ReadsItsInputsFromTheFile) {
  const auto context = VLContext::context();
  const auto calibration = RQFDepthCameraCalibrationDataInitWithDictionary(
      {{kRQCameraCalibrationIntrinsicMatrix, BWArray::of(3000, 0, 0, 0, 3000, 0, 0, 0, 1)}});
  // The aperture is stored as text and read back as a number. It shares the metadata of the
  // disparity map with the calibration, while the focus region belongs to the photo itself.
  const auto metadata =
      RQMetadataWithCalibration(LXImageMetadataCreateWithValues(kVLDepthBlurEffectNamespace, kVLDepthBlurEffectPrefix,
                                                                {{"SimulatedAperture", "2.8"}}),
                                calibration);
  const auto photo = testPicture()->imageBySettingProperties(
      BWDictionary::of({{kLXImagePropertyMetadata, metadataFromValue(Any(kRegions))}}));
  const auto map = testPicture(16, 12);
  const auto file = context->JPEGRepresentationOfImage(
      photo, LXColorSpaceCreateWithName(kLXColorSpaceSRGB),
      {{kVLImageRepresentationDisparityImage,
        map->imageBySettingProperties(BWDictionary::of({{kLXImageAuxiliaryDataInfoMetadata, metadata}}))},
       {kVLImageRepresentationSemanticSegmentationHairMatteImage, map}});

  const auto effect = as<VLDepthBlurEffect>(context->depthBlurEffectFilterForImageData(file));
  ASSERT_TRUE(effect);
  EXPECT_EQ(effect->inputDisparityImage->extent().width, 16);
  // The file has a matte for the hair but none for the person, and one must not be taken for the
  // other.
  EXPECT_TRUE(effect->inputHairImage && !effect->inputMatteImage);
  EXPECT_EQ(effect->inputAperture->floatValue(), 2.8f);
  EXPECT_TRUE(effect->inputCalibrationData->isEqual(*calibration));
  // Archiving the filter keeps the calibration.
  const auto stored = as<VLDepthBlurEffect>(bwUnarchivedObject({&VLFilter::class_}, *bwArchivedData(effect)));
  ASSERT_TRUE(stored);
  EXPECT_TRUE(stored->inputCalibrationData->isEqual(*calibration));
  // The region gives its centre, measured from the top, and the input its lower left corner. That
  // makes 0.5 - 0.2 / 2 = 0.4 across and 1 - 0.3 - 0.1 / 2 = 0.65 up.
  expectVector(effect->inputFocusRect.object(), {0.4, 0.65, 0.2, 0.1});
  // The test picture has no face, which is expressed by a position of -1 and not by a missing
  // value.
  expectVector(effect->inputChinPositions.object(), {-1, -1});
  expectVector(VLDepthBlurEffect::_getFocusRect(effect->inputImage, LXRectInfinite), {0.4, 0.65, 0.2, 0.1});
  // An image without regions gets a tenth of the width and height around the centre.
  expectVector(VLDepthBlurEffect::_getFocusRect(map, nullptr), {0.45, 0.45, 0.1, 0.1});
}

TEST(EffectForPhoto, LogsWhyThereIsNone) {
  const auto context = VLContext::context();
  const auto photo = testPicture();
  const auto plain = context->JPEGRepresentationOfImage(photo, LXColorSpaceCreateWithName(kLXColorSpaceSRGB),
                                                        {{kVLImageRepresentationPortraitEffectsMatteImage, photo}});
  // The calls are stored as functions, so that each runs only after the loop has started to
  // capture the log for its row. A message from an earlier row therefore can't satisfy a later
  // one.
  const std::pair<std::function<Ref<VLFilter>()>, const char*> rows[] = {
      {[&] { return context->depthBlurEffectFilterForImageData(plain); },
       "Unable to extract disparity image data from data"},
      {[&] { return context->depthBlurEffectFilterForImageURL(BWURL::fileURLWithPath("/nothing")); },
       "Unable to read RGB image data from URL"},
      {[&] { return context->depthBlurEffectFilterForImage(photo, nullptr, nullptr, 1); },
       "requires an RGB image and a disparity"},
      {[&] { return context->depthBlurEffectFilterForImage(VLImage::redImage(), photo, nullptr, 1); },
       "finite non-empty extent"},
      {[&] { return context->depthBlurEffectFilterForImage(photo, photo, nullptr, 9); }, "valid image orientation"},
  };
  for (const auto& [call, message] : rows) {
    const LogCapture log;
    EXPECT_FALSE(call());
    EXPECT_TRUE(log.has(message)) << log.text();
  }
}

TEST(EffectForPhoto, FindsTheFaceInAnyOrientation) {
  const auto context = VLContext::context();
  const auto upright =
      as<VLDepthBlurEffect>(context->depthBlurEffectFilterForImage(showcase::photo(), testPicture(), nullptr, 1));
  // Positions are fractions of the photo measured from the bottom left, which is why the eyes have
  // a larger y than the chin. The tolerance leaves room for the detector.
  expectVector(upright->inputLeftEyePositions.object(), {0.40, 0.80}, 0.02);
  expectVector(upright->inputRightEyePositions.object(), {0.48, 0.80}, 0.02);
  expectVector(upright->inputNosePositions.object(), {0.44, 0.76}, 0.02);
  expectVector(upright->inputChinPositions.object(), {0.43, 0.66}, 0.02);

  // Rotated by 90° to the left, which orientation 6 undoes.
  const auto lying = showcase::photo()->imageByApplyingTransform({0, 1, -1, 0, 0, 70});
  const auto effect = as<VLDepthBlurEffect>(context->depthBlurEffectFilterForImage(lying, testPicture(), nullptr, 6));
  // The positions belong to the photo as it is stored, not as it is shown upright. A chin at
  // (0.43, 0.66) is expected at (0.34, 0.43).
  expectVector(effect->inputChinPositions.object(),
               {1 - upright->inputChinPositions->Y(), upright->inputChinPositions->X()}, 0.01);
}

TEST(EffectForPhoto, TakesTheFirstFourFacesThatHaveAllLandmarks) {
  const auto faces = make<BWArray>();
  // Face 0 lacks the left eye, face 2 has an empty outline and face 3 has no nose. That leaves 1,
  // 4, 5, 6 and 7, of which the last is one too many.
  for (int i = 0; i < 8; i++) {
    const double x = 10 * i;
    // The chin is the middle point of the outline, although the next one is equally low. For face
    // 1 that is (12, 10), which in a picture of 100 by 50 becomes (0.12, 0.2).
    const auto outline = i == 2 ? make<BWArray>() : BWArray::of(LXPoint{x, 30}, LXPoint{x + 2, 10}, LXPoint{x + 4, 10});
    faces->push_back(VLFaceFeature::withBounds(
        {}, {.hasLeftEyePosition = i != 0,
             .hasRightEyePosition = true,
             .landmarks = {{"faceContour", outline}, {"nose", i == 3 ? nullptr : BWArray::of(LXPoint{x, 20})}}}));
  }
  const auto effect = VLFilter::filterWithName("VLDepthBlurEffect");
  setFaceLandmarks(*effect, faces, testPicture(100, 50), 1);
  expectVector(effect->valueForKey("inputChinPositions"), {0.12, 0.2, 0.42, 0.2, 0.52, 0.2, 0.62, 0.2});
}

TEST(EffectInputs, OlderKeysStillWork) {
  // The first two keys are stored under their newer names, as the checks below show. The third
  // only has to be accepted, unlike the unknown key at the end, which throws.
  const auto effect = VLFilter::filterWithName(
      "VLDepthBlurEffect", {{"inputScale", 0.5}, {"inputFaceMidPoint", LXPoint{0.1, 0.2}}, {"inputUseMipmaps", true}});
  EXPECT_EQ(effect->valueForKey("inputScaleFactor")->doubleValue(), 0.5);
  expectVector(effect->valueForKey("inputNosePositions"), {0.1, 0.2});
  EXPECT_THROW(effect->setValue(1, "inputNothing"), BWException);
}

TEST(EffectInputs, ADictionaryBecomesAStructureOfTheMetadata) {
  const auto first = VLDepthBlurEffect::metadataFromDictionary({{"Version", 1}}, metadataFromValue(Any(kRegions)));
  // Adds to the metadata of the first call and passes the result through its XMP form, so the
  // structure has to survive being written and read.
  const auto second = metadataFromValue(LXImageMetadataCreateXMPData(
      VLDepthBlurEffect::metadataFromDictionary({{"SLM", BWDictionary::of({{"maxFGBlur", 0.5}})}}, first)));
  // One tag is the list of regions and the other the structure. Both calls have to share that
  // structure, or there would be a third tag.
  EXPECT_EQ(second->tags().size(), 2u);
  EXPECT_EQ(LXImageMetadataCopyTagWithPath(second, "depthBlurEffect:UnpackedRenderingParameters.SLM.maxFGBlur")->text(),
            "0.5");
}

}  // namespace
}  // namespace VL
