#include "Strixel/Codes/Finders.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <optional>

namespace codes {
namespace {

constexpr int kModules = Finder::kModules;

// The lengths of five runs of pixels, which have to be as 1:1:3:1:1.
using Runs = std::array<int, 5>;
int lengthOf(const Runs& r) { return r[0] + r[1] + r[2] + r[3] + r[4]; }

bool areFinder(const Runs& runs) {
  constexpr std::array kModulesOf{1, 1, 3, 1, 1};
  const int length = lengthOf(runs);
  const float module = static_cast<float>(length) / kModules, tolerance = module / 2 + 0.5f;
  for (size_t i = 0; i < runs.size(); i++) {
    const float miss = std::abs(static_cast<float>(runs[i]) - static_cast<float>(kModulesOf[i]) * module);
    if (miss > (kModulesOf[i] == 1 ? tolerance : 1.5f * tolerance)) return false;
  }
  return length >= kModules;
}

struct Step {
  int x, y;
};

// The lengths of three runs of pixels: the rest of the black one around (x, y), the white one after it, and the next
// black one.
std::optional<std::array<int, 3>> runsFrom(const Print& print, int x, int y, Step step, int longest) {
  std::array<int, 3> runs{};
  size_t run = 0;
  bool black = true;
  for (int i = 0; i < longest; i++) {
    x += step.x, y += step.y;
    if (x < 0 || y < 0 || x >= print.width || y >= print.height) return run == 2 ? std::optional(runs) : std::nullopt;
    if (print.isBlack(x, y) != black) {
      if (++run == runs.size()) return runs;
      black = !black;
    }
    runs[run]++;
  }
  return std::nullopt;
}

// Where a line through a pixel crosses a finder pattern.
struct Crossing {
  float middle;  // the pattern's middle, in steps from the pixel
  int length;
};
std::optional<Crossing> crossingAt(const Print& print, int x, int y, Step step, int across) {
  const int longest = 2 * across;
  const auto after = runsFrom(print, x, y, step, longest);
  const auto before = after ? runsFrom(print, x, y, {-step.x, -step.y}, longest) : std::nullopt;
  if (!before) return std::nullopt;
  const auto &b = *before, &a = *after;
  const Runs runs{b[2], b[1], b[0] + 1 + a[0], a[1], a[2]};
  return areFinder(runs) ? std::optional(Crossing{(a[0] - b[0]) / 2.f, lengthOf(runs)}) : std::nullopt;
}

std::optional<Finder> finderAt(const Print& print, int x, int y, int across) {
  const auto down = crossingAt(print, x, y, {0, 1}, across);
  if (!down) return std::nullopt;
  const float middle = static_cast<float>(y) + down->middle;
  const int row = static_cast<int>(std::lround(middle));
  const auto level = crossingAt(print, x, row, {1, 0}, across);
  if (!level || !crossingAt(print, x, row, {1, 1}, across)) return std::nullopt;
  return Finder{{static_cast<float>(x) + level->middle + 0.5f, middle + 0.5f},
                static_cast<float>(level->length + down->length) / 2};
}

}  // namespace

std::vector<Finder> findersIn(const Print& print) {
  constexpr int kRowStep = 3;  // the height of the black square in the smallest finder pattern
  std::vector<Finder> found;
  std::vector<int> takenUpTo(print.width, -1);  // by column, the last row of the finders so far
  std::vector<int> edges;
  for (int y = kRowStep - 1; y < print.height; y += kRowStep) {
    print.findChanges(y, edges);  // the first change is to black, the next to white, and so on
    if (edges.size() % 2) edges.push_back(print.width);
    for (size_t i = 0; i + 5 < edges.size(); i += 2) {
      const int* e = &edges[i];
      if (!areFinder({e[1] - e[0], e[2] - e[1], e[3] - e[2], e[4] - e[3], e[5] - e[4]})) continue;
      const int x = (e[2] + e[3]) / 2;
      if (takenUpTo[x] >= y) continue;
      const auto finder = finderAt(print, x, y, e[5] - e[0]);
      if (!finder) continue;
      found.push_back(*finder);
      const float half = finder->across / 2;
      for (int column = std::max(0, static_cast<int>(finder->middle.x - half));
           column < std::min<float>(print.width, finder->middle.x + half); column++)
        takenUpTo[column] = static_cast<int>(finder->middle.y + half);
    }
  }
  return found;
}

}  // namespace codes
