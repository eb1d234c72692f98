/*
 * Derives the matrices from two things: the luma weights of a standard and the range in which
 * samples store luma and chroma. Both are looked up before anything is written, so a failure
 * leaves the output untouched. The two directions are written out separately from the same
 * numbers, so a change to one needs the matching change in the other.
 */
#include "color/ycc-matrix.h"

#include <optional>

namespace VL {
namespace {

// The weights of a standard add up to 1, so that greys get zero chroma.
struct Luma {
  int standard;
  double r, g, b;
};
constexpr Luma kLuma[] = {{601, 0.299, 0.587, 0.114},
                          {709, 0.2126, 0.7152, 0.0722},
                          {2020, 0.2627, 0.678, 0.0593},
                          {240, 0.212, 0.701, 0.087}};

// How samples store Y' from 0 to 1 and chroma from -0.5 to 0.5.
struct Range {
  double luma = 1, chroma = 1, black = 0, zero = 0;
};

const Luma* find(int standard) {
  for (auto& k : kLuma)
    if (k.standard == standard) return &k;
  return nullptr;
}

std::optional<Range> range(bool full, unsigned depth) {
  // Floating-point samples ignore `full`: they use the default range, with chroma centred on 0.
  if (depth == 0) return Range();
  if (depth != 8 && depth != 10 && depth != 12 && depth != 16) return std::nullopt;
  // Video range is defined in 8-bit codes, and `step` scales them up. With 10 bits, step is 4, so
  // black is 64 / 1023 and luma spans 876 / 1023.
  const double max = (1u << depth) - 1, zero = (1u << (depth - 1)) / max, step = 1u << (depth - 8);
  // Chroma spans one code less than luma, to be symmetric around its zero: with 8 bits, from 1 to
  // 255 around 128.
  if (full) return Range{1, (max - 1) / max, 0, zero};
  return Range{219 * step / max, 224 * step / max, 16 * step / max, zero};
}

}  // namespace

unsigned ycc_depth_of(PixelFormat f) {
  return format_is_float(f) ? 0 : static_cast<unsigned>(format_bits_per_component(f));
}

bool get_ycc_to_rgb_matrix(int standard, bool fullRange, unsigned depth, YCCMatrix& out) {
  const Luma* k = find(standard);
  const auto s = range(fullRange, depth);
  if (!k || !s) return false;
  const double y = 1 / s->luma, c = 1 / s->chroma;
  // Y' has the same factor in the three rows, so zero chroma gives a grey. For 709 in floating
  // point the factor of Cr is 2 × (1 - 0.2126) = 1.5748.
  out.rows[0] = {y, 0, 2 * (1 - k->r) * c};
  out.rows[1] = {y, -2 * k->b * (1 - k->b) / k->g * c, -2 * k->r * (1 - k->r) / k->g * c};
  out.rows[2] = {y, 2 * (1 - k->b) * c, 0};
  out.offset = {-s->black, -s->zero, -s->zero};
  return true;
}

bool get_ycc_to_rgb_bias_matrix(int standard, bool fullRange, unsigned depth, YCCMatrix& out) {
  YCCMatrix m;
  if (!get_ycc_to_rgb_matrix(standard, fullRange, depth, m)) return false;
  out = m;
  // Multiplies the offset by the rows, since M(v + o) equals Mv + Mo.
  for (int i = 0; i < 3; i++)
    out.offset[i] = m.rows[i][0] * m.offset[0] + m.rows[i][1] * m.offset[1] + m.rows[i][2] * m.offset[2];
  return true;
}

bool get_rgb_to_ycc_matrix(int standard, bool fullRange, unsigned depth, YCCMatrix& out) {
  const Luma* k = find(standard);
  const auto s = range(fullRange, depth);
  if (!k || !s) return false;
  const double y = s->luma, c = s->chroma;
  out.rows[0] = {k->r * y, k->g * y, k->b * y};
  // Cb is (B' - Y') / (2 × (1 - b)), which makes the factor of B' exactly 0.5 before scaling.
  out.rows[1] = {-0.5 * k->r / (1 - k->b) * c, -0.5 * k->g / (1 - k->b) * c, 0.5 * c};
  out.rows[2] = {0.5 * c, -0.5 * k->g / (1 - k->r) * c, -0.5 * k->b / (1 - k->r) * c};
  out.offset = {s->black, s->zero, s->zero};
  return true;
}

}  // namespace VL
