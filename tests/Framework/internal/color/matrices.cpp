/*
 * Checks the matrices behind color conversion: a small general matrix, chromaticity to temperature
 * and tint, the white balance made from these, and YCC codes to RGB. Many conversions are run and
 * then undone, others are tried on values known from standards. Matrix operations that can't work
 * give an empty matrix, and unsupported YCC arguments give false.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "Velorin/VLTemperature.h"
#include "color/matrix.h"
#include "color/temperature.h"
#include "color/ycc-matrix.h"

using namespace VL;

TEST(CMatrix, WorksOnlyWhereSizesMatch) {
  // Elements go row by row, so (a * column)(0, 0) is 2 · 1 + 0 · 2 + 1 · 3 = 5. `tall` has more
  // rows than columns, so its inverse can only work from the left.
  const CMatrix a(3, 3, {2, 0, 1, 0, 4, 0, 0, 0, 0.5}), column(3, 1, {1, 2, 3}),
      tall(4, 3, {1, 0, 0, 0, 1, 0, 0, 0, 1, 1, 1, 1});
  EXPECT_TRUE((a * a.inverse()).isNearIdentity(1e-12));
  EXPECT_TRUE((tall.inverse() * tall).isNearIdentity(1e-12));
  EXPECT_EQ((a * column)(0, 0), 5);
  EXPECT_EQ((a + a)(1, 1), 8);
  EXPECT_EQ(column.transpose().columnCount(), 3u);
  EXPECT_EQ(CMatrix::diagonalMatrix(3, {1, 2, 3})(2, 2), 3);
  // Each of these comes back as 0 × 0: a size of 6 rows, mismatched operands, the inverse of a 2 ×
  // 2 matrix or of a single row, and a diagonal whose 1e-11 counts as singular.
  for (const CMatrix& empty : {CMatrix(6, 3), column * a, a + column, CMatrix::identityMatrix(2).inverse(),
                               CMatrix::diagonalMatrix(3, {1e-11, 1, 1}).inverse(), column.transpose().inverse()})
    EXPECT_EQ(empty.rowCount() + empty.columnCount(), 0u);
  EXPECT_FALSE(column.isNearIdentity(10));
  EXPECT_TRUE(CMatrix().isNearIdentity(0));
}

TEST(CMatrix, ReadsZeroOutside) {
  CMatrix m(2, 2, {1, 2, 3, 4});
  // Both writes fall outside the matrix and must vanish. With rows stored back to back, the first
  // would overwrite m[1][0], which is why the 3 is checked.
  m[0][2] = m[5][0] = 9;
  EXPECT_EQ(m[0][2], 0);
  EXPECT_EQ(m[1][0], 3);
  EXPECT_EQ(m(0, 2), 0);
}

TEST(Temperature, ConvertsThereAndBack) {
  for (double temperature : {1700.0, 2856.0, 5003.0, 6504.0, 12000.0, 50000.0})
    for (double tint : {-40.0, 0.0, 25.0}) {
      double x, y, t, n;
      VL_TempTint_to_xy(&x, &y, temperature, tint);
      VL_xy_to_TempTint(&t, &n, x, y);
      EXPECT_NEAR(t, temperature, 0.1);
      EXPECT_NEAR(n, tint, 1e-4);
    }
}

TEST(Temperature, KnowsTheStandardLights) {
  double temperature, tint;
  VL_xy_to_TempTint(&temperature, &tint, 0.44757, 0.40745);  // illuminant A, on the Planckian locus
  EXPECT_NEAR(temperature, 2856, 4);
  EXPECT_NEAR(tint, 0, 0.5);
  VL_xy_to_TempTint(&temperature, &tint, 0.3127, 0.329);  // D65, a little greener than the locus
  EXPECT_NEAR(temperature, 6504, 10);
  EXPECT_NEAR(tint, 9.7, 0.5);
  VL_GenericRGBLinear_to_TempTint(1, 1, 1, &temperature, &tint);
  EXPECT_NEAR(temperature, 5003, 10);
  VL_GenericRGBLinear_to_TempTint(0, 0, 0, &temperature, &tint);
  EXPECT_TRUE(std::isnan(temperature) && std::isnan(tint));
  VL_xy_to_TempTint(&temperature, &tint, 0.7, 0.3);  // beyond the last isotherm
  // The temperature stops at 600 mired, which is 1e6 / 600 ≈ 1667 K.
  EXPECT_DOUBLE_EQ(temperature, 1e6 / 600);
}

TEST(Temperature, WhiteBalanceMakesTheLightNeutral) {
  const LXMatrix3 warm = tempTint_to_matrix(2856, 0);
  const LXTriple white = LXMatrix3Apply(warm, {1, 1, 1});
  EXPECT_GT(white[2], 1.5) << "a warm light needs more blue";
  EXPECT_LT(white[0], 1);
  double x, y;
  // Here x and y receive a temperature and a tint. The chromaticity is that of D50, for which the
  // matrix is near identity.
  VL_xy_to_TempTint(&x, &y, 0.3457, 0.3585);
  EXPECT_TRUE(LXMatrix3IsNearIdentity(tempTint_to_matrix(x, y), 1e-3));
  // Zero for both means no correction.
  EXPECT_TRUE(LXMatrix3IsNearIdentity(tempTint_to_matrix(0, 0), 1e-9));
}

TEST(YCCMatrix, TurnsCodesIntoColors) {
  const struct {
    int standard;
    bool full;
    unsigned depth;
    double black, white, zero;  // as integer codes; `zero` is chroma without colour
  } cases[] = {
      {601, false, 8, 16, 235, 128},      {709, true, 8, 0, 255, 128},          {709, false, 10, 64, 940, 512},
      {2020, false, 12, 256, 3760, 2048}, {240, false, 16, 4096, 60160, 32768},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(c.depth);
    const double max = (1 << c.depth) - 1;
    YCCMatrix before, after, back;
    ASSERT_TRUE(get_ycc_to_rgb_matrix(c.standard, c.full, c.depth, before));
    ASSERT_TRUE(get_ycc_to_rgb_bias_matrix(c.standard, c.full, c.depth, after));
    ASSERT_TRUE(get_rgb_to_ycc_matrix(c.standard, c.full, c.depth, back));
    const auto rgb = [&](double y, double cb, double cr, int i) {
      return after.rows[i][0] * y + after.rows[i][1] * cb + after.rows[i][2] * cr + after.offset[i];
    };
    for (int i = 0; i < 3; i++) {
      EXPECT_NEAR(rgb(c.black / max, c.zero / max, c.zero / max, i), 0, 1e-9);
      EXPECT_NEAR(rgb(c.white / max, c.zero / max, c.zero / max, i), 1, 1e-9);
      // `before` adds its offset ahead of the multiplication and `after` behind it. As M(c + b) =
      // Mc + Mb, the later offset has to be M times the earlier one.
      double sum = 0;
      for (int k = 0; k < 3; k++) sum += before.rows[i][k] * before.offset[k];
      EXPECT_NEAR(sum, after.offset[i], 1e-12);
    }
    const double color[3] = {0.2, 0.7, 0.4};
    double ycc[3];
    for (int i = 0; i < 3; i++)
      ycc[i] = back.rows[i][0] * color[0] + back.rows[i][1] * color[1] + back.rows[i][2] * color[2] + back.offset[i];
    for (int i = 0; i < 3; i++) EXPECT_NEAR(rgb(ycc[0], ycc[1], ycc[2], i), color[i], 1e-3);
  }
  YCCMatrix m;
  ASSERT_TRUE(get_ycc_to_rgb_bias_matrix(601, false, 8, m));
  // The red offset takes off what black leaves: 16 / 219 + 1.402 · 128 / 224 ≈ 0.8742.
  EXPECT_NEAR(m.offset[0], -0.8742, 1e-4);
  // Depth 0 leaves out the scaling and offset for integer codes, although the range isn't full.
  ASSERT_TRUE(get_ycc_to_rgb_matrix(709, false, 0, m));
  EXPECT_EQ(m.offset, LXTriple{});
  EXPECT_EQ(m.rows[0][0], 1);
  EXPECT_FALSE(get_ycc_to_rgb_matrix(601, true, 9, m) || get_rgb_to_ycc_matrix(2100, true, 8, m));
}
