// Nelder and Mead's search for the minimum of a function, which needs no derivatives. It starts from any number of
// points; a whole grid of them keeps it out of local minima.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

namespace VL::Perspective {

struct NMParams {
  float reflection = 1, expansion = 2, contraction = 0.5f, shrink = 0.5f;
  float tolerance = 0.001f;       // the standard deviation of the vertices' values at which the search ends
  uint64_t maxIterations = 5000;  // ends a search in which values are infinite
};

// The constructor runs the search, which needs at least two starting points.
template <class V>
class NMSimplex {
 public:
  struct NMVertex {
    V point;
    float value;  // +∞ where the cost is NaN
  };
  using CostFunction = std::function<float(const V&)>;

  NMSimplex(const NMParams& params, CostFunction cost, std::span<const V> start)
      : params_(params), costFunction_(std::move(cost)) {
    for (const V& point : start) vertices_.push_back(vertexAt(point));
    for (; !shouldTerminate(); iteration_++) step();
  }

  // The first vertex was the best one before the last step, which may have found a better one.
  const std::vector<NMVertex>& vertices() const { return vertices_; }

 private:
  NMVertex vertexAt(const V& point) const {
    const float value = costFunction_(point);
    return {point, std::isnan(value) ? INFINITY : value};
  }
  NMVertex vertexOnRay(const V& from, const V& to, float part) const { return vertexAt(from + part * (to - from)); }

  void orderVertices() { std::ranges::sort(vertices_, {}, &NMVertex::value); }

  void step() {
    orderVertices();
    const std::span others = std::span(vertices_).first(vertices_.size() - 1);
    const NMVertex& best = vertices_.front();
    NMVertex& worst = vertices_.back();
    V centroid{};
    for (const NMVertex& vertex : others) centroid += vertex.point;
    centroid /= float(others.size());

    const NMVertex reflected = vertexOnRay(centroid, worst.point, -params_.reflection);
    if (reflected.value < best.value) {
      const NMVertex expanded = vertexOnRay(centroid, reflected.point, params_.expansion);
      worst = expanded.value < reflected.value ? expanded : reflected;
    } else if (reflected.value < others.back().value) {
      worst = reflected;
    } else if (const NMVertex contracted = vertexOnRay(centroid, worst.point, params_.contraction);
               contracted.value < worst.value) {
      worst = contracted;
    } else {
      for (NMVertex& vertex : std::span(vertices_).subspan(1))
        vertex = vertexOnRay(best.point, vertex.point, params_.shrink);
    }
  }

  bool shouldTerminate() const {
    if (iteration_ >= params_.maxIterations) return true;
    const auto count = double(vertices_.size());
    double mean = 0, variance = 0;
    for (const NMVertex& vertex : vertices_) mean += vertex.value / count;
    for (const NMVertex& vertex : vertices_) variance += (vertex.value - mean) * (vertex.value - mean) / count;
    return std::sqrt(variance) < params_.tolerance;
  }

  NMParams params_;
  CostFunction costFunction_;
  std::vector<NMVertex> vertices_;
  uint64_t iteration_ = 1;
};

}  // namespace VL::Perspective
