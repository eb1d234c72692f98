// Colour filters against their formulas, which take and give colours that are not multiplied with alpha.
#include "Velorin/VLFilter.h"
#include "Velorin/VLVector.h"
#include "support/pictures.h"

namespace VL {
namespace {

TEST(ColorFilters, ComputeTheirFormulas) {
  const auto gray = [](vec4 c) { return 0.2125f * c.x + 0.7154f * c.y + 0.0721f * c.z; };
  const struct {
    const char* filter;
    Ref<BWDictionary> inputs;
    std::function<vec4(vec4)> formula;
  } cases[] = {
      {"VLColorMatrix",
       {{"inputRVector", VLVector::vectorWithX(0, 0.5, 0, 0.25)},
        {"inputBiasVector", VLVector::vectorWithX(0, 0.1, 0)}},
       [](vec4 c) {
         return vec4{c.y / 2 + c.w / 4, c.y + 0.1f, c.z, c.w};
       }},
      {"VLColorControls",
       {{"inputSaturation", 0}},
       [=](vec4 c) {
         return vec4{gray(c), gray(c), gray(c), c.w};
       }},
      {"VLColorControls",
       {{"inputContrast", 0}, {"inputBrightness", 0.25}},
       [](vec4 c) {
         return vec4{0.75f, 0.75f, 0.75f, c.w};
       }},
      // A third of a turn brings red where green was, nearly.
      {"VLHueAdjust",
       {{"inputAngle", 1.5707963}},
       [](vec4 c) {
         return vec4{0.9279f * c.z + 0.0721f * c.z, 0.3529f * c.x + 0.8558f * c.y - 0.2125f * c.z,
                     -0.575f * c.x + 1.4308f * c.y + 0.1442f * c.z, c.w};
       }},
      {"VLExposureAdjust",
       {{"inputEV", -1}},
       [](vec4 c) {
         return vec4{c.x / 2, c.y / 2, c.z / 2, c.w};
       }},
      {"VLGammaAdjust",
       {{"inputPower", 2}},
       [](vec4 c) {
         return vec4{c.x * c.x, c.y * c.y, c.z * c.z, c.w};
       }},
      {"VLColorInvert", nullptr,
       [](vec4 c) {
         return vec4{1 - c.x, 1 - c.y, 1 - c.z, c.w};
       }},
      {"VLOpacity",
       {{"inputOpacity", 0.5}},
       [](vec4 c) {
         return vec4{c.x, c.y, c.z, c.w / 2};
       }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.filter);
    expectPicture(testPicture()->imageByApplyingFilter(c.filter, c.inputs), {0, 0, 64, 48}, [&](int x, int y) {
      const vec4 p = testColor(x, y), out = c.formula({p.x / p.w, p.y / p.w, p.z / p.w, p.w});
      return vec4{out.x * out.w, out.y * out.w, out.z * out.w, out.w};
    });
  }
}

TEST(ColorFilters, LeaveTheImageAloneWhenTheyChangeNothing) {
  const auto image = testPicture();
  for (const char* name :
       {"VLColorMatrix", "VLColorControls", "VLHueAdjust", "VLExposureAdjust", "VLGammaAdjust", "VLOpacity"})
    EXPECT_EQ(image->imageByApplyingFilter(name), image) << name;
  EXPECT_EQ(image->imageByApplyingFilter("VLColorControls", {{"inputSaturation", 1.00001}}), image);
  EXPECT_EQ(image->imageByApplyingFilter("VLHueAdjust", {{"inputAngle", 6.2831853}}), image);
  EXPECT_EQ(image->imageByApplyingFilter("VLOpacity", {{"inputOpacity", 0}}), VLImage::emptyImage());
}

}  // namespace
}  // namespace VL
