#include "filters/blur/disc-recipe.h"

#include <cmath>
#include <numeric>
#include <utility>

namespace {

constexpr float kMostRadius = 20;  // larger discs are planned for a smaller copy of the picture

struct Disc {
  double radius, ringAmount, ringThreshold, softness;

  // Returns how many of the pixel's 25 sample points lie in the disc. Those in the ring count more.
  double coverage(int x, int y) const {
    int inDisc = 0, insideRing = 0;
    for (int row = -2; row <= 2; ++row)
      for (int column = -2; column <= 2; ++column) {
        const double d = std::hypot(x + 0.2 * column * softness, y + 0.2 * row * softness);
        inDisc += d < radius;
        insideRing += d < radius && d < ringThreshold * radius;
      }
    return (inDisc - insideRing) * ringAmount + inDisc;
  }

  std::vector<double> matrix(int reach) const {
    std::vector<double> weights;
    for (int y = -reach; y <= reach; ++y)
      for (int x = -reach; x <= reach; ++x) weights.push_back(coverage(x, y));
    const double sum = std::reduce(weights.begin(), weights.end());
    for (double& w : weights) w /= sum;
    return weights;
  }
};

// The weights that are still to be covered. A place and its quarter turns about the middle share one entry.
class ConvMap {
 public:
  ConvMap(const Disc& disc, int size) : size(size), values_((size + 1) * (size + 1)) {
    for (int y = 0; y <= size; ++y)
      for (int x = 0; x <= size; ++x) values_[index(x, y)] = static_cast<int>(disc.coverage(x, y));
  }
  const int size;  // the largest x and y in the map

  int value(int x, int y) const { return holds(x, y) ? values_[index(x, y)] : 0; }
  // The value at the place if most of the square around it has the same, else 0.
  int bestValue(int x, int y, int width) const {
    int same = 0;
    forSquare(x, y, width, [&](int i, int j) { same += value(i, j) == value(x, y); });
    return same >= (width == 3 ? 5 : 6 * width * width / 9) ? value(x, y) : 0;
  }

  // Subtracts the amount from the square around the middle, which is its own quarter turn.
  void subtractMiddle(int amount, int width) {
    values_[index(0, 0)] -= amount;
    for (int y = 1; y <= width / 2; ++y)
      for (int x = 0; x <= width / 2; ++x) values_[index(x, y)] -= amount;
  }
  // Subtracts the amount from the squares around the places of a group of 4 or 8.
  void subtract(int amount, int x, int y, int count, int width = 1) {
    const auto lower = [&](int i, int j) {
      if (holds(i, j)) values_[index(i, j)] -= amount;
    };
    forSquare(x, y, width, lower);
    if (count == 8) forSquare(y, x, width, lower);
  }

 private:
  bool holds(int x, int y) const { return std::abs(x) <= size && std::abs(y) <= size; }
  size_t index(int x, int y) const {
    while ((x < 0 || y <= 0) && (x || y)) x = std::exchange(y, -x);
    return static_cast<size_t>(y * (size + 1) + x);
  }
  static void forSquare(int x, int y, int width, const auto& f) {
    for (int j = y - width / 2; j <= y + width / 2; ++j)
      for (int i = x - width / 2; i <= x + width / 2; ++i) f(i, j);
  }

  std::vector<int> values_;
};

// Places on an axis or a diagonal are their own mirror images.
int groupSize(int x, int y) { return x == 0 || x == y ? 4 : 8; }

class Planner {
 public:
  Planner(const Disc& disc, DiscRecipe& recipe)
      : map_(disc, static_cast<int>(std::ceil(disc.radius)) + 2), recipe_(recipe) {}

  void plan() {
    // The first box is the widest that fits where the disc is as bright as its middle.
    const int middle = map_.value(0, 0);
    int plateau = 0, width = 1;
    while (plateau < map_.size && map_.value(0, plateau + 1) >= middle) ++plateau;
    for (; 3 * width <= 2 * plateau + 1; width *= 3) ++recipe_.boxLevel;
    total_ = static_cast<double>(middle) * width * width;
    map_.subtractMiddle(middle, width);

    for (int level = recipe_.boxLevel; level > 0; --level, width /= 3) coverWithBoxes(level, width);
    for (int x = 0; x <= map_.size; ++x)
      for (int y = x; y <= map_.size; ++y) coverPixel(x, y);
  }

 private:
  void coverWithBoxes(int level, int width) {
    for (int y = 0; y <= map_.size - width / 2; y += width)
      for (int x = 0; x <= y; x += width)
        if (const int value = map_.bestValue(x, y, width)) {
          add(level, {{1.0 * x, 1.0 * y}, groupSize(x, y), 1.0 * value * width * width});
          map_.subtract(value, x, y, groupSize(x, y), width);
        }
  }

  // Covers a pixel with one bilinear sample. If the weights allow it, the sample also covers the pixel above, the one
  // to the right, or a block of 2 × 2.
  void coverPixel(int x, int y) {
    const int own = map_.value(x, y), above = map_.value(x, y + 1), right = map_.value(x + 1, y);
    if (own == 0) return;
    const auto joins = [&](int other) { return x != y && other != 0 && (other > 0) == (own > 0); };
    const int count = groupSize(x, y);
    DiscRecipe::Group group{{1.0 * x, 1.0 * y}, count, 1.0 * own};

    if (joins(above)) {
      group.weight += above;
      group.place.y += above / group.weight;
      if (right == own && map_.value(x + 1, y + 1) == above) {
        // At x = 0 this read and its mirror image both cover the middle column, so each takes half of its weight.
        group = {{x ? x + 0.5 : 2.0 / 3, group.place.y}, 8, group.weight * (x ? 2 : 1.5)};
        map_.subtract(own, x + 1, y, 8);
        map_.subtract(above, x + 1, y + 1, 8);
      }
      map_.subtract(above, x, y + 1, count);
    } else if (x != 0 && joins(right)) {
      group.weight += right;
      group.place.x += right / group.weight;
      map_.subtract(right, x + 1, y, 8);
    }
    map_.subtract(own, x, y, count);
    add(0, group);
  }

  // A group of eight shares the pass before it, if that reads the same box and has room.
  void add(int level, const DiscRecipe::Group& group) {
    const double before = total_;
    total_ += group.count * group.weight;
    const DiscRecipe::Group share{group.place, group.count, group.weight / total_};
    auto& additions = recipe_.additions;
    if (group.count == 8 && !additions.empty() && additions.back().level == level && !additions.back().second) {
      additions.back().kept *= before / total_;
      additions.back().first.weight *= before / total_;
      additions.back().second = share;
    } else {
      additions.push_back({level, before / total_, share, std::nullopt});
    }
  }

  ConvMap map_;
  DiscRecipe& recipe_;
  double total_ = 0;  // the sum of the weights that are covered
};

}  // namespace

DiscRecipe makeRecipe(float radius, float ringAmount, float ringThreshold, float softness) {
  DiscRecipe recipe;
  for (; radius > kMostRadius; radius /= 2) ++recipe.halvings;
  // Discs in a reduced copy need no softness, since enlarging softens their edge enough.
  const Disc disc{radius, ringAmount, ringThreshold, recipe.halvings ? 0 : softness};
  if (radius <= 3)
    recipe.matrix = disc.matrix(static_cast<int>(std::ceil(radius)));
  else
    Planner(disc, recipe).plan();
  return recipe;
}
