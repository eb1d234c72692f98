/*
 * Checks the filters that correct a blur map for portraits: smoothing, changes driven by a matte,
 * sharpening of faces and the merge of such changes. The smoothing and face tests treat a map as
 * holding the square root of a blur radius, which explains the powers and roots in their expected
 * values. Face positions come from landmarks, parametersOf condenses them into a small parameter
 * image, and the apply and delta filters read that image together with the landmarks.
 */
#include "depth/blur-map/face-mask-processor.h"
#include "filters/filter-kit.h"
#include "support/pictures.h"

namespace VL {
namespace {

constexpr int kWidth = 120, kHeight = 90;
constexpr LXRect kExtent{0, 0, kWidth, kHeight};

Ref<VLImage> mapOf(const std::function<float(int x, int y)>& value) {
  return picture(kWidth, kHeight, [=](int x, int y) { return vec4{value(x, y), 0, 0, 1}; });
}
Ref<VLImage> flatMap(float value) {
  return mapOf([=](int, int) { return value; });
}
float redAt(const Ref<VLImage>& image, int x, int y) {
  return rendered(image, {double(x), double(y), 1, 1}).at(x, y).x;
}

// Changes its first argument and returns it, so pass a dictionary that nothing else uses. Entries
// of the second replace equal keys of the first, which lets a later group override an earlier one.
Ref<BWDictionary> with(const Ref<BWDictionary>& inputs, const Ref<BWDictionary>& more) {
  inputs->addEntriesFrom(*more);
  return inputs;
}

TEST(BlurmapSmoothing, SmoothsOnlyTheBackground) {
  // Left of 30 lie small, striped values that must stay as they are. The step from 0.8 to 1 at x =
  // 80 is where smoothing becomes visible.
  const auto root = [](int x, int y) { return x < 30 ? 0.1f * float(y % 3) : x < 80 ? 0.8f : 1.0f; };
  const auto smoothed = [&](double passes, double scale) {
    return mapOf(root)->imageByApplyingFilter(
        "VLBlurmapSmoothing",
        {{"inputScale", scale},
         {"inputTuningParameters",
          BWDictionary::of({{"BlurMapSmoothing", BWDictionary::of({{"nIterations", passes}})}})}});
  };
  EXPECT_TRUE(LXRectEqualToRect(smoothed(5, 1)->extent(), kExtent));
  // After one pass a radius is the root mean square of nine; each pass reaches four pixels farther.
  const Picture once = rendered(smoothed(5, 0.1), kExtent);
  for (int x = 0; x < kWidth; x++) {
    // Counts the columns of the window x - 4 to x + 4 that lie at 80 or beyond. The map holds
    // roots of radii, so a mean of squared radii is a mean of fourth powers: at x = 79, four
    // columns hold 1 and five hold 0.8, giving ((4 + 5 * 0.4096) / 9)^(1/4), about 0.905.
    const float ones = float(std::clamp(x - 75, 0, 9));
    EXPECT_NEAR(once.at(x, 1).x, x < 76 ? root(x, 1) : std::pow((ones + (9 - ones) * std::pow(0.8f, 4.f)) / 9, 0.25f),
                2e-3)
        << x;
  }
  // Scale 0.5 leaves more than one pass: a single one reaches from 74 only to 78, so a change here
  // needs at least two.
  EXPECT_GT(redAt(smoothed(5, 0.5), 74, 0), 0.81);
  // An nIterations of 0.9 counts as no pass, since one pass would already raise pixel 79 to about
  // 0.905.
  EXPECT_NEAR(redAt(smoothed(0.9, 1), 79, 0), 0.8, 1e-3);
}

TEST(BlurmapSmoothing, EachPassRepeatsItsEdgePixels) {
  // Radii that are all large enough to be replaced by the root mean square of their windows.
  const auto radius = [](int x, int y) { return 0.5 + 0.2 * std::sin(x / 7.0) + 0.2 * std::cos(y / 5.0); };
  std::vector<double> radii;
  for (int y = 0; y < kHeight; y++)
    for (int x = 0; x < kWidth; x++) radii.push_back(radius(x, y));
  for (int pass = 0; pass < 5; pass++) {
    // A copy, so that a pass reads only what the pass before it left and not values it has just
    // written.
    const auto before = radii;
    for (int y = 0; y < kHeight; y++)
      for (int x = 0; x < kWidth; x++) {
        double squares = 0;
        for (int j = -4; j <= 4; j++)
          for (int i = -4; i <= 4; i++)
            squares += std::pow(
                before[size_t(std::clamp(y + j, 0, kHeight - 1) * kWidth + std::clamp(x + i, 0, kWidth - 1))], 2);
        radii[size_t(y * kWidth + x)] = std::sqrt(squares / 81);
      }
  }
  const auto map = mapOf([&](int x, int y) { return float(std::sqrt(radius(x, y))); });
  // These ramps end at 0.01, below the smallest possible radius of 0.1, so no pixel or
  // neighbourhood holds back the smoothing.
  const auto always = BWDictionary::of({{"nIterations", 5},
                                        {"originalBlurValueT0", 0},
                                        {"originalBlurValueT1", 0.01},
                                        {"localMinimumBlurValueT0", 0},
                                        {"localMinimumBlurValueT1", 0.01}});
  expectPicture(
      map->imageByApplyingFilter(
          "VLBlurmapSmoothing",
          {{"inputScale", 1}, {"inputTuningParameters", BWDictionary::of({{"BlurMapSmoothing", always}})}}),
      kExtent, [&](int x, int y) { return vec4{float(std::sqrt(radii[size_t(y * kWidth + x)])), 0, 0, 1}; }, 4e-3f);
}

TEST(MatteDeltas, FollowTheirRamps) {
  // The first two numbers bound a ramp over the matte and the third is the change in blur: matte 0
  // takes the full 0.5 and matte 1 the full -0.3, while 0.5 lies within both ramps and gets a
  // value in between.
  const Ref<BWDictionary> fusion = {{"inputAddBlur", vec(0.2, 0.6, 0.5)}, {"inputRemoveBlur", vec(0.4, 0.9, -0.3)}};
  const auto twoImages = [](float second) -> Ref<BWDictionary> {
    return {{"inputSecondaryImage", flatMap(second)},
            {"inputAdditive", vec(0, 0.5, 0.25)},
            {"inputSubtractive", vec(0.5, 1, 0.1)},
            {"inputProtectStrength", 1},
            {"inputApertureScaling", 2}};
  };
  const struct {
    const char* filter;
    float matte;
    Ref<BWDictionary> inputs;
    float result;
  } rows[] = {{"VLBlurmapRefinementThreshold", 0.5f, {{"inputThreshold", 0.5}}, 1},
              {"VLBlurmapRefinementThreshold", 0.49f, {{"inputThreshold", 0.5}}, 0},
              {"VLBlurmapRefinementLinearMapping", 0.75f, {{"inputScalingFactor", 0.5}}, 0.5f},
              {"VLBlurmapRefinementLinearMapping",
               0.25f,
               {{"inputScalingFactor", 1}, {"inputSecondaryImage", flatMap(0.75f)}},
               0.5f},
              {"VLFusionDelta", 0, fusion, 0.5f},
              {"VLFusionDelta", 0.5f, fusion, 0.025f},
              {"VLFusionDelta", 1, fusion, -0.3f},
              {"VLFusionDelta", 0.25f, {{"inputAddBlur", vec(0.5, 0.5, 1)}}, 0},  // no inputRemoveBlur: a step at 0
              {"VLFusionTwoImagesDelta", 0, twoImages(0), 0.5f},
              {"VLFusionTwoImagesDelta", 1, twoImages(0), 0},
              {"VLFusionTwoImagesDelta", 0, twoImages(1), -0.08f}};
  for (const auto& row : rows)
    EXPECT_NEAR(redAt(flatMap(row.matte)->imageByApplyingFilter(row.filter, row.inputs), 3, 3), row.result, 1e-3)
        << row.filter << " of " << row.matte;

  const Picture edge = rendered(
      mapOf([](int x, int) { return x < 60 ? 0.3f : 0.5f; })
          ->imageByApplyingFilter("VLBlurmapRefinementDistanceDelta",
                                  {{"inputThreshold", 0.4}, {"inputDistance", 6}, {"inputScalingFactor", 0.25}}),
      kExtent);
  // Below the threshold the result is the root of inputScalingFactor, sqrt(0.25) = 0.5. It falls
  // off beyond the edge at x = 60: at 66 about 0.28 of the radius is left, and far away almost
  // nothing.
  EXPECT_NEAR(edge.at(59, 0).x, 0.5, 0.01);
  EXPECT_NEAR(edge.at(66, 0).x, 0.5 * std::sqrt(0.28), 0.03);
  EXPECT_LT(edge.at(119, 0).x, 0.02);
}

// An upright face around (40, 60), whose eyes are 10 pixels away. It is the second of the four faces in each vector.
const std::pair<const char*, LXPoint> kFace[] = {
    {"LeftEye", {32, 66}}, {"RightEye", {48, 66}}, {"Center", {40, 60}}, {"Chin", {40, 44}}};

// Puts the face in the second lane and -1, the mark for no face, in the other three. Coordinates
// are pixels, or fractions of the map when normalized is set; an empty list of names selects all
// four points.
Ref<BWDictionary> landmarks(bool normalized, std::initializer_list<std::string_view> only = {}) {
  const auto inputs = make<BWDictionary>();
  for (const auto& [name, p] : kFace) {
    if (only.size() && !std::ranges::count(only, name)) continue;
    inputs->set(bwFormat("inputFaces%sX", name), vec(-1, p.x / (normalized ? kWidth : 1), -1, -1));
    inputs->set(bwFormat("inputFaces%sY", name), vec(-1, p.y / (normalized ? kHeight : 1), -1, -1));
  }
  return inputs;
}

// Landmarks are normalized from version 3 on. The entries of more are added last, so a test can
// replace a tuning value or a landmark.
Ref<VLImage> parametersOf(const Ref<VLImage>& map, int version, const Ref<BWDictionary>& more = nullptr) {
  const Ref<BWDictionary> tuned = {{kVLInputVersionKey, version},
                                   {"inputMaxBlur", 0.03},
                                   {"inputFacesCapMultip", 1},
                                   {"inputFacesMaxBlurOnEyes", 0.0022},
                                   {"inputFacesLinearBlurGrowthM", 0.01},
                                   {"inputFacesLinearBlurGrowthC", 0.000279},
                                   {"inputFacesEyeToEyebrowRatio", 1.4},
                                   {"inputFacesDistToBlurScaling", 0.091},
                                   {"inputFacesGainMultip", 1},
                                   {"inputApertureScaling", 1}};
  return map->imageByApplyingFilter("VLFaceMaskCalculator", with(with(tuned, landmarks(version >= 3)), more));
}

TEST(FaceMask, ParametersFollowFromTheEyes) {
  // The map value 0.1 is a radius of 0.1^2 = 0.01. The eyes lie sqrt(8^2 + 6^2) = 10 pixels from
  // the centre, and the ratio 1.4 stretches this to 14, which is then divided by the width.
  constexpr float kBlur = 0.01f, kRadius = 14.f / kWidth, kOuter = kRadius * 0.091f / 0.03f,
                  kInner = kBlur / (4.f / kWidth);
  const float lane[] = {kInner, -kRadius * kInner, kOuter - kInner, kRadius};
  for (const int version : {1, 3})
    expectPicture(
        parametersOf(flatMap(0.1f), version), {0, 0, 5, 1},
        [&](int x, int) {
          // In pixels 0 to 3, a pixel holds one parameter and a channel one face. Channels without
          // a face get 1 in pixel 1 and 0 in the others. Pixel 4 holds a single number instead and
          // is tested first, because lane has just four entries.
          const float absent = x == 1;
          return x == 4 ? vec4{(0.01f * kRadius + 0.000279f) / 0.03f, 0, 0, 0} : vec4{absent, lane[x], absent, absent};
        },
        1e-3f);
  EXPECT_EQ(redAt(parametersOf(flatMap(0.5f), 1), 4, 0), 0) << "a face out of focus raises nothing";

  const auto nobody = vec(-1, -1, -1, -1);
  expectPicture(parametersOf(flatMap(0.1f), 1, {{"inputFacesLeftEyeX", nobody}, {"inputFacesRightEyeX", nobody}}),
                {0, 0, 3, 1}, [](int x, int) { return vec4{1, 1, 1, 1} * float(x == 1); });
}

TEST(FaceMask, KeepsTheEyesSharp) {
  const auto map = flatMap(0.1f);
  const Picture p =
      rendered(map->imageByApplyingFilter("VLFaceMaskApply", with(landmarks(false, {"Center", "Chin"}),
                                                                  {{"inputParameterImage", parametersOf(map, 1)}})),
               kExtent);
  EXPECT_LT(p.at(32, 65).x, 0.01);
  // Far from the face, the radius of 0.01 is raised to the minimum in pixel 4 of the parameter
  // image, about 0.048, whose root is about 0.22.
  EXPECT_NEAR(p.at(110, 10).x, std::sqrt((0.01 * 14 / kWidth + 0.000279) / 0.03), 2e-3);

  const auto delta =
      VLFilter::filterWithName("VLFaceMaskDelta", with(landmarks(true), {{"inputParameterImage", parametersOf(map, 3)},
                                                                         {"inputImageSize", vec(kWidth, kHeight)},
                                                                         {"inputApertureScaling", 1},
                                                                         {"inputAdditiveMaxBlur", 0.0009},
                                                                         {"inputSubtractiveMaxBlur", 0.0006}}));
  const Picture d = rendered(delta->outputImage(), kExtent);
  // Deltas are changes in radius, not roots: 0.02 is 0.0006 / 0.03 and the 0.03 below is 0.0009 /
  // 0.03, sharpening the face and blurring what lies far from it.
  EXPECT_NEAR(d.at(40, 60).x, -0.02, 1e-4);
  EXPECT_NEAR(d.at(31, 65).x, -0.01, 1e-3);
  EXPECT_NEAR(d.at(110, 10).x, 0.03, 1e-4);
}

TEST(FaceMask, TheProcessorComputesWhatTheFiltersDo) {
  // Integer division makes the face area 20, 21 or 22 over 255; at (40, 60) it is 22, which the
  // check without faces expects back unchanged.
  const auto map = mapOf([](int x, int y) { return float(x < 70 && y > 20 ? 20 + y / 30 : 200) / 255; });
  const auto arguments = make<BWDictionary>();
  for (const auto& [name, p] : kFace) {
    const std::string key = bwFormat("face1%s", name == std::string_view("Center") ? "Centre" : name);
    arguments->set(key + "X", p.x / kWidth);
    arguments->set(key + "Y", p.y / kHeight);
  }
  // The processor is given only the map and the landmarks, so the filters must be set to these
  // values to compute the same thing.
  const auto parameters = parametersOf(map, 1, {{"inputFacesGainMultip", 2}, {"inputFacesDistToBlurScaling", 0.2}});
  const Picture twin =
      rendered(map->imageByApplyingFilter(
                   "VLFaceMaskApply",
                   with(landmarks(false, {"Center", "Chin"}),
                        {{"inputParameterImage", parameters},
                         {"inputTuningParameters",
                          BWDictionary::of({{"Rendering", BWDictionary::of({{"faces.chinThetaLimit", 0.001}})}})}})),
               kExtent);
  const auto image = VLFaceMaskKernel::shared().applyWithExtent(kExtent, {map}, arguments);
  // Compared as radii, because the root would amplify the rounding errors of half floats near 0.
  const Picture p = rendered(image, {20, 10, 90, 70});
  float worst = 0;
  for (int y = 10; y < 80; y++)
    for (int x = 20; x < 110; x++)
      worst = std::max(worst, std::abs(std::pow(p.at(x, y).x, 2.f) - std::pow(twin.at(x, y).x, 2.f)));
  EXPECT_LT(worst, 0.004);
  EXPECT_NEAR(redAt(VLFaceMaskKernel::shared().applyWithExtent(kExtent, {map}), 40, 60), 22.0 / 255, 1e-3)
      << "without faces";
}

TEST(FaceMask, TheFaceInFocusDeterminesTheDistance) {
  // A small face at the left, 2.3 metres away, and a large one at the right, 1 metre away.
  const auto filter = VLFilter::filterWithName("VLFaceMaskDelta", {{"inputFacesLeftEyeX", vec(0.18, 0.6)},
                                                                   {"inputFacesRightEyeX", vec(0.22, 0.72)},
                                                                   {"inputFacesLeftEyeY", vec(0.5, 0.5)},
                                                                   {"inputFacesRightEyeY", vec(0.5, 0.5)},
                                                                   {"inputFacesCenterX", vec(0.2, 0.66)},
                                                                   {"inputFacesCenterY", vec(0.5, 0.5)},
                                                                   {"inputFacesChinX", vec(0.2, 0.66)},
                                                                   {"inputFacesChinY", vec(0.47, 0.35)},
                                                                   {"inputDistanceAdd", 1},
                                                                   {"inputSubjectDistanceScalingFactor", 1},
                                                                   {"inputSubjectDistanceMaximumFocusDistance", 5}});
  // A focus rectangle without a face selects the far one, at 2.331. The whole image selects the
  // near one. A width of 0.601 takes in the near face's left eye at 0.6 but not its centre at
  // 0.66, so that face is not chosen. A minimum of 7 wins over the maximum of 5.
  const struct {
    LXRect focus;
    double nearest, distance;
  } rows[] = {
      {{0, 0, 0.1, 0.1}, 0, 2.331}, {{0, 0, 1, 1}, 0, 0.909}, {{0, 0, 0.601, 1}, 0, 2.331}, {{0, 0, 1, 1}, 7, 7}};
  for (const auto& [focus, nearest, distance] : rows) {
    filter->setValue(focus, "inputFocusRect");
    filter->setValue(nearest, "inputSubjectDistanceMinimumFocusDistance");
    // Moving the subject back by inputDistanceAdd, 1, changes the inverse distance: at 2.331 this
    // is 0.4290 - 0.3002, about 0.129.
    EXPECT_NEAR(filter->valueForKey("distanceToAdd")->doubleValue(), 1 / distance - 1 / (distance + 1), 1e-3)
        << distance;
  }
}

TEST(ModifyBlurmap, AddsBesideThePersonAndProtectsTheEyes) {
  // The matte has half the size of the map, which inputScale 2 makes up for: its columns below 35
  // cover the person up to x = 70.
  const auto matte = picture(kWidth / 2, kHeight / 2, [](int x, int) { return vec4{x < 35 ? 1.f : 0.f, 0, 0, 1}; });
  const auto modified = [&](int faces, double aperture = 1, double strength = 1) {
    return rendered(flatMap(0.5f)->imageByApplyingFilter("VLModifyBlurmap",
                                                         {{"inputPersonAlpha", matte},
                                                          {"inputScale", 2},
                                                          {"inputFaceMaskDeltaImage", flatMap(0.05f)},
                                                          {"inputMaxBlur", 1},
                                                          {"inputApertureScaling", aperture},
                                                          {"inputRelativeApertureScalingStrength", strength},
                                                          {"inputDistanceAdd", 0.2},
                                                          {"inputPersonMaxBlur", 1},
                                                          {"inputPersonThreshold", 0.5},
                                                          {"inputPersonDistance", 2},
                                                          {"inputPersonSubtractive", vec(0.8, 1, 0.0003)},
                                                          {"inputLeftEyeX", vec(-1, 32, -1, -1)},
                                                          {"inputLeftEyeY", vec(-1, 66, -1, -1)},
                                                          {"inputRightEyeX", vec(-1, 48, -1, -1)},
                                                          {"inputRightEyeY", vec(-1, 66, -1, -1)},
                                                          {"inputFaceMidPointX", vec(-1, 40, -1, -1)},
                                                          {"inputFaceMidPointY", vec(-1, 60, -1, -1)},
                                                          {"inputPersonAdditive", vec(0, 0.2, 0)},
                                                          {"inputEyeProtectionMaxFaces", faces},
                                                          {"inputEyeProtectionFaceWeightsSmoothStepMin", 0.3},
                                                          {"inputEyeProtectionFaceWeightsSmoothStepMax", 0.6},
                                                          {"inputEyeProtectionOvalDimsDistanceScale", 1},
                                                          {"inputEyeProtectionOvalDimsRadiusHorizontal", 1},
                                                          {"inputEyeProtectionOvalDimsRadiusVertical", 0.5},
                                                          {"inputEyeProtectionOvalFallOffSmoothStepMin", 0.9},
                                                          {"inputEyeProtectionOvalFallOffSmoothStepMax", 1},
                                                          {"inputEyeProtectionPersonMaskSmoothStepMax", 1},
                                                          {"inputEyeProtectionPreventStrength", 1},
                                                          {"inputEyeProtectionSubtractiveMaxBlur", 0.003},
                                                          {"inputEyeProtectionSubtractiveApertureScaling", strength}}),
                    kExtent);
  };
  const auto radius = [](const Picture& p, int x, int y) { return p.at(x, y).x * p.at(x, y).x; };
  const Picture p = modified(9);
  // The flat map's radius is 0.5^2 = 0.25. Beside the person it gains 0.05 from the face mask
  // delta and a further 0.2; on the person it gains the same 0.05 but loses 0.0003 / 0.03 = 0.01.
  EXPECT_NEAR(radius(p, 100, 40), 0.25 + 0.05 + 0.2, 3e-3);
  EXPECT_NEAR(radius(p, 40, 54), 0.25 + 0.05 - 0.01, 3e-3);
  // Four pixels from the right eye, 0.003 / 0.03 = 0.1 is taken from the original radius, and
  // neither the 0.05 nor the 0.01 applies.
  EXPECT_NEAR(radius(p, 52, 66), 0.25 - 0.1, 3e-3);
  // The face is the second in each vector, so a limit of one face leaves its eyes unprotected.
  EXPECT_NEAR(radius(modified(1), 52, 66), 0.25 + 0.05 - 0.01, 3e-3);

  // A wider aperture has more effect, unless inputRelativeApertureScalingStrength is 0.
  const Picture wide = modified(9, 2), unmoved = modified(9, 2, 0);
  EXPECT_NEAR(radius(wide, 100, 40), 0.25 + 0.05 + 2 * 0.2, 3e-3);
  EXPECT_NEAR(radius(wide, 52, 66), 0.25 - 2 * 0.1, 3e-3);
  // With strength 0 the face mask delta is divided by the aperture, 0.05 / 2, while the other
  // parts keep the size they have at aperture 1.
  EXPECT_NEAR(radius(unmoved, 100, 40), 0.25 + 0.05 / 2 + 0.2, 3e-3);
  EXPECT_NEAR(radius(unmoved, 52, 66), 0.25 - 0.1, 3e-3);
}

}  // namespace
}  // namespace VL
