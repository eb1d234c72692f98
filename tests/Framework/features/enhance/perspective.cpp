// From a drawn house front, seen by a turned camera, to the filter that makes it upright again.
#include <numbers>

#include "Velorin/Velorin.h"
#include "core/seeded-random.h"
#include "core/settings.h"
#include "showcase/showcase.h"
#include "support/folder.h"
#include "support/pictures.h"

namespace VL {
namespace {

constexpr double kDegree = std::numbers::pi / 180;

struct Angles {
  double pitch, yaw, roll;  // in degrees
};

// Rows of dark windows in a light wall. With ledges, the windows are small, and there are long exact lines and short
// rough ones.
class Facade {
 public:
  // The diagonal of a 4:3 image is 1.25 times its width. Measured against the diagonal of a 36 by
  // 24 frame, a focal length of 28 becomes 28 / 43.27 * 1250 = 809 pixels at a width of 1000.
  Facade(Angles turn, int width = 1000, double focalLength = 28, bool ledges = false)
      : turn_(turn),
        width_(width),
        height_(width * 3 / 4),
        focal_(focalLength / std::hypot(36, 24) * width * 1.25),
        ledges_(ledges) {}

  Ref<VLImage> image() const {
    uint8_t* pixel;
    const auto data = BWData::withLength(size_t(width_ * height_), &pixel);
    uint32_t noise = 1;
    // The bitmap begins with its top row, while y points up.
    for (int y = height_ - 1; y >= 0; y--)
      for (int x = 0; x < width_; x++) {
        const LXPoint p = onWall({x + 0.5, y + 0.5});
        // Each picture starts from the same number, so the noise repeats exactly. The
        // multiplication wraps, and the top four bits give 0 to 15; the low bits of such a
        // sequence would repeat after a few steps. Pixels range from 60 to 215 and so fit into a
        // byte.
        noise = noise * 1664525 + 1013904223;
        const double dark = ledges_ ? belowLedge(p.x, p.y) : window(p.x, 0.2) * window(p.y, 0.24);
        *pixel++ = uint8_t(200 - 140 * dark + int(noise >> 28));
      }
    return VLImage::imageWithBitmapData(data, size_t(width_), {double(width_), double(height_)}, ::kVLFormatL8,
                                        LXColorSpaceCreateDeviceGray());
  }

  // The ray through a pixel is turned about x, then y, then z. The wall is one focal length away.
  LXPoint onWall(LXPoint pixel) const {
    // The order of the turns matters, since rotations don't commute. With a yaw of 20° alone, the
    // middle ray (0, 0, 1) becomes (-sin 20°, 0, cos 20°) and meets the wall at x = -0.36. The
    // division needs z above 0, that is, a ray that runs towards the wall.
    double x = (pixel.x - width_ / 2.0) / focal_, y = (pixel.y - height_ / 2.0) / focal_, z = 1;
    turn(y, z, pitch_), turn(z, x, yaw_), turn(x, y, roll_);
    return {x / z, y / z};
  }

 private:
  static LXPoint unit(double degrees) { return {std::cos(degrees * kDegree), std::sin(degrees * kDegree)}; }
  // by holds a cosine in x and a sine in y. Both results are computed before either is stored,
  // because each needs the old a and b.
  static void turn(double& a, double& b, LXPoint by) {
    std::tie(a, b) = std::pair(by.x * a + by.y * b, by.x * b - by.y * a);
  }
  // Returns the coverage by windows at a position on one axis. Their edges are a pixel wide.
  double window(double at, double period) const {
    // A window reaches 0.32 of the period to each side of its middle. The distance to its edge,
    // times focal_, is in pixels of an unturned wall. Adding 0.5 and clamping makes the ramp, with
    // 0.5 right on the edge.
    return std::clamp((0.32 * period - std::fabs(at - period * std::round(at / period))) * focal_ + 0.5, 0.0, 1.0);
  }

  // Balusters bulge between a ledge and the windows.
  double belowLedge(double x, double y) const {
    // The height within a storey of 0.4, which floor keeps from being negative. Going up, there is
    // a light ledge to 0.02, a dark line to 0.035, balusters with dark gaps to 0.075, and windows
    // from 0.15 to 0.3.
    const double up = y + 5.07 - 0.4 * std::floor((y + 5.07) / 0.4);
    if (up < 0.075) {
      // Half the width of a baluster: 0.004 at both ends and 0.007 halfway up.
      const double bulge = 0.004 + 0.003 * std::sin((up - 0.035) / 0.04 * std::numbers::pi);
      return up < 0.02 ? 0 : up < 0.035 ? 1 : 0.8 * (std::fabs(std::remainder(x, 0.02)) > bulge);
    }
    return up > 0.15 && up < 0.3 && std::fabs(std::remainder(x, 0.16)) < 0.035;
  }

  Angles turn_;
  // Members are initialised in the order of their declaration, so turn_ must stay ahead of these.
  LXPoint pitch_ = unit(turn_.pitch), yaw_ = unit(turn_.yaw), roll_ = unit(turn_.roll);
  int width_, height_;
  double focal_;
  bool ledges_;
};

const Ref<VLImage>& usualFacade() {
  // Drawn on first use and then shared. The Ref is never deleted, so no destructor runs on it at
  // exit.
  static const auto& image = *new Ref(Facade({10, -6, 2}).image());
  return image;
}

double numberOf(const Ref<BWObject>& owner, const char* key) { return owner->valueForKey(key)->doubleValue(); }

void expectAngles(const Ref<BWObject>& filter, Angles expected, double tolerance) {
  ASSERT_TRUE(filter);
  EXPECT_NEAR(numberOf(filter, "inputPitch") / kDegree, expected.pitch, tolerance);
  EXPECT_NEAR(numberOf(filter, "inputYaw") / kDegree, expected.yaw, tolerance);
  EXPECT_NEAR(numberOf(filter, "inputRoll") / kDegree, expected.roll, tolerance);
}

void expectFailure(const Ref<BWDictionary>& result, int reason) {
  // A failure still comes with a filter, whose angles are exactly 0. In the tests below, reason 1
  // comes from limits on pitch and yaw, 2 from a lack of lines, 3 from the least area and 4 from
  // the limit on roll.
  expectAngles((*result)["filter"], {}, 0);
  EXPECT_EQ(numberOf(result, "pitchFailureReason"), reason);
  EXPECT_EQ(numberOf(result, "yawFailureReason"), reason);
}

TEST(AutoPerspective, BothVersionsFindHowTheCameraWasTurned) {
  const struct {
    Angles turn;
    int width;
    LXPoint origin = {};
    double toleranceV1 = 2;
  } cases[] = {{{20, 0, 0}, 1000},
               // Version 1 measures yaw as if there were no pitch and roll, which costs 1.5°. Its lower guide lies
               // where level edges fade out of the search range.
               {{-12, 10, -6}, 1000, {}, 3.5},
               {{8, -15, 4}, 2000, {100, 50}},
               {{6, 5, 0}, 360, {-900, 70}}};
  for (const auto& [turn, width, origin, toleranceV1] : cases) {
    SCOPED_TRACE(turn.pitch);
    // Moving the picture must not change the angles, so they have to be measured from the middle
    // of its extent and not from (0, 0). No focal length is passed, so the default has to suit the
    // 28 that Facade draws with.
    const auto image = Facade(turn, width).image()->imageByApplyingTransform({1, 0, 0, 1, origin.x, origin.y});
    const auto result = image->autoPerspectiveResultWithOptions();
    expectAngles((*result)["filter"], turn, 0.7);
    EXPECT_GT(numberOf(result, "confidence"), 0.9);
    EXPECT_EQ(numberOf(result, "pitchFailureReason"), 0);
    expectAngles(image->autoPerspectiveFilterWithOptions({{kVLAutoPerspectiveVersion, kVLAutoPerspectiveVersion1}}),
                 turn, toleranceV1);
  }
}

TEST(AutoPerspective, LongLedgesDontHideThatUprightLinesLean) {
  // Pitch shows in how upright lines converge, and here those are just the short sides of windows
  // and balusters.
  for (const Angles turn : {Angles{20, -12, -5}, {-13, 8, 3}, {9, -1, 0}, {-18, 9, 0}}) {
    SCOPED_TRACE(turn.pitch);
    const auto result = Facade(turn, 1200, 28, true).image()->autoPerspectiveResultWithOptions();
    expectAngles((*result)["filter"], turn, 0.7);
    EXPECT_GT(numberOf(result, "confidence"), 0.9);
  }
}

// Planks that run into the distance below a level horizon.
const Ref<VLImage>& jetty() {
  // The planks run towards (-3000, 500), far to the left: the quotient is -0.02 both at (0, 440)
  // and at (1000, 420). Converging like this, they look like the level lines of a wall seen with
  // yaw.
  static const auto& image = *new Ref(picture(1000, 750, [](int x, int y) {
    const float plank = std::fabs(std::remainder((y - 500.f) / (x + 3000.f), 0.02f)) < 0.004f;
    return vec4{y > 480 ? 0.8f : 0.5f - 0.3f * plank, 0.5f, 0.4f, 1};
  }));
  return image;
}

TEST(AutoPerspective, LevelLinesAloneTellYawAndRoll) {
  // Shelves, seen from the side.
  const auto shelves = [](Angles turn) {
    const Facade wall(turn);
    return picture(1000, 750, [wall](int x, int y) {
      const LXPoint p = wall.onWall({x + 0.5, y + 0.5});
      const double edge = std::clamp((0.01 - std::fabs(std::remainder(p.y, 0.12))) * 1000 + 0.5, 0.0, 1.0);
      const float light = 0.8f - 0.6f * float(edge);
      return vec4{light, light, light, 1};
    });
  };
  // None of these turns has a pitch. On its own, it would turn the camera about the direction of
  // the shelves and leave them level in the picture.
  for (const Angles turn : {Angles{0, 8, 0}, {0, -15, 0}, {0, 0, 5}}) {
    const auto image = shelves(turn);
    EXPECT_EQ(numberOf(image->autoPerspectiveResultWithOptions(), "confidence"), 1);
    expectAngles(image->autoPerspectiveFilterWithOptions(), turn, 0.5);
  }
}

TEST(AutoPerspective, PortraitsAndLandscapesAreNotTurned) {
  // The blades are parallel and move a quarter of a pixel sideways per row, atan(0.25) = 14
  // degrees, which looks like roll.
  const auto grass = picture(1000, 750, [](int x, int y) {
    const bool blade = y < 600 && std::fabs(std::remainder(x - 0.25f * y, 110.f)) < 3;
    return blade ? vec4{0.3f, 0.25f, 0.1f, 1} : vec4{0.6f, 0.7f, 0.9f, 1};
  });
  // The trunks converge on (500, -1500), below the picture, like upright lines seen with pitch.
  const auto palms = picture(1000, 750, [](int x, int y) {
    const bool trunk = y < 600 && std::fabs(std::remainder((x - 500) / (y + 1500.f), 0.12f)) < 0.004f;
    return trunk ? vec4{0.3f, 0.25f, 0.1f, 1} : vec4{0.6f, 0.7f, 0.9f, 1};
  });
  const struct {
    const char *name, *angle;
    Ref<VLImage> image;
    bool suitsItsLines;
  } cases[] = {{"portrait", "inputPitch", showcase::photo(), false},
               {"jetty", "inputYaw", jetty(), true},
               {"grass in the wind", "inputRoll", grass, true},
               {"palms", "inputPitch", palms, true},
               {"house beside the road", "inputYaw", Facade({0, 20, 0}).image(), true}};
  for (const auto& [name, angle, image, suitsItsLines] : cases) {
    SCOPED_TRACE(name);
    // The result tells what the lines suggest, here more than a degree. The filter asked for
    // directly withholds it and has angles of 0. High confidence alone doesn't prevent that, as
    // the cases marked true show.
    const auto result = image->autoPerspectiveResultWithOptions();
    EXPECT_GT(std::fabs(numberOf((*result)["filter"], angle)), kDegree);
    EXPECT_EQ(numberOf(result, "confidence") >= 0.5, suitsItsLines);
    const auto filter = image->autoPerspectiveFilterWithOptions();
    expectAngles(filter, {}, 0);
    EXPECT_EQ(filter->valueForKey(kVLInputImageKey).get(), image.get());
  }
  // Version 1 does turn this portrait, so the restraint belongs to the default version.
  const auto byVersion1 = showcase::photo()->autoPerspectiveFilterWithOptions({{kVLAutoPerspectiveVersion, "v1"}});
  EXPECT_GT(std::fabs(numberOf(byVersion1, "inputYaw")), kDegree);
}

// Windows that overlap. Their lines are few and end at corners, which must not pass for a rotation of the camera.
TEST(AutoPerspective, LevelDrawingsStayLevelAtEachToneAndSize) {
  for (const uint32_t seed : {1, 2, 3}) {
    SeededRandom random(seed);
    const auto upTo = [&](uint32_t most) { return double(random.next() % most); };
    auto windows = VLImage::whiteImage()->imageByCroppingToRect({0, 0, 1280, 800});
    for (int i = 0; i < 7; i++) {
      // Items in braces are evaluated from left to right, so a seed gives the same frames with any
      // compiler. Function arguments have no such fixed order.
      const LXRect frame{100 + upTo(900), 100 + upTo(500), 40 + upTo(200), 60 + upTo(180)};
      windows = VLImage::imageWithColor(VLColor::colorWithRed(0.2 + upTo(7) / 10, 0.5, 0.5))
                    ->imageByCroppingToRect(frame)
                    ->imageByCompositingOverImage(windows);
    }
    // Scales below 1 put edges between pixels, where resampling blurs them; the exposures change
    // the contrast.
    for (const double scale : {0.7, 0.99, 1.0})
      for (const double exposure : {-1.0, 0.5}) {
        SCOPED_TRACE(testing::Message() << seed << " " << scale << " " << exposure);
        const auto drawing = windows->imageByApplyingTransform(LXAffineTransformMakeScale(scale, scale))
                                 ->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", exposure}});
        expectAngles((*drawing->autoPerspectiveResultWithOptions())["filter"], {}, 0.3);
      }
  }
}

TEST(AutoPerspective, TheFilterMakesEdgesUprightAndLevel) {
  const auto image = Facade({12, -10, 4}, 1000, 50).image();
  // The focal length has to be the 50 that the facade was drawn with, or the angles found would
  // not be those of the turn.
  const auto filter = image->autoPerspectiveFilterWithOptions(
      {{kVLAutoPerspectiveFocalLength, 50},
       {kVLAutoPerspectiveContext, VLContext::contextWithOptions({{kVLContextUseSoftwareRenderer, 2}})}});
  EXPECT_EQ(filter->valueForKey(kVLInputImageKey).get(), image.get());

  // Two rows, or two columns, run through the middles of windows. Each edge must have the same position in both.
  const Picture p = rendered(Renderer::GPU, filter->outputImage(), {200, 100, 600, 550});
  for (const bool rows : {true, false}) {
    const int from = rows ? 200 : 100, to = rows ? 800 : 650, firstLine = rows ? 100 : 200, lastLine = rows ? 649 : 799;
    const auto edgesOf = [&](int line) {
      const auto dark = [&](int at) { return (rows ? p.at(at, line) : p.at(line, at)).x < 0.5f; };
      std::vector<int> edges;
      for (int at = from + 1; at < to; at++)
        if (dark(at) != dark(at - 1)) edges.push_back(at);
      return edges;
    };
    // The outer lines may run between windows and meet no edge. From the first that meets some,
    // the check goes 10 further in, away from the border of the window, where a slight tilt would
    // add or lose edges and the counts would differ.
    int low = firstLine, high = lastLine;
    while (low < high && edgesOf(low).empty()) low += 10;
    while (low < high && edgesOf(high).empty()) high -= 10;
    const std::vector<int> first = edgesOf(low += 10), second = edgesOf(high -= 10);
    ASSERT_GT(high - low, 300);
    ASSERT_GE(first.size(), 2u);
    ASSERT_EQ(first.size(), second.size());
    // Over 400 lines, half a degree allows a shift of 400 * tan 0.5° = 3.5 pixels.
    for (size_t i = 0; i < first.size(); i++)
      EXPECT_LT(std::abs(first[i] - second[i]), (high - low) * std::tan(0.5 * kDegree));
  }
}

TEST(AutoPerspective, AFrameDoesntChangeTheAngles) {
  const auto slope = [](const Ref<VLImage>& image) {
    return std::tan(numberOf((*image->autoPerspectiveResultWithOptions())["filter"], "inputYaw"));
  };
  // The assumed focal length in pixels grows with the diagonal, while the planks still meet at the
  // same distance from the middle. The tangent of yaw is the quotient of the two, so it grows by
  // 1390 / 1250 = 1.11.
  const double wider = std::hypot(1100, 850) / std::hypot(1000, 750);  // the view through the same lens
  for (const auto& frame : {VLImage::whiteImage(), VLImage::blackImage()}) {
    const auto framed =
        jetty()->imageByCompositingOverImage(frame->imageByCroppingToRect(LXRectInset(jetty()->extent(), -50, -50)));
    EXPECT_NEAR(slope(framed), wider * slope(jetty()), 0.005);
  }
}

TEST(AutoPerspective, ImagesWithoutLinesGetNoAngles) {
  const auto colour = VLImage::imageWithColor(VLColor::colorWithRed(0.8, 0.55, 0.3));
  // The pictures range from no extent at all to more pixels than could be rendered, and the last
  // has no valid colour. Each has to end in an orderly failure, even with a debug image requested.
  const Ref<VLImage> pictures[] = {VLImage::emptyImage(),
                                   colour,
                                   colour->imageByCroppingToRect({3, 3, 1, 1}),
                                   colour->imageByCroppingToRect({0, 0, 1, 4000}),
                                   colour->imageByCroppingToRect({0, 0, 1e9, 1e9}),
                                   picture(15, 15, [](int, int) { return vec4{0.8f, 0.55f, 0.3f, 1}; }),
                                   picture(1111, 70, [](int, int) { return vec4{0.7f, 0.33f, 0.9f, 1}; }),
                                   picture(400, 300, [](int, int) { return vec4{NAN, NAN, NAN, NAN}; })};
  for (const auto& image : pictures)
    for (const char* version : {kVLAutoPerspectiveVersion1, kVLAutoPerspectiveVersion2}) {
      SCOPED_TRACE(testing::Message() << &image - pictures << " " << version);
      // GoogleTest allows one capture at a time, so each must be read, which closes it, before the
      // next round.
      testing::internal::CaptureStderr();
      const auto result = image->autoPerspectiveResultWithOptions(
          {{kVLAutoPerspectiveVersion, version}, {kVLAutoPerspectiveGenerateDebugImage, true}});
      EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
      expectFailure(result, 2);
      EXPECT_EQ(numberOf(result, "confidence"), 0);
    }

  // The radius swings nine times between 60 and 120, so the edge is strong but has no straight
  // stretch long enough for a line.
  const auto flower = picture(400, 300, [](int x, int y) {
    const float petals = std::hypot(x - 200.f, y - 150.f) < 90 + 30 * std::sin(9 * std::atan2(y - 150.f, x - 200.f));
    return vec4{petals, 0.3f, 0, 1};
  });
  expectFailure(flower->autoPerspectiveResultWithOptions(), 2);
  EXPECT_FALSE(Ref<VLImage>()->autoPerspectiveFilterWithOptions());
}

TEST(AutoPerspective, OptionsSetLimitsAndRanges) {
  const auto with = [](const Ref<BWDictionary>& options) {
    return usualFacade()->autoPerspectiveResultWithOptions(options);
  };
  // The limit is 2.9 degrees, less than the pitch of 10 and the yaw of 6. The result still tells
  // the pitch that was rejected.
  const auto limited = with({{kVLAutoPerspectivePitchLimit, 0.05}, {kVLAutoPerspectiveYawLimit, 0.05}});
  expectFailure(limited, 1);
  EXPECT_NEAR(numberOf(limited, "unlimitedPitch") / kDegree, 10, 0.7);
  expectFailure(with({{kVLAutoPerspectiveLineSearchRangeV, 0}, {kVLAutoPerspectiveLineSearchRangeH, 0}}), 2);
  expectFailure(with({{kVLAutoPerspectiveVersion, "v1"}, {kVLAutoPerspectiveRollLimit, 0.01}}), 4);
  // Coverage is a share of the area, so a minimum of 2 can't be met. The share that was found is
  // reported all the same.
  const auto narrow = with({{kVLAutoPerspectiveVersion, "v1"},
                            {kVLAutoPerspectiveMinimumPitchCorrectionArea, 2},
                            {kVLAutoPerspectiveMinimumYawCorrectionArea, 2}});
  expectFailure(narrow, 3);
  EXPECT_GT(numberOf(narrow, "pitchCorrectionAreaCoverage"), 0.6);

  // A focal length that isn't a positive, finite number gives no result at all, unlike the
  // failures above, which come with a filter.
  for (const Any& focalLength : {Any(0), Any(-28), Any(NAN), Any(INFINITY), Any(BWArray::of(28))})
    EXPECT_FALSE(with({{kVLAutoPerspectiveFocalLength, focalLength}}));
  // These are positive and finite, so they are accepted, but they don't fit the range of a float.
  // Nothing in the result may become infinite or NaN from them.
  for (const double focalLength : {1e-100, 1e100})
    for (const char* version : {"v1", "v2"}) {
      const auto result = with({{kVLAutoPerspectiveFocalLength, focalLength}, {kVLAutoPerspectiveVersion, version}});
      expectAngles((*result)["filter"], {}, 30);
      for (const auto& [key, value] : *result) EXPECT_TRUE(std::isfinite(value->doubleValue())) << key;
    }
}

TEST(AutoPerspective, TheVersionComesFromTheOptionsOrTheUsersSettings) {
  const TestFolder folder;
  setenv("XDG_CONFIG_HOME", folder.path.c_str(), 1);
  // A valid option wins over the stored number. A null option counts as absent, and so does the
  // number 2, since the option names versions by strings. Stored numbers other than 1 lead to
  // version 2.
  const struct {
    int stored;
    Any option;
    bool first;
  } cases[] = {{1, nullptr, true},   {2, nullptr, false}, {0, nullptr, false}, {7, nullptr, false},
               {-3, nullptr, false}, {1, "v2", false},    {2, "v1", true},     {1, 2, true}};
  for (const auto& [stored, option, first] : cases) {
    // The file changes in each round, so the setting has to be read anew by each call.
    folder.write("org.velorin.plist",
                 bwFormat("<dict><key>org.velorin.PerspectiveACVersion</key><integer>%d</integer></dict>", stored));
    const auto result = VLImage::emptyImage()->autoPerspectiveResultWithOptions({{kVLAutoPerspectiveVersion, option}});
    // Each version reports a key that the other lacks, which tells them apart even for an empty
    // image.
    EXPECT_EQ(bool((*result)["yawCorrectionAreaCoverage"]), first) << stored;
    EXPECT_EQ(bool((*result)["unlimitedRoll"]), !first) << stored;
  }
  unsetenv("XDG_CONFIG_HOME");
}

// A dark door on a light wall, whose four edges run through the middles of pixels.
Ref<VLImage> door() {
  return VLImage::blackImage()
      ->imageByCroppingToRect({100.5, 24.5, 200, 80})
      ->imageByCompositingOverImage(VLImage::whiteImage())
      ->imageByCroppingToRect({0, 0, 1024, 128});
}

TEST(AutoPerspective, TheDebugImageShowsTheLines) {
  EXPECT_FALSE((*door()->autoPerspectiveResultWithOptions())["debugImage"]);
  // The left edge is a guide, in cyan; or one of too few lines for a cluster, in yellow.
  const LXRect rect{96, 60, 8, 1};
  for (const auto& [version, colour] : {std::pair("v1", vec4{0, 1, 1, 1}), {"v2", {1, 1, 0, 1}}}) {
    const auto result = door()->autoPerspectiveResultWithOptions(
        {{kVLAutoPerspectiveVersion, version}, {kVLAutoPerspectiveGenerateDebugImage, true}});
    const Picture p = rendered(as<VLImage>((*result)["debugImage"]), rect);
    float nearest = INFINITY;
    for (int x = 0; x < rect.width; x++) {
      const vec4 d = p.at(int(rect.x) + x, int(rect.y)) - colour;
      nearest = std::min(nearest, dot(d, d));
    }
    EXPECT_LT(nearest, 0.3) << version;  // from the line's colour; black and white differ by 1 or more
  }
}

// In a process of its own, since the folder for dumps is looked up once.
TEST(AutoPerspective, DebugSettingsWriteFilesOfEachStep) {
  // This style runs the test program again for the child process. A mere fork would copy locks
  // held by threads that don't exist in the child.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto countFiles = [] {
    const TestFolder folder;
    setenv("TMPDIR", folder.path.c_str(), 1);
    // Nothing empties the folder between the counts, so the last one, 15, includes the 10 files of
    // the run before. Both overrides stay in force until the end of the block.
    const auto count = [&] {
      door()->autoPerspectiveFilterWithOptions();
      return std::distance(std::filesystem::directory_iterator(folder.path), {});
    };
    const auto without = count();
    const SettingOverride estimator("VL_AUTOPERSPECTIVE_DEBUG", "");
    const auto ofEstimator = count();
    const SettingOverride detector("EDLINES_DEBUG", "1");
    std::cerr << without << " " << ofEstimator << " " << count() << " files";
  };
  // The text on stderr has to begin with the counts, so other output ahead of them fails the test.
  // countFiles has returned before _exit, which skips the cleanup of the rest of the program.
  EXPECT_EXIT((countFiles(), _exit(0)), testing::ExitedWithCode(0), "^0 10 15 files");
}

}  // namespace
}  // namespace VL
