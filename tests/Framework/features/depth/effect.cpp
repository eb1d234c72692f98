// The whole effect, on a textured square at disparity 1 before a background at 0.25.
#include <bit>
#include <random>

#include "Basework/Coder.h"
#include "Velorin/Velorin.h"
#include "core/settings.h"
#include "depth/tuning/stored-parameters.h"
#include "depth/tuning/tuning.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace VL {
namespace {

// The measured areas keep away from the subject's outline, where blur mixes both sides: kInside
// lies 40 pixels within it, and kBehind ends 50 pixels to its left.
constexpr int kWidth = 480, kHeight = 360;
constexpr LXRect kWhole{0, 0, kWidth, kHeight}, kSubject{160, 100, 160, 160}, kInside{200, 140, 80, 80},
    kBehind{30, 30, 80, 80};

bool isIn(const LXRect& r, double x, double y) { return LXRectContainsPoint(r, {x, y}); }
vec4 gray(float v) { return {v, v, v, 1}; }
vec4 sceneColor(int x, int y) {
  const float v = (x / 2 + y / 2) % 2 ? 0.6f : 0.2f;
  return isIn(kSubject, x, y) ? vec4{v, 0.1f, 0.1f, 1} : vec4{0.1f, v, v, 1};
}
// Each map pixel is decided by its centre in the photo's coordinates. With a reduction of 4,
// column 39 is at 158 and column 40 at 162, so a subject that starts at 160 starts with column 40.
Ref<VLImage> mapOf(const LXRect& subject, int reduction, float inside, float outside) {
  return picture(kWidth / reduction, kHeight / reduction, [=](int x, int y) {
    return vec4{isIn(subject, (x + 0.5) * reduction, (y + 0.5) * reduction) ? inside : outside, 0, 0, 1};
  });
}
Ref<VLImage> disparity() { return mapOf(kSubject, 4, 1, 0.25f); }
Ref<VLImage> matte() { return mapOf(kSubject, 1, 1, 0); }

// Version 4 is stored as three words with the version in the second, while the versions up to 3
// need a whole packed tuning.
Ref<LXImageMetadata> storing(int version) {
  const uint32_t header[] = {0x444E4552, uint32_t(version), 12};
  return withRenderingParameters(nullptr, version > 3 ? BWData::withBytes(header, sizeof header)
                                                      : packedTuning(completedTuning({{"Version", version}})));
}

// Entries of others are added last and replace the defaults, so a test can also exchange the map,
// the aperture or the metadata. An inputImage among them takes the place of the scene.
Ref<VLImage> blurred(int version, const Ref<BWDictionary>& others = nullptr) {
  const Ref<BWDictionary> inputs = {
      {"inputDisparityImage", disparity()}, {"inputAperture", 2}, {"inputAuxDataMetadata", storing(version)}};
  inputs->addEntriesFrom(*others);
  return picture(kWidth, kHeight, sceneColor)->imageByApplyingFilter("VLDepthBlurEffect", inputs);
}
Picture shown(const Ref<VLImage>& image, const LXRect& rect = kWhole) { return rendered(Renderer::GPU, image, rect); }

// How much of the checkerboard's contrast is left; 1 is all of it.
double detail(const Picture& p, const LXRect& r) {
  double sum = 0;
  for (int y = int(r.y); y < r.y + r.height; y++)
    for (int x = int(r.x); x < r.x + r.width; x++) {
      // Two pixels to the right is always the other kind of square, so an untouched pixel adds
      // 0.4, whichever channels carry the pattern. An unblurred area of 80 by 80 adds up to 2560,
      // which the division below turns into 1. The picture must reach 2 pixels beyond the right
      // side of the area.
      const vec4 d = p.at(x, y) - p.at(x + 2, y);
      sum += std::max(std::abs(d.x), std::abs(d.y));
    }
  return sum / (0.4 * r.width * r.height);
}

class Versions : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(, Versions, testing::Values(1, 2, 3, 4));

TEST_P(Versions, BlurTheBackgroundAndKeepTheSubject) {
  for (const auto& person : {Ref<VLImage>(), matte()}) {
    const auto image = blurred(GetParam(), {{"inputMatteImage", person}});
    EXPECT_TRUE(LXRectEqualToRect(image->extent(), kWhole));
    const Picture p = shown(image);
    EXPECT_LT(detail(p, kBehind), 0.15);
    // Outside kInside the picture is compared with its own colour and an alpha of 1, so only the
    // alpha is checked there. Inside, the scene must be unchanged.
    const auto changedBehind = [&](int x, int y) {
      const vec4 c = p.at(x, y);
      return isIn(kInside, x, y) ? sceneColor(x, y) : vec4{c.x, c.y, c.z, 1};
    };
    EXPECT_EQ(differences(p, changedBehind, kRendererStep).first, "");
  }
}

TEST_P(Versions, UseTheFocusRectangle) {
  // The right half is near at the top, and in the middle distance at the bottom. If the focus was mirrored, the bottom
  // would be blurred.
  const auto planes = picture(120, 90, [](int x, int y) {
    return vec4{x < 60 ? 0.1f : y < 45 ? 0.8f : 1.6f, 0, 0, 1};
  });
  // The rectangle counts from the bottom left in fractions of the photo: it covers 384 to 432
  // across and 36 to 72 up, where the map has 0.8. The matte marks the whole right half as the
  // subject, so it can't tell the two planes apart, and only the rectangle can choose between
  // them.
  const Ref<BWDictionary> inputs = {{"inputDisparityImage", planes},
                                    {"inputMatteImage", mapOf({240, 0, 240, 360}, 2, 1, 0)},
                                    {"inputFocusRect", LXRect{0.8, 0.1, 0.1, 0.1}}};
  const Picture p = shown(blurred(GetParam(), inputs));
  EXPECT_GT(detail(p, {380, 20, 60, 60}), 0.95);
  EXPECT_LT(detail(p, kBehind), 0.15);
}

TEST_P(Versions, RenderTheSameInTilesInSoftwareAndAtAnyOrigin) {
  const auto image = blurred(GetParam(), {{"inputMatteImage", matte()}});
  const Picture whole = shown(image);
  // Contains the corner of the subject at (160, 100), so both sharp and blurred pixels and the
  // border between them are compared.
  const LXRect piece{130, 70, 90, 70};
  for (const Renderer renderer : kRenderers)
    EXPECT_EQ(differences(rendered(renderer, image, piece), whole).first, "") << nameOf(renderer);

  // All inputs move together, to where every x is negative. The result is moved back before it is
  // compared, so any stage that assumes an origin of zero shows up as a difference.
  const auto away = LXAffineTransformMakeTranslation(-700, 33);
  const auto moved =
      blurred(GetParam(), {{"inputImage", picture(kWidth, kHeight, sceneColor)->imageByApplyingTransform(away)},
                           {"inputDisparityImage", disparity()->imageByApplyingTransform(away)},
                           {"inputMatteImage", matte()->imageByApplyingTransform(away)}});
  EXPECT_EQ(differences(shown(moved->imageByApplyingTransform(LXAffineTransformInvert(away)), piece), whole).first, "");
}

TEST_P(Versions, KeepAUniformColor) {
  // Brighter than white, and partly transparent.
  const auto photo = [](int x, int) {
    // The colours are multiplied by alpha, so the colour behind the alpha is the same everywhere
    // and blurring has nothing to mix. The steps of alpha at 70 and 330 must stay where they are,
    // too.
    const float alpha = x < 70 ? 0 : x < 330 ? 0.5f : 1;
    return vec4{2.5f * alpha, 0.4f * alpha, 0.1f * alpha, alpha};
  };
  const auto image =
      blurred(GetParam(), {{"inputImage", picture(kWidth, kHeight, photo)}, {"inputLumaNoiseScale", 1e-6}});
  EXPECT_EQ(differences(shown(image), photo, 0.004f).first, "");
}

TEST_P(Versions, KeepThePeakOfHDRVideos) {
  const auto codes = picture(kWidth, kHeight, [](int, int) { return vec4{0.9f, 0.7f, 0.8f, 1}; });
  const auto HLG = LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_HLG);
  const auto hdrVideo = codes->imageByColorMatchingColorSpaceToWorkingSpace(HLG);
  const auto image = blurred(GetParam(), {{"inputImage", hdrVideo}, {"inputLumaNoiseScale", 1e-6}});
  EXPECT_EQ(image->_light(), hdrVideo->_light());
  // Reads one pixel of the blurred background as floats, since a format limited to 1 would cut off
  // the peak that is being compared.
  const auto redOf = [context = VLContext::context()](const Ref<VLImage>& shown) {
    vec4 pixel;
    context->render(shown, &pixel, sizeof pixel, {50, 50, 1, 1}, ::kVLFormatRGBAf, nullptr);
    return pixel.x;
  };
  EXPECT_GT(redOf(hdrVideo), 2);
  EXPECT_NEAR(redOf(image) / redOf(hdrVideo), 1, 0.01);
}

TEST_P(Versions, SurviveBeingStoredInFiles) {
  const auto context = VLContext::context();
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const auto photo = picture(kWidth, kHeight, sceneColor);
  for (const bool isJPEG : {true, false}) {
    // Files without parameters have version 1.
    const auto metadata = GetParam() == 1 && isJPEG ? nullptr : storing(GetParam());
    const Ref<BWDictionary> options = {
        {kLXImageDestinationLossyCompressionQuality, 0.95},
        {kVLImageRepresentationDisparityImage,
         disparity()->imageBySettingProperties(BWDictionary::of({{kLXImageAuxiliaryDataInfoMetadata, metadata}}))},
        {kVLImageRepresentationPortraitEffectsMatteImage, matte()}};
    const auto file = isJPEG ? context->JPEGRepresentationOfImage(photo, sRGB, options)
                             : context->HEIFRepresentationOfImage(photo, kVLFormatRGBA8, sRGB, options);
    const auto effect = context->depthBlurEffectFilterForImageData(file);
    // The archived copy is made before the aperture changes, and must report the same version as
    // the filter it came from.
    const auto stored = as<VLFilter>(bwUnarchivedObject({&VLFilter::class_}, *bwArchivedData(effect)));
    for (const auto& one : {effect, stored})
      EXPECT_EQ(renderingVersion(RenderingSettings(one->valueForKey("inputAuxDataMetadata"), nullptr).tuning),
                GetParam());
    effect->setValue(2, "inputAperture");
    // Lossy compression already changes the contrast, so the effect is measured against the
    // decoded file and not against the original scene.
    const Picture before = shown(VLImage::imageWithData(file)), after = shown(effect->outputImage());
    EXPECT_LT(detail(after, kBehind) / detail(before, kBehind), 0.15) << isJPEG;
    EXPECT_NEAR(detail(after, kInside) / detail(before, kInside), 1, 0.02) << isJPEG;
  }
}

TEST_P(Versions, ReturnAnImageForAnyDisparity) {
  // One pixel in eleven is no number: infinite in odd columns and NAN in even ones. The others
  // hold the usual scene.
  const auto holes = picture(120, 90, [](int x, int y) {
    return vec4{(x + 3 * y) % 11 == 0 ? (x % 2 ? INFINITY : NAN) : isIn(kSubject, 4 * x, 4 * y) ? 1 : 0.25f, 0, 0, 1};
  });
  const std::pair<const char*, Any> rows[] = {
      {"inputDisparityImage", holes},
      {"inputDisparityImage", mapOf(kSubject, 4, 0.5f, 0.5f)},
      {"inputDisparityImage", mapOf(kSubject, 4, INFINITY, INFINITY)},
      {"inputDisparityImage", disparity()->imageByCroppingToRect({0, 0, 1, 1})},
      {"inputFocusRect", LXRect{3, -2, 0.1, 0}},
  };
  for (const auto& [key, value] : rows) {
    const Picture p = shown(blurred(GetParam(), {{key, value}, {"inputMatteImage", matte()}}));
    // Allows colours from -0.1 to 1.1, because most of these maps don't determine what is blurred.
    // Only the map with holes still describes the scene, so only there must the background be
    // blurred as well.
    EXPECT_EQ(differences(p, [](int, int) { return gray(0.5f); }, 0.6f).first, "") << key << value->description();
    if (value.get() == holes.get()) EXPECT_LT(detail(p, kBehind), 0.15);
  }
}

TEST(DepthBlurEffect, TurnsALampIntoARoundDiscThatGrowsWithTheAperture) {
  for (const auto [width, height, aperture] :
       {std::tuple{1200, 900, 4.5}, {1200, 900, 2.25}, {900, 1200, 2.25}, {1280, 720, 2.25}}) {
    constexpr int kAt = 100;
    const auto photo =
        picture(width, height, [](int x, int y) { return gray(std::abs(x - kAt) < 2 && std::abs(y - kAt) < 2); });
    // The near part starts beyond a third of the width and height, at 240 pixels or more in all
    // four cases, so the lamp at (100, 100) is always in the background.
    const auto map = picture(width / 10, height / 10,
                             [=](int x, int y) { return gray(x > width / 30 && y > height / 30 ? 1 : 0.25f); });
    const Picture p = shown(photo->imageByApplyingFilter("VLDepthBlurEffect", {{"inputDisparityImage", map},
                                                                               {"inputAperture", aperture},
                                                                               {"inputLumaNoiseScale", 1e-9}}),
                            {50, 50, 100, 100});
    // The root mean square of a disc's distance from either axis is half its radius.
    double light = 0, across = 0, down = 0;
    for (int y = -49; y < 50; y++)
      for (int x = -49; x < 50; x++) {
        const double v = p.at(kAt + x, kAt + y).y;
        light += v, across += v * x * x, down += v * y * y;
      }
    // At 1200 pixels and an aperture of 4.5 the radius is 0.0107 * 1200 * 0.75 = 9.63 pixels, and
    // 2.25 doubles it. The factor 0.75 equals the distance between the disparities 1 and 0.25. The
    // width counts even if the photo is taller than wide.
    const double expected = 0.0107 * width * 0.75 * 4.5 / aperture;
    EXPECT_NEAR(2 * std::sqrt(across / light), expected, 0.1 * expected) << width << " at " << aperture;
    EXPECT_NEAR(2 * std::sqrt(down / light), expected, 0.1 * expected) << width << " at " << aperture;
  }
}

TEST(DepthBlurEffect, WithAMatteLeaksLessOfTheSubject) {
  // The map is coarse, at 12 pixels of the photo to one of its own, and its subject is 6 pixels
  // smaller on each side, so its outline misses that of the matte.
  const auto coarse = mapOf(LXRectInset(kSubject, 6, 6), 12, 1, 0.25f);
  const auto leak = [&](int version) {
    const Picture p = shown(blurred(version, {{"inputDisparityImage", coarse}, {"inputMatteImage", matte()}}));
    double red = 0;
    for (int y = 120; y < 240; y++)
      for (int x = 150; x < 159; x++) red += std::max(p.at(x, y).x - 0.1f, 0.f);
    return red;
  };
  const double plain = leak(1);
  for (const int version : {2, 3}) EXPECT_LT(leak(version), plain) << version;
}

TEST(DepthBlurEffect, SharpensTheEyesOfAFaceALittleBehindTheFocus) {
  const LXRect face{20, 20, 120, 140}, eyes{50, 100, 60, 10};
  const auto map = picture(120, 90, [=](int x, int y) {
    return gray(isIn(kSubject, 4 * x, 4 * y) ? 1 : isIn(face, 4 * x, 4 * y) ? 0.82f : 0.25f);
  });
  const auto at = [](double x, double y) { return LXPoint{x / kWidth, y / kHeight}; };
  for (const int version : {1, 2, 3}) {
    const Ref<BWDictionary> inputs = {{"inputDisparityImage", map}, {"inputAperture", 4.5}};
    const double without = detail(shown(blurred(version, inputs)), eyes);
    // The dictionary is used for both renderings, so the one without landmarks has to come first.
    // The points are fractions of the photo: the left eye at (60, 105) becomes (0.125, 0.29).
    inputs->addEntriesFrom(*BWDictionary::of({{"inputLeftEyePositions", at(60, 105)},
                                              {"inputRightEyePositions", at(100, 105)},
                                              {"inputNosePositions", at(80, 85)},
                                              {"inputChinPositions", at(80, 35)}}));
    const double with = detail(shown(blurred(version, inputs)), eyes);
    // Without some blur to begin with, the next comparison would have nothing to measure. It asks
    // that at least a third of the lost contrast returns: if 0.3 was lost without landmarks, less
    // than 0.2 may be lost with them.
    EXPECT_LT(without, 0.99) << version;
    EXPECT_LT(1 - with, (1 - without) * 2 / 3) << version;
  }
}

TEST(DepthBlurEffect, SettingsChooseOtherStagesThatBlurAsWell) {
  const auto portrait = [] { return blurred(2, {{"inputMatteImage", matte()}}); };
  const uint64_t usual = portrait()->recipeDigest();
  // Two builds with the same settings must have equal digests, or the inequality below would hold
  // for any setting, even one without effect.
  ASSERT_EQ(portrait()->recipeDigest(), usual);
  for (const auto& [name, value] : {std::pair{"VL_NATIVE_FOCAL_PLANE", "1"},
                                    {"VL_DISABLE_SEGMENTATION_FUSION", "1"},
                                    {"VL_ENABLE_NEW_PORTRAIT", "0"}}) {
    // Has to exist before portrait() builds the image, and stays in force while it is rendered.
    const SettingOverride setting(name, value);
    const auto image = portrait();
    EXPECT_NE(image->recipeDigest(), usual) << name;
    const Picture p = shown(image);
    EXPECT_LT(detail(p, kBehind), 0.15) << name;
    EXPECT_GT(detail(p, kInside), 0.98) << name;
  }
}

TEST(DepthBlurEffect, ReturnsThePhotoIfItCantRender) {
  const LogCapture quiet;
  const auto photo = testPicture();
  // Each row replaces one input of a call that otherwise uses the photo as its own map. Versions 0
  // and 256 are refused, 256 both in a dictionary and in stored form, and so are stored parameters
  // cut off after 100 bytes.
  const std::pair<const char*, Any> rows[] = {
      {"inputDisparityImage", VLImage::emptyImage()},
      {"inputDisparityImage", VLImage::whiteImage()},
      {"inputScaleFactor", 0.0005},
      {"inputAuxDataMetadata", BWDictionary::of({{"Version", 0}})},
      {"inputAuxDataMetadata", BWDictionary::of({{"Version", 256}})},
      {"inputAuxDataMetadata", storing(256)},
      {"inputAuxDataMetadata", withRenderingParameters(nullptr, packedTuning({{"Version", 2}})->subdata(0, 100))},
  };
  for (const auto& [key, value] : rows)
    EXPECT_EQ(photo->imageByApplyingFilter("VLDepthBlurEffect", {{"inputDisparityImage", photo}, {key, value}}), photo)
        << key << value->description();
}

TEST(DepthBlurEffect, ApplicationsCanChooseVersion4) {
  // The dictionary replaces the stored metadata that blurred() would add, so the version can only
  // come from the dictionary.
  const auto chosen = blurred(4, {{"inputAuxDataMetadata", BWDictionary::of({{"Version", 4}})}});
  EXPECT_EQ(differences(shown(chosen), shown(blurred(4))).first, "");
  EXPECT_LT(detail(shown(chosen), kBehind), 0.15);
}

TEST(DepthBlurEffect, InTwoStepsIsTheSameAsInOne) {
  const auto photo = picture(kWidth, kHeight, sceneColor);
  const Ref<BWDictionary> inputs = {{"inputBlurMap", mapOf(kSubject, 2, 0, 0.8f)},
                                    {"inputMatteImage", matte()},
                                    {"inputAuxDataMetadata", storing(4)}};
  const Picture atOnce = shown(photo->imageByApplyingFilter("VLDepthEffectApplyBlurMap", inputs));
  // The background is added to the same inputs, from which the remainder takes it. The picture
  // made at once is rendered before that, without a background.
  inputs->set("inputBackground", photo->imageByApplyingFilter("VLDepthEffectApplyBlurMapBackground", inputs));
  EXPECT_EQ(
      differences(shown(photo->imageByApplyingFilter("VLDepthEffectApplyBlurMapRemainder", inputs)), atOnce).first, "");
  // The background is still among the inputs, so it is the version that makes the filter return no
  // image.
  inputs->set("inputAuxDataMetadata", storing(3));
  EXPECT_FALSE(photo->imageByApplyingFilter("VLDepthEffectApplyBlurMapRemainder", inputs));
}

TEST(DepthBlurEffect, SurvivesAnyStoredParameters) {
  const LogCapture quiet;
  const auto small = [](const Ref<VLImage>& image) {
    return image->imageByApplyingTransform(LXAffineTransformMakeScale(0.1, 0.1));
  };
  const auto camera = RQFDepthCameraCalibrationDataInitWithDictionary(
      {{kRQCameraCalibrationIntrinsicMatrix, BWArray::of(160, 0, 0, 0, 160, 0, 0, 0, 1)},
       {kRQCameraCalibrationIntrinsicMatrixReferenceDimensions, BWArray::of(96, 72)}});
  // The fixed seed gives the same parameters in every run, so the number of a failing round is
  // enough to repeat it.
  std::mt19937 random(1);
  for (int round = 0; round < 36; round++) {
    const int version = 1 + round % 3;
    const auto sound = packedTuning(completedTuning({{"Version", version}}));
    std::vector<uint32_t> words(sound->length() / 4);
    std::memcpy(words.data(), sound->bytes(), sound->length());
    const uint32_t hostile[] = {
        0, 0x7fffffff, 0x80000000, std::bit_cast<uint32_t>(-1.f), std::bit_cast<uint32_t>(3e38f), 1};
    // The first three words stay intact, so the parameters still arrive as the chosen version. The
    // share of replaced words grows from one in twelve in the first three rounds to all of them in
    // the last three, where round / 3 is 11.
    for (size_t i = 3; i < words.size(); i++)
      if (int(random() % 12) <= round / 3) words[i] = random() % 2 ? uint32_t(random()) : hostile[random() % 6];
    const LXPoint eye{0.4, 0.5}, other{0.6, 0.5}, nose{0.5, 0.4}, chin{0.5, 0.2};
    const auto image = blurred(
        version,
        {{"inputImage", small(picture(kWidth, kHeight, sceneColor))},
         {"inputMatteImage", round % 2 ? small(matte()) : nullptr},
         {"inputCalibrationData", camera},
         {"inputLeftEyePositions", eye},
         {"inputRightEyePositions", other},
         {"inputNosePositions", nose},
         {"inputChinPositions", chin},
         {"inputAuxDataMetadata", withRenderingParameters(nullptr, BWData::withBytes(words.data(), sound->length()))}});
    // With a tolerance of 1e30 nearly any colour passes: damaged parameters may spoil the look,
    // but must still give a picture.
    EXPECT_EQ(differences(
                  shown(image, {0, 0, 48, 36}), [](int, int) { return gray(0); }, 1e30f)
                  .first,
              "")
        << "round " << round;
  }
}

}  // namespace
}  // namespace VL
