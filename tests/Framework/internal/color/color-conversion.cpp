/*
 * Tests the colour space code at three levels: reducing a space to one gamma value and a matrix,
 * building the list of converters between two spaces, and converting a single colour in place.
 * Each test also feeds in spaces that cannot be converted, such as CMYK, and expects a refusal, an
 * empty list or an unchanged colour.
 */
#include "color/color-conversion.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace VL;

static Ref<LXColorSpace> named(const char* name) { return LXColorSpaceCreateWithName(name); }

TEST(GammaAndMatrix, KnowsSimpleSpaces) {
  const std::array<double, 3> d65{0.950456, 1, 1.089058}, none{};
  // Three values per primary, so every third one adds up to the white point: 0.412453 + 0.357580 +
  // 0.180423 = 0.950456.
  const std::array<double, 9> primaries{0.412453, 0.212671, 0.019334, 0.357580, 0.715160,
                                        0.119193, 0.180423, 0.072169, 0.950227};
  const struct {
    Ref<LXColorSpace> space;
    // Compared exactly. -1 is no exponent; even the gray 2.2 space reports it. Unequal channel
    // gammas, as in 1.8, 1.8, 2.2, are refused.
    double gamma;  // 0 if the space is refused
    bool gray = false;
  } cases[] = {
      {named(kLXColorSpaceSRGB), -1},
      {named(kLXColorSpaceExtendedLinearSRGB), 1},
      {named(kLXColorSpaceGenericGrayGamma2_2), -1, true},
      {LXColorSpaceCreateDeviceGray(), -1, true},
      {LXColorSpaceCreateDeviceRGB(), -1},
      {LXColorSpaceCreateCalibratedGray({d65, none, 1.8}), 1.8, true},
      {LXColorSpaceCreateCalibratedRGB({d65, none, {1.8, 1.8, 1.8}, primaries}), 1.8},
      {LXColorSpaceCreateCalibratedRGB({d65, none, {1.8, 1.8, 2.2}, primaries}), 0},
      {named(kLXColorSpaceDisplayP3), 0},
      {LXColorSpaceCreateDeviceCMYK(), 0},
      {nullptr, 0},
  };
  for (auto& c : cases) {
    double gamma;
    CMatrix m;
    ASSERT_EQ(get_colorspace_gamma_and_matrix(c.space.get(), gamma, m), c.gamma != 0);
    // After a refusal, gamma and m may be unset, so they must not be read.
    if (c.gamma == 0) continue;
    EXPECT_EQ(gamma, c.gamma);
    ASSERT_EQ(m.columnCount(), c.gray ? 1u : 3u);
    if (c.gray)
      EXPECT_NEAR(m(1, 0), 0.7169, 1e-4);
    else
      EXPECT_TRUE(m.isNearIdentity(2e-3));
  }
}

TEST(ConverterArray, IsEmptyIfThereIsNoConversion) {
  const auto linear = named(kLXColorSpaceExtendedLinearSRGB), cmyk = LXColorSpaceCreateDeviceCMYK();
  EXPECT_EQ(createConverterArray(named(kLXColorSpaceDisplayP3).get(), linear.get(), 0, 0).size(), 2u);
  EXPECT_TRUE(createConverterArray(cmyk.get(), linear.get(), 0, 0).empty());
  EXPECT_TRUE(createConverterArray(nullptr, linear.get(), 0, 0).empty());
}

TEST(MatchColor, ConvertsBothWays) {
  const struct {
    const char *from, *to;
    // A gray source uses only in[0], so the sevens must have no effect. Extended spaces keep
    // values outside 0 to 1: -0.001 * 12.92 = -0.01292.
    float in[3], out[3];
  } cases[] = {
      {kLXColorSpaceSRGB, kLXColorSpaceLinearSRGB, {0.5f, 0, 1}, {0.21404114f, 0, 1}},
      {kLXColorSpaceLinearSRGB, kLXColorSpaceExtendedSRGB, {0.21404114f, -0.001f, 4}, {0.5f, -0.01292f, 1.8248f}},
      {kLXColorSpaceDisplayP3, kLXColorSpaceExtendedLinearSRGB, {1, 0, 0}, {1.2249f, -0.0420f, -0.0196f}},
      {kLXColorSpaceExtendedSRGB,
       kLXColorSpaceExtendedLinearSRGB,
       {1.09307f, -0.22674f, -0.15013f},
       {1.2249f, -0.0420f, -0.0196f}},
      {kLXColorSpaceLinearGray, kLXColorSpaceSRGB, {0.21404114f, 7, 7}, {0.5f, 0.5f, 0.5f}},
      {kLXColorSpaceSRGB, kLXColorSpaceSRGB, {0.3f, 2, -1}, {0.3f, 2, -1}},
  };
  for (auto& c : cases) {
    float rgb[3] = {c.in[0], c.in[1], c.in[2]};
    match_color(rgb, named(c.from).get(), named(c.to).get());
    for (int i = 0; i < 3; i++) EXPECT_NEAR(rgb[i], c.out[i], 1e-4) << c.from << " to " << c.to;
  }
  // Without a conversion the colour stays as it was.
  float rgb[3] = {0.1f, 0.2f, 0.3f};
  match_color(rgb, LXColorSpaceCreateDeviceCMYK().get(), named(kLXColorSpaceSRGB).get());
  EXPECT_EQ(rgb[1], 0.2f);
}
