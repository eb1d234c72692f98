/*
 * Computes new pictures from views of gray bytes. The source is read through rowOf, since its rows
 * may lie further apart than its width, as in a part cut out by partOf; the rows of a result are
 * packed. The source stays unchanged, and the caller owns the result.
 */
#include "Strixel/Codes/Picture.h"

#include <algorithm>

namespace codes {

Picture inverted(const Pixels& from) {
  Picture result(from.width, from.height);
  for (int y = 0; y < from.height; y++)
    std::transform(rowOf(from, y), rowOf(from, y) + from.width, result.row(y), [](uint8_t v) { return 255 - v; });
  return result;
}

Picture mirrored(const Pixels& from) {
  Picture result(from.width, from.height);
  for (int y = 0; y < from.height; y++) std::reverse_copy(rowOf(from, y), rowOf(from, y) + from.width, result.row(y));
  return result;
}

Picture halved(const Pixels& from) {
  Picture result(from.width / 2, from.height / 2);
  // Adding 2 before the division rounds to the nearest: 10, 11, 11 and 11 give 45 / 4 = 11, not
  // 10.
  for (int y = 0; y < result.height; y++) {
    const uint8_t *a = rowOf(from, 2 * y), *b = rowOf(from, 2 * y + 1);
    uint8_t* to = result.row(y);
    for (int x = 0; x < result.width; x++)
      to[x] = static_cast<uint8_t>((a[2 * x] + a[2 * x + 1] + b[2 * x] + b[2 * x + 1] + 2) / 4);
  }
  return result;
}

Picture doubled(const Pixels& from) {
  Picture result(2 * from.width, 2 * from.height);
  // Bilinear interpolation: the centre of each new pixel is a quarter of a pixel from the centre of the old one.
  const auto neighbour = [](int i, int count) { return std::clamp(i / 2 + (i % 2 ? 1 : -1), 0, count - 1); };
  for (int y = 0; y < result.height; y++) {
    const uint8_t *near = rowOf(from, y / 2), *far = rowOf(from, neighbour(y, from.height));
    for (int x = 0; x < result.width; x++) {
      // For x = 5, n is 2 and f is 3; for x = 4, f is 1. At the border f equals n, which repeats
      // the outermost pixel.
      const int n = x / 2, f = neighbour(x, from.width);
      result.row(y)[x] = static_cast<uint8_t>((9 * near[n] + 3 * (near[f] + far[n]) + far[f] + 8) / 16);
    }
  }
  return result;
}

}  // namespace codes
