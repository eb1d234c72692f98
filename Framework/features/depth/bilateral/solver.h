// The fast bilateral solver: the values on a grid's vertices that differ least from a disparity where it is trusted,
// and, lambda times as much, from one another. Both forms compute the same.
#pragma once
#include "Quarn/Quarn.h"
#include "depth/bilateral/grid.h"

struct BilateralSolver {
  static constexpr int kBistochasticRounds = 10;
  float lambda;
  int maxIterations;
  bool useTrilinearInterpolation = true;
};

struct VLBilateralSolverCPU : BilateralSolver {
  // The grid is built from the reference, and has vertices.
  PerPixel<float> solve(const VLBilateralGridHash&, const VLBilateralGridHash::Reference&,
                        std::span<const float> disparity, std::span<const float> confidence) const;
};

struct VLBilateralSolverGPU : BilateralSolver {
  struct Textures {
    Ref<QRNTexture> reference, disparity, confidence, output;  // all of the grid's size; luma is red
  };
  // Only encodes, and needs the grid no longer. False when that has no vertices, or the device lacks something.
  bool encodeSolve(const Ref<QRNCommandBuffer>&, const VLBilateralGridHash&, const Textures&,
                   Ref<BWError>* = nullptr) const;
};
