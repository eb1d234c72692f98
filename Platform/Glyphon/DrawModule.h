// What this layer and the module that draws say to each other: plain data and functions, so that the module links with
// nothing of the library.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

namespace glyphon {

// A piece of text in one style.
struct Run {
  std::string text, font;
  double size = 12;                // in points, which are pixels at a scale of 1
  double color[4] = {0, 0, 0, 1};  // RGB from 0 to 1, not multiplied with alpha
};

// Of the text as a whole, its top left corner at the origin. Ink can reach out of the size.
struct Measure {
  double width = 0, height = 0;
  double inkLeft = 0, inkRight = 0;
};

struct DrawModule {
  bool (*measure)(std::span<const Run>, Measure&);
  // Over 32-bit pixels as cairo has them, which are BGRA8. (x, y) is where the top left corner comes, in pixels from
  // the top left.
  bool (*draw)(std::span<const Run>, double x, double y, double scale, uint8_t* pixels, size_t width, size_t height,
               size_t rowBytes);
};

inline constexpr const char* kModuleSymbol = "glyphon_module";

}  // namespace glyphon
