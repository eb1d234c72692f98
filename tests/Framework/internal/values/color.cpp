/*
 * Checks how a color is taken from other models, when it counts as extended, and how it becomes a
 * vector for drawing. Components are stored unpremultiplied beside their color space. Only the
 * step into the working space converts them and multiplies them by alpha, and a setting can turn
 * the conversion off.
 */
#include "values/color.h"

#include <gtest/gtest.h>

#include "Lattix/Color.h"
#include "core/print.h"
#include "core/settings.h"
#include "core/vec.h"
#include "support/graph-context.h"

using namespace VL;

TEST(Color, TakesEveryModel) {
  const double gray[] = {0.25, 0.5}, rgb[] = {0.1, 0.2, 0.3, 0.4}, cmyk[] = {0, 1, 1, 0, 0.5};
  // The one gray value is spread over red, green and blue, and the second number is alpha.
  const Ref<Color> g = make<Color>(LXColorCreate(LXColorSpaceCreateDeviceGray(), gray));
  EXPECT_EQ((vec4{g->r, g->g, g->b, g->a}), (vec4{0.25f, 0.25f, 0.25f, 0.5f}));
  const Ref<LXColorSpace> p3 = LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3);
  const Ref<Color> c = make<Color>(LXColorCreate(p3, rgb));
  EXPECT_EQ((vec4{c->r, c->g, c->b, c->a}), (vec4{0.1f, 0.2f, 0.3f, 0.4f}));
  EXPECT_EQ(c->colorSpace, p3);
  EXPECT_EQ(stream_to_string([&](FILE* f) { c->print(f, 0); })->str(), "[0.1 0.2 0.3 0.4 DisplayP3]");
  // CMYK has no direct place in four components, so it is converted: full magenta and yellow give
  // red. Alpha passes through unchanged.
  const Ref<Color> other = make<Color>(LXColorCreate(LXColorSpaceCreateDeviceCMYK(), cmyk));
  EXPECT_NEAR(other->r, 1, 1e-4);
  EXPECT_NEAR(other->g, 0, 1e-4);
  EXPECT_EQ(other->a, 0.5f);
  EXPECT_TRUE(make<Color>(Ref<LXColor>())->isEmpty());
}

TEST(Color, ExtendedRange) {
  // A component counts as extended below 0 or above alpha: 0.5 with alpha 0.4 does, while 1 with
  // alpha 1 doesn't. An alpha of 1.5 alone is no reason.
  const struct {
    vec4 c;
    bool extended;
  } cases[] = {{{0.5f, 0.5f, 0.5f, 1.5f}, false},
               {{1.2f, 0, 0, 1}, true},
               {{0, 0, 0.5f, 0.4f}, true},
               {{0, -0.1f, 0, 1}, true},
               {{1, 1, 1, 1}, false}};
  for (auto& [c, extended] : cases) EXPECT_EQ(make<Color>(c.x, c.y, c.z, c.w)->isExtended(), extended) << c.x;
}

TEST(Color, EntersTheWorkingSpacePremultiplied) {
  const Ref<GraphContext> context = make<GraphContext>();
  context->updateWorkingSpace(LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB));
  const Ref<Color> color = make<Color>(0.2f, 0.4f, 0.6f, 0.5f);
  const Ref<Vector> linear = color->vector_in_workingspace(context->workingColorSpace().get());
  // These are the linear values of sRGB 0.2, 0.4 and 0.6. Halved by alpha, the first must come out
  // near 0.01655.
  const double expected[] = {0.0331048, 0.1328683, 0.3185468};
  for (int i = 0; i < 3; i++) EXPECT_NEAR(linear->values[i], 0.5 * expected[i], 2e-4);
  EXPECT_EQ(linear->values[3], 0.5f);

  // From here to the end of the test the conversion is skipped and just the multiplication
  // remains: 0.2 * 0.5 is 0.1.
  const SettingOverride off("VL_NO_CM", "1");
  const Ref<Vector> same = color->vector_in_workingspace(context->workingColorSpace().get());
  EXPECT_FLOAT_EQ(same->values[0], 0.1f);
  EXPECT_FLOAT_EQ(same->values[2], 0.3f);
}
