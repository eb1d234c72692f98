// The fast bilateral solver. It finds values for a grid's vertices that are close to the disparity where that is
// trusted, and, weighted by lambda, close to one another. The CPU and the device compute the same.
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
  // The grid must be that of the reference, and must have vertices.
  PerPixel<float> solve(const VLBilateralGridHash&, const VLBilateralGridHash::Reference&,
                        std::span<const float> disparity, std::span<const float> confidence) const;
};

struct VLBilateralSolverGPU : BilateralSolver {
  struct Textures {
    Ref<QRNTexture> reference, disparity, confidence, output;  // all have the grid's size; `reference` has luma in red
  };
  // Encodes all commands, after which the grid isn't needed any more. False if the grid has no vertices, or the device
  // lacks something.
  bool encodeSolve(const Ref<QRNCommandBuffer>&, const VLBilateralGridHash&, const Textures&,
                   Ref<BWError>* = nullptr) const;
};
