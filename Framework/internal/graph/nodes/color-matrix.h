// A colour transform: what each output channel takes of the input's red, green, blue and alpha, and a bias. It acts on
// unpremultiplied colours. Comparisons allow for matrices that went through files or other computations.
#pragma once
#include <array>
#include <optional>
#include <string>

#include "core/geometry.h"

namespace VL {

struct ColorMatrix {
  using Row = std::array<double, 4>;
  std::array<Row, 4> rows{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
  Row bias{};

  bool is_identity() const;
  bool is_rrra() const;              // (r, r, r, a)
  bool is_alpha_one() const;         // whatever comes in
  bool is_alpha_preserving() const;  // alpha comes out as it went in
  bool is_alpha_biased() const;      // transparent pixels become visible
  bool is_biased() const;
  bool keeps_grays() const;  // as conversions between gamuts do
  // Whether it makes of a mean of pixels, multiplied by alpha, the mean of what it makes of each.
  bool keeps_means(bool opaque) const;
  // From Y'CbCr to RGB: what multiplies Y', and the codes of black and of no colour.
  struct Video {
    double luma, black, zero;
  };
  std::optional<Video> video() const;
  // Whether a picture of that extent gets a visible surround, which is no continuation of its edge.
  bool shows_around(const LXRect& extent) const { return is_alpha_biased() && !LXRectIsInfinite(extent); }

  // The simplest form that can express it, which decides the kernel.
  enum class Form { RRRA, Diagonal, Diagonal4, M3x1, Gray, Gamut, M3x3, Video, M3x4, General };
  Form form() const;
  bool is_4x3() const;  // General, with alpha left alone and no bias
};
ColorMatrix operator*(const ColorMatrix& second, const ColorMatrix& first);

// The names of known conversions between gamuts, and between RGB and Y'CbCr; "3x3" and "3x4" for others.
std::string name_matrix_3x3(const ColorMatrix&);
std::string name_matrix_3x4(const ColorMatrix&);

}  // namespace VL
