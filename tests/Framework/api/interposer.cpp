#include <gtest/gtest.h>

#include "Velorin/VLFilterInterposer.h"
#include "core/settings.h"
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

// Knows only what it is told of the filter that it stands in for.
class StandIn final : public VLFilter {
  VL_FILTER(StandIn, VLFilter)
  VL_INPUT(BWNumber, inputFactor);
  Ref<VLImage> output() override {
    const auto original = as<VLFilter>(valueForKey("originalObject"));
    EXPECT_EQ(valueForKey("inputImage").get(), original->valueForKey("inputImage").get());
    const auto made = as<VLImage>(valueForKey("inputOutputImage"));
    return made->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", inputFactor}});
  }
};

TEST(Interposer, AReplacementReadsWhatItLacksFromTheOriginal) {
  const VL::SettingOverride on("VL_ENABLE_FILTER_INTERPOSING", "1");
  VLFilterInterposer::filterNameReplacement("Doubled", "StandIn", {{"inputFactor", -2}, {"inputUnknown", 1}});
  VL::expectPicture(VL::testPicture()->imageByApplyingFilter("Doubled"), {0, 0, 64, 48}, [](int x, int y) {
    const vec4 c = VL::testColor(x, y);
    return vec4{c.x / 2, c.y / 2, c.z / 2, c.w};
  });
}

TEST(Interposer, PutsFiltersAroundAClass) {
  EXPECT_FALSE(VLFilterInterposer::filterNameAppend("Halved", "VLExposureAdjust"));
  const VL::SettingOverride on("VL_ENABLE_FILTER_INTERPOSING", "1");
  const auto halved = VLFilter::filterWithName("Halved", {{"inputImage", VL::testPicture()}});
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
  settings->set("inputEV", -2);
  expectFactor(0.125f);
  VLFilterInterposer::filterNamePrepend("Halved", "VLExposureAdjust", "inputImage", {{"inputEV", 1}});
  expectFactor(0.25f);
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

TEST(Interposer, EndsWhereAClassIsFollowedByItself) {
  const VL::SettingOverride on("VL_ENABLE_FILTER_INTERPOSING", "1");
  VLFilterInterposer::filterNameReplacement("Twice", "Twice");
  VLFilterInterposer::filterNameAppend("Twice", "Twice");
  VL::expectPicture(VL::testPicture()->imageByApplyingFilter("Twice"), {0, 0, 64, 48}, [](int x, int y) {
    const vec4 c = VL::testColor(x, y);
    return vec4{c.x * 4, c.y * 4, c.z * 4, c.w};
  });
}

}  // namespace
