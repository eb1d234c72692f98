// The parts of perspective estimation that need no image: the line detector, the minimiser, and the steps from lines to
// angles.
#include "enhance/perspective/guides.h"
#include "enhance/perspective/line-cost.h"
#include "enhance/perspective/line-fit.h"
#include "enhance/perspective/simplex.h"

namespace VL::Perspective {
namespace {

using enum FailureReason;

void expectLine(const Line& line, const Line& expected, float tolerance) {
  EXPECT_LE(length(line.a - expected.a), tolerance) << line.a.x << " " << line.a.y;
  EXPECT_LE(length(line.b - expected.b), tolerance) << line.b.x << " " << line.b.y;
}

TEST(LineDetector, FollowsRidgesOnePixelPastTheirEndsAndDropsShortOnes) {
  Grid<vec2> gradient{400, 300};
  // This run of 200 pixels gives a chain of 202, from x = 49 to 250. The vertical run of 180 ends
  // in the last row, so it gains just one pixel, at y = 119.
  for (int x = 50; x < 250; x++) gradient(x, 100) = {0, 1};
  for (int y = 120; y < 300; y++) gradient(300, y) = {-1, 0};
  for (int x = 30; x < 48; x++) gradient(x, 200) = {0, 1};  // a chain of 20, which is a twentieth of the width
  for (int x = 30; x < 49; x++) gradient(x, 220) = {0, 1};  // one of 21, whose line is no longer than 20
  gradient(97, 250) = {NAN, NAN};

  const RidgeMap map = createGradMap(gradient);
  std::vector<size_t> counts;
  for (const EDChain& chain : edgeDrawing(map, sparseAnchors(map, {}), {})) counts.push_back(chain.size());
  EXPECT_EQ(counts, (std::vector<size_t>{181, 21, 202}));
  const Lines lines = detectLines(gradient);
  ASSERT_EQ(lines.size(), 2u);
  expectLine(lines[0], {{300, 119}, {300, 299}}, 1e-3f);
  expectLine(lines[1], {{49, 100}, {250, 100}}, 1e-3f);
  for (const int side : {0, 1, 2, 3}) EXPECT_TRUE(detectLines({side, side}).empty());
}

// If a building leans a little, short lines such as those of its windows lean by less than a pixel.
TEST(LineDetector, MeasuresShortLinesToAFractionOfAPixel) {
  for (const float lean : {-0.011f, 0.004f, 0.009f}) {
    Grid<vec2> gradient{400, 300};
    for (int y = 100; y < 170; y++)
      for (int x = 190; x < 210; x++) {
        // The distance from a ridge that crosses row 135 at x = 200.3. Over 70 rows a lean of
        // 0.004 shifts it by 0.28 pixels, which whole pixel positions can't show; the profile of
        // the gradient has to.
        const float away = float(x) - 200.3f - lean * float(y - 135);
        gradient(x, y) = {std::exp(-away * away / 4), 0};
      }
    const Lines lines = detectLines(gradient);
    ASSERT_EQ(lines.size(), 1u);
    const vec2 d = direction(lines[0]);
    EXPECT_NEAR(d.x / d.y, lean, 0.001f);
  }
}

std::vector<vec2> ridgeOf(int count, const std::function<vec2(float)>& at) {
  std::vector<vec2> ridge;
  for (int i = 0; i < count; i++) ridge.push_back(at(i));
  return ridge;
}

TEST(LineDetector, CutsRidgesIntoStraightPieces) {
  const auto countsOf = [](const std::vector<vec2>& ridge) {
    std::vector<size_t> counts;
    for (const Segment& segment : extractLines(ridge, {})) counts.push_back(segment.places.size());
    return counts;
  };
  const auto straight = [](float i) { return vec2{i, 5}; };
  // A ridge of 10 points gives no line, while the one of 11 below does.
  EXPECT_EQ(countsOf(ridgeOf(10, straight)), std::vector<size_t>{});
  EXPECT_EQ(countsOf(ridgeOf(25, straight)), std::vector<size_t>{25});
  // Jumps of 4 let no piece grow beyond its first 10 points, and the 5 left over make none.
  EXPECT_EQ(countsOf(ridgeOf(25, [](float i) { return vec2{i, 4 * std::fmod(i, 2.f)}; })),
            (std::vector<size_t>{10, 10}));
  // Pixels beyond the corner are given back to the next piece, except for one that is equally near to both.
  EXPECT_EQ(countsOf(ridgeOf(200, [](float i) { return i < 100 ? vec2{i, 0} : vec2{99, i - 99}; })),
            (std::vector<size_t>{101, 99}));

  // Squares of these coordinates reach 3.6e9, where neighbouring floats are 256 apart. A fit that
  // summed them in single precision, without moving the origin first, would lose the direction of
  // 11 points.
  const auto far = ridgeOf(11, [](float i) { return vec2{60000 + i, 50000 + i}; });
  expectLine(extractLines(far, {}).at(0).line, {{60000, 50000}, {60010, 50010}}, 0.01f);
}

TEST(LineDetector, MergesPiecesThatContinueEachOther) {
  const auto ridge = ridgeOf(200, [](float i) { return vec2{i, 5}; });
  // The spans point into ridge, which has to outlive them.
  const auto merged = [&](Line second) {
    return mergeLines({{std::span(ridge).first(100), {{0, 5}, {99, 5}}}, {std::span(ridge).last(100), second}}, {});
  };
  ASSERT_EQ(merged({{101, 5}, {199, 6}}).size(), 1u);
  // A gap of 2 and a bend of atan(1 / 98), about 0.6 degrees, are accepted. The merged line ends
  // at y = 5, where the points are, although the second piece ended at 6.
  expectLine(merged({{101, 5}, {199, 6}})[0], {{0, 5}, {199, 5}}, 1e-3f);
  EXPECT_EQ(merged({{102, 5}, {199, 5}}).size(), 2u) << "a gap of 3";
  EXPECT_EQ(merged({{100, 5}, {199, 8.5f}}).size(), 2u) << "a bend of 2 degrees";
}

TEST(Simplex, FindsTheMinimumOfACurvedValleyBesideNaN) {
  const vec2 start[] = {{-2, 3}, {-1.2f, 1}, {0, -1}, {-4, 0}};
  // The minimum is 0 at (1, 1), where both squares vanish. The last starting point lies where the
  // cost is NaN, and the search has to get away from it.
  const auto valley = [](vec2 p) {
    return p.x < -3 ? NAN : 100 * (p.y - p.x * p.x) * (p.y - p.x * p.x) + (1 - p.x) * (1 - p.x);
  };
  EXPECT_LT(length(NMSimplex<vec2>({.tolerance = 1e-8f}, valley, start).vertices()[0].point - 1.f), 0.01);
}

TEST(Simplex, TakesItsStepsAndEnds) {
  const vec2 start[] = {{0, 0}, {2, 0}, {1, 2}};  // the last is the worst; (1, -2) is its reflection
  // The vertices start at costs 0, 1 and 2. A reflection that costs 0 is no better than the best,
  // so it is taken without a try at expansion; one at -1 leads to that try. At 1 it doesn't beat
  // the second worst, so a contraction follows, which must cost less than 2, or the simplex
  // shrinks towards (0, 0).
  const struct {
    const char* step;
    float reflected, expanded, contracted;
    vec2 last;
  } cases[] = {{"reflects", 0, -9, 9, {1, -2}},
               {"expands", -1, -2, 9, {1, -4}},
               {"gains nothing by expanding", -1, -1, 9, {1, -2}},
               {"contracts", 1, -9, 1.5f, {1, 1}},
               {"shrinks", 1, -9, 2, {0.5f, 1}}};
  for (const auto& c : cases) {
    // The points that a step can try are told apart by y: -2 is the reflection, -4 the expansion,
    // 1 the contraction or the shrunken vertex.
    const auto cost = [&](vec2 p) {
      return p.y == -2 ? c.reflected : p.y == -4 ? c.expanded : p.y == 1 ? c.contracted : p.y == 2 ? 2 : p.x / 2;
    };
    // The new point stays last even if it is no longer the worst: the reflection at cost 0 stands
    // behind (2, 0) at 1.
    EXPECT_EQ(NMSimplex<vec2>({.maxIterations = 2}, cost, start).vertices().back().point, c.last) << c.step;
  }
  // The costs differ by 2e-4 at most, which is too little to search on: the first point stays in
  // front although (1, 2) costs slightly less.
  EXPECT_EQ(NMSimplex<vec2>({}, [](vec2 p) { return p.y * -1e-4f; }, start).vertices()[0].point, start[0]);
  // A cost of NaN counts as infinity, so that vertices can still be ordered.
  EXPECT_EQ(NMSimplex<vec2>({}, [](vec2) { return NAN; }, start).vertices()[0].value, INFINITY);
}

constexpr vec2 kSize{1000, 750};

TEST(VanishingPoints, TheLargestHypothesesAreKeptAndNoneInsideTheImage) {
  Lines lines;
  for (const float x : {500, 510, 100, 540, 900}) lines.push_back({{x, 100}, {x, 600}});
  const auto pairsOf = [&](size_t most) {
    std::string pairs;
    for (const Hypothesis& h : hypothesesOf(lines, kSize, most)) pairs += std::to_string(10 * h.i + h.j) + " ";
    return pairs;
  };
  EXPECT_EQ(pairsOf(10), "10 20 21 30 31 32 40 41 42 43 ");
  // The lines are equally long, so the distance between the two of a pair decides: 800 for 42, 440
  // for 32 and 410 for 21.
  EXPECT_EQ(pairsOf(3), "42 32 21 ");
  lines = {{{0, 0}, {100, 100}}, {{1000, 0}, {900, 100}}};
  EXPECT_EQ(pairsOf(10), "");
}

TEST(VanishingPoints, TheLargestClusterWins) {
  const vec2 point{500, 5000};
  // The two long parallels add up to a length of 1400, the three short lines below to about 750,
  // so it is the number of lines that wins. The line without length has to end among the outliers.
  Lines lines{{{0, 0}, {0, 700}}, {{1000, 0}, {1000, 700}}, {{300, 300}, {300, 300}}};
  for (const vec2 foot : {vec2{100, 0}, {400, 50}, {800, 20}}) lines.push_back({foot, foot + (point - foot) / 20});
  const Cluster cluster = largestCluster(lines, hypothesesOf(lines, kSize, 20));
  ASSERT_EQ(cluster.inliers.size(), 3u);
  EXPECT_EQ(cluster.inliers[0].a, lines[3].a);
  EXPECT_EQ(cluster.outliers.size(), 3u);

  // One runs up and the other down, which must not keep them out of a common cluster.
  const Lines opposed{{{0, 0}, {0, 700}}, {{1000, 700}, {1000, 0}}};
  EXPECT_TRUE(largestCluster(opposed, hypothesesOf(opposed, kSize, 20)).outliers.empty());
}

// A grid as a tilted camera sees it. Rotating the camera by these angles, in degrees, straightens the grid.
struct Scene {
  LXMatrix3 toCamera;
  Families<Lines> lines;

  Scene(double pitch, double yaw, double roll) {
    const LXMatrix3 camera = computeCameraIntrinsics({0, 0, kSize.x, kSize.y}, 28);
    const LXMatrix3 back = getRotation(float(pitch * kDegree), float(yaw * kDegree), float(roll * kDegree));
    LXMatrix3 turn;
    LXMatrix3Invert(camera, toCamera);
    LXMatrix3Invert(back, turn);
    // back straightens the grid, so its inverse tilts it, and camera turns the outcome into
    // pixels.
    const LXMatrix3 seen = LXMatrix3Multiply(camera, turn);
    // Puts the middle of the grid where the tilted camera looks: turn undoes back, so this point
    // is seen in the middle of the image, and the grid around it stays in view.
    const vec2 centre = project(back, vec2{});
    for (const float at : {-0.3f, -0.1f, 0.1f, 0.3f}) {
      lines.v.push_back(project(seen, Line{centre + vec2{at, -0.3f}, centre + vec2{at, 0.3f}}));
      lines.h.push_back(project(seen, Line{centre + vec2{-0.3f, at}, centre + vec2{0.3f, at}}));
    }
  }
  Estimate byGuides(const VLPerspectiveAutoCalcConfig& config) const {
    return computeTransform(computeGuides(lines, kSize, config), toCamera, config);
  }
  LineCost::Outcome byCost(const VLPerspectiveAutoCalcConfig& config) const {
    return LineCost({{.inliers = lines.v}, {.inliers = lines.h}}, toCamera).runOptimization(config);
  }
};

void expectAngles(const Estimate& e, double pitch, double yaw, double roll, double tolerance) {
  // An expected 0 must be met exactly, since a cancelled angle is 0 and not merely small.
  EXPECT_NEAR(e.pitch / kDegree, pitch, pitch ? tolerance : 0);
  EXPECT_NEAR(e.yaw / kDegree, yaw, yaw ? tolerance : 0);
  EXPECT_NEAR(e.roll / kDegree, roll, roll ? tolerance : 0);
}

TEST(Guides, EachLimitCancelsItsAnglesAndTellsWhy) {
  // The limits are in radians, where the scene has a pitch of 0.14, a yaw of 0.105 and a roll of
  // 0.052. Roll survives if one of the other two does. If roll is beyond its own limit, all three
  // are dropped, but yaw keeps BeyondLimit as its reason if it broke its own limit too.
  const struct {
    VLPerspectiveAutoCalcConfig config;
    double pitch, yaw, roll;
    FailureReason ofPitch, ofYaw;
  } cases[] = {{{}, 8, -6, 3, None, None},
               {{.pitchLimit = 0.1}, 0, -6, 3, BeyondLimit, None},
               {{.yawLimit = 0.1}, 8, 0, 3, None, BeyondLimit},
               {{.pitchLimit = 0.1, .yawLimit = 0.1}, 0, 0, 0, BeyondLimit, BeyondLimit},
               {{.rollLimit = 0.02}, 0, 0, 0, RollBeyondLimit, RollBeyondLimit},
               {{.yawLimit = 0.1, .rollLimit = 0.02}, 0, 0, 0, RollBeyondLimit, BeyondLimit},
               {{.minimumPitchCorrectionAreaCoverage = 0.95}, 0, -6, 3, TooLittleArea, None},
               {{.minimumYawCorrectionAreaCoverage = 0.95}, 8, 0, 3, None, TooLittleArea}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const Estimate e = Scene(8, -6, 3).byGuides(c.config);
    expectAngles(e, c.pitch, c.yaw, c.roll, 1);
    EXPECT_EQ(e.pitchFailureReason, c.ofPitch);
    EXPECT_EQ(e.yawFailureReason, c.ofYaw);
  }
}

TEST(Guides, AreTheOutermostLinesWeightedByLength) {
  // Neither place nor length decides alone. The line at x = 50 is the outermost but just 60 long.
  // The one at 600 is the longest, yet it loses to the one at 700, which is 400 long and further
  // out.
  const Lines upright{{{50, 0}, {50, 60}}, {{200, 0}, {200, 600}}, {{700, 100}, {700, 500}}, {{600, 0}, {600, 700}}};
  const Families<Guides> guides = computeGuides({upright, {upright[0]}}, kSize, {});
  EXPECT_EQ(guides.v.first.a.x, 200);
  EXPECT_EQ(guides.v.second.a.x, 700);
  EXPECT_EQ(guides.h.failure, TooFewLines);
  EXPECT_FLOAT_EQ(float(computeTransform(guides, LXMatrix3Identity, {}).confidence), 0.5f);
}

TEST(LineCost, SearchesWithTheFamiliesThatAreLongEnough) {
  Scene scene(12, -8, 3);
  expectAngles(scene.byCost({}).estimate, 12, -8, 3, 0.3);
  EXPECT_EQ(scene.byCost({}).estimate.confidence, 1);

  scene = Scene(12, 0, 3);
  // Half the width of the image is too short for a family. The line is level while the scene is
  // rolled by 3 degrees, so a search that used it would be pulled away from the expected roll.
  scene.lines.h = {{{0, 0}, {500, 0}}};
  expectAngles(scene.byCost({}).estimate, 12, 0, 3, 0.3);
  const auto beyond = scene.byCost({.pitchLimit = 0.1});
  expectAngles(beyond.estimate, 0, 0, 0, 0);
  EXPECT_EQ(beyond.estimate.yawFailureReason, BeyondLimit) << "a search that didn't run is no fallback";
  EXPECT_NEAR(beyond.unlimited.x / kDegree, 12, 0.3);
  EXPECT_LT(beyond.estimate.confidence, 0.2);

  scene.lines.v.clear();
  EXPECT_EQ(scene.byCost({}).estimate.pitchFailureReason, TooFewLines);
  EXPECT_EQ(scene.byCost({}).estimate.confidence, 0);
}

TEST(LineCost, FallsBackOnTheSecondSolution) {
  Scene scene(12, -8, 3);
  // With a stray line in each family, one rotation still suits both families best. That for the vertical lines comes
  // second.
  scene.lines.v.push_back({{450, 200}, {425, 500}});
  scene.lines.h.push_back({{300, 300}, {700, 340}});
  // The limit is 2.9 degrees, so the first solution fails by its yaw of -8. The second has a yaw
  // of 0 and passes, while unlimited still tells the yaw of the first.
  const auto second = scene.byCost({.yawLimit = 0.05});
  EXPECT_EQ(second.estimate.yawFailureReason, None);
  expectAngles(second.estimate, 12, 0, 3, 1);
  EXPECT_NEAR(second.unlimited.y / kDegree, -8, 0.3);
  EXPECT_EQ(scene.byCost({.pitchLimit = 0.05}).estimate.pitchFailureReason, BeyondLimit)
      << "there is no fallback on the third solution";
}

}  // namespace
}  // namespace VL::Perspective
