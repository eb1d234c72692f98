// The corrections that a DNG file asks for: those of its values, its colours and the lens.
#include "chart.h"
#include "support/log-capture.h"

namespace {

TEST(RAWImages, CorrectionsThatArentAppliedAreLogged) {
  const LogCapture log;
  const Shot shot{.scene = chart, .storedOpcodes = opcode(6, {0, 0, 64, 96}, {})};
  expectChart(Developed(shot.plainFilter()));
  EXPECT_TRUE(log.has("TrimBounds"));
}

// These corrections come before black subtraction and the file's linearization table. One of them may mark bad pixels
// that the next one fills.
TEST(RAWImages, StoredValuesAreCorrectedOneAfterAnother) {
  const auto opcodeWith = [](uint32_t id, uint32_t count, const std::vector<double>& reals,
                             const std::vector<uint32_t>& wholes = {}, const std::vector<float>& singles = {}) {
    return opcode(id, {0, 0, 99, 99, 0, 3, 1, 1, count}, reals, wholes, singles);
  };
  const auto isBad = [](int x, int y) { return x % 11 == 5 && y % 7 == 3; };
  std::vector<double> fourfold;
  std::vector<uint32_t> table;  // two 16-bit entries in each
  std::vector<float> scales, deltas;
  for (uint32_t i = 0; i < 4096; i++) fourfold.push_back(4 * i);
  // Each number holds two entries, the earlier one in its upper half. The table multiplies by 4,
  // except that its last entry, for 4095, is 9. As 9 isn't a multiple of 4, no other entry has it,
  // and the next correction can take 9 as the mark of a bad pixel.
  for (uint32_t i = 0; i < 4096; i += 2) table.push_back(4 * i << 16 | (i == 4094 ? 9 : 4 * (i + 1)));
  for (int i = 0; i < 99; i++) {
    scales.push_back(float(1 + i / 50.0));
    deltas.push_back(float(-10 * i / 65535.0));
  }
  const auto inverted = opcodeWith(8, 1, {1, -1});
  const struct {
    const char* name;
    std::vector<uint8_t> opcodes;
    // Gives what the file has to hold so that the corrections lead back to v. For ScalePerRow, row
    // 50 stores v / 2 and is then multiplied by 1 + 50 / 50 = 2. In the last case, a v of 8000 is
    // stored as 63535, which the polynomial turns into 2000 and the file's table into 8000. In the
    // other order, 63535 would lie beyond the table's 4096 entries.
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
  // 4 means the 6 × 6 mosaic: it sets `sixBySix`, and 4 % 4 leaves 0 as the red site. In C++, -1 %
  // 4 is still -1, so the sensor without a mosaic stays what it is.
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

TEST(RAWImages, CurvesAndFactorsOfRowsAndColumnsAreApplied) {
  // Depends on the whole part of the position, so that all points of a row or column share one
  // factor, between 0.6 and 1.4. The corrections get the inverse, which makes the image even
  // again.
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
  std::vector<uint32_t> doubling;  // two 16-bit entries in each
  for (uint32_t i = 0; i < 256; i += 2) doubling.push_back(2 * i << 16 | 2 * (i + 1));
  // The table of MapTable has only 256 entries. 0.003 of 65535 is about 197 and lies within it,
  // while 0.2 would be about 13107 and lie beyond it.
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
  // The case "too few" has 63 factors for the 64 rows of its area. Such a correction must be left
  // out: if it were applied, the flat scene would get stripes.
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
    // Exchanging x and y tells rows from columns: with the correction of rows, (60, 28) is in an
    // unchanged row, although column 60 would be raised.
    EXPECT_NEAR(picture.green(perRow ? 60 : 28, perRow ? 28 : 60), 0.2, 0.001);
    EXPECT_GT(picture.green(perRow ? 28 : 60, perRow ? 60 : 28), 0.24);
  }
}

TEST(RAWImages, CurvesMayApplyToOneChannelOfTheDemosaicedImage) {
  for (const uint32_t plane : {0, 1, 2})
    for (const int sensor : {-1, 0, 1, 2, 3, 4}) {
      SCOPED_TRACE(testing::Message() << plane << " " << sensor);
      Shot shot{.scene = [](double, double) { return gray(0.2); }, .redSite = sensor % 4, .sixBySix = sensor == 4};
      // Reads the channels as the camera has them. After a conversion to other primaries, halving
      // one channel would change the others too. The lambda refers to `shot`, so its second call
      // sees the correction that was added in between.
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

// Phones store such maps in their files. A map applies to the sensor's light, and so to every kind of image.
TEST(RAWImages, GainMapsApplyToEverySensorAndToFinishedImages) {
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
      // The map rises from 1 at the left to 2 at the right, which cancels the scene's 1 / (1 + x /
      // 96). Only the ratio of both sides is compared, since the finished image may have another
      // brightness.
      EXPECT_NEAR(picture.green(90, 30) / picture.green(5, 30), 1, 0.02);
      for (const int x : {5, 90}) EXPECT_LT(colorfulness(picture.at(x, 30)), 0.02);
    }
  }
}

TEST(RAWImages, LensCorrectionsStraightenLinesAndBrightenCorners) {
  // A line at y = 20, through a lens that draws the corners in by 6 % and takes a third of their light.
  const auto scene = [](double x, double y) {
    const double u = (x - 120) / 150, v = (y - 90) / 150, bent = std::hypot(u, v);
    double r = bent;
    // Solves r * (1 - 0.06 * r * r) = bent by repeated insertion, as the correction leads from the
    // straight radius to the bent one, and the scene needs the reverse. In a corner, where bent is
    // 1, r settles at about 1.074.
    for (int i = 0; i < 10; i++) r = bent / (1 - 0.06 * r * r);
    return gray((0.1 + 0.5 * std::exp(-std::pow((90 + 150 * v * r / bent - 20) / 3, 2))) / (1 + 0.5 * bent * bent));
  };
  Shot shot{.scene = scene,
            .width = 240,
            .height = 180,
            .demosaicedOpcodes = opcode(1, {1}, {1, -0.06, 0, 0, 0, 0, 0.5, 0.5})};
  // The scene darkens by the bent radius, so this correction has to come before the lines are
  // straightened. It is therefore in the earlier of the two lists.
  shot.linearOpcodes = opcode(3, {}, {0.5, 0, 0, 0, 0, 0.5, 0.5});
  const auto lineAt = [](const Developed& d, int x) {
    double sum = 0, weights = 0;
    // The fourth power lets the line outweigh its background: 0.6 against 0.1 becomes 1296 to 1.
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

  // Where the correction moves pixels outwards, the image is enlarged, not smeared: a ramp keeps rising up to the edge.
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

TEST(RAWImages, FisheyeImagesAreStraightened) {
  const auto scene = [](double x, double y) { return gray(0.1 + x / 400 + y / 400); };
  const Developed picture(
      Shot{.scene = scene, .demosaicedOpcodes = opcode(2, {1}, {1, -0.1, 0, 0, 0.5, 0.5})}.plainFilter());
  for (const int x : {3, 48, 80})
    for (const int y : {2, 30, 60}) {
      const double u = x + 0.5 - 48, v = y + 0.5 - 32, radius = std::hypot(u, v) / std::hypot(48, 32);
      // The ratio of the radius in the lens's image to the one in the straightened image. The
      // scene's even slope turns a wrong position into a wrong brightness: 0.002 is 0.8 pixels
      // along one axis.
      const double angle = std::atan(radius), drawn = (angle - 0.1 * std::pow(angle, 3)) / radius;
      EXPECT_NEAR(picture.green(x, y), scene(48 + u * drawn, 32 + v * drawn)[1], 0.002) << x << ' ' << y;
    }
}

// Each pair of lists must have the same result: the first has two corrections, and the second one that is equal to
// both.
TEST(RAWImages, CorrectionsForTheSameLensAddUp) {
  const auto warp = [](double whole, double square) { return opcode(1, {1}, {whole, square, 0, 0, 0, 0, 0.5, 0.5}); };
  const auto vignette = [](double square, double fourth) { return opcode(3, {}, {square, fourth, 0, 0, 0, 0.5, 0.5}); };
  // A warp gives, for each radius of its result, the radius where it reads. In the first pair, the
  // second warp reads at r - 0.06r³ from a picture that was itself read at 0.9 times that, hence
  // 0.9r - 0.054r³. Vignettes multiply: (1 + 0.5r²)(1 + 0.2r²) = 1 + 0.7r² + 0.1r⁴. A vignette
  // that moves before a warp of 0.9 sees radii that are smaller by this factor, so its square term
  // is divided by 0.81.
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

}  // namespace
