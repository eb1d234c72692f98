/*
 * Gives LXChooseEXRChannels lists of channel names, and checks which names it takes for red,
 * green, blue and alpha, and whether the picture counts as gray or has alpha.
 */
#include <gtest/gtest.h>

#include "Codexa/EXR/EXRChannels.h"

TEST(EXRChannels, OfTheMainImageArePreferred) {
  const struct {
    std::vector<std::string_view> names;
    codexa::EXRChannels channels;
    // Cases that leave these out expect a coloured picture without alpha.
    bool gray = false, alpha = false;
  } cases[] = {
      {{"A", "B", "G", "R", "Z", "beauty.R"}, {"R", "G", "B", "A"}, false, true},
      {{"G", "spec.R"}, {"", "G"}},
      {{"BY", "RY", "Y"}, {"Y"}, true},
      {{"Z", "diffuse.B", "diffuse.G", "diffuse.R"}, {"diffuse.R", "diffuse.G", "diffuse.B"}},
      {{"AO.R", "View.Combined.A", "View.Combined.R", "z.R"},
       {"View.Combined.R", "", "", "View.Combined.A"},
       false,
       true},
      {{"blue", "green", "red"}, {"red", "green", "blue"}},
      {{"Y.x", "mask.A", "mask.Y"}, {"mask.Y", "mask.A"}, true, true},
      {{"N.X", "depth.Z"}, {"depth.Z"}, true},
      {{"V", "U"}, {"U"}, true},
  };
  for (const auto& c : cases) {
    // The trace needs a first name, so the empty list is tested after the loop.
    SCOPED_TRACE(c.names[0]);
    const auto picture = LXChooseEXRChannels(c.names);
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->channels, c.channels);
    EXPECT_EQ(picture->gray, c.gray);
    EXPECT_EQ(picture->alpha, c.alpha);
    EXPECT_EQ(picture->placeOf("other"), -1);
  }
  EXPECT_FALSE(LXChooseEXRChannels({}));
}
