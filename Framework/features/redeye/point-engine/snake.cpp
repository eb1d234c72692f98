#include "redeye/point-engine/snake.h"

#include <cmath>
#include <optional>

namespace VL::RedEye::PointEngine {
namespace {

constexpr float kMaxEnergy = 1.5f;

float energyBetween(const Edge& a, const Edge& b) {
  const auto relative = [](double u, double v) { return float(std::abs(u - v) / ((u + v) / 2)); };
  return relative(a.radius, b.radius) + relative(a.strength, b.strength) + std::abs(a.level - b.level);
}

float energyOf(const Edge& a, const Edge& b, const Edge& c) {
  return energyBetween(a, b) + energyBetween(b, c) + energyBetween(a, c);
}

struct Snake {
  std::vector<Edge> edges;
  float strength = 0, worstEnergy = 0;

  void add(const Edge& edge, float energy) {
    edges.push_back(edge);
    strength += edge.strength;
    worstEnergy = std::max(worstEnergy, energy);
  }
};

// Grows a snake once around the pupil, from an edge of the first direction, always looking two directions ahead. The
// edges that it takes are removed from their lists. Nothing if a list runs out.
std::optional<Snake> growSnake(const Edge& first, std::vector<EdgeList>& lists) {
  Snake snake;
  snake.add(first, 0);
  EdgeList home;
  home.insert(first);
  for (size_t i = 1; i < lists.size(); i++) {
    EdgeList& next = lists[i];
    std::optional<size_t> best;
    float least = INFINITY;
    for (size_t n = 0; n < next.size(); n++)
      for (const Edge& after : i + 1 < lists.size() ? lists[i + 1] : home)
        if (const float energy = energyOf(snake.edges.back(), next[n], after); energy < least) least = energy, best = n;
    if (!best) return std::nullopt;
    snake.add(next[*best], least);
    next.erase(*best);
  }
  snake.worstEnergy = std::max(snake.worstEnergy, energyOf(snake.edges.back(), first, snake.edges[1]));
  return snake;
}

}  // namespace

// Snakes that don't close are dropped. The first one finds all edges free, so it only fails to close if a direction has
// no edge. Then there is no outline at all.
std::vector<float> computeOutlineByTracingSnake(std::vector<EdgeList> byDirection) {
  Snake strongest;
  for (const Edge& first : byDirection[0])
    if (std::optional<Snake> snake = growSnake(first, byDirection); snake && snake->strength > strongest.strength)
      strongest = std::move(*snake);
  if (strongest.worstEnergy > kMaxEnergy) return {};
  std::vector<float> radii;
  for (const Edge& edge : strongest.edges) radii.push_back(edge.radius);
  return radii;
}

}  // namespace VL::RedEye::PointEngine
