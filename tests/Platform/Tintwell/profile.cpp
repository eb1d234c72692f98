/*
 * Makes colour profiles from descriptions and checks that equal descriptions give equal profiles,
 * that the name is kept, and that colours convert by the described curve.
 */
#include "Tintwell/Profile.h"

#include <gtest/gtest.h>

#include <cmath>

#include "Lattix/Color.h"

TEST(Tintwell, MakesProfilesThatMatchTheirDescription) {
  const LXPrimaries wide{{0.708, 0.292}, {0.17, 0.797}, {0.131, 0.046}, {0.3127, 0.329}};
  const TintwellDescription power{wide, 1.961, false, "Video (9,14,9)"}, srgb{wide, 1, true, "Wide"};
  const auto linear = LXColorTransformCreate(LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearITUR_2020));
  const double in[] = {0.5, 0.25, 1};
  double out[3];
  // The primaries are those of the linear space, so only the curve acts: 0.5 becomes 0.5^1.961,
  // about 0.2569, or 0.21404 by the sRGB curve.
  for (const auto& [description, expected] : {std::pair(power, std::pow(0.5, 1.961)), std::pair(srgb, 0.21404)}) {
    const auto profile = TintwellMakeProfile(description);
    EXPECT_TRUE(bwEqual(profile.get(), TintwellMakeProfile(description).get()));
    const auto space = LXColorSpaceCreateWithICCData(profile);
    EXPECT_EQ(LXColorSpaceCopyICCProfileDescription(space), description.name);
    ASSERT_TRUE(LXColorTransformConvertColorComponents(linear, space, in, out));
    EXPECT_NEAR(out[0], expected, 1e-4);
    EXPECT_NEAR(out[2], 1, 1e-4);
  }
  // A gamma that isn't a number and primaries that fall into one point give no profile.
  EXPECT_FALSE(TintwellMakeProfile({wide, NAN}));
  EXPECT_FALSE(TintwellMakeProfile({{wide.red, wide.red, wide.red, wide.white}, 1}));
}
