/*
 * Checks the rectangles that AutoCropper proposes from an image's size and the faces in it; no
 * picture is loaded. The first tests try its geometry helpers on their own, the later ones whole
 * strategies that build on such geometry. Many expected values follow from the rule of thirds: the
 * centre of a face lands a third or two thirds along the sides of the crop. The last test writes
 * preferences into a temporary folder and repeats some crops to see them change.
 */
#include <gtest/gtest.h>

#include "Velorin/AutoCropper.h"
#include "core/host.h"
#include "support/folder.h"

namespace {

// Variadic because the commas of a braced rectangle would split it into several macro arguments.
// __LINE__ expands at the caller, so a failure names the check and not the helper.
#define EXPECT_RECT(got, ...) expectRect(got, __VA_ARGS__, __LINE__)
void expectRect(const LXRect& got, const LXRect& expected, int line) {
  for (const auto side : {&LXRect::x, &LXRect::y, &LXRect::width, &LXRect::height})
    EXPECT_NEAR(got.*side, expected.*side, 0.01) << "in line " << line;
}
LXRect faceAt(double x, double y, double side = 20) { return {x - side / 2, y - side / 2, side, side}; }

TEST(AutoCropper, PlacesAPointAndGrowsAroundIt) {
  EXPECT_RECT(AutoCropper::rectWithSize({900, 600}, {300, 200}, 4), {0, 0, 900, 600});
  // Position 5 puts the point two thirds across and a third along y. With 100 to its left, the
  // width is 100 / (2/3) = 150. The ratio of 3:2 makes the height 100, and y starts at 300 - 100 /
  // 3.
  EXPECT_RECT(AutoCropper::rectWithSize({900, 600}, {100, 300}, 5), {0, 266.67, 150, 100});
  EXPECT_RECT(AutoCropper::rectWithSize({900, 600}, {100, 300}, 99), {0, 0, 900, 600});
  EXPECT_RECT(AutoCropper::scaleRectToFitSize({100, 100, 200, 100}, {1000, 1000}, {200, 150}), {0, 50, 400, 200});
  EXPECT_RECT(AutoCropper::scaleRectToFitSize({0, 0, 200, 100}, {1000, 1000}, {0, 0}), {0, 0, 1000, 500});
  EXPECT_RECT(AutoCropper::scaleRectToFitSize({5, 5, 0, 0}, {10, 10}, {5, 5}), {5, 5, 0, 0});
  EXPECT_RECT(AutoCropper::scaleRectToFitSize({1, 1, 2, 2}, {10, 10}, {5, 2}), {1, 1, 2, 2});
  EXPECT_EQ(AutoCropper::getRatioOfSize({4000, 3000}), 1);
  EXPECT_EQ(AutoCropper::getRatioOfSize({3000, 4000}), 7);
}

TEST(AutoCropper, ClustersGrowIntoEarlierRectangles) {
  const LXRect corner{8, 0, 2, 2}, apart{50, 50, 5, 5}, touching{55, 50, 5, 5};
  // {2, 7, 7, 2} widens {0, 0, 3, 9} to 9, and just then it overlaps corner, which begins at x =
  // 8. One pass over the input would miss that. Sharing the edge x = 55 is no overlap.
  EXPECT_EQ(AutoCropper::clusterRects({corner, apart, {0, 0, 3, 9}, touching, {2, 7, 7, 2}}),
            (std::vector<LXRect>{{0, 0, 10, 9}, apart, touching}));
  EXPECT_TRUE(AutoCropper::clusterRects({}).empty());
}

TEST(AutoCropper, ChoosesThePositionThatKeepsMost) {
  const struct {
    LXPoint face;
    unsigned position;
  } cases[] = {{{310, 210}, 4}, {{610, 190}, 5},  {{280, 380}, 6},  {{590, 410}, 7}, {{440, 310}, 8},
               {{450, 190}, 9}, {{460, 400}, 10}, {{290, 300}, 11}, {{300, 60}, 2},  {{100, 100}, 15}};
  for (const auto& [face, position] : cases)
    EXPECT_EQ(AutoCropper().determineBestPositionWithinSize({900, 600}, faceAt(face.x, face.y)), position)
        << face.x << " " << face.y;
  const AutoCropper second{.originalImageSize = {1100, 700}};
  EXPECT_EQ(second.determineBestPositionWithinSize({900, 600}, faceAt(300, 200)), AutoCropper::kNoCrop);
}

TEST(AutoCropper, OtherStrategies) {
  EXPECT_RECT(AutoCropper().computeClippingWithinSizeAndImportantRect({100, 100}, faceAt(50, 50)), {0, 0, 75, 75});
  const AutoCropper keepsTop{.shouldFavorTop = true}, keepsBottom{.shouldFavorBottom = true};
  EXPECT_RECT(keepsTop.computeClippingWithinSizeAndImportantRect({100, 100}, faceAt(80, 50)), {40, 0, 60, 100});
  // Top is the greater y, so the crop gives up 10 at y = 0 and still reaches 100. The face lies a
  // third along both sides: 20 / 60 and 30 / 90.
  EXPECT_RECT(keepsTop.computeClippingWithinSizeAndImportantRect({100, 100}, faceAt(20, 40)), {0, 10, 60, 90});
  EXPECT_RECT(keepsBottom.computeClippingWithinSizeAndImportantRect({100, 100}, faceAt(40, 40)), {10, 0, 90, 100});

  // The larger face decides: (1500 - 300) / 3600 is a third, 1800 / 2700 two thirds. The small one
  // falls outside the crop.
  EXPECT_RECT(
      AutoCropper::computeClippingWithinSizeAndImportantRects({4000, 3000}, {faceAt(9, 9), faceAt(1500, 1800, 99)}),
      {300, 0, 3600, 2700});
  EXPECT_RECT(AutoCropper::computeClippingWithinSizeAndImportantRects({4000, 3000}, {faceAt(1000, 1000)}),
              {0, 0, 3000, 3000});

  EXPECT_RECT(AutoCropper::computeClippingWithinSizeForMultipleRects({900, 600}, {faceAt(9, 170), faceAt(500, 210)}),
              {0, 0, 855, 570});
  for (const double y : {100, 300, 420})
    EXPECT_RECT(AutoCropper::computeClippingWithinSizeForMultipleRects({900, 600}, {faceAt(9, y)}), {0, 0, 900, 600});
}

TEST(AutoCropper, FollowsTheUsersPreferences) {
  const TestFolder folder;
  const auto prefer = [&](const std::string& domain, const std::string& key, const std::string& value) {
    folder.write(domain + ".plist", "<plist><dict><key>" + key + "</key><string>" + value + "</string></dict></plist>");
  };
  // The variable holds for the whole process, so it is unset at the end, lest later tests read
  // this folder.
  setenv("XDG_CONFIG_HOME", folder.path.c_str(), 1);
  VL::HostOverride host;
  host->identifier = "org.example.album";
  const auto cropFor = [](const LXRect& face) {
    return AutoCropper::computeClippingWithinSizeAndImportantRects({4000, 3000}, {face});
  };
  prefer(host->identifier, "AspectRatioCutoff", "1");
  EXPECT_RECT(cropFor(faceAt(1000, 1000)), {0, 250, 3000, 2250});
  // The square crop of 3000 covers 75% of the image and the 4:3 one 56%, both under 0.8, so
  // nothing is cut.
  prefer(host->identifier, "MinimumCroppedArea", "0.8");
  EXPECT_RECT(cropFor(faceAt(1000, 1000)), {0, 0, 4000, 3000});
  prefer(host->identifier, "ProximityToCenter", "0.01");
  EXPECT_RECT(cropFor(faceAt(1900, 1400, 1200)), {0, 0, 4000, 3000});
  // This key sits in a fixed domain and not in the host's. Without it, the same face got position
  // 6 above.
  prefer("org.velorin.photos", "MinCropPercentage", "99");
  EXPECT_EQ(AutoCropper().determineBestPositionWithinSize({900, 600}, faceAt(280, 380)), AutoCropper::kNoCrop);
  unsetenv("XDG_CONFIG_HOME");
}

}  // namespace
