// Pixels with wrong values: dead and hot ones, and the noise of all others.
#include "shots.h"

namespace {

TEST(RAWImages, BadPixelsAreFilled) {
  constexpr int kCovered = 2;
  std::vector<uint32_t> list{0,           0, 1, 3 + kCovered, 5 + kCovered, 4 + kCovered,
                             6 + kCovered};  // one pixel is given as a rectangle
  for (uint32_t y = 3; y < 64; y += 7)
    for (uint32_t x = 5; x < 96; x += 11)
      if (y > 3 || x > 5) {
        list.insert(list.begin() + 3, {y + kCovered, x + kCovered});
        list[1]++;
      }
  for (const int redSite : {0, -1}) {
    Shot shot{.scene = [](double x, double y) { return gray(0.1 + x / 960 + y / 640); },
              .redSite = redSite,
              .covered = kCovered};
    const Developed sound(shot.plainFilter());
    shot.scene = [scene = shot.scene](double x, double y) {
      return int(x) % 11 == 5 && int(y) % 7 == 3 ? gray(4) : scene(x, y);
    };
    EXPECT_GT(sound.largestDifference(Developed(shot.plainFilter())), 0.5);
    for (const auto& opcodes : {opcode(4, {Shot::kWhite, 0}, {}), opcode(5, list, {})}) {
      shot.storedOpcodes = opcodes;
      EXPECT_LT(sound.largestDifference(Developed(shot.plainFilter())), 0.01);
    }
  }
}

// Hot pixels of all strengths and colours, on a dark sky as in long exposures. Small lamps are harder to tell from them
// if they have one colour: green pixels get only an eighth of this red.
TEST(RAWImages, HotPixelsDontShowButTheSmallestLampsDo) {
  constexpr int kApart = 9;
  const auto isHot = [](int x, int y) {  // the outermost pixels are left out
    return x > 9 && x < 88 && y > 9 && y < 55 && x % kApart == 4 && y % kApart == 4;
  };
  const Scene sky = [](double, double) { return gray(0.003); };
  const Scene hot = [&](double x, double y) { return isHot(int(x), int(y)) ? gray(0.2 + x / 120) : sky(x, y); };
  const Scene lamps = [&](double x, double y) {
    const double away = std::hypot(std::fmod(x, kApart) - 4.5, std::fmod(y, kApart) - 4.5);
    const double light = std::exp(-away * away / (2 * 0.5 * 0.5));
    return Color{0.003 + 1.3 * light, 0.003 - 0.06 * light, 0.003 - 0.01 * light};
  };
  for (const int site : {0, 1, 2, 3}) {
    SCOPED_TRACE(site);
    const auto develop = [&](const Scene& scene) {
      return Developed(Shot{.scene = scene, .redSite = site, .noise = 0.001}.plainFilter());
    };
    const Developed dark = develop(sky), withHot = develop(hot), withLamps = develop(lamps);
    EXPECT_LT(withHot.largestDifference(dark), 0.01);
    for (int y = 13; y < 60; y += kApart)
      for (int x = 13; x < 90; x += kApart)
        EXPECT_GT(withLamps.mean({x - 2.0, y - 2.0, 5, 5}, [](const Color& c) { return c[0]; }), 0.01)
            << x << ", " << y;
  }
}

// The background may be dark, noisy, bright or a slope. Stars that are as bright as the hot pixels must stay.
TEST(RAWImages, FewWeakHotPixelsDontShowButFaintStarsDo) {
  constexpr std::pair<int, int> kPlaces[] = {{20, 20}, {51, 33}, {77, 44}};
  const auto isPlace = [&](int x, int y) { return std::ranges::count(kPlaces, std::pair{x, y}) > 0; };
  const struct {
    Scene ground;
    double noise, strength;  // noise in the square root of light, strength as a part of white
  } cases[] = {{[](double, double) { return gray(0.003); }, 0.002, 0.05},
               {[](double, double) { return gray(0.01); }, 0.01, 0.1},
               {[](double, double) { return Color{0.3, 0.2, 0.1}; }, 0.003, 0.1},
               {[](double x, double y) { return gray(0.02 + x / 800 + y / 1600); }, 0.003, 0.1}};
  for (const auto& [ground, noise, strength] : cases)
    for (const int redSite : {0, 1, 3}) {
      SCOPED_TRACE(testing::Message() << noise << ' ' << strength << ' ' << redSite);
      Shot shot{.scene = ground, .redSite = redSite, .noise = noise};
      const Developed sound(shot.plainFilter());
      shot.stored = [&](double value, int x, int y) {
        return value + isPlace(x, y) * strength * (Shot::kWhite - Shot::kBlack);
      };
      const Developed withHot(shot.plainFilter());
      shot.stored = nullptr;
      shot.scene = [&](double x, double y) {
        Color light = ground(x, y);
        for (const auto& [column, row] : kPlaces) {
          const double away = std::hypot(x - column - 0.5, y - row - 0.5);
          for (double& c : light) c += 2 * strength * std::exp(-away * away / (2 * 0.5 * 0.5));
        }
        return light;
      };
      const Developed withStars(shot.plainFilter());
      for (const auto& [x, y] : kPlaces) {
        const LXRect around{x - 1.0, y - 1.0, 3, 3};
        const double change = withHot.mean(around, luminance) - sound.mean(around, luminance);
        EXPECT_NEAR(change, 0, 0.05 * strength) << x << ", " << y;
        EXPECT_GT(std::ranges::max(withStars.at(x, y)) - std::ranges::max(sound.at(x, y)), 0.5 * strength)
            << x << ", " << y;
      }
    }
}

TEST(RAWImages, NoiseReductionLeavesNoSpecks) {
  const Shot shot{.scene = [](double, double) { return gray(0.2); },
                  .width = 384,
                  .height = 256,
                  .sensitivity = 1600,
                  .noise = 0.01};
  const Developed picture(shot.filter());
  const LXRect inside{8, 8, 368, 240};
  const auto root = [](const Color& c) { return std::sqrt(std::max(luminance(c), 0.0)); };
  const double middle = picture.mean(inside, root), deviation = picture.deviation(inside, root);
  EXPECT_LT(deviation, 0.005);
  const auto isSpeck = [&](const Color& c) { return std::fabs(root(c) - middle) > 5 * deviation; };
  EXPECT_LT(picture.mean(inside, isSpeck), 0.0005);
}

// A phone's sensor has far more noise than its ISO number suggests.
TEST(RAWImages, NoiseIsReducedByTheFilesProfileAndEdgesStaySharp) {
  Shot shot{
      .scene = [](double x, double) { return gray(x < 128 ? 0.05 : 0.2); }, .width = 256, .height = 128, .noise = 0.02};
  constexpr uint16_t kNoiseProfile = 51041;
  const auto developed = [&](const std::vector<double>& profile) {
    shot.others[kNoiseProfile] = {Double, profile};
    return Developed(shot.filter());
  };
  const Developed untold = developed({});
  const LXRect left{8, 8, 100, 112}, right{148, 8, 100, 112};
  const double growth = 4 * shot.noise * shot.noise, inDark = 1e-6;
  for (const auto& profile :
       {std::vector{growth, inDark}, {growth, inDark, growth, inDark / 2, growth, 0}, {1.2 * growth, -inDark}}) {
    const Developed told = developed(profile);
    for (const LXRect& side : {left, right})
      EXPECT_LT(told.deviation(side, luminance), 0.5 * untold.deviation(side, luminance));
    const auto meanOf = [&](const LXRect& r) { return told.mean(r, luminance); };
    EXPECT_GT(meanOf({128, 8, 1, 112}) - meanOf({127, 8, 1, 112}), 0.75 * (meanOf(right) - meanOf(left)));
  }
  for (const auto& damaged : {std::vector{0.0, 0.0},
                              {growth},
                              {growth, inDark, growth},
                              {-growth, 0},
                              {1e30, 1e30},
                              {0.2, 4},
                              {NAN, inDark},
                              {growth, inDark, HUGE_VAL, inDark}})
    EXPECT_EQ(developed(damaged).largestDifference(untold), 0) << damaged[0];
}

// Most of the texture remains at a high sensitivity. All of it remains if the file states that it has hardly any noise.
// Such files are merged from several shots, or already denoised.
TEST(RAWImages, NoiseReductionLeavesTexture) {
  constexpr uint16_t kNoiseProfile = 51041, kNoiseReductionApplied = 50935;
  Shot shot{.scene = [](double x, double y) { return gray(0.2 + 0.1 * std::sin(x) * std::sin(y)); }};
  const auto texture = [&] { return Developed(shot.filter()).deviation({8, 8, 80, 48}, luminance); };
  const double whole = texture();
  shot.sensitivity = 6400;
  EXPECT_GT(texture(), 0.45 * whole);
  for (const auto& [tag, value] :
       {std::pair{kNoiseProfile, Tag{Double, {1e-7, 1e-11}}}, {kNoiseReductionApplied, Tag{Rational, {1}}}}) {
    shot.others = {{tag, value}};
    EXPECT_GT(texture(), 0.95 * whole) << tag;
  }
}

// Real sensors have more outliers than their noise would explain. Dark ones become specks in brightened shadows, but
// stars must not disappear with them.
TEST(RAWImages, DarkOutliersDontShowButFaintStarsDo) {
  constexpr int kApart = 12, kMiddle = 6;
  const auto isMiddle = [](int x, int y) { return x % kApart == kMiddle && y % kApart == kMiddle; };
  Shot shot{.scene = [](double, double) { return gray(0.03); },
            .width = 384,
            .height = 252,
            .sensitivity = 1600,
            .noise = 0.01};
  const auto rise = [&] {  // how much brighter these pixels are than their surroundings, in the square root of light
    const Developed picture(shot.filter());
    const auto root = [](const Color& c) { return std::sqrt(std::max(luminance(c), 0.0)); };
    double sum = 0, count = 0;
    for (int y = kMiddle; y < shot.height; y += kApart)
      for (int x = kMiddle; x < shot.width; x += kApart, count++)
        sum += root(picture.at(x, y)) - picture.mean({x - 5.0, y - 5.0, 11, 11}, root);
    return sum / count;
  };
  shot.stored = [&](double value, int x, int y) {
    return isMiddle(x, y) ? Shot::kBlack + (value - Shot::kBlack) * 0.4 : value;
  };
  EXPECT_GT(rise(), -0.016);
  shot.stored = nullptr;
  shot.scene = [&](double x, double y) {
    const double away = std::hypot(std::fmod(x, kApart) - kMiddle - 0.5, std::fmod(y, kApart) - kMiddle - 0.5);
    return gray(0.03 + 0.03 * std::exp(-away * away / (2 * 0.7 * 0.7)));
  };
  EXPECT_GT(rise(), 0.06);
}

// In candlelight most of the noise is in blue, whose signal is weaker than its noise.
TEST(RAWImages, NoiseTintsNoShadows) {
  Shot shot{.scene = [](double, double) { return gray(0.02); },
            .width = 1024,
            .height = 512,
            .sensitivity = 6400,
            .light = {0.5267, 0.4133},
            .darkNoise = 0.01};
  for (const int sensor : {-1, 0, 2, 6}) {
    shot.sixBySix = sensor == 6;
    shot.redSite = sensor == 6 ? 0 : sensor;
    const auto raw = shot.plainFilter();
    raw->setValue(true, kVLInputDisableGamutMapKey);
    for (const double reduction : {0, 1}) {
      raw->setValue(reduction, kVLInputNoiseReductionAmountKey);
      const Developed picture(raw);
      for (size_t c = 0; c < 3; c++)
        EXPECT_NEAR(picture.mean({8, 8, 1008, 496}, [=](const Color& color) { return color[c]; }) / 0.02, 1, 0.05)
            << sensor << " " << reduction << " " << c;
    }
  }
}

TEST(RAWImages, StarsHaveNoBlackSkyAroundThem) {
  const auto star = [](double x, double y) {
    return gray(0.002 + 4 * std::exp(-std::pow(std::hypot(x - 96, y - 64) / 2, 2)));
  };
  const Shot shot{.scene = star, .width = 192, .height = 128, .sensitivity = 3200, .noise = 0.01};
  const auto raw = shot.filter();
  raw->setSharpnessAmount(1);
  const Developed picture(raw);
  EXPECT_NEAR(picture.mean({104, 48, 16, 32}, luminance) / picture.mean({8, 8, 24, 112}, luminance), 1, 0.1);
}

}  // namespace
