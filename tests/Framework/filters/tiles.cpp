// Each pattern is described by one cell of the image, and by the moves that map the pattern onto itself. A pixel shows
// the position in that cell to which these moves lead.
#include <numbers>

#include "warps.h"

namespace VL::warps {
namespace {

// Neither the width nor the centre is a whole number of pixels, so the edges of cells fall between
// pixels.
constexpr double kPi = std::numbers::pi, kWidth = 37.3, kAngle = 0.3;
constexpr Place kCenter{21.25, 33.125}, kI{0, 1};

// Positive if b points to the left of a, negative if to the right: cross(1, i) is 1.
double cross(Place a, Place b) { return (conj(a) * b).imag(); }
// Dividing by b - a turns the line through a and b into the real axis, where conj() is the
// reflection. For a = 0 and b = 1, 0.5 - 0.2i becomes 0.5 + 0.2i.
Place mirrored(Place p, Place a, Place b) { return a + conj((p - a) / (b - a)) * (b - a); }

using Move = std::function<Place(Place)>;
Move turn(Place about, double angle) {
  return [=](Place p) { return about + (p - about) * std::polar(1.0, angle); };
}
Move step(Place by) {
  return [=](Place p) { return p + by; };
}

// The corners are in counter-clockwise order. Beyond each edge lies a copy of the cell, from which the edge's move
// leads back. Without moves, the edges are mirrors.
struct Pattern {
  // Edge i leads from corner i to the next one, and moves[i] belongs to that edge. If there are
  // moves, there must be as many as corners.
  std::vector<Place> corners;
  std::vector<Move> moves = {};

  // Brings a point into the cell by crossing, again and again, the edge that it is farthest
  // beyond. In the unit square with steps, 2.3 + 0.5i is 1.3 beyond the right edge, and gets to
  // 0.3 + 0.5i after two crossings. The loop has no limit, so the moves must lead towards the
  // cell.
  Place fold(Place p, int* crossings = nullptr) const {
    for (int count = 0;; ++count) {
      size_t edge = 0;
      double farthest = 0;
      const auto end = [&](size_t i) { return corners[(i + 1) % corners.size()]; };
      // As the corners run counter-clockwise, a point outside lies to the right of an edge, where
      // this cross product is positive. Division by the edge's length makes it a distance, so that
      // long edges don't win over short ones.
      for (size_t i = 0; i < corners.size(); ++i)
        if (const double beyond = cross(p - corners[i], end(i) - corners[i]) / abs(end(i) - corners[i]);
            beyond > farthest)
          farthest = beyond, edge = i;
      if (crossings) *crossings = count;
      // Without a tolerance, rounding could send a point on an edge back and forth between two
      // copies.
      if (farthest < 1e-9) return p;
      p = moves.empty() ? mirrored(p, corners[edge], end(edge)) : moves[edge](p);
    }
  }
};

// Patterns have their centre at 0, and an edge of their cell leads from there to 1.
const Place kUnit = std::polar(kWidth, kAngle);
// Dividing by kUnit undoes the pattern's angle and width, so the fold works on cells with an edge
// of length 1. The multiplication brings them back.
Move placed(const Move& fold) {
  return [=](Place p) { return kCenter + fold((p - kCenter) / kUnit) * kUnit; };
}
Ref<BWDictionary> lattice(double width = kWidth) {
  return {{"inputCenter", vector(kCenter)}, {"inputAngle", kAngle}, {"inputWidth", width}};
}

TEST(Tiles, HaveTheSymmetryOfTheirNames) {
  // The points 0, down and up form a triangle with sides of 1, and its centroid lies on the real
  // axis at 0.577.
  const Place up = std::polar(1.0, kPi / 6), down = conj(up), centroid = 1 / std::sqrt(3.0);
  // All three sides are 0.577 long, and there are no moves, so each of them is a mirror.
  const Pattern triangle{{centroid, 2.0 * centroid, up}};
  // Mirrors at the vertical line through x, and shifts by half of the cell's height of 2. The sign
  // keeps the point between 0 and 2: glide(1) takes 1.2 + 0.5i to 0.8 + 1.5i, and 1.2 + 1.5i to
  // 0.8 + 0.5i.
  const auto glide = [](double x) { return [=](Place p) { return 2 * x - conj(p) + (p.imag() < 1 ? kI : -kI); }; };
  const std::pair<const char*, Pattern> cases[] = {
      {"VLFourfoldTranslatedTile", {{0, 1, 1.0 + kI, kI}, {step(kI), step(-1), step(-kI), step(1)}}},
      {"VLFourfoldRotatedTile",
       {{0, 1, 1.0 + kI, kI},
        {turn(0, kPi / 2), turn(1.0 + kI, -kPi / 2), turn(1.0 + kI, kPi / 2), turn(0, -kPi / 2)}}},
      {"VLSixfoldRotatedTile",
       {{0, down / 2.0, centroid, up / 2.0},
        {turn(0, kPi / 3), turn(centroid, -2 * kPi / 3), turn(centroid, 2 * kPi / 3), turn(0, -kPi / 3)}}},
      {"VLGlideReflectedTile",
       {{0, 1, 1.0 + 2.0 * kI, 2.0 * kI}, {step(2.0 * kI), glide(1), step(-2.0 * kI), glide(0)}}},
      {"VLFourfoldReflectedTile", {{0, 1, 1.0 + kI, kI}}},
      {"VLParallelogramTile", {{0, 1, 1.0 + kI, kI}}},
      {"VLEightfoldReflectedTile", {{0, 0.5, 0.5 + 0.5 * kI}}},
      {"VLSixfoldReflectedTile", triangle},
      {"VLTriangleTile", triangle},
      {"VLTwelvefoldReflectedTile", {{0, centroid, up / 2.0}}},
  };
  for (const auto& [name, pattern] : cases) {
    expectWarp({name, lattice(), placed([&](Place p) { return pattern.fold(p); })});
    // With cells of a twentieth of a pixel, the pattern can't be shown, and all pixels get the
    // colour at (21.5, 33.5). This is the middle of the pixel that contains kCenter.
    expectPicture(places()->imageByApplyingFilter(name, lattice(0.05)), {-200, 300, 8, 8},
                  [](int, int) { return placeColor({21.5, 33.5}); });
  }
  // The base class has no pattern, but shows one colour if the cells are no larger than a pixel.
  EXPECT_FALSE(places()->imageByApplyingFilter("VLTile2Filter", lattice()));
  expectPicture(places()->imageByApplyingFilter("VLTile2Filter", lattice(0.9)), {-200, 300, 8, 8},
                [](int, int) { return placeColor({21.5, 33.5}); });
}

TEST(Tiles, LeanWithTheAcuteAngle) {
  for (const double acute : {1.0, -2.2})
    for (const std::string name : {"VLFourfoldTranslatedTile", "VLFourfoldReflectedTile", "VLParallelogramTile"}) {
      const auto inputs = lattice();
      inputs->set("inputAcuteAngle", acute);
      // A position along one side of the cell, in units of that side. Translated cells start again
      // at each whole number, so 1.3 becomes 0.3. Mirrored ones run back, so 1.3 becomes 0.7.
      const auto wave = [&](double t) {
        return name == "VLFourfoldTranslatedTile" ? t - std::floor(t) : std::abs(std::remainder(t, 2));
      };
      expectWarp({name.c_str(), inputs, placed([&](Place p) {
                    const Place edge = std::polar(1.0, acute);
                    // Splits p into a part along the real axis and a part along the leaning edge.
                    // This needs an edge that isn't parallel to the axis, so the acute angle must
                    // not be a multiple of pi.
                    const double along = p.imag() / edge.imag();
                    return wave((p - along * edge).real()) + wave(along) * edge;
                  })});
    }
}

TEST(Tiles, EachMirrorOfATriangleDarkens) {
  Pattern triangle;
  // A triangle with sides of 60 has its corners 60 / √3 = 34.6 from its centre. Steps of a third
  // of a turn give them in the counter-clockwise order that fold() needs.
  for (const int k : {0, 1, 2})
    triangle.corners.push_back(kCenter + std::polar(60 / std::sqrt(3.0), kAngle + kPi / 2 + k * 2 * kPi / 3));
  for (const double decay : {0.8, 0.0})
    expectWarp({"VLTriangleKaleidoscope",
                {{"inputPoint", vector(kCenter)}, {"inputRotation", kAngle}, {"inputSize", 60}, {"inputDecay", decay}},
                [&](Place p) { return triangle.fold(p); },
                [&](Place p) {
                  int crossings = 0;
                  triangle.fold(p, &crossings);
                  // After two mirrors, a decay of 0.8 leaves 0.64 of the light. With a decay of 0,
                  // only the triangle itself stays lit, as pow(0, 0) is 1. Alpha doesn't decay.
                  const float light = float(std::pow(decay, crossings));
                  return vec4{light, light, light, 1};
                }});
  // With a decay above 1, each of countless mirrors adds light. Transparent pixels stay transparent all the same.
  expectPicture(
      places()->imageByApplyingFilter("VLTriangleKaleidoscope",
                                      {{"inputPoint", LXPoint{-300, -300}}, {"inputSize", 0.01}, {"inputDecay", 1.2}}),
      {0, 0, 8, 8}, [](int, int) { return vec4{}; });
}

TEST(Tiles, Kaleidoscope) {
  // Counts are rounded down, and are at least 1: 6.7 gives 6 wedges, and -3 gives one.
  for (const auto [count, wedges] : {std::pair{6.7, 6.0}, {2, 2}, {-3, 1}, {1e20, 1e20}})
    for (const double angle : {0.3, -2.0})
      expectWarp({"VLKaleidoscope",
                  {{"inputCenter", vector(kCenter)}, {"inputCount", count}, {"inputAngle", angle}},
                  [=](Place p) {
                    // With 6 wedges the pattern repeats every 60 degrees, and each repetition has
                    // a mirror in its middle. A point 50 degrees from the start is 10 degrees
                    // before the next repetition, so it shows what lies at 10 degrees.
                    const double within = std::abs(std::remainder(arg(p - kCenter) - angle, 2 * kPi / wedges));
                    return kCenter + std::polar(abs(p - kCenter), angle + within);
                  }});
  const auto extent = [](Place center) {
    return testPicture(100, 100)->imageByApplyingFilter("VLKaleidoscope", {{"inputCenter", vector(center)}})->extent();
  };
  EXPECT_EQ(extent({50, 50}), (LXRect{-8, -8, 116, 116}));  // the wedge leaves the image after 57.7 pixels
  // The wedge starts beyond the image's corner and doesn't meet the image, so there is nothing to
  // repeat.
  EXPECT_TRUE(LXRectIsEmpty(extent({150, 150})));

  // Thin wedges cross the image's edge between pixels.
  const auto thin =
      picture(40, 30, [](int, int) { return vec4{1, 1, 1, 1}; })
          ->imageByApplyingFilter("VLKaleidoscope",
                                  {{"inputCenter", LXPoint{22.81, 27.84}}, {"inputCount", 56}, {"inputAngle", 2.94}});
  // The loop below only makes sense if column 38 is the first one outside the extent.
  ASSERT_EQ(LXRectGetMaxX(thin->extent()), 38);
  const auto page =
      rendered(Renderer::Software, thin->imageByCompositingOverImage(VLImage::clearImage()), {0, 0, 50, 50});
  for (int y = 0; y < 50; y++) EXPECT_EQ(page.at(38, y).w, 0) << y;
}

// An image that is longer than any texture is tiled like others, also where its ends meet.
TEST(Tiles, OfAnyLength) {
  constexpr int kLength = 40000;
  // Adding kLength makes the remainder positive: -1 becomes 39999, the other end of the tile.
  const auto level = [](int i) { return vec4{float((i % kLength + kLength) % kLength) / kLength, 0.5f, 0.25f, 1}; };
  for (const bool across : {true, false}) {
    const auto tile =
        picture(across ? kLength : 3, across ? 3 : kLength, [&](int x, int y) { return level(across ? x : y); });
    // Each range is 16 long. The first and the last have a seam between two copies in their
    // middle, and the second lies halfway along the tile.
    for (const int from : {-8, kLength / 2 - 8, kLength - 8})
      expectPicture(
          tile->imageByApplyingFilter("VLAffineTile", {{"inputTransform", LXAffineTransform{1, 0, 0, 1, 0, 0}}}),
          across ? LXRect{double(from), 0, 16, 5} : LXRect{0, double(from), 5, 16},
          [&](int x, int y) { return level(across ? x : y); }, 1e-3f);
  }
  // The ends also meet if the tile is 200 million pixels wide.
  const vec4 first{1, 0, 0, 1}, last{0, 0, 1, 1};
  // Only the first pixel differs, so each pixel left of or below the origin must come from the far
  // end of a neighbouring copy.
  const auto endless = picture(2, 2, [&](int x, int y) {
                         return x + y ? last : first;
                       })->imageByApplyingTransform(LXAffineTransformMakeScale(1e8, 1e8));
  expectPicture(endless->imageByApplyingFilter("VLSimpleTile"), {-8, -8, 16, 16},
                [&](int x, int y) { return x < 0 || y < 0 ? last : first; });
}

// Copies that are smaller than the tile show averages of its pixels, and meet without a seam.
TEST(Tiles, SmallCopies) {
  const auto tiled = [](const Ref<VLImage>& tile, double scale, double angle) {
    LXAffineTransform m = LXAffineTransformMakeRotation(angle);
    m = {scale * m.a, scale * m.b, scale * m.c, scale * m.d, 2.3, -0.7};
    return tile->imageByApplyingFilter("VLAffineTile", {{"inputTransform", m}});
  };
  // Both sides are even, so the checks continue from copy to copy, and red and blue have equal
  // shares everywhere.
  const auto checks = picture(32, 48, [](int x, int y) { return (x + y) % 2 ? vec4{1, 0, 0, 1} : vec4{0, 0, 1, 1}; });
  // On plain white, any seam would show as a pixel that isn't fully white or opaque.
  const auto white = picture(37, 21, [](int, int) { return vec4{1, 1, 1, 1}; });
  for (const double scale : {0.4, 0.2, 0.01})
    for (const double angle : {0.0, 0.5}) {
      SCOPED_TRACE(testing::Message() << scale << " turned by " << angle);
      expectPicture(tiled(checks, scale, angle), {-20, -20, 40, 40}, [](int, int) { return vec4{0.5f, 0, 0.5f, 1}; });
      expectPicture(tiled(white, scale, angle), {-20, -20, 40, 40}, [](int, int) { return vec4{1, 1, 1, 1}; });
    }
  // All copies have their exact position. They are 10.1 pixels wide.
  const auto halves = picture(101, 51, [](int x, int) { return x < 50 ? vec4{1, 0, 0, 1} : vec4{0, 0, 1, 1}; });
  // The tile's offset of 7 shrinks to 0.7, which the transform's -0.7 cancels, so the first copy
  // starts at 0.
  const auto small = rendered(
      Renderer::Software,
      halves->imageByApplyingTransform(LXAffineTransformMakeTranslation(7, 0))
          ->imageByApplyingFilter("VLAffineTile", {{"inputTransform", LXAffineTransform{0.1, 0, 0, 0.1, -0.7, 0}}}),
      {0, 0, 101, 5});
  for (int copy = 0; copy < 10; copy++) {
    // Copy 9 starts at 90.9, so pixels 92 and 97 are read. They lie 1.1 and 6.1 into the copy, on
    // either side of the colour change at 5.
    const int at = int(10.1 * copy);
    EXPECT_NEAR(small.at(at + 2, 2).x, 1, 0.01) << copy;
    EXPECT_NEAR(small.at(at + 7, 2).z, 1, 0.01) << copy;
  }
}

TEST(Tiles, OpTile) {
  const auto inputs = lattice(11.3);
  inputs->set("inputScale", 1.7);
  expectWarp({"VLOpTile", inputs, [](Place p) {
                // Each cell shows a piece of the image at its full size and without a turn. Only
                // the place where the piece begins is turned and scaled: the cell to the right of
                // the centre begins 11.3 / 1.7 = 6.65 from the centre, at an angle of -0.3.
                const Place cells = (p - kCenter) / 11.3;
                const Place corner = Place(std::floor(cells.real()), std::floor(cells.imag())) * 11.3;
                return p - corner + corner / std::polar(1.7, kAngle);
              }});
  // A scale or a width of 0 would mean a division by zero. Instead, all pixels have the colour of
  // the centre's pixel.
  inputs->set("inputScale", 0);
  for (const auto& degenerate : {inputs, lattice(0)})
    expectWarp({"VLOpTile", degenerate, [](Place) { return Place(21.5, 33.5); }});
}

TEST(Tiles, Mirror) {
  const Place middle{40, 55};
  for (const double angle : {0.0, 0.7, 2.0, kPi, -0.9})
    expectWarp({"VLMirror", {{"inputPoint", vector(kCenter)}, {"inputAngle", angle}}, [=](Place p) {
                  const Place normal = std::polar(1.0, -angle);
                  // How far a point lies behind the mirror, or 0 if it is in front.
                  const auto behind = [&](Place q) { return std::max(((q - kCenter) / normal).real(), 0.0); };
                  // Points behind the mirror show what lies as far in front of it. If the image's
                  // middle is itself behind, the whole image first moves to the front by twice
                  // that distance.
                  return p + 2 * (behind(middle) - behind(p)) * normal;
                }});
  const auto extent = [](Place point, double angle) {
    return testPicture(100, 100)
        ->imageByApplyingFilter("VLMirror", {{"inputPoint", vector(point)}, {"inputAngle", angle}})
        ->extent();
  };
  EXPECT_EQ(extent({150, 150}, kPi), (LXRect{0, 0, 300, 100}));
  EXPECT_EQ(extent({70, 50}, 0), (LXRect{0, 0, 140, 100}));
  // The middle is 20 behind the mirror at x = 30, so the image moves to -40. Its reflection then
  // ends at 100.
  EXPECT_EQ(extent({30, 50}, 0), (LXRect{-40, 0, 140, 100}));
}

TEST(Tiles, WrapMirror) {
  // Reflects at the bound that v has passed, and only once: with a bound of 100, 110 becomes 90.
  const auto fold = [](double v, double low, double high) { return 2 * std::clamp(v, low, high) - v; };
  expectWarp(
      {"VLWrapMirror", nullptr, [&](Place p) { return Place(fold(p.real(), -20, 100), fold(p.imag(), 10, 100)); }});
  const auto image = testPicture(100, 50), wrapped = image->imageByApplyingFilter("VLWrapMirror");
  EXPECT_EQ(wrapped->extent(), (LXRect{-100, -50, 300, 150}));
  // Includes the neighbouring pixels, which bilinear sampling may read.
  EXPECT_EQ(wrapped->regionOfInterestForImage(image, {90, 40, 30, 30}), (LXRect{79, 29, 21, 21}));
}

// An image that ends between pixels has no seam beside its mirror image, nor has one that is moved there later.
TEST(Tiles, MirrorsShowNoSeam) {
  const auto whole = VLImage::whiteImage()->imageByCroppingToRect({0, 0, 40, 30});
  // Moves the right edge to 37.8 and the top edge to 29.3, so neither is at a whole pixel.
  const LXAffineTransform between{0.87, 0, 0, 0.91, 3, 2};
  const struct {
    Ref<VLImage> white;
    LXAffineTransform later;
  } cases[] = {{whole->imageByApplyingTransform(between), {}}, {whole, between}};
  for (const auto& [white, later] : cases) {
    const LXRect e = white->extent();
    const auto mirrored = [&](double x, double y, double angle) {
      return white->imageByApplyingFilter("VLMirror", {{"inputPoint", vector({x, y})}, {"inputAngle", angle}});
    };
    // There is one mirror at each side of the image. For those at the top and the bottom, the
    // image's middle lies behind the mirror, so these also cover the case in which the image moves
    // first.
    for (const auto& image :
         {white->imageByApplyingFilter("VLWrapMirror"), mirrored(LXRectGetMaxX(e), 9, 0),
          mirrored(9, LXRectGetMaxY(e), kPi / 2), mirrored(e.x, 9, kPi), mirrored(9, e.y, -kPi / 2)}) {
      const auto shown = image->imageByApplyingTransform(later);
      // Leaves out the outermost pixels, which the image may cover only in part.
      const LXRect inside = LXRectInset(LXRectIntegral(shown->extent()), 1, 1);
      // A mirror should double the area. Without this check, an output that is too small would
      // leave few pixels to compare, or none.
      EXPECT_GT(inside.width * inside.height, 1.3 * e.width * e.height);
      expectPicture(shown, inside, [](int, int) { return vec4{1, 1, 1, 1}; });
    }
    // If the image ends before the mirror, the gap stays transparent.
    expectPicture(mirrored(LXRectGetMaxX(e) + 3, 9, 0), {LXRectGetMaxX(e) + 1, 9, 4, 4},
                  [](int, int) { return vec4{}; });
  }
}

}  // namespace
}  // namespace VL::warps
