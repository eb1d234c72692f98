#include "depth/bilateral/solver.h"

#include <algorithm>
#include <cmath>

namespace {

using Vector = std::vector<float>;  // a value for each vertex

// Returns the scales n with which each row of diag(n) * blur * diag(n) sums to the pixel count of its vertex.
Vector bistochasticScales(const VLBilateralGridHash& grid) {
  Vector n(grid.countVertices(), 1), next(n.size());
  for (int round = 0; round < BilateralSolver::kBistochasticRounds; ++round, n.swap(next))
    for (size_t v = 0; v < n.size(); ++v) {
      const float blurred = grid.blur(n, v);
      next[v] = blurred > 0 ? std::sqrt(n[v] * static_cast<float>(grid.tables().vertices[v].pixels) / blurred) : 0;
    }
  return n;
}

// The system's matrix: lambda times the grid's Laplacian, plus the confidences on the diagonal.
class Matrix {
 public:
  Matrix(const VLBilateralGridHash& grid, float lambda, const Vector& confidences)
      : grid_(grid), lambda_(lambda), scales_(bistochasticScales(grid)), diagonal_(confidences) {
    for (size_t v = 0; v < diagonal_.size(); ++v)
      for (const uint32_t u : grid.blur_indices(v)) diagonal_[v] += lambda * scales_[v] * scales_[u];
  }

  float rowTimes(size_t v, const Vector& x) const {
    float around = 0;
    for (const uint32_t u : grid_.blur_indices(v)) around += scales_[u] * x[u];
    return diagonal_[v] * x[v] - lambda_ * scales_[v] * around;
  }
  float preconditioned(size_t v, float residual) const { return residual / std::max(0.00001f, diagonal_[v]); }

 private:
  const VLBilateralGridHash& grid_;
  float lambda_;
  Vector scales_, diagonal_;
};

// Moves x towards the solution of A x = b.
void conjugateGradients(const Matrix& A, const Vector& b, Vector& x, int iterations) {
  constexpr double kTolerance = 1e-5;
  const size_t count = x.size();
  Vector r(count), d(count), q(count);
  double delta = 0;
  for (size_t v = 0; v < count; ++v) {
    r[v] = b[v] - A.rowTimes(v, x);
    d[v] = A.preconditioned(v, r[v]);
    delta += double{r[v]} * d[v];
  }
  while (iterations-- > 0) {
    double curvature = 0;
    for (size_t v = 0; v < count; ++v) curvature += double{q[v] = A.rowTimes(v, d)} * d[v];
    if (!(delta > 0 && curvature > 0)) return;  // the system is solved, for example because all values are 0

    const auto alpha = static_cast<float>(delta / curvature);
    double squares = 0, nextDelta = 0;
    for (size_t v = 0; v < count; ++v) {
      x[v] += alpha * d[v];
      r[v] -= alpha * q[v];
      squares += double{r[v]} * r[v];
      nextDelta += double{r[v]} * A.preconditioned(v, r[v]);
    }
    if (std::sqrt(squares) < kTolerance) return;
    const auto beta = static_cast<float>(nextDelta / delta);
    for (size_t v = 0; v < count; ++v) d[v] = A.preconditioned(v, r[v]) + beta * d[v];
    delta = nextDelta;
  }
}

// The average of the trusted disparities in each cell. A cell without any takes that of the nearest pixels that have
// one, and keeps it if no trusted value reaches it through the grid.
Vector startingValues(const VLBilateralGridHash& grid, const Vector& confidences, const Vector& weighted) {
  constexpr uint32_t kFar = 1 << 30;
  const auto& cells = grid.tables().vertexOfPixel;
  const size_t width = grid.width(), count = width * grid.height();
  Vector x(weighted.size());
  for (size_t v = 0; v < x.size(); ++v) x[v] = confidences[v] != 0 ? weighted[v] / confidences[v] : 0;
  if (std::ranges::find(confidences, 0.f) == confidences.end()) return x;

  std::vector<uint32_t> away(count), nearest(count);
  for (size_t i = 0; i < count; ++i) nearest[i] = cells[i], away[i] = confidences[cells[i]] != 0 ? 0 : kFar;
  const auto look = [&](size_t i, size_t beside) {
    if (away[beside] + 1 < away[i]) away[i] = away[beside] + 1, nearest[i] = nearest[beside];
  };
  for (size_t i = 0; i < count; ++i) {
    if (i % width) look(i, i - 1);
    if (i >= width) look(i, i - width);
  }
  for (size_t i = count; i-- > 0;) {
    if ((i + 1) % width) look(i, i + 1);
    if (i + width < count) look(i, i + width);
  }
  Vector sums(x.size());
  for (size_t i = 0; i < count; ++i) sums[cells[i]] += x[nearest[i]];
  for (size_t v = 0; v < x.size(); ++v)
    if (confidences[v] == 0) x[v] = sums[v] / static_cast<float>(grid.tables().vertices[v].pixels);
  return x;
}

}  // namespace

PerPixel<float> VLBilateralSolverCPU::solve(const VLBilateralGridHash& grid,
                                            const VLBilateralGridHash::Reference& reference,
                                            std::span<const float> disparity, std::span<const float> confidence) const {
  const Vector confidences = grid.splat(confidence), b = grid.splat_w_mul_x(confidence, disparity);
  Vector x = startingValues(grid, confidences, b);
  conjugateGradients(Matrix(grid, lambda, confidences), b, x, maxIterations);

  const PerPixel<float> pixels(grid.width() * grid.height());
  if (useTrilinearInterpolation)
    grid.slice_trilinear(reference, x, pixels);
  else
    grid.slice(x, pixels);
  return pixels;
}
