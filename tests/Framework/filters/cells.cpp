// Pixellation, hexagons, crystals and dots, compared with a search for the nearest seed.
#include <numbers>

#include "warps.h"

namespace VL::warps {
namespace {

// Checks all pixels of the extent, and the empty margin around it. Then checks small tiles, whose input is rendered
// only where the filter asks for it.
void expectCells(const char* name, const Ref<BWDictionary>& inputs, double overhang,
                 const std::function<vec4(Place)>& color) {
  SCOPED_TRACE(name + inputs->description());
  const auto output = places()->imageByApplyingFilter(name, inputs);
  const LXRect extent = LXRectInset(kExtent, -overhang, -overhang);
  EXPECT_EQ(output->extent(), extent);
  const Colors expected = [&](int x, int y) {
    return LXRectContainsPoint(extent, {x + 0.5, y + 0.5}) ? color({x + 0.5, y + 0.5}) : vec4{};
  };
  expectPicture(output, LXRectInset(extent, -4, -4), expected, 5e-3f);

  const auto computed = places()->imageByInsertingIntermediate(false)->imageByApplyingFilter(name, inputs);
  for (int i = 0; i < 14; ++i) expectPicture(computed, {3.0 * i, 30.0 + i, 3, 2}, expected, 5e-3f);
}

// A cell whose seed lies in the image may extend beyond the image. Other cells take the colour of the nearest edge
// pixel, and are cut off at the edge.
vec4 ofSeed(Place seed, Place p) {
  const auto isIn = [](Place q) {
    return q.real() >= kExtent.x && q.imag() >= kExtent.y && q.real() <= LXRectGetMaxX(kExtent) &&
           q.imag() <= LXRectGetMaxY(kExtent);
  };
  return isIn(seed) || isIn(p) ? placeColor(clamped(seed)) : vec4{};
}

vec4 ofNearestSeeds(Place p, std::vector<Place> seeds) {
  std::ranges::sort(seeds, {}, [&](Place s) { return std::abs(s - p); });
  const auto share = float(std::min(0.5 + (std::abs(seeds[1] - p) - std::abs(seeds[0] - p)) / 2, 1.0));
  return ofSeed(seeds[0], p) * share + ofSeed(seeds[1], p) * (1 - share);
}

TEST(Cells, SquaresHaveTheColorOfTheirCenter) {
  for (const auto& [side, corner] : {std::pair<double, Place>{8, {0, 0}}, {9, {150, 3.25}}, {0.5, {0.1, 0.2}}})
    expectCells("VLPixellate", {{"inputScale", side}, {"inputCenter", vector(corner)}}, std::floor(side / 2),
                [&](Place p) {
                  const Place cell = (p - corner) / side;
                  return ofSeed(Place{std::floor(cell.real()) + 0.5, std::floor(cell.imag()) + 0.5} * side + corner, p);
                });
}

TEST(Cells, HexagonsHaveTheColorOfTheirCenter) {
  const Place center{31.5, 47}, across = 11, up = std::polar(11.0, std::numbers::pi / 3);
  expectCells("VLHexagonalPixellate", {{"inputScale", 11}, {"inputCenter", vector(center)}}, 11, [&](Place p) {
    const int row = int((p - center).imag() / up.imag()), column = int((p - center - up * double(row)).real() / 11);
    std::vector<Place> seeds;
    for (int j = row - 2; j <= row + 2; ++j)
      for (int i = column - 2; i <= column + 2; ++i) seeds.push_back(center + across * double(i) + up * double(j));
    return ofNearestSeeds(p, seeds);
  });
}

// The four cells that may cover a position. The last one is drawn on top.
struct Grid {
  double size;
  int noiseX, noiseY;
  Picture noise = rendered(VLImage::noiseImageNearest(), {0, 0, 256, 256});

  struct Cell {
    Place seed;
    float shade;
  };
  std::vector<Cell> cellsAround(Place p) const {
    const int left = int(std::floor(p.real() / size - 0.5)), bottom = int(std::floor(p.imag() / size - 0.5));
    std::vector<Cell> cells;
    for (const int j : {bottom + 1, bottom})
      for (const int i : {left + 1, left}) {
        const vec4 n = noise.at((i + noiseX) & 255, (j + noiseY) & 255);
        cells.push_back(
            {Place{i + 0.5 + (n.x - 0.5) * 0.65, j + 0.5 + (n.y - 0.5) * 0.65} * size + Place{0.5, 0.5}, n.z - 0.5f});
      }
    return cells;
  }
};

TEST(Cells, CrystalsHaveTheColorOfTheirSeed) {
  for (const auto& [radius, size] : {std::pair{11, 12.0}, {1, 2}}) {
    const Grid grid{size, 251, -1};
    expectCells("VLCrystallize", {{"inputRadius", radius}, {"inputCenter", LXPoint{250.5, -0.5}}}, 1.5 * size,
                [&](Place p) {
                  std::vector<Place> seeds;
                  for (const auto& cell : grid.cellsAround(p)) seeds.push_back(cell.seed);
                  return ofNearestSeeds(p, seeds);
                });
  }
}

TEST(Cells, DotsLieOnWhite) {
  const Grid grid{10, 150, 150};
  expectCells("VLPointillize", {{"inputRadius", 9}}, 15, [&](Place p) {
    vec4 ground = vec4{1, 1, 1, 1} * ofSeed(p, p).w;
    for (const auto& [seed, shade] : grid.cellsAround(p)) {
      const auto t = float(std::clamp((1 - std::abs(p - seed) / 7.1) * 3, 0.0, 1.0));
      const vec4 color = ofSeed(seed, p), paint = color + vec4{1, 1, 1, 0} * (0.1f * shade * color.w);
      ground += (paint - ground) * (t * t * (3 - 2 * t));
    }
    return ground;
  });
}

}  // namespace
}  // namespace VL::warps
