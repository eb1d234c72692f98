// What all render contexts share.
#include "device/context.h"

#include <gtest/gtest.h>

#include "Lattix/ColorSpace.h"
#include "core/settings.h"
#include "support/graph-context.h"

namespace VL {
namespace {

TEST(Context, KeepsItsSettingsInTheirRange) {
  const auto context = make<GraphContext>();
  // Each pair holds the value set and the value kept: -5 is raised to -1, 9 is lowered to 8, and 3
  // lies within the range.
  const int32_t volatilities[][2] = {{-5, -1}, {3, 3}, {9, 8}};
  for (const auto& [set, kept] : volatilities) {
    context->setCacheVolatility(set);
    EXPECT_EQ(context->cacheVolatility(), kept);
  }
  context->setQuality(2.5f);
  EXPECT_EQ(context->quality(), 1);
  EXPECT_EQ(context->kernel_argument_size(kArgument_sampler), 48u);
  EXPECT_EQ(context->kernel_argument_size(kArgument_image_chroma), 56u);
  // A size of 0 is the answer for an argument kind that has no size here, unlike samplers and
  // images.
  EXPECT_EQ(context->kernel_argument_size(kArgument_int4), 0u);
}

TEST(Context, WithoutColourManagementHasNoWorkingSpace) {
  const Ref<LXColorSpace> srgb = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const auto managed = make<GraphContext>();
  EXPECT_EQ(managed->workingColorSpace(), Context::defaultWorkingSpace().get());
  managed->updateWorkingSpace(srgb);
  EXPECT_EQ(managed->workingColorSpace(), srgb.get());
  ContextOptions none;
  none.colorManaged = false;
  const auto plain = make<GraphContext>(none);
  // Without colour management, even an explicit update leaves the working space null.
  plain->updateWorkingSpace(srgb);
  EXPECT_EQ(plain->workingColorSpace(), nullptr);
}

TEST(Context, LimitsTheMemoryOfARender) {
  ContextOptions options;
  const SettingOverride setting("VL_RENDER_MB_LIMIT", "20");
  // The options don't name a limit yet, so the setting decides. Shifting by 20 turns megabytes
  // into bytes.
  EXPECT_EQ(make<GraphContext>(options)->bytesLimit(), 20u << 20);
  options.memoryLimitMB = 10;
  // A limit in the options wins over the setting, which is still 20.
  EXPECT_EQ(make<GraphContext>(options)->bytesLimit(), 10u << 20);
  // With 0 in both places there is no fixed limit, and the context's load is returned instead.
  // This override hides the earlier one, which is still in scope.
  const SettingOverride unset("VL_RENDER_MB_LIMIT", "0");
  options.memoryLimitMB = 0;
  const auto context = make<GraphContext>(options);
  context->load = 12345;
  EXPECT_EQ(context->bytesLimit(), 12345u);
}

TEST(Context, ReadsFormatsThroughOthers) {
  const auto context = make<GraphContext>();
  EXPECT_TRUE(context->format_is_supported_for_input(kVLFormatARGB8));
  // The format stays readable although the device lacks it, because it is read as another format
  // and its channels are put back in order. That is why the swizzler is no longer the identity.
  context->unsupported = {kVLFormatARGB8};
  EXPECT_TRUE(context->format_is_supported_for_input(kVLFormatARGB8));
  EXPECT_NE(context->swizzler_for_input(kVLFormatARGB8).kind, kSwizzle_identity);
}

}  // namespace
}  // namespace VL
