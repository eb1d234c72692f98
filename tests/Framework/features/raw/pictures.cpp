// Known scenes come out as they went in, and each setting does what its name says.
#include "shots.h"
#include "showcase/showcase.h"
#include "support/log-capture.h"

namespace {

Color patch(int i) { return {0.1 + 0.25 * (i % 3), 0.08 + 0.2 * (i / 3 % 4), 0.12 + 0.4 * (i / 12)}; }
Color chart(double x, double y) { return patch(std::clamp(int(x / 16), 0, 5) + 6 * std::clamp(int(y / 16), 0, 3)); }

double deltaE(const Color& a, const Color& b) {
  const auto lab = [](const Color& c) -> LXTriple {
    const double x = std::cbrt(0.4339 * c[0] + 0.3762 * c[1] + 0.1899 * c[2]), y = std::cbrt(luminance(c));
    const double z = std::cbrt(0.0178 * c[0] + 0.1094 * c[1] + 0.8728 * c[2]);
    return {116 * y, 500 * (x - y), 200 * (y - z)};
  };
  return std::hypot(lab(a)[0] - lab(b)[0], lab(a)[1] - lab(b)[1], lab(a)[2] - lab(b)[2]);
}

// Of the chart as it is stored, in a picture that is turned upright.
void expectChart(const Developed& picture, int orientation = 1, int step = 1) {
  for (int i = 0; i < 24; i++) {
    int x = (8 + 16 * (i % 6)) / step, y = (8 + 16 * (i / 6)) / step;
    if (orientation > 4) std::swap(x, y);
    if (orientation % 4 >= 2) x = picture.width - 1 - x;
    if (orientation % 4 == 3 || orientation % 4 == 0) y = picture.height - 1 - y;
    EXPECT_LT(deltaE(picture.at(x, y), patch(i)), 1) << "patch " << i;
  }
}

TEST(RAWPictures, ColorsAreTrueForEverySensorAndOrientation) {
  for (int i = 0; i < 10; i++) {
    SCOPED_TRACE(i);
    const Shot shot{.scene = chart, .redSite = i % 5 - 1, .orientation = i % 8 + 1, .margin = i % 3};
    const auto raw = shot.plainFilter();
    const Developed picture(raw);
    ASSERT_EQ(picture.width, shot.orientation > 4 ? 64 : 96);
    expectChart(picture, shot.orientation);
    raw->setDraftModeEnabled(true);
    raw->setScaleFactor(0.5);
    expectChart(Developed(raw), shot.orientation, 2);
  }
}

TEST(RAWPictures, MosaicsOfSixBySixMayBeOfAnySize) {
  for (const int height : {64, 600}) {
    SCOPED_TRACE(height);
    const Shot shot{.scene = chart, .width = height * 3 / 2, .height = height, .sixBySix = true};
    const Developed picture(shot.plainFilter());
    expectChart(picture);
    for (const auto& [x, y] :
         {std::pair(0, 0), {0, height - 1}, {picture.width - 1, 0}, {picture.width - 1, height - 1}})
      EXPECT_LT(deltaE(picture.at(x, y), picture.at(std::abs(x - 4), std::abs(y - 4))), 2) << x << ", " << y;
    const Developed finished(VLImage::imageWithData(shot.dng()));
    const Developed half(VLImage::imageWithData(shot.dng(), {{kLXImageSourceSubsampleFactor, 2}}));
    EXPECT_EQ(half.width, height * 3 / 4);
    EXPECT_LT(deltaE(half.at(4, 4), finished.at(8, 8)), 1);
  }
}

TEST(RAWPictures, BuffersDevelopAsFilesDo) {
  constexpr uint32_t kFormats[] = {'rgg4', 'grb4', 'gbr4', 'bgg4'};
  for (int site = 0; site < 4; site++) {
    const Shot shot{.scene = chart, .height = 64 + site / 2, .redSite = site};
    const auto buffer = DQPixelBufferCreate(96, uint64_t(shot.height), kFormats[site]);
    ASSERT_TRUE(buffer);
    const auto values = shot.sensor();
    PlexaLock(buffer->plexa(), 0);
    for (size_t y = 0; y < size_t(shot.height); y++)
      std::memcpy(static_cast<char*>(PlexaGetBaseAddress(buffer->plexa())) + y * PlexaGetBytesPerRow(buffer->plexa()),
                  &values[96 * y], 2 * 96);
    PlexaUnlock(buffer->plexa(), 0);
    const auto arrayOf = [](const auto& numbers) {
      return std::apply([](auto... v) { return BWArray::of(v...); }, numbers);
    };
    const auto raw = VLRAWFilter::filterWithDQPixelBuffer(buffer, {{"BlackLevel", Shot::kBlack},
                                                                   {"WhiteLevel", Shot::kWhite},
                                                                   {"ColorMatrix1", arrayOf(Shot::kXYZToCamera)},
                                                                   {"AsShotNeutral", arrayOf(shot.neutral())}});
    makePlain(*raw);
    expectChart(Developed(raw));
    EXPECT_FALSE(raw->previewImage());
  }
  EXPECT_FALSE(VLFilter::filterWithDQPixelBuffer(DQPixelBufferCreate(8, 8, 'BGRA'), make<BWDictionary>(), nullptr));
}

TEST(RAWPictures, BlackMayDifferInEachColumnAndRow) {
  const auto levels = [](int count, double mean) {
    std::vector<double> all;
    for (int i = 0; i < count; i++) all.push_back(mean + 120 * std::sin(i / 5.0));
    return all;
  };
  for (const int redSite : {0, 3, -1}) {
    SCOPED_TRACE(redSite);
    const Shot shot{.scene = [](double x, double) { return gray(x < 48 ? 0.01 : 4); },
                    .redSite = redSite,
                    .columnBlacks = levels(96, 40),
                    .rowBlacks = levels(64, -10)};
    for (const Developed& picture : {Developed(shot.plainFilter()), Developed(VLImage::imageWithData(shot.dng()))}) {
      const LXRect dark{4, 4, 40, 56}, full{54, 4, 38, 56};
      EXPECT_NEAR(picture.mean(dark, luminance), 0.01, 0.001);
      for (const LXRect& r : {dark, full}) EXPECT_LT(picture.deviation(r, luminance), 0.001);
    }
  }
}

TEST(RAWPictures, BlackMayDifferByColorAndTheSensorMayBeginAnywhere) {
  for (const int redSite : {-1, 0, 1, 2, 3}) {
    Shot shot{.scene = chart, .redSite = redSite, .margin = 4, .siteBlacks = {0, 500, 1500, 900}};
    if (redSite < 0) shot.siteBlacks = {0, 500, 1500, 900, 200, 100, 300, 700, 400, 1200, 800, 600};
    for (int x = 0; x < 104; x++) shot.columnBlacks.push_back(x * x % 7 * 30);
    const Developed expected(shot.plainFilter());
    for (int i = 0; i < 8; i++) {
      shot.covered = i / 2;
      shot.coversRowsAlone = i % 2;
      SCOPED_TRACE(testing::Message() << redSite << ' ' << shot.covered << ' ' << shot.coversRowsAlone);
      const Developed picture(shot.plainFilter());
      expectChart(picture);
      EXPECT_LT(picture.largestDifference(expected), 0.002);
    }
  }
}

TEST(RAWPictures, ValuesMayBeInTiles) {
  for (const int redSite : {0, -1})
    for (const int side : {32, 48, 128}) {
      SCOPED_TRACE(side);
      const Shot shot{.scene = chart, .redSite = redSite, .tileSide = side};
      expectChart(Developed(shot.plainFilter()));
      const auto file = shot.dng();
      const auto cut = BWData::withBytes(file->bytes(), file->length() - size_t(side * side));
      if (side == 32) EXPECT_TRUE(LXRectIsEmpty(VLRAWFilter::filterWithImageData(cut)->outputImage()->extent()));
    }
}

// Here the lowest strip comes first.
TEST(RAWPictures, StripsMayBeInAnyOrder) {
  constexpr int kRows = 16;
  for (const int redSite : {0, -1}) {
    Shot shot{.redSite = redSite};
    const int strips = shot.height / kRows, bytes = 2 * kRows * shot.width * (redSite < 0 ? 3 : 1);
    shot.scene = [&](double x, double y) {
      const int strip = int(y) / kRows;
      return chart(x, y + kRows * (strips - 1 - 2 * strip));
    };
    Tag places{Long, {}};
    for (int i = strips - 1; i >= 0; i--) places.numbers.push_back(double(kPixels) + i * bytes);
    shot.others = {
        {273, places}, {278, {Long, {kRows}}}, {279, {Long, std::vector<double>(size_t(strips), double(bytes))}}};
    expectChart(Developed(shot.plainFilter()));
  }
}

TEST(RAWPictures, ACropThatWasChosenIsKept) {
  Shot shot{.scene = chart, .margin = 4};
  const Developed whole(shot.plainFilter());
  shot.others = {{51125, {Rational, {0.25, 0.125, 0.75, 0.875}}}};
  for (const bool finished : {false, true}) {
    const Developed chosen(finished ? VLImage::imageWithData(shot.dng())
                                    : Ref<VLImage>(shot.plainFilter()->outputImage()));
    ASSERT_EQ(std::pair(chosen.width, chosen.height), std::pair(72, 32));
    if (!finished) EXPECT_LT(deltaE(chosen.at(8, 9), whole.at(20, 25)), 0.1);
  }
}

TEST(RAWPictures, PixelsThatArentSquareAreStretchedAndTheCropWithThem) {
  for (const int redSite : {0, -1}) {
    const Shot shot{.scene = [](double x, double y) { return chart(x, 2 * y); },
                    .width = 96,
                    .height = 32,
                    .redSite = redSite,
                    .margin = 20,
                    .pixelHeight = 2};
    const Developed picture(shot.plainFilter()), finished(VLImage::imageWithData(shot.dng()));
    for (const auto* developed : {&picture, &finished})
      ASSERT_EQ(std::pair(developed->width, developed->height), std::pair(96, 64));
    expectChart(picture);
  }
}

TEST(RAWPictures, LightBeyondWhiteIsStretchedWithItsPixels) {
  const auto lamps = [](double x, double) { return Color{std::exp2(x / 16 - 4), 0.02, 0.02}; };
  const auto raw = Shot{.scene = lamps, .sixBySix = true, .pixelHeight = 4}.plainFilter();
  raw->setExposure(-1);
  const Developed picture(raw);
  ASSERT_EQ(picture.height, 256);
  for (int x = 8; x < 88; x++) EXPECT_LT(deltaE(picture.at(x, 24), picture.at(x, 24 + 8 * 24)), 1) << x;
}

TEST(RAWPictures, WhiteMayDifferByColor) {
  for (const double black : {0, 900}) {
    Shot shot{.scene = chart, .redSite = -1, .siteBlacks = {0, black, 300}, .whites = {9000, 16383, 60000}};
    expectChart(Developed(shot.plainFilter()));
    shot.scene = [](double x, double) { return gray(x / 96); };
    const Developed finished(VLImage::imageWithData(shot.dng()));
    for (int x = 4; x < 96; x += 8) EXPECT_LT(colorfulness(finished.at(x, 30)), 0.02) << x;
  }
}

TEST(RAWPictures, BlackMayBeToldOnceForAllColors) {
  for (const int redSite : {-1, 0})
    expectChart(Developed(Shot{.scene = chart, .redSite = redSite, .siteBlacks = {3000}}.plainFilter()));
}

TEST(RAWPictures, PixelsThatDontWorkAreFilled) {
  constexpr int kCovered = 2;
  std::vector<uint32_t> list{0, 0, 1, 3 + kCovered, 5 + kCovered, 4 + kCovered, 6 + kCovered};  // one as an area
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

// In the dark, of all strengths and colours, as long exposures have them. A lamp in one colour hardly shows in the
// pixels beside, which see others: green gets an eighth of this red.
TEST(RAWPictures, HotPixelsDontShowButTheSmallestLampsDo) {
  constexpr int kApart = 9;
  const auto isHot = [](int x, int y) {  // but for the outermost
    return x > 9 && x < 88 && y > 9 && y < 55 && x % kApart == 4 && y % kApart == 4;
  };
  const Scene sky = [](double, double) { return gray(0.003); };
  const Scene hot = [&](double x, double y) { return isHot(int(x), int(y)) ? gray(0.2 + x / 120) : sky(x, y); };
  const Scene lamps = [&](double x, double y) {
    const double away = std::hypot(std::fmod(x, kApart) - 4.5, std::fmod(y, kApart) - 4.5);
    const double light = std::exp(-away * away / (2 * 0.5 * 0.5));
    return Color{0.003 + 1.3 * light, 0.003 - 0.06 * light, 0.003 - 0.01 * light};
  };
  for (const bool sixBySix : {false, true})
    for (int site = 0; site < (sixBySix ? 1 : 4); site++) {
      SCOPED_TRACE(testing::Message() << sixBySix << ' ' << site);
      const auto develop = [&](const Scene& scene) {
        return Developed(Shot{.scene = scene, .redSite = site, .sixBySix = sixBySix, .noise = 0.001}.plainFilter());
      };
      const Developed dark = develop(sky), withHot = develop(hot), withLamps = develop(lamps);
      EXPECT_LT(withHot.largestDifference(dark), 0.01);
      for (int y = 13; y < 60; y += kApart)
        for (int x = 13; x < 90; x += kApart)
          EXPECT_GT(withLamps.mean({x - 2.0, y - 2.0, 5, 5}, [](const Color& c) { return c[0]; }), 0.01)
              << x << ", " << y;
    }
}

// On any ground, noisy, bright or sloping, where a star that is no stronger stays.
TEST(RAWPictures, FewWeakHotPixelsDontShowButFaintStarsDo) {
  constexpr std::pair<int, int> kPlaces[] = {{20, 20}, {51, 33}, {77, 44}};
  const auto isPlace = [&](int x, int y) { return std::ranges::count(kPlaces, std::pair{x, y}) > 0; };
  const struct {
    Scene ground;
    double noise, strength;  // in roots of light, and as a share of white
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

// However small a black thing is, a lens lets it darken the pixels beside it as well.
TEST(RAWPictures, DeadPixelsDontShowButTheSmallestDotsDo) {
  constexpr int kApart = 9;
  const Scene wall = [](double x, double) { return gray(0.2 + x / 500); };
  const Scene dots = [&](double x, double y) {
    const double away = std::hypot(std::fmod(x, kApart) - 4.5, std::fmod(y, kApart) - 4.5);
    return gray(wall(x, y)[0] * (1 - std::exp(-away * away / (2 * 0.6 * 0.6))));
  };
  for (const bool sixBySix : {false, true})
    for (int site = 0; site < (sixBySix ? 1 : 4); site++) {
      SCOPED_TRACE(testing::Message() << sixBySix << ' ' << site);
      Shot shot{.scene = wall, .redSite = site, .sixBySix = sixBySix, .noise = 0.002};
      const Developed sound(shot.plainFilter());
      shot.scene = dots;
      const Developed withDots(shot.plainFilter());
      shot.scene = wall;
      shot.stored = [=](double value, int x, int y) {  // but for the outermost
        const bool isDead = x > 9 && x < 88 && y > 9 && y < 55 && x % kApart == 4 && y % kApart == 4;
        return isDead ? Shot::kBlack + 3 : value;
      };
      EXPECT_LT(sound.largestDifference(Developed(shot.plainFilter())), 0.02);
      for (int y = 13; y < 60; y += kApart)
        for (int x = 13; x < 90; x += kApart) {
          const LXRect around{x - 1.0, y - 1.0, 3, 3};
          EXPECT_LT(withDots.mean(around, luminance), 0.93 * sound.mean(around, luminance)) << x << ", " << y;
        }
    }
}

TEST(RAWPictures, CorrectionsThatArentAppliedAreNamed) {
  const LogCapture log;
  const Shot shot{.scene = chart, .storedOpcodes = opcode(6, {0, 0, 64, 96}, {})};
  expectChart(Developed(shot.plainFilter()));
  EXPECT_TRUE(log.has("TrimBounds"));
}

// Before black is taken off and the file's own table says what its values mean. One correction may find pixels that the
// next one fills.
TEST(RAWPictures, StoredValuesAreCorrectedOneAfterAnother) {
  const auto opcodeWith = [](uint32_t id, uint32_t count, const std::vector<double>& reals,
                             const std::vector<uint32_t>& wholes = {}, const std::vector<float>& singles = {}) {
    return opcode(id, {0, 0, 99, 99, 0, 3, 1, 1, count}, reals, wholes, singles);
  };
  const auto isBad = [](int x, int y) { return x % 11 == 5 && y % 7 == 3; };
  std::vector<double> fourfold;
  std::vector<uint32_t> table;  // two entries in each
  std::vector<float> scales, deltas;
  for (uint32_t i = 0; i < 4096; i++) fourfold.push_back(4 * i);
  for (uint32_t i = 0; i < 4096; i += 2) table.push_back(4 * i << 16 | (i == 4094 ? 9 : 4 * (i + 1)));
  for (int i = 0; i < 99; i++) {
    scales.push_back(float(1 + i / 50.0));
    deltas.push_back(float(-10 * i / 65535.0));
  }
  const auto inverted = opcodeWith(8, 1, {1, -1});
  const struct {
    const char* name;
    std::vector<uint8_t> opcodes;
    std::function<double(double, int, int)> stored;
    Tags others;
  } cases[] = {
      {"MapPolynomial", inverted, [](double v, int, int) { return 65535 - v; }, {}},
      {"ScalePerRow", opcodeWith(12, 99, {}, {}, scales), [](double v, int, int y) { return v / (1 + y / 50.0); }, {}},
      {"DeltaPerColumn", opcodeWith(11, 99, {}, {}, deltas), [](double v, int x, int) { return v + 10 * x; }, {}},
      {"MapTable, then bad pixels",
       listOf(opcodeWith(7, 4096, {}, table), opcode(4, {9, 0}, {})),
       [&](double v, int x, int y) { return isBad(x, y) ? 4095 : v / 4; },
       {}},
      {"before the file's table",
       inverted,
       [](double v, int, int) { return 65535 - v / 4; },
       {{50712, {Short, fourfold}}}}};
  for (const int sensor : {-1, 0, 3, 4})
    for (const auto& [name, opcodes, stored, others] : cases) {
      SCOPED_TRACE(testing::Message() << name << ' ' << sensor);
      const Shot shot{.scene = chart,
                      .redSite = sensor % 4,
                      .sixBySix = sensor == 4,
                      .storedOpcodes = opcodes,
                      .covered = 2,
                      .stored = stored,
                      .others = others};
      expectChart(Developed(shot.plainFilter()));
    }
}

TEST(RAWPictures, CurvesAndNumbersForRowsAndColumnsAreApplied) {
  const auto factor = [](double i) { return 1 + 0.4 * std::sin(int(i)); };
  const auto numbers = [](int count, auto&& of) {
    std::vector<float> all;
    for (int i = 0; i < count; i++) all.push_back(float(of(i)));
    return all;
  };
  const auto opcodeWith = [](uint32_t id, uint32_t count, const std::vector<float>& singles,
                             const std::vector<double>& reals = {}, const std::vector<uint32_t>& wholes = {}) {
    return opcode(id, {0, 0, 64, 96, 0, 3, 1, 1, count}, reals, wholes, singles);
  };
  const auto inverse = [&](int i) { return 1 / factor(i); };
  std::vector<uint32_t> doubling;  // two entries in each
  for (uint32_t i = 0; i < 256; i += 2) doubling.push_back(2 * i << 16 | 2 * (i + 1));
  const Scene flat = [](double, double) { return gray(0.2); }, dark = [](double, double) { return gray(0.003); };
  const Scene inRows = [&](double, double y) { return gray(0.2 * factor(y)); };
  const Scene inColumns = [&](double x, double) { return gray(0.2 * factor(x)); };
  const struct {
    const char* name;
    Scene scene;
    std::vector<uint8_t> opcodes;
    double green;
  } cases[] = {{"MapTable", dark, opcodeWith(7, 256, {}, {}, doubling), 0.006},
               {"MapPolynomial", flat, opcodeWith(8, 1, {}, {0, 0.5}), 0.1},
               {"ScalePerRow", inRows, opcodeWith(12, 64, numbers(64, inverse)), 0.2},
               {"ScalePerColumn", inColumns, opcodeWith(13, 96, numbers(96, inverse)), 0.2},
               {"too few", flat, opcodeWith(12, 63, numbers(63, inverse)), 0.2}};
  for (const int redSite : {0, 2, -1})
    for (const auto& [name, scene, opcodes, green] : cases) {
      SCOPED_TRACE(testing::Message() << name << " " << redSite);
      const Developed picture(Shot{.scene = scene, .redSite = redSite, .linearOpcodes = opcodes}.plainFilter());
      for (const int x : {3, 50, 51, 90})
        for (const int y : {3, 40, 41, 60}) EXPECT_NEAR(picture.green(x, y) / green, 1, 0.03) << x << " " << y;
    }

  const auto half = numbers(96, [](int i) { return i < 32 ? 0 : 0.1; });
  for (const bool perRow : {true, false}) {
    const auto opcodes = perRow ? opcodeWith(10, 64, {half.begin(), half.begin() + 64}) : opcodeWith(11, 96, half);
    const Developed picture(Shot{.scene = flat, .linearOpcodes = opcodes}.plainFilter());
    EXPECT_NEAR(picture.green(28, 28), 0.2, 0.001);
    EXPECT_NEAR(picture.green(perRow ? 60 : 28, perRow ? 28 : 60), 0.2, 0.001);
    EXPECT_GT(picture.green(perRow ? 28 : 60, perRow ? 60 : 28), 0.24);
  }
}

TEST(RAWPictures, CurvesMayBeMeantForOneColorOfTheDemosaicedPicture) {
  for (const uint32_t plane : {0, 1, 2})
    for (const int sensor : {-1, 0, 1, 2, 3, 4}) {
      SCOPED_TRACE(testing::Message() << plane << " " << sensor);
      Shot shot{.scene = [](double, double) { return gray(0.2); }, .redSite = sensor % 4, .sixBySix = sensor == 4};
      const auto camera = [&] {
        const auto raw = shot.plainFilter();
        raw->setValue(true, "inputReturnDemosaiced");
        return Developed(raw).at(40, 30);
      };
      const Color before = camera();
      shot.demosaicedOpcodes = opcode(8, {0, 0, 64, 96, plane, 1, 1, 1, 1}, {0, 0.5});
      const Color after = camera();
      for (const size_t c : {0, 1, 2}) EXPECT_NEAR(after[c] / before[c], c == plane ? 0.5 : 1, 0.02) << c;
    }
}

// Phones' files have such maps. They are meant for what the sensor saw, whatever becomes of it.
TEST(RAWPictures, GainMapsEvenOutEverySensorAndFinishedPicturesToo) {
  const struct {
    int redSite;
    bool sixBySix;
    uint32_t planes;
  } sensors[] = {{0, false, 1}, {3, false, 1}, {0, true, 1}, {-1, false, 3}};
  for (const auto& [redSite, sixBySix, planes] : sensors) {
    const Shot shot{.scene = [](double x, double) { return gray(0.2 / (1 + x / 96)); },
                    .redSite = redSite,
                    .sixBySix = sixBySix,
                    .linearOpcodes = opcode(9, {0, 0, 64, 96, 0, planes, 1, 1, 1, 2}, {1, 1, 0, 0}, {1}, {1, 2})};
    for (const Developed& picture : {Developed(shot.plainFilter()), Developed(VLImage::imageWithData(shot.dng()))}) {
      SCOPED_TRACE(testing::Message() << redSite << ' ' << sixBySix);
      EXPECT_NEAR(picture.green(90, 30) / picture.green(5, 30), 1, 0.02);
      for (const int x : {5, 90}) EXPECT_LT(colorfulness(picture.at(x, 30)), 0.02);
    }
  }
}

TEST(RAWPictures, APhotoKeepsItsDetail) {
  const Developed photo(showcase::photo());
  const auto raw = Shot{[&](double x, double y) { return photo.at(int(x), int(y)); }, 512, 512}.plainFilter();
  const Developed picture(raw);
  double sum = 0;
  for (size_t i = 0; i < photo.pixels.size(); i++)
    for (size_t c = 0; c < 3; c++) sum += std::pow(encoded(photo.pixels[i][c]) - encoded(picture.pixels.at(i)[c]), 2);
  EXPECT_GE(-10 * std::log10(sum / 3 / double(photo.pixels.size())), 35);
}

TEST(RAWPictures, WhiteBalanceComesFromTheFileOrFromAClick) {
  Shot shot{.scene = [](double x, double) { return gray(x < 60 ? 0.3 : 0); }, .light = {0.44807, 0.40755}};
  EXPECT_NEAR(shot.filter()->neutralTemperature(), 2850, 50);
  EXPECT_LT(colorfulness(Developed(shot.plainFilter()).at(30, 30)), 0.003);
  const Shot candle{.scene = shot.scene, .light = {0.5577, 0.4077}};
  EXPECT_LT(colorfulness(Developed(candle.plainFilter()).at(30, 30)), 0.003);

  shot.knowsLight = false;
  const auto raw = shot.plainFilter();
  EXPECT_GT(colorfulness(Developed(raw).at(30, 30)), 0.1);
  for (const LXPoint refused : {LXPoint{8.4, 20}, {80, 30}, {NAN, 30}}) raw->setNeutralLocation(refused);
  EXPECT_NEAR(raw->neutralTemperature(), 6500, 50);
  raw->setNeutralLocation({8.5, 20});
  EXPECT_NEAR(raw->neutralTemperature(), 2850, 50);
  EXPECT_LT(colorfulness(Developed(raw).at(30, 30)), 0.003);
}

// A full sensor tells nothing of the light: on the bright half of a dress the white balance stays as it is, and at its
// edge only the other half counts.
// A file may tell the light itself, and for each of two lights how the camera sees. Gains of zero are none.
TEST(RAWPictures, LightMayBeToldInManyWays) {
  const LXChromaticity tungsten{0.4476, 0.4074};
  const Tag matrix{SignedRational, {Shot::kXYZToCamera.begin(), Shot::kXYZToCamera.end()}};
  const Tags ways[] = {{{50727, {Rational, {0, 0, 0}}}},
                       {{50722, matrix},
                        {50728, {}},
                        {50729, {Rational, {tungsten.x, tungsten.y}}},
                        {50778, {Short, {17}}},
                        {50779, {Short, {21}}}}};
  for (const auto& others : ways) {
    const Shot shot{.scene = [](double x, double) { return gray(x / 96); }, .light = tungsten, .others = others};
    EXPECT_NEAR(shot.filter()->neutralTemperature(), 2856, 20);
    for (const Developed& picture : {Developed(shot.plainFilter()), Developed(VLImage::imageWithData(shot.dng()))})
      for (const int x : {20, 50, 80}) EXPECT_LT(colorfulness(picture.at(x, 30)), 0.02) << x;
  }
}

TEST(RAWPictures, AClickOnBurntOutWhiteChangesNothing) {
  const auto dress = [](double x, double) { return gray(x < 48 ? 0.3 : 9); };
  const auto raw = Shot{.scene = dress, .light = {0.44807, 0.40755}, .knowsLight = false}.plainFilter();
  const float asShot = raw->neutralTemperature(), tint = raw->neutralTint();
  raw->setNeutralLocation({70, 30});
  EXPECT_EQ(raw->neutralTemperature(), asShot);
  EXPECT_EQ(raw->neutralTint(), tint);
  raw->setNeutralLocation({47, 30});
  EXPECT_NEAR(raw->neutralTemperature(), 2850, 150);
}

// Where the lens is corrected, the card lies 11 pixels further left than on the sensor.
TEST(RAWPictures, AClickMeansWhatIsSeenThere) {
  const auto card = [](double x, double) { return std::fabs(x - 23) < 6 ? gray(0.3) : Color{0.4, 0.2, 0.05}; };
  const auto raw = Shot{.scene = card,
                        .width = 240,
                        .height = 180,
                        .light = {0.44807, 0.40755},
                        .knowsLight = false,
                        .demosaicedOpcodes = opcode(1, {1}, {1, -0.2, 0, 0, 0, 0, 0.5, 0.5})}
                       .plainFilter();
  raw->setNeutralLocation({12, 90});
  EXPECT_NEAR(raw->neutralTemperature(), 2850, 50);
}

TEST(RAWPictures, WidenedPicturesTurnLikeOthers) {
  const auto raw = Shot{.scene = [](double x, double) { return gray(x / 100); }}.plainFilter();
  for (int orientation = 1; orientation <= 8; orientation++) {
    raw->setOrientation(orientation);
    raw->setLinearSpaceFilter(nullptr);
    const LXRect plain = raw->outputImage()->extent();
    raw->setLinearSpaceFilter(VLFilter::filterWithName("VLGaussianBlur", {{kVLInputRadiusKey, 2}}));
    const LXRect wide = raw->outputImage()->extent();
    EXPECT_GT(wide.width, plain.width);
    EXPECT_EQ(LXRectGetMidX(wide), LXRectGetMidX(plain)) << orientation;
    EXPECT_EQ(LXRectGetMidY(wide), LXRectGetMidY(plain)) << orientation;
  }
}

using Settings = std::vector<BWDictionary::Entry>;
struct Effect {
  Shot shot;
  Settings before;
  BWDictionary::Entry setting;
  std::function<double(const Developed&)> measure;
  double least, most;  // of the measure with the setting, over that without
};

TEST(RAWPictures, EachSettingDoesWhatItsNameSays) {
  const auto flat = [](Color c) { return Shot{[=](double, double) { return c; }}; };
  const Shot noisy{.scene = flat(gray(0.18)).scene, .sensitivity = 1600, .noise = 0.012};
  const Shot edge{[](double x, double) { return gray(x < 48 ? 0.2 : 0.3); }};
  const Shot zonePlate{[](double x, double y) { return gray(0.3 + 0.25 * std::cos(M_PI * (x * x + y * y) / 192)); }, 96,
                       96};
  const Shot halves{[](double x, double) { return gray(x < 150 ? 0.02 : 0.4); }, 300, 64};
  const Shot bright{[](double, double) { return gray(0.95); }};
  const LXRect all{4, 4, 88, 56};
  const auto channel = [](size_t c) { return [=](const Developed& d) { return d.at(40, 30)[c]; }; };
  const auto green = channel(1);
  const auto warmth = [](const Developed& d) { return d.at(40, 30)[0] / d.at(40, 30)[2]; };
  const auto lumaNoise = [=](const Developed& d) { return d.deviation(all, luminance); };
  const auto colorNoise = [=](const Developed& d) { return d.deviation(all, [](auto& c) { return c[0] - c[2]; }); };
  const auto falseColor = [](const Developed& d) { return d.mean({0, 0, 96, 96}, colorfulness); };
  const auto stepOver = [](int side) {
    return [=](const Developed& d) { return d.green(47 + side, 30) - d.green(48 - side, 30); };
  };
  const Settings boost{{kVLInputBoostKey, 1}}, smooth{{kVLInputLuminanceNoiseReductionAmountKey, 1}};
  const Effect effects[] = {
      {flat(gray(0.2)), {}, {kVLInputEVKey, 1}, green, 1.99, 2.01},
      {flat(gray(0.2)), {}, {kVLInputBaselineExposureKey, -1}, green, 0.49, 0.51},
      {flat(gray(0.04)), {}, {kVLInputBiasKey, 20}, green, 0.49, 0.51},
      {flat(gray(0.2)), {}, boost[0], green, 2.39, 2.41},
      {flat(gray(0.04)), boost, {kVLInputBoostShadowAmountKey, 2}, green, 1.2, 1.7},
      {flat(gray(0.2)), {}, {kVLInputNeutralTemperatureKey, 9000}, warmth, 1.2, 2},
      {flat(gray(0.2)), {}, {kVLInputNeutralTintKey, 60}, [&](auto& d) { return green(d) / channel(2)(d); }, 0.5, 0.9},
      {flat({0.4, 0.2, 0.05}), boost, {"inputHueMagRY", 1}, green, 1.1, 1.5},
      {flat({0.4, 0.05, 0.2}), boost, {"inputHueMagMR", 1}, channel(2), 0.6, 0.9},
      {flat({0.4, 0.05, 0.2}), boost, {"inputHueMagRY", 1}, channel(2), 0.999, 1.001},
      {bright, {{kVLInputEVKey, 1}}, {kVLInputDisableGamutMapKey, true}, green, 1.89, 1.91},
      {bright, boost, {kVLInputEnableEDRModeKey, 1}, green, 1.15, 1.3},
      {flat(gray(0.2)), {}, {kVLInputLinearSpaceFilter, VLFilter::filterWithName("VLColorInvert")}, green, 3.95, 4.05},
      {noisy, {}, smooth[0], lumaNoise, 0, 0.5},
      {edge, {}, smooth[0], stepOver(2), 0.9, 1.02},
      {noisy, smooth, {kVLInputNoiseReductionDetailAmountKey, 1}, lumaNoise, 1.3, 5},
      {noisy, smooth, {kVLInputEnableChromaticNoiseTrackingKey, false}, lumaNoise, 1.2, 5},
      {noisy, {}, {kVLInputColorNoiseReductionAmountKey, 1}, colorNoise, 0, 0.25},
      {noisy, {}, {kVLInputNoiseReductionAmountKey, 1}, lumaNoise, 0, 0.5},
      {zonePlate, {}, {kVLInputMoireAmountKey, 1}, falseColor, 0, 0.5},
      {edge, {}, {kVLInputNoiseReductionSharpnessAmountKey, 1}, stepOver(1), 1.5, 2.5},
      {edge,
       {{kVLInputNoiseReductionSharpnessAmountKey, 1}},
       {kVLInputEnableSharpeningKey, false},
       stepOver(1),
       0.4,
       0.7},
      {edge, {}, {kVLInputNoiseReductionContrastAmountKey, 1}, stepOver(6), 1.3, 2},
      {halves, {}, {kVLInputLocalToneMapAmountKey, 1}, green, 2, 4},
      {halves,
       {},
       {kVLInputLocalToneMapAmountKey, 1},
       [](auto& d) { return d.green(143, 30) / d.green(40, 30); },
       0.95,
       1.05},
  };
  for (const Effect& effect : effects) {
    SCOPED_TRACE(bwFormat("row %d: %s", int(&effect - effects), effect.setting.key));
    const auto raw = effect.shot.plainFilter();
    for (const auto& [key, value] : effect.before) raw->setValue(value, key);
    const double without = effect.measure(Developed(raw));
    raw->setValue(effect.setting.value, effect.setting.key);
    const double ratio = effect.measure(Developed(raw)) / without;
    EXPECT_GE(ratio, effect.least);
    EXPECT_LE(ratio, effect.most);
  }
}

TEST(RAWPictures, FullChannelsAreRebuiltAndNeverPink) {
  const auto raw = Shot{[](double x, double) { return gray(x / 32); }}.plainFilter();
  raw->setExposure(-2);
  const Developed recovered(raw);
  raw->setHighlightRecoveryEnabled(false);
  const Developed clipped(raw);
  for (int x = 8; x < 90; x++) {
    if (x < 60) EXPECT_NEAR(recovered.green(x, 30), (x + 0.5) / 128, 0.01) << x;
    if (x > 34) EXPECT_NEAR(clipped.green(x, 30), 0.25, 0.002) << x;
    for (const auto* picture : {&recovered, &clipped}) EXPECT_LT(colorfulness(picture->at(x, 30)), 0.03) << x;
  }
}

// Twigs before a sky that is 1 or 2 stops over. The sensor's colours are full at different levels, which means nothing.
TEST(RAWPictures, DarkThingsBeforeFullPixelsStayGray) {
  constexpr LXChromaticity kSun{0.3127, 0.3290}, kBulb{0.44807, 0.40755};
  const struct {
    LXChromaticity light;
    int stops;
    double slope, most = 0.025;
    bool sixBySix = false;
  } cases[] = {{kSun, 1, 0},
               {kSun, 1, 0.5},
               {kSun, 2, 0},
               {kBulb, 1, 0},
               {kBulb, 1, 0.5},
               {kBulb, 2, 0},
               {kSun, 2, 0.5, 0.06, true}};
  for (const auto& [light, stops, slope, most, sixBySix] : cases) {
    const auto twigs = [stops = stops, slope = slope](double x, double y) {
      const double fromMiddle = std::fabs(std::remainder(x + slope * y, 12));
      return gray(std::exp2(stops) * (0.02 + 0.98 / (1 + std::exp((2 - fromMiddle) / 0.25))));
    };
    Shot shot{.scene = twigs, .redSite = stops, .sixBySix = sixBySix, .light = light};
    if (sixBySix) shot.width = shot.height = 512;
    const auto raw = shot.plainFilter();
    raw->setExposure(float(-stops));
    for (const float scale : {1.0f, 0.5f}) {
      raw->setScaleFactor(scale);
      const Developed picture(raw);
      const LXRect inside{4, 4, picture.width - 8.0, picture.height - 8.0};
      const auto color = [](const Color& c) { return encoded(std::ranges::max(c)) - encoded(std::ranges::min(c)); };
      EXPECT_LT(picture.mean(inside, color), most) << stops << " stops, slope " << slope << ", scale " << scale;
    }
  }
}

// A collar on a stage. Green has nearly no detail there, and took that of red, at every second pixel.
TEST(RAWPictures, EdgesInColoredLightHaveNoDots) {
  for (const auto& [lamp, limit] : {std::pair(Color{0.7, 0.02, 0.03}, 0.1), {Color{0.03, 0.03, 0.7}, 0.15}}) {
    const auto collar = [&lamp = lamp](double x, double y) {
      const double light = 0.05 + 0.95 / (1 + std::exp((x - 48 + 0.6 * (y - 32)) / 0.2));
      return Color{light * lamp[0], light * lamp[1], light * lamp[2]};
    };
    Shot shot{.scene = collar};
    const Developed mosaic(shot.plainFilter());
    shot.redSite = -1;
    const Developed full(shot.plainFilter());
    double most = 0;
    for (int y = 4; y < mosaic.height - 4; y++)
      for (int x = 4; x < mosaic.width - 4; x++)
        most = std::max(most, encoded(mosaic.green(x, y)) - encoded(full.green(x, y)));
    EXPECT_LT(most, limit) << lamp[0];
  }
}

// Coloured lights in the dark: no pixel is far from what is around it where each has all colours.
TEST(RAWPictures, SmallThingsInStrongColorsHaveNoDots) {
  constexpr int kSide = 16;
  constexpr Color kLights[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 1, 1}, {1, 0, 1}, {1, 1, 0}};
  const auto lights = [&](double x, double y) {
    const int column = int(x) / kSide, row = int(y) / kSide;
    const double away = std::hypot(x - (column + 0.5) * kSide - 0.3 * row, y - (row + 0.5) * kSide - 0.2 * column);
    const double light = 0.5 / (1 + std::exp((away - 2.5 - row) / 0.35));
    const auto& [r, g, b] = kLights[std::clamp(column, 0, 5)];
    return Color{0.01 + light * r, 0.01 + light * g, 0.01 + light * b};
  };
  Shot shot{.scene = lights};
  const Developed mosaic(shot.plainFilter());
  shot.redSite = -1;
  const Developed full(shot.plainFilter());
  double most = 0;
  for (int y = 4; y < mosaic.height - 4; y++)
    for (int x = 4; x < mosaic.width - 4; x++)
      for (size_t i = 0; i < 3; i++) {
        double least = 1, greatest = 0;
        for (int near = 0; near < 9; near++) {
          const double value = encoded(full.at(x + near % 3 - 1, y + near / 3 - 1)[i]);
          least = std::min(least, value);
          greatest = std::max(greatest, value);
        }
        const double value = encoded(mosaic.at(x, y)[i]);
        most = std::max({most, least - value, value - greatest});
      }
  EXPECT_LT(most, 0.19);
}

// Such as a window by day in a room that lamps light. From left to right the light doubles with every eighth pixel.
TEST(RAWPictures, LightsOfAnotherColorThanTheBalanceFadeToWhiteWithoutASeam) {
  constexpr int kBand = 8;
  const Color lights[] = {{1, 1, 1}, {0.5, 0.5, 1}, {0.75, 0.5, 1}, {1, 0.5, 1}, {1, 0.5, 0.75}, {1, 0.75, 0.5}};
  const Shot shot{.scene =
                      [&](double x, double y) {
                        const auto& light = lights[std::clamp(int(y / kBand), 0, 5)];
                        const double gain = std::exp2(x / 8 - 6);
                        return Color{light[0] * gain, light[1] * gain, light[2] * gain};
                      },
                  .height = 6 * kBand};
  for (const int kelvins : {2500, 3000, 12000}) {
    const auto raw = shot.plainFilter();
    raw->setBoostAmount(1);
    raw->setExposure(2);
    raw->setNeutralTemperature(float(kelvins));
    const Developed picture(raw);
    for (int band = 0; band < 6; band++) {
      double least = 1, seam = 0;
      for (int x = 4; x < 92; x++) {
        const auto c = picture.at(x, band * kBand + 4);
        const double colored = encoded(std::ranges::max(c)) - encoded(std::ranges::min(c));
        if (std::ranges::max(c) > 0.9) least = std::min(least, colored);
        seam = std::max(seam, colored - least);
      }
      EXPECT_LT(seam, 0.15) << kelvins << " K, light " << band;
    }
  }
}

// From left to right the light doubles with every eighth pixel. Bands of nine wavelengths.
TEST(RAWPictures, BlueLightsNeverGetDarkerAsTheyRise) {
  constexpr int kBand = 8;
  const LXTriple spectrum[] = {{0.0143, 0.0004, 0.0679}, {0.0435, 0.0012, 0.2074}, {0.1344, 0.0040, 0.6456},
                               {0.2839, 0.0116, 1.3856}, {0.3483, 0.0230, 1.7471}, {0.3362, 0.0380, 1.7721},
                               {0.2908, 0.0600, 1.6692}, {0.1954, 0.0910, 1.2876}, {0.0956, 0.1390, 0.8130}};
  LXMatrix3 toSRGB;
  LXMatrix3Invert(LXPrimariesToXYZ({{0.64, 0.33}, {0.30, 0.60}, {0.15, 0.06}, {0.3127, 0.3290}}), toSRGB);
  const Shot shot{.scene =
                      [&](double x, double y) {
                        const auto& xyz = spectrum[std::clamp(int(y / kBand), 0, 8)];
                        const auto seen = LXMatrix3Apply(Shot::kXYZToCamera, xyz);
                        const double light = std::exp2(x / 8 - 8) / std::ranges::max(seen);
                        return LXMatrix3Apply(toSRGB, {xyz[0] * light, xyz[1] * light, xyz[2] * light});
                      },
                  .height = 9 * kBand};
  const auto raw = shot.filter();
  for (const char* key : {kVLInputColorNoiseReductionAmountKey, kVLInputNoiseReductionSharpnessAmountKey})
    raw->setValue(0, key);
  for (const int localTone : {0, 1}) {
    raw->setLocalToneMapAmount(float(localTone));
    const Developed picture(raw);
    for (int band = 0; band < 9; band++) {
      double luminous = 0, brightest = 0, drop = 0;
      for (int x = 4; x < 92; x++) {
        const auto color = picture.at(x, band * kBand + 4);
        const double channel = std::min(std::ranges::max(color), 1.0);
        drop = std::max({drop, luminous - luminance(color), brightest - channel});
        luminous = std::max(luminous, luminance(color));
        brightest = std::max(brightest, channel);
      }
      EXPECT_LT(drop, 0.05) << 400 + 10 * band << " nm, local tone " << localTone;
      EXPECT_GT(brightest, 0.7) << 400 + 10 * band << " nm";
    }
  }
}

// A lamp of 460 nm on a wall in the light of bulbs, for which the picture is balanced.
TEST(RAWPictures, BlueLampsHaveNoDarkRings) {
  constexpr LXChromaticity kBulb{0.44807, 0.40755};
  LXMatrix3 toSRGB, toD50;
  LXMatrix3Invert(LXPrimariesToXYZ({{0.64, 0.33}, {0.30, 0.60}, {0.15, 0.06}, {0.3127, 0.3290}}), toSRGB);
  LXMatrix3Invert(LXAdaptationToD50(LXChromaticityToXYZ({0.3127, 0.3290})), toD50);
  const auto toScene =
      LXMatrix3Multiply(toSRGB, LXMatrix3Multiply(toD50, LXAdaptationToD50(LXChromaticityToXYZ(kBulb))));
  const Developed picture(Shot{.scene =
                                   [&](double x, double) {
                                     const double lamp = 5 * std::exp(-std::pow(x / 25, 2));
                                     const auto color =
                                         LXMatrix3Apply(toScene, {0.29 * lamp, 0.06 * lamp, 1.67 * lamp});
                                     return Color{color[0] + 0.1, color[1] + 0.1, color[2] + 0.1};
                                   },
                               .light = kBulb}
                              .filter());
  const double wall = luminance(picture.at(92, 30));
  for (int x = 2; x < 92; x++) EXPECT_GT(luminance(picture.at(x, 30)) / wall, 0.75) << x;
}

// A flower that is brighter from left to right, by a hundredth with each pixel.
TEST(RAWPictures, BrightColorsFadeWithoutOutlines) {
  for (const Color& flower : {Color{1, 0.35, 0.8}, Color{1, 0.8, 0.1}, Color{0.9, 0.5, 1}, Color{1, 0.6, 0.4}}) {
    const auto raw = Shot{.scene =
                              [&](double x, double) {
                                const double light = 0.5 * std::pow(1.01, x);
                                return Color{flower[0] * light, flower[1] * light, flower[2] * light};
                              },
                          .width = 256}
                         .plainFilter();
    raw->setExposure(-2);
    const Developed picture(raw);
    double steepest = 0;
    for (int x = 4; x < 250; x++)
      for (size_t c = 0; c < 3; c++)
        steepest = std::max(steepest, std::fabs(picture.at(x + 1, 30)[c] / picture.at(x, 30)[c] - 1));
    EXPECT_LT(steepest, 0.08) << flower[1];
  }
}

TEST(RAWPictures, NoiseReductionLeavesNoSpecks) {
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

// A phone's sensor has far more noise than its ISO number lets expect.
TEST(RAWPictures, TheNoiseThatAFileTellsIsReducedAndItsEdgesStaySharp) {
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

// Most of it at a high sensitivity, and all of it if a file tells that it has next to no noise, as where it was made of
// many shots or by a program that took the noise out.
TEST(RAWPictures, NoiseReductionLeavesTexture) {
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

// Real sensors have more pixels far off than their noise would explain. In lightened shadows dark ones are specks, but
// no star may go with them.
TEST(RAWPictures, PixelsBelowTheNoiseDontShowButFaintStarsDo) {
  constexpr int kApart = 12, kMiddle = 6;
  const auto isMiddle = [](int x, int y) { return x % kApart == kMiddle && y % kApart == kMiddle; };
  Shot shot{.scene = [](double, double) { return gray(0.03); },
            .width = 384,
            .height = 252,
            .sensitivity = 1600,
            .noise = 0.01};
  const auto rise = [&] {  // of the pixels in question above their surroundings, in roots of light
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

// Blue is weak in the light of candles, so most of the noise is in it. There the sensor has less than its noise is.
TEST(RAWPictures, NoiseTintsNoShadows) {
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

TEST(RAWPictures, StarsHaveNoBlackSkyAroundThem) {
  const auto star = [](double x, double y) {
    return gray(0.002 + 4 * std::exp(-std::pow(std::hypot(x - 96, y - 64) / 2, 2)));
  };
  const Shot shot{.scene = star, .width = 192, .height = 128, .sensitivity = 3200, .noise = 0.01};
  const auto raw = shot.filter();
  raw->setSharpnessAmount(1);
  const Developed picture(raw);
  EXPECT_NEAR(picture.mean({104, 48, 16, 32}, luminance) / picture.mean({8, 8, 24, 112}, luminance), 1, 0.1);
}

// A window in a dark room, at an edge as lenses draw it. It is as bright as 200 times the room.
TEST(RAWPictures, BrightEdgesHaveNeitherHazeNorBlackLinesBesideThem) {
  Shot shot{.scene = [](double x, double) { return gray(0.005 + 1 / (1 + std::exp((100 - x) / 0.5))); },
            .width = 192,
            .height = 128};
  const auto raw = shot.filter();
  raw->setSharpnessAmount(1);
  raw->setExposure(3);
  const Developed sharp(raw);
  for (int x = 90; x < 100; x++) EXPECT_GT(sharp.green(x, 60) / sharp.green(40, 60), 0.4) << x;

  shot.sensitivity = 12800;
  shot.noise = 0.03;
  const Developed noisy(shot.filter());
  EXPECT_LT(noisy.mean({84, 4, 8, 120}, luminance) / noisy.mean({8, 4, 40, 120}, luminance), 1.2);
}

// From left to right the light doubles with every eighth pixel. The sensor is full at 72.
TEST(RAWPictures, FullPixelsAreWhiteInEveryBalance) {
  const auto raw = Shot{[](double x, double) { return gray(std::exp2(x / 8 - 9)); }}.filter();
  for (const float kelvins : {1000.0f, 2000.0f, 3000.0f, 25000.0f})
    for (const float tint : {-150.0f, 0.0f, 100.0f, 150.0f}) {
      raw->setNeutralTemperature(kelvins);
      raw->setNeutralTint(tint);
      EXPECT_LT(colorfulness(Developed(raw).at(92, 30)), 0.1) << kelvins << " K, " << tint;
    }
}

TEST(RAWPictures, LocalToneMappingIsTheSameInEverySize) {
  const auto developed = [](int size) {
    const Shot shot{.scene = [=](double x, double) { return gray(x < 250 * size ? 0.02 : 0.5 + x / size / 2000); },
                    .width = 400 * size,
                    .height = 60 * size};
    const auto raw = shot.plainFilter();
    raw->setValue(1, kVLInputLocalToneMapAmountKey);
    return Developed(raw);
  };
  const Developed small = developed(1), large = developed(4);
  for (int x = 10; x < 400; x += 20) EXPECT_NEAR(large.green(4 * x + 2, 120) / small.green(x, 30), 1, 0.03) << x;
}

TEST(RAWPictures, TheFilesCorrectionsStraightenAndEvenOut) {
  // A line at y = 20, through a lens that draws the corners in by 6 % and takes a third of their light.
  const auto scene = [](double x, double y) {
    const double u = (x - 120) / 150, v = (y - 90) / 150, bent = std::hypot(u, v);
    double r = bent;
    for (int i = 0; i < 10; i++) r = bent / (1 - 0.06 * r * r);
    return gray((0.1 + 0.5 * std::exp(-std::pow((90 + 150 * v * r / bent - 20) / 3, 2))) / (1 + 0.5 * bent * bent));
  };
  Shot shot{.scene = scene,
            .width = 240,
            .height = 180,
            .demosaicedOpcodes = opcode(1, {1}, {1, -0.06, 0, 0, 0, 0, 0.5, 0.5})};
  shot.linearOpcodes = opcode(3, {}, {0.5, 0, 0, 0, 0, 0.5, 0.5});
  const auto lineAt = [](const Developed& d, int x) {
    double sum = 0, weights = 0;
    for (int y = 8; y < 36; y++) sum += (y + 0.5) * std::pow(d.green(x, y), 4), weights += std::pow(d.green(x, y), 4);
    return sum / weights;
  };
  const auto raw = shot.plainFilter();
  ASSERT_TRUE(raw->isLensCorrectionSupported() && raw->isLensCorrectionEnabled());
  const Developed corrected(raw);
  for (const int x : {2, 60, 120, 237}) {
    EXPECT_NEAR(lineAt(corrected, x), 20, 0.5) << x;
    EXPECT_NEAR(corrected.green(x, 177), 0.1, 0.002) << x;
  }
  raw->setLensCorrectionEnabled(false);
  EXPECT_GT(lineAt(Developed(raw), 2), 22);

  // Where the lens pushes outwards the picture is enlarged, not smeared: a ramp keeps rising up to the edge.
  const Developed filled(Shot{.scene = [](double x, double) { return gray(x / 120); },
                              .demosaicedOpcodes = opcode(1, {1}, {1, 0.2, 0, 0, 0, 0, 0.5, 0.5})}
                             .plainFilter());
  EXPECT_GT(filled.green(94, 0) - filled.green(91, 0), 0.02);

  // A gain map of two points, from 1 at the left to 2 at the right.
  const Developed evened(Shot{.scene = [](double x, double) { return gray(0.4 / (1 + x / 96)); },
                              .linearOpcodes = opcode(9, {0, 0, 64, 96, 0, 1, 1, 1, 1, 2}, {1, 1, 0, 0}, {1}, {1, 2})}
                             .plainFilter());
  for (const int x : {4, 48, 90}) EXPECT_NEAR(evened.green(x, 30), 0.4, 0.004);
}

TEST(RAWPictures, FisheyesAreMadeStraight) {
  const auto scene = [](double x, double y) { return gray(0.1 + x / 400 + y / 400); };
  const Developed picture(
      Shot{.scene = scene, .demosaicedOpcodes = opcode(2, {1}, {1, -0.1, 0, 0, 0.5, 0.5})}.plainFilter());
  for (const int x : {3, 48, 80})
    for (const int y : {2, 30, 60}) {
      const double u = x + 0.5 - 48, v = y + 0.5 - 32, radius = std::hypot(u, v) / std::hypot(48, 32);
      const double angle = std::atan(radius), drawn = (angle - 0.1 * std::pow(angle, 3)) / radius;
      EXPECT_NEAR(picture.green(x, y), scene(48 + u * drawn, 32 + v * drawn)[1], 0.002) << x << ' ' << y;
    }
}

// A list gives what another one gives that does the same otherwise.
TEST(RAWPictures, CorrectionsForTheSameLensAddUp) {
  const auto warp = [](double whole, double square) { return opcode(1, {1}, {whole, square, 0, 0, 0, 0, 0.5, 0.5}); };
  const auto vignette = [](double square, double fourth) { return opcode(3, {}, {square, fourth, 0, 0, 0, 0.5, 0.5}); };
  const std::pair<std::vector<uint8_t>, std::vector<uint8_t>> cases[] = {
      {listOf(warp(0.9, 0), warp(1, -0.06)), warp(0.9, -0.054)},
      {listOf(warp(1, -0.06), warp(0.9, 0)), warp(0.9, -0.06 * 0.9 * 0.9 * 0.9)},
      {listOf(vignette(0.5, 0), vignette(0.2, 0)), vignette(0.7, 0.1)},
      {listOf(warp(0.9, 0), vignette(0.5, 0)), listOf(vignette(0.5 / 0.81, 0), warp(0.9, 0))},
      {listOf(listOf(vignette(0.5, 0), warp(0.9, 0)), vignette(0.2, 0)),
       listOf(vignette(0.5, 0), listOf(vignette(0.2 / 0.81, 0), warp(0.9, 0)))}};
  Shot shot{.scene = [](double x, double y) { return gray(0.1 + x / 400 + y / 400); }};
  for (const auto& [two, one] : cases) {
    shot.demosaicedOpcodes = one;
    const Developed expected(shot.plainFilter());
    shot.demosaicedOpcodes = two;
    EXPECT_LT(expected.largestDifference(Developed(shot.plainFilter())), 0.001);
  }
}

TEST(RAWPictures, ScalesAreWholeAndDraftsLeaveNoTrace) {
  const Shot shot{.scene = chart, .width = 101, .height = 67};
  const auto raw = shot.filter();
  for (const bool draft : {false, true})
    for (const auto& [scale, width, height] : {std::tuple{0.25f, 25, 17}, {0.3f, 30, 20}, {0.75f, 76, 50}}) {
      raw->setDraftModeEnabled(draft);
      raw->setScaleFactor(scale);
      const Developed picture(raw);
      EXPECT_EQ(std::pair(picture.width, picture.height), std::pair(width, height));
      EXPECT_NEAR(picture.pixels.back()[3], 1, 1e-3);
      EXPECT_EQ(raw->nativeSize().width, 101);
    }
  raw->setScaleFactor(-1);
  EXPECT_TRUE(LXRectIsEmpty(raw->outputImage()->extent()));
  raw->setScaleFactor(2);
  EXPECT_EQ(Developed(raw).largestDifference(Developed(shot.filter())), 0);
}

// From left to right the light doubles with every tenth pixel, and the sensor is full at 90.
TEST(RAWPictures, ShadowsAreDeepAndBrightenedSkiesKeepTheirClouds) {
  const auto lightAt = [](double x) { return std::exp2(x / 10 - 9); };
  const auto raw = Shot{[&](double x, double) { return gray(lightAt(x)); }}.filter();
  EXPECT_LT(Developed(raw).green(15, 30), 0.7 * lightAt(15.5));
  for (const float baseline : {0.0f, 1.0f, 2.65f}) {
    raw->setBaselineExposure(baseline);
    const Developed picture(raw);
    for (int x = 5; x < 84; x += 4)
      EXPECT_GT(encoded(picture.green(x + 4, 30)) - encoded(picture.green(x, 30)), 0.002) << baseline << " " << x;
    // They don't burn out as soon as either setting leaves its end.
    raw->setExtendedDynamicRangeAmount(0.01f);
    EXPECT_LT(picture.largestDifference(Developed(raw)), 0.03) << baseline;
    raw->setExtendedDynamicRangeAmount(0);
    raw->setBaselineExposure(baseline + 0.001f);
    EXPECT_LT(picture.largestDifference(Developed(raw)), 0.003) << baseline;
  }
}

TEST(RAWPictures, DraftsHaveNoColoredEdges) {
  const auto colored = [](const Scene& scene, int redSite) {
    const auto raw = Shot{.scene = scene, .redSite = redSite}.plainFilter();
    raw->setDraftModeEnabled(true);
    raw->setScaleFactor(0.5);
    return Developed(raw).mean({2, 2, 44, 28}, colorfulness);
  };
  for (int site = 0; site < 4; site++) {
    const auto stripes = [](double x, double y) { return gray(std::fmod(x + 0.02 * y, 13) < 6 ? 0.02 : 0.6); };
    EXPECT_LT(colored(stripes, site), 0.03) << site;
    for (int angle = 0; angle < 180; angle += 20) {  // thin lines, as letters have them
      const double c = std::cos(angle * M_PI / 180), s = std::sin(angle * M_PI / 180);
      const auto lines = [=](double x, double y) {
        return gray(0.8 - 0.75 * std::exp(-std::pow((std::fmod(x * c + y * s + 110, 11) - 5.5) / 0.9, 2)));
      };
      EXPECT_LT(colored(lines, site), 0.085) << site << ", " << angle;
    }
  }
}

TEST(RAWPictures, PiecesAndRenderersAgreeWithEveryStageAtWork) {
  const auto raw = Shot{.scene = chart,
                        .width = 300,
                        .margin = 3,
                        .sensitivity = 1600,
                        .noise = 0.005,
                        .demosaicedOpcodes = opcode(1, {1}, {1, -0.06, 0, 0, 0.01, 0.01, 0.4, 0.5})}
                       .filter();
  for (const char* key :
       {kVLInputNoiseReductionAmountKey, kVLInputMoireAmountKey, kVLInputNoiseReductionContrastAmountKey,
        kVLInputLocalToneMapAmountKey, "inputHueMagYG", kVLInputEVKey, kVLInputBaselineExposureKey, kVLInputBiasKey})
    raw->setValue(0.5, key);
  const auto image = raw->outputImage();
  const Developed whole(image);
  for (const char* space : {kLXColorSpaceSRGB, kLXColorSpaceDisplayP3}) {
    const auto working = LXColorSpaceCreateWithName(space);
    EXPECT_LT(whole.largestDifference(Developed(image, {{kVLContextWorkingColorSpace, working}})), 0.01) << space;
  }
  EXPECT_LT(whole.largestDifference(Developed(image, {{kVLContextUseSoftwareRenderer, 2}})), 0.01);
  for (const LXRect rect : {LXRect{0, 0, 21, 13}, {37, 21, 40, 30}, {280, 50, 20, 14}}) {
    const Developed piece(image->imageByCroppingToRect(rect));
    double largest = 0;
    for (int y = 0; y < piece.height; y++)
      for (int x = 0; x < piece.width; x++)
        largest = std::max(
            largest, std::fabs(piece.green(x, y) - whole.green(int(rect.x) + x, 64 - int(rect.y + rect.height) + y)));
    EXPECT_LT(largest, 0.002) << rect.x;
  }
}

TEST(RAWPictures, ShadowsSurviveAContextOfEightBits) {
  const auto raw = Shot{[](double x, double) { return gray(x / 4000); }}.filter();
  raw->setExposure(4);
  const auto image = raw->outputImage();
  EXPECT_LT(Developed(image).largestDifference(Developed(image, {{kVLContextWorkingFormat, kVLFormatRGBA8}})), 0.01);
}

}  // namespace
