/*
 * Changes what filters do by the name of their class, and checks the result by its pixels. The
 * small filters here build on VLExposureAdjust, where each whole step of inputEV doubles or halves
 * the color, so that every stage shows up as a factor. Replacements, filters put before or after,
 * and skipping are registered with VLFilterInterposer, and they add up for a class. The setting
 * VL_ENABLE_FILTER_INTERPOSING must be on before anything is registered, which is why the tests
 * that do so hold an override of it until they end.
 */
#include <gtest/gtest.h>

#include "Velorin/VLFilterInterposer.h"
#include "core/settings.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace {

class Doubled final : public VLFilter {
  VL_FILTER(Doubled, VLFilter)
  VL_INPUT(VLImage, inputImage);
  Ref<VLImage> output() override { return inputImage->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 1}}); }
};

class Halved final : public VLFilter {
  VL_FILTER(Halved, VLFilter)
  VL_INPUT(VLImage, inputImage);
  Ref<VLImage> output() override { return inputImage->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", -1}}); }
};

// A replacement, which gets the original filter and its output as values.
class StandIn final : public VLFilter {
  VL_FILTER(StandIn, VLFilter)
  VL_INPUT(BWNumber, inputFactor);
  Ref<VLImage> output() override {
    // This class declares neither of these keys. The replaced filter is found under
    // "originalObject", its result under "inputOutputImage", and "inputImage" has to be looked up
    // in the original.
    const auto original = as<VLFilter>(valueForKey("originalObject"));
    EXPECT_EQ(valueForKey("inputImage").get(), original->valueForKey("inputImage").get());
    const auto made = as<VLImage>(valueForKey("inputOutputImage"));
    return made->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", inputFactor}});
  }
};

TEST(Interposer, AReplacementReadsWhatItLacksFromTheOriginal) {
  const VL::SettingOverride on("VL_ENABLE_FILTER_INTERPOSING", "1");
  // Doubled gives a factor of 2 and StandIn's -2 steps give 1/4, hence the 1/2 expected below. The
  // unknown key must do no harm.
  VLFilterInterposer::filterNameReplacement("Doubled", "StandIn", {{"inputFactor", -2}, {"inputUnknown", 1}});
  VL::expectPicture(VL::testPicture()->imageByApplyingFilter("Doubled"), {0, 0, 64, 48}, [](int x, int y) {
    const vec4 c = VL::testColor(x, y);
    return vec4{c.x / 2, c.y / 2, c.z / 2, c.w};
  });
}

// Returns a copy of the replacement, which shares the values of the original's inputs.
TEST(Interposer, MakesAFilterThatStandsInForAnother) {
  const auto original =
      VLFilter::filterWithName("VLExposureAdjust", {{"inputImage", VL::testPicture()}, {"inputEV", 3}});
  const auto replacement = VLFilter::filterWithName("Halved");
  const auto meta = metaFilterForFilter(replacement, original);
  EXPECT_EQ(meta->isa().name, std::string("Halved"));
  EXPECT_EQ(meta->valueForKey("inputImage"), original->valueForKey("inputImage"));
  EXPECT_EQ(meta->valueForKey("inputEV")->doubleValue(), 3);
  meta->setValue(2, "inputEV");
  EXPECT_EQ(original->valueForKey("inputEV")->doubleValue(), 2);
  EXPECT_EQ(meta->valueForKey("originalObject"), Ref<BWObject>(original));
  // The filter passed as replacement stays untouched, as only its copy is tied to the original.
  EXPECT_FALSE(replacement->valueForKey("inputImage"));
  EXPECT_FALSE(metaFilterForFilter(nullptr, original));
}

TEST(Interposer, PutsFiltersAroundAClass) {
  // Must run before the override: while the setting is off, nothing is registered and null is
  // returned.
  EXPECT_FALSE(VLFilterInterposer::filterNameAppend("Halved", "VLExposureAdjust"));
  const VL::SettingOverride on("VL_ENABLE_FILTER_INTERPOSING", "1");
  // Made before any change is registered, so the test also shows that changes reach filters that
  // already exist.
  const auto halved = VLFilter::filterWithName("Halved", {{"inputImage", VL::testPicture()}});
  // The output is asked for twice, as a change must neither wear off nor be applied again the
  // second time.
  const auto expectFactor = [&](float factor) {
    for (const char* output : {"the first", "the next"}) {
      SCOPED_TRACE(output);
      VL::expectPicture(halved->outputImage(), {0, 0, 64, 48}, [=](int x, int y) {
        const vec4 c = VL::testColor(x, y);
        return vec4{c.x * factor, c.y * factor, c.z * factor, c.w};
      });
    }
  };
  EXPECT_FALSE(VLFilterInterposer::filterNameAppend("NoSuchFilter", "VLExposureAdjust"));
  expectFactor(0.5f);
  const auto settings = VLFilterInterposer::filterNameAppend("Halved", "VLExposureAdjust", {{"inputEV", -1}});
  expectFactor(0.25f);
  // The returned dictionary stays in use, so changing it later takes effect: 1/2 · 1/4 = 1/8.
  settings->set("inputEV", -2);
  expectFactor(0.125f);
  VLFilterInterposer::filterNamePrepend("Halved", "VLExposureAdjust", "inputImage", {{"inputEV", 1}});
  expectFactor(0.25f);
  // Only Halved itself is replaced, by a factor of 1. The filters around it remain: 2 · 1 · 1/4 =
  // 1/2. Skipping the class then drops those as well.
  VLFilterInterposer::filterNameReplacement("Halved", "VLExposureAdjust", {{"inputEV", 0}});
  expectFactor(0.5f);
  VLFilterInterposer::addFilterToSkip("Halved");
  expectFactor(1);
}

class Twice final : public VLFilter {
  VL_FILTER(Twice, VLFilter)
  VL_INPUT(VLImage, inputImage);
  Ref<VLImage> output() override { return inputImage->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 1}}); }
};

TEST(Interposer, DoesntRecurseIfAClassIsFollowedByItself) {
  const VL::SettingOverride on("VL_ENABLE_FILTER_INTERPOSING", "1");
  // Twice is replaced by one Twice and followed by another, which makes 2 · 2 = 4. If these inner
  // ones were changed in turn, the chain would never end.
  VLFilterInterposer::filterNameReplacement("Twice", "Twice");
  VLFilterInterposer::filterNameAppend("Twice", "Twice");
  VL::expectPicture(VL::testPicture()->imageByApplyingFilter("Twice"), {0, 0, 64, 48}, [](int x, int y) {
    const vec4 c = VL::testColor(x, y);
    return vec4{c.x * 4, c.y * 4, c.z * 4, c.w};
  });
}

TEST(Interposer, ChangesNinetyClassesAtMost) {
  const VL::SettingOverride on("VL_ENABLE_FILTER_INTERPOSING", "1");
  const LogCapture log;
  std::vector<std::string> changed, refused;
  for (const auto& name : VLFilter::filterNamesInCategory(kVLCategoryBuiltIn))
    (VLFilterInterposer::filterNameAppend(name, "VLSepiaTone") ? changed : refused).push_back(name);
  // An assertion that stops the test, because refused[0] is read below.
  ASSERT_FALSE(refused.empty());
  EXPECT_LE(changed.size(), 90u);
  EXPECT_TRUE(log.has("Can't wrap anymore classes without some additional macro magic."));
  EXPECT_TRUE(log.has(refused[0] + " will *not* be wrapped."));
  // Reaching the limit only keeps out new classes. One that is already changed still accepts more
  // filters.
  EXPECT_TRUE(VLFilterInterposer::filterNameAppend(changed[0], "VLSepiaTone"));
}

}  // namespace
