// Sizes of destinations in which one pixel of a texture holds several of the image's pixels, or only a part of one.
#pragma once
#include <cmath>

#include "format/swizzle.h"
#include "render/tiles/parts.h"

namespace VL {

inline LXSize texture_size(uint64_t width, uint64_t height, const output_swizzle_info& s) {
  return {static_cast<double>(width / s.xdiv * s.xmul), static_cast<double>(height / s.ydiv * s.ymul)};
}

inline LXRect scaled(const LXRect& r, const output_swizzle_info& s) {
  const double x = 1.0 / static_cast<double>(s.xdiv), y = 1.0 / static_cast<double>(s.ydiv);
  return {r.x * x, r.y * y, std::ceil(r.width * x), std::ceil(r.height * y)};
}

// Cuts a rectangle into parts, but not for packed formats, as pixels that are stored together must stay together.
inline std::vector<Part> parts_of(const Image& image, const LXRect& rect, const output_swizzle_info& s) {
  return s.xdiv * s.ydiv == 1 ? parts_by_content(image, rect) : std::vector<Part>{{rect}};
}

}  // namespace VL
