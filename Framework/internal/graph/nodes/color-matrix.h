// A colour matrix: the weights of the input's red, green, blue and alpha for each output channel, and a bias. It acts
// on unpremultiplied colours. Comparisons have a tolerance, for matrices that went through files or other computations.
#pragma once
#include <array>
#include <string>

#include "core/geometry.h"

namespace VL {

struct ColorMatrix {
  using Row = std::array<double, 4>;
  std::array<Row, 4> rows{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
  Row bias{};

  bool is_identity() const;
  bool is_rrra() const;              // the output is (r, r, r, a)
  bool is_alpha_one() const;         // the output is always opaque
  bool is_alpha_preserving() const;  // alpha comes out as it went in
  bool is_alpha_biased() const;      // transparent pixels become visible
  bool is_biased() const;
  // Whether interpolating premultiplied pixels before the matrix gives the same as after it.
  bool keeps_means(bool opaque) const;
  // Whether the transparent surroundings of an image with that extent become visible.
  bool shows_around(const LXRect& extent) const { return is_alpha_biased() && !LXRectIsInfinite(extent); }

  // The simplest form that can express it, which decides the kernel.
  enum class Form { RRRA, Diagonal, Diagonal4, M3x1, M3x3, M3x4, General };
  Form form() const;
  bool is_4x3() const;  // General, with alpha left alone and no bias
};
ColorMatrix operator*(const ColorMatrix& second, const ColorMatrix& first);

// The names of known conversions between gamuts, and between RGB and Y'CbCr; "3x3" and "3x4" for others.
std::string name_matrix_3x3(const ColorMatrix&);
std::string name_matrix_3x4(const ColorMatrix&);

}  // namespace VL
