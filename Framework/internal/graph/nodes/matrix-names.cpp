/*
 * Finds a readable name for a colour matrix by comparing its numbers with those of known
 * conversions. A 3x3 matrix is tried against the gamut table, then against YCC matrices generated
 * for depth 0, and its bias is ignored. A 3x4 matrix is tried against YCC matrices for four bit
 * depths, bias included. The first match wins, and a matrix that fits none gets the plain name of
 * its shape.
 */
#include <cmath>
#include <string>
#include <vector>

#include "Basework/Format.h"
#include "color/ycc-matrix.h"
#include "graph/nodes/color-matrix.h"

namespace VL {

namespace {

struct Known {
  std::string name;
  double m[3][3];
  double bias[3] = {};
};

// Each inner brace is a row, and each row sums to about 1, so white stays white: 1.22486 -
// 0.225095 + 0.0000143 is 0.99978 for the first. The bias stays 0.
const Known kGamuts[] = {
    {"P3_to_709",
     {{1.22486, -0.225095, 1.43051e-05}, {-0.0420312, 1.04215, 3.36338e-05}, {-0.0196301, -0.0786319, 1.09799}}},
    {"709_to_P3",
     {{0.822518, 0.177654, -1.61231e-05}, {0.0331725, 0.966714, -3.00407e-05}, {0.0170808, 0.0724069, 0.910754}}},
    {"2020_to_709",
     {{1.66039, -0.587787, -0.0728179}, {-0.124542, 1.13299, -0.00833634}, {-0.0181401, -0.10058, 1.11843}}},
    {"709_to_2020",
     {{0.627445, 0.329358, 0.0433061}, {0.0690914, 0.919472, 0.0113517}, {0.01639, 0.0880293, 0.895833}}},
    {"AdobeRGB_to_709",
     {{1.39826, -0.39846, 6.25849e-06}, {2.09321e-05, 1.00008, 3.04971e-05}, {1.4063e-05, -0.0429515, 1.04267}}},
    {"709_to_AdobeRGB",
     {{0.715173, 0.284946, -1.26362e-05}, {-1.49781e-05, 0.999917, -2.92528e-05}, {-1.02594e-05, 0.0411866, 0.959077}}},
    {"2020_to_P3",
     {{1.34358, -0.282183, -0.061393}, {-0.0653165, 1.07578, -0.010508}, {0.00282185, -0.0196068, 1.01677}}},
    {"P3_to_2020",
     {{0.753838, 0.198602, 0.0475697}, {0.0457577, 0.941786, 0.012496}, {-0.00120976, 0.0176097, 0.983618}}},
};

// Both directions of every standard and range at the given depths; depth 0 has no name of its own.
std::vector<Known> ycc_matrices(std::initializer_list<unsigned> depths) {
  std::vector<Known> all;
  const auto add = [&](std::string name, const YCCMatrix& m) {
    Known& known = all.emplace_back();
    known.name = std::move(name);
    for (size_t i = 0; i < 3; ++i) {
      for (size_t j = 0; j < 3; ++j) known.m[i][j] = m.rows[i][j];
      known.bias[i] = m.offset[i];
    }
  };
  for (const unsigned depth : depths)
    for (const bool full : {true, false})
      for (const int standard : {601, 709, 2020}) {
        // For standard 709, video range and depth 10 this gives "ycc709v10", hence
        // "rgb_to_ycc709v10" and "ycc709v10_to_rgb". With depth 0 the number is left out.
        const std::string name =
            bwFormat("ycc%d%c%s", standard, full ? 'f' : 'v', depth ? std::to_string(depth) : std::string());
        YCCMatrix m;
        // A combination for which the lookup returns false gets no entry, so the list can be
        // shorter than twelve per depth.
        if (get_rgb_to_ycc_matrix(standard, full, depth, m)) add("rgb_to_" + name, m);
        if (get_ycc_to_rgb_bias_matrix(standard, full, depth, m)) add(name + "_to_rgb", m);
      }
  return all;
}

bool near(double x, double y) { return std::fabs(x - y) < 0.0003; }

bool matches(const ColorMatrix& m, const Known& known, bool withBias) {
  for (size_t i = 0; i < 3; ++i) {
    for (size_t j = 0; j < 3; ++j)
      if (!near(m.rows[i][j], known.m[i][j])) return false;
    if (withBias && !near(m.bias[i], known.bias[i])) return false;
  }
  return true;
}

}  // namespace

std::string name_matrix_3x3(const ColorMatrix& m) {
  for (const Known& known : kGamuts)
    if (matches(m, known, false)) return known.name;
  // Built on the first call and deliberately never freed, so it stays usable while other statics
  // are destroyed at exit.
  static const auto& ycc = *new std::vector<Known>(ycc_matrices({0}));
  for (const Known& known : ycc)
    if (matches(m, known, false)) return known.name;
  return "3x3";
}

std::string name_matrix_3x4(const ColorMatrix& m) {
  // Entries are grouped by depth in this order, so if matrices of two depths both lie within the
  // tolerance, the lower depth gives the name.
  static const auto& ycc = *new std::vector<Known>(ycc_matrices({8, 10, 12, 16}));
  for (const Known& known : ycc)
    if (matches(m, known, true)) return known.name;
  return "3x4";
}

}  // namespace VL
