// How a source is read smaller than it is: each pixel has the mean light of a square of the whole picture's.
#pragma once
#include <compare>

#include "core/geometry.h"

namespace VL {

struct Halvings {
  int32_t count = 0;  // of both sides
  // More squares all round. Their pixels are the picture's edge pixels alone, which is what goes on beyond an edge.
  static constexpr uint32_t kMargin = 1;

  explicit operator bool() const { return count > 0; }
  auto operator<=>(const Halvings&) const = default;

  uint64_t side() const { return uint64_t{1} << count; }
  ISize of(ISize whole) const { return {squares(whole.width), squares(whole.height)}; }
  // Where the first pixel of the smaller picture begins in the whole one, in both directions.
  int32_t origin() const { return -static_cast<int32_t>(kMargin * side()); }

 private:
  uint64_t squares(uint64_t length) const { return (length + side() - 1) / side() + 2 * kMargin; }
};

}  // namespace VL
