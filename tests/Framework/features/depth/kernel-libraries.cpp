/*
 * Looks up kernels of the portrait effect by name, with function stitching switched on and off,
 * runs one of them on the GPU and checks that the others can be found.
 */
#include "Velorin/VLDepthBlurEffect.h"
#include "core/settings.h"
#include "support/pictures.h"

namespace VL {
namespace {

TEST(PortraitLibraries, ServeKernelsByName) {
  for (const char* stitching : {"1", "0"}) {
    SCOPED_TRACE(stitching);
    // Comes before the first lookup, so that every kernel of the round is requested under this
    // setting.
    const SettingOverride setting("VL_ENABLE_FUNCTION_STITCHING", stitching);
    const auto kernel = as<VLColorKernel>(SDOFV2QuarnKernelNamed("_onlyRG_"));
    ASSERT_TRUE(kernel);
    const LXRect extent = testPicture()->extent();
    const Picture p = rendered(Renderer::GPU, kernel->applyWithExtent(extent, {testPicture()}), extent);
    EXPECT_EQ(
        differences(p, [](int x, int y) { return vec4{testColor(x, y).x, testColor(x, y).y, 0, 1}; }, 2e-3f).first, "");
    // An unknown name gives null instead of an exception.
    EXPECT_FALSE(SDOFV2QuarnKernelNamed("_none"));
    for (const char* name :
         {"_VLPortraitBlurM", "_VLPortraitBlurShapeM", "_VLBlurPreProcessM",
          "_VLPortraitBlurBlendWithMaskFromAlphaWithMatte", "_FMCalculator", "_sparserendering_sample", "slm_calcV2"})
      EXPECT_TRUE(SDOFV2QuarnKernelNamed(name)) << name;
    for (const char* name : {"disparity_refinement_sample", "disparity_refinement_slm_passthrough"})
      EXPECT_TRUE(SDOFV3QuarnKernelNamed(name)) << name;
  }
}

}  // namespace
}  // namespace VL
