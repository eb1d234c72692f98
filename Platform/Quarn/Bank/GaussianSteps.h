// How a Gaussian blur is made along one axis: a wide one shrinks the picture to quarters and halves, blurs the rest
// with a few taps and enlarges with the cubic B-spline. The kernel bank and whoever blurs with kernels of their own
// take the same steps, and so give the same pixels.
#pragma once
#include <array>

struct QKBGaussianSteps {
  static constexpr double kWide = 3;  // from this sigma on shrinking pays
  static constexpr int kMostReach = 9;
  using Taps = std::array<double, kMostReach + 1>;  // the middle one first

  QKBGaussianSteps(double sigma, bool shrinks);

  int quarterings = 0, halvings = 0;  // in this order
  int factor = 1;                     // of them all
  int passes = 0;                     // each with these taps
  Taps taps{};
  int reach = 0;  // of the outermost tap
};
