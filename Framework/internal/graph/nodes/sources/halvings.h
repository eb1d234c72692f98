// How a source is read smaller than it is: each pixel has the mean light of a square of the whole picture's.
#pragma once
#include <compare>

#include "core/geometry.h"

namespace VL {

struct Halvings {
  int32_t count = 0;  // of both sides
  // Of a picture, for a reader who counts from its end. A margin is what a source needs that goes on beyond its edge.
  static Halvings of_source(int32_t count, const Halvings& most, ISize whole) {
    const uint64_t side = uint64_t{1} << count;
    return {count, most.fromRight && whole.width % side, most.fromTop && whole.height % side, 1};
  }

  // The first squares lie at the picture's end rather than at its start, and the last ones may reach past it.
  bool fromRight = false, fromTop = false;
  // More squares all round. Their pixels are the picture's edge pixels alone, which is what goes on beyond an edge.
  uint32_t margin = 0;

  explicit operator bool() const { return count > 0; }
  auto operator<=>(const Halvings&) const = default;

  uint64_t side() const { return uint64_t{1} << count; }
  ISize of(ISize whole) const { return {squares(whole.width) + 2 * margin, squares(whole.height) + 2 * margin}; }
  // Where the first pixel of the smaller picture begins in the whole one.
  IPoint origin(ISize whole) const {
    const auto at = [&](uint64_t length, bool fromEnd) {
      return static_cast<int32_t>((fromEnd ? length - squares(length) * side() : 0) - margin * side());
    };
    return {at(whole.width, fromRight), at(whole.height, fromTop)};
  }

 private:
  uint64_t squares(uint64_t length) const { return (length + side() - 1) / side(); }
};

}  // namespace VL
