#include "graph/nodes/color-matrix.h"

#include <algorithm>
#include <cmath>

namespace VL {

static bool near(double x, double y) { return std::fabs(x - y) < 0.0003; }
static bool near(const ColorMatrix::Row& x, const ColorMatrix::Row& y) {
  return std::ranges::equal(x, y, [](double a, double b) { return near(a, b); });
}
static bool none(const ColorMatrix::Row& row) { return near(row, ColorMatrix::Row{}); }
static constexpr ColorMatrix::Row kRed{1, 0, 0, 0}, kAlpha{0, 0, 0, 1};

bool ColorMatrix::is_biased() const { return !none(bias); }
bool ColorMatrix::is_alpha_biased() const { return !near(bias[3], 0); }
bool ColorMatrix::is_alpha_one() const { return none(rows[3]) && near(bias[3], 1); }
bool ColorMatrix::is_alpha_preserving() const { return near(rows[3], kAlpha) && !is_alpha_biased(); }
bool ColorMatrix::is_4x3() const { return near(rows[3], kAlpha) && !is_biased(); }
bool ColorMatrix::is_rrra() const {
  return near(rows[0], kRed) && near(rows[1], kRed) && near(rows[2], kRed) && is_4x3();
}

// Whether a channel is just red or blue. The forms that compute with differences to green would round it.
static bool moves_channel(const ColorMatrix::Row& r) { return r[1] == 0 && (r[0] == 0 || r[2] == 0); }

bool ColorMatrix::keeps_grays() const {
  const auto sum = [&](size_t i) { return rows[i][0] + rows[i][1] + rows[i][2]; };
  const double least = std::min({sum(0), sum(1), sum(2)}), most = std::max({sum(0), sum(1), sum(2)});
  return least > 0 && most - least < 1e-6 * most && !moves_channel(rows[0]) && !moves_channel(rows[1]) &&
         !moves_channel(rows[2]);
}

bool ColorMatrix::keeps_means(bool opaque) const {
  const bool alphaOfColors = !near(rows[3][0], 0) || !near(rows[3][1], 0) || !near(rows[3][2], 0);
  const bool colorsOfAlpha = !near(rows[0][3], 0) || !near(rows[1][3], 0) || !near(rows[2][3], 0);
  return !alphaOfColors && (opaque || (!colorsOfAlpha && !is_alpha_biased()));
}

std::optional<ColorMatrix::Video> ColorMatrix::video() const {
  const double luma = rows[0][0], cr = rows[0][2], cb = rows[2][1];
  if (rows[1][0] != luma || rows[2][0] != luma || luma <= 0 || rows[0][1] != 0 || rows[2][2] != 0 || cb == cr)
    return {};
  const double zero = (bias[2] - bias[0]) / (cr - cb), black = -(bias[0] + zero * cr) / luma;
  const double bias1 = -luma * black - zero * (rows[1][1] + rows[1][2]);
  return std::fabs(bias1 - bias[1]) < 1e-6 ? std::optional<Video>({luma, black, zero}) : std::nullopt;
}

static bool is_diagonal4(const ColorMatrix& m) {
  for (size_t i = 0; i < 4; ++i)
    for (size_t j = 0; j < 4; ++j)
      if (i != j && !near(m.rows[i][j], 0)) return false;
  return !m.is_biased();
}

bool ColorMatrix::is_identity() const {
  return is_diagonal4(*this) && near(rows[0][0], 1) && near(rows[1][1], 1) && near(rows[2][2], 1) &&
         near(rows[3][3], 1);
}

ColorMatrix::Form ColorMatrix::form() const {
  if (is_rrra()) return Form::RRRA;
  if (is_diagonal4(*this)) return near(rows[3][3], 1) ? Form::Diagonal : Form::Diagonal4;
  const bool colourOnly = near(rows[0][3], 0) && near(rows[1][3], 0) && near(rows[2][3], 0) && is_alpha_preserving();
  if (!colourOnly) return Form::General;
  if (is_biased()) return video() ? Form::Video : Form::M3x4;
  if (near(rows[0], rows[1]) && near(rows[1], rows[2])) return keeps_grays() ? Form::Gray : Form::M3x1;
  return keeps_grays() ? Form::Gamut : Form::M3x3;
}

ColorMatrix operator*(const ColorMatrix& second, const ColorMatrix& first) {
  ColorMatrix m;
  for (size_t i = 0; i < 4; ++i) {
    m.bias[i] = second.bias[i];
    for (size_t k = 0; k < 4; ++k) m.bias[i] += second.rows[i][k] * first.bias[k];
    for (size_t j = 0; j < 4; ++j) {
      m.rows[i][j] = 0;
      for (size_t k = 0; k < 4; ++k) m.rows[i][j] += second.rows[i][k] * first.rows[k][j];
    }
  }
  return m;
}

}  // namespace VL
