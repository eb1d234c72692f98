// The passes of a Gaussian blur along one axis. Wide blurs reduce the image by 4 and by 2, blur the rest with a few
// taps, and enlarge it with a cubic B-spline. The kernel bank and the blur's own kernels take the same steps, so that
// both give the same pixels.
#pragma once
#include <array>

struct QKBGaussianSteps {
  static constexpr double kWide = 3;  // from this sigma on, reducing first is faster
  static constexpr int kMostReach = 9;
  using Taps = std::array<double, kMostReach + 1>;  // from the middle tap outwards

  QKBGaussianSteps(double sigma, bool shrinks);

  int quarterings = 0, halvings = 0;  // how often the size is divided by 4, and then by 2
  int factor = 1;                     // the factor by which all reductions together divide the size
  int passes = 0;                     // number of blurs after these reductions, each with the taps below
  Taps taps{};
  int reach = 0;  // distance of the outermost tap
};
