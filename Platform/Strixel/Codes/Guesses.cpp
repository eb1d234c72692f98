#include "Strixel/Codes/Guesses.h"

#include <algorithm>
#include <cmath>

namespace codes {
namespace {

constexpr size_t kMostFinders = 4096;  // limits the time, because each finder is compared with all others
constexpr size_t kNeighbours = 16, kGuesses = 4;
constexpr float kMostSlant = 0.7f, kMostStretch = 2;  // how far perspective may distort right angles and equal sides
// kRarity: the doubt added for each module of a symbol's size, because large symbols are rare.
constexpr float kMostDoubt = 1.5f, kRarity = 0.0015f;
constexpr float kClearModule = 8;  // pixels; larger modules may look hollow in black and white

Point operator+(Point a, Point b) { return {a.x + b.x, a.y + b.y}; }
Point operator-(Point a, Point b) { return {a.x - b.x, a.y - b.y}; }
Point operator*(Point p, float factor) { return {p.x * factor, p.y * factor}; }

float squareOf(float v) { return v * v; }
float squareOf(Point p) { return p.x * p.x + p.y * p.y; }
bool areAlike(float a, float b) { return std::max(a, b) <= kMostStretch * std::min(a, b); }

int changesAlong(const View& view, Ink ink, Point from, Point way, float length) {
  const Print& print = view.prints[ink];
  const int steps = 1 + static_cast<int>(1.5f * length / view.scale);
  int changes = 0;
  bool color = true;
  for (int i = 0; i <= steps; i++) {
    const Point p = (from + way * (static_cast<float>(i) / static_cast<float>(steps))) * (1 / view.scale);
    if (!(p.x >= 0 && p.y >= 0 && p.x < print.width && p.y < print.height)) return 0;
    const bool next = print.isBlack(static_cast<int>(p.x), static_cast<int>(p.y));
    changes += next != color;
    color = next;
  }
  return changes;
}

struct Neighbour {
  const Finder* finder;
  Point way;
  float distance;
};

// Between two finder patterns, on the side of the third, lies the timing pattern, whose modules are white and black by
// turns. Returns how much the image differs from that, 1 at most.
float doubtOfRow(const View& view, Ink ink, const Finder& corner, const Neighbour& end, const Neighbour& third,
                 float turn) {
  constexpr float kAside = 3, kInFinders = 6;
  const auto aside = [&](const Finder& finder) {
    return third.way * (kAside * turn * finder.across / Finder::kModules / third.distance);
  };
  const Point from = corner.middle + aside(corner), to = end.finder->middle + aside(*end.finder);
  const float module = (corner.across + end.finder->across) / 2 * turn / Finder::kModules;
  const float expected = end.distance / module - kInFinders;
  return std::min(1.f, std::abs(changesAlong(view, ink, from, to - from, end.distance) / expected - 1));
}

void addGuesses(const Views& views, Ink ink, const Finder& corner, const std::vector<Neighbour>& near,
                std::vector<Guess>& guesses) {
  for (size_t i = 0; i < near.size(); i++)
    for (size_t j = 0; j < i; j++) {
      const Neighbour &a = near[i], &b = near[j];
      const float slant = std::abs(a.way.x * b.way.x + a.way.y * b.way.y) / (a.distance * b.distance);
      if (slant > kMostSlant || !areAlike(a.distance, b.distance)) continue;
      // A horizontal line through a rotated finder is longer than the finder's side.
      const float upright = std::max(std::abs(a.way.x), std::abs(a.way.y)) / a.distance;
      const float module =
          (corner.across + a.finder->across + b.finder->across) / 3 * upright / static_cast<float>(Finder::kModules);
      const View& view = views[views.showing(module, kClearModule)];
      float doubt = slant + std::abs(std::log(a.distance / b.distance));
      if (doubt <= kMostDoubt) doubt += doubtOfRow(view, ink, corner, a, b, upright);
      if (doubt <= kMostDoubt) doubt += doubtOfRow(view, ink, corner, b, a, upright);
      if (doubt <= kMostDoubt)
        guesses.push_back({{corner.middle, a.finder->middle, b.finder->middle},
                           ink,
                           module,
                           doubt + kRarity * (a.distance + b.distance) / module});
    }
}

void keepLargest(std::vector<Finder>& finders) {
  if (finders.size() <= kMostFinders) return;
  std::ranges::nth_element(finders, finders.begin() + kMostFinders, std::greater(), &Finder::across);
  finders.resize(kMostFinders);
}

// Returns the finder patterns of all views. A pattern that several views show is returned once.
std::vector<Finder> findersIn(const Views& views, Ink ink) {
  std::vector<Finder> all;
  for (size_t i = 0; i < views.count(); i++) {
    std::vector<Finder> some = findersIn(views[i].prints[ink]);
    keepLargest(some);
    const size_t known = all.size();
    for (const Finder& f : some) {
      const Finder finder{f.middle * views[i].scale, f.across * views[i].scale};
      const auto isSame = [&](const Finder& other) {
        const Point way = other.middle - finder.middle;
        return squareOf(way) < squareOf(finder.across / 4) && areAlike(other.across, finder.across);
      };
      if (std::none_of(all.begin(), all.begin() + known, isSame)) all.push_back(finder);
    }
  }
  keepLargest(all);
  return all;
}

}  // namespace

std::vector<Guess> guessSymbols(const Views& views, Ink ink) {
  // The distance between two finder patterns, in widths of one. A symbol of the largest
  // version has 170 modules between them.
  constexpr float kNearest = 1.2f, kFarthest = 36;
  const std::vector<Finder> finders = findersIn(views, ink);
  std::vector<Guess> guesses, own;
  std::vector<Neighbour> near;
  for (const Finder& corner : finders) {
    near.clear();
    for (const Finder& other : finders) {
      const Point way = other.middle - corner.middle;
      const float square = squareOf(way);
      if (square > squareOf(kNearest * corner.across) && square < squareOf(kFarthest * corner.across) &&
          areAlike(corner.across, other.across))
        near.push_back({&other, way, std::sqrt(square)});
    }
    const size_t count = std::min(near.size(), kNeighbours);
    std::ranges::partial_sort(near, near.begin() + count, {}, &Neighbour::distance);
    near.resize(count);

    own.clear();
    addGuesses(views, ink, corner, near, own);
    const auto end = own.begin() + std::min(own.size(), kGuesses);
    std::ranges::partial_sort(own, end, {}, &Guess::doubt);
    guesses.insert(guesses.end(), own.begin(), end);
  }
  return guesses;
}

}  // namespace codes
