// A source at a reduced size, like a mipmap level: each pixel is the average light of a square of full-size pixels.
#pragma once
#include <compare>

#include "core/geometry.h"

namespace VL {

struct Halvings {
  int32_t count = 0;  // how often each side is halved
  // Extra pixels on each side that are averages of repeated edge pixels only, as clamp-to-edge needs them.
  static constexpr uint32_t kMargin = 1;

  explicit operator bool() const { return count > 0; }
  auto operator<=>(const Halvings&) const = default;

  uint64_t side() const { return uint64_t{1} << count; }
  ISize of(ISize whole) const { return {squares(whole.width), squares(whole.height)}; }
  // The full-size position at which the first pixel of the reduced image begins, in both directions.
  int32_t origin() const { return -static_cast<int32_t>(kMargin * side()); }

 private:
  uint64_t squares(uint64_t length) const { return (length + side() - 1) / side() + 2 * kMargin; }
};

}  // namespace VL
