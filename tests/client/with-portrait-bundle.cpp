// VL_DAVADIROVA_PATH names the bundle of portrait-bundle.cpp.
#include "client.h"

namespace {

// Makes metadata with the two tags that the tests need, the parameters being the only part that
// varies.
Ref<LXImageMetadata> storing(const char* blob) {
  return LXImageMetadataCreateWithValues(kVLDepthBlurEffectNamespace, kVLDepthBlurEffectPrefix,
                                         {{"RenderingParameters", blob}, {"SimulatedAperture", "4"}});
}
const auto version6 = storing("UkVORAYAAAAMAAAA"), version7 = storing("UkVORAcAAAAMAAAA");
Ref<VLImage> photo() { return VLImage::whiteImage()->imageByCroppingToRect({0, 0, 8, 8}); }

TEST(PortraitBundle, ItsClassesRenderTheVersionsThatItKnows) {
  EXPECT_EQ(maxSDOFRenderingVersionSupported(), 6);
  // Five pairs of x and y, with x going from 0 to 0.4. The noses get a count of 7 instead of 10,
  // which ends in the middle of a pair.
  const auto five = VLVector::vectorWithValues({0, 0, 0.1, 0, 0.2, 0, 0.3, 0, 0.4, 0});
  const auto effect = VLFilter::filterWithName("VLDepthBlurEffect",
                                               {{"inputImage", photo()},
                                                {"inputDisparityImage", photo()},
                                                {"inputLeftEyePositions", five},
                                                {"inputRightEyePositions", five},
                                                {"inputNosePositions", VLVector::vectorWithValues(five->_values(), 7)},
                                                {"inputChinPositions", five},
                                                {"inputAuxDataMetadata", LXImageMetadataCreateXMPData(version6)}});
  // The photo is plain white, so this colour can only come from the effect. A difference of 1
  // allows for rounding.
  EXPECT_LE(distance(pixelAt(effect->outputImage(), 4, 4), {51, 102, 153, 255}), 1);
  effect->setValue(version7, "inputAuxDataMetadata");
  // Version 7 is above the supported 6, so the white input comes back unchanged.
  EXPECT_EQ(pixelAt(effect->outputImage(), 4, 4), (Pixel{255, 255, 255, 255}));
}

TEST(PortraitBundle, GetsNoBlueWithoutTheBestHairQualityAndMayLackClassesForSteps) {
  const Ref<BWDictionary> inputs = {
      {"inputBlurMap", photo()}, {"inputBestHairQuality", false}, {"inputAuxDataMetadata", version6}};
  // White without its blue is yellow.
  EXPECT_EQ(pixelAt(photo()->imageByApplyingFilter("VLDepthEffectApplyBlurMap", inputs), 4, 4),
            (Pixel{255, 255, 0, 255}));
  // Here the result is a null image, not the unchanged photo.
  EXPECT_FALSE(photo()->imageByApplyingFilter("VLDepthEffectApplyBlurMapBackground", inputs));
}

}  // namespace
