// The interface between this layer and the module that draws text. It has plain data and functions only, so that the
// module needn't link with the library.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace glyphon {

using RGBA = std::array<double, 4>;  // from 0 to 1, not premultiplied

// A piece of text in one style. Lengths are in points; at a scale of 1, a point is a pixel.
struct Run {
  std::string text, font;
  double size = 12;
  RGBA color{0, 0, 0, 1};
  std::optional<RGBA> background = {};
  int underlines = 0;  // number of lines, up to 2
  double letterSpacing = 0;
  double lineHeight = 0;             // a factor on the font's own line height; 0 keeps that
  double outlineWidth = 0;           // 0 for letters without an outline
  std::optional<RGBA> outline = {};  // colour of the outline; without it letters are hollow, and outlined in `color`
  bool isHollow() const { return outlineWidth > 0 && !outline; }
};

// Alignment of the lines. Natural puts each where reading starts: left, or right for right-to-left text.
enum class Alignment { Natural, Left, Center, Right };

struct Passage {
  std::vector<Run> runs;
  Alignment alignment = Alignment::Natural;
};

// Size of the laid out text, and the bounds of its ink, which may exceed the size. The origin is the text's top left
// corner, and y grows downwards.
struct Measure {
  double width = 0, height = 0;
  double inkLeft = 0, inkRight = 0, inkTop = 0, inkBottom = 0;
};

struct DrawModule {
  bool (*measure)(const Passage&, Measure&);  // false if fonts are missing, or can't be opened in that size
  // Draws over pixels in cairo's 32-bit format, which is premultiplied BGRA8. (x, y) is the top left corner of the
  // text, in pixels from the top left of the bitmap.
  bool (*draw)(const Passage&, double x, double y, double scale, uint8_t* pixels, size_t width, size_t height,
               size_t rowBytes);
  void (*begin)();  // call this first; it loads fontconfig's settings, which takes up to 1 MB of stack
};

inline constexpr const char* kDrawModule = "glyphon-draw.so";
inline constexpr const char* kModuleSymbol = "glyphon_module";

}  // namespace glyphon
